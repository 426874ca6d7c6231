// What functions for other modules share.
#pragma once

namespace zolt {

// Outputs that callers may leave out are null.
template <typename Value>
void Store(Value* output, Value value) {
  if (output) *output = value;
}

}  // namespace zolt
