// A map with a border around it.

__kernel void mcAddConstPad(__read_only image2d_array_t in, __write_only image2d_array_t out, float border, int left,
                            int top, int width, int height, int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int x = get_global_id(0), y = get_global_id(1), c = get_global_id(2), row = y - top;
    float values[4];
#pragma unroll
    for (int i = 0; i < 4; ++i) {
        const int column = 4 * x + i - left;
        const bool inside = row >= 0 && row < height && column >= 0 && column < width;
        values[i] = inside ? columnAt(in, column, row, c) : border;
    }
    WRITE(out, x, y, c, vload4(0, values));
}

__kernel void mcAddEdgePad(__read_only image2d_array_t in, __write_only image2d_array_t out, int left, int top,
                           int width, int height, int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int x = get_global_id(0), y = get_global_id(1), c = get_global_id(2);
    float values[4];
#pragma unroll
    for (int i = 0; i < 4; ++i)
        values[i] = columnAt(in, clamp(4 * x + i - left, 0, width - 1), clamp(y - top, 0, height - 1), c);
    WRITE(out, x, y, c, vload4(0, values));
}

__kernel void mcAddReflectPad(__read_only image2d_array_t in, __write_only image2d_array_t out, int left, int top,
                              int width, int height, int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int x = get_global_id(0), y = get_global_id(1), c = get_global_id(2);
    float values[4];
#pragma unroll
    for (int i = 0; i < 4; ++i)
        values[i] = columnAt(in, reflect(4 * x + i - left, width), reflect(y - top, height), c);
    WRITE(out, x, y, c, vload4(0, values));
}

// The map without its border.
__kernel void mcCutPad(__read_only image2d_array_t in, __write_only image2d_array_t out, int left, int top,
                       int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int x = get_global_id(0), y = get_global_id(1), c = get_global_id(2);
    float values[4];
#pragma unroll
    for (int i = 0; i < 4; ++i) values[i] = columnAt(in, 4 * x + i + left, y + top, c);
    WRITE(out, x, y, c, vload4(0, values));
}
