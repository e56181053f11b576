#!/usr/bin/env python3
"""Compares the speed of hevcdec with that of FFmpeg's HEVC decoder.

    bench/hevc_speed.py build/bin/hevcdec codec/hevc/testdata/bench_*.265

Both decode every stream in turn, so that a machine whose speed drifts treats them alike. One thread is judged by
processor time, several by elapsed time. A ratio above 1 says how many times as fast hevcdec is.
"""
import argparse
import os
import resource
import statistics
import subprocess
import time


def measure(command, elapsed):
    before, start = resource.getrusage(resource.RUSAGE_CHILDREN), time.monotonic()
    subprocess.run(command, check=True, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
    after, end = resource.getrusage(resource.RUSAGE_CHILDREN), time.monotonic()
    return end - start if elapsed else after.ru_utime - before.ru_utime + after.ru_stime - before.ru_stime


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("hevcdec")
    parser.add_argument("streams", nargs="+")
    parser.add_argument("--runs", type=int, default=7)
    parser.add_argument("--threads", type=int, nargs="+", default=[1, 8])
    options = parser.parse_args()

    print(f"{'stream':28}{'threads':>8}{'hevcdec':>10}{'FFmpeg':>10}{'ratio':>8}{'SIMD':>8}")
    for stream in options.streams:
        for threads in options.threads:
            ours = [options.hevcdec, stream, "--threads", str(threads)]
            theirs = ["ffmpeg", "-threads", str(threads), "-i", stream, "-f", "null", "-"]
            runs = [
                [measure(command, threads > 1) for command in (ours, theirs, ours + ["--no-simd"])]
                for _ in range(options.runs)
            ]
            seconds = [statistics.median(column) for column in zip(*runs)]
            ratio = statistics.median(run[1] / run[0] for run in runs)
            simd = statistics.median(run[2] / run[0] for run in runs)
            name = os.path.basename(stream)
            print(f"{name:28}{threads:8}{seconds[0]:9.3f}s{seconds[1]:9.3f}s{ratio:8.2f}{simd:8.2f}", flush=True)


if __name__ == "__main__":
    main()
