// How tensors lie on the device: the one file that knows, so that a shader serves both modes and every type.
//
//     INPUT(0, source)                       // a binding, and: Lanes source(ivec3 at, ivec2 plane)
//     OUTPUT(1, store)                       //                 void store(ivec3 at, ivec2 plane, Lanes value)
//     store(at, plane, 2 * source(at, plane));
//
// A texel holds four channels. `at` is its column, row and slice, `plane` the tensor's own width and height; the slice
// of item n, block of channels b and depth d is (n × C4 + b) × D + d. Constants are read like tensors: a vector is one
// pixel. Nothing here checks a place. An image may be larger than its tensor, and spare lanes may hold NaN: select them
// away, never multiply them by 0.
//
// The build defines MODE_image or MODE_buffer, and the variant's type as TYPE and TYPE_f32, _f16, _u8, _u16 or _i32.
// Lanes are vec4 for real types and ivec4 for whole ones; INPUT_AS and OUTPUT_AS name a type of their own.
layout(local_size_x_id = 0, local_size_y_id = 1, local_size_z_id = 2) in;

#define INPUT(slot, name) INPUT_AS(TYPE, slot, name)
#define OUTPUT(slot, name) OUTPUT_AS(TYPE, slot, name)
#define INPUT_AS(type, slot, name) READS(type, slot, name)
#define OUTPUT_AS(type, slot, name) WRITES(type, slot, name)
// Reads a binding whose object is marked as written, because another binding writes it.
#define WRITTEN_INPUT(slot, name) WRITTEN_INPUT_AS(TYPE, slot, name)
#define WRITTEN_INPUT_AS(type, slot, name) READS_WRITTEN(type, slot, name)

#define LANES_f32 vec4
#define LANES_f16 vec4
#define LANES_u8 ivec4
#define LANES_u16 ivec4
#define LANES_i32 ivec4
#if defined(TYPE_f32) || defined(TYPE_f16)
#define REAL
#define Lanes vec4
#else
#define Lanes ivec4
#endif

// From the words of a buffer's texel to lanes, and back. Whole numbers are within their type already.
#define WORDS_f32 vec4
#define WORDS_f16 uvec2
#define WORDS_u8 uint
#define WORDS_u16 uvec2
#define WORDS_i32 ivec4
#define unpack_f32(words) (words)
#define unpack_i32(words) (words)
#define pack_f32(lanes) (lanes)
#define pack_i32(lanes) (lanes)
vec4 unpack_f16(uvec2 words) { return vec4(unpackHalf2x16(words.x), unpackHalf2x16(words.y)); }
uvec2 pack_f16(vec4 lanes) { return uvec2(packHalf2x16(lanes.xy), packHalf2x16(lanes.zw)); }
ivec4 unpack_u8(uint word) { return ivec4(uvec4(word) >> uvec4(0, 8, 16, 24) & 0xffu); }
uint pack_u8(ivec4 lanes) { return uint(lanes.x | lanes.y << 8 | lanes.z << 16 | lanes.w << 24); }
ivec4 unpack_u16(uvec2 words) { return ivec4(words.xxyy >> uvec4(0, 16, 0, 16) & 0xffffu); }
uvec2 pack_u16(ivec4 lanes) { return uvec2(lanes.xz | lanes.yw << 16); }

#ifdef MODE_image
// Rounds to what a half can hold, since a device may cut off when it stores one in an image. Its compiler may drop
// unpack_f16(pack_f16(lanes)), but not this: beside a number that is 2¹³ times as large, a float has a half's digits.
vec4 nearest_half(vec4 lanes) {
    const uvec4 bits = floatBitsToUint(lanes), sign = bits & 0x80000000u;
    const uvec4 exponent = max(bits & 0x7f800000u, uvec4(0x38800000u));                // 2⁻¹⁴ or more
    const vec4 large = uintBitsToFloat(sign | exponent + (13u << 23));
    precise const vec4 sum = lanes + large, nearest = sum - large;
    return uintBitsToFloat(sign | floatBitsToUint(nearest));                           // 0 has lost its sign
}

#define SAMPLER_f32 sampler3D
#define SAMPLER_f16 sampler3D
#define SAMPLER_u8 usampler3D
#define SAMPLER_u16 usampler3D
#define SAMPLER_i32 isampler3D
#define IMAGE_f32(slot, access) layout(binding = slot, rgba32f) access uniform image3D
#define IMAGE_f16(slot, access) layout(binding = slot, rgba16f) access uniform image3D
#define IMAGE_u8(slot, access) layout(binding = slot, r32ui) access uniform uimage3D
#define IMAGE_u16(slot, access) layout(binding = slot, rgba16ui) access uniform uimage3D
#define IMAGE_i32(slot, access) layout(binding = slot, rgba32i) access uniform iimage3D
#define from_texel_f32(texel) (texel)
#define from_texel_f16(texel) (texel)
#define from_texel_u8(texel) unpack_u8((texel).x)
#define from_texel_u16(texel) ivec4(texel)
#define from_texel_i32(texel) (texel)
#define to_texel_f32(lanes) (lanes)
#define to_texel_f16(lanes) nearest_half(lanes)
#define to_texel_u8(lanes) uvec4(pack_u8(lanes))
#define to_texel_u16(lanes) uvec4(lanes)
#define to_texel_i32(lanes) (lanes)

#define READS(type, slot, name) \
    layout(binding = slot) uniform SAMPLER_##type name##_data; \
    LANES_##type name(ivec3 at, ivec2 plane) { return from_texel_##type(texelFetch(name##_data, at, 0)); }
#define READS_WRITTEN(type, slot, name) \
    IMAGE_##type(slot, readonly) name##_data; \
    LANES_##type name(ivec3 at, ivec2 plane) { return from_texel_##type(imageLoad(name##_data, at)); }
#define WRITES(type, slot, name) \
    IMAGE_##type(slot, writeonly) name##_data; \
    void name(ivec3 at, ivec2 plane, LANES_##type value) { imageStore(name##_data, at, to_texel_##type(value)); }

// Of a real input: like name(at, plane), but 0 beyond the image, where the sampler has its border.
#define OR_BORDER(name, at, plane) textureLod(name##_data, (vec3(at) + 0.5) / vec3(textureSize(name##_data, 0)), 0)

#else
int texel_index(ivec3 at, ivec2 plane) { return (at.z * plane.y + at.y) * plane.x + at.x; }

#define READS(type, slot, name) \
    layout(binding = slot) readonly buffer name##_block { WORDS_##type name##_data[]; }; \
    LANES_##type name(ivec3 at, ivec2 plane) { return unpack_##type(name##_data[texel_index(at, plane)]); }
#define READS_WRITTEN READS
#define WRITES(type, slot, name) \
    layout(binding = slot) writeonly buffer name##_block { WORDS_##type name##_data[]; }; \
    void name(ivec3 at, ivec2 plane, LANES_##type value) { name##_data[texel_index(at, plane)] = pack_##type(value); }
#define OR_BORDER(name, at, plane) name(at, plane)                     // a buffer has none: it comes padded
#endif

// The lanes of a block of channels, from a constant of one value for each.
#define BY_CHANNEL(name, block) name(ivec3(0, 0, block), ivec2(1))

// This invocation's place in the dispatch, which is rounded up to whole groups.
ivec3 invocation() { return ivec3(gl_GlobalInvocationID); }
bool is_within(ivec3 at, ivec3 size) { return all(lessThan(uvec3(at), uvec3(size))); }
bool is_within(ivec2 at, ivec2 size) { return all(lessThan(uvec2(at), uvec2(size))); }

int blocks_of(int channels) { return (channels + 3) / 4; }
ivec4 channels_of(int block) { return 4 * block + ivec4(0, 1, 2, 3); }
bvec4 used_lanes(int block, int channels) { return lessThan(channels_of(block), ivec4(channels)); }

// A slice is that of an item, a block of channels and a depth: these three, as x, y and z.
ivec3 split_slice(int slice, int blocks, int depth) {
    return ivec3(slice / (blocks * depth), slice / depth % blocks, slice % depth);
}
int slice_of(int item, int block, int z, int blocks, int depth) { return (item * blocks + block) * depth + z; }

// 8 and 16 bits: q stands for (q − zero point) × scale. Real types are what they are.
#ifdef REAL
vec4 real(Lanes value, int zero_point, float scale) { return value; }
Lanes stored(vec4 value, int zero_point, float scale) { return value; }
#else
#ifdef TYPE_u8
const int largest = 255;
#else
const int largest = 65535;
#endif
vec4 real(Lanes value, int zero_point, float scale) { return vec4(value - zero_point) * scale; }
Lanes stored(vec4 value, int zero_point, float scale) {
    return ivec4(clamp(floor(value / scale + 0.5) + zero_point, 0, largest));
}
#endif
