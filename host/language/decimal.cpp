/*
 * Builds numbers as decimal text in a buffer of fixed size. A Decimal keeps the significant digits
 * of a magnitude and the power of ten of the first one; Round shortens them, the length functions
 * tell in advance how much room a notation takes, and the Add functions write it into a
 * NumberText.
 */
#include "host/language/decimal.h"

#include <charconv>

namespace zolt {

void NumberText::AddInteger(std::int64_t value) {
  size = static_cast<std::size_t>(std::to_chars(text + size, std::end(text), value).ptr - text);
}

// Fills the places from the right: 5 with count 2 gives 05. Digits beyond `count` are lost, so 123
// gives 23.
void NumberText::AddDigits(std::uint64_t value, int count) {
  for (int place = count - 1; place >= 0; --place, value /= 10) {
    text[size + static_cast<std::size_t>(place)] = static_cast<char>('0' + value % 10);
  }
  size += static_cast<std::size_t>(count);
}

Decimal::Decimal(double magnitude) {
  if (magnitude == 0) return;
  char text[32];  // d.ddde+xx
  // Without a precision, to_chars writes the fewest digits that identify the value: 1250 is
  // 1.25e+03, stored as digits 125 and exponent 3. The magnitude must be finite and not negative.
  const char* const end = std::to_chars(text, std::end(text), magnitude, std::chars_format::scientific).ptr;
  const char* next = text;
  for (; *next != 'e'; ++next) {
    if (*next != '.') digits[count++] = *next;
  }
  // from_chars accepts a minus but no plus, so the plus is skipped.
  next += next[1] == '+' ? 2 : 1;
  std::from_chars(next, end, exponent);
}

// Rounds to a number of significant digits. For 996 and 2 places the nines are removed, a single 1
// remains and the exponent grows, which gives 1000.
void Decimal::Round(int places) {
  if (places >= count) return;
  if (places < 0) return SetZero();
  const Decimal exact = *this;
  count = places;
  if (exact.digits[places] >= '5') {
    while (count > 0 && digits[count - 1] == '9') --count;
    if (count == 0) {
      digits[count++] = '1';
      ++exponent;
    } else {
      ++digits[count - 1];
    }
    constexpr std::string_view kLargest = "17976931348623157";
    // Rounding up must not exceed the largest double, or the text couldn't be read back. In this
    // case the digits are cut off instead.
    if (exponent == 308 && std::string_view(digits, static_cast<std::size_t>(count)) > kLargest) {
      *this = exact;
      count = places;
    }
  }
  while (count > 0 && digits[count - 1] == '0') --count;
  if (count == 0) SetZero();
}

int Decimal::PlainLength() const {
  // 0.0125 has exponent -2 and 3 digits, which makes 1 + 2 + 3 = 6 characters.
  if (exponent < 0) return 1 - exponent + count;
  return count > exponent + 1 ? count + 1 : exponent + 1;
}

int Decimal::ScientificLength() const {
  return IsZero() ? 1 : count + (count > 1) + 1 + ExponentLength(exponent);
}

void Decimal::AddPlain(NumberText& text) const { AddFixed(text, std::max(count - 1 - exponent, 0), false); }

void Decimal::AddScientific(NumberText& text) const {
  if (IsZero()) return text.Add('0');
  text.Add(digits[0]);
  if (count > 1) {
    text.Add('.');
    text.Add(std::string_view(digits + 1, static_cast<std::size_t>(count) - 1));
  }
  text.Add('E');
  text.AddInteger(exponent);
}

void Decimal::AddFixed(NumberText& text, int decimals, bool commas) const {
  const auto digitAt = [this](int power) {
    // Powers beyond the stored digits yield 0. Digits after the last requested decimal are dropped
    // without rounding, so Round has to be called before if that matters.
    const int place = exponent - power;
    return place >= 0 && place < count ? digits[place] : '0';
  };
  for (int power = WholePlaces() - 1; power >= 0; --power) {
    text.Add(digitAt(power));
    if (commas && power > 0 && power % 3 == 0) text.Add(',');
  }
  if (decimals > 0) text.Add('.');
  for (int power = -1; power >= -decimals; --power) text.Add(digitAt(power));
}

}  // namespace zolt
