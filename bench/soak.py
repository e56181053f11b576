#!/usr/bin/env python3
"""Plays for as long as it is told, with trouble every few seconds, from servers and publishers of many kinds.

    scripts/build && bench/soak.py --minutes 30

After each trouble it checks this rule, by screen and sound: a few seconds later every track that the server sends
plays in step, or the host has been told, by a stall or an error. It prints each breach with what led to it.

After each round of all troubles it prints what must stay level: memory, threads, descriptors, the delay, and the
offset of sound against picture. At the end sixteen players play at once, and the process exits while they do.
"""
import argparse
import os
import random
import re
import statistics
import sys
import time
import urllib.request

from live import stage

# Commands for the origin, the host and the screen, and seconds to wait. A..B is a number between them.
TROUBLES = [
    "drop",
    "end",
    "garbage",
    "silence, 2..8",
    "silence, 2..8, drop",
    "status /main 404, drop, 1, heal",
    "status /backup 503, drop, 1, heal",
    "refuse, drop, 1, status / 500, accept, 1, status / 404, 1, heal",
    "shift 3600000, 2, shift -30000",
    "restart",
    "without video, 2..5, restart, 1, without nothing",
    "without video, 4..14, rule, without nothing",
    "without sound, 4..14, rule, without nothing",
    "without sound, 1, without nothing, 1, without sound, 1, without nothing",
    "without video, 1, without nothing, 2, without sound, 2..6, without nothing",
    "guests 0, stray video 500..9000, 2, guests 2",
    "guests 0, stray video -9000..-500, 2, guests 2",
    "guests 0, stray sound 500..9000, 2, guests 2",
    "guests 0, stray sound -9000..-500, 2, guests 2",
    "pace 0, 1..5, pace 1",
    "pace 0.5, 4, pace 1",
    "clock 3600, 1, clock -3600, 1, drop, 2, clock 0",
    "hang 2..14",
    "switch",
    "pause, 1..12, play",
    "stop, play",
    "guests 3, 1, guests 2",
]
# What a new connection meets from then on.
SERVERS = [
    "",
    "tracks / 0 0 0",
    "tracks / 1 0 0",
    "tracks / 4 0 0",
    "tracks / 5 1000..4000 0",
    "tracks / 5 0 1000..4000",
    "tracks / 1 1000..4000 0",
    "tracks / 4 0 1000..4000",
    "within /",
    "late / 1000..4000",
]
HOST_COMMANDS = {"switch", "pause", "play", "stop", "guests", "clock"}

FEW_SECONDS = 10
SECONDS_TO_RECOVER = 40  # once the host has been told
IN_STEP_SECONDS = 0.15


def draw(steps):
    between = lambda match: str(random.randint(int(match[1]), int(match[2])))
    return re.sub(r"(-?\d+)\.\.(-?\d+)", between, steps)


class Soak:
    def __init__(self, theatre, origin, host, viewer):
        self.theatre, self.origin, self.host, self.viewer = theatre, origin, host, viewer
        self.missing_track = "nothing"
        self.offsets = []  # (sound after picture, what went before)
        self.history = []  # what was performed last
        self.breaches = 0

    def perform(self, steps):
        for step in steps.split(", "):
            command, *words = step.split()
            if command.isdigit():
                time.sleep(int(command))
            elif command == "rule":
                self.check(steps)
            elif command == "hang":
                self.theatre.hang_screen(int(words[0]))
            else:
                (self.host if command in HOST_COMMANDS else self.origin).tell(step)
            if command == "without":
                self.missing_track = words[0]

    def defect(self, since):
        """What the last 3 s lacked; nothing when all tracks play in step."""
        start = max(since, time.monotonic() - 3)
        if self.missing_track != "sound" and sum(beep[0] > start for beep in self.theatre.beeps) < 2:
            return "no sound"
        if self.missing_track != "video" and len(self.viewer.since(start)) < 45:
            return "no pictures"
        if self.missing_track != "nothing":
            return None
        offsets = self.viewer.sound_offsets(start)
        if not offsets:
            return "out of step"
        offset = max(offsets, key=abs)
        return f"sound {1000 * offset:.0f} ms after the picture" if abs(offset) > IN_STEP_SECONDS else None

    def check(self, steps):
        start = last_told = time.monotonic()
        time.sleep(3)  # what is buffered may still play
        while defect := self.defect(start):
            now = time.monotonic()
            waited = now - start
            if self.host.tell("told"):
                last_told = now
            if waited > SECONDS_TO_RECOVER or now - last_told > FEW_SECONDS:
                self.breaches += 1
                print(f"\n{time.strftime('%T')} the rule is broken: {defect} {waited:.0f} s after",
                      *self.history, sep="\n    ", end="\n\n", flush=True)
                self.perform("heal, stop, play")
                if not stage.wait_for(lambda: not self.defect(start), SECONDS_TO_RECOVER):
                    sys.exit("a new play of a good stream is no better")
                return
            time.sleep(0.2)
        self.offsets += [(offset, steps) for offset in self.viewer.sound_offsets(time.monotonic() - 3)]

    def round(self):
        self.offsets = []
        for trouble in random.sample(TROUBLES, len(TROUBLES)):
            steps = [random.choice(SERVERS), trouble]
            if random.random() < 0.3:  # one trouble on top of another
                steps.append(random.choice(TROUBLES))
            steps = draw(", ".join(filter(None, steps)))
            self.history = [*self.history[-2:], steps]
            self.perform(steps)
            self.check(steps)
            self.perform("heal")
        self.perform("guests 0, 10")


def soak(minutes, seed, theatre, origin, host, viewer):
    random.seed(seed)
    play = Soak(theatre, origin, host, viewer)
    print(f"seed {seed}\n")
    print("| minute | memory, MiB | threads | descriptors | delay, ms | sound after picture, ms | at worst | broken |")
    print("|---|---|---|---|---|---|---|---|", flush=True)
    start = time.monotonic()
    while time.monotonic() - start < 60 * minutes:
        play.round()
        worst, worst_steps = max(play.offsets, key=lambda entry: abs(entry[0]))
        print(f"| {(time.monotonic() - start) / 60:.1f} | {stage.status_number(host.process, 'VmRSS') // 1024} "
              f"| {stage.status_number(host.process, 'Threads')} | {len(os.listdir(f'/proc/{host.process.pid}/fd'))} "
              f"| {1000 * (viewer.delay(origin.first_request()) or -1):.0f} "
              f"| {1000 * statistics.median(offset for offset, _ in play.offsets):.0f} "
              f"| {1000 * worst:.0f} after {worst_steps} | {play.breaches} |", flush=True)
    return play.breaches


def crowd(origin, host):
    for command in "stop", "guests 16":
        host.tell(command)
    time.sleep(5)
    host.tell("count")
    time.sleep(20)
    shown, missed = host.tell("count")
    print(f"\nSixteen players at 360p, 20 s: {shown} pictures shown, {missed} missed")
    host.process.stdin.close()
    status = host.process.wait(10)
    print(f"Exit while they play: status {status}")
    return status


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--minutes", type=float, default=30)
    parser.add_argument("--seed", type=int, default=random.randrange(10000), help="for the same troubles again")
    parser.add_argument("--log", help="a file for the player's log")
    options = parser.parse_args()

    stage.prepare()
    with stage.Stage() as theatre, stage.Origin() as origin, \
            stage.Viewer(theatre, 720) as viewer, \
            stage.Obedient([stage.PROGRAMS / "soak-host", origin.address, *([options.log] if options.log else [])],
                           env=theatre.environment) as host:
        for height in 720, 360:
            origin.tell(f"preload h264_{height}.flv")
        for height in 720, 360:  # both resolutions begin now
            urllib.request.build_opener(urllib.request.ProxyHandler({})).open(
                f"{origin.address}/live/h264_{height}.flv").close()
        host.tell("play")
        time.sleep(3)
        breaches = soak(options.minutes, options.seed, theatre, origin, host, viewer)
        return crowd(origin, host) or breaches > 0


if __name__ == "__main__":
    sys.exit(main())
