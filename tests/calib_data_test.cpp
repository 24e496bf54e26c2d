// Calibration data: the container byte for byte, every layout that is accepted, and what is refused.
#include "calib/calibration_data.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <vector>

#include "calib/optional/calibration_tools.h"

namespace {

using Block = std::vector<uint8_t>;

// Parameters that all differ, so that a mixed-up pair shows. The cameras are 4000 x 3000 and 3200 x 2400.
std::vector<double> parameters(size_t count = 32) {
    // Parameter i is 20 + i / 8, so P[0] = 20 and P[13] = 21.625. Eighths are exact in a float
    // too, which lets the tests compare float and double layouts for equality.
    std::vector<double> P(count);
    for (size_t i = 0; i < count; ++i) P[i] = 20 + double(i) / 8;
    // Sizes are held as pixels times 100, so 4000 columns become 400000.
    P[8] = 400000, P[9] = 300000, P[18] = 320000, P[19] = 240000;
    // These two give the order of the cameras; with both at 0, a block tagged 0xFFC3 is expected
    // to be refused.
    if (count >= 32) P[30] = 0, P[31] = 1;
    return P;
}

// Builds a container with a single entry. The check is an EXPECT because an ASSERT returns without
// a value and so cannot stand in a function that returns one.
Block container(const std::vector<double>& P, uint32_t tag = 0xFFC1) {
    Block block(2048);
    EXPECT_EQ(caliWriteBlobOne(tag, reinterpret_cast<const uint8_t*>(P.data()), uint32_t(P.size() * 8), block.data()),
              0u);
    return block;
}

// Applies change to the block as seen from the front.
template <class Change>
Block changed(Block block, Change change) {
    // The container is stored back to front, so it is turned round, edited and turned back: byte
    // 2039 of the front view is byte 8 of the stored block. The block comes in by value, which
    // leaves the caller's copy as it was.
    caliReverseBlock(block.data());
    change(block.data());
    caliReverseBlock(block.data());
    return block;
}

// The older float layouts: the first 29 parameters from byte `offset` on.
Block floatLayout(size_t size, size_t offset = 0) {
    // The 29 floats take 116 bytes, so size must be at least offset + 116. The 0xEE filler makes a
    // value read from the wrong place stand out.
    const std::vector<double> P = parameters();
    Block block(size, 0xEE);
    for (int i = 0; i < 29; ++i) {
        const float value = static_cast<float>(P[i]);
        std::memcpy(&block[offset + 4 * i], &value, 4);
    }
    return block;
}

// Views the record as 30 floats in a row, so that one comparison covers the whole record. This
// relies on the record starting with those floats, without gaps between them.
std::vector<float> values(const CaliRecord& r) {
    const float* p = reinterpret_cast<const float*>(&r);
    return {p, p + 30};
}
std::vector<float> values(const CaliRecordShort& r) {
    const float* p = reinterpret_cast<const float*>(&r);
    return {p, p + 24};
}

// Names the parameter behind each place of the short record: place 8 takes P[8] = 400000, place 16
// takes P[0] = 20 and place 20 takes P[10] = 21.25.
std::vector<float> expectedShort() {
    std::vector<float> out;
    const std::vector<double> P = parameters();
    for (int i : {20, 21, 22, 26, 27, 28, 5, 6, 8, 9, 7, 15, 16, 18, 19, 17, 0, 1, 2, 3, 10, 11, 12, 13})
        out.push_back(static_cast<float>(P[i]));
    return out;
}

std::vector<float> expectedRecord(const std::vector<float>& extraRadial = std::vector<float>(6, 0.0f)) {
    std::vector<float> out = expectedShort();
    // The second camera's three terms go in first, at 16. Done the other way round, the first
    // insertion would move that place on to 19. In the finished 30 values the extra terms stand at
    // 11 to 13 and 19 to 21.
    out.insert(out.begin() + 16, extraRadial.begin() + 3, extraRadial.end());
    out.insert(out.begin() + 11, extraRadial.begin(), extraRadial.begin() + 3);
    return out;
}

// Wraps a block for caliReadBlob. The record and valid belong to the caller and carry over from
// call to call, which matters because the status can depend on what the record already holds.
uint32_t read(Block block, CaliRecord* record, uint64_t* valid) {
    const CaliData data = {block.data(), static_cast<uint32_t>(block.size())};
    return caliReadBlob(&data, record, 0, nullptr, valid);
}

}  // namespace

TEST(CalibrationBlob, HasItsBytesWhereTheyBelong) {
    std::vector<double> P(32);
    P[0] = P[1] = P[10] = P[11] = 2900;
    P[2] = P[12] = 2000, P[3] = P[13] = 1500;
    P[8] = P[18] = 400000, P[9] = P[19] = 300000;
    P[26] = -10, P[31] = 1;
    // The 32 doubles take 256 bytes, 0x0100, seen in the expected head as 0, 1 at bytes 18 and 19.
    // The offset 0, 0 and the tag 0xC1, 0xFF follow.
    const Block block = container(P);
    // clang-format off
    const uint8_t head[] = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 1, 0, 0, 0,
                            0,    0,    0,    0,    0xE1, 0x10, 0,    1,    0, 0, 0xC1, 0xFF};
    // clang-format on
    EXPECT_EQ(Block(block.begin(), block.begin() + 24), Block(std::begin(head), std::end(head)));
    // The payload comes first in the front view, so its first byte is the last one of the stored
    // block, and reading from the end gives P[0] in its usual byte order.
    const uint8_t* first = reinterpret_cast<const uint8_t*>(&P[0]);
    EXPECT_TRUE(std::equal(first, first + 8, block.rbegin()));
}

TEST(CalibrationBlob, TakesWhatFits) {
    // One byte more than the largest length that is accepted, so that the refused length still
    // describes memory that exists.
    const Block payload(2025, 7);
    const uint8_t* payloads[201];
    uint32_t tags[201];
    int32_t lengths[201];
    std::fill_n(payloads, 201, payload.data());
    std::fill_n(tags, 201, 0xFFE1);
    std::fill_n(lengths, 201, 1);
    Block out(2048);
    // Only the first length varies; the other entries stay at one byte each.
    auto write = [&](int32_t length, uint32_t count) {
        lengths[0] = length;
        return caliWriteBlob(tags, payloads, lengths, count, out.data());
    };
    // An entry takes 8 bytes of table and the block ends in 16 bytes of its own: 2024 + 8 + 16 =
    // 2048.
    EXPECT_EQ(write(2024, 1), 0u);
    EXPECT_EQ(write(2025, 1), uint32_t(CALI_TOO_LARGE));
    EXPECT_EQ(write(1, 200), 0u);
    EXPECT_EQ(write(1, 0), 2u);
    // The number of entries has its own limit. By size alone 201 entries would fit: 201 * 8 + 201
    // + 16 = 1825 bytes.
    EXPECT_EQ(write(1, 201), 2u);
    EXPECT_EQ(write(0, 1), 2u);
}

// Each case changes one byte of a good block, at an offset in the front view. The table's numbers
// have their high byte first there: 8 at 2026 or 2028 means 0x0800 = 2048, and 0 at 2028 turns the
// length 256 into 0. Byte 100 belongs to P[12] = 21.5 and was 0.
TEST(CalibrationBlob, RefusesDamage) {
    const Block good = container(parameters());
    const struct {
        const char* what;
        int offset, value;
    } cases[] = {
        // clang-format off
        {"a payload byte", 100, 0x55},
        {"the marker", 2044, 0xFE},
        {"201 entries", 2039, 201},
        {"more than 255 entries", 2038, 1},
        {"an unknown tag", 2025, 0xA1},
        {"an offset past the end", 2026, 8},
        {"a length past the end", 2028, 8},
        {"no length", 2028, 0},
        {"an entry that isn't there", 2039, 2},
    };
    // clang-format on
    double P[64];
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const Block bad = changed(good, [&](uint8_t* front) { front[c.offset] = static_cast<uint8_t>(c.value); });
        EXPECT_EQ(caliGetEntryDoubles(bad.data(), P, 64, nullptr, 0), 2u);
        // A new record for each case keeps the expected status at 2; one filled by an earlier read
        // can change the answer to 3. Starting valid at 1 shows that the refusal clears it.
        CaliRecord record = {};
        uint64_t valid = 1;
        EXPECT_EQ(read(bad, &record, &valid), 2u);
        EXPECT_EQ(valid, 0u);
    }
}

TEST(CalibrationBlob, FallsBackToRawParametersForAnyOtherBlock) {
    const std::vector<double> P = parameters();
    // A wrong checksum makes the table unusable; the payload still lies at the front.
    const Block bad = changed(container(P), [](uint8_t* front) { ++front[2031]; });
    double out[33];
    // The entry holds 32 doubles but 33 are asked for. Starting at 1 shows that the call itself
    // writes the 0 expected in the last place.
    out[32] = 1;
    uint32_t tag = 1;
    uint64_t bigEndian = 1;
    EXPECT_EQ(caliGetParamBlock(bad.data(), out, 33, &tag, &bigEndian), 0u);
    EXPECT_TRUE(std::equal(P.begin(), P.end(), out));
    EXPECT_EQ(out[32], 0);
    EXPECT_EQ(tag, 0xFFC1u);
    EXPECT_EQ(bigEndian, 0u);

    // A length that reaches past the block stops at its end.
    const Block longer = changed(bad, [](uint8_t* front) { front[2028] = front[2029] = 0xFF; });
    // The length now claims 0xFFFF bytes and the buffer takes 1000 doubles, but a block of 2048
    // bytes holds only 256. Element 256 is the first one past them and must keep its -1.
    std::vector<double> all(1000, -1);
    EXPECT_EQ(caliReadRawPayload(longer.data(), all.data(), 8000), 0u);
    EXPECT_EQ(all[256], -1);
}

TEST(CalibrationBlob, FindsEntriesByIndex) {
    const std::vector<double> P = parameters();
    const uint8_t other[] = {1, 2, 3};
    const uint8_t* payloads[] = {other, reinterpret_cast<const uint8_t*>(P.data())};
    const uint32_t tags[] = {0xFFE1, 0xFFD1};
    // 256 bytes are the 32 doubles. An output of 32 is therefore just enough below, and one of 31
    // is refused as too short.
    const int32_t lengths[] = {3, 256};
    Block block(2048);
    ASSERT_EQ(caliWriteBlob(tags, payloads, lengths, 2, block.data()), 0u);
    double out[32];
    uint32_t count;
    EXPECT_EQ(caliGetEntryDoubles(block.data(), out, 32, &count, 1), 0u);
    EXPECT_EQ(count, 32u);
    EXPECT_TRUE(std::equal(P.begin(), P.end(), out));
    EXPECT_EQ(caliGetEntryDoubles(block.data(), out, 32, &count, 2), uint32_t(CALI_NO_ENTRY));
    EXPECT_EQ(caliGetEntryDoubles(block.data(), out, 31, &count, 1), uint32_t(CALI_SHORT_BUFFER));
    uint32_t tag;
    // The entry was written with tag 0xFFD1, yet 0xFFC1 comes back.
    EXPECT_EQ(caliGetParamBlock(block.data(), out, 4, &tag, nullptr), 0u);
    EXPECT_EQ(tag, 0xFFC1u) << "the order of the cameras counts, though it lies behind the four values asked for";
}

TEST(CalibrationData, ReadsEveryLayoutIntoTheSameRecord) {
    const Block little = container(parameters());
    // Turns the payload into big-endian doubles and sets the byte that says so. The checksum stays
    // as it was and the block must still be accepted, so the checksum must not depend on the order
    // of the bytes within a double.
    const Block big = changed(little, [](uint8_t* front) {
        front[2037] = 1;
        caliSwapDoubles(front, 32);
    });
    for (const Block& block : {little, big, floatLayout(512), floatLayout(4112, 4)}) {
        SCOPED_TRACE(block.size());
        CaliRecord record;
        // Fills the record with a pattern, so that a field the reader leaves out shows. This
        // includes the extra radial terms, which must come out as 0.
        std::memset(&record, 0x11, sizeof record);
        uint64_t valid = 0;
        EXPECT_EQ(read(block, &record, &valid), 0u);
        EXPECT_EQ(valid, 1u);
        EXPECT_EQ(values(record), expectedRecord());
    }
    // The plain decoder takes two more sizes than caliReadBlob is given above, 200 and 388 bytes.
    for (const Block& block :
         {little, big, floatLayout(200), floatLayout(388), floatLayout(512), floatLayout(4112, 4)}) {
        SCOPED_TRACE(block.size());
        CaliRecordShort record;
        EXPECT_EQ(caliDecodeToFloatsPlain(block.data(), int32_t(block.size()), &record), 0u);
        EXPECT_EQ(values(record), expectedShort());
    }
    double doubles[24];
    EXPECT_EQ(caliDecodeToDoublesPlain(big.data(), 2048, doubles), 0u);
    EXPECT_EQ(std::vector<float>(doubles, doubles + 24), expectedShort());
    EXPECT_EQ(caliReadBlobDoubles(big.data(), 2048, doubles, 24), 0u);
    EXPECT_EQ(doubles[8], 400000);
}

TEST(CalibrationData, FindsExtraRadialTermsByTheNumberOfParameters) {
    for (size_t count : {32, 37, 38, 39, 64}) {
        SCOPED_TRACE(count);
        const std::vector<double> P = parameters(count);
        std::vector<float> extra(6, 0.0f);
        // With 38 parameters the six terms are P[32] to P[37]; from 39 on they start one later, at
        // P[33] = 24.125. With 32 or 37 there are none, and zeros are expected.
        if (count >= 38) std::copy_n(P.begin() + (count == 38 ? 32 : 33), 6, extra.begin());
        CaliRecord record = {};
        caliDecodeToRecord(container(P).data(), &record);
        EXPECT_EQ(values(record), expectedRecord(extra));
    }
    CaliRecord record = {};
    caliDecodeToRecord(container(parameters(65)).data(), &record);
    EXPECT_EQ(record.fxMain, 0) << "more parameters than any module has";
}

// The order of the calls is the test. An unusable size gives 2 while the record is empty and 3
// once a good read has filled it. A null input leaves valid alone, while a refused block sets it
// to 0.
TEST(CalibrationData, AnswersDependOnWhatWasThereBefore) {
    CaliRecord record = {};
    uint64_t valid = 7;
    const Block good = container(parameters()), odd(1000);
    EXPECT_EQ(caliReadBlob(nullptr, &record, 0, nullptr, &valid), 2u);
    EXPECT_EQ(valid, 7u);
    EXPECT_EQ(read(odd, &record, &valid), 2u);
    EXPECT_EQ(read(good, &record, &valid), 0u);
    EXPECT_EQ(read(odd, &record, &valid), 3u);
    EXPECT_EQ(valid, 0u);
    // A block of the right size but without a container gives 2 even though the record is filled.
    EXPECT_EQ(read(Block(2048), &record, &valid), 2u);

    // 999.9 stands for a width just under ten pixels. NaN makes ordered comparisons false, so a
    // check that only asks whether the width is too small would let it through.
    for (double width : {999.9, std::nan("")}) {
        std::vector<double> P = parameters();
        P[8] = width;
        EXPECT_EQ(read(container(P), &record, &valid), 2u);
    }
}

TEST(CalibrationData, DecodersRefuseWhatTheyCannotUse) {
    CaliRecordShort record;
    // Each size is one byte less than an accepted one: 200, 512 and 2048. The buffer is larger
    // than any of them, so only the stated size can cause the refusal.
    for (int32_t size : {199, 511, 2047})
        EXPECT_EQ(caliDecodeToFloatsPlain(floatLayout(4112).data(), size, &record), 2u);

    std::vector<double> P = parameters();
    // Tag 0xFFC3 leaves the order to these two parameters. The same tag with 0 and 1 is accepted
    // below, while 0xFFE1 is refused even with good parameters.
    P[30] = P[31] = 0;
    EXPECT_EQ(caliDecodeToFloatsPlain(container(P, 0xFFC3).data(), 2048, &record), 2u) << "cameras in unknown order";
    EXPECT_EQ(caliDecodeToFloatsPlain(container(parameters(), 0xFFC3).data(), 2048, &record), 0u);
    EXPECT_EQ(caliDecodeToFloatsPlain(container(parameters(), 0xFFE1).data(), 2048, &record), 2u);

    P = parameters();
    // P[0] is the main camera's fx. The 20 it has elsewhere is accepted, 10 is not.
    P[0] = 10;
    double out[32];
    EXPECT_EQ(caliReadBlobDoubles(container(P).data(), 2048, out, 32), 2u);
}

TEST(CalibrationData, SwapsTheCameras) {
    const std::vector<double> P = parameters();
    std::vector<double> twice = P;
    caliSwapCamerasD(twice.data());
    EXPECT_EQ(twice[0], P[10]);
    EXPECT_EQ(twice[8], P[18]);
    EXPECT_EQ(twice[23], -P[23]);
    EXPECT_EQ(twice[26], -P[26]);
    caliSwapCamerasD(twice.data());
    // Moving values and changing signs are exact, so two swaps restore the rest bit for bit. P[20]
    // to P[22] hold arbitrary numbers here that do not match the angles, so they are put back
    // before the comparison.
    std::copy_n(P.begin() + 20, 3, twice.begin() + 20);  // made anew from the angles
    EXPECT_EQ(twice, P);

    CaliRecordShort fromFloats, fromDoubles;
    EXPECT_EQ(caliDecodeToFloatsSwapped(floatLayout(512).data(), 512, &fromFloats), 0u);
    EXPECT_EQ(caliDecodeToFloatsSwapped(container(P).data(), 2048, &fromDoubles), 0u);
    EXPECT_EQ(values(fromFloats), values(fromDoubles));
    EXPECT_EQ(fromFloats.fxMain, float(P[10]));
}

// Angles are in degrees, the vector in radians. Each case turns about a single axis, where the
// vector is the angle with its sign reversed. A half turn is the same rotation with either sign,
// and +pi is the one expected.
TEST(CalibrationData, TurnsAnglesIntoARotationVector) {
    const struct {
        double angles[3], vector[3];
    } cases[] = {
        {{0, 0, 0}, {0, 0, 0}},          {{90, 0, 0}, {-M_PI / 2, 0, 0}}, {{0, 2, 0}, {0, -2 * M_PI / 180, 0}},
        {{0, 0, -30}, {0, 0, M_PI / 6}}, {{180, 0, 0}, {M_PI, 0, 0}},
    };
    for (const auto& c : cases) {
        double out[3];
        caliEulerToRotVec(c.angles, out);
        for (int i = 0; i < 3; ++i) EXPECT_NEAR(out[i], c.vector[i], 1e-6) << c.angles[0] << " " << c.angles[1];
    }
}

TEST(CalibrationData, ConvertsTheModuleLayout) {
    Block module(512);
    // Copies as many bytes as the argument's type has, so the type at each call matters: 2900.0f
    // fills four bytes and int16_t(2000) two.
    auto put = [&](int offset, auto value) { std::memcpy(&module[offset], &value, sizeof value); };
    put(12, 2900.0f), put(16, int16_t(2000)), put(18, int16_t(1500));
    put(40, 2400.0f), put(44, int16_t(1600)), put(46, int16_t(1200));
    // The angles are in radians. As the checks below show, the one at 160 turns about y, the one
    // at 164 about x and the one at 168 about z.
    put(160, 0.02f), put(164, 0.01f), put(168, 0.03f);
    put(172, -10.0f);
    // Height comes before width for each camera.
    put(184, int16_t(3000)), put(186, int16_t(4000)), put(188, int16_t(2400)), put(190, int16_t(3200));
    put(216, 0.1f), put(228, 0.2f);
    Block out(2048);
    for (int mainFirst : {1, 0}) {
        ASSERT_EQ(caliConvertLegacy512(module.data(), 512, mainFirst, out.data(), 2048), 0u);
        CaliRecord record = {};
        uint64_t valid;
        ASSERT_EQ(read(out, &record, &valid), 0u);
        // With mainFirst at 0 the cameras trade places, so the pose is inverted: the translation
        // changes sign, and so, nearly, do these small rotations.
        const float sign = mainFirst ? 1.0f : -1.0f;
        EXPECT_EQ(record.fxMain, mainFirst ? 2900.0f : 2400.0f);
        EXPECT_EQ(record.packedWidthAux, mainFirst ? 320000.0f : 400000.0f);
        EXPECT_EQ(record.k1Main, mainFirst ? 0.1f : 0.2f);
        EXPECT_EQ(record.translation[0], -10 * sign);
        // Turns about different axes mix. The largest extra term is about half the product of two
        // angles, 0.02 * 0.03 / 2 = 3e-4, which the tolerance has to cover.
        EXPECT_NEAR(record.rotation[0], -0.01f * sign, 4e-4);
        EXPECT_NEAR(record.rotation[1], -0.02f * sign, 4e-4);
        EXPECT_NEAR(record.rotation[2], -0.03f * sign, 4e-4);
    }
    EXPECT_EQ(caliConvertLegacy512(module.data(), 511, 1, out.data(), 2048), 2u);
}
