// Prior boxes and detection output of GPU networks. The processor computes them.
#include "nn/layers/optional/detection_output.h"
#include "nn/layers/optional/prior_box.h"
#include "nn/opencl/cl_net.h"

namespace {

// A tensor in main memory with the size of one on the GPU.
struct HostTensor {
    explicit HostTensor(const McnnTensorSlot& slot) : slot(slot), values(slot.capacity(), 0.f) {
        this->slot.pfImgData = values.data();
    }
    uint32_t read(const McnnClNet& net) { return mcReadImg_cl(net, slot, values.data(), slot.iImgWth, slot.iImgPitch); }
    uint32_t write(const McnnClNet& net) const {
        return mcWriteInpImg_cl(net, values.data(), slot.iImgWth, slot.iImgPitch, slot);
    }

    McnnTensorSlot slot;
    std::vector<float> values;
};

struct PriorBoxCl final : PriorBoxRecord {
    void addSteps(McnnClNet& net) override {
        const auto boxes = std::make_shared<HostTensor>(output());
        mcPriorBoxLayerForward(*this, boxes->slot);
        addHostStep(net, [boxes, &net] { return boxes->write(net); });
    }
};

struct DetectionOutputCl final : DetectionOutputRecord {
    void addSteps(McnnClNet& net) override {
        addHostStep(net, [this, &net] {
            HostTensor offsets(input(0)), confidences(input(1)), priors(input(2)), found(output());
            for (HostTensor* tensor : {&offsets, &confidences, &priors}) {
                const uint32_t status = tensor->read(net);
                if (status != MCNN_OK) return status;
            }
            constexpr int32_t kFirstClass = 1;  // class 0 is never found here, whichever the background is
            const uint32_t status = mcDetectionOutputLayerForward(confidences.values.data(), offsets.values.data(),
                                                                  priors.slot, *this, kFirstClass, found.slot);
            return status != MCNN_OK ? status : found.write(net);
        });
    }
};

}  // namespace

std::unique_ptr<McnnLayerUnit> newPriorBox_cl() { return std::make_unique<PriorBoxCl>(); }
std::unique_ptr<McnnLayerUnit> newDetectionOutput_cl() { return std::make_unique<DetectionOutputCl>(); }
