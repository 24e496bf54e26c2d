// An effect of the portrait light.
#pragma once

#include "portrait/optional/lighting/light_param.h"

class ShelumaEffect {
public:
    virtual ~ShelumaEffect() = default;
    uint32_t setParam(ShelumaParam* param) { return param_ = param, 0; }
    virtual uint32_t effectId() const = 0;
    // Renders the source into the output.
    virtual uint32_t run() = 0;

protected:
    ShelumaParam* param_ = nullptr;
};
