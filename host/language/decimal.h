// Decimal digits of numbers: how many are needed, how they are rounded and laid out.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <string_view>

namespace zolt {

// The fewest digits that tell a double from all others end before that many decimals.
inline constexpr int kMostDecimals = 400;

// The text of one number. It holds the longest that any format writes, so no layout checks for room.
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
  void AddDigits(std::uint64_t value, int count);  // with zeros in front

 private:
  char text[1024];
  std::size_t size = 0;
};

// Digits and the power of ten of the first one. Zero has no digits.
class Decimal {
 public:
  // The fewest digits that read back as the number, which is finite and not negative.
  explicit Decimal(double magnitude);

  bool IsZero() const { return count == 0; }
  int Exponent() const { return exponent; }
  int WholePlaces() const { return std::max(exponent + 1, 1); }
  void ShiftLeft(int places) { exponent += places; }

  // Keeps the first `places` digits and rounds halves away from zero. Never rounds up past the largest
  // double: the text must read back as a finite number.
  void Round(int places);
  void RoundToDecimals(int decimals) { Round(exponent + 1 + decimals); }

  int PlainLength() const;       // 0.00123, 1230
  int ScientificLength() const;  // 1.23E-3
  void AddPlain(NumberText& text) const;
  void AddScientific(NumberText& text) const;
  // With exactly that many decimals, to which the number was rounded before.
  void AddFixed(NumberText& text, int decimals, bool commas) const;

 private:
  static constexpr int kMostDigits = 17;

  void SetZero() { count = exponent = 0; }

  char digits[kMostDigits];
  int count = 0;
  int exponent = 0;
};

// Characters of the exponent in the form 1.5E-7.
constexpr int ExponentLength(int exponent) {
  const int magnitude = exponent < 0 ? -exponent : exponent;
  return (exponent < 0) + 1 + (magnitude > 9) + (magnitude > 99);
}

}  // namespace zolt
