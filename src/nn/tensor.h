// Feature maps, weight vectors and the identities of tensors, as every layer sees them.
#pragma once

#include <cstddef>
#include <cstdint>

struct McnnClPondEntry;

// A tensor as one layer reads or writes it. In main memory: planes of floats, iImgPitch apart, rows without
// gaps; the few floats between two planes hold nothing, and no layer reads them. On the GPU: an image.
struct McnnTensorSlot {
    uint32_t iImgDims = 0;  // 1: a vector of iImgWth values, 2: a matrix, 3: planes
    uint32_t iImgId = 0;
    int32_t iImgChnl = 0;
    int32_t iImgHgt = 0;
    int32_t iImgWth = 0;
    int32_t iImgPitch = 0;
    float* pfImgData = nullptr;
    const McnnClPondEntry* pstPondEntry = nullptr;

    float* plane(int32_t c) const { return pfImgData + size_t(c) * size_t(iImgPitch); }
    size_t capacity() const { return size_t(iImgChnl) * size_t(iImgPitch); }
    int32_t planeSize() const { return iImgHgt * iImgWth; }
    bool sameSize(const McnnTensorSlot& other) const {
        return iImgChnl == other.iImgChnl && iImgHgt == other.iImgHgt && iImgWth == other.iImgWth;
    }
};

struct McnnVector {
    int32_t iVectLenth = 0;
    const float* pfVectData = nullptr;
};

struct McnnMatrix {
    int32_t iMatHgt = 0;
    int32_t iMatWth = 0;
    const float* pfMatData = nullptr;
};

// An image id: the tensor's number, the pond node that holds it (in a description: whether the layer
// reads or writes it), and whether it enters or leaves the network.
using McnnImageId = uint32_t;
enum McnnImageClass : uint32_t { MCNN_INNER = 0, MCNN_NET_OUTPUT = 7, MCNN_NET_INPUT = 8 };
inline uint32_t tensorNumber(McnnImageId id) { return id & 0xFFF; }
inline uint32_t nodeNumber(McnnImageId id) { return id >> 12 & 0xFF; }
inline uint32_t imageClass(McnnImageId id) { return id >> 20 & 0xF; }

// Training framework whose conventions a network's layers follow.
enum McnnFramework : int32_t { MCNN_PYTORCH = 17, MCNN_CAFFE = 170, MCNN_TENSORFLOW = 187 };
