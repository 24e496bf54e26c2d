// Maps in other sizes.

__kernel void mcResizeBilinear(__read_only image2d_array_t in, __write_only image2d_array_t out, int width, int height,
                               float scaleX, float scaleY, int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int x = get_global_id(0), y = get_global_id(1), c = get_global_id(2);
    const float row = scaleY * y;
    const int above = min(height - 1, (int)row), below = min(above + 1, height - 1);
    const float down = row - above;
    float values[4];
#pragma unroll
    for (int i = 0; i < 4; ++i) {
        const float column = scaleX * (4 * x + i);
        const int left = min(width - 1, (int)column), right = min(left + 1, width - 1);
        const float across = column - left;
        values[i] =
            (1.f - down) * ((1.f - across) * columnAt(in, left, above, c) + across * columnAt(in, right, above, c)) +
            down * ((1.f - across) * columnAt(in, left, below, c) + across * columnAt(in, right, below, c));
    }
    WRITE(out, x, y, c, vload4(0, values));
}

__kernel void mcUpSample(__read_only image2d_array_t in, __write_only image2d_array_t out, int factor,
                         __global const float* scales, int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int x = get_global_id(0), y = get_global_id(1), c = get_global_id(2);
    float values[4];
#pragma unroll
    for (int i = 0; i < 4; ++i) values[i] = columnAt(in, (4 * x + i) / factor, y / factor, c);
    WRITE(out, x, y, c, scales[c] * vload4(0, values));
}
