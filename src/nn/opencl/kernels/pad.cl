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

// A border of the map's own values: place(at, size) is the one in a row of `size` that stands at `at`.
#define ADD_OWN_PAD(name, place)                                                                                       \
    __kernel void name(__read_only image2d_array_t in, __write_only image2d_array_t out, int left, int top, int width, \
                       int height, int4 size) {                                                                        \
        SKIP_OUTSIDE(4, 1, 1)                                                                                          \
        const int x = get_global_id(0), y = get_global_id(1), c = get_global_id(2);                                    \
        float values[4];                                                                                               \
        for (int i = 0; i < 4; ++i)                                                                                    \
            values[i] = columnAt(in, place(4 * x + i - left, width), place(y - top, height), c);                       \
        WRITE(out, x, y, c, vload4(0, values));                                                                        \
    }
int nearest(int at, int size) { return clamp(at, 0, size - 1); }
ADD_OWN_PAD(mcAddEdgePad, nearest)
ADD_OWN_PAD(mcAddReflectPad, reflect)

// The map without its border.
__kernel void mcCutPad(__read_only image2d_array_t in, __write_only image2d_array_t out, int left, int top, int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int x = get_global_id(0), y = get_global_id(1), c = get_global_id(2);
    float values[4];
#pragma unroll
    for (int i = 0; i < 4; ++i) values[i] = columnAt(in, 4 * x + i + left, y + top, c);
    WRITE(out, x, y, c, vload4(0, values));
}
