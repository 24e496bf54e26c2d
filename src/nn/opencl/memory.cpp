// A network's memory on the GPU: images for its feature maps, buffers and images for its weights.
#include <algorithm>

#include "nn/opencl/cl_net.h"
#include "nn/pond_plan.h"

namespace {

constexpr cl_image_format kFloats = {CL_RGBA, CL_FLOAT};

ClMemory createImage(const McnnClNet& net, cl_mem_flags flags, const cl_image_desc& desc, const float* data) {
    cl_int status = CL_SUCCESS;
    ClMemory image(
        clApi()->CreateImage(net.env->context.get(), flags, &kFloats, &desc, const_cast<float*>(data), &status));
    if (!image)
        refuse(uint32_t(status), "An image of %d x %d: %d\n", int(desc.image_width), int(desc.image_height), status);
    return image;
}

class ImagePlan final : public PondPlan {
public:
    using PondPlan::PondPlan;

private:
    // A free image that is large enough, or grows by less than a new one would take.
    size_t mcAddImgNode(const McnnTensorSlot& slot) override {
        const auto volume = [](int32_t width, int32_t height, int32_t channels) {
            return int64_t((width + 3) & ~3) * height * channels;
        };
        const int64_t need = volume(slot.iImgWth, slot.iImgHgt, slot.iImgChnl);
        size_t best = nodes_.size();
        int64_t bestGrowth = need, bestExcess = INT64_MAX;
        for (size_t i = 0; i < nodes_.size(); ++i) {
            const McnnImgNode& node = nodes_[i];
            if (node.inUse) continue;
            const int64_t grown = volume(std::max(node.width, slot.iImgWth), std::max(node.height, slot.iImgHgt),
                                         std::max(node.channels, slot.iImgChnl));
            const int64_t growth = grown - volume(node.width, node.height, node.channels), excess = grown - need;
            if (growth > bestGrowth || (growth == bestGrowth && excess >= bestExcess)) continue;
            best = i;
            bestGrowth = growth;
            bestExcess = excess;
        }
        if (best == nodes_.size()) nodes_.push_back({0, 0, 0, 0});
        McnnImgNode& node = nodes_[best];
        node.width = std::max(node.width, slot.iImgWth);
        node.height = std::max(node.height, slot.iImgHgt);
        node.channels = std::max(node.channels, slot.iImgChnl);
        return best;
    }
};

// The texels that a tensor takes of its image.
struct Region {
    size_t origin[3] = {}, size[3];
    size_t rowFloats;

    explicit Region(const McnnTensorSlot& slot)
        : size{size_t(slot.iImgWth + 3) / 4, size_t(slot.iImgHgt), size_t(slot.iImgChnl)}, rowFloats(4 * size[0]) {}
    size_t planeFloats() const { return rowFloats * size[1]; }
    size_t floats() const { return planeFloats() * size[2]; }
};

}  // namespace

McnnTensorSlot scratchMap(int32_t channels, int32_t height, int32_t width) {
    McnnTensorSlot slot;
    slot.iImgDims = 3;
    slot.iImgChnl = channels;
    slot.iImgHgt = height;
    slot.iImgWth = width;
    return slot;
}

void mcCreateFeaturMapPond_cl(McnnClNet& net) {
    ImagePlan plan(net);
    plan.run();
    for (const McnnImgNode& node : plan.nodes()) {
        cl_image_desc desc = {};
        desc.image_type = CL_MEM_OBJECT_IMAGE2D_ARRAY;
        desc.image_width = size_t(node.width + 3) / 4;
        desc.image_height = size_t(node.height);
        desc.image_array_size = size_t(std::max(node.channels, 2));  // drivers may take one layer for a plain image
        net.pstPond.push_back({createImage(net, CL_MEM_READ_WRITE, desc, nullptr)});
    }
    const auto pick = [&](std::vector<McnnTensorSlot>& slots) {
        for (McnnTensorSlot& slot : slots) slot.pstPondEntry = &net.pstPond[nodeNumber(slot.iImgId) - 1];
    };
    for (const auto& layer : net.pstLayerUnitHead) {
        pick(layer->pstInpTens);
        pick(layer->pstOutTens);
        pick(layer->scratch);
    }
    pick(net.pstNetOutImgArray);
}

cl_mem mcCreateBufferWithData_cl(McnnClNet& net, const float* data, size_t count) {
    const std::vector<float> zeros(data ? 0 : count, 0.f);
    cl_int status = CL_SUCCESS;
    ClMemory buffer(clApi()->CreateBuffer(net.env->context.get(), CL_MEM_READ_ONLY | CL_MEM_COPY_HOST_PTR,
                                          count * sizeof(float), const_cast<float*>(data ? data : zeros.data()),
                                          &status));
    if (!buffer) refuse(uint32_t(status), "A buffer of %d floats: %d\n", int(count), status);
    net.weights.push_back(std::move(buffer));
    return net.weights.back().get();
}

cl_mem mcCreateImage_cl(McnnClNet& net, int32_t height, int32_t blocks, int32_t blockFloats, const float* data) {
    const size_t count = size_t(height) * size_t(blocks), step = size_t(blockFloats + 3) & ~size_t(3);
    std::vector<float> texels(count * step, 0.f);
    for (size_t i = 0; i < count; ++i) std::copy_n(data + i * size_t(blockFloats), blockFloats, &texels[i * step]);
    cl_image_desc desc = {};
    desc.image_type = CL_MEM_OBJECT_IMAGE2D;
    desc.image_width = size_t(blocks) * step / 4;
    desc.image_height = size_t(height);
    net.weights.push_back(createImage(net, CL_MEM_READ_ONLY | CL_MEM_COPY_HOST_PTR, desc, texels.data()));
    return net.weights.back().get();
}

uint32_t mcWriteInpImg_cl(const McnnClNet& net, const float* data, int32_t rowFloats, int32_t planeFloats,
                          const McnnTensorSlot& slot) {
    const Region region(slot);
    const auto write = [&](const float* from, size_t row, size_t plane) {
        return uint32_t(clApi()->EnqueueWriteImage(net.env->queue.get(), slot.pstPondEntry->image.get(), CL_TRUE,
                                                   region.origin, region.size, row * sizeof(float),
                                                   plane * sizeof(float), from, 0, nullptr, nullptr));
    };
    if (slot.iImgWth % 4 == 0) return write(data, size_t(rowFloats), size_t(planeFloats));
    std::vector<float> texels(region.floats());  // rows here don't end with a texel
    float* to = texels.data();
    for (int32_t c = 0; c < slot.iImgChnl; ++c)
        for (int32_t y = 0; y < slot.iImgHgt; ++y, to += region.rowFloats)
            std::copy_n(data + int64_t(c) * planeFloats + int64_t(y) * rowFloats, slot.iImgWth, to);
    return write(texels.data(), region.rowFloats, region.planeFloats());
}

uint32_t mcReadImg_cl(const McnnClNet& net, const McnnTensorSlot& slot, float* data, int32_t rowFloats,
                      int32_t planeFloats) {
    const Region region(slot);
    const auto read = [&](float* to, size_t row, size_t plane) {
        return uint32_t(clApi()->EnqueueReadImage(net.env->queue.get(), slot.pstPondEntry->image.get(), CL_TRUE,
                                                  region.origin, region.size, row * sizeof(float),
                                                  plane * sizeof(float), to, 0, nullptr, nullptr));
    };
    if (slot.iImgWth % 4 == 0) return read(data, size_t(rowFloats), size_t(planeFloats));
    std::vector<float> texels(region.floats());
    const uint32_t status = read(texels.data(), region.rowFloats, region.planeFloats());
    if (status != MCNN_OK) return status;
    const float* from = texels.data();
    for (int32_t c = 0; c < slot.iImgChnl; ++c)
        for (int32_t y = 0; y < slot.iImgHgt; ++y, from += region.rowFloats)
            std::copy_n(from, slot.iImgWth, data + int64_t(c) * planeFloats + int64_t(y) * rowFloats);
    return MCNN_OK;
}
