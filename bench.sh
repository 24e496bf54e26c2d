#!/bin/bash
# Times what the library does, beside what an app would take instead.
#   ./bench.sh            photographs, portraits and video, each on its whole road, and the first calls of a process
#   ./bench.sh stereo     the operations of src/stereo/; with a filter behind it, the ones whose names have that in them
set -e
top=$(cd "$(dirname "$0")" && pwd)
. "$top/tools/packages.sh"
need_to_build
need libbenchmark-dev libopencv-calib3d-dev libopencv-video-dev libopencv-dnn-dev

programs=table
if [ -n "$1" ]; then
  programs=$(cd "$top/bench" && ls "$1"_*bench.cpp 2>/dev/null | sed 's/\.cpp$//') || true
  if [ -z "$programs" ]; then
    echo "Nothing of $1 is timed: give the name of a folder in src/ that has a file in bench/" >&2
    exit 2
  fi
fi
cmake -G Ninja -S "$top" -B "$top/build/bench" -DQVX_TESTS=OFF -DQVX_BENCH=ON >/dev/null
cmake --build "$top/build/bench" --target $programs >&2
for program in $programs; do
  "$top/build/bench/bench/$program" ${2:+--benchmark_filter="$2"}
done
