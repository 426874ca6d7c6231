// Sorts arrays of other modules. Code inside the module uses the standard library.
#pragma once

#include <cstdint>

#include "host/api/export.h"

// Below 0 when `a` stands before `b`; all else means the same.
using Compare = std::int32_t(const void* a, const void* b, void* context);

// Puts `count` elements of `elementSize` bytes into order, in place. Elements that compare the same come out
// in any order. It calls nothing but `compare`, and returns 0.
ZOLT_EXPORT std::int32_t zarsort(void* base, std::int64_t count, std::int32_t elementSize, Compare* compare,
                                 void* context);
