// Decimal representation of numbers: shortest digits, rounding and layout.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <string_view>

namespace zolt {

// Maximum number of decimals in the shortest representation of a double.
inline constexpr int kMostDecimals = 400;

// Buffer for the text of a number. It is large enough for the longest text of any format, so callers needn't
// check the size.
class NumberText {
 public:
  std::string_view View() const { return {text, size}; }
  std::size_t Size() const { return size; }
  void Clear() { size = 0; }

  void Add(char character) { text[size++] = character; }
  void Add(std::string_view part) {
    std::memcpy(text + size, part.data(), part.size());
    size += part.size();
  }
  void Fill(std::size_t count, char character) {
    std::memset(text + size, character, count);
    size += count;
  }
  void AddInteger(std::int64_t value);
  void AddDigits(std::uint64_t value, int count);  // with leading zeros

 private:
  char text[1024];
  std::size_t size = 0;
};

// Decimal digits and the power of ten of the first digit. Zero has no digits.
class Decimal {
 public:
  // Finds the shortest digits that identify the number, which must be finite and not negative.
  explicit Decimal(double magnitude);

  bool IsZero() const { return count == 0; }
  int Exponent() const { return exponent; }
  int WholePlaces() const { return std::max(exponent + 1, 1); }
  void ShiftLeft(int places) { exponent += places; }

  // Rounds to the first `places` digits, with halves away from zero. Never rounds up beyond the largest
  // double, since the text must represent a finite number.
  void Round(int places);
  void RoundToDecimals(int decimals) { Round(exponent + 1 + decimals); }

  int PlainLength() const;       // 0.00123, 1230
  int ScientificLength() const;  // 1.23E-3
  void AddPlain(NumberText& text) const;
  void AddScientific(NumberText& text) const;
  // Writes exactly `decimals` decimals. The number must have been rounded to them before.
  void AddFixed(NumberText& text, int decimals, bool commas) const;

 private:
  static constexpr int kMostDigits = 17;

  void SetZero() { count = exponent = 0; }

  char digits[kMostDigits];
  int count = 0;
  int exponent = 0;
};

// Length of the exponent in a text such as 1.5E-7.
constexpr int ExponentLength(int exponent) {
  const int magnitude = exponent < 0 ? -exponent : exponent;
  return (exponent < 0) + 1 + (magnitude > 9) + (magnitude > 99);
}

}  // namespace zolt
