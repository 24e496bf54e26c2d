// Each value at its place in a window of 2 x 2, which places numbers from 0 to 3.

__kernel void mcUnpooling(__read_only image2d_array_t values, __read_only image2d_array_t places,
                          __write_only image2d_array_t out, int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int x = get_global_id(0), y = get_global_id(1), c = get_global_id(2);
    float result[4];
#pragma unroll
    for (int i = 0; i < 4; ++i) {
        const int column = 2 * x + i / 2;
        const bool isHere = columnAt(places, column, y / 2, c) == y % 2 * 2 + i % 2;
        result[i] = isHere ? columnAt(values, column, y / 2, c) : 0.f;
    }
    WRITE(out, x, y, c, vload4(0, result));
}
