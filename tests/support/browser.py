"""Drives a Chromium without a window over its debugging port.

    with Browser(1280, 800) as browser:       # the size of the page
        browser.open("http://127.0.0.1:8034/")
        browser.run("document.title")         # the value of a script; promises are awaited
        browser.drag((100, 100), (300, 100))
"""

import base64
import json
import os
import pathlib
import re
import shutil
import socket
import struct
import subprocess
import tempfile
import time
import urllib.request

from zemtal_server import TIMEOUT, check

OPTIONS = ("--headless", "--disable-gpu", "--disable-quic", "--no-first-run", "--disable-background-networking",
           "--disable-component-update", "--disable-sync", "--remote-debugging-port=0")


class WebSocket:
    """As much of the protocol as one long conversation needs."""

    def __init__(self, address):
        host, port, path = re.fullmatch(r"ws://([^:/]+):(\d+)(/.*)", address).groups()
        self.socket = socket.create_connection((host, int(port)), TIMEOUT)
        key = base64.b64encode(os.urandom(16)).decode()
        self.socket.sendall(f"GET {path} HTTP/1.1\r\nHost: {host}:{port}\r\nUpgrade: websocket\r\n"
                            f"Connection: Upgrade\r\nSec-WebSocket-Key: {key}\r\n"
                            "Sec-WebSocket-Version: 13\r\n\r\n".encode())
        self.stream = self.socket.makefile("rb")
        while self.stream.readline().strip():
            pass

    def send(self, text):
        data = text.encode()
        length = (struct.pack(">B", 128 | len(data)) if len(data) < 126 else
                  struct.pack(">BH", 254, len(data)) if len(data) < 1 << 16 else struct.pack(">BQ", 255, len(data)))
        self.socket.sendall(b"\x81" + length + bytes(4) + data)  # a mask of zeros

    def receive(self):
        data, last = b"", False
        while not last:
            start, length = self.stream.read(2)
            last = start & 128
            if length == 126:
                length, = struct.unpack(">H", self.stream.read(2))
            elif length == 127:
                length, = struct.unpack(">Q", self.stream.read(8))
            data += self.stream.read(length)
        return data.decode()


class PageGone(Exception):
    """The page went on to another one while a script ran in it."""


class Browser:
    def __init__(self, width, height):
        self.profile = pathlib.Path(tempfile.mkdtemp(prefix="zemtal-browser-"))
        sandbox = ("--no-sandbox",) if os.getuid() == 0 else ()
        self.process = subprocess.Popen(
            ["chromium", *OPTIONS, *sandbox, f"--user-data-dir={self.profile}", f"--window-size={width},{height}",
             "about:blank"], stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
        try:
            self.connect()
            # The window also holds a bar that warns when there is no sandbox, as for root.
            self.call("Emulation.setDeviceMetricsOverride", width=width, height=height, deviceScaleFactor=1, mobile=False)
        except BaseException:
            self.close()
            raise

    def connect(self):
        port_file = self.profile / "DevToolsActivePort"
        deadline = time.monotonic() + TIMEOUT
        while not (port_file.exists() and port_file.read_text().count("\n")):
            check(self.process.poll() is None and time.monotonic() < deadline, "the browser does not start")
            time.sleep(0.02)
        port = port_file.read_text().split()[0]
        with urllib.request.urlopen(f"http://127.0.0.1:{port}/json", timeout=TIMEOUT) as answer:
            page = next(target for target in json.load(answer) if target["type"] == "page")
        self.line = WebSocket(page["webSocketDebuggerUrl"])
        self.calls = 0
        self.problems = []  # what the page complained about
        for domain in ("Page", "Runtime", "Log"):
            self.call(domain + ".enable")

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.close()

    def close(self):
        self.process.kill()
        self.process.wait()
        shutil.rmtree(self.profile, ignore_errors=True)

    def call(self, method, **parameters):
        self.calls += 1
        self.line.send(json.dumps({"id": self.calls, "method": method, "params": parameters}))
        while True:
            message = json.loads(self.line.receive())
            if message.get("id") == self.calls:
                if "navigated" in message.get("error", {}).get("message", ""):
                    raise PageGone
                check("error" not in message, message)
                return message["result"]
            if message["method"] in ("Runtime.exceptionThrown", "Log.entryAdded"):
                self.problems.append(message["params"])

    def open(self, address):
        self.call("Page.navigate", url=address)

    def run(self, script):
        result = self.call("Runtime.evaluate", expression=script, awaitPromise=True, returnByValue=True)
        check("exceptionDetails" not in result, result)
        return result["result"].get("value")

    def wait_for(self, script):
        """The value of the script as soon as it means true."""
        deadline = time.monotonic() + TIMEOUT
        while True:
            try:
                if value := self.run(script):
                    return value
            except PageGone:
                pass  # the next one may fulfil it
            check(time.monotonic() < deadline, f"never true: {script}; {self.problems}")
            time.sleep(0.05)

    def drag(self, start, end, steps=10, button="left"):
        def mouse(kind, place):
            self.call("Input.dispatchMouseEvent", type=kind, x=place[0], y=place[1], button=button, clickCount=1,
                      buttons=1 if button == "left" else 2)
        mouse("mousePressed", start)
        for i in range(1, steps + 1):
            mouse("mouseMoved", [a + (b - a) * i / steps for a, b in zip(start, end)])
        mouse("mouseReleased", end)

    def type(self, text):
        self.call("Input.insertText", text=text)

    def press(self, key, code):
        self.call("Input.dispatchKeyEvent", type="keyDown", key=key, windowsVirtualKeyCode=code)
        self.call("Input.dispatchKeyEvent", type="keyUp", key=key, windowsVirtualKeyCode=code)

    def screenshot(self):
        """The page as PNG data."""
        return base64.b64decode(self.call("Page.captureScreenshot", format="png")["data"])
