#!/usr/bin/env python3
"""Plays a transcript to a real server and compares the replies.

    play_session.py PROGRAM TRANSCRIPT

The transcript's lines:

    # text        a comment
    > COMMAND     sent as it stands
    text          a line that the server must answer to the command before, exactly
    ~ REGEX       a line of the answer that must match as a whole
    $ file NAME   the lines after it that begin with a tab make a macro of that name (without their tab)
    $ sample      the server begins with the sample head
    $ exit CODE   the command before has ended the server, with this code

Empty lines at the end of an answer do not count, so they may separate the parts of a transcript. All macros
are written before the server starts. A command after one that closed the connection gets a new connection.
Files of tests/data are found as data/NAME. Texts are UTF-8 here and ISO 8859-1 for the server.
"""

import pathlib
import re
import sys

from zemtal_server import Server


class Step:
    def __init__(self, number, command):
        self.number = number
        self.command = command
        self.expected = []
        self.exit_code = None


def read_transcript(path):
    """Its steps, its macros by name, and whether it wants the sample."""
    steps, macros, sample = [], {}, False
    macro = None
    for number, line in enumerate(pathlib.Path(path).read_text(encoding="utf-8").split("\n"), 1):
        if line.startswith("\t") and macro:
            macros[macro] += line[1:] + "\n"
            continue
        macro = None
        if line.startswith("#"):
            continue
        if line.startswith("> ") or line == ">":
            steps.append(Step(number, line[2:]))
        elif line.startswith("$ file "):
            macro = line.removeprefix("$ file ").strip()
            macros[macro] = ""
        elif line == "$ sample":
            sample = True
        elif line.startswith("$ exit ") and steps:
            steps[-1].exit_code = int(line.removeprefix("$ exit "))
        elif steps:
            steps[-1].expected.append(line)
        elif line.strip():
            sys.exit(f"{path}:{number}: nothing was sent yet, so this is no answer: {line}")
    return steps, macros, sample


def without_blank_end(lines):
    while lines and not lines[-1].strip():
        lines = lines[:-1]
    return lines


def matches(expected, line):
    return re.fullmatch(expected[2:], line) if expected.startswith("~ ") else expected == line


def play(server, steps, path):
    """The number of answers that differ; prints them."""
    failures = 0
    line = server.line()
    for step in steps:
        if line.ended:
            line = server.line()
        answer = without_blank_end(line.command(step.command))
        expected = without_blank_end(step.expected)
        if len(answer) != len(expected) or not all(map(matches, expected, answer)):
            failures += 1
            print(f"{path}:{step.number}: > {step.command}")
            print("  expected:", *expected or ["(nothing)"], sep="\n    ")
            print("  received:", *answer or ["(nothing)"], sep="\n    ")
        if step.exit_code is not None:
            server.exit_code = step.exit_code
            server.wait()
    return failures


def main():
    program, path = sys.argv[1:]
    steps, macros, sample = read_transcript(path)
    with Server(program, macros=macros, sample=sample) as server:
        failures = play(server, steps, path)
        if failures:
            raise SystemExit(f"{failures} of {len(steps)} answers differ")


if __name__ == "__main__":
    main()
