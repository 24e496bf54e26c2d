// The lights of a preview's captures.
#pragma once

#include <memory>

#include "portrait/optional/lighting/light_effect.h"

// Which effect belongs to a light mode.
uint32_t shelumaCaptureEffectId(uint32_t lightMode);
// Null: the ids are settled, but none has an effect yet.
std::unique_ptr<ShelumaEffect> shelumaCreateCaptureEffect(uint32_t id);
