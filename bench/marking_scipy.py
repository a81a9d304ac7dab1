"""Marks connected areas by their size, for bench/marking.cpp: FILE DEPTH HEIGHT WIDTH."""

import sys
import time

import numpy
from scipy import ndimage

shape = [int(size) for size in sys.argv[2:]]
classes = numpy.fromfile(sys.argv[1], numpy.uint8).reshape(shape)
best = float("inf")
for _ in range(3):
    start = time.perf_counter()
    labels, count = ndimage.label(classes == 1, numpy.ones((3, 3, 3)))
    sizes = numpy.bincount(labels.ravel())
    marks = numpy.where(sizes <= 100, 2, 3).astype(numpy.uint8)
    marks[0] = 0
    result = marks[labels]
    best = min(best, time.perf_counter() - start)
print(f"{'  the same with scipy':50} {1000 * best:8.2f} ms")
