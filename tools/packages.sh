# Installs the Debian packages that are missing. Sourced by refocus.sh, test.sh and bench.sh:
#   need PACKAGE...
need() {
  missing=""
  for package in "$@"; do
    dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q "ok installed" || missing="$missing $package"
  done
  [ -z "$missing" ] && return
  echo "Installing$missing"
  as_root=""
  [ "$(id -u)" = 0 ] || as_root=sudo
  $as_root apt-get update -qq || true  # fails for any source that is gone; the packages may come from another
  $as_root env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends $missing >/dev/null &&
    return
  echo "These packages are needed and couldn't be installed:$missing" >&2
  echo "Once they are there, start this again: it goes on where it stopped." >&2
  exit 1
}

need_to_build() {
  need g++ cmake ninja-build libopencv-core-dev libopencv-imgproc-dev libopencv-imgcodecs-dev libeigen3-dev libhwy-dev \
    opencl-headers
}
