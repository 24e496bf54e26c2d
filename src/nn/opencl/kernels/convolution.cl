// Convolution, made for one shape: KERNEL_H x KERNEL_W taps, STRIDE, DILATION. An item computes 4 columns of ROWS rows
// of CHANNELS output channels. weights has a row for each output channel; in it each input channel of the group
// begins a new texel. Depthwise: every input channel has `multiplier` outputs of its own.

#define SPAN (3 * STRIDE + (KERNEL_W - 1) * DILATION + 1)  // columns that 4 outputs see
#define TEXELS ((SPAN + 3) / 4)
#define TAP_TEXELS ((KERNEL_H * KERNEL_W + 3) / 4)

__kernel void convolve(__read_only image2d_array_t in, __write_only image2d_array_t out, __read_only image2d_t weights,
                       __global const float* bias,
#ifdef RELU
                       __global const float* slopes, float most,
#endif
#ifdef DEPTHWISE
                       int multiplier,
#else
                       int firstInput, int firstOutput, int inputs,
#endif
                       int4 size) {
    SKIP_OUTSIDE(4, ROWS, CHANNELS)
    const int x = get_global_id(0), y = get_global_id(1) * ROWS, m = get_global_id(2) * CHANNELS;
#ifdef DEPTHWISE
    const int firstInput = m / multiplier, firstOutput = 0, inputs = 1;
#endif

    float4 sums[CHANNELS][ROWS];
#pragma unroll
    for (int k = 0; k < CHANNELS; ++k)
#pragma unroll
        for (int r = 0; r < ROWS; ++r) sums[k][r] = (float4)(bias[firstOutput + min(m + k, size.z - 1)]);

    for (int c = 0; c < inputs; ++c) {
        float taps[CHANNELS][4 * TAP_TEXELS];
#pragma unroll
        for (int k = 0; k < CHANNELS; ++k)
#pragma unroll
            for (int t = 0; t < TAP_TEXELS; ++t)
                vstore4(read_imagef(weights, kNearest, (int2)(c * TAP_TEXELS + t, firstOutput + m + k)), t, taps[k]);

#pragma unroll
        for (int i = 0; i <= (ROWS - 1) * STRIDE + (KERNEL_H - 1) * DILATION; ++i) {
            float line[4 * TEXELS];  // an input row, read once for all the outputs that see it
            bool isRead = false;
#pragma unroll
            for (int r = 0; r < ROWS; ++r) {
                const int reach = i - r * STRIDE, row = reach / DILATION;
                if (reach < 0 || reach % DILATION || row >= KERNEL_H) continue;
                if (!isRead) {
#pragma unroll
                    for (int t = 0; t < TEXELS; ++t)
                        vstore4(READ(in, x * STRIDE + t, y * STRIDE + i, firstInput + c), t, line);
                    isRead = true;
                }
#pragma unroll
                for (int column = 0; column < KERNEL_W; ++column) {
                    const int at = column * DILATION;
                    const float4 values =
                        (float4)(line[at], line[at + STRIDE], line[at + 2 * STRIDE], line[at + 3 * STRIDE]);
#pragma unroll
                    for (int k = 0; k < CHANNELS; ++k) sums[k][r] += taps[k][row * KERNEL_W + column] * values;
                }
            }
        }
    }

#pragma unroll
    for (int k = 0; k < CHANNELS; ++k)
#pragma unroll
        for (int r = 0; r < ROWS; ++r) {
            if (m + k >= size.z || y + r >= size.y) continue;
            float4 value = sums[k][r];
#ifdef RELU
            value = min(select(value, value * slopes[firstOutput + m + k], value < 0.f), most);
#endif
            WRITE(out, x, y + r, firstOutput + m + k, value);
        }
}
