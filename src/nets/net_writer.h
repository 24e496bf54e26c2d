// Writes the two blobs that a network is built from, out of a list of its layers: the description that both back
// ends read, and the weight blob.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <opencv2/core.hpp>
#include <string>
#include <vector>

#include "nn/layer_codes.h"

struct NetBlobs {
    std::vector<float> description;
    std::vector<float> weights;
};

// The GPU's form has longer names, a number of its own for the output of a ReLU, and other codes for Eltwise.
enum class NetForm { Cpu, Gpu };

struct NetMap {
    int number, channels, height, width;
    size_t idWord;  // where the description declares it
};

class NetWriter {
public:
    // The weights and biases are taken from `weights`, a column of floats of 16 or 32 bits, in the order of the layers
    // that have any. unread: words of the header that say nothing to either back end.
    NetWriter(NetForm form, const cv::Mat& weights, const std::array<float, 4>& unread = {1, 1, 1, 0});
    NetWriter(NetForm form, const std::vector<float>& weights) : NetWriter(form, cv::Mat(weights, true)) {}

    NetMap input(const char* name, int channels, int side);
    // Square kernels, padded so that only a stride makes the map smaller.
    NetMap convolve(const NetMap& in, int kernel, int channels, int stride = 1, int groups = 1);
    NetMap depthwise(const NetMap& in, int kernel, int stride = 1) {
        return convolve(in, kernel, in.channels, stride, in.channels);
    }
    // Twice as large, every value spread over a square of its own.
    NetMap deconvolve(const NetMap& in, int channels);
    NetMap relu(const NetMap& in);
    NetMap relu6(const NetMap& in);
    NetMap leakyRelu(const NetMap& in, float slope);
    NetMap concat(const std::vector<NetMap>& in);
    NetMap sum(const NetMap& a, const NetMap& b);
    // Largest values. With stride 1 the map keeps its size.
    NetMap maxPool(const NetMap& in, int kernel, int stride);
    NetMap upsample(const NetMap& in);
    NetMap resize(const NetMap& in, int side);
    void output(const char* name, const NetMap& map);

    // Ends the description. Throws std::logic_error when weights are missing or left.
    NetBlobs finish();

private:
    struct Name {
        std::string text;
        float id;
    };

    void layer(McnnLayerCode code, std::initializer_list<float> words);
    void read(const NetMap& map);
    NetMap write(int channels, int height, int width, int number);
    NetMap write(int channels, int height, int width) { return write(channels, height, width, nextNumber_++); }
    NetMap activate(const NetMap& in, int kind, const std::vector<float>& slopes);
    void weightsAndBias(int weights, int biases);
    void count(int32_t n);
    void names(const std::vector<Name>& table);

    NetForm form_;
    NetBlobs blobs_;
    cv::Mat given_;
    int taken_ = 0;
    int nextNumber_ = 12;
    std::vector<Name> inputs_, outputs_;
};
