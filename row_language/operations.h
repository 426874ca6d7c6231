// The operations of the row language. They are total functions: any result that isn't a finite number is
// missing.
#pragma once

#include <algorithm>
#include <bit>
#include <cfloat>
#include <cmath>
#include <cstring>
#include <string_view>
#include <vector>

#include "host/api/calendar.h"
#include "host/api/formats.h"
#include "host/api/language.h"
#include "host/api/missing.h"
#include "row_language/constant_table.h"
#include "row_language/linked_tables.h"

namespace zolt::programs {

// A view of a text in a row, constant, variable or buffer. An empty text without an address has no result,
// like the number kNoResult: a lookup found no row, or a position isn't in the text.
using Slice = std::string_view;

// Length of a number that is converted to a text, in bytes.
inline constexpr std::int32_t kNumberWidth = 12;
inline constexpr std::int32_t kWholeNumberWidth = kDecimalWidth;  // the same with all digits

// Memory for a text that belongs to one variable or is shared by several instructions.
struct Buffer {
  char* data;
  std::size_t size;
};

// Output format of `put`.
struct Field {
  std::shared_ptr<const Format> format;
  std::size_t width;           // in bytes
  std::size_t characters = 0;  // maximum length of the text in characters; 0: limited by the width only
};

// The value of a column or output in one row.
struct Cell {
  char* data;
  std::size_t length;
};

// Registers of an array's elements.
struct ElementRegisters {
  double lower = 1;  // index of the first element
  std::int32_t count = 0;
  std::int32_t firstRegister = 0;
  std::vector<std::int32_t> registers;  // empty if they are consecutive
  double outside = kMissing;            // value of numbers that don't exist

  static constexpr std::int32_t kOutside = -1;
  std::int32_t Find(double index) const {
    const double place = std::trunc(index) - lower;
    if (!(place >= 0 && place < count)) return kOutside;
    const auto position = static_cast<std::int32_t>(place);
    return registers.empty() ? firstRegister + position : registers[static_cast<std::size_t>(position)];
  }
};

// Operand for the elements of a numeric array.
struct NumberArray {
  const ElementRegisters& places;
  double* numbers;   // points to register 0
  bool& wasOutside;  // set when an element outside the bounds is read
};

// Operand for the elements of a text array.
struct TextArray {
  const ElementRegisters& places;
  Slice* texts;
  const Buffer* buffers;  // a variable's buffer has the number of its register
  bool& wasOutside;
};

namespace operations {

inline double Finite(double value) { return std::abs(value) <= DBL_MAX ? value : kMissing; }

inline double Copy(double x) { return x; }
inline double MarkMissing(double x) { return IsMissing(x) ? kNoResult : x; }
inline double Add(double x, double y) { return Finite(x + y); }
inline double Subtract(double x, double y) { return Finite(x - y); }
inline double Multiply(double x, double y) { return Finite(x * y); }
inline double Divide(double x, double y) { return Finite(x / y); }
inline double Negate(double x) { return Finite(-x); }
inline double Power(double x, double y) {
  if (y == 2) return Multiply(x, x);  // the most frequent exponent, without a call
  return IsMissing(x) || IsMissing(y) ? kMissing : Finite(std::pow(x, y));
}

// These ignore missing values.
inline double AddSkipping(double x, double y) {
  return IsMissing(x) ? Finite(y) : IsMissing(y) ? x : Finite(x + y);
}
inline double OrZero(double x) { return IsMissing(x) ? 0 : x; }
inline double IfPresent(double x, double value) { return IsMissing(x) ? 0 : value; }
inline double Choose(double condition, double x, double y) {
  return condition != 0 && !IsMissing(condition) ? x : y;
}
inline double Minimum(double x, double y) { return IsMissing(x) ? Finite(y) : y < x ? y : x; }
inline double Maximum(double x, double y) { return IsMissing(x) ? Finite(y) : y > x ? y : x; }

inline double Absolute(double x) { return Finite(std::abs(x)); }
inline double Truncate(double x) { return Finite(std::trunc(x)); }
inline double Floor(double x) { return Finite(std::floor(x)); }
inline double Ceiling(double x) { return Finite(std::ceil(x)); }
// Avoids std::fmod for integers, since it is slow.
inline double Modulo(double x, double y) {
  const auto isWhole = [](double number) {
    return std::abs(number) < 0x1p52 && std::trunc(number) == number;
  };
  return isWhole(x) && isWhole(y) && y != 0 ? x - std::trunc(x / y) * y : Finite(std::fmod(x, y));
}

// Rounds to the nearest multiple of the unit, halves away from zero. If 1 / unit is an integer the result is
// divided by it: 3 / 10 is the double 0.3 but 3 * 0.1 isn't. From 2^52 units on doubles are at least half a
// unit apart, and remain as they are.
inline double Round(double x, double unit) {
  const double size = std::abs(x), step = std::abs(unit);
  if (!(size < 0x1p52 * step)) return step > 0 ? Finite(x) : kMissing;
  const double parts = step < 1 ? std::round(1 / step) : 0;
  const bool isPart = std::abs(parts * step - 1) < 1e-15;
  const auto multiple = [=](double count) { return isPart ? count / parts : count * step; };

  const double scaled = isPart ? size * parts : size / step;
  auto count = static_cast<double>(static_cast<std::int64_t>(scaled + 0.5));  // faster than std::round
  // A computed half may be a little less: 6.5 * 1.19 is 7.7349999999999994, but 7.735 in 15 digits.
  if (scaled - count >= 0.5 - scaled * 1e-14 && std::max(size, scaled) < 1e15) [[unlikely]] {
    count += NumberInText(size, kDecimalWidth, Digits::Decimal) == multiple(count + 0.5);
  }
  return Finite(std::copysign(multiple(count), x));
}

// Converts an index that starts at `lower` to a zero-based one; missing if it is out of bounds.
inline double Within(double index, double lower, double count) {
  const double place = std::trunc(index) - lower;
  return place >= 0 && place < count ? place : kMissing;
}

inline double Exponential(double x) { return Finite(std::exp(x)); }
inline double Logarithm(double x) { return Finite(std::log(x)); }
inline double Logarithm10(double x) { return Finite(std::log10(x)); }
inline double SquareRoot(double x) { return Finite(std::sqrt(x)); }
inline double Sine(double x) { return Finite(std::sin(x)); }
inline double Cosine(double x) { return Finite(std::cos(x)); }
inline double ArcSine(double x) { return Finite(std::asin(x)); }
inline double HyperbolicSine(double x) { return Finite(std::sinh(x)); }
inline double HyperbolicCosine(double x) { return Finite(std::cosh(x)); }
inline double HyperbolicTangent(double x) { return Finite(std::tanh(x)); }

double NormalProbability(double x);
double LogGamma(double x);
double Digamma(double x);
double Trigamma(double x);

template <typename Part>
double OfDate(double date, Part part) {
  const double day = std::floor(date);
  return day >= kFirstDay && day <= kLastDay ? part(static_cast<std::int32_t>(day)) : kMissing;
}
inline double Year(double date) { return OfDate(date, YearOf); }
inline double Month(double date) {
  return OfDate(date, [](std::int32_t day) { return CalendarDateOf(day).month; });
}
inline double Day(double date) {
  return OfDate(date, [](std::int32_t day) { return CalendarDateOf(day).day; });
}
// 1 is Sunday, as in the names of intervals.
inline double Weekday(double date) {
  return OfDate(date, [](std::int32_t day) { return WeekdayOf(day) % 7 + 1; });
}

// Missing values sort before all numbers. If the right operand is a number, which is the usual case, one
// comparison suffices, as a missing x fails `x >= y`.
inline bool IsTrue(double x) { return x != 0 && !IsMissing(x); }
inline bool IsLess(double x, double y) { return IsMissing(y) ? CompareNumbers(x, y) < 0 : !(x >= y); }
inline bool IsLessOrEqual(double x, double y) { return IsMissing(y) ? CompareNumbers(x, y) <= 0 : !(x > y); }
inline bool IsGreater(double x, double y) { return !IsLessOrEqual(x, y); }
inline bool IsGreaterOrEqual(double x, double y) { return !IsLess(x, y); }
inline bool IsEqual(double x, double y) { return IsMissing(y) ? CompareNumbers(x, y) == 0 : x == y; }
inline bool IsUnequal(double x, double y) { return !IsEqual(x, y); }
inline bool IsMissingNumber(double x) { return IsMissing(x); }
inline bool IsPresent(double x) { return !IsMissing(x); }
// Whether a counted loop has ended. It has no iterations if one of its bounds is missing.
inline bool IsPast(double counter, double last, double step) {
  return step < 0 ? !(counter >= last) : !(counter <= last) || IsMissing(step);
}
inline bool IsAmongNumbers(double x, const NumberTable& numbers) {
  return numbers.Find(x) != NumberTable::kAbsent;
}

inline bool IsTextTrue(Slice x) { return !TrimRight(x).empty(); }
inline bool IsTextEqual(Slice x, Slice y) {
  const bool beginsAlike = x.empty() || y.empty() || x.front() == y.front();
  return beginsAlike && CompareBytes(x, y) == 0;
}
inline bool IsTextUnequal(Slice x, Slice y) { return !IsTextEqual(x, y); }
inline bool IsTextLess(Slice x, Slice y) { return CompareBytes(x, y) < 0; }
inline bool IsTextLessOrEqual(Slice x, Slice y) { return CompareBytes(x, y) <= 0; }
inline bool IsTextGreater(Slice x, Slice y) { return CompareBytes(x, y) > 0; }
inline bool IsTextGreaterOrEqual(Slice x, Slice y) { return CompareBytes(x, y) >= 0; }
inline bool IsBlankText(Slice x) { return TrimRight(x).empty(); }
inline bool IsLonger(Slice x, double bytes) { return static_cast<double>(TrimRight(x).size()) > bytes; }
inline bool IsAmongTexts(Slice x, const TextTable& texts) { return texts.Find(x) != NumberTable::kAbsent; }

inline Slice CopyText(Slice x) { return x; }
inline Slice Left(Slice x) { return x.substr(std::min(x.find_first_not_of(' '), x.size())); }
inline Slice Trim(Slice x) { return TrimRight(x); }
// Stores x in a variable. x may be part of the variable's old value.
Slice KeepText(Slice x, Buffer variable, const Transcoder& encoding);
// x may already be at the beginning of `result`.
Slice Join(Slice x, Slice y, Buffer result, const Transcoder& encoding);
Slice Upper(Slice x, Buffer result, const Transcoder& encoding);
Slice Lower(Slice x, Buffer result, const Transcoder& encoding);
// Positions and lengths count characters; positions start at 1.
Slice Substring(Slice x, double from, double count, const Transcoder& encoding);
double Length(Slice x, const Transcoder& encoding);
double Index(Slice x, Slice part, const Transcoder& encoding);

// Composite keys of linked tables. Values that compare equal have the same bytes.
inline constexpr std::size_t kKeyHeader = 4;  // length prefix of a text
Slice AddNumberToKey(Slice key, double value, Buffer result);
Slice AddTextToKey(Slice key, Slice value, Buffer result);
// These return missing or blank if no row has the key.
double LookUp(Slice key, const LinkedValue& value);
Slice LookUpText(Slice key, const LinkedValue& value);

inline double NumberOfText(Slice x) { return TextToNumber(x).value_or(kMissing); }
inline bool IsNotNumeric(Slice x) { return !IsBlankText(x) && !TextToNumber(x); }
Slice TextOfNumber(double x, Buffer result);       // "." for missing values
Slice WholeTextOfNumber(double x, Buffer result);  // empty for missing values
Slice PutNumber(double x, const Field& field, Buffer result);
Slice PutText(Slice x, const Field& field, Buffer result, const Transcoder& encoding);

inline double Element(const NumberArray& array, double index) {
  const std::int32_t place = array.places.Find(index);
  if (place != ElementRegisters::kOutside) return array.numbers[place];
  array.wasOutside = true;
  return array.places.outside;
}
inline Slice TextElement(const TextArray& array, double index) {
  const std::int32_t place = array.places.Find(index);
  if (place != ElementRegisters::kOutside) return array.texts[place];
  array.wasOutside = true;
  return {};
}
// Returns false without effect if the index is out of bounds.
inline bool SetElement(const NumberArray& array, double index, double value) {
  const std::int32_t place = array.places.Find(index);
  if (place != ElementRegisters::kOutside) array.numbers[place] = value;
  return place != ElementRegisters::kOutside;
}
inline bool SetTextElement(const TextArray& array, double index, Slice value, const Transcoder& encoding) {
  const std::int32_t place = array.places.Find(index);
  if (place != ElementRegisters::kOutside)
    array.texts[place] = KeepText(value, array.buffers[place], encoding);
  return place != ElementRegisters::kOutside;
}

inline double Load(Cell cell) {
  double value;
  std::memcpy(&value, cell.data, sizeof value);
  return value;
}

// Load and comparison in one instruction, as most clauses need.
inline bool IsCellEqual(Cell x, double y) { return IsEqual(Load(x), y); }
inline bool IsCellUnequal(Cell x, double y) { return IsUnequal(Load(x), y); }
inline bool IsCellLess(Cell x, double y) { return IsLess(Load(x), y); }
inline bool IsCellLessOrEqual(Cell x, double y) { return IsLessOrEqual(Load(x), y); }
inline bool IsCellGreater(Cell x, double y) { return IsGreater(Load(x), y); }
inline bool IsCellGreaterOrEqual(Cell x, double y) { return IsGreaterOrEqual(Load(x), y); }

inline void Store(Cell cell, double value) { std::memcpy(cell.data, &value, sizeof value); }
inline Slice LoadText(Cell cell) { return TrimRight({cell.data, cell.length}); }
void StoreText(Cell cell, Slice value, const Transcoder& encoding);
inline void StoreMarkedText(Cell cell, Slice value, const Transcoder& encoding) {
  StoreText(cell, value.data() ? value : Slice("", 1), encoding);  // a NUL
}

}  // namespace operations
}  // namespace zolt::programs
