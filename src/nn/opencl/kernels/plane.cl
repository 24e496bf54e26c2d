// Convolution of each channel with a kernel as large as its plane: one value a channel. An item computes four. weights
// has a row for each channel; in it each kernel row begins a new texel, filled up with zeros.

__kernel void mcConvFullDepth(__read_only image2d_array_t in, __write_only image2d_array_t out,
                              __read_only image2d_t weights, __global const float* bias, int width, int height,
                              int isVector, int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int first = get_global_id(0) * 4, texels = (width + 3) / 4;
    float sums[4];
    for (int k = 0; k < 4; ++k) {
        const int c = min(first + k, size.x - 1);
        sums[k] = bias[c];
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < texels; ++x) {
                const float4 values = READ(in, x, y, c);
                const float4 products = values * read_imagef(weights, kNearest, (int2)(y * texels + x, c));
                const int left = width - 4 * x;  // beyond the row's end anything may stand
                sums[k] += products.x + (left > 1 ? products.y : 0.f) + (left > 2 ? products.z : 0.f) +
                           (left > 3 ? products.w : 0.f);
            }
        if (!isVector && first + k < size.x) WRITE(out, 0, 0, c, (float4)(sums[k]));
    }
    if (isVector) WRITE(out, first / 4, 0, 0, vload4(0, sums));
}
