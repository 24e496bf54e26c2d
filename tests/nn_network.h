// Writes the two blobs of a small network, layer by layer, and runs it.
#pragma once

#include <cstring>
#include <functional>
#include <initializer_list>
#include <random>
#include <string>
#include <vector>

#include "nn/layer_codes.h"
#include "nn/optional/net_lists.h"

using Floats = std::vector<float>;

// Axes that a vector or matrix lacks have size 1, which `size` depends on. The number is the
// tensor's identity: layers are connected by using the same one, and a layer works in place when
// its input and output share it.
struct Tensor {
    int number;
    int dims, channels, height, width;
    bool isOutput = false;
    int size() const { return channels * height * width; }
};

inline Tensor map(int number, int channels, int height, int width) { return {number, 3, channels, height, width}; }
inline Tensor vec(int number, int length) { return {number, 1, 1, 1, length}; }
inline Tensor matrix(int number, int height, int width) { return {number, 2, 1, height, width}; }
// Marks a copy, so the original can still be passed to `in` or `out` as an inner tensor with the
// same number.
inline Tensor result(Tensor tensor) {
    tensor.isOutput = true;
    return tensor;
}

// Whole numbers from -3 to 3: their sums are exact in any order.
inline Floats wholeNumbers(int count, unsigned seed) {
    // This generator treats seed 0 like seed 1, so adding one keeps those two seeds apart.
    std::minstd_rand random(seed + 1);
    Floats values(count);
    // One draw gives 0 to 3 and another the sign. The product is formed in whole numbers, so no
    // negative zero arises.
    for (float& value : values) value = float(int(random() >> 8) % 4 * (random() & 256 ? 1 : -1));
    return values;
}

inline Floats realNumbers(int count, unsigned seed, float low = -1.f, float high = 1.f) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<float> draw(low, high);
    Floats values(count);
    for (float& value : values) value = draw(random);
    return values;
}

// Each call appends to `words`, and weights also to `blob`, so calls must come in the order the
// library reads them, layer by layer. `run` closes the description, builds the network once and
// then reuses it; layers or weights added after that don't reach it.
class Network {
public:
    // The GPU's form of a description has longer names and other codes for eltwise.
    explicit Network(int framework = 170, bool forGpu = false) : forGpu(forGpu) {
        // Word 6 counts the layers and is raised by each call of `code`, so the header must stay
        // seven words long and come first.
        words = {float(framework), 1, 1, 1, 0, forGpu ? 0.f : 3.f, 0};
    }
    ~Network() { destroy(); }

    // Adds an input that takes planes of floats as they are.
    Tensor input(const char* name, Tensor tensor) {
        // The order of these calls is the order in which `run` expects its images. The input also
        // counts as a layer of its own.
        inputs.push_back({name, tensor});
        code(LAYER_INPUT_IMAGE);
        descriptor(tensor, 0x877000);
        return tensor;
    }

    Network& code(int layerCode) {
        words.push_back(float(layerCode));
        ++words[6];
        return *this;
    }
    Network& add(std::initializer_list<float> values) {
        words.insert(words.end(), values);
        return *this;
    }
    Network& in(const Tensor& tensor) { return descriptor(tensor, 0x88000); }
    Network& out(const Tensor& tensor) {
        // Outputs are named out0, out1 and so on as they are written, and `results` follows the
        // same order.
        if (tensor.isOutput) outputs.push_back({"out" + std::to_string(outputs.size()), tensor});
        return descriptor(tensor, tensor.isOutput ? 0x777000 : 0x77000);
    }
    Network& weights(const Floats& values) {
        blob.insert(blob.end(), values.begin(), values.end());
        return *this;
    }
    // The count is stored as the bits of a 32-bit integer, not as a float: three values are
    // preceded by the bit pattern 3, not by 3.0. An empty list still writes its count of 0. Counts
    // in `words`, by contrast, are ordinary floats.
    Network& counted(const Floats& values) {
        const int32_t count = int32_t(values.size());
        float word;
        std::memcpy(&word, &count, sizeof word);
        blob.push_back(word);
        return weights(values);
    }
    // A weight matrix without compression.
    Network& weightMatrix(const Floats& values) {
        // The leading zero comes before the count, so a matrix of 1 and 2 is stored as 0, count 2,
        // 1, 2.
        blob.push_back(0.f);
        return counted(values);
    }

    // Combines tensors: product, sum or maximum, as the CPU counts them.
    Network& eltwise(int operation, const std::vector<Tensor>& from, const Tensor& to, const Floats& factors = {}) {
        // Product, sum and maximum are 0, 1 and 2 for the CPU but 2, 0 and 4 for the GPU. The GPU
        // form has a factor list for every operation, the CPU form only for the sum, so writing it
        // elsewhere would shift all later weights.
        const int onGpu = operation == 0 ? 2 : operation == 1 ? 0 : 4;
        code(LAYER_ELTWISE).add({float(forGpu ? onGpu : operation), float(from.size())});
        for (const Tensor& tensor : from) in(tensor);
        out(to);
        return forGpu || operation == 1 ? counted(factors) : *this;
    }

    void finish() {
        // Building again must not append a second end mark and second name tables. Layers have to
        // be added before this point, since anything later would land behind the tables.
        if (finished) return;
        words.push_back(float(0xAAAA));
        names(inputs, 0x877000);
        names(outputs, 0x777000);
        finished = true;
    }

    uint32_t build() {
        finish();
        SuperNetInpImgInf entries[kNetImages] = {};
        for (size_t i = 0; i < inputs.size(); ++i) {
            // `copy` writes no closing zero, so the zeroed entries supply it for names shorter
            // than the field. The caller may have at most kNetImages inputs.
            inputs[i].name.copy(entries[i].szImgName, sizeof entries[i].szImgName);
            entries[i].enPixelFormat = PIXEL_R_G_B;
            // Runs after the defaults are set, so it can replace them.
            if (describe) describe(entries[i]);
        }
        // Releases the network of an earlier build before `net` is filled again.
        destroy();
        // The description's length is given in words, but the size of the weights in bytes.
        return mcCreateNet(words.data(), blob.data(), int32_t(words.size()), int32_t(inputs.size()), entries, &net,
                           uint32_t(blob.size() * sizeof(float)));
    }

    // Builds the network on the first run. The results stand in `results`, one for each output.
    uint32_t run(std::vector<Floats> images, int threads = 1) {
        // A failed build returns its status before `results` is touched.
        if (!net) {
            const uint32_t status = build();
            if (status) return status;
        }
        McnnRunRecord record = {};
        record.iInpImgNum = int32_t(inputs.size());
        record.iOutImgNum = int32_t(outputs.size());
        record.iThreadNum = threads;
        // There must be at least one image for each input, as the lists are read by the same
        // index. They are taken by value because the record needs pointers to data that isn't
        // const.
        for (size_t i = 0; i < inputs.size(); ++i) record.inputs[i] = image(inputs[i], images[i]);
        results.clear();
        // All buffers exist before the next loop takes pointers into them. The -99 makes values
        // that the network didn't write stand out.
        for (const Named& output : outputs) results.emplace_back(output.tensor.size(), -99.f);
        for (size_t i = 0; i < outputs.size(); ++i) record.outputs[i] = image(outputs[i], results[i]);
        return mcForwardNets(&net, 1, &record);
    }

    struct Named {
        std::string name;
        Tensor tensor;
    };

    template <class Image = McnnNetImage>
    static Image image(const Named& named, Floats& data) {
        // The image only points into `data`, which must outlive its use. The pitch equals the
        // width, so rows follow without gaps, and iImgSize is one plane, not all channels. Being a
        // template, this also fills other image types with the same fields.
        const Tensor& t = named.tensor;
        Image image = {};
        image.enDataType = MCNN_FLOAT;
        named.name.copy(image.szImgName, sizeof image.szImgName);
        image.iImgChnl = t.channels;
        image.iImgHgt = t.height;
        image.iImgWth = image.iImgPitch = t.width;
        image.iImgSize = t.height * t.width;
        image.pvImgData = data.data();
        return image;
    }

    void destroy() {
        if (net) mcDestroyNet(&net);
    }

    Floats words, blob;
    std::vector<Named> inputs, outputs;
    std::vector<Floats> results;
    PST_MCNNNET net = nullptr;
    const bool forGpu;
    std::function<void(SuperNetInpImgInf&)> describe;  // says more about the inputs

private:
    Network& descriptor(const Tensor& t, int role) {
        // The role and the number share one word, so numbers must stay below 0x1000 to keep out of
        // the role's digits. Sums of this size are still exact in a float.
        return add({float(role + t.number), float(t.dims), float(t.channels), float(t.height), float(t.width)});
    }
    void names(const std::vector<Named>& table, int role) {
        words.push_back(float(table.size()));
        for (const Named& entry : table) {
            words.push_back(float(role + entry.tensor.number));
            // Two characters go into each word, the first in the low byte: "out0" begins with 111
            // + 256 * 117 = 30063. Shorter names are filled up with zeros to 20 characters, or 32
            // for the GPU, and longer ones are cut.
            for (size_t i = 0; i < (forGpu ? 32 : 20); i += 2) {
                const auto at = [&](size_t k) { return k < entry.name.size() ? int(entry.name[k]) : 0; };
                words.push_back(float(at(i) + 256 * at(i + 1)));
            }
        }
    }

    bool finished = false;
};

// A 3 x 3 convolution that copies channel c to channel c.
inline void addCopy(Network& net, const Tensor& in, const Tensor& out) {
    Floats kernel(in.channels * in.channels * 9, 0.f);
    // The kernels are ordered by output channel, then input channel, and index 4 is the centre of
    // nine. With four channels, c = 1 sets (4 + 1) * 9 + 4 = 49.
    for (int c = 0; c < in.channels; ++c) kernel[(c * in.channels + c) * 9 + 4] = 1.f;
    net.code(LAYER_CONVOLUTION).add({3, 3, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 0, 1, 0, 0}).in(in).out(out);
    net.weightMatrix(kernel).counted(Floats(in.channels, 0.f));
}

// A network with a layer of every kind. Its first output holds 5 * x: the largest value of each 3 x 3
// neighbourhood, in 2 x 2 pixels.
inline void addEveryLayer(Network& net) {
    const Tensor x = net.input("x", map(12, 4, 8, 8));
    int number = 13;
    // Each call uses up a number, so adding or moving one renumbers the tensors after it.
    const auto next = [&](int c, int h, int w) { return map(number++, c, h, w); };

    const Tensor a = next(4, 8, 8), b = next(4, 8, 8), sum = next(4, 8, 8), pooled = next(4, 8, 8);
    addCopy(net, x, a);
    net.code(LAYER_RELU).add({0, 1}).in(a).out(a).weights({0});
    addCopy(net, a, b);
    // Gives 3 * b + 2 * x. As b is x after the relu, this is 5 * x only for values that aren't
    // negative: 2 gives 10, but -1 gives -2.
    net.code(LAYER_ELTWISE).add({1, 2}).in(b).in(x).out(sum).counted({3, 2});
    net.code(LAYER_POOLING).add({1, 1, 3, 3, 0, 1, 1, 1, 1, 1, 1, 0}).in(sum).out(pooled);
    net.code(LAYER_DECONVOLUTION).add({2, 2, 2, 2, 1, 1, 0, 4, 0, 0, 0, 0, 0}).in(pooled).out(result(next(4, 16, 16)));
    // Sixteen ones are a 2 x 2 kernel for each of the four channels, which spreads every pooled
    // value over four pixels.
    net.weightMatrix(Floats(16, 1.f));

    // In place.
    net.code(LAYER_BATCH_NORM).in(b).out(b).counted(Floats(4, 1.f)).counted(Floats(4, 0.f));
    net.code(LAYER_DROPOUT).add({0.5f}).in(b).out(b);
    net.code(LAYER_LRN).add({3, 1, 0.75f, 0}).in(b).out(b);
    net.code(LAYER_LRN).add({3, 1, 0.75f, 1}).in(b).out(b);
    net.code(LAYER_SCALE).add({1}).in(b).out(b).counted(Floats(4, 2.f)).counted(Floats(4, 1.f));
    net.code(LAYER_SIGMOID).in(b).out(b);
    net.code(LAYER_SOFTMAX).in(b).out(b).add({768});

    // Movers.
    const Tensor left = next(4, 8, 3), right = next(4, 8, 5), joined = next(4, 8, 8), turned = next(8, 8, 4);
    const Tensor dealt = next(4, 8, 8), large = next(4, 16, 16), resized = next(4, 5, 6), shaped = next(8, 8, 4);
    net.code(LAYER_SLICE).in(b).add({2}).out(left).out(right).add({770});
    net.code(LAYER_CONCAT).add({2}).in(left).in(right).out(joined).add({770});
    net.code(LAYER_PERMUTE).add({3}).in(joined).out(turned);
    net.code(LAYER_SHUFFLE_CHANNEL).add({2}).in(joined).out(dealt);
    net.code(LAYER_UPSAMPLE).add({2, 1}).in(dealt).out(large).counted({0.5f});
    net.code(LAYER_RESIZE_BILINEAR).add({1}).in(large).out(resized);
    net.code(LAYER_RESHAPE).in(turned).out(shaped);
    const Tensor flat = vec(number++, 256), dense = vec(number++, 6);
    net.code(LAYER_FLATTEN).add({0, 2}).in(shaped).out(flat);
    net.code(LAYER_FULLY_CONNECTED)
        .add({1})
        .in(flat)
        .out(result(dense))
        .weightMatrix(Floats(6 * 256, 0.01f))
        .counted(Floats(6, 1.f));
    net.code(LAYER_NORMALIZE).add({0, 1, 1, 0.1f}).in(resized).out(result(next(4, 5, 6))).counted({1});

    // Boxes.
    const Tensor priors = map(number++, 1, 2, 1024), found = matrix(number++, 2, 6), regions = matrix(number++, 2, 4);
    net.code(LAYER_PRIOR_BOX).add({1, 1, 1, 1, 1, 0.1f, 0.1f, 0.2f, 0.2f, -123, -123, -123, -123, 0.5f, 2}).in(x).in(x);
    net.out(priors).counted({3}).counted({5}).counted({2});
    net.code(LAYER_DETECTION_OUTPUT)
        .add({1, 9, 0.5f, 5, 2, 0.1f, 3})
        .in(priors)
        .in(joined)
        .in(priors)
        .out(result(found));
    const Tensor scores = next(2, 8, 8);
    // The second half of the channels isn't read by a later layer, but the slice needs it to cover
    // its input.
    net.code(LAYER_SLICE).in(joined).add({2}).out(scores).out(next(2, 8, 8)).add({768});
    net.code(LAYER_PROPOSAL).add({1, 4, 0, 2, 0.5f, 1, 1, 1, 3}).in(scores).in(joined).in(flat).out(regions);
    net.counted({1}).counted({1});
    // The regions come from the proposal layer, so it must stand before this one. This is the
    // fifth output, after the enlarged map, the dense vector, the normalised map and the found
    // boxes.
    net.code(LAYER_ROI_POOL).add({1, 1, 2}).in(x).in(regions).out(result(next(4, 2, 2)));
}
