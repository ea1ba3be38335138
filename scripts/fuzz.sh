#!/bin/sh
# Installs what is missing, builds a fuzzer of tests/fuzz/ with the sanitizers, and runs it until it finds something.
#
#     scripts/fuzz.sh model 900       # for 900 s at most; the other one is burst. Further options go to libFuzzer
#     build/fuzz/bin/fuzz_model FILE  # once more, what it has left in build/fuzz/found/
set -eu
cd "$(dirname "$0")/.."
name=$1
seconds=$2
shift 2

scripts/setup.sh fuzz
cmake --preset fuzz
cmake --build --preset fuzz --target "fuzz_$name"
mkdir -p build/fuzz/found "build/fuzz/corpus/$name"
export ASAN_OPTIONS=allocator_may_return_null=1 UBSAN_OPTIONS=print_stacktrace=1
exec "build/fuzz/bin/fuzz_$name" -max_total_time="$seconds" -timeout=30 -close_fd_mask=3 \
    -artifact_prefix="build/fuzz/found/$name-" "$@" "build/fuzz/corpus/$name"
