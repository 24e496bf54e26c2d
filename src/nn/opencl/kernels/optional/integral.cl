// The sum of each channel's values, and of their squares: a vector with two numbers for every channel.

__kernel void mcIntegral(__read_only image2d_array_t in, __write_only image2d_array_t out, int width, int height,
                         int channels, int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int x = get_global_id(0);
    float sums[4] = {0.f, 0.f, 0.f, 0.f};
    for (int i = 0; i < 4; i += 2) {
        const int c = min(2 * x + i / 2, channels - 1);
        for (int row = 0; row < height; ++row) {
            float sum = 0.f, squares = 0.f;  // of a row: a long sum of floats loses small terms
            for (int column = 0; column < width; ++column) {
                const float value = columnAt(in, column, row, c);
                sum += value;
                squares += value * value;
            }
            sums[i] += sum;
            sums[i + 1] += squares;
        }
    }
    WRITE(out, x, 0, 0, vload4(0, sums));
}
