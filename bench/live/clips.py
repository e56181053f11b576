"""The clips that the live benchmarks play, made once with FFmpeg.

Each has 30 pictures a second, a key frame every 2 s, its frame number as a row of black and white fields at the
top, and a beep at the start of every second. After 40 ms the beep tells by its pitch which second it is.
"""
import json
import re
import struct
import subprocess
from pathlib import Path

FPS = 30
SECONDS = 16  # a whole number of AAC frames too, so that the loop has no seam
FIELDS = 12  # white, black, then ten bits
FIELD_ROWS = 8  # the fields are an eighth of the picture high
KEY_FRAME_SECONDS = 2
BEEP_HZ = 1000
PITCH_STEP = 0.2  # for each second

AUDIO, VIDEO = 8, 9
CODECS = {
    "h264": ["-c:v", "libx264", "-preset", "veryfast", "-g", "60", "-sc_threshold", "0"],
    "h265": ["-c:v", "libx265", "-preset", "veryfast", "-x265-params",
             "keyint=60:scenecut=0:open-gop=0:log-level=none"],
}


def _encode(path, codec, height):
    width = height * 16 // 9
    bit = "if(lt(X,2),1-X,mod(floor(N/pow(2,X-2)),2))"
    graph = (f"testsrc2=s={width}x{height}:r={FPS},noise=alls=6:allf=t[scene];"
             f"nullsrc=s={FIELDS}x2:r={FPS},format=gray,geq=lum='255*{bit}',"
             f"scale={width}:{height // FIELD_ROWS}:flags=neighbor[fields];"
             "[scene][fields]overlay,format=yuv420p[out0];"
             f"aevalsrc='0.5*sin(2*PI*t*{BEEP_HZ}*(1+{PITCH_STEP}*floor(t)*gt(mod(t,1),0.04)))*lt(mod(t,1),0.12)'"
             ":s=48000:c=stereo[out1]")
    bitrate = f"{width * height * 2}"
    subprocess.run(["ffmpeg", "-v", "error", "-y", "-f", "lavfi", "-i", graph, "-t", str(SECONDS), *CODECS[codec],
                    "-b:v", bitrate, "-maxrate", bitrate, "-bufsize", bitrate, "-c:a", "aac", path], check=True)


def _copy(source, path):
    subprocess.run(["ffmpeg", "-v", "error", "-y", "-i", source, "-c", "copy", path], check=True)


def _write_flv(path, tags):
    """tags: (time in ms, type, body)"""
    with open(path, "wb") as flv:
        flv.write(b"FLV\x01\x05\0\0\0\x09\0\0\0\0")
        for time, kind, body in sorted(tags, key=lambda tag: tag[0]):
            flv.write(struct.pack(">I", kind << 24 | len(body)) + struct.pack(">I", time << 8) + b"\0\0\0" + body +
                      struct.pack(">I", 11 + len(body)))


def _audio_tags(flv):
    data, at = Path(flv).read_bytes(), 13
    while at < len(data):
        size, time = (int.from_bytes(data[at + i:at + i + 3], "big") for i in (1, 4))
        if data[at] == AUDIO:
            yield time, AUDIO, data[at + 11:at + 11 + size]
        at += 15 + size


def _video_tag(time, codec, is_key, payload, offset=None):
    """With the extended header; a payload without an offset is the configuration."""
    flags = 0x80 | (0x10 if is_key else 0x20) | (offset is not None)
    return time, VIDEO, bytes([flags]) + codec + (b"" if offset is None else offset.to_bytes(3, "big")) + payload


def _hevc_tags(mp4):
    """FFmpeg 5.1 doesn't write H.265 into FLV."""
    data = Path(mp4).read_bytes()
    name = data.rindex(b"hvcC")
    yield _video_tag(0, b"hvc1", True, data[name + 4:name - 4 + int.from_bytes(data[name - 4:name], "big")])
    listing = subprocess.check_output(["ffprobe", "-v", "error", "-select_streams", "v", "-show_packets", "-of",
                                       "json", mp4])
    packets = json.loads(listing)["packets"]
    for packet in packets:
        pts, dts = (round(1000 * (float(packet[key]) - float(packets[0]["dts_time"])))
                    for key in ("pts_time", "dts_time"))
        start = int(packet["pos"])
        yield _video_tag(dts, b"hvc1", "K" in packet["flags"], data[start:start + int(packet["size"])], pts - dts)


def _vvc_tags(stream):
    """Debian has no H.266 encoder, so a test stream with one slice a picture is repeated."""
    pictures, pending = [], b""
    for unit in re.split(b"\0\0\0?\x01", Path(stream).read_bytes())[1:]:
        pending += b"\0\0\0\x01" + unit
        if unit[1] >> 3 <= 11:  # a slice
            pictures.append(pending)
            pending = b""
    yield _video_tag(0, b"vvc1", True, b"\0\0\0\x01")  # the packets have start codes
    for index in range(FPS * SECONDS // len(pictures) * len(pictures)):
        turn = index % len(pictures)
        end_of_sequence = b"\0\0\0\x01\0\xa9" if turn == len(pictures) - 1 else b""
        yield _video_tag(index * 1000 // FPS, b"vvc1", turn == 0, pictures[turn] + end_of_sequence, 0)


def make_all(folder, vvc_stream):
    folder = Path(folder)
    folder.mkdir(parents=True, exist_ok=True)
    sound = lambda: list(_audio_tags(folder / "h264_720.flv"))
    recipes = {
        "h264_360.flv": lambda path: _encode(path, "h264", 360),
        "h264_720.flv": lambda path: _encode(path, "h264", 720),
        "h264_1080.flv": lambda path: _encode(path, "h264", 1080),
        "h265_1080.mp4": lambda path: _encode(path, "h265", 1080),
        "h265_1080.ts": lambda path: _copy(folder / "h265_1080.mp4", path),
        "h265_1080.flv": lambda path: _write_flv(path, [*_hevc_tags(folder / "h265_1080.mp4"), *sound()]),
        "h266_1080.flv": lambda path: _write_flv(path, [*_vvc_tags(vvc_stream), *sound()]),
    }
    for name, make in recipes.items():
        if not (folder / name).exists():
            make(folder / f"new-{name}")
            (folder / f"new-{name}").rename(folder / name)
