// Numbers, dates and texts as people read them, and back.
//
// The texts of numbers are keys of groups, partitions and items: a value has the same text in every process,
// thread and locale. Fields and texts of type `char` are in the table's encoding; numbers are ASCII.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "host/api/language.h"
#include "host/api/text.h"

namespace zolt {

// The number as exactly as `width` characters allow, without blanks: at least 6 characters show any number,
// 24 read back as the same one. Missing values are ".", "._" and ".A" to ".Z". Asterisks when nothing fits.
std::string NumberToText(double value, int width);

// How many digits a field shows of a number.
enum class Digits {
  AsFit,    // as many as there is room for
  Decimal,  // all of a whole number and 15 of others, which hides rounding errors: 0.1 + 0.2 is 0.3
};
// In the display format BEST, which takes Digits::Decimal with so many decimals and ignores others.
inline constexpr int kDecimalDigits = 15;
inline constexpr int kDecimalWidth = 22;  // has room for any Digits::Decimal; in less they are AsFit

// The same at the right end of a field, after blanks.
void NumberToText(double value, std::span<char> field, Digits digits = Digits::AsFit);
// The number that such a text says. Infinity stands for asterisks, and for what is rounded up to it.
double NumberInText(double value, int width, Digits digits = Digits::AsFit);
// For program text, which knows neither infinity nor kinds of missing values: both are ".".
std::string FormatNumber(double value, int width);

// Reads decimal numbers and the texts of missing values, in blanks or not. Nothing for all else: "1,234",
// "12 kg", "nan" and blanks are no numbers.
std::optional<double> TextToNumber(std::string_view text);
std::optional<double> TextToNumber(TextView text);

// A date-time in the form 1960-01-01 00:00:00, or the date alone where only that fits. Nothing when it
// doesn't either, or for a missing value.
std::optional<std::string> FormatDateTime(double dateTime, int width);

// A display format. It may be used by several threads at once and outlives its formatter.
class Format {
 public:
  virtual ~Format() = default;
  virtual bool IsNumeric() const = 0;
  // Of a field, where nobody gives one: all that the format says of a usual value has room. 0 for texts that
  // stay as they are.
  virtual int UsualWidth() const = 0;

  // Fills the whole field, whose length is the width of the format: numbers stand at the right, texts and
  // labels at the left. What doesn't fit loses decimals, then becomes the text of NumberToText, then
  // asterisks. A value of the other type than the format's gives asterisks.
  virtual void Write(double value, std::span<char> field) const;
  virtual void Write(std::string_view value, std::span<char> field) const;
};

// Finds formats by name for values in one encoding: built-in ones first, then those of the catalogues in the
// order in which they were added.
class Formatter {
 public:
  explicit Formatter(const Transcoder& tableEncoding) : encoding(tableEncoding) {}

  // Formats that a user defines, as host/language/format_catalog.h describes. A damaged catalogue makes its
  // names unknown.
  void AddFormatCatalog(TextView catalog);

  // A null pointer for an unknown name. Case and trailing blanks don't matter; an empty name means F. Texts
  // are cut to so many characters, if any are given, and to the bytes of their field.
  std::shared_ptr<const Format> GetFormat(TextView name, int decimals = 0, int characters = 0) const;

 private:
  const Transcoder& encoding;
  std::vector<std::shared_ptr<const class FormatCatalog>> catalogs;
};

// A format text such as COMMA10.2 in its parts.
struct FormatText {
  static constexpr int kLargestWidth = 32767;

  Text name;
  int width = 0;  // 0 when the text gives none
  int decimals = 0;
};

// Nothing for an empty or malformed text. "8.2" means F for numbers and $ for texts.
std::optional<FormatText> StripFormat(TextView text, bool numeric);

}  // namespace zolt
