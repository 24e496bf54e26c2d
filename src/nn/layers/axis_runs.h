// Joining and cutting tensors along an axis: what lies together on both sides is copied as a run.
#pragma once

#include <algorithm>
#include <cstdint>

#include "nn/tensor.h"

// Rank * 256 + axis, counted from the outermost.
enum AxisCode : int32_t {
    AXIS_VECTOR = 0x100,
    AXIS_MATRIX_ROWS = 0x200,
    AXIS_MATRIX_COLUMNS = 0x201,
    AXIS_CHANNELS = 0x300,
    AXIS_HEIGHT = 0x301,
    AXIS_WIDTH = 0x302
};

// The runs of a tensor that hold everything it has at one place along the other axes.
struct AxisRuns {
    int32_t planes = 1, rows = 1;
    size_t planeStride = 0, rowStride = 0;
    size_t length = 0;  // floats; 0: no such axis

    AxisRuns(const McnnTensorSlot& slot, int32_t axis) {
        if (axis == AXIS_HEIGHT || axis == AXIS_WIDTH) {
            planes = slot.iImgChnl;
            planeStride = size_t(slot.iImgPitch);
        }
        if (axis == AXIS_MATRIX_COLUMNS || axis == AXIS_WIDTH) {
            rows = slot.iImgHgt;
            rowStride = size_t(slot.iImgWth);
        }
        switch (axis) {
            case AXIS_VECTOR:
            case AXIS_MATRIX_COLUMNS:
            case AXIS_WIDTH: length = size_t(slot.iImgWth); break;
            case AXIS_MATRIX_ROWS:
            case AXIS_HEIGHT: length = size_t(slot.planeSize()); break;
            case AXIS_CHANNELS: length = size_t(slot.iImgChnl) * size_t(slot.iImgPitch); break;
        }
    }
};

// Whether a piece has the whole's size along every other axis.
inline bool fitsBeside(const McnnTensorSlot& piece, const McnnTensorSlot& whole, int32_t axis) {
    const bool channels = piece.iImgChnl == whole.iImgChnl;
    const bool height = piece.iImgHgt == whole.iImgHgt, width = piece.iImgWth == whole.iImgWth;
    switch (axis) {
        case AXIS_VECTOR: return true;
        case AXIS_MATRIX_ROWS: return width;
        case AXIS_MATRIX_COLUMNS: return height;
        case AXIS_CHANNELS: return height && width;
        case AXIS_HEIGHT: return channels && width;
        case AXIS_WIDTH: return channels && height;
    }
    return false;
}

// Copies the shorter side's runs. In the longer one, the pointer says where they begin.
inline void copyRuns(const float* from, const AxisRuns& fromRuns, float* to, const AxisRuns& toRuns) {
    const size_t length = std::min(fromRuns.length, toRuns.length);
    for (int32_t p = 0; p < fromRuns.planes; ++p)
        for (int32_t r = 0; r < fromRuns.rows; ++r)
            std::copy_n(from + p * fromRuns.planeStride + r * fromRuns.rowStride, length,
                        to + p * toRuns.planeStride + r * toRuns.rowStride);
}
