#!/usr/bin/python3
"""Compares the median command with VTK's filter (Debian package python3-vtk9) on the same volume in one run.

    cmake --build build --target zemtal && bench/grey_tools.py [ROUNDS]
"""

import pathlib
import sys
import tempfile
import time

import numpy
from vtkmodules.util.numpy_support import numpy_to_vtk, vtk_to_numpy
from vtkmodules.vtkCommonDataModel import vtkImageData
from vtkmodules.vtkImagingGeneral import vtkImageMedian3D

ROOT = pathlib.Path(__file__).resolve().parent.parent
sys.path.insert(0, str(ROOT / "tests" / "support"))
from zemtal_server import Server  # noqa: E402

SIZE = (512, 512, 256)


def write_volume(path, grey):
    voxels = numpy.zeros(grey.size, [("depth", "u1"), ("class", "u1"), ("grey", "<u2")])
    voxels["grey"] = grey
    path.write_bytes(b"3D32\n%d %d %d\n\n" % SIZE + voxels.tobytes())


def vtk_filter(grey):
    image = vtkImageData()
    image.SetDimensions(SIZE)
    image.GetPointData().SetScalars(numpy_to_vtk(grey))
    median = vtkImageMedian3D()
    median.SetInputData(image)
    median.SetKernelSize(3, 3, 3)
    median.SetNumberOfThreads(8)
    return median


def seconds(work):
    start = time.monotonic()
    work()
    return time.monotonic() - start


def filter_in_server(line):
    line.send("FILTB_MEDIAN 1\n")
    line.read_until("voxels changed\n")


def main():
    rounds = int(sys.argv[1]) if len(sys.argv) > 1 else 3
    z, y, x = numpy.ogrid[-128:128, -256:256, -256:256]
    ball = x * x + y * y + 4 * z * z < 200 * 200  # full of noise, with air around it
    grey = (ball * numpy.random.default_rng(1).integers(1000, 1400, ball.shape, numpy.uint16)).ravel()
    theirs = vtk_filter(grey)
    ours, peer = [], []
    with tempfile.TemporaryDirectory() as directory, Server(ROOT / "build" / "stage" / "bin" / "zemtal") as server:
        file = pathlib.Path(directory) / "ball.3d32"
        write_volume(file, grey)
        line = server.line()
        line.command("EVAL ${$root.config.computation.threads = 8}")
        print(*line.command(f"LOAD {file}"))
        for _ in range(rounds):
            for _ in range(10):
                ours.append(seconds(lambda: filter_in_server(line)))
                line.command("CECHO")  # waits for the frame that shows the result
            theirs.Modified()
            peer.append(seconds(theirs.Update))
        line.command("XCHG_GREYANDBACK")
        line.command(f"SAVEGREY {file}")
        found = numpy.fromfile(file, "<u2", offset=file.stat().st_size - 2 * grey.size).reshape(ball.shape)
    inside = (slice(1, -1),) * 3  # at the borders each has its own rule
    wanted = vtk_to_numpy(theirs.GetOutput().GetPointData().GetScalars()).reshape(ball.shape)
    print("same voxels:", numpy.array_equal(wanted[inside], found[inside]))
    print(f"median: {1000 * min(ours):.1f} ms, VTK {1000 * min(peer):.1f} ms, ratio 1/{min(peer) / min(ours):.0f}")


if __name__ == "__main__":
    main()
