// The matrix, the memory hooks, the errors and the parallel loop.
#include <gtest/gtest.h>
#include <omp.h>

#include <cstdlib>
#include <functional>
#include <limits>
#include <string>

#include "tv/box_filter.h"
#include "tv/error.h"
#include "tv/mat.h"
#include "tv/median.h"
#include "tv/memory.h"
#include "tv/optional/border_bands.h"
#include "tv/optional/cpus.h"
#include "tv/optional/filter_names.h"
#include "tv/parallel.h"
#include "tv/resize.h"

namespace {

using namespace tv;

// A float and a four-channel pixel both take 4 bytes, which the test of create() relies on.
constexpr int kByte = makeType(kU8, 1), kFloat = makeType(kF32, 1), kPixel = makeType(kU8, 4);

// Byte i holds the low 8 bits of i, counted over whole rows, so a value tells where it lies. With
// 8 bytes a row, row 1, column 3 holds 11.
Mat numbered(int rows, int cols, int type) {
    Mat m(rows, cols, type);
    for (int i = 0; i < m.step * rows; ++i) m.data[i] = uint8_t(i);
    return m;
}

}  // namespace

TEST(TvMat, PartsOfAMatrix) {
    const Mat whole = numbered(4, 8, kByte);
    // first is the byte at the part's upper left corner, row times 8 plus column. A part is
    // contiguous if it spans the full width or is a single row; only ranges that cover everything
    // leave it unmarked as a part.
    const struct {
        const char* name;
        Mat part;
        int rows, cols, first;
        bool contiguous, partOfAnother;
    } cases[] = {
        {"all", Mat(whole, Range::all(), Range{0, 8}), 4, 8, 0, true, false},
        {"columns", Mat(whole, Range{0, 4}, Range{2, 5}), 4, 3, 2, false, true},
        {"one row", Mat(whole, Range{1, 2}, Range::all()), 1, 8, 8, true, true},
        {"region of full width", Mat(whole, Rect{0, 1, 8, 2}), 2, 8, 8, true, true},
        {"region", Mat(whole, Rect{3, 1, 2, 2}), 2, 2, 11, false, true},
        {"region of one row", Mat(whole, Rect{3, 1, 2, 1}), 1, 2, 11, true, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(c.part.rows, c.rows);
        EXPECT_EQ(c.part.cols, c.cols);
        EXPECT_EQ(c.part.data[0], c.first);
        EXPECT_EQ(c.part.contiguous(), c.contiguous);
        EXPECT_EQ((c.part.flags & Mat::kPartOfAnother) != 0, c.partOfAnother);
    }
    // An empty rectangle gives an empty matrix even though its corner (9, 9) lies outside the 4 x
    // 8 pixels; it is not reported as an error.
    EXPECT_TRUE(Mat(whole, Rect{9, 9, 0, 3}).empty());
    EXPECT_TRUE(Mat(whole, Range{2, 2}, Range::all()).empty());

    uint8_t row[10] = {};
    // With one row there is no next row to step to, so the given 1000 is replaced by the row's own
    // 10 bytes and the matrix counts as contiguous.
    const Mat over(1, 10, kByte, row, 1000);
    EXPECT_EQ(over.step, 10);
    EXPECT_TRUE(over.contiguous());
}

TEST(TvMat, CreateKeepsWhatFits) {
    Mat m = numbered(4, 6, kFloat);
    const uint8_t* pixels = m.data;
    EXPECT_EQ(m.create(4, 6, kPixel).data, pixels);  // as many bytes: another type over the same pixels
    EXPECT_EQ(m.type(), kPixel);
    // The last argument lets a matrix with the sides exchanged stand: 4 x 6 holds as many pixels
    // as 6 x 4, so nothing is allocated and rows stays 4.
    EXPECT_EQ(m.create(6, 4, kPixel, true).data, pixels);
    EXPECT_EQ(m.rows, 4);
    // The part starts one 4-byte element into the row. Asking for the size it already has must
    // leave it there, inside m, and not move it to memory of its own.
    Mat part(m, Range::all(), Range{1, 3});
    EXPECT_EQ(part.create(4, 2, kPixel).data, pixels + 4);
    // The copy shares m's pixels. Without the flag 6 x 4 does not fit, so other gets a new block
    // while m keeps the old one.
    Mat other = m;
    other.create(6, 4, kPixel);
    EXPECT_NE(other.data, pixels);
    EXPECT_EQ(m.data, pixels);
    other.create(0, 5, kPixel);
    EXPECT_TRUE(other.empty());
    // Even without rows the step is worked out: 5 pixels of 4 bytes.
    EXPECT_EQ(other.step, 20);
}

TEST(TvMat, CopiesAndTransposes) {
    const Mat whole = numbered(5, 3, makeType(kU16, 1));
    // Two of three columns, so the rows of the part have gaps between them and copyTo() cannot
    // treat them as one run of bytes.
    const Mat part(whole, Range{1, 4}, Range{0, 2});
    Mat copy;
    part.copyTo(copy);
    const Mat turned = whole.t();
    for (int y = 0; y < 5; ++y)
        for (int x = 0; x < 3; ++x) {
            EXPECT_EQ(turned.row<uint16_t>(x)[y], whole.row<uint16_t>(y)[x]);
            if (y >= 1 && y < 4 && x < 2) {
                EXPECT_EQ(copy.row<uint16_t>(y - 1)[x], whole.row<uint16_t>(y)[x]);
            }
        }
    const Mat line(1, 7, kFloat);
    const Mat column = line.t();
    // Transposing a single row moves no pixels: the result is a second view of the same memory, 7
    // rows with a step of one 4-byte float.
    EXPECT_EQ(column.data, line.data);
    EXPECT_EQ(column.rows, 7);
    EXPECT_EQ(column.step, 4);
}

TEST(TvMemory, HooksServeAllMemory) {
    // These are static because a lambda turns into a plain function pointer only if it captures
    // nothing. They are set again below so that a repeated run in the same process starts from
    // zero.
    static int given, taken;
    static void* lastUser;
    given = taken = 0;
    const AllocHook alloc = [](void* user, size_t size) {
        lastUser = user;
        ++given;
        // The hook plays a memory shortage from 1000000 bytes on, which a matrix of 1000 x 1000
        // bytes already reaches.
        return size < 1000000 ? std::malloc(size) : nullptr;
    };
    const FreeHook release = [](void*, void* block) {
        ++taken;
        std::free(block);
    };
    // Installing is counted: after two installs and one release the hooks still serve the matrices
    // below. The refused null pair in between changes nothing.
    setMemoryManager(alloc, release, &given);
    setMemoryManager(alloc, release, &given);
    EXPECT_THROW(setMemoryManager(nullptr, nullptr, nullptr), ErrorCode);
    releaseMemoryManager();
    {
        // Both matrices share one block, so the hook is asked once here and gets one block back
        // when the scope ends.
        const Mat m(10, 10, kByte), same = m;
        EXPECT_EQ(lastUser, &given);
        EXPECT_EQ(given, 1);
        EXPECT_EQ(uintptr_t(m.block) % 16, 0u);
        EXPECT_THROW(Mat(1000, 1000, kByte), ErrorCode);
        // 50000 times 50000 is 2.5e9, more than a signed 32-bit int can hold; this too must end in
        // an error and not in a small block.
        EXPECT_THROW(Mat(50000, 50000, kByte), ErrorCode);
    }
    // The two failed matrices had no block to give back, so they add nothing to the count.
    EXPECT_EQ(taken, 1);
    releaseMemoryManager();
    releaseMemoryManager();  // one too many
    const Mat onHeap(10, 10, kByte);
    EXPECT_EQ(taken, 1);
}

// Each failure leaves three lines in the log and throws its code.
TEST(TvErrors, AreLoggedAndThrown) {
    Mat bytes = numbered(8, 8, kByte), floats(8, 8, kFloat), pair = numbered(8, 8, makeType(kU8, 2)), out, none;
    // This matrix lies over the pixels of bytes and does not own them, so create() may not replace
    // them when the size changes.
    Mat fixed(2, 2, kByte, bytes.data, 8);
    const double value[4] = {1, 2, 3, 4};
    const struct {
        // The calls are stored and run one at a time in the loop below, since several would throw
        // while the table is being built. They refer to out, so each sees its current state.
        std::function<void()> call;
        // This is the line number printed in the log, not a line of this test.
        int code, line;
        const char* message;
    } cases[] = {
        {[&] { fixed.create(3, 2, kByte); }, -972, 82, "    Try to re-create fixed Mat: 2x2 => 3x2"},
        {[&] {
             // Row 9 would be past the 8 rows there are.
             Mat(bytes, Range{5, 9}, Range::all());
         },
         -973, 18,
         "    Assert code: 0 <= _rowRange.start && _rowRange.start <= _rowRange.end && _rowRange.end <= m.rows"},
        {[&] {
             // The range ends before it starts.
             Mat(bytes, Range::all(), Range{5, 4});
         },
         -973, 26,
         "    Assert code: 0 <= _colRange.start && _colRange.start <= _colRange.end && _colRange.end <= m.cols"},
        {[&] {
             // Column 7 plus a width of 2 makes 9, one more than the matrix has.
             Mat(bytes, Rect{7, 0, 2, 2});
         },
         -973, 50, "    Assert code: roi.inSize(m.cols, m.rows)"},
        {[&] { bytes.t(); }, -977, 240, "    "},
        {[&] { borderInterpolate(1, 5, BORDER_REPLICATE); }, -997, 33, "    Unknown/unsupported border type"},
        {[&] { copyMakeBorder(bytes, bytes, 1, 1, 1, 1, BORDER_WRAP, value); }, -973, 182,
         "    Assert code: &src != &dst"},
        {[&] { copyMakeBorder(bytes, out, 1, 1, 1, 1, BORDER_TRANSPARENT, value); }, -973, 154,
         "    Assert code: borderType != BORDER_TRANSPARENT"},
        {[&] { scalarToRawData(value, out.data, makeType(kU8, 5), 5); }, -973, 135, "    Assert code: cn <= 4"},
        {[&] { scalarToRawData(value, out.data, kUserDepth, 1); }, -976, 153, "    "},
        {[&] {
             boxFilter(Mat(8, 8, kS8), out, {3, 3});
         },
         -973, 445, "    Assert code: func != 0"},
        {[&] { medianBlur(bytes, out, 4); }, -973, 376, "    Assert code: (ksize % 2 == 1) && (ksize > 0)"},
        {[&] { medianBlur(floats, out, 7); }, -973, 384, "    Assert code: src0.depth() == 0"},
        {[&] { medianBlur(bytes, out, 5); }, -975, 397, "    Fast median filter (3x3/5x5) is not implemented"},
        {[&] {
             resize(none, out, Size{2, 2}, INTER_LINEAR);
         },
         -973, 730, "    Assert code: ssize.area() > 0 && dsize.area() > 0"},
        {[&] { resize(bytes, out, INTER_LINEAR, 0, 1); }, -973, 742,
         "    Assert code: ssize.area() > 0 && fx > 0 && fy > 0"},
        {[&] { resize(bytes, out, INTER_LINEAR, 0.01, 1); }, -973, 745, "    Assert code: dsize.area() > 0"},
        {[&] {
             // Offsets run from 0 to 7 in 8 columns, so 8 is the first one outside.
             resizeImpl(bytes, out, {8, 0}, {2, 2}, INTER_LINEAR, 1, 1);
         },
         -973, 662, "    Assert code: ssize.cast<double>().contains(soffset)"},
        {[&] {
             resize(bytes, out, Size{3, 3}, 7);
         },
         -997, 720, "    Unknown interpolation method"},
        {[&] {
             resize(Mat(8, 8, kU16), out, Size{3, 3}, INTER_LINEAR);
         },
         -973, 184, "    Assert code: func != 0"},
        {[&] {
             // From 8 to 4 the factor is a whole number; from 8 to 3 in the next case it is not.
             // Each kind picks its function in its own place, hence the two line numbers.
             resize(Mat(8, 8, kS32), out, Size{4, 4}, INTER_AREA);
         },
         -973, 413, "    Assert code: func != 0"},
        {[&] {
             resize(Mat(8, 8, kS32), out, Size{3, 3}, INTER_AREA);
         },
         -973, 644, "    Assert code: func != 0 && cn <= 4"},
        {[&] { createGuidedFilter(floats, 1, 1); }, -973, 538, "    Assert code: !guide.empty() && guide.depth() == 0"},
        {[&] { createFastGuidedFilter(bytes, 3, 2, 1); }, -973, 1147, "    Assert code: radius % scale == 0"},
        {[&] { createFastGuidedFilter(bytes, -2, 2, 1); }, -973, 551, "    Assert code: radius_ >= 0 && eps_ >= 0"},
        {[&] { createGuidedFilter(bytes, 1, std::numeric_limits<double>::quiet_NaN()); }, -973, 551,
         "    Assert code: radius_ >= 0 && eps_ >= 0"},
        {[&] { createGuidedFilter(bytes, 1, 1)->filter(none, out, -1); }, -973, 792,
         "    Assert code: src.depth() == 0 && src.size() == _size"},
        {[&] { createGuidedFilter(pair, 1, 1)->filter(bytes, out, -1); }, -975, 940, "    "},
        {[&] { tv_test::createFastGuidedFilter(none, bytes, 3, 2, 1); }, -973, 1152,
         "    Assert code: !guide.empty() && guide.depth() == 0"},
        {[&] { tv_test::createFastGuidedFilter(pair, pair, 2, 1, 1)->filter(bytes, out, -1); }, -975, 946, "    "},
    };
    for (const auto& c : cases) {
        // A call may replace out or leave it half done, so each case starts with a fresh one. The
        // scalar cases also need its memory to exist.
        out = numbered(2, 2, kByte);
        // If nothing is thrown the code stays 0, which no case expects.
        int code = 0;
        // Capturing starts before the call and ends after the catch, so the log is complete even
        // though the call does not return normally.
        testing::internal::CaptureStderr();
        try {
            c.call();
        } catch (ErrorCode thrown) {
            code = thrown;
        }
        const std::string log = testing::internal::GetCapturedStderr();
        EXPECT_EQ(code, c.code) << c.line << c.message;
        // The whole text is compared, so an error that is reported twice on its way out fails as
        // well.
        EXPECT_EQ(log, "TOY Error occurs at line " + std::to_string(c.line) + ":\nTOY     Error code is " +
                           std::to_string(c.code) + " (" + errorStr(c.code) + "): \nTOY " + c.message + "\n");
    }
    EXPECT_STREQ(errorStr(0), "No Error");
    EXPECT_STREQ(errorStr(-964), "OpenGL API call error");
    // Unlisted negative numbers are called errors, unlisted positive ones status codes.
    EXPECT_STREQ(errorStr(-963), "Unknown error code -963");
    EXPECT_STREQ(errorStr(7), "Unknown status code 7");
}

TEST(TvParallel, AThrowingLoopEndsAndTheNextRunsInParallelAgain) {
    omp_set_num_threads(4);
    // Three rounds show whether a throw leaves something behind: the next round must find 4
    // threads again, not the 1 that a loop body sees.
    for (int round = 0; round < 3; ++round) {
        EXPECT_EQ(getNumThreads(), 4);
        // An exception may not cross the edge of an OpenMP region, so the loop has to hold it back
        // and throw it again on the calling thread.
        EXPECT_THROW(forEach(100,
                             [](int i) {
                                 EXPECT_EQ(getNumThreads(), 1);  // whatever a body starts stays on its thread
                                 if (i == 50) throw kBadArgument;
                             }),
                     ErrorCode);
    }
    // Atomic, because bodies of the outer loop add to it from several threads.
    std::atomic<int> sum{0};
    // The inner loop adds i * 0 + i * 1, so the total is 0 + 1 + ... + 99 = 4950. A nested loop
    // that lost or repeated a body would change it.
    forEach(100, [&](int i) { forEach(2, [&](int j) { sum += i * j; }); });
    EXPECT_EQ(sum, 4950);
    std::atomic<int> rows{0};
    // 1001 does not divide evenly by 1000; the stripes must still cover every row once, the last
    // one included.
    inStripes(1001, 1000, [&](int first, int end) { rows += end - first; });
    EXPECT_EQ(rows, 1001);
}

TEST(TvParallel, CountsTheCpusOfAKernelList) {
    EXPECT_EQ(countCpus("0-7\n"), 8);
    // Ranges include both ends: one CPU for the 0 and two for 2-3.
    EXPECT_EQ(countCpus("0,2-3\n"), 3);
    EXPECT_EQ(countCpus("0\n"), 1);
    // An empty list still counts as one CPU, so a caller can divide by the result.
    EXPECT_EQ(countCpus(""), 1);
    EXPECT_GE(getNumberOfCPUs(), 1);
}
