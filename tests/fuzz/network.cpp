// Overwrites words of a sound network's two blobs, cuts them, builds what is left and runs it.
#include <cmath>

#include "../nn_network.h"

namespace {

class Input {
public:
    Input(const uint8_t* data, size_t size) : data_(data), size_(size) {}
    bool empty() const { return size_ == 0; }
    int byte() { return size_ ? (--size_, *data_++) : 0; }
    int number() {
        const int low = byte();
        return low | byte() << 8;
    }
    // Small whole numbers most of the time, as descriptions have them.
    float word() {
        switch (byte() % 8) {
            case 0: return float(number()) * 65536.f;
            case 1: return -float(number());
            case 2: return std::nanf("");
            case 3: return float(byte()) / 64.f;
            case 4: return float(kLayerCodes + byte() % 40);
            default: return float(byte() % 20);
        }
    }

private:
    const uint8_t* data_;
    size_t size_;
};

void change(Floats& words, int at, float value) {
    if (!words.empty()) words[size_t(at) % words.size()] = value;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    Input input(data, size);
    Network net(input.byte() % 2 ? 187 : 170);
    addEveryLayer(net);
    net.build();
    bool quick = true;  // windows of thousands of values a side are sound, but take their time
    while (!input.empty()) {
        const int what = input.byte() % 16, at = input.number();
        if (what == 0)
            net.words.resize(net.words.size() - size_t(at) % 8);
        else if (what == 1)
            net.blob.resize(1 + size_t(at) % (net.blob.size() + 1));  // without any, it would count as built in
        else if (what < 6) {
            int32_t count = at % 300;  // counts in the weight blob are whole numbers
            float word;
            std::memcpy(&word, &count, sizeof word);
            change(net.blob, input.number(), word);
        } else {
            const float word = input.word();
            quick &= !(std::fabs(word) > 1000.f);
            change(net.words, at, word);
        }
    }
    if (net.build() == 0 && quick) net.run({Floats(4 * 64, 0.5f)});
    return 0;
}
