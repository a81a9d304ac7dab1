#!/usr/bin/python3
"""numpy at the jobs of bench/series.cpp: the mean of a series, and t values of a linear model."""

import time

import numpy

series = numpy.random.default_rng(1).integers(0, 4000, (65, 60 * 128 * 128), numpy.uint16)


def measure(name, work):
    times = []
    for _ in range(5):
        start = time.perf_counter()
        work()
        times.append(time.perf_counter() - start)
    print(f"{name:22} {1000 * min(times):6.1f} ms")


def t_values():
    images = numpy.arange(65)
    design = numpy.stack([numpy.ones(65), images, images // 8 % 2], 1).astype(numpy.float32)
    inverse = numpy.linalg.pinv(design)
    samples = series.astype(numpy.float32)
    beta = inverse @ samples
    residual = ((samples - design @ beta) ** 2).sum(0)
    return beta[1] / numpy.sqrt(residual / 62 * (inverse[1] ** 2).sum())


measure("mean", lambda: series.mean(0, dtype=numpy.float32))
measure("linear model, t value", t_values)
