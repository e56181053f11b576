"""Parts of the benchmarks that play live streams and judge by the screen and the sound."""
