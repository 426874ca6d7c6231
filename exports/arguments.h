// How functions for other modules take their arguments.
#pragma once

#include <cstdint>

#include "host/api/text.h"

namespace zolt {

// Texts without characters may come as null, or with a negative length.
inline TextView View(const QJChar* text, std::int64_t length) {
  return text != nullptr && length > 0 ? TextView(text, static_cast<std::size_t>(length)) : TextView();
}

// Outputs that callers may leave out are null.
template <typename Value>
void Store(Value* output, Value value) {
  if (output) *output = value;
}

}  // namespace zolt
