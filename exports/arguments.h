// Conversions for arguments of exported functions.
#pragma once

#include <cstdint>

#include "host/api/text.h"

namespace zolt {

// Empty texts may be passed as null, or with a negative length.
inline TextView View(const QJChar* text, std::int64_t length) {
  return text != nullptr && length > 0 ? TextView(text, static_cast<std::size_t>(length)) : TextView();
}

// Optional outputs may be null.
template <typename Value>
void Store(Value* output, Value value) {
  if (output) *output = value;
}

}  // namespace zolt
