#!/usr/bin/env python3
"""Compares the speed of one of our decoders with a yardstick: hevcdec with FFmpeg's HEVC decoder on the same
streams, vvcdec with hevcdec on one thread and on a stream of the same size.

    bench/decoder_speed.py hevc
    bench/decoder_speed.py vvc --threads 1 4

Both decode in turn, so that a machine whose speed drifts treats them alike. One thread is judged by processor
time, several by elapsed time. The ratio says how many times as many pictures a second ours makes, SIMD how many
times as fast it is as with its portable kernels.
"""
import argparse
import pathlib
import resource
import statistics
import subprocess
import time

ROOT = pathlib.Path(__file__).resolve().parent.parent
HEVC_STREAMS, VVC_STREAMS = ROOT / "codec/hevc/testdata", ROOT / "codec/vvc/testdata"
VVC_YARDSTICKS = {"400_1280x720.vvc": "bench_720p.265", "401_1920x1080_wpp.vvc": "bench_1080p.265"}


def measure(command, elapsed):
    """The seconds that a command takes, and what it prints."""
    before, start = resource.getrusage(resource.RUSAGE_CHILDREN), time.monotonic()
    output = subprocess.run(command, check=True, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL).stdout
    after, end = resource.getrusage(resource.RUSAGE_CHILDREN), time.monotonic()
    return end - start if elapsed else after.ru_utime - before.ru_utime + after.ru_stime - before.ru_stime, output


def rates(ours, theirs, threads):
    """Pictures a second of our command, the yardstick and our command without SIMD."""
    runs = [measure(command, threads > 1) for command in (ours, theirs, ours + ["--no-simd"])]
    # FFmpeg prints nothing; it has had our stream.
    return [int((output or runs[0][1]).split()[0]) / seconds for seconds, output in runs]


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("codec", choices=["hevc", "vvc"])
    parser.add_argument("--bin", type=pathlib.Path, default=ROOT / "build/bin")
    parser.add_argument("--runs", type=int, default=7)
    parser.add_argument("--threads", type=int, nargs="+", default=[1, 8])
    options = parser.parse_args()

    is_hevc = options.codec == "hevc"
    streams = sorted(HEVC_STREAMS.glob("bench_*.265")) if is_hevc else [VVC_STREAMS / name for name in VVC_YARDSTICKS]
    print(f"{'stream':28}{'threads':>8}{'ours':>10}{'FFmpeg' if is_hevc else 'hevcdec':>10}{'ratio':>8}{'SIMD':>8}")
    for stream in streams:
        for threads in options.threads:
            ours = [options.bin / f"{options.codec}dec", stream, "--threads", str(threads)]
            if is_hevc:
                theirs = ["ffmpeg", "-threads", str(threads), "-i", stream, "-f", "null", "-"]
            else:
                theirs = [options.bin / "hevcdec", HEVC_STREAMS / VVC_YARDSTICKS[stream.name], "--threads", "1"]
            runs = [rates(ours, theirs, threads) for _ in range(options.runs)]
            speed = [statistics.median(column) for column in zip(*runs)]
            ratio = statistics.median(run[0] / run[1] for run in runs)
            simd = statistics.median(run[0] / run[2] for run in runs)
            print(f"{stream.name:28}{threads:8}{speed[0]:8.0f}/s{speed[1]:8.0f}/s{ratio:8.2f}{simd:8.2f}", flush=True)


if __name__ == "__main__":
    main()
