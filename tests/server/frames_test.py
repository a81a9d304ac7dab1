"""The main thread draws a frame when a client changed something that shows, and sleeps otherwise."""

import sys
import time

from zemtal_server import TIMEOUT, Server, check, wait_until


def value(line, expression):
    return line.command(f"CECHO ${{{expression}}}")[0].removeprefix("303 O.K. ")


def frames(line):
    return int(value(line, "$root.global.framenum"))


def wait_for_rest(line):
    """The number of frames when there are no more."""
    deadline = time.monotonic() + TIMEOUT
    last = frames(line)
    while time.monotonic() < deadline:
        time.sleep(0.2)
        now = frames(line)
        if now == last:
            return now
        last = now
    raise TimeoutError("the frames never end")


def wait_for_frame(line, before):
    wait_until(lambda: frames(line) != before, "no frame after a change")
    return frames(line)


def main():
    step = "CECHO ${$root.view.Main.zoom += 0.001}\n"
    number = "CECHO ${$root.%s = $root.global.framenum}\n"
    wait = number % "first" + step + "GETINPUT\n" + number % "last"
    with Server(sys.argv[1], macros={"test/step": step, "test/wait": wait}) as server:
        line = server.line()
        line.command("DECLARE int $root.first $root.last")
        before = wait_for_rest(line)
        value(line, "$root.view.Main.zoom = 30.0")
        wait_for_frame(line, before)

        # A handler that changes the view in each frame makes an animation, at a rate that leaves time for others.
        wait_for_rest(line)
        line.reply('REGISTER turning g e STEP "" PostRender -m 1 3 MACRO test/step')
        value(line, "$root.view.Main.zoom = 30.0")
        before = frames(line)
        for _ in range(3):
            before = wait_for_frame(line, before)
        line.reply("UNREGISTER turning g e STEP")

        # A script of the main thread that waits for input sees its frames drawn meanwhile.
        line.command("SCHEDULE MACRO test/wait")
        wait_until(lambda: value(line, "$root.last") != "0", "the script does not end")
        check(value(line, "$root.last - $root.first") == "1", "no frame while a script waits")


main()
