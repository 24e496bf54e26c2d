// x / (1 + alpha * sum of squares)^beta. The squares are those of `reach` channels around, or of a square window with
// that side.

__kernel void mcLrn(__read_only image2d_array_t in, __write_only image2d_array_t out, int reach, float alpha,
                    float beta, int acrossChannels, int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int x = get_global_id(0), y = get_global_id(1), c = get_global_id(2);
    const int before = reach / 2, after = reach - before;
    float values[4];
    for (int i = 0; i < 4; ++i) {
        const int column = 4 * x + i;
        float sum = 0.f;
        if (acrossChannels) {
            for (int k = max(c - before, 0); k < min(c + after, size.z); ++k) {
                const float value = columnAt(in, column, y, k);
                sum += value * value;
            }
        } else {
            for (int row = max(y - before, 0); row < min(y + after, size.y); ++row)
                for (int k = max(column - before, 0); k < min(column + after, size.x); ++k) {
                    const float value = columnAt(in, k, row, c);
                    sum += value * value;
                }
        }
        values[i] = columnAt(in, column, y, c) * pow(1.f + alpha * sum, -beta);
    }
    WRITE(out, x, y, c, vload4(0, values));
}
