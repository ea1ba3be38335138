#!/bin/sh
# Installs what building and testing need on Debian 12; does nothing when nothing is missing.
#
#     scripts/setup.sh            # for this machine; the phone's compiler checks the OpenCL sources
#     scripts/setup.sh arm64      # also the cross compiler, the phone's libraries and the emulator
set -eu

packages="ccache cmake g++ git googletest ninja-build
    libopencv-core-dev libopencv-imgproc-dev libopencv-video-dev
    ocl-icd-opencl-dev pocl-opencl-icd oclgrind clang-19
    glslang-tools libvulkan-dev mesa-vulkan-drivers vulkan-validationlayers"
if [ "${1:-}" = arm64 ]; then
    packages="$packages libc++-19-dev g++-aarch64-linux-gnu qemu-user
        libopencv-core-dev:arm64 libopencv-imgproc-dev:arm64 libopencv-video-dev:arm64"
fi

missing=
for package in $packages; do
    [ "$(dpkg-query -W -f '${db:Status-Status}' "$package" 2>/dev/null)" = installed ] || missing="$missing $package"
done
[ -n "$missing" ] || exit 0

as_root=
[ "$(id -u)" = 0 ] || as_root=sudo
[ "${1:-}" != arm64 ] || $as_root dpkg --add-architecture arm64
$as_root apt-get update -q
# shellcheck disable=SC2086  # the list is meant to split
$as_root env DEBIAN_FRONTEND=noninteractive apt-get install -qy --no-install-recommends $missing
