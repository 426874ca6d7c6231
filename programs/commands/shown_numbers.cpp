#include "programs/commands/shown_numbers.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <iterator>

#include "host/api/formats.h"
#include "host/api/missing.h"
#include "programs/commands/text_table.h"
#include "tables/saved/csv_lines.h"

namespace zolt {

double NumberIn(std::string_view cell) {
  return TextToNumber(cell.substr(cell.starts_with(kStatistic))).value_or(kMissing);
}

std::string NumberCell::InSentence() const {
  return text.starts_with(kStatistic) ? ReadableNumber(NumberIn(text)) : text;
}

NumberCell NumberText(double value, int digits) {
  const bool isForPeople = TextTable::IsForPeople(),
             isWhole = std::abs(value) < 0x1p53 && value == std::trunc(value);
  if (isForPeople && digits != kAsNeeded) return NumberCell(ReadableNumber(value, digits));
  if (isWhole || (isForPeople && IsMissing(value))) return NumberCell(ReadableNumber(value));
  std::string text(isForPeople, kStatistic);
  if (!IsMissing(value)) AddNumber(value + 0.0, text);  // avoids -0
  return NumberCell(std::move(text));
}

double RoundedPlace(double place) { return NumberInText(place, kDecimalWidth, Digits::Decimal); }

std::string PercentText(double share, int decimals) {
  constexpr double kRounding = 1e-9;
  const double percent = 100 * share, rest = 100 - percent;
  for (double half = 0.5 * std::pow(10, -decimals); rest > kRounding && rest <= half; half /= 10) ++decimals;
  char text[32];
  std::snprintf(text, sizeof text, "%.*f", decimals, percent);
  return text;
}

std::string PercentageText(double value, int digits) {
  if (IsMissing(value)) return ReadableNumber(value);
  return ReadableNumber(100 * value, digits == kAsNeeded ? kFewDigits : digits) + '%';
}

std::string ProbabilityText(double value) {
  return TextTable::IsForPeople() && value < 0.0001 ? "<0.0001" : NumberText(value);
}

std::string ReadableNumber(double value, int digits) {
  if (IsMissing(value)) return NumberToText(value, 2);
  value += 0.0;                         // avoids -0
  constexpr double kAllExact = 0x1p53;  // all integers below 2^53 are exact
  constexpr int kCents = 2;             // decimals that amounts keep
  const bool isWhole = value == std::trunc(value);
  const bool isPlain = std::abs(value) < kAllExact && (isWhole || std::abs(value) >= 1e4);
  if (isPlain && isWhole) return std::to_string(static_cast<std::int64_t>(value));
  char text[64];
  const int whole = isPlain ? static_cast<int>(std::log10(std::abs(value))) + 1 : 0;
  // More than 15 digits would show rounding errors of statistics. Values of the table keep a decimal.
  const int least = digits == kAllDigits ? 1 : 0;
  const int decimals = std::max(std::min(std::max(digits - whole, kCents), kAllDigits - whole), least);
  const auto end = isPlain ? std::to_chars(text, std::end(text), value, std::chars_format::fixed, decimals)
                           : std::to_chars(text, std::end(text), value, std::chars_format::general, digits);
  std::string_view written(text, static_cast<std::size_t>(end.ptr - text));
  if (isPlain && decimals > 0) written = written.substr(0, written.find_last_not_of('0') + 1);
  return std::string(written.ends_with('.') ? written.substr(0, written.size() - 1) : written);
}

int DigitsOfLimit(double limit, double width) {
  return TextToNumber(ReadableNumber(limit, kExactDigits)) == limit
             ? kExactDigits
             : DigitsToShow(limit, ToleranceOfLimit(width));
}

}  // namespace zolt
