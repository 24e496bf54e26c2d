// Convolution with a single tap, STRIDE apart. An item computes 4 columns of 4 output channels. weights has a row for
// each output channel, with the weights of the group's input channels side by side.

__kernel void convolve(__read_only image2d_array_t in, __write_only image2d_array_t out, __read_only image2d_t weights,
                       __global const float* bias,
#ifdef RELU
                       __global const float* slopes, float most,
#endif
                       int firstInput, int firstOutput, int inputs, int4 size) {
    SKIP_OUTSIDE(4, 1, 4)
    const int x = get_global_id(0), y = get_global_id(1), m = get_global_id(2) * 4;

    float4 sums[4];
#pragma unroll
    for (int k = 0; k < 4; ++k) sums[k] = (float4)(bias[firstOutput + min(m + k, size.z - 1)]);

    for (int c = 0; c < inputs; c += 4) {
        float4 values[4];
#pragma unroll
        for (int i = 0; i < 4; ++i) {
            values[i] = (float4)(0.f);
            if (c + i >= inputs) continue;
#if STRIDE == 1
            values[i] = READ(in, x, y, firstInput + c + i);
#else
            values[i].xy = READ(in, 2 * x, 2 * y, firstInput + c + i).xz;
            values[i].zw = READ(in, 2 * x + 1, 2 * y, firstInput + c + i).xz;
#endif
        }
#pragma unroll
        for (int k = 0; k < 4; ++k) {
            const float4 w = read_imagef(weights, kNearest, (int2)(c / 4, firstOutput + m + k));
            sums[k] += w.x * values[0] + w.y * values[1] + w.z * values[2] + w.w * values[3];
        }
    }

#pragma unroll
    for (int k = 0; k < 4; ++k) {
        if (m + k >= size.z) continue;
        float4 value = sums[k];
#ifdef RELU
        value = min(select(value, value * slopes[firstOutput + m + k], value < 0.f), most);
#endif
        WRITE(out, x, y, firstOutput + m + k, value);
    }
}
