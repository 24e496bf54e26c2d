/*
 * Builds a network's two blobs while a caller lists its layers. A layer's method appends its code
 * and settings, the ids of the maps it reads and a declaration of the map it makes, which it
 * returns as a NetMap for later layers to read. Weights are taken from the given column in the
 * same order, with taken_ at the next one, so the order of the calls decides which weights a layer
 * gets. finish() has to come last: it appends the tables of names and moves the blobs out.
 */
#include "nets/net_writer.h"

#include <cstring>
#include <stdexcept>

namespace {

// Roles in the ids of tensors.
constexpr int kWritten = 0x77000, kRead = 0x88000, kNetInput = 0x800000, kNetOutput = 0x700000;

// Words of the header: whose conventions the layers follow, what runs them, and where their number stands.
constexpr float kCaffe = 1, kProcessor = 3;
// An index into the description: the constructor must put exactly six words before the zero that
// layer() counts up in place.
constexpr size_t kLayerCount = 6;
constexpr float kEndMarker = 0xAAAA;
constexpr float kChannelAxis = 0x300;

}  // namespace

NetWriter::NetWriter(NetForm form, const cv::Mat& weights, const std::array<float, 4>& unread)
    : form_(form), given_(weights) {
    const float platform = form == NetForm::Cpu ? kProcessor : 0;
    blobs_.description = {kCaffe, unread[0], unread[1], unread[2], unread[3], platform, 0};  // no layers yet
    blobs_.weights.reserve(given_.total() + given_.total() / 8);  // what isn't used of it costs nothing
}

void NetWriter::layer(McnnLayerCode code, std::initializer_list<float> words) {
    ++blobs_.description[kLayerCount];
    blobs_.description.push_back(float(code));
    blobs_.description.insert(blobs_.description.end(), words);
}

void NetWriter::read(const NetMap& map) {
    const float words[] = {float(kRead + map.number), 3, float(map.channels), float(map.height), float(map.width)};
    blobs_.description.insert(blobs_.description.end(), std::begin(words), std::end(words));
}

NetMap NetWriter::write(int channels, int height, int width, int number) {
    // idWord is the length before the five words go in, and so the index of the id. An index stays
    // right while the vector grows, where a pointer into it would not.
    const NetMap map = {number, channels, height, width, blobs_.description.size()};
    const float words[] = {float(kWritten + number), 3, float(channels), float(height), float(width)};
    blobs_.description.insert(blobs_.description.end(), std::begin(words), std::end(words));
    return map;
}

void NetWriter::count(int32_t n) {
    float word;
    // The count goes in as the bits of the integer. Pushing float(n) instead would store other
    // bits for any n but 0.
    std::memcpy(&word, &n, sizeof word);
    blobs_.weights.push_back(word);
}

void NetWriter::weightsAndBias(int weights, int biases) {
    // Both lengths are checked first, so a column that is too short throws before the weight blob
    // gets a part of them.
    if (given_.rows - taken_ < weights + biases) throw std::logic_error("a network's weights end early");
    count(0);  // plain floats follow
    for (const int n : {weights, biases}) {
        count(n);
        const size_t at = blobs_.weights.size();
        blobs_.weights.resize(at + size_t(n));
        // A Mat laid over the blob's new floats. It already has the size and type that convertTo
        // needs, so the values land in the blob itself, 16-bit ones widened. With another size or
        // type OpenCV would allocate an array of its own and the blob would keep its zeros.
        cv::Mat to(n, 1, CV_32F, &blobs_.weights[at]);
        given_.rowRange(taken_, taken_ + n).convertTo(to, CV_32F);
        taken_ += n;
    }
}

NetMap NetWriter::input(const char* name, int channels, int side) {
    layer(LAYER_INPUT_IMAGE, {});
    const NetMap map = write(channels, side, side);
    float& id = blobs_.description[map.idWord];
    // For map number 12 this gives 0x77000 + 12 + 0x800000 = 0x87700C. That is below 2^24, so a
    // float still holds it exactly.
    id += kNetInput;
    inputs_.push_back({name, id});
    return map;
}

NetMap NetWriter::convolve(const NetMap& in, int kernel, int channels, int stride, int groups) {
    const float k = float(kernel), s = float(stride), pad = float(kernel / 2);
    layer(LAYER_CONVOLUTION, {k, k, s, s, 1, 1, 1, float(groups), pad, pad, pad, pad, 0, pad > 0 ? 1.f : 0.f, 0, 0});
    read(in);
    // A depthwise 3 x 3 kernel over 32 channels has 3 * 3 * 32 / 32 * 32 = 288 weights and 32
    // biases. The division is exact as long as groups divides in.channels.
    weightsAndBias(kernel * kernel * in.channels / groups * channels, channels);
    // Rounds up: a side of 5 with stride 2 gives (5 - 1) / 2 + 1 = 3, and with stride 1 it stays
    // 5.
    return write(channels, (in.height - 1) / stride + 1, (in.width - 1) / stride + 1);
}

NetMap NetWriter::deconvolve(const NetMap& in, int channels) {
    layer(LAYER_DECONVOLUTION, {2, 2, 2, 2, 1, 1, 1, 1, 0, 0, 0, 0, 0});
    read(in);
    weightsAndBias(4 * in.channels * channels, channels);
    return write(channels, 2 * in.height, 2 * in.width);
}

NetMap NetWriter::activate(const NetMap& in, int kind, const std::vector<float>& slopes) {
    layer(LAYER_RELU, {float(kind), float(slopes.size())});
    read(in);
    // No count goes in front of the slopes, unlike the weights of a convolution; their number
    // already stands in the description.
    blobs_.weights.insert(blobs_.weights.end(), slopes.begin(), slopes.end());
    // In the Cpu form input and output share a number, so a layer that reads `in` after this names
    // the same map as one that reads the result.
    return write(in.channels, in.height, in.width, form_ == NetForm::Cpu ? in.number : nextNumber_++);
}

NetMap NetWriter::relu(const NetMap& in) { return activate(in, 0, {0.f}); }
NetMap NetWriter::relu6(const NetMap& in) { return activate(in, 3, {0.f}); }
NetMap NetWriter::leakyRelu(const NetMap& in, float slope) {
    return activate(in, 2, std::vector<float>(size_t(in.channels), slope));
}

NetMap NetWriter::concat(const std::vector<NetMap>& in) {
    layer(LAYER_CONCAT, {float(in.size())});
    int channels = 0;
    for (const NetMap& map : in) {
        read(map);
        channels += map.channels;
    }
    // The size comes from the first map alone, so `in` must not be empty and its maps must agree
    // in height and width.
    const NetMap out = write(channels, in[0].height, in[0].width);
    blobs_.description.push_back(kChannelAxis);
    return out;
}

NetMap NetWriter::sum(const NetMap& a, const NetMap& b) {
    layer(LAYER_ELTWISE, {form_ == NetForm::Cpu ? 1.f : 0.f, 2});
    read(a);
    read(b);
    count(0);  // no factors
    return write(a.channels, a.height, a.width);
}

NetMap NetWriter::maxPool(const NetMap& in, int kernel, int stride) {
    // Pads that repeat the border never hold a new maximum.
    const float k = float(kernel), s = float(stride), pad = stride == 1 ? float(kernel / 2) : 0.f;
    layer(LAYER_POOLING, {s, s, k, k, 0, pad, pad, pad, pad, 1, pad > 0 ? 1.f : 0.f, 0});
    read(in);
    // Rounds down, unlike convolve: a side of 13 with stride 2 gives 6.
    return write(in.channels, in.height / stride, in.width / stride);
}

NetMap NetWriter::upsample(const NetMap& in) {
    layer(LAYER_UPSAMPLE, {2, 1});
    read(in);
    count(1);
    blobs_.weights.push_back(1.f);
    return write(in.channels, 2 * in.height, 2 * in.width);
}

NetMap NetWriter::resize(const NetMap& in, int side) {
    layer(LAYER_RESIZE_BILINEAR, {1});  // the corners of both maps lie on each other
    read(in);
    return write(in.channels, side, side);
}

void NetWriter::output(const char* name, const NetMap& map) {
    float& id = blobs_.description[map.idWord];
    // The id changes where the map was declared, while read() makes its word from the number, so
    // layers may still read the map afterwards. A second call for the same map would add the role
    // twice.
    id += kNetOutput;
    outputs_.push_back({name, id});
}

void NetWriter::names(const std::vector<Name>& table) {
    blobs_.description.push_back(float(table.size()));
    for (const Name& name : table) {
        blobs_.description.push_back(name.id);
        // Two characters share a word, the first in the low byte: "da" gives 100 + 256 * 97 =
        // 24932. Zeros fill up short text, and long text is cut at 20 characters in the Cpu form
        // or 32 in the Gpu form.
        const auto at = [&](size_t i) { return i < name.text.size() ? uint8_t(name.text[i]) : 0; };
        for (size_t i = 0; i < (form_ == NetForm::Cpu ? 20 : 32); i += 2)
            blobs_.description.push_back(float(at(i) + 256 * at(i + 1)));
    }
}

NetBlobs NetWriter::finish() {
    // Weights left over mean that the column belongs to other layers than the ones listed.
    if (taken_ != given_.rows) throw std::logic_error("a network's weights don't fit its layers");
    blobs_.description.push_back(kEndMarker);
    names(inputs_);
    names(outputs_);
    return std::move(blobs_);
}
