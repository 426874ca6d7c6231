// Named values for other modules, like those of runtime/process/named_values.h. Names without a length end
// with NUL.
#pragma once

#include <cstdint>

#include "host/api/export.h"
#include "host/api/text.h"

// Return the length of the text, which is truncated to the buffer and terminated by NUL.
ZOLT_EXPORT std::int32_t qjnrtget(const zolt::QJChar* name, std::int64_t length, zolt::QJChar* buffer,
                                  std::int64_t capacity);
ZOLT_EXPORT std::int32_t qjnrcget(const zolt::QJChar* name, std::int64_t length, char* buffer,
                                  std::int64_t capacity);
ZOLT_EXPORT double qjnrdget(const zolt::QJChar* name, std::int64_t length, double fallback);
ZOLT_EXPORT std::int64_t qjnrlget(const zolt::QJChar* name, std::int64_t length, std::int64_t fallback);

ZOLT_EXPORT std::uint32_t qjnrdset(const zolt::QJChar* name, std::int64_t length, double value);
ZOLT_EXPORT std::uint32_t qjnrlset(const zolt::QJChar* name, std::int64_t length, std::int64_t value);
ZOLT_EXPORT std::uint32_t qjnrtset(const zolt::QJChar* name, std::int64_t length, const zolt::QJChar* text,
                                   std::int64_t textLength);

ZOLT_EXPORT std::int64_t qjnrstol(const zolt::QJChar* text);
ZOLT_EXPORT std::int32_t qjnrlimit(const zolt::QJChar* name, std::int64_t length, std::int32_t limit);
// Expects further pairs of a NUL-terminated keyword and its 32-bit value, and a null pointer at the end.
ZOLT_EXPORT std::int32_t qjnrlook(const zolt::QJChar* name, std::int64_t length, std::int32_t fallback, ...);
