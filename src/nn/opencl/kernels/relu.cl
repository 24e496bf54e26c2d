// The ReLU family: a slope below zero for each channel, or each value of a vector, and a largest result.

__kernel void mcReluImg(__read_only image2d_array_t in, __global const float* slopes, float most,
                        __write_only image2d_array_t out, int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int x = get_global_id(0), y = get_global_id(1), c = get_global_id(2);
    const float4 value = READ(in, x, y, c);
    WRITE(out, x, y, c, min(select(value, value * slopes[c], value < 0.f), most));
}

__kernel void mcReluVec(__read_only image2d_array_t in, __global const float* slopes, float most,
                        __write_only image2d_array_t out, int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int x = get_global_id(0);
    float slope[4];
    for (int i = 0; i < 4; ++i) slope[i] = slopes[min(4 * x + i, size.x - 1)];
    const float4 value = READ(in, x, 0, 0);
    WRITE(out, x, 0, 0, min(select(value, value * vload4(0, slope), value < 0.f), most));
}
