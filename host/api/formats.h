// Conversions between values and texts: numbers, dates and display formats.
//
// Texts of numbers are used as keys of groups, partitions and items, so a value has the same text in every
// process, thread and locale. Fields and texts of type `char` are in the table's encoding; numbers are ASCII.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "host/api/calendar.h"
#include "host/api/language.h"
#include "host/api/text.h"

namespace zolt {

// Writes a number as precisely as `width` characters permit, without blanks. 6 characters are enough for any
// number, 24 for restoring it exactly. Missing values are ".", "._" and ".A" to ".Z". If the number doesn't
// fit the result consists of asterisks.
std::string NumberToText(double value, int width);

// Number of digits in a field.
enum class Digits {
  AsFit,    // as many as fit
  Decimal,  // all digits of integers, and 15 of other numbers, which hides rounding errors: 0.1 + 0.2 is 0.3
};
// Used by the display format BEST with this number of decimals; others are ignored.
inline constexpr int kDecimalDigits = 15;
inline constexpr int kDecimalWidth = 22;  // enough for all Digits::Decimal texts; narrower fields use AsFit

// Marks columns of percentages, also with the display format BEST. Their values are written, grouped and sent
// like all numbers, but our client shows 0.45 as 45%.
inline constexpr int kPercentageDecimals = 9;
inline bool IsPercentage(TextView format, int decimals) {
  return decimals == kPercentageDecimals && format == U"BEST";
}
// The digits of BEST with this number of decimals.
constexpr Digits DigitsOf(int decimals) {
  return decimals == kDecimalDigits || decimals == kPercentageDecimals ? Digits::Decimal : Digits::AsFit;
}

// The same, right-aligned in a field.
void NumberToText(double value, std::span<char> field, Digits digits = Digits::AsFit);
// The number that such a text represents. Infinity if the text consists of asterisks or represents infinity
// after rounding.
double NumberInText(double value, int width, Digits digits = Digits::AsFit);
// For the source code of programs, where infinity and all missing values are ".".
std::string FormatNumber(double value, int width);

// Parses decimal numbers and the texts of missing values, with or without blanks around them. Returns nothing
// for all other texts, such as "1,234", "12 kg", "nan" and blanks.
std::optional<double> TextToNumber(std::string_view text);
std::optional<double> TextToNumber(TextView text);

// Writes a datetime as 1960-01-01 00:00:00, or only the date if the whole doesn't fit. Returns nothing if
// neither fits, or for a missing value.
std::optional<std::string> FormatDateTime(double dateTime, int width);

// A display format. Thread-safe, and independent of the Formatter that created it.
class Format {
 public:
  virtual ~Format() = default;
  virtual bool IsNumeric() const = 0;
  // Default width of a field, which is enough for usual values. 0 for texts that are unchanged.
  virtual int UsualWidth() const = 0;
  // The kind of dates that it writes.
  virtual DateKind Dates() const { return DateKind::None; }

  // Fills the whole field, whose length is the width of the format. Numbers are right-aligned, texts and
  // labels left-aligned. If a value doesn't fit it loses decimals, then it is written by NumberToText, then
  // as asterisks. Values of the wrong type are written as asterisks.
  virtual void Write(double value, std::span<char> field) const;
  virtual void Write(std::string_view value, std::span<char> field) const;
};

// Finds formats by name for values in one encoding: first built-in formats, then those of the catalogs in the
// order in which they were added.
class Formatter {
 public:
  explicit Formatter(const Transcoder& tableEncoding) : encoding(tableEncoding) {}

  // Adds user-defined formats as described in host/language/format_catalog.h. The names in a damaged catalog
  // are unknown.
  void AddFormatCatalog(TextView catalog);

  // Returns null for unknown names. Case and trailing blanks are ignored; an empty name means F. Texts are
  // truncated to `characters`, if given, and to the size of their field.
  std::shared_ptr<const Format> GetFormat(TextView name, int decimals = 0, int characters = 0) const;

 private:
  const Transcoder& encoding;
  std::vector<std::shared_ptr<const class FormatCatalog>> catalogs;
};

// The parts of a format text such as COMMA10.2.
struct FormatText {
  static constexpr int kLargestWidth = 32767;

  Text name;
  int width = 0;  // 0 if not given
  int decimals = 0;
};

// Returns nothing for an empty or malformed text. "8.2" means F for numbers and $ for texts.
std::optional<FormatText> StripFormat(TextView text, bool numeric);

}  // namespace zolt
