"""What a viewer has: a screen, a loudspeaker and an origin, and a record of what the first two showed and when.

All times are those of time.monotonic(), in seconds.
"""
import array
import contextlib
import hashlib
import mmap
import os
import signal
import statistics
import struct
import subprocess
import tempfile
import threading
import time
from pathlib import Path

from . import clips

ROOT = Path(__file__).resolve().parents[2]
PROGRAMS = ROOT / "build/bin"
CLIPS = ROOT / "build/clips" / hashlib.md5(Path(clips.__file__).read_bytes()).hexdigest()  # of that recipe
LOOP = clips.FPS * clips.SECONDS
PACKAGES = ["ffmpeg", "mpv", "pulseaudio", "pulseaudio-utils"]


def prepare():
    subprocess.run([ROOT / "scripts/install-packages", *PACKAGES], check=True)
    clips.make_all(CLIPS, next(ROOT.glob("codec/vvc/testdata/**/*1920x1080*.vvc")))


@contextlib.contextmanager
def running(command, **options):
    process = subprocess.Popen([str(word) for word in command],
                               **{"stdin": subprocess.DEVNULL, "stdout": subprocess.DEVNULL,
                                  "stderr": subprocess.DEVNULL, **options})
    try:
        yield process
    finally:
        process.terminate()
        try:
            process.wait(3)
        except subprocess.TimeoutExpired:
            process.kill()
            process.wait()


def wait_for(condition, seconds):
    deadline = time.monotonic() + seconds
    while not condition() and time.monotonic() < deadline:
        time.sleep(0.01)
    return condition()


def processor_seconds(process):
    fields = Path(f"/proc/{process.pid}/stat").read_text().rsplit(")", 1)[1].split()
    return (int(fields[11]) + int(fields[12])) / os.sysconf("SC_CLK_TCK")


def status_number(process, name):
    return int(Path(f"/proc/{process.pid}/status").read_text().split(name + ":")[1].split()[0])


def move_sound(environment, sink):
    listing = subprocess.check_output(["pactl", "list", "short", "sink-inputs"], env=environment, text=True)
    for line in listing.splitlines():
        subprocess.run(["pactl", "move-sink-input", line.split()[0], sink], env=environment, check=True)


def rises(samples):
    return sum(a < 0 <= b for a, b in zip(samples, samples[1:]))


class Obedient(contextlib.ExitStack):
    """A program that answers each line with a line."""

    def __init__(self, command, **options):
        super().__init__()
        self.process = self.enter_context(
            running(command, text=True, stdin=subprocess.PIPE, stdout=subprocess.PIPE, **options))

    def tell(self, command):
        print(command, file=self.process.stdin, flush=True)
        return self.process.stdout.readline().split()[1:]


class Origin(Obedient):
    def __init__(self, *options):
        super().__init__([PROGRAMS / "live-origin", *options, CLIPS])
        self.address = self.process.stdout.readline().strip()

    def first_request(self):
        return float(self.tell("requests")[0])


class Stage(contextlib.ExitStack):
    """Xvfb and a PulseAudio null sink. Players run with its environment, in a window at the top left."""

    def __init__(self):
        super().__init__()
        folder = Path(self.enter_context(tempfile.TemporaryDirectory()))
        self.screen = screen = self.enter_context(running(["Xvfb", "-displayfd", "1", "-screen", "0", "1920x1080x24", "-fbdir",
                                             folder, "-nocursor", "-noreset"], stdout=subprocess.PIPE, text=True))
        self.environment = {**os.environ, "DISPLAY": ":" + screen.stdout.readline().strip(), "HOME": str(folder),
                            "XDG_RUNTIME_DIR": str(folder), "PULSE_SERVER": f"unix:{folder}/sound",
                            "SDL_AUDIODRIVER": "pulseaudio", "DBUS_SESSION_BUS_ADDRESS": "disabled:",
                            # Xvfb has no graphics card, and an emulated one would cost ffplay five times as much.
                            "SDL_RENDER_DRIVER": "software", "SDL_FRAMEBUFFER_ACCELERATION": "0"}
        with open(folder / "Xvfb_screen0", "rb") as file:
            self.pixels = mmap.mmap(file.fileno(), 0, prot=mmap.PROT_READ)
        header = struct.unpack(">25I", self.pixels[:100])  # of the XWD format
        self.first_pixel, self.row_bytes = header[0] + 12 * header[19], header[12]

        self.enter_context(self._sound_server(folder / "sound", "module-null-sink rate=48000"))
        self.microphone = self.enter_context(running(
            ["parec", "-d", "null.monitor", "--format=s16le", "--rate=48000", "--channels=1", "--latency-msec=4"],
            env=self.environment, stdout=subprocess.PIPE))
        self.microphone.stdout.raw.read(2)  # an idle sink takes up to 2 s to heed a short latency
        self.beeps = []  # (when it began, its pitch in Hz, which second of the clip it is)
        threading.Thread(target=self._listen, daemon=True).start()

    @contextlib.contextmanager
    def _sound_server(self, address, *sinks):
        modules = [*sinks, f"module-native-protocol-unix auth-anonymous=1 socket={address}"]
        with running(["pulseaudio", "-n", "--exit-idle-time=-1", "--use-pid-file=no",
                      *(word for module in modules for word in ("-L", module))], env=self.environment):
            wait_for(address.exists, 10)
            yield

    @contextlib.contextmanager
    def late_devices(self, *delays):
        """Gives an environment in which the sound gets here so many ms late: by the first, until a player is moved."""
        with tempfile.TemporaryDirectory() as folder:
            address = Path(folder) / "sound"
            sinks = (f"module-tunnel-sink server={self.environment['PULSE_SERVER']} sink_name=late{delay} "
                     f"latency_msec={delay} rate=48000" for delay in delays)
            environment = {**self.environment, "PULSE_SERVER": f"unix:{address}", "PULSE_SINK": f"late{delays[0]}"}
            with self._sound_server(address, *sinks):
                yield environment

    def hang_screen(self, seconds):
        self.screen.send_signal(signal.SIGSTOP)
        time.sleep(seconds)
        self.screen.send_signal(signal.SIGCONT)

    def green(self, x, y):
        return self.pixels[self.first_pixel + y * self.row_bytes + 4 * x + 1]

    def _listen(self):
        last_loud, beep = 0, None
        while chunk := self.microphone.stdout.raw.read(4096):
            now, samples = time.monotonic(), array.array("h", chunk[:len(chunk) & ~1])
            if beep:
                beep[1].extend(samples)
                if len(beep[1]) >= 3840:
                    pitch, later_pitch = rises(beep[1][:1920]) * 25, rises(beep[1][2880:3840]) * 50
                    second = round((later_pitch / clips.BEEP_HZ - 1) / clips.PITCH_STEP)
                    self.beeps.append((beep[0], pitch, second))
                    beep = None
            if samples and max(samples) > 4000:
                first = next(i for i, value in enumerate(samples) if abs(value) > 4000)
                if now - last_loud > 0.2:
                    beep = now + first / 48000, samples[first:]  # a monitor gets the sound as the sink begins it
                last_loud = now


class Viewer(contextlib.AbstractContextManager):
    """Watches a window and notes each new picture as (time, frame number)."""

    def __init__(self, stage, height, numbered=True):
        self.stage, self.pictures, self.watching = stage, [], True
        width = height * 16 // 9
        self.fields = [((2 * i + 1) * width // (2 * clips.FIELDS), height // (2 * clips.FIELD_ROWS))
                       for i in range(clips.FIELDS)]
        self.spots = [(x, height // 2) for x in range(0, width, 16)]
        self.thread = threading.Thread(target=self._watch, args=[self._number if numbered else self._looks])
        self.thread.start()

    def __exit__(self, *_):
        self.watching = False
        self.thread.join()

    def _number(self):
        bits = [self.stage.green(x, y) > 128 for x, y in self.fields]
        return sum(bit << i for i, bit in enumerate(bits[2:])) if bits[0] and not bits[1] else None

    def _looks(self):
        looks = bytes(self.stage.green(x, y) for x, y in self.spots)
        return looks if any(looks) else None

    def _watch(self, look):
        while self.watching:
            now, seen = time.monotonic(), look()
            # A second look tells a picture from one that is being drawn.
            if seen is not None and (not self.pictures or seen != self.pictures[-1][1]) and seen == look():
                self.pictures.append((now, seen))
            time.sleep(0.001)

    def since(self, start):
        return [picture for picture in self.pictures if picture[0] >= start]

    def missed(self, start):
        numbers = [number for _, number in self.since(start)]
        return sum((b - a) % LOOP - 1 for a, b in zip(numbers, numbers[1:]))

    def longest_standstill(self, start):
        """None when the picture still stands."""
        times = [when for when, _ in self.since(start - 0.2)]
        if not times or time.monotonic() - times[-1] > 0.5:
            return None
        return max(b - a for a, b in zip([start, *times], times))

    def sound_offsets(self, start):
        """By how much each beep came after its picture; not for one that stands, as a first one does until the sound begins."""
        pictures = self.since(start)
        marks = [(when, number // clips.FPS)
                 for (earlier, before), (when, number), (later, _) in zip(pictures, pictures[1:], pictures[2:])
                 if number % clips.FPS == 0 and (number - before) % LOOP == 1 and later - earlier < 0.12]
        offsets = (min((beep - when for beep, _, second in self.stage.beeps if second == mark), key=abs, default=LOOP)
                   for when, mark in marks)
        return [offset for offset in offsets if abs(offset) < clips.SECONDS / 2]

    def delay(self, stream_start):
        """How far the last second's pictures were behind the source."""
        delays = [(when - stream_start - number / clips.FPS) % clips.SECONDS
                  for when, number in self.since(time.monotonic() - 1)]
        return statistics.median(delays) if delays else None
