// Neural networks on the CPU: build one from its two blobs, run it on images, destroy it.
//
//     McnnNet* net = nullptr;
//     mcCreateNet(...);
//     McnnRunRecord run = {};  // name the images to read and to fill
//     uint32_t status = mcForwardNets(&net, 1, &run);
//     mcDestroyNet(&net);
//
// A network is built once and run any number of times, by one thread at a time; different networks are
// independent. A run that fails leaves the network usable.
//
// nn_cl.h is the same for the GPU. layer_table.cpp lists the layers, and says where a new one goes.
#pragma once

#include <cstdint>

// ---- Images of a run ---------------------------------------------------------

enum McnnDataType : uint32_t { MCNN_UINT8 = 1, MCNN_FLOAT = 116 };

// What an input image holds and, in the high half, the planes that the network gets.
enum McnnPixelFormat : uint32_t {
    PIXEL_RGB = 1,  // packed bytes; the planes keep the order of the bytes
    PIXEL_BGR = 2,
    PIXEL_GRAY = 4,
    PIXEL_RGBA = 8,
    PIXEL_R_G_B = 16,  // plane after plane, bytes or floats
    PIXEL_TO_RGB = 0x10000,
    PIXEL_TO_BGR = 0x20000,
    PIXEL_TO_GRAY = 0x40000
};

constexpr int kNetImages = 6;  // inputs, or outputs, that a record has room for

struct McnnNetImage {
    uint32_t reserved;
    uint32_t enDataType;
    char szImgName[32];  // as the network's description names it
    int32_t iImgChnl;
    int32_t iImgHgt;
    int32_t iImgWth;
    int32_t iImgPitch;  // of an output: floats from row to row
    int32_t iImgSize;   // of an output: floats from plane to plane
    void* pvImgData;    // inputs lie without gaps between rows or planes, whatever the two fields say
};

struct McnnRunRecord {
    uint32_t reserved;
    int32_t iInpImgNum;
    int32_t iOutImgNum;
    uint32_t reserved2;
    McnnNetImage inputs[kNetImages];
    McnnNetImage outputs[kNetImages];
    int32_t iThreadNum;  // of the CPU; 0 means 4, and at most 16 run
};

// ---- Networks ------------------------------------------------------------------

// What an input's images hold.
struct SuperNetInpImgInf {
    uint32_t reserved;
    char szImgName[32];
    uint32_t iIsSubMean;  // 1: subtract pfMean
    uint32_t iIsNorm;     // 1: then multiply by pfNorm
    uint32_t reserved2;
    uint32_t enMeanNormShape;  // 0: one value a channel, the only form that runs
    uint32_t enPixelFormat;
    const float* pfMean;
    const float* pfNorm;
};

struct McnnNet;

// Statuses of building and running. Layers add their own, all non-zero.
enum McnnStatus : uint32_t {
    MCNN_OK = 0,
    MCNN_NO_MEMORY = 0x1002,
    MCNN_BAD_DESCRIPTION = 0x1004,
    MCNN_NO_INPUT_LAYER = 0x1005,
    MCNN_NO_INPUT_IMAGE = 0x1007,
    MCNN_BAD_OUTPUT = 0x1009,
    MCNN_BAD_WEIGHTS = 0x100A,
    MCNN_BAD_ARGUMENT = 0xFFFFFFFF
};

// Builds a network from the words of its description and the bytes of its weights. The blobs and everything that the
// inputs point to may go afterwards. *out is null after a failure.
uint32_t mcCreateNet(const float* proto, const float* weights, int32_t protoWords, int32_t inputCount,
                     const SuperNetInpImgInf* inputs, McnnNet** out, uint32_t weightBytes);
void mcDestroyNet(McnnNet** net);

// Runs network i with record i, and returns the statuses or-ed together: 0 when every run succeeded.
uint32_t mcForwardNets(McnnNet** nets, int32_t n, McnnRunRecord* records);
