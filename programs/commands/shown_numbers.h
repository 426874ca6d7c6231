// Numbers in tables and sentences.
#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "runtime/text/shown_digits.h"

namespace zolt {

// Begins the cells of statistics, which have all digits until the table is printed.
inline constexpr char kStatistic = '\1';
// The number in a cell; missing if it has none.
double NumberIn(std::string_view cell);

// Values that differ in further digits only are equal but for rounding errors.
inline constexpr int kExactDigits = 12;

// A number in a cell. Statistics have all digits until their table is printed, which rounds them. So cells
// can't be joined with other texts.
class NumberCell {
 public:
  NumberCell(const char* itsText) : text(itsText) {}
  explicit NumberCell(std::string itsText) : text(std::move(itsText)) {}

  operator std::string() && { return std::move(text); }
  std::string InSentence() const;

 private:
  std::string text;
};

// Number of digits of statistics in a table, which rounds them. Values have all digits.
inline constexpr int kAsNeeded = 0;
// A number in a sentence, with so many significant digits. Integers have all digits, and amounts at least two
// decimals.
std::string ReadableNumber(double value, int digits = kFewDigits);
// A number in a table. For programs, all digits, and an empty text for missing values.
NumberCell NumberText(double value, int digits = kAsNeeded);
// Number of digits that an interval limit needs, given the width of the interval.
int DigitsOfLimit(double limit, double width);
// A position on a scale without the rounding errors of its computation: 2.8, not 2.8000000000000003.
double RoundedPlace(double place);
// A share as percentage for people, with more decimals if it would look like 100 otherwise.
std::string PercentText(double share, int decimals = 1);
// A value of a column with percentages for people: 0.0425 is 4.25%.
std::string PercentageText(double value, int digits = kAllDigits);
// A p-value; for people, tiny values are shown as <0.0001.
std::string ProbabilityText(double value);

}  // namespace zolt
