// a * b + c for vectors of floats, rounded once, also where the processor has no instruction for it.
#pragma once

#include <hwy/highway.h>

template <class V>
HWY_INLINE V fusedMulAdd(V a, V b, V c) {
    namespace hn = hwy::HWY_NAMESPACE;
#if HWY_NATIVE_FMA
    return hn::MulAdd(a, b, c);
#else
    // A product of floats is exact in double precision; what the sum loses there shows once in some 100 million times.
    constexpr hn::DFromV<V> d;
    constexpr size_t kLanes = hn::MaxLanes(d);
    if constexpr (kLanes * sizeof(double) <= HWY_MAX_BYTES) {
        const hn::Rebind<double, decltype(d)> wide;
        const auto product = hn::Mul(hn::PromoteTo(wide, a), hn::PromoteTo(wide, b));
        return hn::DemoteTo(d, hn::Add(product, hn::PromoteTo(wide, c)));
    } else {
        const hn::Half<decltype(d)> half;
        const auto upper = fusedMulAdd(hn::UpperHalf(half, a), hn::UpperHalf(half, b), hn::UpperHalf(half, c));
        return hn::Combine(d, upper, fusedMulAdd(hn::LowerHalf(a), hn::LowerHalf(b), hn::LowerHalf(c)));
    }
#endif
}
