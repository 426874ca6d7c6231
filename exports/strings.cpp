/*
 * Gives other modules plain functions for texts and memory that take raw pointers and lengths, and
 * hands the work to the standard library and the module's own text functions. Functions that build
 * a text in a target decode its capacity with TargetOf, copy as much as fits and let EndField pad
 * or terminate it. Searches turn a missing match into -1, and memory comparisons are reduced to a
 * sign. No state is kept between calls.
 */
#include "exports/strings.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <new>
#include <span>

#include "exports/arguments.h"
#include "host/api/language.h"
#include "runtime/text/strings.h"

using zolt::QJChar;
using zolt::TextView;
using zolt::View;

namespace {

std::span<QJChar> Writable(QJChar* text, std::int64_t length) {
  return {text, static_cast<std::size_t>(std::max<std::int64_t>(length, 0))};
}

// A capacity of -(n + 1) means n characters and a final NUL, other values a field that is padded with blanks.
std::span<QJChar> TargetOf(QJChar* target, std::int64_t capacity) {
  // -11 gives 10 characters; -1 leaves room for the NUL alone.
  return Writable(target, capacity < 0 ? -capacity - 1 : capacity);
}
std::int64_t EndField(std::span<QJChar> room, std::int64_t capacity, std::size_t used) {
  if (capacity < 0) {
    // `used` can equal the size of the room. Then the NUL goes just behind the span, in the place
    // that the negative capacity has counted.
    room.data()[used] = 0;
  } else {
    std::ranges::fill(room.subspan(used), U' ');
  }
  return static_cast<std::int64_t>(used);
}

std::span<const unsigned char> Bytes(const void* data, std::int64_t count) {
  const bool isEmpty = data == nullptr || count < 1;
  return {static_cast<const unsigned char*>(data), isEmpty ? 0 : static_cast<std::size_t>(count)};
}

template <typename Mapping>
void Map(QJChar* text, std::int64_t length, Mapping mapping) {
  std::transform(text, text + std::max<std::int64_t>(length, 0), text, mapping);
}

// The index of the first element that passes the test, or -1.
template <typename Range, typename Test>
std::int64_t PlaceOf(const Range& range, Test test) {
  const auto found = std::find_if(range.begin(), range.end(), test);
  return found == range.end() ? -1 : found - range.begin();
}

std::int64_t Place(std::size_t found) {
  return found == TextView::npos ? -1 : static_cast<std::int64_t>(found);
}

// `memcmp` and `compare` promise only the sign of their result, while callers get exactly -1, 0 or
// 1.
std::int32_t Sign(std::int32_t difference) { return (difference > 0) - (difference < 0); }

}  // namespace

std::int64_t skStrLen(const char* text) { return text ? static_cast<std::int64_t>(std::strlen(text)) : 0; }
std::int64_t skStrTLen(const QJChar* text) {
  return text ? static_cast<std::int64_t>(TextView(text).size()) : 0;
}

void skStrCpy(const char* source, char* target) {
  if (target != nullptr) std::strcpy(target, source ? source : "");
}
void skStrTCpy(const QJChar* source, QJChar* target) {
  // One more character than the length copies the NUL too; for a null source that is the only one.
  if (target != nullptr) std::copy_n(source ? source : U"", skStrTLen(source) + 1, target);
}

void skStrUp(char* text, std::int64_t length) {
  for (char& c : std::span(text, std::max<std::int64_t>(length, 0)))
    c -= c >= 'a' && c <= 'z' ? 'a' - 'A' : 0;
}
void skStrLow(char* text, std::int64_t length) {
  for (char& c : std::span(text, std::max<std::int64_t>(length, 0)))
    c += c >= 'A' && c <= 'Z' ? 'a' - 'A' : 0;
}

void skMemSet(void* target, std::int32_t value, std::int64_t count) {
  if (count > 0) std::memset(target, value, static_cast<std::size_t>(count));
}
void skMemTSet(QJChar* target, QJChar value, std::int64_t count) { std::fill_n(target, count, value); }

void* skMemCpy(const void* source, void* target, std::int64_t count) {
  return skMemSCpy(source, target, count);
}
void* skMemSCpy(const void* source, void* target, std::int64_t count) {
  return count > 0 ? std::memmove(target, source, static_cast<std::size_t>(count)) : target;
}
void* skMemDup(const void* source, std::int64_t count, zolt::QJPool* pool) {
  // A count of 0 passes: it asks the pool for 0 bytes and returns the pool's pointer.
  if (source == nullptr || pool == nullptr || count < 0) return nullptr;
  try {
    return skMemSCpy(source, pool->allocate(static_cast<std::size_t>(count)), count);
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

std::int32_t skMemCmp(const void* a, const void* b, std::int64_t count) {
  return count > 0 ? Sign(std::memcmp(a, b, static_cast<std::size_t>(count))) : 0;
}
std::int32_t skWMemCmp(const QJChar* a, const QJChar* b, std::int64_t count) {
  return Sign(View(a, count).compare(View(b, count)));
}

std::int32_t skMemNot(std::int32_t value, const void* data, std::int64_t count) {
  // Looks for a counterexample: an empty area has none, so the scan gives -1 and the result is 1.
  return skMemNScan(data, count, value) < 0;
}
std::int32_t skMemTNot(QJChar value, const QJChar* data, std::int64_t count) {
  return skMemTNScan(data, count, value) < 0;
}
std::int64_t skMemScan(const void* data, std::int64_t count, std::int32_t value) {
  // Only the low byte of the value counts: 0x141 finds the byte 0x41.
  return PlaceOf(Bytes(data, count),
                 [value](unsigned char c) { return c == static_cast<unsigned char>(value); });
}
std::int64_t skMemNScan(const void* data, std::int64_t count, std::int32_t value) {
  return PlaceOf(Bytes(data, count),
                 [value](unsigned char c) { return c != static_cast<unsigned char>(value); });
}
std::int64_t skMemTNScan(const QJChar* data, std::int64_t count, QJChar value) {
  return Place(View(data, count).find_first_not_of(value));
}

void ANDBytes(const std::uint8_t* a, const std::uint8_t* b, std::uint8_t* target, std::int32_t count) {
  for (std::int32_t i = 0; i < count; ++i) target[i] = a[i] & b[i];
}
void ORBytes(const std::uint8_t* a, const std::uint8_t* b, std::uint8_t* target, std::int32_t count) {
  for (std::int32_t i = 0; i < count; ++i) target[i] = a[i] | b[i];
}
void XORBytes(const std::uint8_t* a, const std::uint8_t* b, std::uint8_t* target, std::int32_t count) {
  for (std::int32_t i = 0; i < count; ++i) target[i] = a[i] ^ b[i];
}
void NOTBytes(const std::uint8_t* source, std::uint8_t* target, std::int32_t count) {
  for (std::int32_t i = 0; i < count; ++i) target[i] = static_cast<std::uint8_t>(~source[i]);
}

std::uint32_t skUnsup() { return zolt::QJ_E_NOT_SUPPORTED.Code(); }

std::int64_t qjzscat(QJChar* target, std::int64_t capacity, std::int32_t separator, std::int32_t count, ...) {
  constexpr std::int32_t kNoSeparator = 65535;
  const std::span<QJChar> room = TargetOf(target, capacity);
  std::size_t used = 0;
  // `copy` takes at most the remaining room, so once the target is full, later chunks add nothing
  // while their arguments are still read.
  const auto append = [&](TextView chunk) { used += chunk.copy(room.data() + used, room.size() - used); };

  std::va_list chunks;
  va_start(chunks, count);
  for (std::int32_t i = 0; i < count; ++i) {
    const QJChar* const text = va_arg(chunks, const QJChar*);
    // Variable arguments aren't converted to the expected type, so callers must pass each length
    // as a 64-bit integer and not as a plain `int`.
    const std::int64_t length = va_arg(chunks, std::int64_t);
    const auto between = static_cast<QJChar>(separator);
    // Empty chunks still get their separator: "ab", "" and "c" with a comma give "ab,,c", and at a
    // capacity of -5 "ab,," with the result 4.
    if (i > 0 && separator != kNoSeparator) append(TextView(&between, 1));
    append(View(text, length));
  }
  va_end(chunks);
  return EndField(room, capacity, used);
}

std::int64_t qjzsmov(const QJChar* source, std::int64_t length, QJChar* target, std::int64_t capacity) {
  const std::span<QJChar> room = TargetOf(target, capacity);
  const TextView text = View(source, length).substr(0, room.size());
  std::char_traits<QJChar>::move(target, text.data(), text.size());  // the two may overlap
  return EndField(room, capacity, text.size());
}

std::int64_t qjzsndx(const QJChar* text, std::int64_t length, const QJChar* pattern,
                     std::int64_t patternLength) {
  // An empty pattern would be found at 0 even in an empty text; this check gives -1 instead.
  return length < 1 ? -1 : Place(View(text, length).find(View(pattern, patternLength)));
}
std::int64_t qjzspos(const QJChar* text, std::int64_t length, QJChar character) {
  return Place(View(text, length).find(character));
}

std::int64_t qjzstrp(const QJChar* text, std::int64_t length) { return qjzsStripBlanks(text, length, 0); }
std::int64_t qjzsStripBlanks(const QJChar* text, std::int64_t length, std::int32_t mode) {
  TextView rest = zolt::TrimRight(View(text, length));
  // Mode 2 excludes the control characters up to the carriage return and 0x85, so tabs and line
  // breaks stop the trimming. The text "ab", line feed, blank has the length 3 in modes 0 and 2,
  // but 2 in mode 1.
  const auto isBlank = [mode](QJChar c) {
    return zolt::IsSpace(c) && (mode != 2 || (c > '\r' && c != 0x85));
  };
  while (mode != 0 && !rest.empty() && isBlank(rest.back())) rest.remove_suffix(1);
  return static_cast<std::int64_t>(rest.size());
}

void qjzsjls(QJChar* field, std::int32_t length, QJChar mode, std::int32_t* textLength, std::int32_t* start) {
  const TextView trimmed = zolt::TrimRight(View(field, length));
  const std::size_t before = std::min(trimmed.find_first_not_of(U' '), trimmed.size());
  // Needs its own copy, since the field is filled with blanks before the text is written back.
  const zolt::Text text(trimmed.substr(before));
  // In a field of 8 with "ab" after two blanks, `spare` is 6: R starts the text at 6, C at 3 and L
  // at 0. If `spare` is odd, centring leaves the extra blank on the right.
  const std::size_t spare = text.empty() ? 0 : static_cast<std::size_t>(length) - text.size();
  std::size_t after = before;
  switch (zolt::UpperCase(mode)) {
    case 'L': after = 0; break;
    case 'R': after = spare; break;
    case 'C': after = spare / 2; break;
    default: break;
  }
  // Other modes leave the field alone, but length and start are still reported.
  if (after != before) {
    std::fill_n(field, length, U' ');
    text.copy(field + after, text.size());
  }
  if (textLength != nullptr) *textLength = static_cast<std::int32_t>(text.size());
  if (start != nullptr) *start = static_cast<std::int32_t>(after);
}

std::int32_t Stringjl(char* field, std::int32_t length) {
  char* const end = field + std::max(length, 0);
  // For "  abc" the text starts at 2, moves to the front and is followed by two blanks. In a field
  // of blanks the search ends at `end`, so the result is the whole length.
  char* const text = std::find_if(field, end, [](char byte) { return byte != ' '; });
  std::fill(std::copy(text, end, field), end, ' ');
  return static_cast<std::int32_t>(text - field);
}

std::int32_t qjzsCompare(const QJChar* a, std::int64_t aLength, const QJChar* b, std::int64_t bLength) {
  return View(a, aLength) == View(b, bLength);
}
std::int32_t qjzsCompareNorm(const QJChar* a, std::int64_t aLength, const QJChar* b, std::int64_t bLength) {
  return std::ranges::equal(View(a, aLength), View(b, bLength), {}, zolt::LowerCase, zolt::LowerCase);
}
std::int32_t qjzseqn(const QJChar* a, std::int64_t aLength, const QJChar* b, std::int64_t bLength) {
  return aLength == bLength && zolt::IsSameName(View(a, aLength), View(b, bLength));
}
std::int32_t qjzsncmp(const QJChar* a, std::int64_t aLength, const QJChar* b, std::int64_t bLength) {
  return zolt::qjzsncmp(View(a, aLength), View(b, bLength));
}

void qjzstlo(QJChar* text, std::int64_t length) { Map(text, length, zolt::LowerCase); }
void qjzstup(QJChar* text, std::int64_t length) { Map(text, length, zolt::UpperCase); }
void qjzstmin(QJChar* text, std::int64_t length) {
  // Takes one fixed member of the character's case class, so variants beyond a pair of upper and
  // lower case also become the same character.
  Map(text, length, [](QJChar c) { return zolt::CaseClassOf(c).first; });
}
void qjzstmax(QJChar* text, std::int64_t length) {
  Map(text, length, [](QJChar c) { return zolt::CaseClassOf(c).last; });
}
