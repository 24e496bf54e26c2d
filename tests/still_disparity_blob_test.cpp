// Disparity blobs: both forms, and data that lies about itself.
#include "still/disparity_blob.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <vector>

namespace {

using Blob = std::vector<uint8_t>;

// 3 x 2 pixels in rows of 4 bytes, with two faces.
Blob sample(bool tagged) {
    // The header is four words: width 3, height 2, row length 4, face count 2. Each face then
    // takes five words, a value and its rectangle, so face 1 starts at the 3 and its bottom is 80.
    std::vector<uint32_t> words = {3, 2, 4, 2, 1, 10, 20, 30, 40, 3, 50, 60, 70, 80};
    if (tagged) {
        // The tagged form has a marker word before the width, which moves the header up by one
        // word, and two more words between the faces and the pixels.
        words.insert(words.begin(), 0xFFFF0001);
        words.insert(words.end(), {77, 88});
    }
    Blob blob(words.size() * 4);
    std::memcpy(blob.data(), words.data(), blob.size());
    // Each row ends in a padding zero: three pixels in a row of four bytes.
    blob.insert(blob.end(), {1, 2, 3, 0, 4, 5, 6, 0});
    return blob;
}

// The blob comes in by value, so the caller's good sample stays as it was.
Blob with(Blob blob, int word, uint32_t value) {
    std::memcpy(&blob[4 * word], &value, 4);
    return blob;
}

bool reads(const Blob& blob) {
    // A copy of exactly this size, so that the address sanitizer sees every byte read past it.
    const std::unique_ptr<uint8_t[]> exact(new uint8_t[blob.size()]);
    std::copy(blob.begin(), blob.end(), exact.get());
    DisparityBlobView map;
    return readDisparityBlob(exact.get(), blob.size(), &map);
}

}  // namespace

TEST(DisparityBlob, ReadsBothForms) {
    for (bool tagged : {false, true}) {
        const Blob blob = sample(tagged);
        DisparityBlobView map;
        ASSERT_TRUE(readDisparityBlob(blob.data(), blob.size(), &map));
        EXPECT_EQ(map.width, 3);
        EXPECT_EQ(map.height, 2);
        EXPECT_EQ(map.row(1)[2], 6);
        ASSERT_EQ(map.faceCount, 2u);
        EXPECT_EQ(map.face(1).value, 3u);
        EXPECT_EQ(map.face(1).rect.bottom, 80);
        EXPECT_EQ(map.tagged, tagged);
        EXPECT_EQ(map.disparityOffset, tagged ? 77u : 0u);
        EXPECT_EQ(map.disparityRange, tagged ? 88u : 0u);
        // Size and writer produce the untagged form in both rounds: the 76 bytes of the tagged
        // sample go back out as 64.
        EXPECT_EQ(disparityBlobSize(map), sample(false).size());
        Blob plain(disparityBlobSize(map));
        writeDisparityBlob(map, plain.data());
        EXPECT_EQ(plain, sample(false));
    }
}

TEST(DisparityBlob, RefusesWhatDoesNotFitToTheByte) {
    for (bool tagged : {false, true}) {
        const Blob good = sample(tagged);
        for (size_t size = 0; size < good.size(); ++size) EXPECT_FALSE(reads(Blob(good.begin(), good.begin() + size)));
        Blob longer = good;
        longer.push_back(0);
        EXPECT_FALSE(reads(longer));
        const int first = tagged ? 1 : 0;
        EXPECT_FALSE(reads(with(good, first, 5))) << "rows shorter than the width";
        // These words are height, row length and face count. The lies leave out 2 and 4, the true
        // values.
        for (int word = first + 1; word < first + 4; ++word)
            for (uint32_t lie : {0u, 1u, 3u, 0x7FFFFFFFu, 0x80000000u, 0xFFFFFFFFu})
                EXPECT_FALSE(reads(with(good, word, lie))) << "word " << word << " = " << lie;
    }
    // 65536 rows of 65536 bytes, and 2^32 / 4 faces, come to nothing in 32 bits.
    const Blob header(16);
    // The blob is nothing but its 16-byte header, so a size that wrapped to 0 would seem to match
    // it exactly.
    EXPECT_FALSE(reads(with(with(with(header, 0, 1), 1, 65536), 2, 65536)));
    EXPECT_FALSE(reads(with(header, 3, 0x40000000)));
}

TEST(DisparityBlob, AnEmptyMapIsFine) {
    const Blob header(16);
    // One side of 0 means no pixels, so 16 bytes are the whole blob. Both sides then read as 0,
    // even where the header gives a width of 5.
    for (const Blob& blob : {header, with(header, 0, 5), with(header, 1, 0xFFFFFFFF), with(header, 2, 0xFFFFFFFF)}) {
        DisparityBlobView map;
        ASSERT_TRUE(readDisparityBlob(blob.data(), blob.size(), &map));
        EXPECT_EQ(map.width, 0);
        EXPECT_EQ(map.height, 0);
    }
}
