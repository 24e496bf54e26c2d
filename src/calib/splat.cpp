// Writes the pixels of rectified maps where the back maps point: the way back into the main working image.
#include "calib/splat.h"

#include <algorithm>
#include <vector>

#include "core/boxes.h"
#include "platform/large_memory.h"
#include "platform/status.h"

namespace {

// Top left of the 2 x 2 block that a source pixel covers. A row of kMissed keeps it from covering anything.
struct Cell {
    int16_t row, col;
};
constexpr int16_t kMissed = -2;

// Where the back maps' entry for pixel (r, c) of a turned result lies, and how its position turns with it.
struct Turn {
    int64_t start, perRow, perCol;
    bool swapped;              // column from y, row from x
    float colSign, rowSign;    // -1 counts from the far side,
    float colStart, rowStart;  // which is here
};

Turn turnOf(int32_t orientation, int64_t rows, int64_t cols, int width, int height) {
    const float right = static_cast<float>(width - 1), bottom = static_cast<float>(height - 1);
    switch (orientation) {
        case 90: return {(cols - 1) * rows, 1, -rows, true, -1, 1, right, 0};
        case 180: return {rows * cols - 1, -cols, -1, false, -1, -1, right, bottom};
        case 270: return {rows - 1, -1, rows, true, 1, -1, 0, bottom};
        default: return {0, cols, 1, false, 1, 1, 0, 0};
    }
}

struct Targets {
    int32_t rows, cols;
    Buffer<Cell> cells;
    std::vector<std::pair<int16_t, int16_t>> reach;  // first and last cell row of each source row; empty: first > last
};

Targets targetsOf(ParallelEngine* pool, const float* mapX, const float* mapY, const Turn& turn, int32_t rows,
                  int32_t cols, int width, int height, const ValidSpan* spans) {
    Targets out = {rows, cols, Buffer<Cell>(size_t(rows) * cols), {}};
    out.reach.resize(rows);
    const float* first = turn.swapped ? mapY : mapX;
    const float* second = turn.swapped ? mapX : mapY;
    const float w = static_cast<float>(width), h = static_cast<float>(height);
    // n cells whose entries follow each other in memory, forwards or backwards.
    auto run = [&](int64_t entry, int64_t step, int n, Cell* cells) {
        if (step < 0) entry -= n - 1;
        for (int i = 0; i < n; ++i) {
            const float col = turn.colStart + turn.colSign * first[entry + i];
            const float row = turn.rowStart + turn.rowSign * second[entry + i];
            const bool hit = (col > -2) & (col < w) & (row > -2) & (row < h);
            cells[i] = {static_cast<int16_t>(hit ? row : kMissed), static_cast<int16_t>(hit ? col : 0)};
        }
        if (step < 0) std::reverse(cells, cells + n);
    };
    constexpr int kTile = 16;
    runBands(pool, freeBands(pool, rows, kTile), rows, kTile, [&](int, int top, int bottom) {
        if (!turn.swapped) {
            for (int r = top; r < bottom; ++r)
                run(turn.start + r * turn.perRow, turn.perCol, cols, &out.cells[size_t(r) * cols]);
        } else {  // down the maps' columns, a cache line of each at a time
            for (int r0 = top; r0 < bottom; r0 += kTile)
                for (int c = 0; c < cols; ++c) {
                    Cell tile[kTile];
                    const int n = std::min(kTile, bottom - r0);
                    run(turn.start + r0 * turn.perRow + c * turn.perCol, turn.perRow, n, tile);
                    for (int i = 0; i < n; ++i) out.cells[size_t(r0 + i) * cols + c] = tile[i];
                }
        }
        for (int r = top; r < bottom; ++r) {
            const ValidSpan span = spans ? spans[r] : ValidSpan{0, static_cast<int16_t>(cols)};
            int low = INT16_MAX, high = kMissed;
            for (int c = std::max<int>(span.first, 0); c < span.end; ++c) {
                const int row = out.cells[size_t(r) * cols + c].row;
                low = std::min(low, row == kMissed ? INT16_MAX : row);
                high = std::max(high, row);
            }
            out.reach[r] = {static_cast<int16_t>(low), static_cast<int16_t>(high)};
        }
    });
    return out;
}

// One map on its way back, with elements of one or four bytes.
struct Move {
    cv::Mat from, to;  // from is continuous
};

template <class T>
void collectRow(const int32_t* winner, const T* from, T* to, int width) {
    for (int c = 0; c < width; ++c) to[c] = from[std::max(winner[c], 0)] & T(winner[c] < 0 ? 0 : -1);
}

// Where blocks overlap, the source pixel that comes last in reading order wins. Each band owns its destination
// rows and visits all source pixels that reach them in that order.
void splat(ParallelEngine* pool, const Targets& targets, const ValidSpan* spans, const std::vector<Move>& moves,
           int width, int height) {
    runBands(pool, freeBands(pool, height), height, 1, [&](int, int first, int end) {
        const int64_t stride = width + 2;  // a column more on each side takes what sticks out
        const unsigned rows = end - first;
        std::vector<int32_t> winners(rows * stride, -1);
        auto claim = [&](int row, int col, int32_t pixel) {
            int32_t* at = winners.data() + row * stride + col + 1;
            at[0] = at[1] = pixel;
        };
        for (int r = 0; r < targets.rows; ++r) {
            if (targets.reach[r].first >= end || targets.reach[r].second + 1 < first) continue;
            const ValidSpan span = spans ? spans[r] : ValidSpan{0, static_cast<int16_t>(targets.cols)};
            const int32_t rowStart = r * targets.cols;
            for (int c = std::max<int>(span.first, 0); c < span.end; ++c) {
                const Cell cell = targets.cells[rowStart + c];
                const int row = cell.row - first;
                if (unsigned(row) < rows) claim(row, cell.col, rowStart + c);
                if (unsigned(row + 1) < rows) claim(row + 1, cell.col, rowStart + c);
            }
        }
        for (int r = first; r < end; ++r) {
            const int32_t* winner = winners.data() + (r - first) * stride + 1;
            for (const Move& move : moves) {
                uint8_t* to = move.to.data + r * move.to.step[0];
                if (move.from.elemSize() == 1)
                    collectRow(winner, move.from.data, to, width);
                else
                    collectRow(winner, move.from.ptr<uint32_t>(), reinterpret_cast<uint32_t*>(to), width);
            }
        }
    });
}

uint32_t splatBack(const RectificationMaps& maps, const std::vector<Move>& moves, const ValidSpan* spans,
                   int32_t orientation, ParallelEngine* pool) {
    const int32_t rows = moves[0].from.rows, cols = moves[0].from.cols;
    const int32_t height = moves[0].to.rows, width = moves[0].to.cols;
    const cv::Mat* planes = maps.rectMaps;
    const cv::Mat &mapX = planes[RectificationMaps::BackMapX], &mapY = planes[RectificationMaps::BackMapY];
    const Turn turn = turnOf(orientation, rows, cols, width, height);
    if (mapX.size() != (turn.swapped ? cv::Size(rows, cols) : cv::Size(cols, rows)) || mapY.size() != mapX.size())
        return QVX_BAD_ARGUMENT;
    splat(pool, targetsOf(pool, mapX.ptr<float>(), mapY.ptr<float>(), turn, rows, cols, width, height, spans), spans,
          moves, width, height);
    return QVX_OK;
}

}  // namespace

uint32_t caliSplatBackA(const RectificationMaps* maps, cv::Mat* disparity, cv::Mat* confidence, cv::Mat* rawDisparity,
                        cv::Mat* texture, int32_t orientation, ParallelEngine* pool) {
    if (!isRightAngle(orientation)) return QVX_OK;
    return guarded([&] {
        std::vector<Move> moves;
        for (cv::Mat* result : {confidence, disparity, rawDisparity, texture}) {
            if (!result) continue;
            const cv::Mat from = result->isContinuous() ? *result : result->clone();
            *result = newImage(from.size(), from.type());
            moves.push_back({from, *result});
        }
        return splatBack(*maps, moves, nullptr, orientation, pool);
    });
}

uint32_t caliSplatBackB(const RectificationMaps* maps, const cv::Mat* disparity, const cv::Mat* confidence,
                        const cv::Mat* rawDisparity, const cv::Mat* texture, cv::Mat* disparityOut,
                        cv::Mat* confidenceOut, cv::Mat* rawDisparityOut, cv::Mat* textureOut, int32_t orientation,
                        ParallelEngine* pool) {
    if (!isRightAngle(orientation)) return QVX_OK;
    if (maps->resultRowSpans.size() < size_t(disparity->rows)) return QVX_BAD_ARGUMENT;
    return guarded([&] {
        std::vector<Move> moves;
        auto add = [&](const cv::Mat* from, const cv::Mat* to) {
            if (from && to) moves.push_back({from->isContinuous() ? *from : from->clone(), *to});
        };
        add(confidence, confidenceOut), add(disparity, disparityOut), add(rawDisparity, rawDisparityOut),
            add(texture, textureOut);
        return splatBack(*maps, moves, maps->resultRowSpans.data(), orientation, pool);
    });
}
