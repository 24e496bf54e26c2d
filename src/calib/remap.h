// A captured pair into rectified geometry.
#pragma once

#include "calib/rectification.h"
#include "platform/image_desc.h"

// The outputs exist already: luma of their map's size, chroma (two channels, always V first) half of it. The
// second view's brightness is matched to the main one. QVX_BAD_ARGUMENT without maps or outputs, QVX_NOT_READY when the
// maps reach too far outside the pictures. B leaves 0 where the maps are not valid.
uint32_t caliRemapPairA(const RectificationMaps* maps, const ImageDesc* main, const ImageDesc* aux, cv::Mat& mainLuma,
                        cv::Mat& auxLuma, cv::Mat& mainChroma, ParallelEngine* pool = nullptr);
uint32_t caliRemapPairB(const RectificationMaps* maps, const ImageDesc* main, const ImageDesc* aux, cv::Mat& mainLuma,
                        cv::Mat& auxLuma, cv::Mat& mainChroma, ParallelEngine* pool = nullptr);
