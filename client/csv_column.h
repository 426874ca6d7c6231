// Type detection and conversion of the columns of a CSV file.
#pragma once

#include <array>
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
  enum Kind { Number, Amount, Date, Month, Text, kKinds };  // of a field; dates have a day

  bool hasTexts = false;
  bool hasNumbers = false;
  std::uint8_t sign = 0;  // of all amounts, such as $5, in kAmountSigns; 0: none
  bool hasCodes = false;  // codes with leading zeros, such as 01234
  // Whether some numbers require a decimal point, or a decimal comma, and whether some contain a comma.
  bool needsPoint = false, needsComma = false, hasComma = false;
  bool hasUnclearMark = false;  // numbers such as 1,250 or 1.250, if none requires a point
  bool hasDates = false, hasTimes = false, hasZones = false;
  bool hasShortYears = false;     // dates such as 10-11-12, which may also be codes
  std::uint8_t timeDecimals = 0;  // maximum number of decimals of seconds
  std::uint8_t dateOrders = kAnyOrder;
  bool hasDays = false, hasMonths = false;  // dates with and without a day
  bool hasClearMonths = false;              // months that can't be seasons such as 2011-12
  bool hasMissingWord = false;              // unquoted NA
  bool hasQuotes = false;
  bool hasOthers = false;       // unquoted texts other than NA, TRUE and FALSE
  bool hasLongNumbers = false;  // long integers
  std::size_t width = 1;
  bool hasPairs = false;  // other texts of two characters, such as country codes
  // Offset in the file of the first field of each kind, at least until there is a text.
  std::array<std::uint64_t, kKinds> places{kNowhere, kNowhere, kNowhere, kNowhere, kNowhere};
  std::array<std::uint32_t, kKinds> counts{};  // in the first chunk

  // `place`: offset of the field in the file.
  void Add(const CsvField& field, std::uint64_t place) {
    width = std::max(width, field.Length());
    if (field.text.size() == 2) AddPair(field);
    hasQuotes |= field.isQuoted;
    if (!hasOthers && !field.isQuoted) hasOthers = !IsLogical(field.text);
    if (hasTexts || field.text.empty()) return;
    const auto number = ReadShortNumber(field.text.substr(field.text.starts_with('-')));
    if (!number) return AddUnusual(field, place);
    Note(hasNumbers, Number, place);
    hasCodes |= IsCode(field.text);
    if (number->decimals > 0 && !needsPoint) {
      needsPoint = !ReadMarkedNumber(field.text, ',');
      hasUnclearMark |= !needsPoint;
    }
  }
  void Merge(const CsvColumnStatistics& other) {
    if (sign == 0) sign = other.sign;
    if (other.sign != 0 && other.sign != sign)
      Note(hasTexts, Text, std::max(places[Amount], other.places[Amount]));
    hasTexts |= other.hasTexts;
    hasNumbers |= other.hasNumbers;
    hasCodes |= other.hasCodes;
    needsPoint |= other.needsPoint;
    needsComma |= other.needsComma;
    hasComma |= other.hasComma;
    hasUnclearMark |= other.hasUnclearMark;
    hasDates |= other.hasDates;
    hasTimes |= other.hasTimes;
    hasZones |= other.hasZones;
    hasShortYears |= other.hasShortYears;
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
    for (std::size_t kind = 0; kind < kKinds; ++kind) {
      places[kind] = std::min(places[kind], other.places[kind]);
      counts[kind] += other.counts[kind];
    }
  }
  void Count(const CsvField& field) {
    if (!field.text.empty() && !IsMissingNumber(field.text)) ++counts[KindOf(field.text)];
  }
  // The offset of the first of a few other fields among many numbers or dates, which are probably typing
  // errors or markers of missing values.
  std::optional<std::uint64_t> FindOddField() const;

  // Amounts are numbers, too, but only if all have the same sign.
  bool AreNumbers() const { return hasNumbers != (sign != 0) && !hasTexts && !hasDates; }
  bool AreDates() const {
    const bool areAlike = !hasMonths || (hasClearMonths && !hasDays);
    return hasDates && !hasTexts && !hasNumbers && sign == 0 && !hasShortYears && areAlike;
  }

 private:
  static constexpr std::uint64_t kNowhere = ~std::uint64_t{0};

  static bool IsLogical(std::string_view text);
  static Kind KindOf(std::string_view text);
  void Note(bool& hasKind, Kind kind, std::uint64_t place) {
    if (hasKind) return;
    hasKind = true;
    places[kind] = std::min(places[kind], place);
  }
  void AddPair(const CsvField& field);
  void AddUnusual(const CsvField& field, std::uint64_t place);
  bool AddNumber(std::string_view text, std::uint64_t place);
  bool AddAmount(std::string_view text, std::uint64_t place);
  bool TakeMark(std::string_view number);
  bool AddDate(std::string_view text, std::uint64_t place);
};

// The decimal mark of the file: a comma if some column is numeric only with decimal commas, none requires a
// point, and commas aren't the separator.
struct DecimalMark {
  char mark = '.';
  bool isAssumed = false;  // no number determines it, but its meaning depends on it
};
DecimalMark FindDecimalMark(std::span<const CsvColumnStatistics> columns, char separator, bool withAmounts);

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
  bool hasTimes = false;
  bool hasZones = false;  // some times have a time zone
  bool isVerbatim = false;
  bool mustBeDates = false;              // as the caller wants
  bool isIgnored = false;                // the column isn't loaded
  std::uint8_t sign = 0;                 // of amounts, in kAmountSigns; 0: none
  bool hasShortYears = false;            // some fields are dates such as 10-11-12 if the caller says so
  bool isOrderKnown = false;             // the caller has said in which order
  bool hasMissingWord = false;           // some fields are unquoted NA
  bool isWordMissing = false;            // unquoted NA is a missing value
  bool hasUnclearMark = false;           // numbers depend on the decimal mark, which is assumed
  std::string oddText{};                 // the first of a few texts among numbers or dates, with its line
  const Transcoder* encoding = nullptr;  // of the table, if it isn't UTF-8

  // Determines the type from the fields of the column.
  void SetType(const CsvColumnStatistics& found, char decimalMark);

  // Sets the type to that of an existing column. Throws if no field can be converted; other fields are
  // checked when they are read.
  void ReadAs(bool asNumbers, DateKind itsDates);
  void ReadAsWritten();
  bool IsEmpty() const { return !isNumeric && !hasTexts && !hasCodes; }
  // Whether it is text although it could have another type.
  bool IsUnclear() const { return !isVerbatim && (HasUnclearDates() || !oddText.empty()); }
  // Whether the order of day and month is ambiguous.
  bool HasUnclearDates() const { return hasDates && !isVerbatim && dates == DateKind::None; }
  // The same if the texts may also be codes.
  bool NeedsOrder() const { return HasUnclearDates() || (hasShortYears && !isOrderKnown); }
  // Reads the column as dates. `order` is required if it is ambiguous.
  void ReadAsDate(std::optional<DateOrder> order = {});

  // Converts a text to the encoding of the table. Throws if it can't be represented or is too long.
  void Encode(const CsvField& field, std::span<char> target) const;

  // Converts a field; empty if it isn't a number or date, as the column requires.
  std::optional<double> ReadValue(std::string_view text, char decimalMark) const;
};

}  // namespace zolt
