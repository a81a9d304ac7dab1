"""Long script lines run whole or not at all, encrypted ones leave no trace, timers run their commands."""

import sys

from zemtal_server import Server, check, wait_until


def line_of(length):
    return "CECHO ${$root.lines=$root.lines+1".ljust(length - 1) + "}"


# 'CECHO ${$root.secret=7}' and 'HIDDEN_COMMAND'.
ENCRYPTED = """MIREL encrypted macro 0123456789abcdef
0e7f9e10f2268218cd7088393ac3684a2799d54412a1f6ac1263618b38d14e3d
bf99d1fcb3a3be8b9f73ab0a10a5552f
"""
KEY = "000102030405060708090a0b0c0d0e0f"

MACROS = {
    "encrypted": ENCRYPTED,
    "long": "\n".join(map(line_of, (1500, 10239, 10240))),
    "tick": "CECHO ${$root.ticks=$root.ticks+1}",
}


def wait_for(line, expression, wanted):
    wait_until(lambda: line.command(f"CECHO ${{{expression}}}") == ["303 O.K. " + wanted],
               f"{expression} is never {wanted}")


with Server(sys.argv[1], macros=MACROS) as server:
    line = server.line()
    line.command("DECLARE int $root.lines,$root.ticks,$root.secret")
    line.command("DECLARE string $root.seen")

    line.command("! long")
    check(line.command("CECHO ${$root.lines}") == ["303 O.K. 2"], "the lines that may run did not")

    check(line.command("! encrypted") == ["303 O.K. Macro encrypted done rc=-1102."], "it ran without a key")
    server.write("config/macrokey", KEY)
    line.command("! encrypted")
    check(line.command("CECHO ${$root.secret}") == ["303 O.K. 7"], "the encrypted macro did not run")
    log = line.reply('CECHO ${$root.func.debug.getlog(5,"All","All")}') + server.error_text()
    check("HIDDEN" not in log, "the log shows a line of an encrypted macro")

    line.command("$id = TIMER_ADD -o -s 0.001 ! tick")
    wait_for(line, "$root.ticks>=3", "1")
    check(line.command("TIMER_DEL ${$id}") == ["301 O.K."], "the timer is gone")
    check(line.command("TIMER_DEL ${$id}") == ["504 Error: Timer not found"], "the timer still runs")

    event = "$root.global.event"
    line.command(f"TIMER_ADD 0.01 CECHO $ {{$root.seen={event}.type+({event}.timer.actnum>0)}}")
    wait_for(line, "$root.seen", "timer1")
    check(line.command("TIMER_ADD -x 1 CECHO") == ["501 Usage: TIMER_ADD ([opts] interval command)"], "-x")
    check(line.command("TIMER_ADD nan CECHO") == ["506 Parameter 1 (interval) invalid"], "nan")
