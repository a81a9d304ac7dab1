#!/usr/bin/env python3
"""What the command port does with clients that do not behave."""

import contextlib
import resource
import socket
import sys
import threading
import time

from remote_viewer import login, packet
from zemtal_server import SECRET, Line, Server, check, wait_until


def connect(server):
    return socket.create_connection(("127.0.0.1", server.port), 60)


def read_all(connection):
    data = b""
    try:
        while more := connection.recv(1 << 16):
            data += more
    except ConnectionResetError:
        pass
    return data.decode("latin-1")


def logins(server):
    cases = [
        (f'cookie "{SECRET}"', "200 Welcome to Mirel. Authentication ok."),
        ("COOKIE wrong", "590 Authentication failed"),
        ('COOKIE ""', "590 Authentication failed"),
        ("COOKIE", "590 Authentication failed"),
        ("USER somebody", "590 Authentication failed"),
        ("USER somebody something", "590 Authentication failed"),
        ("HELP", "590 Unknown Authentication command"),
    ]
    for login, answer in cases:
        line = server.line(secret=None)
        check(line.greeting == "200 Welcome to Mirel. Please authenticate.", line.greeting)
        line.send(login + "\n")
        received = line.read_until("\n")
        check(received == answer, f"{login}: {received}")
        if answer.startswith("590"):
            check(line.rest() == "", "a refused client must be cut off")


def many_guesses(server):
    """Who guesses passwords on many connections gets no more of them checked, and holds up nobody."""
    line = server.line()
    line.command("DECLARE int $root.checked")
    server.write("macros/generic/auth/user", """FUNCTION login(string $user, string $password)
CECHO ${$root.checked += 1}
RETURN ${$password == "right" ? 0 : 1}
""")
    line.command("SCRIPTCACHE_FLUSH")
    with contextlib.ExitStack() as guesses:
        for _ in range(100):
            guesses.enter_context(connect(server)).sendall(b"GET /Login/userpass/jane/wrong HTTP/1.1\r\n\r\n")
        server.line().close()  # who has the secret does not wait for them
    _, _, answer = server.request("GET", "/Login/userpass/jane/right")
    check(b"<result>4</result>" in answer, answer)  # the right password, but no session
    checked = int(line.command("CECHO ${$root.checked}")[0].split()[-1])
    check(checked < 50, f"{checked} guesses were checked")


def everything_in_one_packet(server):
    connection = connect(server)
    connection.sendall(f'GET /Telnet HTTP/1.1\r\n\r\nCOOKIE "{SECRET}"\r\nCECHO a\r\n\r\nCECHO b\nCECHO c'.encode())
    connection.shutdown(socket.SHUT_WR)
    lines = read_all(connection).split("\r\n\r\n", 1)[1].splitlines()
    check(lines == ["200 Welcome to Mirel. Please authenticate.", "200 Welcome to Mirel. Authentication ok.",
                    "303 O.K. a", "303 O.K. b"], lines)


def long_lines(server):
    line = server.line()
    longest = "CECHO " + "x" * (10239 - len("CECHO "))
    answer = line.reply(longest)
    check(answer.startswith("303 O.K. xxxx"), answer[:80])
    for length in (10240, 100_000, 3_000_000):
        answer = line.reply("CECHO " + "x" * (length - len("CECHO ")))
        check(answer == "504 Error: Oversized command. Ignoring.\n", f"{length}: {answer[:80]}")
    check(line.reply("CECHO still there") == "303 O.K. still there\n", "the connection must go on")
    stranger = server.line(secret=None)
    stranger.send("x" * 100_000)
    check(stranger.rest().startswith("590"), "a login line has an end")


def quit_closes(server):
    line = server.line()
    line.send("CECHO a\nQUIT\nCECHO b\n")
    check(line.rest() == "303 O.K. a\n200 Closing channel with retcode=0.\n", "QUIT ends the connection")


def unread_replies(server):
    """A client that sends and never reads holds up nobody and is dropped after a while."""
    deaf = server.line()
    deaf.socket.settimeout(1)
    commands = b"CECHO " + b"x" * 4000 + b"\n"
    dropped = False

    def send_for_ever():
        nonlocal dropped
        deadline = time.monotonic() + 120
        while time.monotonic() < deadline:
            try:
                deaf.socket.send(commands * 100)
            except TimeoutError:
                pass
            except OSError:
                dropped = True
                return

    sender = threading.Thread(target=send_for_ever)
    sender.start()
    while sender.is_alive():
        check(server.line().reply("CECHO a") == "303 O.K. a\n", "others must be served")
        time.sleep(0.1)
    check(dropped, "who never reads must be dropped")


def thousand_connections(server):
    most = min(500, resource.getrlimit(resource.RLIMIT_NOFILE)[0] // 2)  # both ends may be as poor in descriptors
    open_ones = [connect(server) for _ in range(most)]
    for number, connection in enumerate(open_ones):
        if number % 2:
            connection.sendall(b"GET /Telnet HTTP/1.1\r\n\r\nCOOK")
        connection.close()
    for _ in range(500):
        connect(server).close()
    check(server.line().reply("CECHO a") == "303 O.K. a\n", "the server must live")


def no_descriptors_left(server):
    """Who comes too late waits until others have gone; the log says so once."""
    line = server.line()
    pid = server.process.pid
    limits = resource.prlimit(pid, resource.RLIMIT_NOFILE)
    resource.prlimit(pid, resource.RLIMIT_NOFILE, (100, limits[1]))
    early = [connect(server) for _ in range(60)]  # some descriptors are for commands
    late = connect(server)
    late.sendall(b"GET /NULL HTTP/1.1\r\n\r\n")
    wait_until(lambda: "Error accepting connection" in server.error_text(), "the limit is never reached")
    check(line.reply("CECHO a") == "303 O.K. a\n", "who is in must be served")
    for connection in early:
        connection.close()
    check(late.recv(100).startswith(b"HTTP/1.1 200 OK"), "the late client gets its turn")
    check(server.error_text().count("Error accepting connection") == 1, "one message is enough")
    resource.prlimit(pid, resource.RLIMIT_NOFILE, limits)


def too_few_descriptors(program):
    """Where nobody could ever be served, the program says so at its start."""
    limits = resource.getrlimit(resource.RLIMIT_NOFILE)
    for count, is_said in (66, True), (67, False):
        resource.setrlimit(resource.RLIMIT_NOFILE, (count, limits[1]))
        with Server(program) as server:
            resource.setrlimit(resource.RLIMIT_NOFILE, limits)
            check(("Nobody can connect" in server.error_text()) == is_said, f"{count}: {server.error_text()}")
            if is_said:
                server.process.terminate()  # a client's command would not arrive
                server.wait()


def lost_clients(server):
    """The system asks after clients that fall silent, since some vanish without a word."""
    line = server.line()
    client = line.socket.getsockname()[1]
    ends = [f"{server.port:04X}", f"{client:04X}"]

    def timer():
        for connection in open("/proc/net/tcp", encoding="ascii").readlines()[1:]:
            fields = connection.split()
            if [address.split(":")[1] for address in fields[1:3]] == ends:
                return fields[5].split(":")[0]
        raise AssertionError("the connection is not listed")

    wait_until(lambda: timer() == "02", "no keepalive timer")


def no_memory_left(server):
    """Who comes while memory is short is let go, or waits; the program lives on. First, since threads that have ended
    leave some memory for others."""
    wait_until(lambda: f":{server.port:04X} " in open("/proc/net/udp", encoding="ascii").read(), "datagrams are not taken")
    server.line().command("CECHO a")
    pid = server.process.pid
    size = server.address_space()
    if size > 1 << 40:
        return  # sanitizers take all addresses, and end a program that gets no more
    line = server.line()
    limits = resource.prlimit(pid, resource.RLIMIT_AS)
    resource.prlimit(pid, resource.RLIMIT_AS, (size, limits[1]))
    unlucky = [connect(server) for _ in range(40)]
    for connection in unlucky:
        try:
            connection.sendall(b"GET /NULL HTTP/1.1\r\n\r\n")
        except OSError:
            pass
    viewer = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
    viewer.connect(("127.0.0.1", server.port))
    for _ in range(20):  # fails once nobody listens any more
        viewer.send(packet(bytes(16), login("jane", "wrong")))
        time.sleep(0.01)
    viewer.close()
    check(line.reply("CECHO a") == "303 O.K. a\n", "who is in must be served")
    resource.prlimit(pid, resource.RLIMIT_AS, limits)
    for connection in unlucky:
        connection.close()
    check(server.line().reply("CECHO a") == "303 O.K. a\n", "the server must live")


def two_clients(server):
    """Each gets its own replies, in order."""
    wrong = []

    def talk(name):
        line = Line(server.port)
        line.send("".join(f"CECHO {name}{i}\n" for i in range(20000)))
        for i in range(20000):
            if (reply := line.read_until("\n")) != f"303 O.K. {name}{i}":
                wrong.append(reply)
                return

    clients = [threading.Thread(target=talk, args=(name,)) for name in "ab"]
    for client in clients:
        client.start()
    for client in clients:
        client.join()
    check(not wrong, wrong)


def main():
    with Server(sys.argv[1]) as server:
        for test in (no_memory_left, logins, many_guesses, everything_in_one_packet, long_lines, quit_closes, thousand_connections,
                     no_descriptors_left, lost_clients, two_clients, unread_replies):
            test(server)
        idle = server.line()  # must not keep the server from ending
    check(idle.rest() == "", "the end of the server ends its connections")
    with Server(sys.argv[1]) as server:
        line = server.line()
        line.send("QUITPROGRAM 0\nCECHO late\n")
        check(line.rest() == "307 O.K. New value is 0\n", "nothing runs behind QUITPROGRAM")
        server.wait()
    too_few_descriptors(sys.argv[1])
    for secret in (None, "", " \nsecond line"):
        with Server(sys.argv[1], secret=secret) as server:
            for tried in ("", " ", "second line"):
                line = server.line(secret=None)
                line.send(f'COOKIE "{tried}"\n')
                check(line.rest().startswith("590"), f"secret {secret!r} must admit nobody, not {tried!r}")
            server.write("config/cookie", SECRET)  # for the way out


if __name__ == "__main__":
    main()
