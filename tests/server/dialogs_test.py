"""A dialog that a client opens is shown while commands go on, and is answered by a key. It ends with the
client, or with the program."""

import re
import sys

from zemtal_server import Server, check, wait_until


def ask(line):
    line.send('CECHO ${$root.func.widget.confirm("",-1,-1,300,100,"Delete it?")}\n')


# Where the dialog has its button "No".
MACROS = {"click_and_close": "EVENT_INJECT -w Closing MMOVE 230 75\nEVENT_INJECT -w Closing MCLICK left\n"
                             "WINDOW_DEL Closing\n"}

with Server(sys.argv[1], macros=MACROS) as server:
    line = server.line()
    session = re.match("300 ([0-9a-f]{32}) ", line.reply("SESSION_SHOW"))[1]
    cookie = {"Cookie": f"session{server.port:05d}={session}"}

    def is_shown():
        return server.request("GET", "/Window/PNG/1/ByPos/Confirmation%20request/0/0/0", headers=cookie)[0] == 200

    asking = server.line()
    ask(asking)
    wait_until(is_shown, "the dialog does not open")
    check(line.command("CECHO ${1+1}") == ["303 O.K. 2"], "others have to wait")
    line.command('EVENT_INJECT -w "Confirmation request" KCLICK 13')
    check(asking.read_until("\n") == "303 O.K. 1", "Enter does not say yes")

    ask(asking)
    wait_until(is_shown, "the dialog does not open again")
    # A click that is looked at when its window has gone is none on the dialog.
    for command in "WINDOW_ADD Closing 300 100", "! click_and_close":
        line.command(command)
    line.command("GETINPUT")
    line.command('EVENT_INJECT -w "Confirmation request" KCLICK 13')
    check(asking.read_until("\n") == "303 O.K. 1", "a click on another window answers the dialog")

    ask(asking)
    wait_until(is_shown, "the third dialog does not open")
    asking.socket.close()
    wait_until(lambda: not is_shown(), "the dialog outlives its client")

    second = server.line()  # kept, or it would hang up
    ask(second)
    wait_until(is_shown, "the second dialog does not open")
# which ends the program while the dialog is open
