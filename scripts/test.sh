#!/bin/sh
# Installs what is missing, builds, and runs the tests. The one command after a clone:
#
#     scripts/test.sh             # on this machine
#     scripts/test.sh clang       # the same with the phone's compiler
#     scripts/test.sh arm64       # for the phone's processor, emulated; also checks branches that only Android takes
#     scripts/test.sh asan        # under the address and undefined-behaviour sanitizers; tsan: threads
set -eu
cd "$(dirname "$0")/.."
preset=${1:-host}

scripts/setup.sh "$preset"
cmake --preset "$preset"
cmake --build --preset "$preset"
ctest --preset "$preset" -j "${JOBS:-$(nproc)}"
