// Two maps combined value by value: SUM, with factors, PRODUCT or MAXIMUM. isPoint: b has one value a channel.

#ifdef SUM
#define COMBINE(a, b) (factorA * (a) + factorB * (b))
#elif defined(PRODUCT)
#define COMBINE(a, b) ((a) * (b))
#else
#define COMBINE(a, b) max(a, b)
#endif

__kernel void combine(__read_only image2d_array_t a, __read_only image2d_array_t b, __write_only image2d_array_t out,
                      float factorA, float factorB, int isPoint,
#ifdef RELU
                      __global const float* slopes, float most,
#endif
                      int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int x = get_global_id(0), y = get_global_id(1), c = get_global_id(2);
    const float4 second = isPoint ? (float4)(READ(b, 0, 0, c).x) : READ(b, x, y, c);
    float4 value = COMBINE(READ(a, x, y, c), second);
#ifdef RELU
    value = min(select(value, value * slopes[c], value < 0.f), most);
#endif
    WRITE(out, x, y, c, value);
}
