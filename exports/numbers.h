// Number texts for other modules. Code inside the module calls host/api/formats.h. All return a status as its
// number; lengths and capacities count characters.
#pragma once

#include <cstdint>
#include <cstdlib>

#include "host/api/export.h"
#include "host/api/text.h"

// The integer at the beginning of a text, and how many characters it takes. 0x803FE810 when there is none or
// it is too large. `flag` has no meaning.
ZOLT_EXPORT std::uint32_t qjzs2i(const zolt::QJChar* text, std::int64_t length, std::int32_t flag,
                                 std::int64_t* used, std::int32_t* value);
ZOLT_EXPORT std::uint32_t qjzs2l(const zolt::QJChar* text, std::int64_t length, std::int32_t flag,
                                 std::int64_t* used, std::int64_t* value);
ZOLT_EXPORT std::uint32_t qjzh2i(const zolt::QJChar* text, std::int64_t length, std::int64_t* used,
                                 std::int32_t* value);
// The whole text must be a number or a missing value.
ZOLT_EXPORT std::uint32_t qjzs2d(const zolt::QJChar* text, std::int64_t length, std::int64_t* used,
                                 double* value);

// Without blanks or a final NUL. A text that is longer than the buffer fails with length 0.
ZOLT_EXPORT std::uint32_t qjzi2s(std::int32_t value, zolt::QJChar* buffer, std::int64_t capacity,
                                 std::int64_t* length);
ZOLT_EXPORT std::uint32_t qjzl2s(std::int64_t value, zolt::QJChar* buffer, std::int64_t capacity,
                                 std::int64_t* length);
ZOLT_EXPORT std::uint32_t qjzi2h(std::int32_t value, zolt::QJChar* buffer, std::int64_t capacity,
                                 std::int64_t* length);
// At most 11 characters, whose count is returned in place of a status.
ZOLT_EXPORT std::int32_t qjzitos(std::int32_t value, zolt::QJChar* target);
// Takes up to 6 characters where `width` shows nothing. Every missing value is ".".
ZOLT_EXPORT std::uint32_t qjzd2s(std::int32_t width, zolt::QJChar* buffer, std::int64_t capacity,
                                 std::int64_t* length, double value);

ZOLT_EXPORT std::div_t i32div(std::int32_t numerator, std::int32_t denominator);
ZOLT_EXPORT std::int64_t intmdiv(std::int64_t numerator, std::int64_t denominator);
