// Instance normalisation: every channel gets mean 0 and variance 1, then a scale and a shift of its own.

// Mean and 1 / deviation of each channel.
__kernel void mcStatistics(__read_only image2d_array_t in, __write_only image2d_array_t statistics, int width,
                           int height, float eps, int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int c = get_global_id(2);
    float sum = 0.f, squares = 0.f;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) sum += columnAt(in, x, y, c);
    const float mean = sum / (width * height);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const float value = columnAt(in, x, y, c) - mean;
            squares += value * value;
        }
    WRITE(statistics, 0, 0, c, (float4)(mean, 1.f / sqrt(squares / (width * height) + eps), 0.f, 0.f));
}

__kernel void mcInstanceNorm(__read_only image2d_array_t in, __read_only image2d_array_t statistics,
                             __write_only image2d_array_t out, __global const float* scales,
                             __global const float* shifts, int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int x = get_global_id(0), y = get_global_id(1), c = get_global_id(2);
    const float4 s = READ(statistics, 0, 0, c);
    WRITE(out, x, y, c, (READ(in, x, y, c) - s.x) * s.y * scales[c] + shifts[c]);
}
