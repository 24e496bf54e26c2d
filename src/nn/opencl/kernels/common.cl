// Stands before every kernel file. Feature maps are image arrays: layer c holds channel c, texel x of row y the
// columns 4x to 4x + 3. What lies in the last texel beyond a row's end means nothing, and an image may be larger
// than the tensor that it holds.
//
// The last argument of every kernel is the size that it was launched for: width, height and channels. The launched
// range is rounded up, so kernels begin with SKIP_OUTSIDE(columns, rows, channels that an item computes).

__constant sampler_t kNearest = CLK_NORMALIZED_COORDS_FALSE | CLK_ADDRESS_CLAMP_TO_EDGE | CLK_FILTER_NEAREST;

#define READ(image, x, y, c) read_imagef(image, kNearest, (int4)(x, y, c, 0))
#define WRITE(image, x, y, c, value) write_imagef(image, (int4)(x, y, c, 0), value)

#define SKIP_OUTSIDE(columns, rows, channels)                                                      \
    if ((int)get_global_id(0) * (columns) >= size.x || (int)get_global_id(1) * (rows) >= size.y || \
        (int)get_global_id(2) * (channels) >= size.z)                                              \
        return;

// The value in one column.
float columnAt(__read_only image2d_array_t in, int x, int y, int c) {
    const float4 texel = READ(in, x >> 2, y, c);
    const float values[4] = {texel.x, texel.y, texel.z, texel.w};
    return values[x & 3];
}

// Mirrored borders, c b a b c: the place in a row of `size` that has the value. The edge value stands once.
int reflect(int at, int size) {
    const int period = max(2 * (size - 1), 1);
    const int in = abs(at) % period;
    return in < size ? in : period - in;
}

// Four values of a vector from `first` on, or of channels with one value each; `count` is how many there are in all.
void writeFour(__write_only image2d_array_t out, int first, const float* values, int isVector, int count) {
    if (isVector) {
        WRITE(out, first / 4, 0, 0, vload4(0, values));
        return;
    }
    for (int i = 0; i < 4 && first + i < count; ++i) WRITE(out, 0, 0, first + i, (float4)(values[i]));
}
