// Brings together what the invocations of a work group have found. All of them must call it.
//
//     for (int i = member(); i < count; i += members) own += element(i);
//     const vec4 sum = of_group(own, by_sum);
const int by_sum = 0, by_largest = 1, by_smallest = 2;
const int members = int(gl_WorkGroupSize.x * gl_WorkGroupSize.y * gl_WorkGroupSize.z);
shared vec4 of_members[members];

int member() { return int(gl_LocalInvocationIndex); }

vec4 neutral(int kind) { return vec4(kind == by_sum ? 0 : kind == by_largest ? -3.4028234e38 : 3.4028234e38); }
vec4 combined(vec4 a, vec4 b, int kind) { return kind == by_sum ? a + b : kind == by_largest ? max(a, b) : min(a, b); }

// In every lane: what the four come to.
vec4 of_lanes(vec4 value, int kind) {
    const vec4 pairs = combined(value, value.yxwz, kind);
    return combined(pairs, pairs.zwxy, kind);
}

vec4 of_group(vec4 own, int kind) {
    of_members[member()] = own;
    for (int apart = 1 << findMSB(members); apart > 0; apart /= 2) {
        barrier();
        if (member() < apart && member() + apart < members)
            of_members[member()] = combined(of_members[member()], of_members[member() + apart], kind);
    }
    barrier();
    const vec4 result = of_members[0];
    barrier();                                            // before the next call overwrites it
    return result;
}
