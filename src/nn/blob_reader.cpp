// Reads a network's two blobs without ever leaving them.
#include "nn/blob_reader.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "platform/log.h"
#include "platform/numeric.h"

// Walks through the description and the weights with one cursor each, checking what is left before
// every read. Bad data throws BadBlob, which ends the build, so callers need no status checks
// between reads. Floats are copied out of the weight blob into buffers that the store owns.
static void writeLine(const char* format, va_list args) {
    char line[1024];
    std::vsnprintf(line, sizeof line, format, args);
    // Messages carry line ends of their own; the platform adds its own.
    for (size_t end = std::strlen(line); end > 0 && line[end - 1] == '\n';) line[--end] = 0;
    // Passed as an argument, so a percent sign in the finished text isn't taken for a format.
    platformLog(LOG_PRIORITY_INFO, "MCNN:", "%s", line);
}

void mcnnLog(const char* format, ...) {
    va_list args;
    va_start(args, format);
    writeLine(format, args);
    va_end(args);
}

void refuse(uint32_t status, const char* format, ...) {
    va_list args;
    va_start(args, format);
    writeLine(format, args);
    va_end(args);
    throw BadBlob{status};
}

float DescriptionReader::real() {
    if (at_ < 0 || at_ >= count_) throw BadBlob{MCNN_BAD_DESCRIPTION};
    return words_[at_++];
}

// A float32 holds every whole number exactly only up to 16777216.
int32_t DescriptionReader::integer() { return saturateToInt<int32_t>(real()); }

uint32_t DescriptionReader::code() { return saturateToInt<uint32_t>(real()); }

McnnTensorSlot DescriptionReader::tensor() {
    McnnTensorSlot slot;
    slot.iImgId = code();
    slot.iImgDims = code();
    slot.iImgChnl = integer();
    slot.iImgHgt = integer();
    slot.iImgWth = integer();
    if (slot.iImgChnl < 1 || slot.iImgHgt < 1 || slot.iImgWth < 1) throw BadBlob{MCNN_BAD_DESCRIPTION};
    const int64_t most = INT32_MAX / int64_t(sizeof(float));
    // Rows are counted with their width rounded up to a multiple of 4, 5 as 8. The plane is
    // checked before it is multiplied by the channels, so the 64-bit product can't overflow.
    const int64_t plane = slot.iImgHgt * ((int64_t(slot.iImgWth) + 3) & ~int64_t(3));
    if (plane > most || plane * slot.iImgChnl > most) throw BadBlob{MCNN_BAD_DESCRIPTION};
    slot.iImgPitch = (slot.planeSize() + 3) & ~3;
    return slot;
}

std::vector<McnnTensorSlot> DescriptionReader::tensors(int32_t least) {
    const int32_t count = integer();
    // Checked before the loop: with 23 words left, a count above 4 is refused.
    if (count < least || count > (count_ - at_) / 5) throw BadBlob{MCNN_BAD_DESCRIPTION};
    std::vector<McnnTensorSlot> slots;
    for (int32_t i = 0; i < count; ++i) slots.push_back(tensor());
    return slots;
}

uint32_t WeightReader::word() {
    uint32_t value;
    if (left_ < sizeof value) throw BadBlob{MCNN_BAD_WEIGHTS};
    std::memcpy(&value, at_, sizeof value);
    at_ += sizeof value;
    left_ -= sizeof value;
    return value;
}

const float* WeightReader::floats(int64_t count) {
    // Dividing what is left, not multiplying count, rules out overflow: 10 bytes left allow 2
    // floats.
    if (count < 0 || uint64_t(count) > left_ / sizeof(float)) throw BadBlob{MCNN_BAD_WEIGHTS};
    Buffer<float> values(static_cast<size_t>(count));
    const size_t bytes = values.size() * sizeof(float);
    if (bytes) std::memcpy(values.data(), at_, bytes);
    at_ += bytes;
    left_ -= bytes;
    store_.push_back(std::move(values));
    // Taken after the move, so it points into the store's buffer and is valid no longer than that.
    return store_.back().data();
}

McnnVector WeightReader::vector() {
    const int32_t length = count();
    return {length, floats(length)};
}

// When this returns false only the flag has been consumed; the data behind it isn't skipped.
bool WeightReader::matrixFollows() {
    const uint32_t flag = word();
    if (flag == 0) return true;
    mcnnLog(flag == 0x01306B47 ? "half-precision weight data \n" : "quantized weight data \n");
    return false;
}
