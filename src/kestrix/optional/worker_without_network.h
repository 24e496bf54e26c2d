// The depth job for callers that wait for it: always matches, and refines the map by the picture's segments.
#pragma once

#include <cstdint>

struct KxDepthContext;

// Works on ctx->mainInput and auxInput, which the caller sets, through the job maps, and writes the job map.
// QVX_BAD_ARGUMENT without frames, QVX_NOT_READY when the range is no count of candidates that the matcher takes.
int32_t kxDepthWorkerNoNet(KxDepthContext* ctx);
