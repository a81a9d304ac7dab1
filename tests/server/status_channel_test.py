#!/usr/bin/env python3
"""Lines that programs on one network send each other; here the network is this machine."""

import socket
import sys

from zemtal_server import Server, check, wait_until

GROUP, PORT = "224.0.0.1", 1104
LOCAL = socket.inet_aton("127.0.0.1")


def heard(listener, text):
    """The line that ends so; other programs of this machine may send, too."""
    while not (line := listener.recv(5000).decode()).endswith(text):
        pass
    return line


with Server(sys.argv[1], macros={"note": "CECHO ${$root.view.Main.caption = $argv[3]}\n"}) as server:
    line = server.line()
    listener = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
    listener.settimeout(60)
    listener.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
    listener.bind((GROUP, PORT))
    listener.setsockopt(socket.IPPROTO_IP, socket.IP_ADD_MEMBERSHIP, socket.inet_aton(GROUP) + LOCAL)
    check(line.command("MULTICAST") == ["501 Usage: MULTICAST (string)"], "a message is needed")
    check(line.command("MULTICAST scan  ready") == ["303 O.K. Sent"], "a line goes out")
    check(heard(listener, " scan  ready\n").split()[1] == str(server.process.pid), "it names its sender")
    line.command("MULTICAST " + "x" * 2000)
    check(len(heard(listener, "x\n")) == 1023, "a long line is cut and keeps its end")

    # Each line becomes a command, as long as there are not too many.
    check(line.command("MULTICAST_HANDLER MACRO note") == ["303 O.K. Handler set."], "a handler")
    sender = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
    sender.setsockopt(socket.IPPROTO_IP, socket.IP_MULTICAST_IF, LOCAL)
    for _ in range(3000):
        sender.sendto(b"other 1 flood ${$root.global.quit = 1}\n", (GROUP, PORT))

    def last_word():
        sender.sendto(b"other 1 done\n", (GROUP, PORT))
        return line.command("CECHO ${$root.view.Main.caption}") == ["303 O.K. done"]

    wait_until(last_word, "the handler runs")

    check(line.command('MULTICAST_HANDLER ""') == ["303 O.K. Handler set."], "no handler")
    listener.settimeout(0)  # what is left of the flood
    try:
        while listener.recv(5000):
            pass
    except BlockingIOError:
        listener.settimeout(60)
    sender.sendto(b"other 1 late\n", (GROUP, PORT))
    heard(listener, " late\n")
    check(line.command("CECHO ${$root.view.Main.caption}") == ["303 O.K. done"], "nothing runs any more")

    # Nobody can send lines to this machine alone.
    sender.connect(("127.0.0.1", PORT))
    sender.send(b"other 1 forged\n")
    try:
        sender.send(b"other 1 forged\n")
        check(False, "somebody takes datagrams that were not sent to the group")
    except ConnectionRefusedError:
        pass
