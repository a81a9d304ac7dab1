"""Starts a real server for a test and talks to it.

    with Server(sys.argv[1]) as server:
        line = server.line()                  # a logged-in line connection
        print(line.command("HELP KEY"))       # the reply's lines
        print(server.request("GET", "/NULL"))

The server runs quietly, in a home and a working directory of its own that vanish with it. Leaving the block
ends it by QUITPROGRAM and checks the exit code; when anything fails its standard error is printed.
"""

import http.client
import os
import pathlib
import random
import shutil
import socket
import subprocess
import sys
import tempfile
import time

SECRET = "the secret of the tests"
TIMEOUT = 200  # seconds; a server that is this slow hangs, even on a busy machine and under a sanitizer
DATA = pathlib.Path(__file__).resolve().parent.parent / "data"


class Line:
    """A line connection. Texts are ISO 8859-1, as the server's are."""

    def __init__(self, port, secret=SECRET, headers=""):
        self.socket = socket.create_connection(("127.0.0.1", port), TIMEOUT)
        self.socket.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        self.received = b""
        self.commands = 0
        self.ended = False  # seen the end of the connection
        self.send(f"GET /Telnet HTTP/1.1\r\n{headers}\r\n")
        self.header = self.read_until("\r\n\r\n")
        self.greeting = self.read_until("\n")
        if secret is not None:
            self.send(f'COOKIE "{secret}"\n')
            self.greeting = self.read_until("\n")
            if self.greeting != "200 Welcome to Mirel. Authentication ok.":
                raise ConnectionError(f"login refused: {self.greeting}")

    def send(self, text):
        self.socket.sendall(text.encode("latin-1"))

    def read_until(self, end):
        """The text before `end`; at the end of the connection whatever came."""
        end = end.encode("latin-1")
        start = 0
        while (at := self.received.find(end, start)) < 0:
            start = max(0, len(self.received) - len(end))
            try:
                more = self.socket.recv(1 << 16)
            except ConnectionResetError:
                more = b""
            if not more:
                self.ended = True
                at, end = len(self.received), b""
                break
            self.received += more
        text, self.received = self.received[:at], self.received[at + len(end):]
        return text.decode("latin-1")

    def reply(self, command):
        """What the server answers to one line, byte for byte. The answer to a command that does not exist
        marks its end."""
        self.commands += 1
        end = f"end_of_reply_{self.commands}"
        try:
            self.send(f"{command}\n-{end}\n")
        except (BrokenPipeError, ConnectionResetError):
            pass  # what it said before it went is still there to read
        return self.read_until(f"400 Command not found: {end}\n505 Command not found:-{end}\n")

    def command(self, command):
        """The lines of the reply."""
        text = self.reply(command)
        return text.removesuffix("\n").split("\n") if text else []

    def rest(self):
        """All that comes until the server closes the connection."""
        return self.read_until("\0 never sent")

    def close(self):
        self.socket.close()


class Server:
    def __init__(self, binary, *options, macros=None, secret=SECRET, exit_code=0, sample=False, display=None):
        self.binary = os.path.abspath(binary)
        self.options = options
        self.exit_code = exit_code
        self.display = display  # of an X server; None keeps windows in memory
        self.process = None
        self.directory = tempfile.mkdtemp(prefix="zemtal-test-")
        self.home = pathlib.Path(self.directory) / "home"
        self.work = pathlib.Path(self.directory) / "work"
        self.share = self.home / ".mirel" / "share"
        self.work.mkdir()
        if DATA.exists():
            shutil.copytree(DATA, self.work / "data")  # commands may write there
        if secret is not None:
            self.write("config/cookie", secret + "\n")
        if not sample:
            self.write("macros/zemtal/init/sample", "RETURN 1\n")  # most tests need no volume to look at
        for name, text in (macros or {}).items():
            self.write("macros/" + name, text)

    def write(self, name, text):
        """Makes a file in the user's own data tree, which shadows the installed one."""
        path = self.share / name
        path.parent.mkdir(parents=True, exist_ok=True)
        path.write_text(text, encoding="latin-1")

    def __enter__(self):
        try:
            self.start()
        except BaseException:
            self.end(failed=True)
            raise
        return self

    def __exit__(self, kind, value, trace):
        self.end(failed=kind is not None)

    def start(self):
        environment = dict(os.environ, HOME=str(self.home), LC_ALL="C")
        quiet = ["-q"]
        if self.display:
            environment.update(DISPLAY=self.display, GGI_DISPLAY="X")
            quiet = []
        self.errors = open(os.path.join(self.directory, "errors"), "w+b")
        for _ in range(5):
            self.port = free_port()
            self.process = subprocess.Popen(
                [self.binary, *quiet, "-H", "127.0.0.1", "-P", str(self.port), *self.options],
                cwd=self.work, env=environment, stdin=subprocess.DEVNULL, stdout=self.errors,
                stderr=self.errors)
            if self.listens():
                return
        raise RuntimeError("the server does not start")

    def listens(self):
        """Waits for the port. False when another program was faster to take it."""
        deadline = time.monotonic() + TIMEOUT
        while time.monotonic() < deadline:
            if self.process.poll() is not None:
                if "Bind failed" in self.error_text():
                    return False
                raise RuntimeError(f"the server ended with {self.process.returncode} at its start")
            try:
                socket.create_connection(("127.0.0.1", self.port), 1).close()
                return True
            except OSError:
                time.sleep(0.01)
        raise TimeoutError("the server does not listen")

    def line(self, **arguments):
        return Line(self.port, **arguments)

    def request(self, method, path, body=None, headers=None):
        """One HTTP request on a connection of its own: status, headers, body."""
        connection = http.client.HTTPConnection("127.0.0.1", self.port, timeout=TIMEOUT)
        connection.request(method, path, body, headers or {})
        answer = connection.getresponse()
        result = answer.status, answer.headers, answer.read()
        connection.close()
        return result

    def wait(self):
        """The exit code of a server that was told to end."""
        return self.process.wait(TIMEOUT)

    def memory(self, kind="VmRSS"):
        """In bytes, what it uses now; "VmHWM": the most that it ever did."""
        status = open(f"/proc/{self.process.pid}/status", encoding="ascii").read()
        return int(status.partition(f"{kind}:")[2].split()[0]) << 10

    def address_space(self):
        """Its size in bytes; of a program with sanitizers nearly all that there is."""
        return self.memory("VmSize")

    def error_text(self):
        self.errors.seek(0)
        return self.errors.read().decode(errors="replace")

    def end(self, failed):
        try:
            if self.process and not failed:
                if self.process.poll() is None:
                    self.line().reply(f"QUITPROGRAM {self.exit_code}")
                code = self.wait()
                if code != self.exit_code:
                    failed = True
                    raise RuntimeError(f"the server ended with {code}, not with {self.exit_code}")
        except BaseException:
            failed = True
            raise
        finally:
            if self.process and self.process.poll() is None:
                self.process.kill()
                self.process.wait()
            if failed and self.process:
                sys.stderr.write("--- output of the server:\n" + self.error_text() + "---\n")
            shutil.rmtree(self.directory, ignore_errors=True)


claims = []  # of ports, against other tests


def free_port():
    """Below the range from which the system gives ports to clients: one of them might take it meanwhile. Of two tests
    that found the same one free, the slower would talk to the server of the other."""
    while True:
        port = random.randrange(10000, 32768)
        claim = socket.socket(socket.AF_UNIX)
        with socket.socket() as probe:
            try:
                claim.bind(f"\0zemtal-test-{port}")  # ends with this program
                probe.bind(("127.0.0.1", port))
                claims.append(claim)
                return port
            except OSError:
                claim.close()


def check(condition, message):
    """An assertion that says what is wrong and holds in optimised runs, too."""
    if not condition:
        raise AssertionError(message)


def wait_until(ready, message):
    """Waits for what happens by itself; the first true result."""
    deadline = time.monotonic() + TIMEOUT
    while not (result := ready()):
        check(time.monotonic() < deadline, message)
        time.sleep(0.01)
    return result
