// Spans of a mask: from the first non-zero byte of a row (column) to the last one.
#pragma once

#include <cstdint>

#include "calib/records.h"
#include "platform/task_pool.h"

void caliRowValidSpan(ParallelEngine* pool, int32_t bands, const uint8_t* plane, int32_t width, int32_t height,
                      int32_t pitch, ValidSpan* rowSpans);
// Also writes 255 over each row's span in `filled` (same pitch; cleared by the caller).
void caliRowValidSpanFill(ParallelEngine* pool, int32_t bands, const uint8_t* plane, int32_t width, int32_t height,
                          int32_t pitch, ValidSpan* rowSpans, uint8_t* filled);
void caliColValidSpan(ParallelEngine* pool, int32_t bands, const uint8_t* plane, int32_t width, int32_t height,
                      int32_t pitch, ValidSpan* colSpans);
