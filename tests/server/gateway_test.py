#!/usr/bin/env python3
"""Macros that answer browsers, for anybody and for those who have logged in."""

import re
import sys

from zemtal_server import Server, check

FORM = {"Content-Type": "application/x-www-form-urlencoded; charset=UTF-8"}
MACROS = {
    "public/state": 'MGI -h text/plain "${$root.global.version}"\n',
    "public/query": 'CECHO this goes nowhere\nMGI -h text/plain "[${$top._GET.a}] [${$top._GET.b}]"\n'
                    'MGI "[${$argv[1]}] ${$top._SERVER.REQUEST_METHOD} ${$top._SERVER["User-Agent"]}"\n',
    "public/form": 'MGI -h text/plain "[${$top._POST.name}] [${$top._POST._body}]"\n',
    "public/who": "MGI -h text/plain\n$who = SESSION_SHOW\nMGI \"${typeof($who)}\"\n",
    "public/long": f"MGI -h text/plain -n {'x' * 5000}\n",
    "public/silent": "CECHO nothing\n",
    "inside": 'MGI -h text/plain "${$top._SERVER.REMOTE_USER}"\n',
}

with Server(sys.argv[1], macros=MACROS) as server:
    line = server.line()
    session, user = re.match("300 ([0-9a-f]{32}) U:(\\S*)", line.reply("SESSION_SHOW")).groups()
    watcher = re.match("300 ([0-9a-f]{32}) ", line.reply("SESSION_ADD -v watcher"))[1]

    def cookie(identifier):
        return {"Cookie": f"session{server.port:05d}={identifier}"}

    cases = [
        ("GET", "public/state", None, {}, 200, "1.0.3-1\r\n"),
        ("HEAD", "public/state", None, {}, 200, ""),
        ("GET", "public/query?a=1&b=x+y", None, {"User-Agent": "tests"}, 200,
         "[1] [x y]\r\n[a=1&b=x+y] GET tests\r\n"),
        ("GET", "public/query?a=..&b=${1+2}", None, {"User-Agent": "x", "REQUEST_METHOD": "NONE"}, 200,
         "[..] [${1 2}]\r\n[a=..&b=${1+2}] GET x\r\n"),
        ("POST", "public/form", "name=A%2bB&x", FORM, 200, "[A+B] [name=A%2bB&x]\r\n"),
        ("POST", "public/form", "name=AB", {"Content-Type": "text/plain"}, 200, None),
        ("GET", "public/who", None, {}, 200, "int\r\n"),
        ("GET", "public/long", None, {}, 200, "x" * 5000),
        ("GET", "public/silent", None, {}, 500, "The script gave no answer."),
        ("GET", "public/none", None, {}, 404, "Script not found."),
        ("GET", "public/../inside", None, {}, 400, ""),
        ("GET", "public/%2e%2e/inside", None, {}, 400, ""),
        ("GET", "public/%22%5cx2e%5cx2e/inside%22", None, {}, 400, ""),
        ("GET", "public/%4", None, {}, 400, ""),
        ("GET", "inside", None, {}, 403, ""),
        ("GET", "inside", None, cookie(watcher), 403, "This session may not do that."),
        ("GET", "inside", None, {**cookie(session), "REMOTE_USER": "forged"}, 200, f"{user}\r\n"),
    ]
    for method, path, body, headers, expected, text in cases:
        status, _, answer = server.request(method, "/MGI/" + path, body, headers)
        answer = answer.decode("latin-1")
        good = text is None or (answer == text if status == 200 else text in answer)
        check(status == expected and good, f"{method} {path}: {status} {answer!r}")
