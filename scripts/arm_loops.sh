#!/bin/sh
# How good the convolution's inner loops are on Arm, without the hardware: installs what is missing, compiles the tiles
# as the arm64 preset does, and prints products per instruction, and per cycle on a model of a phone's large core. Fails
# where a loop spills a vector or has fallen below its mark.
set -eu
cd "$(dirname "$0")/.."
scripts/setup.sh arm64
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT

compile() {     # the file of tiles, and what src/ops/CMakeLists.txt adds for it
    clang++-19 --target=aarch64-linux-gnu -std=gnu++20 -O3 -fPIC -fvisibility=hidden -ffp-contract=off -Isrc ${2:-} \
        -S -o "$work/$1.s" "src/ops/convolution/$1.cpp"
    llvm-cxxfilt-19 < "$work/$1.s" > "$work/$1.named"
}

# The loop of one block with the most multiplications, in the functions whose names match.
fullest_loop() {
    awk -v wanted="$2" '
        /^[^.\t ].*: +\/\/ @/ { inside = $0 ~ wanted }
        !inside { next }
        /^\.LBB[0-9_]+:/ { label = $1; sub(":", "", label); body = ""; products = 0; next }
        !/^\t[a-z]/ { next }
        { sub(/ *\/\/.*/, ""); body = body $0 "\n" }
        $1 ~ /^(fmla|fmul|udot)$/ { ++products }
        $1 ~ /^(b\.|cbn?z|tbn?z)/ {
            if ($NF == label && products > most) { most = products; best = label ":\n" body }
            label = ""
        }
        END { printf "%s", best }' "$work/$1.named"
}

failed=0
measure() {     # a name, the file, the function, products in a multiplication, the least per instruction
    fullest_loop "$2" "$3" > "$work/loop.s"
    [ -s "$work/loop.s" ] || { echo "$1: no such loop"; failed=1; return; }
    cycles=$(llvm-mca-19 -mtriple=aarch64 -mcpu=neoverse-n1 -iterations=1000 "$work/loop.s" |
        awk '/^Total Cycles/ { print $3 }')
    awk -v name="$1" -v lanes="$4" -v least="$5" -v cycles="$cycles" '
        /^\t/ { ++instructions }
        $1 ~ /^(fmla|fmul|udot)$/ { products += lanes }
        /\[sp/ && $2 ~ /^[qd][0-9]|^{/ { ++spills }
        END {
            printf "%-28s %5.2f products per instruction (at least %s), %5.1f per cycle, %d spills\n",
                   name, products / instructions, least, 1000 * products / cycles, spills
            exit spills > 0 || products / instructions < least
        }' "$work/loop.s" || failed=1
}

compile tiles_f32
compile tiles_f16 -march=armv8.2-a+fp16
compile tiles_u8_dot -march=armv8.2-a+dotprod
measure "floats" tiles_f32 'RunBatch<.*orders::plain, 5>' 4 2.2
measure "floats, a depthwise row" tiles_f32 'RunRows<.*, 12>' 4 1.5
measure "halves" tiles_f16 'RunBatch<.*orders::plain, 5>' 8 4.4
measure "halves, 3 x 3 in two chains" tiles_f16 'RunBatch<.*orders::two_chains,' 8 2.8
measure "bytes" tiles_u8_dot 'RunBatch<.*orders::plain, 5>' 16 8
exit $failed
