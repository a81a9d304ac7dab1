#!/usr/bin/env python3
"""Commands that let others run in their midst go on with their own volume and view, and leave the others theirs."""

import re
import sys
import threading

from zemtal_server import Server, check, wait_until

BEGIN = "DECLARE int $n\nVOL_SET one\nVIEW_SET Main\nMARKC_ALL 37\n"
# How many voxels of the current volume change, when the script is where it was.
END = '$n = MARKCC 0-255 5\nRETURN ${$root.vol.current.name == "one" && $root.view["."].name == "Main" ? $n : -1}\n'
COMMANDS = {
    "save": "VIEW_SAVE one.ppm\n",
    "fill": "MARKCG_FILL_NLCP 10 10 10 6 -1 1 100 0.5\n",
    "mark": "$n = MARKC_RENDERER -2 0-255 6\nIF ${$n == 0} RETURN 0\n",
    "ask": (ASK := 'CECHO ${$root.func.widget.info(, , , 0, 0, "Is it this one?", "", "T2")}\n'),
}


def answer(line, expression):
    return line.command(f"CECHO ${{{expression}}}")[0].removeprefix("303 O.K. ")


macros = {name: BEGIN + command + END for name, command in COMMANDS.items()} | {"end": BEGIN + ASK + "VOL_DEL .\n"}
macros["guest"] = ('CECHO .${$root.func.mirel.workIn("Main")}\nVOL_SET one\n' + ASK + "RENDERER_ADD his\n"
                   'RETURN ${$root.view.current.name == "Main"}\n')
macros["lost"] = BEGIN + ASK + "$n = VIEW_SAVE lost.ppm\nRETURN ${$n}\n"
# Asks twice in a window of the volume's name.
macros["twice"] = "VOL_SET ${$argv[1]}\n" + "".join(
    f'CECHO ${{$root.step = "{step} of " + $argv[1]}} ${{$root.func.widget.info($argv[1], , , 0, 0, "Go on?")}}\n'
    for step in ("first", "second")) + 'RETURN ${$root.vol.current.name == $argv[1]}\n'
with Server(sys.argv[1], macros=macros) as server:
    user, other, done = server.line(), server.line(), threading.Event()
    for command in "VOL_ADD two 20 20 20", "VOL_ADD three 20 20 20", "VOL_ADD one 70 70 70", "VIEW_ADD other":
        check(user.command(command)[0][0] == "3", command)
    user.command("! generic/view/present 3d")

    def choose():
        for command in "VOL_SET two", "VIEW_SET other":
            check(other.command(command) == ["301 O.K."], command)

    def wander():
        while not done.is_set():
            choose()

    wanderer = threading.Thread(target=wander)
    wanderer.start()
    try:
        for name in ["save", "fill", "mark"] * 5:
            check(user.command(f"! {name}") == [f"303 O.K. Macro {name} done rc={70 ** 3}."], name)
        # The same between the lines of a request.
        session = re.match("300 ([0-9a-f]{32}) ", user.reply("SESSION_SHOW"))[1]
        lines = "VOL_SET one\n" + "CECHO ${$root.vol.current.name}\n" * 3000
        reply = server.request("POST", "/CMD/XML", lines, {"Cookie": f"session{server.port:05d}={session}"})[2]
        check(reply.count(b"O.K. one") == 3000, "a request goes on with another volume")
    finally:
        done.set()
        wanderer.join()

    # What others chose while a script waited counts when it has ended.
    def while_it_asks(macro, action):
        other.command("VOL_SET two")
        asker = threading.Thread(target=lambda: result.extend(user.command(f"! {macro}")))
        result = []
        asker.start()
        wait_until(lambda: answer(other, "$root.vol.current.name") == "one", "the script does not let others run")
        action()
        asker.join()
        check(answer(other, "$root.vol.current.name") == "two", "the choice of others is lost")
        return result

    check(while_it_asks("ask", choose) == [f"303 O.K. Macro ask done rc={70 ** 3}."], "it goes on with its volume")
    check(answer(other, '$root.view["."].name') == "other", "the view of others is lost")
    # Who works in a view of his own leaves others theirs, also when they choose another one meanwhile.
    other.command("VIEW_ADD third")
    for choice, view in ("VOL_SET three", "other"), ("VIEW_SET third", "third"):
        found = while_it_asks("guest", lambda: [other.command(command) for command in (choice, "VOL_SET two")])
        check(found == ["303 O.K. Macro guest done rc=1."], "it goes on in another view")
        check(answer(other, "$root.view.current.name") == view, f"{view} is no more the view of others")
        other.command("RENDERER_DEL Main/his")
    other.command("VIEW_DEL third")
    while_it_asks("end", choose)
    # Without its volume a script has none: it does not go on with another patient.
    user.command("VOL_ADD one 70 70 70")
    while_it_asks("ask", lambda: [other.command(command) for command in ("VOL_DEL one", "VOL_SET two")])
    for name in "two", "three":
        user.command(f"VOL_SET {name}")
        check(" Max=0 " in user.command("CLASS_HISTOGRAM")[0], f"{name} was marked")

    # The same when several scripts take turns: what they go back to was not chosen then.
    for command in "DECLARE string $root.step", "WINDOW_ADD one 300 100", "WINDOW_ADD two 300 100":
        other.command(command)

    def begin(name):
        asker = server.line()
        asker.send(f"! twice {name}\n")
        wait_until(lambda: answer(other, "$root.step") == f"first of {name}", f"{name} does not ask")
        return asker

    def go_on(name):
        other.command(f"EVENT_INJECT -w {name} KCLICK 13")
        wait_until(lambda: answer(other, "$root.step") == f"second of {name}", f"{name} does not ask again")

    def take_turns(*finally_chosen):
        askers = {name: begin(name) for name in ("one", "two")}
        for name in askers:
            go_on(name)
        for command in finally_chosen:
            other.command(command)
        for name, asker in askers.items():
            other.command(f"EVENT_INJECT -w {name} KCLICK 13")
            check(asker.read_until("\n") == "303 O.K. Macro twice done rc=1.", f"{name} has another volume")
        return answer(other, "$root.vol.current.name")

    other.command("VOL_ADD one 20 20 20")
    check(take_turns() == "two", "a script has gone back to its volume, and now everybody has to")
    check(take_turns("VOL_SET three") == "three", "a choice of others is lost")
    check(take_turns("VOL_SET two", "VOL_SET one") == "one", "the last choice is lost")

    # Only the script whose volume has ended has none.
    other.command("VOL_ADD four 20 20 20")
    asker = begin("one")
    other.command("VOL_DEL one")
    behind = answer(other, "$root.vol.current.name")
    check(behind in ("two", "three"), f"{behind} is behind it")
    go_on("one")
    check(answer(other, "$root.vol.current.name") == behind, "others lose the volume that they went on with")
    other.command("EVENT_INJECT -w one KCLICK 13")
    asker.read_until("\n")
    check(answer(other, "$root.vol.current.name") == behind, "the end of a script takes others to another patient")

    # Nor does it save the picture of an empty view, or half of one, but that of a view with volumes of its own.
    layer = "CECHO ${{$root.renderer[$root.view.Main.getrenderer(-1)].field = \"{}\"}}"
    for command in "VIEW_SET Main", layer.format("two"), "RENDERER_ADD over":
        user.command(command)
    for volume, ended, result in ("two", "one", 0), ("", "one", -1500), ("two", "*", -1500):
        for command in layer.format(volume), "VOL_ADD one 70 70 70", "VOL_SET two":
            user.command(command)
        asker = server.line()
        asker.send("! lost\n")
        wait_until(lambda: answer(other, "$root.vol.current.name") == "one", "the script does not ask")
        other.command(f"VOL_DEL {ended}")
        reply = asker.read_until("\n")
        check(reply == f"303 O.K. Macro lost done rc={result}.", f"a picture of \"{volume}\" without {ended}: {reply}")
