/*
 * Translates light modes into effect ids by a fixed table, while asking for an effect gives null
 * whatever the id, so callers have to cope with having none.
 */
#include "portrait/optional/capture_light.h"

uint32_t shelumaCaptureEffectId(uint32_t lightMode) {
    switch (lightMode) {
        case 1:
        case 2:
        case 3:
        case 4:
        case 5: return lightMode;
        case 37: return 9;
        case 40: return 7;
        case 41: return 8;
        case 43: return 11;
        case 44: return 12;
        case 45: return 13;
        case 46: return 15;
        case 255: return 14;
    }
    // Every mode not listed, 0 included, shares this id, which no listed mode uses.
    return 16;
}

std::unique_ptr<ShelumaEffect> shelumaCreateCaptureEffect(uint32_t) { return nullptr; }
