// The depth job for callers that wait for it: always matches, and refines the map by the picture's segments.
#pragma once

#include <cstdint>

struct KxDepthContext;

// Works on ctx->mainInput and auxInput, which the caller sets, through the job maps, and writes the job map. 0; 2
// without frames, 4 without memory, 5 when the range is empty or no count of candidates that the matcher takes.
int32_t kxDepthWorkerNoNet(KxDepthContext* ctx);
