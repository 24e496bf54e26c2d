// Parts of tensors copied to other places.

// Rows and channels of out from the given ones on; the channels come `step` apart.
__kernel void mcPlace(__read_only image2d_array_t in, __write_only image2d_array_t out, int firstRow, int firstChannel,
                      int step, int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int x = get_global_id(0), y = get_global_id(1), c = get_global_id(2);
    WRITE(out, x, firstRow + y, firstChannel + c * step, READ(in, x, y, c));
}

// Each row of a, `width` long, and the same row of b behind it.
__kernel void mcJoinRows(__read_only image2d_array_t a, __read_only image2d_array_t b, __write_only image2d_array_t out,
                         int width, int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int x = get_global_id(0), y = get_global_id(1), c = get_global_id(2);
    float values[4];
#pragma unroll
    for (int i = 0; i < 4; ++i) {
        const int column = 4 * x + i;
        values[i] = column < width ? columnAt(a, column, y, c) : columnAt(b, column - width, y, c);
    }
    WRITE(out, x, y, c, vload4(0, values));
}
