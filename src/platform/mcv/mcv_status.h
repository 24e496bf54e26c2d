// What the mcv primitives answer. Some return these bits as a u32.
#pragma once

#include <cstdint>

enum McvStatus : int32_t {
    MCV_OK = 0,
    MCV_NULL = -1,     // a required pointer is null
    MCV_REFUSED = -2,  // a size or format is not accepted
    MCV_NO_MEMORY = -5,
    MCV_POOL = -6,  // the object's task pool could not be destroyed
};
