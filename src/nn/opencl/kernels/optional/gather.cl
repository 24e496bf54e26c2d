// Layers that only move values. Both tensors are seen as one row, channel by channel. The number of an output value is
// split into digits, the last one first; each digit takes a stride in the input.

__kernel void mcGather(__read_only image2d_array_t in, __write_only image2d_array_t out, int8 digits, int8 strides,
                       int first, int width, int height, int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int x = get_global_id(0), y = get_global_id(1), c = get_global_id(2);
    int counts[8], steps[8];
    vstore8(digits, 0, counts);
    vstore8(strides, 0, steps);
    float values[4];
    for (int i = 0; i < 4; ++i) {
        int number = (c * size.y + y) * size.x + min(4 * x + i, size.x - 1), at = first;
        for (int d = 7; d >= 0; --d) {
            at += number % counts[d] * steps[d];
            number /= counts[d];
        }
        values[i] = columnAt(in, at % width, at / width % height, at / width / height);
    }
    WRITE(out, x, y, c, vload4(0, values));
}
