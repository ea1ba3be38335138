#!/bin/sh
# Compiles every variant that a compute shader declares, into rows of a table of shaders (engine/vulkan/shader_table.h).
#
#     scripts/compile_shaders.sh src/ops/elements/scale.comp scale.inc src
#
# A line "// shader NAME: WORDS" in the source declares NAME for each of the types among its words (f32 f16 u8 u16 i32),
# in image and in buffer mode unless "image" or "buffer" is one of them. Other words are macros: ROWS, COLUMNS=4.
# A variant that isn't valid SPIR-V for Vulkan 1.0 fails the build.
set -eu
source=$1 rows=$2 includes=$3

sed -n 's|^// shader \([A-Za-z0-9_]*\):|\1|p' "$source" | while read -r name words; do
    modes='' types='' macros=''
    for word in $words; do
        case $word in
        image | buffer) modes="$modes $word" ;;
        f32 | f16 | u8 | u16 | i32) types="$types $word" ;;
        *) macros="$macros -D$word" ;;
        esac
    done
    for mode in ${modes:-image buffer}; do
        for type in $types; do
            case $type in f16) suffix=_half_sa ;; u8 | u16) suffix=_$type ;; *) suffix= ;; esac
            # shellcheck disable=SC2086  # the macros are meant to split
            glslangValidator --quiet --target-env vulkan1.0 --spirv-val -Os -g0 -I"$includes" \
                -DMODE_"$mode" -DTYPE="$type" -DTYPE_"$type" $macros -o "$rows.spv" "$source" >&2
            echo "{\"${name}_$mode$suffix\", $(wc -c <"$rows.spv"), {"
            gzip -9n <"$rows.spv" | od -An -v -tu1 -w32 | sed 's/ *\([0-9][0-9]*\)/\1,/g'
            echo "}},"
        done
    done
done >"$rows.part"
rm -f "$rows.spv"
mv "$rows.part" "$rows"
