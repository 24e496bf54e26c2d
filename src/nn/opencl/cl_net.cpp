// Builds networks for the GPU, runs and destroys them.
#include "nn/opencl/cl_net.h"

#include <new>

#include "nn/layers/input_image.h"

namespace {

// Behind the names may stand a count and that many triples.
std::vector<size_t> readLocalSizes(const float* proto, int64_t protoWords, int64_t at) {
    if (at >= protoWords) return {};
    DescriptionReader words(proto, protoWords, at, true);
    const int64_t count = words.integer();
    if (count < 1 || protoWords - words.position() != 3 * count) return {};
    std::vector<size_t> sizes;
    for (int64_t i = 0; i < 3 * count; ++i) sizes.push_back(words.code());
    return sizes;
}

void build(const SuperNetCLInf& inf, McnnClNet& net) {
    if (!inf.pfProto || inf.iInpImgNum < 0 || inf.iInpImgNum > kNetImages) throw BadBlob{MCNN_BAD_DESCRIPTION};
    const int64_t end = mcCreateModelProto(inf.pfProto, inf.iProtoLen, true, net);
    net.localSizes = readLocalSizes(inf.pfProto, inf.iProtoLen, end);
    describeInputs(inf.iInpImgNum, inf.astInpImg, net);
    mcCreateFeaturMapPond_cl(net);
    std::vector<Buffer<float>> weights;
    mcCreateModelParam(inf.pfWeight, inf.iWeightSize, weights, net);
    for (const auto& layer : net.pstLayerUnitHead) layer->addSteps(net);
}

// The back end's statuses are the shared ones with a mark. OpenCL's own are negative numbers.
uint32_t marked(uint32_t status) { return status < kClStatus ? status + kClStatus : status; }

uint32_t mcCreateNet_cl(const SuperNetCLInf& inf, std::unique_ptr<McnnClNet>* out) {
    try {
        auto net = std::make_unique<McnnClNet>();
        const uint32_t status = acquireClEnv(&net->env);
        if (status != CL_SUCCESS) return status;
        build(inf, *net);
        *out = std::move(net);
        return MCNN_OK;
    } catch (const BadBlob& bad) {
        return marked(bad.status);
    } catch (const std::bad_alloc&) {
        return marked(MCNN_NO_MEMORY);
    }
}

uint32_t runSteps(McnnClNet& net) {
    const cl_command_queue queue = net.env->queue.get();
    for (const ClStep& step : net.steps) {
        if (McnnClEnv::stopped) return uint32_t(CL_OUT_OF_RESOURCES);
        const uint32_t status =
            step.host
                ? step.host()
                : uint32_t(clApi()->EnqueueNDRangeKernel(queue, step.kernel.get(), 3, nullptr, step.global,
                                                         step.local[0] ? step.local : nullptr, 0, nullptr, nullptr));
        if (status != MCNN_OK) return status;
        if (!net.hasRun) clApi()->Finish(queue);
    }
    net.hasRun = true;
    return MCNN_OK;
}

uint32_t mcReadOutImg_cl(const McnnClNet& net, const McnnTensorSlot& slot, const McnnNetImage& image) {
    if (!image.pvImgData || image.iImgChnl != slot.iImgChnl || image.iImgHgt != slot.iImgHgt ||
        image.iImgWth != slot.iImgWth || image.iImgPitch < image.iImgWth ||
        int64_t(image.iImgPitch) * image.iImgHgt > image.iImgSize)
        return MCNN_BAD_OUTPUT;
    return mcReadImg_cl(net, slot, static_cast<float*>(image.pvImgData), image.iImgPitch, image.iImgSize);
}

uint32_t mcGetTheNetOutImgData_cl(const McnnClNet& net, int32_t count, const McnnNetImage* images) {
    if (count != int32_t(net.pstNetOutImgArray.size())) return MCNN_BAD_OUTPUT;
    for (int32_t i = 0; i < count; ++i) {
        const uint32_t number = mcFindNetImgIdByName(images[i].szImgName, net.pstNetOutputImgIDMapTable);
        uint32_t status = MCNN_BAD_OUTPUT;
        for (const McnnTensorSlot& slot : net.pstNetOutImgArray)
            if (tensorNumber(slot.iImgId) == number) status = mcReadOutImg_cl(net, slot, images[i]);
        if (status != MCNN_OK) return status;
    }
    return MCNN_OK;
}

uint32_t mcForwardNet_cl(McnnClNet& net, const McnnRunRecord& run) {
    if (!net.env || run.iInpImgNum > kNetImages || run.iOutImgNum > kNetImages) return MCNN_BAD_ARGUMENT;
    uint32_t status = bindInputs(run.iInpImgNum, run.inputs, net);
    if (status == MCNN_OK) status = runSteps(net);
    if (status == MCNN_OK) status = mcGetTheNetOutImgData_cl(net, run.iOutImgNum, run.outputs);
    return status;
}

void release(McnnClNet& net) {
    if (net.env) clApi()->Finish(net.env->queue.get());
    net.steps.clear();
    net.weights.clear();
    net.pstPond.clear();
    net.env.reset();
}

}  // namespace

McnnClNet::~McnnClNet() { release(*this); }

McnnClNet** mcCreateNets_cl(int32_t n, const SuperNetCLInf* infs) {
    if (!infs) return nullptr;
    McnnClNet** handles = new (std::nothrow) McnnClNet*[size_t(std::max(n, 0))]();
    if (!handles) return nullptr;
    for (int32_t i = 0; i < n; ++i) {
        std::unique_ptr<McnnClNet> net;
        const uint32_t status = mcCreateNet_cl(infs[i], &net);
        handles[i] = net.release();
        if (status == MCNN_OK) continue;
        mcnnLog("mcCreateNet_cl Err: %x \n", status);
        mcDestroyNets_cl(n, handles);
        return nullptr;
    }
    return handles;
}

void mcDestroyNets_cl(int32_t n, McnnClNet** handles) {
    if (!handles) return;
    for (int32_t i = 0; i < n; ++i) delete handles[i];
    delete[] handles;
}

uint32_t mcForwardNets_cl(McnnClNet** handles, int32_t n, McnnRunRecord* records) {
    if (!handles || !records) return MCNN_BAD_ARGUMENT;
    for (int32_t i = 0; i < n; ++i) {
        if (!handles[i]) return MCNN_BAD_ARGUMENT;
        uint32_t status;
        try {
            status = mcForwardNet_cl(*handles[i], records[i]);
        } catch (const std::bad_alloc&) {
            status = MCNN_NO_MEMORY;
        }
        if (status == MCNN_OK) continue;
        release(*handles[i]);
        status = marked(status);
        mcnnLog("mcForwardNet_cl Err: %x \n", status);
        return status;
    }
    return MCNN_OK;
}
