// The light's engine, and which effect belongs to which light mode.
#include "portrait/optional/lighting/light_engine.h"

#include "platform/status.h"
#include "portrait/optional/capture_light.h"
#include "portrait/optional/lighting/backdrop_effect.h"

// Holds one light's state and turns calls into effect runs. Sheluma_Process stores the output,
// makes the effect of the current mode if none is kept, and runs it on the shared param. Effects
// cache pictures derived from source and mask, so setting either one, or another mode, drops the
// effect. The order of the members matters: they are destroyed from last to first, and the effect
// frees its images through param, while param's resizer is destroyed with the pool.
struct ShelumaContext {
    TaskPool pool;
    uint32_t captureFlag = 0, lightMode = 0;
    uint32_t auxValue = 0;  // kept for the app; no effect reads it
    std::unique_ptr<ShelumaParam> param;
    std::unique_ptr<ShelumaEffect> effect;  // of the light mode, once it was asked for; uses all of the above
};

namespace {

// kNoEffect is an id for which shelumaCreateEffect returns null, so modes outside the table and
// unused entries take the same path.
constexpr uint32_t kWorkers = 8, kNoEffect = 20;

// From light mode 2 on.
constexpr uint8_t shelumaLightModeTable[] = {1,  2,  3,  4,  20, 20, 20, 20, 20, 20, 20, 20, 20, 20,
                                             9,  8,  6,  7,  11, 5,  20, 20, 20, 10, 20, 20, 20, 20,
                                             20, 20, 18, 20, 15, 14, 13, 12, 17, 16, 20, 20, 19};
// The bounds in effectOf are written out as numbers and must change along with the table's length.
static_assert(sizeof shelumaLightModeTable == 41, "modes 2 to 42");

// Mode 42 reads entry 40, which is 19, the backdrop effect. Modes 0, 1 and 43 give 20.
uint32_t effectOf(uint32_t lightMode) {
    return lightMode >= 2 && lightMode <= 42 ? shelumaLightModeTable[lightMode - 2] : kNoEffect;
}

// The other ids are reserved.
std::unique_ptr<ShelumaEffect> shelumaCreateEffect(uint32_t id) {
    return id == ShelumaBackdropEffect::kId ? std::make_unique<ShelumaBackdropEffect>() : nullptr;
}

}  // namespace

// *out is written on success alone. Until then the unique_ptr owns the context, so a failure at
// any step releases the pool and param made so far.
uint32_t Sheluma_Create(MHandle memory, uint32_t captureFlag, ShelumaContext** out) {
    if (captureFlag > 1) return QVX_BAD_ARGUMENT;
    const uint32_t status = guarded([&]() -> uint32_t {
        auto context = std::make_unique<ShelumaContext>();
        context->captureFlag = captureFlag;
        context->pool.reset(parallelEngineCreate(memory, kWorkers));
        if (!context->pool) return QVX_NO_MEMORY;
        context->param = std::make_unique<ShelumaParam>(memory, context->pool.get());
        *out = context.release();
        return QVX_OK;
    });
    // Any failure inside the guarded part is reported as QVX_NO_MEMORY, whatever status it had.
    return status == QVX_OK ? status : uint32_t(QVX_NO_MEMORY);
}

void Sheluma_Destroy(ShelumaContext* context) { delete context; }

uint32_t Sheluma_SetSourceImage(ShelumaContext* context, const ImageDesc* source) {
    context->effect.reset();
    return context->param->setSource(source);
}

// The effect goes even if the same descriptor is set again, which is how changed mask pixels get
// taken up.
uint32_t Sheluma_SetMaskImage(ShelumaContext* context, const ImageDesc* mask) {
    context->effect.reset();
    return context->param->setMask(mask);
}

uint32_t Sheluma_SetLightMode(ShelumaContext* context, uint32_t mode) {
    // Choosing the current mode again keeps the effect and its cached pictures.
    if (mode != context->lightMode) context->effect.reset();
    context->lightMode = mode;
    return QVX_OK;
}

uint32_t Sheluma_SetAuxValue(ShelumaContext* context, uint32_t value) {
    context->auxValue = value;
    return QVX_OK;
}

uint32_t Sheluma_Process(ShelumaContext* context, const ImageDesc* output) {
    // A new output doesn't drop the effect: what the effect caches depends on source and mask.
    context->param->setOutput(output);
    return guarded([&]() -> uint32_t {
        if (!context->effect) {
            const uint32_t mode = context->lightMode;
            // The two flags have separate id tables and factories. With a null result no effect is
            // kept, so the next call tries again.
            context->effect = context->captureFlag ? shelumaCreateCaptureEffect(shelumaCaptureEffectId(mode))
                                                   : shelumaCreateEffect(effectOf(mode));
            if (!context->effect) return QVX_NO_MEMORY;
            context->effect->setParam(context->param.get());
        }
        return context->effect->run();
    });
}
