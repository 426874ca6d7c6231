/*
 * Works out single values for row programs: special functions, texts, keys and lookups. Texts come
 * as slices; results are written to room that the caller provides, or are a part of the argument,
 * as in Substring. Positions and lengths that a program sees count characters, by way of Skip,
 * while room is counted in bytes. A key is built by passing the result of one AddNumberToKey or
 * AddTextToKey to the next, and the finished one goes to LookUp or LookUpText.
 */
#include "host/extensions/row_language/operations.h"

#include "host/extensions/row_language/special_functions.h"

namespace zolt::programs::operations {
namespace {

// Takes up to `count` characters off the text and returns how many there were.
std::size_t Skip(Slice& text, std::size_t count, const Transcoder& encoding) {
  // In other encodings a byte counts as a character.
  if (encoding.Id() != kUtf8) {
    const std::size_t skipped = std::min(count, text.size());
    text.remove_prefix(skipped);
    return skipped;
  }
  std::size_t skipped = 0;
  // ASCII goes eight bytes at a time. With a count of 20 and a long ASCII text two rounds take 16,
  // and the loop below takes the other 4. The subtraction can't wrap, since a round needs eight
  // that are still wanted.
  for (std::uint64_t eight; count - skipped >= sizeof eight && text.size() >= sizeof eight;
       skipped += sizeof eight) {
    // Copied because the text may begin at any address, not just at multiples of eight.
    std::memcpy(&eight, text.data(), sizeof eight);
    if (eight & 0x8080808080808080) break;  // some aren't ASCII
    text.remove_prefix(sizeof eight);
  }
  for (; skipped < count && !text.empty(); ++skipped) encoding.Next(text);
  return skipped;
}

// A count from a program: what is missing or negative is none.
std::size_t CountOf(double number) {
  constexpr double kMost = 1e9;
  // NaN fails the comparison and gives 0, as 0.5 does; 2.7 gives 2. The limit comes before the
  // cast, which is undefined for numbers that the integer type can't hold.
  return number >= 1 ? static_cast<std::size_t>(std::min(number, kMost)) : 0;
}

}  // namespace

double NormalProbability(double x) { return Finite(zprbnrm(x)); }
double LogGamma(double x) { return x > 0 ? Finite(zlgamma(x)) : kMissing; }

// The library returns a status here and the value through the pointer; for Trigamma it is the
// other way round. Neither is called unless x is above 0.
double Digamma(double x) {
  double result = kMissing;
  return x > 0 && zdigama(x, &result) == 0 ? Finite(result) : kMissing;
}

double Trigamma(double x) {
  std::int32_t status = 0;
  const double result = x > 0 ? ztigama(x, &status) : kMissing;
  return status == 0 ? Finite(result) : kMissing;
}

// The value may be a part of the variable itself, as Substring doesn't copy, hence memmove. The
// result leaves out blanks at the end, so it may be shorter than what was copied.
Slice KeepText(Slice x, Buffer variable, const Transcoder& encoding) {
  const Slice kept = encoding.Cut(x, variable.size);
  if (!kept.empty()) std::memmove(variable.data, kept.data(), kept.size());
  return TrimRight({variable.data, kept.size()});
}

void StoreText(Cell cell, Slice value, const Transcoder& encoding) {
  const Slice kept = encoding.Cut(value, cell.length);
  if (!kept.empty()) std::memmove(cell.data, kept.data(), kept.size());
  // A cell has no length of its own, so blanks fill it: "ab" in a cell of 5 bytes is followed by
  // three.
  std::memset(cell.data + kept.size(), ' ', cell.length - kept.size());
}

// What exceeds the room is cut, first from y: "abc" and "def" in 5 bytes give "abcde". In a chain
// of joins x may already stand at the start of the result and stays there. As x is written first,
// y mustn't lie where x goes.
Slice Join(Slice x, Slice y, Buffer result, const Transcoder& encoding) {
  const Slice start = encoding.Cut(x, result.size);
  const Slice rest = encoding.Cut(y, result.size - start.size());
  if (start.data() != result.data) std::copy(start.begin(), start.end(), result.data);
  std::copy(rest.begin(), rest.end(), result.data + start.size());
  return {result.data, start.size() + rest.size()};
}

// The result needs room for all bytes of x, as nothing is cut here or in Lower.
Slice Upper(Slice x, Buffer result, const Transcoder& encoding) {
  std::copy(x.begin(), x.end(), result.data);
  UpperCaseText({result.data, x.size()}, encoding.Id());
  return {result.data, x.size()};
}

Slice Lower(Slice x, Buffer result, const Transcoder& encoding) {
  std::copy(x.begin(), x.end(), result.data);
  LowerCaseText({result.data, x.size()}, encoding.Id());
  return {result.data, x.size()};
}

// Counts from 1 and copies nothing. For "abcdef", 3 and 2 the first Skip leaves "cdef", the second
// "ef", and 4 - 2 = 2 bytes give "cd". A start below 1 or beyond the end gives an empty text, and
// a count that is too large ends with the text.
Slice Substring(Slice x, double from, double count, const Transcoder& encoding) {
  const std::size_t start = CountOf(from);
  if (start == 0) return {};
  Skip(x, start - 1, encoding);
  Slice rest = x;
  Skip(rest, CountOf(count), encoding);
  return x.substr(0, x.size() - rest.size());
}

double Length(Slice x, const Transcoder& encoding) {
  x = TrimRight(x);
  // There are never more characters than bytes, so this count reaches the end.
  return static_cast<double>(Skip(x, x.size(), encoding));
}

double Index(Slice x, Slice part, const Transcoder& encoding) {
  if (part.empty()) return 0;
  // Its time grows with the length of the texts, not with their product.
  const void* const found = memmem(x.data(), x.size(), part.data(), part.size());
  if (!found) return 0;
  // The search gives a byte offset, but programs count characters: after one UTF-8 letter of two
  // bytes the place is 2, not 3.
  Slice before(x.data(), static_cast<std::size_t>(static_cast<const char*>(found) - x.data()));
  return static_cast<double>(Skip(before, before.size(), encoding)) + 1;
}

Slice AddNumberToKey(Slice key, double value, Buffer result) {
  const std::uint64_t bits = KeyOf(value);
  if (!key.empty()) std::memmove(result.data, key.data(), key.size());
  std::memcpy(result.data + key.size(), &bits, sizeof bits);
  return {result.data, key.size() + sizeof bits};
}

// The length goes before the bytes, so "a", "bc" and "ab", "c" make different keys. Blanks at the
// end are dropped first, so that they make no difference to a lookup.
Slice AddTextToKey(Slice key, Slice value, Buffer result) {
  value = TrimRight(value);
  const auto length = static_cast<std::uint32_t>(value.size());
  if (!key.empty()) std::memmove(result.data, key.data(), key.size());
  std::memcpy(result.data + key.size(), &length, kKeyHeader);
  std::copy(value.begin(), value.end(), result.data + key.size() + kKeyHeader);
  return {result.data, key.size() + kKeyHeader + value.size()};
}

// The row is only read; the cast is there because a cell takes a pointer to writable bytes. A key
// without a row gives a missing number, or an empty text in LookUpText.
double LookUp(Slice key, const LinkedValue& value) {
  const char* row = value.index->Find(key);
  return row == nullptr ? kMissing : Load({const_cast<char*>(row) + value.offset, sizeof(double)});
}

Slice LookUpText(Slice key, const LinkedValue& value) {
  const char* row = value.index->Find(key);
  if (row == nullptr) return {};
  return LoadText({const_cast<char*>(row) + value.offset, static_cast<std::size_t>(value.length)});
}

Slice TextOfNumber(double x, Buffer result) {
  NumberToText(x, std::span(result.data, kNumberWidth));
  return Left({result.data, kNumberWidth});
}

// The whole width of the field is written and returned, so the result must have that much room;
// its size isn't asked.
Slice PutNumber(double x, const Field& field, Buffer result) {
  field.format->Write(x, std::span(result.data, field.width));
  return {result.data, field.width};
}

Slice PutText(Slice x, const Field& field, Buffer result) {
  field.format->Write(x, std::span(result.data, field.width));
  return {result.data, field.width};
}

}  // namespace zolt::programs::operations
