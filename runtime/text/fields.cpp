/*
 * Moves and writes characters in buffers that callers provide; both functions return the number of
 * characters written before any padding or NUL.
 */
#include "runtime/text/fields.h"

#include <algorithm>
#include <charconv>
#include <string>

using namespace zolt;

std::int64_t qjzsmov(const QJChar* source, std::int64_t length, QJChar* target, std::int64_t capacity) {
  // A capacity of -8 gives room 7, which leaves a place for the NUL even if the text is cut.
  const std::int64_t room = capacity < 0 ? -capacity - 1 : capacity;
  const std::int64_t copied = source ? std::clamp<std::int64_t>(length, 0, room) : 0;
  // The two may overlap.
  if (copied > 0) std::char_traits<QJChar>::move(target, source, static_cast<std::size_t>(copied));
  if (capacity < 0) {
    target[copied] = 0;
  } else {
    std::fill(target + copied, target + room, U' ');
  }
  return copied;
}

std::int32_t qjzitos(std::int32_t value, QJChar* target) {
  char digits[12];
  const char* const end = std::to_chars(digits, std::end(digits), value).ptr;
  std::copy<const char*>(digits, end, target);
  return static_cast<std::int32_t>(end - digits);
}
