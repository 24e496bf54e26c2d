// The four paths, walked together: a step has to wait for the one before it, and four of them fill that time.
#include "kestrix/depth_map_estimator/semi_global.h"

#include <algorithm>

#include "kestrix/depth_map_estimator/semi_global_path.h"
#include "platform/status.h"

namespace {

using namespace semi_global;

constexpr int kNumberBits = 6;  // of a candidate's number
static_assert(kKxMostDisparities <= 1 << kNumberBits, "cheapestTwo has 16 bits for a sum and a number");

constexpr Pass kPasses[4] = {RowsFromTop, ColumnsFromLeft, RowsFromBottom, ColumnsFromRight};

void runAllPasses(const KxSgmPassJob (&jobs)[4]) {
    withCell(jobs[0].D, [&](auto cell) {
        using Path = Walker<decltype(cell)>;
        Path a(jobs[0], kPasses[0]), b(jobs[1], kPasses[1]), c(jobs[2], kPasses[2]), d(jobs[3], kPasses[3]);
        while (!a.isDone() && !b.isDone() && !c.isDone() && !d.isDone()) {
            const int steps = std::min({a.leftInLine(), b.leftInLine(), c.leftInLine(), d.leftInLine()});
            for (int i = 0; i < steps; ++i) {
                a.step();
                b.step();
                c.step();
                d.step();
            }
            a.moveAlong(steps);
            b.moveAlong(steps);
            c.moveAlong(steps);
            d.moveAlong(steps);
        }
        for (const Path& path : {a, b, c, d}) finish(path);
    });
    for (int i = 0; i < 4; ++i) copyOddLine(jobs[i], kPasses[i]);
}

// The two cheapest candidates of the summed paths. Sums stay below 1024, so that the candidate's number fits beside
// them: then all 16-bit values differ, and the smaller candidate wins among equal sums.
template <class Block>
void cheapestTwo(const uint8_t* const paths[4], size_t at, uint16_t* first, uint16_t* second) {
    const hn::Repartition<uint16_t, decltype(Block::kTag)> pairs;
    constexpr int kHalves = 2 * Block::kVectors;
    hn::Vec<decltype(pairs)> sums[kHalves];
    const auto evenBytes = hn::Set(pairs, 255);
    const auto numbers = hn::ShiftLeft<1>(hn::Iota(pairs, 0));
    for (int i = 0; i < Block::kVectors; ++i) {
        auto even = hn::Zero(pairs), odd = even;
        for (int p = 0; p < 4; ++p) {
            const auto both = hn::BitCast(pairs, hn::LoadU(Block::kTag, paths[p] + at + i * Block::kLanes));
            even = hn::Add(even, hn::And(both, evenBytes));
            odd = hn::Add(odd, hn::ShiftRight<8>(both));
        }
        const auto number = hn::Add(numbers, hn::Set(pairs, uint16_t(i * Block::kLanes)));
        sums[2 * i] = hn::Or(hn::ShiftLeft<kNumberBits>(even), number);
        sums[2 * i + 1] = hn::Or(hn::ShiftLeft<kNumberBits>(odd), hn::Add(number, hn::Set(pairs, 1)));
    }
    auto least = [&] {
        auto m = sums[0];
        for (int i = 1; i < kHalves; ++i) m = hn::Min(m, sums[i]);
        if constexpr (Block::kLanes > 16) m = hn::Min(m, hn::ConcatLowerUpper(pairs, m, m));
        m = hn::Min(m, hn::CombineShiftRightBytes<8>(pairs, m, m));
        m = hn::Min(m, hn::CombineShiftRightBytes<4>(pairs, m, m));
        return hn::Min(m, hn::CombineShiftRightBytes<2>(pairs, m, m));
    };
    const auto best = least();
    for (auto& s : sums) s = hn::Or(s, hn::VecFromMask(pairs, hn::Eq(s, best)));
    *first = hn::GetLane(best);
    *second = hn::GetLane(least());
}

}  // namespace

void kxGradientPlanes(const uint8_t* guide, uint8_t* horizontal, uint8_t* vertical, int32_t gridWidth,
                      int32_t gridHeight) {
    auto differences = [](const uint8_t* a, const uint8_t* b, uint8_t* __restrict out, int count) {
        for (int i = 0; i < count; ++i) out[i] = uint8_t(std::max(a[i], b[i]) - std::min(a[i], b[i]));
    };
    for (int y = 0; y < gridHeight; ++y) {
        const size_t row = size_t(y) * gridWidth;
        differences(guide + row, guide + row + 1, horizontal + row, gridWidth - 1);
        if (y + 1 < gridHeight) differences(guide + row, guide + row + gridWidth, vertical + row, gridWidth);
    }
}

void kxSgmSelectDisparity(KxSgmSelectJob* job) {
    uint32_t sum = 0;
    withCell(job->D, [&](auto cell) {
        for (int y = job->firstRow; y < job->endRow; ++y)
            for (int x = 0; x < job->gridWidth; ++x) {
                const size_t block = size_t(y) * job->gridWidth + x;
                uint16_t first, second;
                cheapestTwo<decltype(cell)>(job->paths, block * job->D, &first, &second);
                const int best = first >> kNumberBits;
                const float lead = float((second >> kNumberBits) - best) / (float(best) + 0.0001f);
                job->disparity[block] = uint8_t(job->D - 1 - (first & ((1 << kNumberBits) - 1)));
                job->confidence[block] = lead > 0.8f ? 255 : uint8_t(lead * 255.0f / 0.8f);
                sum += uint32_t(best);
            }
    });
    job->sum = sum;
}

int32_t kxSgmMatch(MHandle memory, const uint8_t* costs, int32_t gridWidth, int32_t gridHeight, int32_t D,
                   const uint8_t* guide, uint8_t* disparity, uint8_t* confidence) {
    int32_t score = kKxSgmNoMemory;
    guarded([&] {
        const size_t blocks = size_t(gridWidth) * gridHeight, volume = blocks * D;
        const Buffer<uint8_t> paths(volume * 4, memory), horizontal(blocks, memory), vertical(blocks, memory);
        kxGradientPlanes(guide, horizontal.data(), vertical.data(), gridWidth, gridHeight);
        KxSgmPassJob jobs[4];
        KxSgmSelectJob select = {{}, gridWidth, gridHeight, D, disparity, confidence, 0, 0, gridHeight};
        for (int i = 0; i < 4; ++i) {
            uint8_t* path = paths.data() + i * volume;
            jobs[i] = {costs, path, horizontal.data(), vertical.data(), gridWidth, gridHeight, D};
            select.paths[i] = path;
        }
        runAllPasses(jobs);
        kxSgmSelectDisparity(&select);
        if (blocks > 0) score = int32_t(2 * select.sum) / int32_t(blocks);
        return QVX_OK;
    });
    return score;
}
