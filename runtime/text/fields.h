// Texts in buffers of other modules, which have no capacity to be checked against but their callers' word.
#pragma once

#include <cstdint>

#include "host/api/export.h"
#include "host/api/text.h"

// Copies as much as fits and returns its length. A field of `capacity` characters is filled up with blanks; a
// negative capacity -n stands for n places, of which the last one used takes a NUL. A null source is empty.
ZOLT_EXPORT std::int64_t qjzsmov(const zolt::QJChar* source, std::int64_t length, zolt::QJChar* target,
                                 std::int64_t capacity);
// Writes the number in decimal, at most 11 characters without a NUL, and returns their count.
ZOLT_EXPORT std::int32_t qjzitos(std::int32_t value, zolt::QJChar* target);
