/*
 * Passes named values between other modules and the runtime, which does the storing and lookup.
 * Names and texts arrive as pointer and length and become views in ViewOrUpToNul; texts go back
 * through Put, and statuses are reduced to their codes.
 */
#include "exports/named_values.h"

#include <algorithm>
#include <cstdarg>
#include <vector>

#include "runtime/process/named_values.h"
#include "runtime/process/session.h"

using zolt::QJChar;
using zolt::TextView;

namespace {

// A length below 1 means that the text ends with NUL, so an empty text can't be passed by length 0
// alone: it must be null or start with NUL.
TextView ViewOrUpToNul(const QJChar* text, std::int64_t length) {
  if (text == nullptr) return {};
  return length < 1 ? TextView(text) : TextView(text, static_cast<std::size_t>(length));
}

// Adds a final NUL and truncates the text to the buffer.
template <typename Text, typename Character>
std::int32_t Put(const Text& text, Character* buffer, std::int64_t capacity) {
  // Without room for the final NUL nothing is written.
  if (capacity < 1) return 0;
  // One place is kept for the NUL: "ABCDE" with a capacity of 4 is stored as "ABC" and 3 is
  // returned, which is the stored length and not the full one.
  const std::size_t length = text.copy(buffer, static_cast<std::size_t>(capacity - 1));
  buffer[length] = 0;
  return static_cast<std::int32_t>(length);
}

}  // namespace

std::int32_t qjnrtget(const QJChar* name, std::int64_t length, QJChar* buffer, std::int64_t capacity) {
  return Put(zolt::qjnrtget(ViewOrUpToNul(name, length)), buffer, capacity);
}
std::int32_t qjnrcget(const QJChar* name, std::int64_t length, char* buffer, std::int64_t capacity) {
  // The text is encoded before it is truncated, so capacity and result count encoded characters,
  // not those of the original text.
  return Put(zolt::SessionTranscoder().Encode(zolt::qjnrtget(ViewOrUpToNul(name, length))), buffer, capacity);
}
double qjnrdget(const QJChar* name, std::int64_t length, double fallback) {
  return zolt::qjnrdget(ViewOrUpToNul(name, length), fallback);
}
std::int64_t qjnrlget(const QJChar* name, std::int64_t length, std::int64_t fallback) {
  return zolt::qjnrlget(ViewOrUpToNul(name, length), fallback);
}

std::uint32_t qjnrdset(const QJChar* name, std::int64_t length, double value) {
  return zolt::qjnrdset(ViewOrUpToNul(name, length), value).Code();
}
std::uint32_t qjnrlset(const QJChar* name, std::int64_t length, std::int64_t value) {
  return zolt::qjnrlset(ViewOrUpToNul(name, length), value).Code();
}
std::uint32_t qjnrtset(const QJChar* name, std::int64_t length, const QJChar* text, std::int64_t textLength) {
  return zolt::qjnrtset(ViewOrUpToNul(name, length), ViewOrUpToNul(text, textLength)).Code();
}

std::int64_t qjnrstol(const QJChar* text) { return zolt::qjnrstol(ViewOrUpToNul(text, 0)); }

std::int32_t qjnrlimit(const QJChar* name, std::int64_t length, std::int32_t limit) {
  return static_cast<std::int32_t>(zolt::qjnrlimit(ViewOrUpToNul(name, length), limit));
}

std::int32_t qjnrlook(const QJChar* name, std::int64_t length, std::int32_t fallback, ...) {
  std::vector<zolt::Keyword> keywords;
  std::va_list pairs;
  va_start(pairs, fallback);
  // A value is read only after a keyword that isn't null, so the closing null must be passed as a
  // pointer and has no value after it.
  while (const QJChar* const keyword = va_arg(pairs, const QJChar*)) {
    keywords.emplace_back(keyword, va_arg(pairs, std::int32_t));
  }
  va_end(pairs);
  return zolt::qjnrlook(ViewOrUpToNul(name, length), fallback, keywords);
}
