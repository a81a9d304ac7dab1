#!/usr/bin/env python3
"""Compares commands over the port with Redis (Debian package redis-server) in the same run.

    cmake --build build --target benchmarks && bench/port.py [ROUNDS]
"""

import pathlib
import subprocess
import sys
import tempfile

ROOT = pathlib.Path(__file__).resolve().parent.parent
sys.path.insert(0, str(ROOT / "tests" / "support"))
from zemtal_server import SECRET, Server, free_port  # noqa: E402


def measure(port, command, greeting=""):
    output = subprocess.run([ROOT / "build" / "bench" / "bench_port", str(port), command, greeting], check=True,
                            capture_output=True, text=True).stdout
    return [float(value) for value in output.split()]


def main():
    rounds = int(sys.argv[1]) if len(sys.argv) > 1 else 3
    greeting = f'GET /Telnet HTTP/1.1\r\n\r\nCOOKIE "{SECRET}"\n'
    redis_port = free_port()
    ours, theirs = [], []
    with tempfile.TemporaryDirectory() as directory, Server(ROOT / "build" / "stage" / "bin" / "zemtal") as server:
        redis = subprocess.Popen(["redis-server", "--port", str(redis_port), "--save", "", "--dir", directory],
                                 stdout=subprocess.DEVNULL)
        try:
            server.line()  # is up; so is Redis by then
            for _ in range(rounds):
                ours.append(measure(server.port, "CECHO hello", greeting))
                theirs.append(measure(redis_port, "PING hello"))
        finally:
            redis.terminate()
            redis.wait()
    print("microseconds per command        ours   redis   ratio")
    for name, own, other in zip(("one at a time", "100 in flight", "8 clients, 100 in flight"), zip(*ours), zip(*theirs)):
        print(f"{name:28} {min(own):7.3f} {min(other):7.3f} {min(own) / min(other):7.2f}")


if __name__ == "__main__":
    main()
