#!/bin/sh
# Builds the library and the example, and refocuses a photograph: ./refocus.sh --help
# Without arguments it makes a stereo capture of its own. Pictures go into the current folder.
# --video as the first argument refocuses a video instead: ./refocus.sh --video --help
set -e
top=$(cd "$(dirname "$0")" && pwd)
. "$top/tools/packages.sh"
need_to_build
program=refocus
if [ "$1" = --video ]; then
  shift
  program=refocus_video
  need libopencv-videoio-dev
fi
cmake -G Ninja -S "$top" -B "$top/build/release" -DQVX_TESTS=OFF >/dev/null
cmake --build "$top/build/release" --target $program >&2
exec "$top/build/release/examples/$program" "$@"
