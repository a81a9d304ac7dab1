#!/usr/bin/env python3
"""HTTP on the command port: pages, errors, sessions, logins and commands."""

import os
import re
import socket
import struct
import sys
import time
import hashlib
from urllib.parse import quote

from zemtal_server import SECRET, Server, check, wait_until

USER_MACRO = r"""
FUNCTION login(string $user, string $password)
IF ${$user == "jane" && $password == "a\"b\\c/d e"} RETURN 0
RETURN 1
"""
GROUP_MACRO = """
FUNCTION check(string $group, string $user)
IF ${$group == "readers" && $user == "jane"} RETURN 0
RETURN 1
"""


def exchange(server, text):
    """Sends bytes and returns all that comes back until the server closes or falls silent."""
    with socket.create_connection(("127.0.0.1", server.port), 60) as connection:
        connection.sendall(text.encode("latin-1"))
        connection.shutdown(socket.SHUT_WR)
        answer = b""
        while more := connection.recv(1 << 16):
            answer += more
    return answer.decode("latin-1")


def session_of(server, command):
    """The identifier that a session command prints."""
    return re.match("300 ([0-9a-f]{32}) ", server.line().reply(command))[1]


def bad_requests(server):
    cases = [
        ("GET /NULL\r\n\r\n", 400, "Bad GET request."),
        ("HEAD /NULL\r\n\r\n", 400, "Bad HEAD request."),
        ("OPTIONS * HTTP/1.1\r\n\r\n", 405, ""),
        ("nonsense\r\n\r\n", 405, ""),
        ("POST /CMD/XML HTTP/1.1\r\n\r\n", 400, "Error parsing POST style command."),
        ("POST /CMD/XML HTTP/1.1\r\nContent-Length: 0\r\n\r\n", 400, "Error parsing POST style command."),
        ("POST /CMD/XML HTTP/1.1\r\nContent-Length: -5\r\n\r\n", 400, "Error parsing POST style command."),
        ("POST /CMD/XML HTTP/1.1\r\nContent-Length: 5x\r\n\r\n", 400, "Error parsing POST style command."),
        ("POST /CMD/XML HTTP/1.1\r\nTransfer-Encoding: chunked\r\nContent-Length: 3\r\n\r\n0\r\n", 400, "Error parsing POST"),
        ("GET /NULL HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n", 400, ""),
        ("POST /content-length:5 HTTP/1.1\r\nX: content-length: 5\r\n\r\n", 400, "Error parsing POST"),
        ("POST /CMD/XML HTTP/1.1\r\nContent-Length: 9999999999999999999999\r\n\r\n", 413, ""),
        ("POST /CMD/XML HTTP/1.1\r\nContent-Length: 65537\r\n\r\n", 413, ""),
        ("GET /NULL HTTP/1.1\r\nX: " + "x" * 1_000_000, 413, ""),
        ("GET /help/%4 HTTP/1.1\r\n\r\n", 400, "Unable to unescape URI."),
        ("GET /wizards/public/../x HTTP/1.1\r\n\r\n", 400, "Relative path in URI. Cracking attempt?"),
        ("GET /wizards/public/%2e./x HTTP/1.1\r\n\r\n", 400, "Relative path in URI. Cracking attempt?"),
        ("GET /wizards/public/none HTTP/1.1\r\n\r\n", 404, "File not found."),
        ("GET /wizards/public/main HTTP/1.1\r\n\r\n", 403, "File not a regular file."),
        ("GET /wizards/public/main/ HTTP/1.1\r\n\r\n", 404, "No index file found."),
        ("GET /Login/nothing HTTP/1.1\r\n\r\n", 400, "Login URI invalid."),
        ("GET /View/x HTTP/1.1\r\n\r\n", 403, "Authentication cookies not found."),
    ]
    for request, code, text in cases:
        answer = exchange(server, request)
        check(re.match(rf"HTTP/1.[01] {code} ", answer) and text in answer, f"{request[:80]!r}: {answer[:300]!r}")
        header, body = answer.split("\r\n\r\n", 1)
        length = int(re.search("Content-Length: (.*)", header)[1])
        check(length == len(body), f"{request[:80]!r}: length {length} of {len(body)}")


def escaped_paths(server):
    """Whatever a path holds, the page that refuses it holds no markup of it."""
    _, _, body = server.request("GET", "/x?\"<b>'\\x22+%3c;a")
    text = body.decode()
    check("%2fx%3f%22%3cb%3e%27%5cx22%2b%253c%3ba" in text and "<b>" not in text, text)


def static_files(server):
    server.write("wizards/public/dir/index.html", "index")
    server.write("wizards/public/main/zemtal.html", "start")
    server.write("wizards/public/a b.js", "script")
    cases = [("/", "text/html", b"start"), ("/?x", "text/html", b"start"),
             ("/wizards/public/dir/", "text/html", b"index"),
             ("/wizards/public/a+b.js?c", "application/javascript", b"script")]
    for path, kind, body in cases:
        status, headers, received = server.request("GET", path)
        check((status, headers["Content-Type"], received) == (200, kind, body), f"{path}: {status} {received}")
        status, headers, received = server.request("HEAD", path)
        check((status, headers["Content-Length"], received) == (200, str(len(body)), b""), f"HEAD {path}")
    server.write("help/commands/MINE.txt", "mine")
    server.write("help/commands/LOAD.txt", "my own")
    for path, text in (("MINE.txt", b"mine"), ("LOAD.txt", b"my own"), ("SAVE.txt", b"SAVE "), ("", b"<!DOCTYPE html>")):
        received = server.request("GET", "/help/commands/" + path)[2]
        check(received.startswith(text), f"a site's own help hides nothing else: {path} {received[:80]}")
    big = "0123456789abcdef" * 500_000
    server.write("wizards/public/big", big)
    pages = exchange(server, "GET /NULL HTTP/1.1\r\n\r\nGET /wizards/public/big HTTP/1.1\r\n\r\nGET /NULL HTTP/1.1\r\n\r\n")
    check(pages.count("<html><head><title/></head><body/></html>\r\n") == 2 and big in pages,
          "requests in one packet must be answered in turn")


def body_of_get(server):
    """It belongs to its request, not before the next one, which may be somebody else's behind a proxy."""
    hidden = "GET /wizards/public/none HTTP/1.1\r\nX: "
    answer = exchange(server, f"GET /NULL HTTP/1.1\r\nContent-Length: {len(hidden)}\r\n\r\n{hidden}GET /NULL HTTP/1.1\r\n\r\n")
    check(re.findall(r"HTTP/1.1 (\d+)", answer) == ["200", "200"], answer)


def shrinking_file(server):
    """The client learns that a file ended early: the connection closes."""
    server.write("wizards/public/big", "x" * 50_000_000)
    with socket.create_connection(("127.0.0.1", server.port), 60) as connection:
        connection.sendall(b"GET /wizards/public/big HTTP/1.1\r\n\r\n")
        connection.recv(100)
        server.write("wizards/public/big", "x")
        received = 0
        while more := connection.recv(1 << 20):
            received += len(more)
    check(received < 50_000_000, "the file was short")


def commands(server):
    owner = {"Cookie": f"other=1; session{server.port:05d}={session_of(server, 'SESSION_SHOW')}"}
    watcher = session_of(server, "SESSION_ADD -v guest")
    prolog = '<?xml version="1.0" encoding="ISO-8859-1" standalone="yes"?>\n<response>\n'
    cases = [
        ("GET", "/CMD/XML/x/CECHO+a%20b", None,
         prolog + "  <result>303 O.K. a b\n</result>\n<success>1</success>\n</response>\n"),
        ("GET", "/CMD/XML/x/CECHO%20%C3%A4%E4%E2%82%AC", None,  # browsers write addresses in UTF-8
         prolog + "  <result>303 O.K. \xe4\xe4\xe2\x82\xac\n</result>\n<success>1</success>\n</response>\n"),
        ("GET", "/CMD/XML/NOTHING", None,
         prolog + "  <result>400 Command not found: NOTHING\n</result>\n<success>0</success>\n</response>\n"),
        ("POST", "/CMD/XML", "CECHO a\nCECHO b\n" + "CECHO c" * 10_000,
         prolog + "<result>303 O.K. a\n</result>\n<result>303 O.K. b\n</result>\n<success>1</success>\n</response>\n"),
    ]
    for method, path, body, expected in cases:
        status, _, received = server.request(method, path, body, owner)
        check((status, received.decode("latin-1")) == (200, expected), f"{method} {path}: {status} {received}")
    browser = f"Cookie: {owner['Cookie']}\r\nConnection: keep-alive\r\n"
    both = exchange(server, f"GET /CMD/XML/x/CECHO+a HTTP/1.1\r\n{browser}\r\n"
                            f"POST /CMD/XML HTTP/1.1\r\n{browser}Content-Length: 8\r\n\r\nCECHO b\n")
    bodies = re.findall(r"Content-Length: (\d+)\r\n\r\n(<\?xml.*?</response>\n)", both, re.S)
    check([int(length) for length, _ in bodies] == [len(body) for _, body in bodies], both)
    check(["O.K. a" in bodies[0][1], "O.K. b" in bodies[1][1]] == [True, True], "browsers keep their connection")
    status, headers, picture = server.request("GET", "/CMD/PNG/x/CECHO+a", headers=owner)
    check(status == 200 and len(picture) == 95 and picture.startswith(b"\x89PNG"), f"{status} {picture}")
    check(struct.unpack(">II", picture[16:24]) == (1, 1), "one pixel")
    for path, code in (("/CMD/PNG/x/NOTHING", 404), ("/CMD/XML", 404), ("/CMD/x", 404), ("/CMD/XML/%4", 400), ("/View/x", 404)):
        check(server.request("GET", path, headers=owner)[0] == code, path)
    by_query = f"?session{server.port:05d}={watcher}"
    check(server.request("GET", "/CMD/XML/x/CECHO+a" + by_query)[0] == 403, "who may only watch runs no command")
    line = exchange(server, f"GET /Telnet{by_query} HTTP/1.1\r\n\r\nCECHO a\n")
    check("Please authenticate.\n590" in line, line)
    line = exchange(server, f"GET /Telnet HTTP/1.1\r\nCookie: {owner['Cookie']}\r\n\r\nCECHO a\n")
    check(line.endswith("\r\n\r\n200 Welcome to Mirel. Authentication ok.\n303 O.K. a\n"), line)


def pages_of_others(server):
    """A page from elsewhere can make a browser send requests with its cookies: they run no command."""
    session = f"session{server.port:05d}={session_of(server, 'SESSION_SHOW')}"
    here = f"http://127.0.0.1:{server.port}"
    cases = [({}, "", 200), ({"Origin": here}, "", 200), ({"Sec-Fetch-Site": "none"}, "", 200),
             ({"Sec-Fetch-Site": "same-origin", "Origin": "https://name.of.a.proxy"}, "", 200),
             ({"Origin": "http://127.0.0.1:1"}, "", 403), ({"Origin": "null"}, "", 403),
             ({"Sec-Fetch-Site": "cross-site"}, "", 403), ({"Sec-Fetch-Site": "same-site", "Origin": here}, "", 403),
             ({"Sec-Fetch-Site": "cross-site"}, "?" + session, 200)]
    for headers, query, code in cases:
        for path in "/CMD/XML/x/CECHO+a", "/CMD/PNG/x/CECHO+a":
            status, _, _ = server.request("GET", path + query, headers={"Cookie": session, **headers})
            check(status == code, f"{path}{query} {headers}: {status}")
    line = exchange(server, f"GET /Telnet HTTP/1.1\r\nCookie: {session}\r\nOrigin: http://elsewhere\r\n\r\nCECHO a\n")
    check("Please authenticate.\n590" in line, line)


def long_command(server):
    """Pages and new lines do not wait for it."""
    server.write("wizards/mine.html", "mine")
    os.mkfifo(server.work / "held")
    cookie = {"Cookie": f"session{server.port:05d}={session_of(server, 'SESSION_SHOW')}"}
    busy = server.line()
    busy.send("CECHOPROCESS cat held\nCECHO done\n")
    writer = os.open(server.work / "held", os.O_WRONLY)  # waits until the command reads
    for page in ("mine.html", "window.html", ""):
        check(server.request("GET", "/wizards/" + page, headers=cookie)[0] == 200, f"the page {page}")
    check(server.line().greeting.endswith("Authentication ok."), "a new line")
    os.write(writer, b"end\n")
    os.close(writer)
    check(busy.read_until("done") == "303-end\n301 O.K.\n303 O.K. ", "the command went on meanwhile")


def who_asks(server):
    """A command belongs to the session that it came with, whoever asks at the same time."""
    ask = "CECHO ${$root.global.activeuser}\n"
    sessions = {user: session_of(server, f"SESSION_ADD {user}") for user in ("anna", "bertha")}
    for user, session in list(sessions.items()) * 2:
        cookie = {"Cookie": f"session{server.port:05d}={session}"}
        for method, path, body in (("POST", "/CMD/XML", ask), ("GET", "/CMD/XML/x/" + quote(ask.strip()), None)):
            answer = server.request(method, path, body, cookie)[2].decode()
            check(f"303 O.K. {user}\n" in answer, f"{user}: {answer}")
    line = server.line(secret=None, headers=f"Cookie: session{server.port:05d}={sessions['anna']}\r\n")
    line.command("DECLARE string $root.global.asked")
    line.command("SCHEDULE EVAL CECHO $ {$root.global.asked = $root.global.activeuser}")
    asked = wait_until(lambda: line.command("CECHO [${$root.global.asked}]") != ["303 O.K. []"] and
                       line.command("CECHO ${$root.global.asked}"), "the scheduled command")
    check(asked == ["303 O.K. anna"], f"scheduled by anna: {asked}")


def used_template(server):
    """A line that came with a one-time template keeps it when somebody uses it up."""
    template = session_of(server, "SESSION_ADD -o -g *")
    line = server.line(secret=None, headers=f"Cookie: session{server.port:05d}={template}\r\n")
    check(result_of(server, f"usertrust/carla/{token('carla')}")[0] == 0, "the template admits her")
    check(result_of(server, f"session/{template}")[0] == 3, "and is used up")
    check(line.command("SESSION_SHOW") == [f"300 {template} U: G:* View Input Once"], "still its own")


def result_of(server, path):
    status, headers, body = server.request("GET", "/Login/" + path)
    check(status == 200 and len(body) == 126, f"{path}: {status} {body}")
    cookie = re.fullmatch(rf"session{server.port:05d}=(.*); path=/; SameSite=Strict", headers["Set-Cookie"])[1]
    result = int(re.search(b"<result>(.)</result>", body)[1])
    check((result == 0) == (len(cookie) == 32), cookie)
    check(result == 0 or cookie == "LoginFailed", cookie)
    return result, cookie


def token(user, age=0, secret=SECRET):
    stamp = f"{int(time.time()) - age:.<16}"
    return stamp + hashlib.sha1((stamp + secret + user).encode()).hexdigest()


def logins(server):
    password = "a%22b%5cc/d+e"
    check(result_of(server, f"userpass/jane/{password}")[0] == 4, "no template admits her yet")
    server.line().reply("SESSION_ADD -g others")
    server.line().reply("SESSION_ADD -o -v -g readers")
    for path, result in (("session/0123", 3), ("userpass/jane", 2), ("userpass/jane/x", 2),
                         ('userpass/jane%22,%22x%22)%0aQUITPROGRAM+5%0a/x', 2), ("userpass/$%7b1%7d/x", 2),
                         ("magic/jane", 1), (f"usertrust/jane/{token('jane', 3700)}", 5),
                         (f"usertrust/jane/{token('jane', secret='')}", 5), (f"usertrust/jane/{token('joe')}", 5),
                         (f"usertrust/joe/{token('joe')}", 4)):
        check(result_of(server, path)[0] == result, path)
    result, cookie = result_of(server, f"userpass/jane/{password}")
    check(result == 0, "the template admits her")
    for path in (f"userpass/jane/{password}", f"usertrust/jane/{token('jane', 3500)}", f"session/{cookie}"):
        check(result_of(server, path) == (0, cookie), f"{path} must lead to the same session")
    check(server.line(secret=None).greeting, "alive")
    line = server.line(secret=None)
    line.send('user jane "a\\"b\\\\c/d e"\n')
    check(line.read_until("\n") == "200 Welcome to Mirel. Authentication ok.", "login by line")
    check(server.error_text().count("have login jane.") == 1, "one login is announced")
    for hidden in (cookie, "a%22b", "a\\\"b", SECRET):
        check(hidden not in server.error_text(), f"{hidden} must not be logged")


def main():
    macros = {"generic/auth/user": USER_MACRO, "generic/auth/group": GROUP_MACRO}
    with Server(sys.argv[1], "-d", "4,1023", macros=macros) as server:
        for test in (bad_requests, escaped_paths, static_files, body_of_get, shrinking_file, commands, pages_of_others,
                     logins, long_command, who_asks, used_template):
            test(server)
    with Server(sys.argv[1]) as server:
        check(result_of(server, "userpass/jane/x")[0] == 2, "without a site's own macros nobody gets in")


if __name__ == "__main__":
    main()
