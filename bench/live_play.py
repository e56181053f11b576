#!/usr/bin/env python3
"""Runs orvane-play, ffplay and mpv in turn against the test origin, and prints one table.

    scripts/build && bench/live_play.py

It judges by the screen (Xvfb) and the sound (a PulseAudio null sink), not by what a player says of itself. Streams
have 30 pictures a second and a key frame every 2 s, and are joined 1 s after one. It takes about nine minutes for
each player, and wants an idle machine.
"""
import argparse
import contextlib
import statistics
import sys
import time

from live import clips, stage

JOIN_SECONDS = 1
SKIPPING = '{"NetworkAdapt": {"Enabled": 1, "HurryType": 1, "HurryMillisecond": 1500}}'


def orvane(width, height, url, backup, settings):
    return [stage.PROGRAMS / "orvane-play", "--geometry", f"{width}x{height}",
            *(["--backup", backup] if backup else []), *(["--settings", settings] if settings else []), url]


def ffplay(width, height, url, _backup, _settings):
    return ["ffplay", "-v", "quiet", "-noborder", "-left", 0, "-top", 0, "-x", width, "-y", height, url]


def mpv(width, height, url, backup, _settings):
    return ["mpv", "--no-config", "--really-quiet", "--no-border", "--osc=no", "--vo=x11",
            f"--geometry={width}x{height}+0+0", url, *([backup] if backup else [])]


PLAYERS = {"orvane-play": orvane, "ffplay": ffplay, "mpv": mpv}


class Play(contextlib.ExitStack):
    """One player on one clip. It has shown its first picture, if it ever will, when this is made."""

    def __init__(self, theatre, player, clip="h264_720.flv", backup=False, settings=None, server=None,
                 devices=None):
        super().__init__()
        height = int(clip.split("_")[1].split(".")[0])
        path = ("/live/" if clip.endswith(".flv") else "/file/") + clip
        self.origin = self.enter_context(stage.Origin("--join-after", 1000 * JOIN_SECONDS))
        if clip.endswith(".flv"):
            self.origin.tell(f"preload {clip}")
        if server:
            self.origin.tell(server)
        self.viewer = self.enter_context(stage.Viewer(theatre, height, numbered=not clip.startswith("h266")))
        command = player(height * 16 // 9, height, f"{self.origin.address}/main{path}",
                         backup and f"{self.origin.address}/backup{path}", settings)
        self.environment = self.enter_context(theatre.late_devices(*devices)) if devices else theatre.environment
        self.started = time.monotonic()
        self.process = self.enter_context(stage.running(command, env=self.environment))
        self.shows = stage.wait_for(lambda: self.viewer.pictures, 6)

    def settle(self):
        time.sleep(3)
        return time.monotonic()

    def delay(self):
        return self.viewer.delay(self.origin.first_request() - JOIN_SECONDS)

    def worst_offset(self, start):
        return max(self.viewer.sound_offsets(start), key=abs, default=None)


def ms(seconds, otherwise="-"):
    return otherwise if seconds is None else f"{1000 * seconds:.0f} ms"


def start_up(play):
    from_request, from_start = [], []
    for _ in range(7):
        with play() as p:
            from_request.append(p.viewer.pictures[0][0] - p.origin.first_request())
            from_start.append(p.viewer.pictures[0][0] - p.started)
    yield "request to first picture", ms(statistics.median(from_request))
    yield "start of the process to first picture", ms(statistics.median(from_start))


def steady(play):
    with play() as p:
        start = p.settle()
        time.sleep(20)
        yield "pictures missed in 20 s", p.viewer.missed(start)
        yield "sound after picture, median", ms(statistics.median(p.viewer.sound_offsets(start)))
        yield "sound after picture, worst", ms(p.worst_offset(start))


def late_devices(play):
    for devices in (20, 300), (300, 20):
        with play(devices=devices) as p:
            offsets = []
            for device in devices:
                stage.move_sound(p.environment, f"late{device}")
                start = p.settle()
                time.sleep(8)
                heard = p.viewer.sound_offsets(start)
                offsets.append(ms(statistics.median(heard) if heard else None, "broken"))
            yield "device that is {} ms late, then one of {} ms: sound after picture".format(*devices), ", ".join(offsets)


def cost(play):
    for codec, clips_to_try in ("H.264", ["h264_1080.flv"]), ("H.265", ["h265_1080.flv", "h265_1080.ts"]):
        for clip in clips_to_try:
            with play(clip) as p:
                if not p.shows:
                    continue
                start, before = p.settle(), stage.processor_seconds(p.process)
                time.sleep(10)
                used = (stage.processor_seconds(p.process) - before) / (time.monotonic() - start)
                yield f"processor time, {codec} 1080p", f"{100 * used:.0f} % of a core"
                yield f"peak memory, {codec} 1080p", f"{stage.status_number(p.process, 'VmHWM') // 1024} MiB"
                break


def new_codecs(play):
    for codec in "265", "266":
        with play(f"h{codec}_1080.flv") as p:
            result = "nothing"
            if p.shows:
                start = p.settle()
                time.sleep(10)
                times = [when for when, _ in p.viewer.since(start)]
                result = f"{round((times[-1] - times[0]) * clips.FPS) + 1 - len(times)} missed"
            yield f"H.{codec} in FLV, 1080p for 10 s", result


def tracks(play):
    servers = {
        "pictures are not announced": "tracks / 4 0 0",
        "pictures begin 3 s late": "tracks / 4 0 3000",
        "sound begins 3 s late": "tracks / 1 3000 0",
        "joined between two key frames": "within /",
    }
    for name, server in servers.items():
        with play(server=server) as p:
            time.sleep(8)
            shown = p.viewer.pictures[0][0] - p.origin.first_request() if p.shows else None
            offset = statistics.median(p.viewer.sound_offsets(time.monotonic() - 4) or [0]) if p.shows else None
            yield f"{name}: first picture, sound after picture", f"{ms(shown, 'never')}, {ms(offset)}"


def absences(play):
    """Servers, and lists as those of the faults."""
    scripts = {
        "sound never comes": ("tracks / 5 600000 0", []),
        "sound pauses for 1 s, then for 5 s": (None, ["without sound", 1, "without nothing", 4,
                                                      "without sound", 5, "without nothing"]),
        "pictures leave the server 1.8 s after their sound": ("late / 1800", []),
        "pictures leave the server 4 s after their sound": ("late / 4000", []),
    }
    for name, (server, script) in scripts.items():
        with play(server=server) as p:
            start = time.monotonic()
            perform(script + [12], p)
            yield f"{name}: picture stands, sound after picture in the end", \
                f"{ms(p.viewer.longest_standstill(start), 'for good')}, {ms(p.worst_offset(time.monotonic() - 4))}"


def perform(script, play):
    for step in script:
        time.sleep(step) if isinstance(step, int) else play.origin.tell(step)


def faults(play):
    """Each is a list of commands for the origin, and of seconds to wait."""
    scripts = {
        "connection dropped": ["drop", 5],
        "main line dead, backup alive": ["status /main 404", "drop", 6],
        "a drop, then 3 s of refusals, 500 and 404":
            ["refuse", "drop", 1, "status / 500", "accept", 1, "status / 404", 1, "heal", 7],
        "connection open but silent": ["silence", 10],
        "time stamps jump an hour ahead": ["shift 3600000", 6],
        "time stamps jump 30 s back": ["shift 60000", 4, "shift -30000", 6],
        "garbage between tags": ["garbage", 5],
    }
    offsets = []
    for name, script in scripts.items():
        with play(backup="backup" in name) as p:
            start = p.settle()
            perform(script, p)
            yield f"{name}: picture stands", ms(p.viewer.longest_standstill(start), "for good")
            offsets += p.viewer.sound_offsets(time.monotonic() - 3)
    yield "sound after picture after these faults, worst", ms(max(offsets, key=abs, default=None))


def in_step(play):
    """How much later the pictures are for good, while the sound goes on."""
    troubles = {
        "one picture stamped 3.5 s ahead": lambda p: p.origin.tell("stray video 3500"),
        "one sound stamped 3.5 s ahead": lambda p: p.origin.tell("stray sound 3500"),
        "a screen that hangs for 12.5 s": lambda p: p.viewer.stage.hang_screen(12.5),
    }
    for name, trouble in troubles.items():
        with play() as p:
            p.settle()
            before = p.delay()
            trouble(p)
            time.sleep(8)
            after = p.delay()
            yield f"{name}: pictures later than before, worst offset", \
                f"{ms(after and after - before, 'no picture')}, {ms(p.worst_offset(time.monotonic() - 4))}"


def catch_up(play):
    for name, pace, seconds, settings in (("a stall of 3 s", 0, 3, None), ("6 s at half pace", 0.5, 6, None),
                                          ("a stall of 3 s, set to skip", 0, 3, SKIPPING)):
        with play(settings=settings) as p:
            p.settle()
            p.origin.tell(f"pace {pace}")
            time.sleep(seconds)
            p.origin.tell("pace 1")
            start = time.monotonic() + 1
            time.sleep(20)
            yield f"delay 20 s after {name}", ms(p.delay())
            pitches = [pitch for when, pitch, _ in p.viewer.stage.beeps if when >= start] or [0]
            yield f"meanwhile, after {name}: worst offset, pitch of 1000 Hz", \
                f"{ms(p.worst_offset(start))}, {statistics.median(pitches):.0f} Hz"


MEASURES = {measure.__name__: measure
            for measure in (start_up, steady, late_devices, cost, new_codecs, tracks, absences, faults, in_step,
                            catch_up)}


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--players", nargs="+", choices=PLAYERS, default=list(PLAYERS))
    parser.add_argument("--only", nargs="+", choices=MEASURES, default=list(MEASURES))
    options = parser.parse_args()

    stage.prepare()
    rows = {}
    with stage.Stage() as theatre:
        for measure in options.only:
            for name in options.players:
                for row, value in MEASURES[measure](lambda *a, **k: Play(theatre, PLAYERS[name], *a, **k)):
                    rows.setdefault(row, {})[name] = value
                    print(f"{name}: {row}: {value}", file=sys.stderr)

    print("| |", " | ".join(options.players), "|\n|---|" + "---|" * len(options.players))
    for row, values in rows.items():
        print(f"| {row} |", " | ".join(str(values.get(name, "-")) for name in options.players), "|")


if __name__ == "__main__":
    main()
