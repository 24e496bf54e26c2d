#include "nets/carried_nets.h"

// The assembler puts the files into the library as they are.
#define CARRY(name, file)                                                                                \
    __asm__(".pushsection .rodata\n.balign 64\n.globl " #name "\n.hidden " #name "\n" #name              \
            ":\n.incbin \"" QVX_WEIGHTS "/" file "\"\n.globl " #name "End\n.hidden " #name "End\n" #name \
            "End:\n.popsection\n");                                                                      \
    extern "C" const uint16_t name[], name##End[]

CARRY(qvxVideoPersonWeights, "video_person.f16");
CARRY(qvxPhotoPersonWeights, "photo_person.f16");
CARRY(qvxSubjectWeights, "subject.f16");

namespace {

cv::Mat column(const uint16_t* begin, const uint16_t* end) {
    return cv::Mat(int(end - begin), 1, CV_16F, const_cast<uint16_t*>(begin));
}

struct Layers : NetWriter {
    using NetWriter::NetWriter;

    // Looks at single points and at their neighbourhood, and mixes what it saw.
    NetMap mix(const NetMap& in, int squeezed, int expanded, int channels, int kernel = 1, int stride = 1) {
        const NetMap x = relu(convolve(in, 1, squeezed));
        const NetMap point = relu(convolve(x, 1, expanded));
        const NetMap around = relu(convolve(x, 3, expanded));
        return convolve(concat({point, around}), kernel, channels, stride);
    }
    // The largest values near and farther around, beside the point's own.
    NetMap surroundings(const NetMap& in) {
        const NetMap near = maxPool(in, 3, 1);
        const NetMap far = maxPool(in, 5, 1);
        return convolve(concat({in, near, far}), 1, in.channels);
    }
    NetMap residual(const NetMap& in, int factor, int channels, int stride = 1) {
        const NetMap wide = relu6(convolve(in, 1, factor * in.channels));
        const NetMap out = convolve(relu6(depthwise(wide, 3, stride)), 1, channels);
        return stride == 1 && channels == in.channels ? sum(in, out) : out;
    }

    NetMap leaky(const NetMap& in) { return leakyRelu(in, 0.1f); }
    NetMap leaky(const NetMap& in, int kernel, int channels, int stride = 1) {
        return leaky(convolve(in, kernel, channels, stride));
    }
    NetMap addActive(const NetMap& in, int squeezed) { return sum(in, leaky(leaky(in, 1, squeezed), 3, in.channels)); }
    NetMap activateSum(const NetMap& in, int squeezed) {
        return leaky(sum(in, convolve(leaky(in, 1, squeezed), 3, in.channels)));
    }
    NetMap pointAndAround(const NetMap& in, int channels) {
        const NetMap point = leaky(in, 1, channels);
        return concat({point, leaky(in, 3, channels)});
    }
    // Coarse scores, with a finer map beside them, to twice the size.
    NetMap refine(const NetMap& fine, int fineChannels, const NetMap& coarse, int channels) {
        return deconvolve(concat({convolve(fine, 1, fineChannels), coarse}), channels);
    }
};

}  // namespace

NetBlobs videoPersonNet() {
    Layers net(NetForm::Cpu, column(qvxVideoPersonWeights, qvxVideoPersonWeightsEnd), {1, 1, 31, 0});
    const NetMap picture = net.input("data", 3, 160);
    const NetMap premask = net.input("premask", 1, 160);
    const NetMap x80 = net.mix(net.relu(net.convolve(net.concat({picture, premask}), 3, 8, 2)), 8, 8, 12);

    NetMap x40 = net.maxPool(x80, 2, 2);
    for (int i = 0; i < 3; ++i) x40 = net.mix(x40, 12, 16, 24);

    NetMap x20 = net.maxPool(x40, 2, 2);
    for (int i = 0; i < 5; ++i) x20 = net.mix(x20, 16, 24, 40);
    x20 = net.surroundings(x20);

    NetMap x10 = net.mix(x20, 16, 24, 48, 3, 2);
    for (int i = 0; i < 4; ++i) x10 = net.mix(x10, 24, 32, 64);
    x10 = net.surroundings(x10);

    NetMap scores = net.deconvolve(net.convolve(x10, 1, 4), 1);
    scores = net.refine(x20, 4, scores, 1);
    scores = net.refine(x40, 21, scores, 2);
    net.output("3out", net.refine(x80, 5, scores, 2));
    return net.finish();
}

NetBlobs photoPersonNet(NetForm form) {
    Layers net(form, column(qvxPhotoPersonWeights, qvxPhotoPersonWeightsEnd), {1, 13, 41, 0});
    const NetMap centred = net.depthwise(net.input("input_1", 3, 320), 1);
    const NetMap x160 = net.convolve(net.relu6(net.depthwise(net.relu6(net.convolve(centred, 3, 8, 2)), 3)), 1, 8);

    const NetMap x80 = net.residual(net.residual(x160, 3, 12, 2), 3, 12);

    NetMap x40 = net.residual(x80, 4, 16, 2);
    for (int i = 0; i < 2; ++i) x40 = net.residual(x40, 4, 16);

    NetMap x20 = net.residual(x40, 4, 32, 2);
    for (const int channels : {32, 32, 32, 40, 40, 40, 48, 48, 48, 64}) x20 = net.residual(x20, 4, channels);

    NetMap x = net.deconvolve(net.relu(net.convolve(x20, 1, 32)), 16);
    x = net.deconvolve(net.relu(net.convolve(net.concat({net.convolve(x40, 1, 16), x}), 3, 16)), 8);
    x = net.relu(net.convolve(net.concat({net.convolve(x80, 1, 8), x}), 3, 8));
    x = net.relu(net.convolve(x, 3, 8));
    net.output("conv2d_1/BiasAdd", net.convolve(net.resize(x, 320), 3, 2));
    return net.finish();
}

NetBlobs subjectNet(NetForm form) {
    Layers net(form, column(qvxSubjectWeights, qvxSubjectWeightsEnd));
    NetMap x = net.leaky(net.leaky(net.input("data", 3, 256), 3, 8, 2), 3, 16, 2);
    x = net.leaky(net.activateSum(x, 8), 3, 32, 2);
    x = net.leaky(net.addActive(net.activateSum(x, 16), 16), 3, 64, 2);
    const NetMap x16 = net.addActive(net.activateSum(net.addActive(net.activateSum(x, 32), 32), 32), 32);

    x = net.addActive(net.leaky(x16, 3, 96, 2), 48);
    x = net.addActive(net.activateSum(x, 48), 48);
    const NetMap x8 = net.convolve(net.pointAndAround(net.leaky(x, 1, 48), 48), 1, 64);
    net.output("layer50-conv", net.convolve(net.leaky(x8, 3, 96), 1, 18));

    const NetMap coarse = net.upsample(net.leaky(x8, 1, 32));
    const NetMap fine = net.convolve(x16, 1, 32);
    x = net.leaky(net.concat({fine, net.convolve(coarse, 1, 32)}), 1, 48);
    x = net.convolve(net.pointAndAround(x, 32), 1, 48);
    x = net.leaky(net.leaky(net.leaky(x, 3, 64), 1, 64), 3, 64);
    net.output("layer62-conv", net.convolve(x, 1, 18));
    return net.finish();
}
