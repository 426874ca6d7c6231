// Type detection and conversion of the columns of a CSV file.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "client/csv_fields.h"
#include "host/api/language.h"
#include "runtime/time/date_formats.h"

namespace zolt {

// Properties of the fields of a column.
struct CsvColumnStatistics {
  bool hasTexts = false;
  bool hasNumbers = false;
  bool hasCodes = false;  // codes with leading zeros, such as 01234
  // Whether some numbers require a decimal point, or a decimal comma, and whether some contain a comma.
  bool needsPoint = false, needsComma = false, hasComma = false;
  bool hasDates = false, hasTimes = false, hasZones = false;
  std::uint8_t timeDecimals = 0;  // maximum number of decimals of seconds
  std::uint8_t dateOrders = kAnyOrder;
  bool hasDays = false, hasMonths = false;  // dates with and without a day
  bool hasClearMonths = false;              // months that can't be seasons such as 2011-12
  bool hasMissingWord = false;              // unquoted NA
  bool hasQuotes = false;
  bool hasOthers = false;       // unquoted texts other than NA, TRUE and FALSE
  bool hasLongNumbers = false;  // long integers
  std::size_t width = 1;
  bool hasPairs = false;                        // other texts of two characters, such as country codes
  std::uint64_t textPlace = ~std::uint64_t{0};  // offset of the first text in the file
  std::uint32_t numbers = 0, texts = 0;         // counts in the first chunk

  void Add(const CsvField& field) {
    width = std::max(width, field.Length());
    if (field.text.size() == 2) AddPair(field);
    hasQuotes |= field.isQuoted;
    if (!hasOthers && !field.isQuoted) hasOthers = !IsLogical(field.text);
    if (hasTexts || field.text.empty()) return;
    const auto number = ReadShortNumber(field.text.substr(field.text.starts_with('-')));
    if (!number) return AddUnusual(field);
    hasNumbers = true;
    hasCodes |= IsCode(field.text);
    if (number->decimals > 0 && !needsPoint) needsPoint = !ReadMarkedNumber(field.text, ',');
  }
  void Merge(const CsvColumnStatistics& other) {
    hasTexts |= other.hasTexts;
    hasNumbers |= other.hasNumbers;
    hasCodes |= other.hasCodes;
    needsPoint |= other.needsPoint;
    needsComma |= other.needsComma;
    hasComma |= other.hasComma;
    hasDates |= other.hasDates;
    hasTimes |= other.hasTimes;
    hasZones |= other.hasZones;
    timeDecimals = std::max(timeDecimals, other.timeDecimals);
    dateOrders &= other.dateOrders;
    hasDays |= other.hasDays;
    hasMonths |= other.hasMonths;
    hasClearMonths |= other.hasClearMonths;
    hasMissingWord |= other.hasMissingWord;
    hasQuotes |= other.hasQuotes;
    hasOthers |= other.hasOthers;
    hasLongNumbers |= other.hasLongNumbers;
    width = std::max(width, other.width);
    hasPairs |= other.hasPairs;
    textPlace = std::min(textPlace, other.textPlace);
    numbers += other.numbers;
    texts += other.texts;
  }
  void Count(const CsvField& field) {
    if (field.text.empty() || IsMissingNumber(field.text)) return;
    ++(ReadNumber(field.text) ? numbers : texts);
  }
  // A few texts among many numbers are probably typing errors or markers of missing values.
  bool HasOddTexts() const {
    constexpr std::uint32_t kMany = 10;
    return hasTexts && !hasDates && numbers >= kMany * std::max(texts, 1u);
  }

  bool AreNumbers() const { return hasNumbers && !hasTexts && !hasDates; }
  bool AreDates() const {
    const bool areAlike = !hasMonths || (hasClearMonths && !hasDays);
    return hasDates && !hasTexts && !hasNumbers && areAlike;
  }

 private:
  static bool IsLogical(std::string_view text);
  void AddPair(const CsvField& field);
  void AddUnusual(const CsvField& field);
  bool AddNumber(std::string_view text);
  bool AddDate(std::string_view text);
};

// The decimal mark of the file: a comma if some column is numeric only with decimal commas, none requires a
// point, and commas aren't the separator.
char FindDecimalMark(std::span<const CsvColumnStatistics> columns, char separator);

// A column of the file, and how its fields are converted.
struct CsvColumn {
  static constexpr std::string_view kMissingWord = "NA";
  static constexpr std::size_t kLongestCode = 3;  // country codes

  std::string name;
  bool isNumeric = false;           // all fields are numbers or missing, without codes such as 01234
  DateKind dates = DateKind::None;  // date columns are numeric, too
  std::uint8_t timeDecimals = 0;    // decimals of seconds
  bool hasTexts = false;            // some fields aren't numbers
  bool hasCodes = false;            // codes such as 01234
  std::size_t width = 1;            // bytes of the longest text
  bool hasPairs = false;
  bool hasLongNumbers = false;  // more digits than the default format shows
  bool hasDates = false;        // all fields are dates, in one of `dateOrders`
  std::uint8_t dateOrders = 0;  // orders of day, month and year in which all fields are dates
  bool hasZones = false;        // some times have a time zone
  bool isVerbatim = false;
  bool isIgnored = false;                // the column isn't loaded
  bool hasMissingWord = false;           // some fields are unquoted NA
  bool isWordMissing = false;            // unquoted NA is a missing value
  std::string oddText{};                 // the first of a few texts among numbers, with its line
  const Transcoder* encoding = nullptr;  // of the table, if it isn't UTF-8

  // Determines the type from the fields of the column.
  void SetType(const CsvColumnStatistics& found, char decimalMark);

  // Sets the type to that of an existing column. Throws if no field can be converted; other fields are
  // checked when they are read.
  void ReadAs(bool asNumbers, DateKind itsDates);
  void ReadAsWritten();
  // Whether the order of day and month is ambiguous.
  bool HasUnclearDates() const { return hasDates && !isVerbatim && dates == DateKind::None; }
  // Reads the column as dates. `order` is required if it is ambiguous.
  void ReadAsDate(std::optional<DateOrder> order = {});

  // Converts a text to the encoding of the table. Throws if it can't be represented or is too long.
  void Encode(const CsvField& field, std::span<char> target) const;

  // Converts a field; empty if it isn't a number or date, as the column requires.
  std::optional<double> ReadValue(std::string_view text, char decimalMark) const;
};

}  // namespace zolt
