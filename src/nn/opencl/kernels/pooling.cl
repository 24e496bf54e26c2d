// The largest or the mean value of each window, or of a whole plane.

// Windows may reach beyond the map, into a border of the types that padding has: 0 zeros, 2 mirrored, else the nearest
// value.
__kernel void mcPooling(__read_only image2d_array_t in, __write_only image2d_array_t out, int width, int height,
                        int windowWidth, int windowHeight, int strideX, int strideY, int left, int top, int border,
                        int isMean, int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int x = get_global_id(0), y = get_global_id(1), c = get_global_id(2);
    float values[4];
    for (int i = 0; i < 4; ++i) {
        float sum = 0.f, most = -MAXFLOAT;
        for (int ky = 0; ky < windowHeight; ++ky)
            for (int kx = 0; kx < windowWidth; ++kx) {
                const int row = y * strideY + ky - top, column = (4 * x + i) * strideX + kx - left;
                const int fromRow = border == 2 ? reflect(row, height) : clamp(row, 0, height - 1);
                const int fromColumn = border == 2 ? reflect(column, width) : clamp(column, 0, width - 1);
                const bool inside = row == fromRow && column == fromColumn;
                const float value = inside || border ? columnAt(in, fromColumn, fromRow, c) : 0.f;
                sum += value;
                most = max(most, value);
            }
        values[i] = isMean ? sum / (windowWidth * windowHeight) : most;
    }
    WRITE(out, x, y, c, vload4(0, values));
}

// One value for each channel, as a vector or as maps of one value. An item computes four.
__kernel void mcGlobalPooling(__read_only image2d_array_t in, __write_only image2d_array_t out, int width, int height,
                              int isMean, int isVector, int4 size) {
    SKIP_OUTSIDE(4, 1, 1)
    const int first = get_global_id(0) * 4;
    float values[4];
    for (int i = 0; i < 4; ++i) {
        const int c = min(first + i, size.x - 1);
        float sum = 0.f, most = -MAXFLOAT;
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                const float value = columnAt(in, x, y, c);
                sum += value;
                most = max(most, value);
            }
        values[i] = isMean ? sum / (width * height) : most;
    }
    writeFour(out, first, values, isVector, size.x);
}
