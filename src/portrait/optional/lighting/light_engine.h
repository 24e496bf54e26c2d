// The portrait light: hand it a photograph and the mask of its subject, choose a light and render.
//
//     ShelumaContext* light = nullptr;
//     uint32_t status = Sheluma_Create(nullptr, 0, &light);
//     Sheluma_SetSourceImage(light, &photo);
//     Sheluma_SetMaskImage(light, &mask);
//     Sheluma_SetLightMode(light, kBackdropLight);
//     status = Sheluma_Process(light, &result);
//     Sheluma_Destroy(light);
//
// Source, mask and result stay the caller's, and are used until others are set. Statuses are the QVX_ codes.
#pragma once

#include <cstdint>

#include "platform/image_desc.h"

struct ShelumaContext;

constexpr uint32_t kBackdropLight = 42;  // all but the subject is black

// captureFlag: 0, or 1 for the lights of a preview's captures, of which there are none.
uint32_t Sheluma_Create(MHandle memory, uint32_t captureFlag, ShelumaContext** out);
void Sheluma_Destroy(ShelumaContext* context);

uint32_t Sheluma_SetSourceImage(ShelumaContext* context, const ImageDesc* source);
// Gray, of any size.
uint32_t Sheluma_SetMaskImage(ShelumaContext* context, const ImageDesc* mask);
uint32_t Sheluma_SetLightMode(ShelumaContext* context, uint32_t mode);
uint32_t Sheluma_SetAuxValue(ShelumaContext* context, uint32_t value);

// output: the source's format, and at least its size. QVX_NO_MEMORY for a light mode without an effect, QVX_NOT_READY
// without a source.
uint32_t Sheluma_Process(ShelumaContext* context, const ImageDesc* output);
