"""Long script lines run whole or not at all; timers run their command lines."""

import sys
import time

from zemtal_server import Server, check


def line_of(length):
    return "CECHO ${$root.lines=$root.lines+1".ljust(length - 1) + "}"


MACROS = {
    "long": "\n".join(map(line_of, (1500, 10239, 10240))),
    "tick": "CECHO ${$root.ticks=$root.ticks+1}",
}


def wait_for(line, expression, wanted):
    deadline = time.monotonic() + 60
    while (found := line.command(f"CECHO ${{{expression}}}")) != ["303 O.K. " + wanted]:
        check(time.monotonic() < deadline, f"{expression} gives {found}, not {wanted}")
        time.sleep(0.01)


with Server(sys.argv[1], macros=MACROS) as server:
    line = server.line()
    line.command("DECLARE int $root.lines,$root.ticks")
    line.command("DECLARE string $root.event")

    line.command("! long")
    check(line.command("CECHO ${$root.lines}") == ["303 O.K. 2"], "the lines that may run did not")

    line.command("$id = TIMER_ADD -o -s 0.001 ! tick")
    wait_for(line, "$root.ticks>=3", "1")
    check(line.command("TIMER_DEL ${$id}") == ["301 O.K."], "the timer is gone")
    check(line.command("TIMER_DEL ${$id}") == ["504 Error: Timer not found"], "the timer still runs")

    line.command("TIMER_ADD 0.01 CECHO $ {$root.event=$root.global.event.type+($root.global.event.timer.actnum>0)}")
    wait_for(line, "$root.event", "timer1")
    check(line.command("TIMER_ADD -x 1 CECHO") == ["501 Usage: TIMER_ADD ([opts] interval command)"], "-x")
    check(line.command("TIMER_ADD nan CECHO") == ["506 Parameter 1 (interval) invalid"], "nan")
