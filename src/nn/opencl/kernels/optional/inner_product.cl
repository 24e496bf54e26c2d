// Weighted sums of all values of a tensor; weights has a row for each. An item computes four.

__kernel void mcInnerProduct(__read_only image2d_array_t in, __write_only image2d_array_t out,
                             __global const float* weights, __global const float* bias, int width, int height,
                             int channels, int isVector, int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int first = get_global_id(0) * 4;
    float sums[4];
    for (int i = 0; i < 4; ++i) {
        const int row = min(first + i, size.x - 1);
        __global const float* w = weights + row * width * height * channels;
        sums[i] = bias[row];
        for (int c = 0; c < channels; ++c)
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < width; ++x) sums[i] += *w++ * columnAt(in, x, y, c);
    }
    writeFour(out, first, sums, isVector, size.x);
}
