// Fully connected on the GPU.
#include "nn/layers/optional/fully_connected.h"

#include "nn/opencl/cl_net.h"

namespace {

constexpr ClKernel kInnerProduct = {"mcInnerProduct", "inner_product", 4, 1, 1, {8, 1, 1}};
constexpr ClKernel kPointwise = {"convolve", "pointwise", 4, 1, 4, {8, 8, 8}};

struct FullyConnectedCl final : FullyConnectedRecord {
    void readWeights(WeightReader& reader) override;
    void addSteps(McnnClNet& net) override;

    // From map to map, the same matrix mixes the channels at every place.
    bool mixesChannels() const { return input().iImgDims == 3 && output().iImgDims == 3 && output().planeSize() > 1; }
};

void FullyConnectedCl::readWeights(WeightReader& reader) {
    const McnnTensorSlot &in = input(), &out = output();
    const int64_t rows = int64_t(out.iImgChnl) * (mixesChannels() ? 1 : out.planeSize());
    const int64_t columns = int64_t(in.iImgChnl) * (mixesChannels() ? 1 : in.planeSize());
    weights = reader.matrix(rows, columns, [](int n) { mcnnLog("Fully connected: %d weights\n", n); });
    if (iBiasTerm == 1) bias = reader.vector(int32_t(rows), [](int n) { mcnnLog("Fully connected: %d biases\n", n); });
}

void FullyConnectedCl::addSteps(McnnClNet& net) {
    const McnnTensorSlot &in = input(), &out = output();
    const bool isFlat = out.iImgDims == 1 || (out.iImgDims == 3 && out.planeSize() == 1);
    const bool mixes = mixesChannels() && in.iImgHgt == out.iImgHgt && in.iImgWth == out.iImgWth;
    if (!weights.pfMatData || (!isFlat && !mixes)) refuse(0x1100084, "Fully connected: no such shapes\n");
    const int32_t rows = weights.iMatHgt, columns = weights.iMatWth;
    const cl_mem biases = mcCreateBufferWithData_cl(net, bias.pfVectData, size_t(rows));
    if (isFlat) {
        const cl_mem matrix = mcCreateBufferWithData_cl(net, weights.pfMatData, size_t(rows) * size_t(columns));
        addLaunch(net, kInnerProduct, scratchMap(1, 1, rows),
                  {in, out, matrix, biases, in.iImgWth, in.iImgHgt, in.iImgChnl, int32_t(out.iImgDims == 1)});
        return;
    }
    addLaunch(net, kPointwise, out,
              {in, out, mcCreateImage_cl(net, rows, 1, columns, weights.pfMatData), biases, 0, 0, columns},
              "-DSTRIDE=1");
}

}  // namespace

std::unique_ptr<McnnLayerUnit> newFullyConnected_cl() { return std::make_unique<FullyConnectedCl>(); }
