#!/bin/sh
# Times a 12-megapixel capture on its whole road, beside what an app would take instead.
set -e
top=$(cd "$(dirname "$0")" && pwd)
. "$top/tools/packages.sh"
need_to_build
need libbenchmark-dev libopencv-calib3d-dev libopencv-video-dev libopencv-dnn-dev
cmake -G Ninja -S "$top" -B "$top/build/bench" -DQVX_TESTS=OFF >/dev/null
cmake --build "$top/build/bench" --target capture >&2
exec "$top/build/bench/bench/capture"
