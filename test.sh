#!/bin/bash
# Builds everything and runs every test: as it ships, under the address and undefined-behaviour sanitizers, the
# pool and the depth jobs of videos under the thread sanitizer, and the readers of outside data under the fuzzer.
#   ./test.sh           all of it
#   ./test.sh quick     only the tests of the build as it ships
#   ./test.sh stereo    the tests of src/stereo/; with a filter behind it, the ones whose names have that in them
#   ./test.sh arm       the tests of the build for 64-bit Arm, under emulation, and that it gives the same results
set -e
top=$(cd "$(dirname "$0")" && pwd)
. "$top/tools/packages.sh"
need_to_build
need libgtest-dev pocl-opencl-icd ocl-icd-libopencl1
export POCL_CACHE_DIR="$top/build/pocl"  # the home folder may be missing or closed, as in containers

build() {  # folder, targets, cmake options...
  local folder="$top/build/$1" targets=$2
  shift 2
  cmake -G Ninja -S "$top" -B "$folder" "$@" >/dev/null
  cmake --build "$folder" --target $targets
}
run() {
  ctest --test-dir "$top/build/$1" --output-on-failure -j"$(nproc)" "${@:2}"
}

if [ "$1" = arm ]; then
  need g++-aarch64-linux-gnu qemu-user-static
  . "$top/tools/arm.sh"
  make_arm_root "$top/build/arm-root"
  build arm all --toolchain "$top/tools/aarch64.cmake"
  # Emulated threads still show for a moment after they were joined; refusing every allocation in turn takes minutes;
  # and an emulated process can't always start itself again.
  run arm -E 'LeavesNoThread|RunningOutAnywhere|DeathTest'
  build release same_bytes -DQVX_TESTS=ON
  compare_results "$top/build/release" "$top/build/arm" qemu-aarch64-static -L "$top/build/arm-root"
  exit
fi

if [ -n "$1" ] && [ "$1" != quick ]; then
  if ! ls "$top/tests/$1"_*_test.cpp >/dev/null 2>&1; then
    echo "There are no tests of $1: give the name of a folder in src/" >&2
    exit 2
  fi
  build release "$1_tests" -DQVX_TESTS=ON
  exec "$top/build/release/tests/$1_tests" --gtest_filter="*${2:-}*"
fi

build release "all" -DQVX_TESTS=ON
run release
[ "$1" = quick ] && exit

build sanitized "all" -DQVX_SANITIZE=address,undefined
# Two faults of the sanitizer that libraries loaded later bring out, the OpenCL driver first of all: at exit it unmaps
# the signal stacks of the driver's compiler, and it can misread where a thread's variables lie and crash on them.
export ASAN_OPTIONS=use_sigaltstack=0:intercept_tls_get_addr=0
run sanitized

build threads "platform_tests kestrix_tests" -DQVX_SANITIZE=thread
"$top/build/threads/tests/platform_tests" --gtest_filter='*Pool*'
"$top/build/threads/tests/kestrix_tests" --gtest_filter='*WhileAJobRuns*'

need clang libomp-dev
need "libclang-rt-$(clang -dumpversion | cut -d. -f1)-dev"
seconds=${FUZZ_SECONDS:-30}
build fuzz "fuzz" -DCMAKE_CXX_COMPILER=clang++ -DCMAKE_C_COMPILER=clang -DQVX_FUZZ=ON \
  -DQVX_SANITIZE=address,undefined,fuzzer-no-link
mkdir -p "$top/build/fuzz/logs"
for target in "$top"/build/fuzz/tests/fuzz/fuzz_*; do
  log="$top/build/fuzz/logs/$(basename "$target")"
  (cd "$top/build/fuzz/logs" && "$target" -max_total_time="$seconds" -rss_limit_mb=6000 -malloc_limit_mb=4000) \
    >"$log" 2>&1 &
  jobs_running="$jobs_running $!:$log"
done
for job in $jobs_running; do
  log=${job#*:}
  if ! wait "${job%%:*}"; then
    tail -60 "$log"
    exit 1
  fi
  echo "$(basename "$log"): $(grep -a '^Done' "$log")"
done
echo "All tests passed"
