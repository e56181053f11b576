#!/usr/bin/env python3
"""Plays for as long as it is told, with a fault, a switch, a pause or other players every few seconds.

    scripts/build && bench/soak.py --minutes 30

After each round of all these it prints what must stay level: memory, threads, descriptors, the delay and the
offset of sound against picture, judged by screen and sound. It fails when the picture doesn't come back. At the
end sixteen players play at once, and the process exits while they do.
"""
import argparse
import os
import random
import statistics
import sys
import time
import urllib.request

from live import stage

# Commands for the origin and the host, and seconds to wait.
TROUBLES = [
    ["drop"],
    ["end"],
    ["garbage"],
    ["silence", 6],
    ["status /main 404", "drop", 1, "heal"],
    ["status /backup 503", "drop", 1, "heal"],
    ["refuse", "drop", 1, "status / 500", "accept", 1, "status / 404", 1, "heal"],
    ["shift 3600000", 2, "shift -30000"],
    ["pace 0", 3, "pace 1"],
    ["pace 0.5", 4, "pace 1"],
    ["clock 3600", 1, "clock -3600", 1, "drop", 2, "clock 0"],
    ["switch"],
    ["pause", 2, "play"],
    ["stop", "play"],
    ["guests 3", 1, "guests 2"],
]
HOST_COMMANDS = {"switch", "pause", "play", "stop", "guests", "clock"}


def perform(steps, origin, host):
    for step in steps:
        if isinstance(step, int):
            time.sleep(step)
        else:
            (host if step.split()[0] in HOST_COMMANDS else origin).tell(step)


def soak(minutes, origin, host, viewer, stream_start):
    print("| minute | memory, MiB | threads | descriptors | delay, ms | sound after picture, ms | at worst |")
    print("|---|---|---|---|---|---|---|")
    start = time.monotonic()
    while time.monotonic() - start < 60 * minutes:
        offsets = []
        for steps in random.sample(TROUBLES, len(TROUBLES)):
            perform(steps, origin, host)
            since = time.monotonic() + 0.5
            if not stage.wait_for(lambda: len(viewer.since(since)) > 90, 30):
                sys.exit(f"the picture stands after {steps}")
            offsets += [(offset, steps) for offset in viewer.sound_offsets(time.monotonic() - 2)]
        worst, worst_steps = max(offsets, key=lambda entry: abs(entry[0]))
        perform(["guests 0", 10], origin, host)
        print(f"| {(time.monotonic() - start) / 60:.1f} | {stage.status_number(host.process, 'VmRSS') // 1024} "
              f"| {stage.status_number(host.process, 'Threads')} | {len(os.listdir(f'/proc/{host.process.pid}/fd'))} "
              f"| {1000 * viewer.delay(stream_start):.0f} "
              f"| {1000 * statistics.median(offset for offset, _ in offsets):.0f} "
              f"| {1000 * worst:.0f} after {', '.join(map(str, worst_steps))} |", flush=True)


def crowd(origin, host):
    perform(["stop", "guests 16", 5], origin, host)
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
    options = parser.parse_args()

    stage.prepare()
    with stage.Stage() as theatre, stage.Origin() as origin, \
            stage.Viewer(theatre, 720) as viewer, \
            stage.Obedient([stage.PROGRAMS / "soak-host", origin.address], env=theatre.environment) as host:
        for height in 720, 360:
            origin.tell(f"preload h264_{height}.flv")
        for height in 720, 360:  # both resolutions begin now
            urllib.request.build_opener(urllib.request.ProxyHandler({})).open(
                f"{origin.address}/live/h264_{height}.flv").close()
        perform(["play", 3], origin, host)
        soak(options.minutes, origin, host, viewer, origin.first_request())
        return crowd(origin, host)


if __name__ == "__main__":
    sys.exit(main())
