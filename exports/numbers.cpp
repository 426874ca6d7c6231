/*
 * Converts integers and floating-point numbers from and to text in caller-supplied buffers. The
 * integer readers share ReadInteger, which stops at the first character that is no digit of the
 * base. The writers format into a local text first and pass it to Store, which copies it whole or
 * not at all.
 */
#include "exports/numbers.h"

#include <algorithm>
#include <charconv>
#include <string_view>

#include "exports/arguments.h"
#include "host/api/formats.h"
#include "host/api/missing.h"

namespace zolt {
namespace {

// Returns 16 for other characters. That is not below either base in use, so the same comparison
// ends a decimal and a hexadecimal number.
int DigitValue(QJChar character) {
  if (character >= '0' && character <= '9') return static_cast<int>(character - '0');
  if (character >= 'A' && character <= 'F') return static_cast<int>(character - 'A') + 10;
  if (character >= 'a' && character <= 'f') return static_cast<int>(character - 'a') + 10;
  return 16;
}

// Reads "-12x" in base 10 as -12 with 3 characters used, since the sign counts. Blanks are not
// skipped, and after a failure both outputs are unchanged.
template <typename Integer>
std::uint32_t ReadInteger(TextView text, int base, std::int64_t* used, Integer* value) {
  const bool negative = text.starts_with('-');
  const std::size_t first = negative || text.starts_with('+');
  std::size_t next = first;
  Integer read = 0;
  for (; next < text.size() && DigitValue(text[next]) < base; ++next) {
    const int digit = DigitValue(text[next]);
    // Digits of negative numbers are subtracted one by one, so that -2147483648 can be read
    // although 2147483648 doesn't fit in 32 bits. For an unsigned type a minus sign therefore
    // fails at the first digit other than 0.
    if (__builtin_mul_overflow(read, base, &read) ||
        __builtin_add_overflow(read, negative ? -digit : digit, &read)) {
      return QJ_E_NOT_A_NUMBER.Code();
    }
  }
  // Catches an empty text and a sign without digits.
  if (next == first) return QJ_E_NOT_A_NUMBER.Code();
  *used = static_cast<std::int64_t>(next);
  *value = read;
  return 0;
}

// The buffer is left unchanged if the text doesn't fit. `length` may be null.
std::uint32_t Store(std::string_view text, QJChar* buffer, std::int64_t capacity, std::int64_t* length) {
  const bool fits = static_cast<std::int64_t>(text.size()) <= capacity;
  if (fits) std::copy(text.begin(), text.end(), buffer);
  if (length) *length = fits ? static_cast<std::int64_t>(text.size()) : 0;
  return fits ? 0 : QJ_E_NUMBER_TOO_WIDE.Code();
}

template <typename Integer>
std::uint32_t StoreInteger(Integer value, int base, QJChar* buffer, std::int64_t capacity,
                           std::int64_t* length) {
  // The longest text is the smallest 64-bit number with 20 characters, so the conversion can't run
  // out of room.
  char digits[24];
  char* const end = std::to_chars(digits, std::end(digits), value, base).ptr;
  // Hexadecimal digits come in lower case: 255 gives "ff", which becomes "FF".
  std::transform(digits, end, digits, [](char digit) { return digit >= 'a' ? digit - 'a' + 'A' : digit; });
  return Store({digits, end}, buffer, capacity, length);
}

}  // namespace
}  // namespace zolt

using namespace zolt;

std::uint32_t qjzs2i(const QJChar* text, std::int64_t length, std::int32_t, std::int64_t* used,
                     std::int32_t* value) {
  return ReadInteger(View(text, length), 10, used, value);
}

std::uint32_t qjzs2l(const QJChar* text, std::int64_t length, std::int32_t, std::int64_t* used,
                     std::int64_t* value) {
  return ReadInteger(View(text, length), 10, used, value);
}

std::uint32_t qjzh2i(const QJChar* text, std::int64_t length, std::int64_t* used, std::int32_t* value) {
  std::uint32_t bits = 0;
  // Read as unsigned, so that all 32 bits can be given: "FFFFFFFF" becomes -1 instead of failing
  // as too large.
  const std::uint32_t status = ReadInteger(View(text, length), 16, used, &bits);
  if (status == 0) *value = static_cast<std::int32_t>(bits);
  return status;
}

std::uint32_t qjzs2d(const QJChar* text, std::int64_t length, std::int64_t* used, double* value) {
  const auto number = TextToNumber(View(text, length));
  if (!number) return QJ_E_NOT_A_NUMBER.Code();
  *used = length;
  *value = *number;
  return 0;
}

std::uint32_t qjzi2s(std::int32_t value, QJChar* buffer, std::int64_t capacity, std::int64_t* length) {
  return StoreInteger(value, 10, buffer, capacity, length);
}

std::uint32_t qjzl2s(std::int64_t value, QJChar* buffer, std::int64_t capacity, std::int64_t* length) {
  return StoreInteger(value, 10, buffer, capacity, length);
}

std::int32_t qjzitos(std::int32_t value, QJChar* target) {
  // Length of "-2147483648". The target must have this room, as no capacity is passed.
  constexpr std::int64_t kLongest = 11;
  std::int64_t length = 0;
  (void)StoreInteger(value, 10, target, kLongest, &length);  // always fits
  return static_cast<std::int32_t>(length);
}

std::uint32_t qjzi2h(std::int32_t value, QJChar* buffer, std::int64_t capacity, std::int64_t* length) {
  // The cast writes the bits of negative numbers instead of a minus sign: -1 gives "FFFFFFFF",
  // which qjzh2i reads back as -1.
  return StoreInteger(static_cast<std::uint32_t>(value), 16, buffer, capacity, length);
}

std::uint32_t qjzd2s(std::int32_t width, QJChar* buffer, std::int64_t capacity, std::int64_t* length,
                     double value) {
  constexpr int kShowsAnyNumber = 6;
  std::string text = IsMissing(value) ? "." : NumberToText(value, width);
  // An empty text or a leading asterisk counts as not shown. A width of 2 is then retried with 6,
  // so the text can be longer than `width`, and the capacity has to allow for that.
  if (text.empty() || text[0] == '*') text = NumberToText(value, std::max(width, kShowsAnyNumber));
  return Store(text, buffer, capacity, length);
}

// Rounds toward zero: -7 and 2 give quotient -3 and remainder -1. The denominator must not be 0.
std::div_t i32div(std::int32_t numerator, std::int32_t denominator) {
  return std::div(numerator, denominator);
}

std::int64_t intmdiv(std::int64_t numerator, std::int64_t denominator) { return numerator / denominator; }
