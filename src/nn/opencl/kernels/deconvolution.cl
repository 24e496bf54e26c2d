// Deconvolution, seen from the output: the inputs that reach a value lie stride taps apart. weights holds the taps of
// each output channel, input channel by input channel of its group. top and left are cut off the result.

__kernel void deconvolve(__read_only image2d_array_t in, __write_only image2d_array_t out,
                         __global const float* weights, __global const float* bias, int width, int height, int inputs,
                         int outputs, int kernelHeight, int kernelWidth, int strideY, int strideX, int top, int left,
                         int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int x = get_global_id(0), y = get_global_id(1), m = get_global_id(2);
    const int first = m / outputs * inputs;  // channel of the group, which has `inputs` and `outputs` channels
    float sums[4] = {bias[m], bias[m], bias[m], bias[m]};
    for (int c = 0; c < inputs; ++c) {
        __global const float* taps = weights + (m * inputs + c) * kernelHeight * kernelWidth;
        for (int ky = (y + top) % strideY; ky < kernelHeight; ky += strideY) {
            const int row = (y + top - ky) / strideY;
            if (y + top < ky || row >= height) continue;
#pragma unroll
            for (int i = 0; i < 4; ++i) {
                const int at = 4 * x + i + left;
                for (int kx = at % strideX; kx < kernelWidth; kx += strideX) {
                    const int column = (at - kx) / strideX;
                    if (at >= kx && column < width)
                        sums[i] += taps[ky * kernelWidth + kx] * columnAt(in, column, row, first + c);
                }
            }
        }
    }
    WRITE(out, x, y, m, vload4(0, sums));
}
