// exp(x - max) / sum along one axis, `count` values long: step is 1 on that axis, 0 on the others.

__kernel void mcSoftmax(__read_only image2d_array_t in, __write_only image2d_array_t out, int count, int stepX,
                        int stepY, int stepC, int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int x = get_global_id(0), y = get_global_id(1), c = get_global_id(2);
    float values[4];
    for (int i = 0; i < 4; ++i) {
        const int column = min(4 * x + i, size.x - 1);
        const int firstX = stepX ? 0 : column, firstY = stepY ? 0 : y, firstC = stepC ? 0 : c;
        float most = -MAXFLOAT, sum = 0.f;
        for (int k = 0; k < count; ++k)
            most = max(most, columnAt(in, firstX + k * stepX, firstY + k * stepY, firstC + k * stepC));
        for (int k = 0; k < count; ++k)
            sum += exp(columnAt(in, firstX + k * stepX, firstY + k * stepY, firstC + k * stepC) - most);
        values[i] = exp(columnAt(in, column, y, c) - most) / sum;
    }
    WRITE(out, x, y, c, vload4(0, values));
}
