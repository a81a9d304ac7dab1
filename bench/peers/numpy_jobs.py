#!/usr/bin/python3
"""numpy at the jobs of series: numpy_jobs.py FILE IMAGES. Does what the lines of its input say."""

import sys

import numpy

images = int(sys.argv[2])
series = numpy.fromfile(sys.argv[1], numpy.uint16).reshape(images, -1)


def mean():
    return series.mean(0, dtype=numpy.float32)


def linear_model():
    """t values"""
    times = numpy.arange(images)
    design = numpy.stack([numpy.ones(images), times, times // 8 % 2], 1).astype(numpy.float32)
    inverse = numpy.linalg.pinv(design)
    samples = series.astype(numpy.float32)
    beta = inverse @ samples
    residual = ((samples - design @ beta) ** 2).sum(0)
    return beta[1] / numpy.sqrt(residual / (images - 3) * (inverse[1] ** 2).sum())


for line in sys.stdin:
    {"mean": mean, "linear_model": linear_model}[line.strip()]()
    print("done", flush=True)
