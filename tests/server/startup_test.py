"""Options, exit codes, the personality's scripts, and the greeting at a terminal."""

import gzip
import http.client
import os
import pty
import re
import socket
import subprocess
import sys
import tempfile

from zemtal_server import TIMEOUT, check, free_port

program = os.path.abspath(sys.argv[1])


def run(*options, directory, **environment):
    """Exit code and output of a program that ends by itself."""
    environment = {"PATH": os.environ["PATH"], "HOME": directory, "LC_ALL": "C"} | environment
    result = subprocess.run([program, "-q", *options], cwd=directory, env=environment, capture_output=True,
                            stdin=subprocess.DEVNULL, timeout=TIMEOUT, encoding="latin-1")
    return result.returncode, result.stdout + result.stderr


def batch(command, *options, directory, **environment):
    """What the log gets from a command that the program runs before it ends."""
    options = ["-H", "127.0.0.1", "-P", str(free_port()), *options]
    return run(*options, "-b", f"EVAL DEBUG {command}${{$root.global.quit = 0, \"\"}}", directory=directory,
               **environment)


def test_options_that_end_the_program(directory):
    version = "Zemtal version 1.0.3-1 build 2013-02-14-2359-alpha\n"
    usage = f"Usage: {program} [-b batchcommand] [-p personality] [-t #threads] filenames\n"
    for options, text in [(["-v"], version), (["--version"], version), (["-h"], usage), (["-D", "x"], usage),
                          (["-d", "42"], usage), (["-P", "70000"], usage), (["-t", "many"], usage)]:
        code, output = run(*options, directory=directory)
        check(code == 1 and output.endswith(text), f"{options}: {code} {output}")


def test_worker_count(directory):
    for options, environment, count in [(["-t", "100"], {}, 32), (["-t", "-3"], {}, 0),
                                        ([], {"MIREL_NUMTHREADS": "5"}, 5),
                                        (["-t", "2"], {"MIREL_NUMTHREADS": "5"}, 2)]:
        code, output = batch("${$root.config.computation.threads} workers", *options, directory=directory,
                             **environment)
        check(code == 0 and f":{count} workers\n" in output, f"{options}: {code} {output}")


def test_log_options(directory):
    code, output = batch("-s com ${$root.global.debug[42]}", "-d", "42,255", directory=directory)
    check("debug enabling: 42 ff\n" in output and ":255\n" in output, output)
    batch("to the file", "-l", "log.txt", directory=directory)
    with open(os.path.join(directory, "log.txt"), encoding="latin-1") as log:
        check("to the file\n" in log.read(), "-l")
    _, output = batch("nowhere", "-l", "none/log.txt", directory=directory)
    check("No log is written: none/log.txt: No such file or directory." in output, output)


def test_long_command(directory):
    text = "x" * 3000
    code, output = batch(text, directory=directory)
    check(code == 0 and f":{text}\n" in output, f"-b runs the whole command: {code} {len(output)}")


def test_any_port(directory):
    code, output = run("-P", "0", "-H", "127.0.0.1", "-b",
                       'EVAL DEBUG port ${$root.global.tcp.httpport}${$root.global.quit = 0, ""}', directory=directory)
    port = re.search(r":port (\d+)\n", output)
    check(code == 0 and port and int(port[1]) > 0, f"the port that the system chose: {output}")


def test_start_through_link(directory):
    """The program finds its data beside the file that the link shows at the start."""
    global program
    link, target = os.path.join(directory, "zemtal"), program
    os.symlink(target, link)
    program = link
    try:
        code, output = batch("data ${$root.global.dir.macros}", directory=directory)
    finally:
        program = target
        os.remove(link)
    data = os.path.join(os.path.dirname(os.path.dirname(os.path.realpath(target))), "share")
    check(code == 0 and f":data {data}" in output, output)


def test_exit_codes(directory):
    code, output = run("-P", str(free_port()), "-H", "127.0.0.1", "-b", "QUITPROGRAM 3", directory=directory)
    check(code == 3, f"-b QUITPROGRAM 3: {code} {output}")
    code, output = run("-P", str(free_port()), "-H", "127.0.0.1", "-b", "SPAWNPROCESS kill $PPID; exec sleep 1000",
                       directory=directory)
    check(code == 128 + 15 and "A signal has ended the batch command." in output, f"half a batch: {code} {output}")
    with socket.create_server(("127.0.0.1", 0)) as taken:
        code, output = run("-H", "127.0.0.1", "-P", str(taken.getsockname()[1]), directory=directory)
    check(code == 1 and "Bind failed" in output, f"port taken: {code} {output}")


def test_closed_standard_files(directory):
    """What is written to them must not end up in a file that gets their number."""
    line = f"exec \"$0\" -q -H 127.0.0.1 -P {free_port()} -b 'SPAWNPROCESS ls -l /proc/$PPID/fd >open' <&- >&- 2>&-"
    path = os.path.join(directory, ".mirel/share/macros/zemtal/default/startup")
    os.makedirs(os.path.dirname(path), exist_ok=True)
    with open(path, "w", encoding="latin-1") as macro:
        macro.write("QUITPROGRAM 0\n")
    subprocess.run(["sh", "-c", line, program], cwd=directory, env={"PATH": os.environ["PATH"], "HOME": directory},
                   timeout=TIMEOUT, check=True)
    os.remove(path)
    with open(os.path.join(directory, "open"), encoding="latin-1") as listing:
        text = listing.read()
    check(all(f" {number} -> /dev/null\n" in text for number in range(3)), text)


def test_sample(directory):
    """Without files the program shows one of its own, whatever the way to it is called."""
    path = os.path.join(directory, ".mirel/share/samples/head.3d32.gz")
    os.makedirs(os.path.dirname(path))
    with open(path, "wb") as sample:
        sample.write(gzip.compress(b"3D32\n5 1 1\n\n" + bytes(20)))
    code, output = batch("${$root.vol.current.name} ${$root.vol.current.size.x}", directory=directory)
    check(code == 0 and ":Head 5\n" in output, f"{code} {output}")
    os.remove(path)


def test_working_directory(directory):
    """It may hold anybody's data: no scripts and no secrets."""
    script = os.path.join(directory, "macros/zemtal/default/startup")
    os.makedirs(os.path.dirname(script))
    with open(script, "w", encoding="latin-1") as macro:
        macro.write("QUITPROGRAM 5\n")
    code, output = run("-P", str(free_port()), "-H", "127.0.0.1", "-b", "SCHEDULE QUITPROGRAM 3",
                       directory=directory)
    check(code == 3, f"a script in the working directory ran: {code} {output}")


def test_personality_scripts(directory):
    """They run in their order; what a personality lacks for the start, the program's own provides."""
    macros = {
        "zemtal/init/splash": "zemtal splash",
        "zemtal/default/startup": "zemtal startup",
        "tester/init/load": "load ${$argv[1]} ${$argv[2]} ${$argv.exists(\"0\")}",
        "tester/init/splash_end": "splash_end",
        "tester/default/startup": "startup",
        "tester/default/startup.priv": "priv\nQUITPROGRAM 4",
    }
    for name, text in macros.items():
        path = os.path.join(directory, ".mirel/share/macros", name)
        os.makedirs(os.path.dirname(path), exist_ok=True)
        with open(path, "w", encoding="latin-1") as macro:
            macro.write(f"DEBUG {text}\n")
    start = ["zemtal splash", "load a b c 0", "splash_end"]
    for command, said, code in [("DEBUG batch", [*start, "batch", "startup", "priv"], 4),
                                ("QUITPROGRAM 3", start, 3)]:
        result, output = run("-H", "127.0.0.1", "-P", str(free_port()), "-p", "tester", "-b", command, "a", "b c",
                             directory=directory)
        lines = [line.split(":")[-1] for line in output.splitlines()]
        check(lines == said and result == code, f"{command}: {result} {output}")


def test_greeting(directory):
    """At a terminal the program shows a link that logs a browser in."""
    port = free_port()
    terminal, end = pty.openpty()
    environment = dict(os.environ, HOME=directory)
    process = subprocess.Popen([program, "-q", "-H", "127.0.0.1", "-P", str(port)], cwd=directory, env=environment,
                               stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL, stderr=end)
    os.close(end)
    try:
        text = b""
        while not (link := re.search(rb"http://127\.0\.0\.1:(\d+)(/\S+)\r?\n", text)):
            text += os.read(terminal, 4096)
        check(int(link[1]) == port, text)
        browser = http.client.HTTPConnection("127.0.0.1", port, timeout=TIMEOUT)
        browser.request("GET", link[2].decode())
        answer = browser.getresponse()
        cookie = answer.headers["Set-Cookie"]
        check(answer.status == 200 and cookie, f"{answer.status} {answer.headers}")
        answer.read()
        browser.request("GET", "/CMD/XML/QUITPROGRAM+0", headers={"Cookie": cookie.split(";")[0]})
        check(b"307 O.K." in browser.getresponse().read(), "the link logs in")
        check(process.wait(TIMEOUT) == 0, "exit code")
    finally:
        process.kill()
        process.wait()


with tempfile.TemporaryDirectory(prefix="zemtal test ") as folder:
    test_options_that_end_the_program(folder)
    test_worker_count(folder)
    test_log_options(folder)
    test_long_command(folder)
    test_any_port(folder)
    test_start_through_link(folder)
    test_exit_codes(folder)
    test_greeting(folder)
    test_closed_standard_files(folder)
    test_sample(folder)
    test_working_directory(folder)
    test_personality_scripts(folder)
