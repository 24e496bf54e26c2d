// Puts launches of device kernels into a network's list of steps.
#include <algorithm>

#include "nn/opencl/cl_net.h"

// Groups no larger than the device allows for this kernel, and ranges that are a multiple of them.
static void fitWorkSizes(const McnnClNet& net, ClStep& step) {
    if (!step.local[0] || !step.local[1] || !step.local[2]) {
        std::fill_n(step.local, 3, 0);
        return;
    }
    size_t most = 0;
    clApi()->GetKernelWorkGroupInfo(step.kernel.get(), net.env->device, CL_KERNEL_WORK_GROUP_SIZE, sizeof most, &most,
                                    nullptr);
    while (most && step.local[0] * step.local[1] * step.local[2] > most) {
        size_t& largest = *std::max_element(step.local, step.local + 3);
        largest = (largest + 1) / 2;
    }
    for (int i = 0; i < 3; ++i) step.global[i] = (step.global[i] + step.local[i] - 1) / step.local[i] * step.local[i];
}

void addLaunch(McnnClNet& net, const ClKernel& kernel, const McnnTensorSlot& range, const std::vector<ClArg>& args,
               const std::string& options) {
    const auto check = [&](uint32_t status) {
        if (status != CL_SUCCESS) refuse(status, "%s: %d\n", kernel.name, int(status));
    };
    cl_program program = nullptr;
    check(net.env->program(kernel.source, options, &program));
    ClStep step;
    cl_int status = CL_SUCCESS;
    step.kernel = ClKernelObject(clApi()->CreateKernel(program, kernel.name, &status));
    check(uint32_t(step.kernel ? CL_SUCCESS : status ? status : CL_INVALID_KERNEL));

    cl_uint index = 0;
    for (const ClArg& arg : args)
        check(uint32_t(clApi()->SetKernelArg(step.kernel.get(), index++, arg.size, &arg.value)));
    const cl_int4 size = {{range.iImgWth, range.iImgHgt, range.iImgChnl, 0}};
    check(uint32_t(clApi()->SetKernelArg(step.kernel.get(), index, sizeof size, &size)));

    const int items[3] = {kernel.columns, kernel.rows, kernel.channels};
    for (int i = 0; i < 3; ++i) step.global[i] = size_t((size.s[i] + items[i] - 1) / items[i]);
    std::copy_n(kernel.local, 3, step.local);
    if (net.nextLocalSize + 3 <= net.localSizes.size()) {
        std::copy_n(net.localSizes.begin() + ptrdiff_t(net.nextLocalSize), 3, step.local);
        net.nextLocalSize += 3;
    }
    fitWorkSizes(net, step);
    net.steps.push_back(std::move(step));
}

void addHostStep(McnnClNet& net, std::function<uint32_t()> step) {
    net.steps.emplace_back();
    net.steps.back().host = std::move(step);
}
