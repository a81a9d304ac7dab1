"""A viewer for windows of a running program, by datagrams or over a connection.

    with RemoteViewer(server.port, session, lost=3) as viewer:  # every third datagram
        viewer.wait_for(lambda: viewer.pixel(3, 4) == (255, 255, 255), "a white pixel")

It understands all but JPEG tiles, of which it keeps only the numbers of their packets.
"""

import socket
import struct
import time

from zemtal_server import TIMEOUT, check

HEADER = struct.Struct("<4sHH16s")
TOGETHER = {2: 8, 3: 5, 4: 4}


def packet(session, *subpackets):
    body = b"".join(struct.pack("<HH", len(content) + 4, kind) + content for kind, content in subpackets)
    return HEADER.pack(b"HOT1", HEADER.size + len(body), 0, session) + body


def login(user, password):
    return 0x0001, struct.pack("<32s32s", user.encode(), password.encode())


class RemoteViewer:
    def __init__(self, port, session=bytes(16), stream=False, lost=0):
        self.session, self.lost, self.stream = session, lost, stream
        self.width = self.height = 0
        self.pixels, self.replies, self.addresses, self.fragments = {}, [], [], {}
        self.arrived, self.received, self.ended = 0, b"", False
        if stream:
            self.socket = socket.create_connection(("127.0.0.1", port), TIMEOUT)
            self.socket.sendall(b"GET /Marigold/stream HTTP/1.1\r\n\r\n")
            while not self.received.endswith(b"\r\n\r\n"):
                self.received += self.socket.recv(1)
            self.received = b""
        else:
            self.socket = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
            self.socket.connect(("127.0.0.1", port))
        if any(session):
            self.send((0x0280, b"\0\0"))

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.socket.close()

    def send(self, *subpackets):
        self.socket.sendall(packet(self.session, *subpackets))

    def pixel(self, x, y):
        return self.pixels.get((x, y))

    def wait_for(self, condition, message):
        deadline = time.monotonic() + TIMEOUT
        while not condition():
            check(time.monotonic() < deadline and not self.ended, message)
            self.receive()

    def receive(self):
        """Takes what comes within a moment, and notices when the server hangs up."""
        try:
            self.receive_some()
        except ConnectionError:  # also while it confirms what arrived before
            self.ended = True

    def receive_some(self):
        self.socket.settimeout(0.1)
        try:
            data = self.socket.recv(1 << 16)
        except TimeoutError:
            return
        if self.stream:
            self.ended = not data
            self.received += data
            while len(self.received) >= 24 and len(self.received) >= (length := HEADER.unpack_from(self.received)[1]):
                self.take(self.received[:length])
                self.received = self.received[length:]
            return
        self.arrived += 1
        if not self.lost or self.arrived % self.lost:
            self.take(data)

    def take(self, data):
        magic, length, number, _ = HEADER.unpack_from(data)
        check(magic == b"HOT1" and length == len(data), data[:24])
        at = HEADER.size
        while at < length:
            size, kind = struct.unpack_from("<HH", data, at)
            check(size >= 4 and at + size <= length, "a broken packet")
            if kind == 0x6670:
                self.join(data[:24], number, data[at + 4:at + size])
                return
            self.act(kind, data[at + 4:at + size])
            at += size
        if number != 1:
            self.send((0x0280, struct.pack("<HH", 1, number)))

    def join(self, header, number, content):
        offset, total = struct.unpack_from("<HH", content)
        pieces = self.fragments.setdefault(number, {})
        pieces[offset] = content[4:]
        if sum(map(len, pieces.values())) == total:
            self.take(b"".join(pieces[start] for start in sorted(self.fragments.pop(number))))

    def act(self, kind, content):
        if kind == 0x0000:
            self.replies.append(content.split(b"\0")[0].decode())
        elif kind == 0x0120:
            size = struct.unpack("<HH", content)
            if size != (self.width, self.height):
                self.width, self.height = size
                self.pixels = {}
        elif kind == 0x0300:
            self.addresses.append(struct.unpack(f"16s{len(content) - 16}s", content))
        elif 0x0200 <= kind <= 0x0203 and kind != 0x0202:
            self.draw(kind, *struct.unpack_from("<HHHH", content), content[8:])

    def draw(self, kind, top, left, bottom, right, data):
        for i in range((bottom - top) * (right - left)):
            if kind == 0x0203:
                color = 0
            elif kind == 0x0200:
                color = 3 * i
            else:
                count, together = data[0], TOGETHER[data[0]]
                digits = data[1 + 3 * count + i // together]
                color = 1 + 3 * (digits // count ** (together - 1 - i % together) % count)
            self.pixels[left + i % (right - left), top + i // (right - left)] = tuple(data[color:color + 3])
