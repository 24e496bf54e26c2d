# Sourced by test.sh:
#   make_arm_root FOLDER     unpacks Debian's arm64 libraries there
# Installed beside this machine's own, some of them would replace those.
make_arm_root() {
  [ -e "$1/complete" ] && return
  echo "Unpacking the libraries for Arm"
  rm -rf "$1"
  mkdir -p "$1/usr/lib" "$1/apt/lists/partial" "$1/apt/archives/partial"
  ln -s usr/lib "$1/lib"
  touch "$1/apt/status"
  cat >"$1/apt/conf" <<END
APT::Architecture "arm64";
APT::Architectures { "arm64"; };
Dir::State "$1/apt";
Dir::State::status "$1/apt/status";
Dir::Cache "$1/apt";
END
  APT_CONFIG="$1/apt/conf" apt-get update -qq
  APT_CONFIG="$1/apt/conf" apt-get install -y -qq --no-install-recommends --download-only libopencv-core-dev \
    libopencv-imgproc-dev libopencv-imgcodecs-dev libeigen3-dev libhwy-dev libgtest-dev libgomp1 opencl-headers >/dev/null
  printf '%s\0' "$1"/apt/archives/*.deb | xargs -0 -P"$(nproc)" -I{} sh -c \
    'dpkg-deb --fsys-tarfile "$1" | tar -x --keep-directory-symlink --exclude=./usr/share/doc -C "$2"' - {} "$1"
  for library in blas lapack; do  # links that an installation makes
    ln -s "$library/lib$library.so.3" "$1/usr/lib/aarch64-linux-gnu/"
  done
  rm -r "$1/apt"
  touch "$1/complete"
}

# compare_results BUILD OTHER [EMULATOR...]     photographs and videos come out the same in both builds
compare_results() {
  local here="$1/tests/same_bytes" other="$2/tests/same_bytes" scene="$1/scene" results="$2/results"
  shift 2
  local -x OCL_ICD_VENDORS=/nonexistent  # a GPU has last bits of its own
  "$here" make "$scene"
  seq 100 | xargs -P"$(nproc)" -n1 "$here" "$scene" | sort -n >"$results.expected"
  seq 100 | xargs -P"$(nproc)" -n1 "$@" "$other" "$scene" | sort -n >"$results"
  diff "$results.expected" "$results" || return 1
  [ "$(grep -c 'status 0' "$results")" = 100 ] || return 1
  echo "100 photographs and videos are the same, byte for byte"
}
