// The container that an app stores with its photograph.
#include "interface/disparity_container.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <numeric>
#include <vector>

#include "still/disparity_blob.h"

namespace {

using Bytes = std::vector<uint8_t>;

// Packs a sample map with two faces into a container and reads it back, checking the stored layout
// byte for byte as well as the round trip. The helpers build the blob, pack it into memory that is
// not clear, and unpack it from buffers of exact size. Damaged copies must be refused with any
// answer but 0.
Bytes sampleBlob() {
    Bytes pixels(320 * 200);
    // 251 does not divide the row length of 320, so neighbouring rows start with different values
    // (0, 69, 138) and a wrong row order shows.
    for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = static_cast<uint8_t>(i % 251);
    const DisparityFace faces[2] = {{1, {10, 20, 30, 40}}, {4, {50, 60, 70, 80}}};
    DisparityBlobView map;
    map.width = map.pitch = 320;
    map.height = 200;
    map.rows = pixels.data();
    map.faceCount = 2;
    map.faces = reinterpret_cast<const uint8_t*>(faces);
    Bytes blob(disparityBlobSize(map));
    writeDisparityBlob(map, blob.data());
    return blob;
}

Bytes pack(Bytes blob) {
    const uint32_t raw = static_cast<uint32_t>(blob.size());
    Bytes out(bkimContainerSize(raw), 0xAA);  // an app's memory isn't clear
    EXPECT_EQ(bkimPackDisparity(blob.data(), raw, out.data(), bkimContainerSize(raw)), 0u);
    return out;
}

// 0 with the blob, or what the reader answers. The buffers have exactly their size.
uint32_t unpack(const Bytes& container, Bytes* blob) {
    const uint32_t size = static_cast<uint32_t>(container.size());
    const std::unique_ptr<uint8_t[]> exact(new uint8_t[size]);
    std::copy(container.begin(), container.end(), exact.get());
    blob->assign(bkimContainerRawSize(exact.get(), size), 0);
    // The tests reuse one vector, which may still have the capacity of an earlier, larger blob.
    blob->shrink_to_fit();
    return bkimUnpackDisparity(exact.get(), size, blob->data(), static_cast<uint32_t>(blob->size()));
}

}  // namespace

TEST(DisparityContainer, HasItsBytesWhereTheyBelong) {
    const Bytes blob = sampleBlob(), container = pack(blob);
    // The raw size is 64056. The container adds 1056 bytes in front, 50 separators of 128 and 4 at
    // the end, 7460 in all.
    const uint32_t raw = 16 + 40 + 320 * 200;
    ASSERT_EQ(container.size(), raw + 7460);
    uint32_t header[8];
    std::memcpy(header, container.data(), sizeof header);
    const uint32_t expected[8] = {0x44504D50, 0x00640002, 1, raw + 7460, raw, 1056, 0, 0};
    EXPECT_TRUE(std::equal(header, header + 8, expected));
    EXPECT_EQ(Bytes(&container[32], &container[1056]), Bytes(1024, 0x80));

    Bytes separator(128), stored;
    std::iota(separator.begin(), separator.end(), uint8_t(0));
    // A stride of 1152 is 1024 stored bytes and a separator. After 50 of them, at 1056 + 57600 =
    // 58656, the remaining 12856 bytes follow in one piece.
    for (int i = 0; i < 50; ++i) {
        const uint8_t* chunk = &container[1056 + 1152 * i];
        stored.insert(stored.end(), chunk, chunk + 1024);
        EXPECT_EQ(Bytes(chunk + 1024, chunk + 1152), separator);
    }
    stored.insert(stored.end(), &container[58656], &container[raw + 7456]);
    EXPECT_EQ(Bytes(container.end() - 4, container.end()), Bytes(4, 0));

    // Header and faces as they are, then the bottom row first.
    EXPECT_TRUE(std::equal(blob.begin(), blob.begin() + 56, stored.begin()));
    // Row 0 is stored last, at 56 + 320 * 199 = 63736.
    for (int y = 0; y < 200; ++y)
        ASSERT_TRUE(std::equal(&blob[56 + 320 * y], &blob[56 + 320 * y] + 320, &stored[56 + 320 * (199 - y)])) << y;
}

TEST(DisparityContainer, GivesBackWhatWentIn) {
    Bytes blob;
    EXPECT_EQ(unpack(pack(sampleBlob()), &blob), 0u);
    EXPECT_EQ(blob, sampleBlob());
}

TEST(DisparityContainer, TurnsTaggedBlobsOverToo) {
    Bytes blob(28 + 3 * 2);
    const uint32_t words[7] = {0xFFFF0001, 2, 3, 2, 0, 7, 8};
    std::memcpy(blob.data(), words, sizeof words);
    std::iota(blob.begin() + 28, blob.end(), uint8_t(1));
    EXPECT_EQ(bkimFlipDisparityRows(blob.data(), uint32_t(blob.size())), 0u);
    EXPECT_EQ(Bytes(blob.begin() + 28, blob.end()), (Bytes{5, 6, 3, 4, 1, 2}));
    // The seven header words stay in place: byte 20 starts the sixth, and only the rows from byte
    // 28 on change their order.
    EXPECT_EQ(blob[20], 7);
}

TEST(DisparityContainer, RefusesDamage) {
    const Bytes good = pack(sampleBlob());
    Bytes blob;
    // Stops before the last four bytes, which are zeros and hold nothing of the blob.
    for (size_t size = 0; size < good.size() - 4; size += 997)
        EXPECT_NE(unpack(Bytes(good.begin(), good.begin() + size), &blob), 0u) << size;

    const int rawSize = 16, dataOffset = 20, width = 1056, height = 1060, pitch = 1064, faces = 1068;
    // 51199 is one less than the 50 * 1024 bytes in separated chunks, 70000 is more than the blob
    // has, and the other two are the largest signed and unsigned values.
    for (int field : {rawSize, dataOffset, width, height, pitch, faces})
        for (uint32_t lie : {51199u, 70000u, 0x7FFFFFFFu, 0xFFFFFFFFu}) {
            Bytes bad = good;
            std::memcpy(&bad[field], &lie, 4);
            EXPECT_NE(unpack(bad, &blob), 0u) << "offset " << field << " = " << lie;
        }
}
