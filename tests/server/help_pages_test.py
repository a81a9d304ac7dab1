"""Every command has a help page, and the examples on the pages are true."""

import pathlib
import sys

from zemtal_server import Server, check

program = sys.argv[1]
pages = pathlib.Path(program).resolve().parent.parent / "share/mirel/help/commands"


def registered_commands(line):
    """Names, without the titles of modules and sections."""
    return [row[6:].split()[0] for row in line.command("HELP COMMAND *") if row.startswith("300-  ")]


def examples(page):
    """Commands with their answers: indented lines, the commands behind "> "."""
    steps = []
    for line in page.read_text(encoding="ascii").splitlines():
        if line.startswith("    > "):
            steps.append((line[6:], []))
        elif line.startswith("    ") and steps:
            steps[-1][1].append(line[4:])
    return steps


with Server(program) as server:
    commands = registered_commands(server.line())
    missing = [name for name in commands for ending in ("txt", "html") if not (pages / f"{name}.{ending}").exists()]
    check("HELP" in commands and not missing, f"no help page: {missing}")
    for page in sorted(pages.glob("*.txt")):
        line = server.line()
        for command, expected in examples(page):
            answer = line.command(command)
            check(answer == expected, f"{page.name}: > {command}\nexpected: {expected}\nreceived: {answer}")
        line.close()
