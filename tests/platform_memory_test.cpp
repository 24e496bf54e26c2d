// Memory managers over a caller's block, large blocks, and the saturating conversion.
#include "platform/memory.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <fstream>
#include <limits>
#include <thread>
#include <vector>

#include "platform/large_memory.h"
#include "platform/numeric.h"

namespace {

class ManagedMemory : public testing::Test {
protected:
    // The manager works on the fixture's own array. The destructor body runs before the members
    // end, so the block outlives the manager.
    ManagedMemory() : manager(MMemMgrCreate(block, sizeof block)) {}
    ~ManagedMemory() override { MMemMgrDestroy(manager); }
    bool fromBlock(void* p) const { return p >= block && p < block + sizeof block; }

    alignas(64) uint8_t block[4096];
    MHandle manager;
};

}  // namespace

TEST_F(ManagedMemory, ComesFromTheBlockAndThenFromTheHeap) {
    // 4000 of the 4096 bytes are taken, so the next 1000 no longer fit and have to come from the
    // heap, aligned to 64 all the same.
    void* a = MMemAlloc(manager, 4000);
    void* b = MMemAlloc(manager, 1000);
    EXPECT_TRUE(fromBlock(a));
    EXPECT_FALSE(fromBlock(b));
    for (void* p : {a, b}) EXPECT_EQ(reinterpret_cast<uintptr_t>(p) % 64, 0u);
    MMemFree(manager, a);
    EXPECT_EQ(MMemAlloc(manager, 4096), a) << "a freed piece serves again, up to the block's last byte";
    // b is left to the manager's end.
}

TEST_F(ManagedMemory, JoinsFreedNeighbours) {
    void* pieces[4];
    for (void*& p : pieces) p = MMemAlloc(manager, 1024);
    // Pieces 1 and 3 have no free neighbour when they go, piece 0 then joins the one after it, and
    // piece 2 closes the gap on both sides. Only a fully joined block can serve all 4096 bytes
    // again.
    for (int i : {1, 3, 0, 2}) MMemFree(manager, pieces[i]);
    EXPECT_TRUE(fromBlock(MMemAlloc(manager, sizeof block)));
}

TEST_F(ManagedMemory, IsNeverTouchedByTheManager) {
    std::fill(std::begin(block), std::end(block), uint8_t(7));
    // A request for nothing still gets an address of its own, different from the next piece.
    void* a = MMemAlloc(manager, 0);
    void* b = MMemAlloc(manager, 100);
    EXPECT_NE(a, nullptr);
    EXPECT_NE(a, b);
    MMemFree(manager, a);
    MMemFree(manager, b);
    // Every byte keeps its 7 through allocating and freeing, so the manager's records must lie
    // outside the block.
    EXPECT_EQ(std::count(std::begin(block), std::end(block), 7), 4096);
}

TEST_F(ManagedMemory, ServesSeveralThreads) {
    std::vector<std::thread> threads;
    for (uint8_t t = 0; t < 4; ++t)
        threads.emplace_back([this, t] {
            for (size_t round = 0; round < 500; ++round) {
                // Sizes run from 1 to 900 bytes, and each buffer is given back at the end of its
                // round. If two threads were handed overlapping memory, one would count bytes of
                // the other's value.
                Buffer<uint8_t> mine(1 + round * 7 % 900, manager);
                std::fill(mine.begin(), mine.end(), t);
                ASSERT_EQ(std::count(mine.begin(), mine.end(), t), std::ptrdiff_t(mine.size()));
            }
        });
    for (std::thread& t : threads) t.join();
}

TEST(Memory, RefusesWhatCannotBe) {
    EXPECT_EQ(MMemAlloc(nullptr, SIZE_MAX), nullptr);
    // This is a multiple of 64 already, so rounding up does not overflow; SIZE_MAX itself would
    // wrap to 0.
    EXPECT_EQ(MMemAlloc(nullptr, SIZE_MAX - 63), nullptr);
    // The byte count overflows when multiplied by 8, so the element count has to be checked first.
    EXPECT_THROW(Buffer<uint64_t>(SIZE_MAX / 4), std::bad_alloc);
    MMemMgrDestroy(nullptr);
}

TEST(Memory, HasAnyNumberOfLargeBlocks) {
    std::vector<Buffer<uint32_t>> blocks;
    for (uint32_t i = 0; i < 200; ++i) {
        blocks.emplace_back(500000);
        // Marking both ends of each 2,000,000-byte block reveals any overlap between blocks.
        blocks.back()[0] = blocks.back()[499999] = i;
    }
    for (uint32_t i = 0; i < 200; ++i) EXPECT_EQ(blocks[i][0] + blocks[i][499999], 2 * i);
}

#if defined(__linux__) && !defined(__SANITIZE_ADDRESS__)
TEST(Memory, GoesBackToTheSystem) {
    auto megabytes = [] {
        size_t size, resident;
        // The second field is resident memory in pages.
        std::ifstream("/proc/self/statm") >> size >> resident;
        return resident * size_t(sysconf(_SC_PAGESIZE)) >> 20;
    };
    // Memory left over from earlier tests must not count towards the baseline.
    MMemTrim();
    const size_t before = megabytes();
    {
        std::vector<cv::Mat> images;
        // Filling the images makes their pages resident: 16 times 3,000,000 bytes are about 45
        // megabytes.
        for (int i = 0; i < 16; ++i) images.push_back(newImage({1000, 3000}, CV_8U).setTo(i));
        EXPECT_GE(megabytes(), before + 40);
        EXPECT_EQ(images[3].at<uint8_t>(2999, 999), 3);
    }
    MMemTrim();
    EXPECT_LT(megabytes(), before + 10);
}

TEST(MemoryDeathTest, LeavesMostOfFewAddressesToTheProcess) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // the range of large blocks is settled once in a process
    const auto shareGigabyte = [] {
        const rlimit few = {rlim_t(1) << 30, rlim_t(1) << 30};
        setrlimit(RLIMIT_AS, &few);
        // The first large block settles the range, which must leave room for 600 of the 1024
        // megabytes.
        const Buffer<uint8_t> ours(size_t(1) << 20);
        void* const theirs = std::malloc(size_t(600) << 20);
        std::_Exit(ours.data() && theirs ? 0 : 1);
    };
    // The limit applies only to the child process.
    EXPECT_EXIT(shareGigabyte(), testing::ExitedWithCode(0), "");
}
#endif

TEST(SaturateToInt, TruncatesAndStopsAtTheLimits) {
    constexpr float inf = std::numeric_limits<float>::infinity();
    EXPECT_EQ(saturateToInt<int32_t>(2.9f), 2);
    EXPECT_EQ(saturateToInt<int32_t>(-2.9f), -2);
    // This is 2^31, one more than the largest int32_t.
    EXPECT_EQ(saturateToInt<int32_t>(2147483648.0f), INT32_MAX);
    EXPECT_EQ(saturateToInt<int32_t>(-inf), INT32_MIN);
    EXPECT_EQ(saturateToInt<int32_t>(std::nan("")), 0);
    EXPECT_EQ(saturateToInt<uint32_t>(-1.0f), 0u);
    EXPECT_EQ(saturateToInt<uint32_t>(inf), UINT32_MAX);
    EXPECT_EQ(saturateToInt<uint8_t>(255.5), 255);
    EXPECT_EQ(saturateToInt<uint8_t>(-0.5), 0);
}
