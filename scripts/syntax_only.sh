#!/bin/sh
# Stands before a compiler's command line: checks the source, and leaves an empty object so that the build knows.
set -eu
"$@" -fsyntax-only
while [ "$1" != -o ]; do shift; done
: >"$2"
