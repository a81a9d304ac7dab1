"""Windows on a real screen: the mouse and keys reach the view, texts go to other programs and come from them,
and closing the window asks first."""

import ctypes
import os
import signal
import subprocess
import sys

from zemtal_server import Server, check, wait_until


class Screen:
    """An X server with a window manager, both for this test only."""

    def __enter__(self):
        reader, writer = os.pipe()
        self.programs = [subprocess.Popen(
            ["Xvfb", "-displayfd", str(writer), "-screen", "0", "1280x1024x24", "-nolisten", "tcp"],
            pass_fds=[writer], stderr=subprocess.DEVNULL)]
        os.close(writer)
        with os.fdopen(reader) as answer:
            self.name = ":" + answer.readline().strip()
        check(self.name != ":", "Xvfb does not start")
        self.environment = dict(os.environ, DISPLAY=self.name)
        manager = subprocess.Popen(["openbox", "--startup", "echo ready"], env=self.environment,
                                   stdout=subprocess.PIPE, stderr=subprocess.DEVNULL)
        self.programs.append(manager)
        while manager.stdout.readline() not in (b"ready\n", b""):
            pass  # windows that open while it starts are never shown
        return self

    def __exit__(self, *_):
        for program in reversed(self.programs):
            program.terminate()
            program.wait()

    def run(self, *words):
        result = subprocess.run(words, env=self.environment, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL,
                                encoding="utf-8", timeout=60)
        return result.stdout.strip()

    def copy(self, text):
        """Offers it to other programs, until one of them has something else or the screen ends."""
        subprocess.run(["xclip", "-selection", "clipboard"], env=self.environment, input=text.encode(),
                       stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL, timeout=60, check=True)

    def connect(self):
        x11 = ctypes.CDLL("libX11.so.6")
        x11.XOpenDisplay.restype = ctypes.c_void_p
        return x11, ctypes.c_void_p(x11.XOpenDisplay(self.name.encode()))

    def ask_and_go(self):
        """Asks for the clipboard's text and does not wait for it."""
        x11, display = self.connect()
        window = x11.XCreateSimpleWindow(display, x11.XDefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0)
        clipboard, text = (x11.XInternAtom(display, name, 0) for name in (b"CLIPBOARD", b"UTF8_STRING"))
        x11.XConvertSelection(display, clipboard, text, text, window, 0)
        x11.XDestroyWindow(display, window)
        x11.XCloseDisplay(display)

    def miss_window(self, open_window):
        """Takes the window manager's place and forgets the window that is to be shown."""
        manager = self.programs.pop()
        manager.terminate()
        manager.wait()
        x11, display = self.connect()
        event, of_managers = (ctypes.c_long * 24)(), ctypes.c_long(1 << 20)
        x11.XSelectInput(display, x11.XDefaultRootWindow(display), of_managers)
        x11.XSync(display, 0)
        open_window()
        while event[0] & 0xff != 20:  # a request to show one
            x11.XNextEvent(display, event)
        x11.XCloseDisplay(display)

    def window(self, name):
        """The number of a visible window, or an empty text."""
        return self.run("xdotool", "search", "--onlyvisible", "--name", f"^{name}$")

    def act(self, *words):
        self.run("xdotool", *map(str, words))


with Screen() as screen, Server(sys.argv[1], display=screen.name, sample=True) as server:
    line = server.line()

    def value(expression):
        return line.command(f"CECHO ${{{expression}}}")[0].removeprefix("303 O.K. ")

    def vector(name):
        return value(f"$root.func.vector.tostring($root.view.Main.cam.{name}, 3)")

    main = wait_until(lambda: screen.window("Main"), "the window does not open")
    screen.act("windowactivate", "--sync", main)

    before = vector("dir")
    screen.act("mousemove", "--window", main, 200, 200, "mousedown", 1, "mousemove", "--window", main, 240, 210,
               "mouseup", 1)
    wait_until(lambda: vector("dir") != before, "dragging does not turn the view")
    for words in ("click", 4), ("key", "plus"):
        before = float(value("$root.view.Main.zoom"))
        screen.act(*words)
        wait_until(lambda: float(value("$root.view.Main.zoom")) < before, f"{words} does not magnify")

    screen.act("windowsize", main, 500, 400)
    wait_until(lambda: value("$root.view.Main.size.x") == "500", "the view does not follow its window")

    line.command("WINDOW_STATE Main maximize")
    wait_until(lambda: value("$root.view.Main.size.x") == "1280", "the window is not as wide as the screen")
    line.command("WINDOW_STATE Main restore")
    wait_until(lambda: value("$root.view.Main.size.x") == "500", "the window does not get its size back")
    line.command("WINDOW_STATE Main iconify")
    wait_until(lambda: not screen.window("Main"), "the window is no icon")
    line.command("WINDOW_STATE Main restore")
    wait_until(lambda: screen.window("Main"), "the window does not come back")
    line.command("WINDOW_RENAME Main Other")
    wait_until(lambda: screen.window("Other"), "the window has the old title")
    line.command("WINDOW_RENAME Other Main")
    line.command("WINDOW_ADD Empty 300 200")
    wait_until(lambda: screen.window("Empty"), "a window shows only once something is in it")
    line.command("WINDOW_DEL Empty")

    def offers_text():
        return screen.run("xclip", "-o", "-selection", "clipboard") == "zemtal \xe4"

    line.command('CLIPBOARD_SET "zemtal \xe4"')
    wait_until(offers_text, "other programs do not get the text")
    screen.ask_and_go()
    # The next program may get the number of the one that has gone, and so its answer first.
    wait_until(offers_text, "a program that goes before it has the text ends this one")

    asking = server.line()

    def open_dialog():
        asking.send('CECHO ${$root.func.widget.getstring("", -1, -1, 400, 100, "Who?", "Name")}\n')
        return wait_until(lambda: screen.window("Name"), "the dialog does not open")

    # A dialog takes what another program has copied.
    dialog = open_dialog()
    screen.copy("pasted")
    screen.act("windowactivate", "--sync", dialog, "key", "ctrl+v", "key", "Return")
    answer = asking.read_until("\n")
    check(answer == "303 O.K. pasted", answer)

    # Another program destroys windows: a dialog is cancelled, and the main window comes back and asks.
    screen.act("windowclose", open_dialog())
    answer = asking.read_until("\n")
    check(answer == "501 Usage: CECHO (text)", answer)
    screen.act("windowclose", main)
    main = wait_until(lambda: screen.window("Main").replace(main, ""), "the main window does not come back")
    check(value("1 + 1") == "2", "the program hangs when a window was destroyed")
    screen.act("windowactivate", "--sync", main, "key", "Escape")

    # Closing asks, and Enter says yes.
    screen.act("windowactivate", "--sync", main, "key", "alt+F4")
    check(value("1 + 1") == "2", "closing the window does not ask")

    def ended():
        screen.act("key", "Return")
        return server.process.poll() is not None

    wait_until(ended, "the program does not end")

# A screen that hangs, as behind a network that fails, and then goes, holds nobody up.
with Screen() as screen, Server(sys.argv[1], display=screen.name) as server:
    line = server.line()
    wait_until(lambda: screen.window("Main"), "the window does not open")

    # A window manager that starts just when a window opens may miss it.
    screen.miss_window(lambda: line.command("WINDOW_ADD Missed 300 200"))
    wait_until(lambda: screen.window("Missed"), "a window that the manager has missed is never shown")

    screen.programs[0].send_signal(signal.SIGSTOP)
    try:
        for command in "WINDOW_ADD Other 300 200", "WINDOW_DEL Other", "WINDOW_DEL Main":
            check(line.command(command)[0].startswith("30"), command)
        # Windows that have closed keep no pictures for it.
        before = server.memory()
        for _ in range(150):
            line.command("WINDOW_ADD Other 1000 1000")
            line.command("WINDOW_DEL Other")
        check(server.memory() < before + (400 << 20), f"{before} bytes became {server.memory()}")
    finally:
        screen.programs[0].kill()
    check(line.command("WINDOW_ADD Late 300 200") == ["303 O.K. Late"], "no window without the screen")
