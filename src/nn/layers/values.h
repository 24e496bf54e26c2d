// Loops over runs of values, which may be computed in place.
#pragma once

#include <cstdint>

#include "nn/fused.h"

template <class Function>
void mapValues(const float* in, float* out, int32_t count, const Function& function) {
#pragma omp simd
    for (int32_t i = 0; i < count; ++i) out[i] = function(in[i]);
}

// out = offset + scale * in, rounded once.
inline void multiplyAdd(const float* in, float* out, int32_t count, float scale, float offset) {
    namespace hn = hwy::HWY_NAMESPACE;
    const auto run = [&](auto d, int32_t i, int32_t end) {
        const int32_t lanes = int32_t(hn::Lanes(d));
        const auto factor = hn::Set(d, scale), term = hn::Set(d, offset);
        for (; i + lanes <= end; i += lanes) hn::StoreU(fusedMulAdd(factor, hn::LoadU(d, in + i), term), d, out + i);
        return i;
    };
    run(hn::CappedTag<float, 1>(), run(hn::ScalableTag<float>(), 0, count), count);
}
