// Layers that turn each value into another by itself.

// A factor and a term for each channel, of a vector for each value; results stay within two bounds.
__kernel void mcLine(__read_only image2d_array_t in, __write_only image2d_array_t out, __global const float* factors,
                     __global const float* terms, float least, float most, int isVector, int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int x = get_global_id(0), y = get_global_id(1), c = get_global_id(2);
    float factor[4], term[4];
#pragma unroll
    for (int i = 0; i < 4; ++i) {
        const int at = isVector ? min(4 * x + i, size.x - 1) : c;
        factor[i] = factors[at];
        term[i] = terms[at];
    }
    WRITE(out, x, y, c, clamp(vload4(0, factor) * READ(in, x, y, c) + vload4(0, term), least, most));
}

__kernel void mcSigmoid(__read_only image2d_array_t in, __write_only image2d_array_t out, int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int x = get_global_id(0), y = get_global_id(1), c = get_global_id(2);
    WRITE(out, x, y, c, 1.f / (1.f + exp(-READ(in, x, y, c))));
}

__kernel void mcTanH(__read_only image2d_array_t in, __write_only image2d_array_t out, int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int x = get_global_id(0), y = get_global_id(1), c = get_global_id(2);
    WRITE(out, x, y, c, tanh(READ(in, x, y, c)));
}
