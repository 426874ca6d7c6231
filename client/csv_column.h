// What the fields of a column of a CSV file are, and how they are read.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "client/csv_fields.h"
#include "host/api/language.h"
#include "runtime/time/date_formats.h"

namespace zolt {

// What is true of the fields of a column.
struct CsvFinding {
  bool hasTexts = false;
  bool hasNumbers = false;
  bool hasCodes = false;  // numbers that are names for something
  // Numbers that only one of the two marks before decimals makes, and any that a comma may make.
  bool needsPoint = false, needsComma = false, hasComma = false;
  bool hasDates = false, hasTimes = false, hasZones = false;
  std::uint8_t timeDecimals = 0;  // the most that seconds have
  std::uint8_t dateOrders = kAnyOrder;
  bool hasDays = false, hasMonths = false;  // dates of either kind
  bool hasClearMonths = false;              // some that are no seasons
  bool hasMissingWord = false;              // NA without quotes
  bool hasQuotes = false;
  bool hasOthers = false;       // without quotes, and not NA, TRUE or FALSE
  bool hasLongNumbers = false;  // whole ones
  std::size_t width = 1;
  bool hasPairs = false;  // other texts than NA that are as short, such as country codes
  std::uint64_t textPlace = ~std::uint64_t{0};  // of the first text, in the file
  std::uint32_t numbers = 0, texts = 0;         // in the first piece of it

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
  void Merge(const CsvFinding& other) {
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
  // A few texts among many numbers are most likely mistakes, or ways to say that nothing is known.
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

// Commas stand before decimals when that makes numbers of some column and takes them from none. Where they
// divide the fields they don't.
char FindDecimalMark(std::span<const CsvFinding> columns, char separator);

struct CsvColumn {
  static constexpr std::string_view kMissingWord = "NA";
  static constexpr std::size_t kLongestCode = 3;  // of a country

  std::string name;
  bool isNumeric = false;           // every field is a number or a missing one, and none a code such as 01234
  DateKind dates = DateKind::None;  // numbers, too
  std::uint8_t timeDecimals = 0;    // of their seconds
  bool hasTexts = false;            // some field can't be read as a number
  bool hasCodes = false;            // numbers such as 01234
  std::size_t width = 1;            // bytes of the longest text
  bool hasPairs = false;
  bool hasLongNumbers = false;  // with more digits than the usual format has
  bool hasDates = false;        // all fields are, in one of these orders
  std::uint8_t dateOrders = 0;  // those in which all fields are dates
  bool hasZones = false;        // that some of them name
  bool isVerbatim = false;
  bool isIgnored = false;                // its fields go nowhere
  bool hasMissingWord = false;           // some fields are NA without quotes
  bool isWordMissing = false;            // these are missing values
  std::string oddText{};                 // the first of a few among numbers, and where it stands
  const Transcoder* encoding = nullptr;  // of the table's texts, where that isn't UTF-8

  void Learn(const CsvFinding& found, char decimalMark);

  // For a table that says what its column is. Fails if no field may be such a value. Where only some are,
  // reading them fails.
  void ReadAs(bool asNumbers, DateKind itsDates);
  void ReadAsWritten();
  // Whether all fields are dates that don't tell which of days and months come first.
  bool HasUnclearDates() const { return hasDates && !isVerbatim && dates == DateKind::None; }
  // Fields that are no dates can't be read then. The order is needed where the fields don't tell it.
  void ReadAsDate(std::optional<DateOrder> order = {});

  // For a table with another encoding. Fails where the text has characters that this lacks, or is too long.
  void Encode(const CsvField& field, std::span<char> target) const;

  // Nothing where the field is no number, or no date if it should be one.
  std::optional<double> ReadValue(std::string_view text, char decimalMark) const;
};

}  // namespace zolt
