// Conversions between numbers and texts for other modules. Code inside the module calls host/api/formats.h.
// All functions return status codes; lengths and capacities are in characters.
#pragma once

#include <cstdint>
#include <cstdlib>

#include "host/api/export.h"
#include "host/api/text.h"

// Read an integer at the beginning of a text and return its length. Fail with 0x803FE810 if there is none or
// it is too large. `flag` is ignored.
ZOLT_EXPORT std::uint32_t qjzs2i(const zolt::QJChar* text, std::int64_t length, std::int32_t flag,
                                 std::int64_t* used, std::int32_t* value);
ZOLT_EXPORT std::uint32_t qjzs2l(const zolt::QJChar* text, std::int64_t length, std::int32_t flag,
                                 std::int64_t* used, std::int64_t* value);
ZOLT_EXPORT std::uint32_t qjzh2i(const zolt::QJChar* text, std::int64_t length, std::int64_t* used,
                                 std::int32_t* value);
// The whole text must be a number or a missing value.
ZOLT_EXPORT std::uint32_t qjzs2d(const zolt::QJChar* text, std::int64_t length, std::int64_t* used,
                                 double* value);

// Write numbers without blanks and final NUL. If the buffer is too small they fail with length 0.
ZOLT_EXPORT std::uint32_t qjzi2s(std::int32_t value, zolt::QJChar* buffer, std::int64_t capacity,
                                 std::int64_t* length);
ZOLT_EXPORT std::uint32_t qjzl2s(std::int64_t value, zolt::QJChar* buffer, std::int64_t capacity,
                                 std::int64_t* length);
ZOLT_EXPORT std::uint32_t qjzi2h(std::int32_t value, zolt::QJChar* buffer, std::int64_t capacity,
                                 std::int64_t* length);
// Writes at most 11 characters and returns their number instead of a status.
ZOLT_EXPORT std::int32_t qjzitos(std::int32_t value, zolt::QJChar* target);
// If nothing can be shown with `width`, up to 6 characters are used. All missing values are written as ".".
ZOLT_EXPORT std::uint32_t qjzd2s(std::int32_t width, zolt::QJChar* buffer, std::int64_t capacity,
                                 std::int64_t* length, double value);

ZOLT_EXPORT std::div_t i32div(std::int32_t numerator, std::int32_t denominator);
ZOLT_EXPORT std::int64_t intmdiv(std::int64_t numerator, std::int64_t denominator);
