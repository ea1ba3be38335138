#!/bin/sh
# Installs what is missing, builds, takes a burst of a drawn harbour at night, and makes one clean picture of it.
#
#     scripts/demo.sh             # leaves before.png and after.png in build/demo
set -eu
cd "$(dirname "$0")/.."

scripts/setup.sh
cmake --preset host
cmake --build --preset host --target draw_burst night_burst
build/host/bin/draw_burst build/demo
build/host/bin/night_burst build/demo
