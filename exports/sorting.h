// Heap sort for arrays of other modules. Code inside the module uses the standard library.
#pragma once

#include <cstdint>

#include "host/api/export.h"

// Negative if `a` comes before `b`; all other results mean that they are equal or in the other order.
using Compare = std::int32_t(const void* a, const void* b, void* context);

// Sorts `count` elements of `elementSize` bytes in place. The order of equal elements is undefined. Returns
// 0.
ZOLT_EXPORT std::int32_t zarsort(void* base, std::int64_t count, std::int32_t elementSize, Compare* compare,
                                 void* context);
