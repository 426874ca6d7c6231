// Type detection and conversion of the columns of a CSV file.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <utility>

#include "client/csv_fields.h"
#include "host/api/language.h"
#include "runtime/time/date_formats.h"

namespace zolt {

// Whether texts sort the times of a column. 9:05 and 10:00 lack zeros; 59.40 and 1:00.32 are mixed.
enum class TimeOrder { Sorted, LacksZeros, Mixed };

// What some fields of a column are or have.
struct CsvFindings {
  bool hasTexts = false;
  bool hasNumbers = false;
  bool hasNonZeros = false;                     // numbers without a symbol other than 0
  bool hasSymbolsBehind = false;                // amounts such as 5 $
  bool hasCodes = false;                        // texts that a number would change, such as 01234
  bool hasExponents = false;                    // numbers such as 2E10, which may be codes if all are
  bool hasPeriods = false;                      // months such as 11.2025, which may be numbers, too,
  bool hasOtherNumbers = false;                 // if there are others such as 17.5
  bool needsPoint = false, needsComma = false;  // some numbers require this decimal mark
  bool hasOtherMarks = false;                   // such as 501 234 567 and 1'234,5
  bool hasQuantities = false;                   // such as 14 072, 1'234 and 12 CAD
  bool hasLongGroups = false;                   // 501.234.567 or 501,234,567, which may be codes, too
  bool hasUnclearPoints = false;                // numbers such as 1.250, if none requires a point
  bool hasCommas = false;                       // numbers such as 1,250 or 4,70
  bool hasShortGroups = false;                  // numbers such as 1,250, but not 101,102, which may be a list
  bool hasIndianGroups = false;                 // numbers such as 5,12,104
  bool hasHundreds = false;                     // whole numbers from 1 to 999, in the first chunk
  bool hasThousands = false;                    // whole numbers such as 1250, in the first chunk
  bool hasMeasures = false;                     // numbers such as 0.5, -2 and 150.5, in the first chunk
  bool hasDates = false, hasTimes = false, hasZones = false;
  bool hasShortYears = false;               // dates such as 10-11-12, which may also be codes
  bool hasDateCodes = false;                // such as 4711-03-14 and 2023.2.3
  bool hasDays = false, hasMonths = false;  // dates with and without a day
  bool hasClearMonths = false;              // months that can't be seasons such as 2011-12
  bool hasMissingWord = false;              // unquoted NA
  bool hasMissingPoint = false;             // unquoted point, or .A
  bool hasQuotes = false;
  bool hasOthers = false;        // unquoted texts other than NA, TRUE and FALSE
  bool hasAccounts = false;      // negative numbers such as (1,250) and 12.50-, which are texts, too
  bool hasLongNumbers = false;   // more digits than the default format shows
  bool hasLongDecimals = false;  // the first text is a number whose last digits would be lost
  bool hasLongWholes = false;    // the same for a whole number, also behind other texts of the first chunk

  // Merges all members, which therefore must be of this type.
  void Merge(const CsvFindings& other) {
    using Flags = std::array<bool, sizeof(CsvFindings)>;
    Flags all = std::bit_cast<Flags>(*this);
    for (std::size_t i = 0; const bool each : std::bit_cast<Flags>(other)) all[i++] |= each;
    *this = std::bit_cast<CsvFindings>(all);
  }
};

// Numbers of decimals behind one of the marks.
struct DecimalCounts {
  // Of the number with the fewest, and of the longest ones that end with a zero and with another digit.
  std::uint8_t fewest = 0xFF, padded = 0, exact = 0, most = 0;

  void Add(std::string_view decimals);
  void Merge(const DecimalCounts& other) {
    fewest = std::min(fewest, other.fewest);
    padded = std::max(padded, other.padded);
    exact = std::max(exact, other.exact);
    most = std::max(most, other.most);
  }
};

// Properties of the fields of a column.
struct CsvColumnStatistics : CsvFindings {
  // Of a field: marked numbers are such as 4,70 or 501 234 567, dates have a day, and codes are such as
  // 01234.
  enum Kind { Number, MarkedNumber, Amount, Date, Month, Code, Text, kKinds };

  bool mustBeNumbers = false;           // as the caller wants: other texts are missing values
  bool mustBeTexts = false;             // as the caller wants, or the table to which rows are appended
  std::uint8_t symbol = 0;              // of all amounts, such as $5, in kAmountSymbols; 0: none
  std::uint8_t timeDecimals = 0;        // maximum number of decimals of seconds
  std::uint8_t dateOrders = kAnyOrder;  // in which all dates can be read
  std::size_t width = 1;                // bytes of the longest text
  std::int64_t pairSurplus = 0;         // codes of two capital letters, less other texts than NA
  // Offset in the file of the first field of each kind, at least until there is a text.
  std::array<std::uint64_t, kKinds> places{kNowhere, kNowhere, kNowhere, kNowhere,
                                           kNowhere, kNowhere, kNowhere};
  std::array<std::uint32_t, kKinds> counts{};  // in the first chunk, or of all fields that must be numbers
  std::array<std::uint32_t, static_cast<std::size_t>(TimeForm::Count)> times{};  // the same by TimeForm
  std::uint32_t compactDates = 0;                // such as 20240131 and 01.2024, in the first chunk
  DecimalCounts behindPoints{}, behindCommas{};  // in the first chunk

  // `place`: offset of the field in the file.
  void Add(const CsvField& field, std::uint64_t place) {
    width = std::max(width, field.Length());
    field.text.size() == 2 ? AddPair(field) : void(pairSurplus -= !field.text.empty());
    hasQuotes |= field.isQuoted;
    if (!hasOthers && !field.isQuoted) hasOthers = !IsLogical(field.text);
    if (hasTexts || field.text.empty()) return;
    const std::string_view digits = field.text.substr(field.text.starts_with('-'));
    const auto number = ReadShortNumber(digits);
    if (!number) return AddUnusual(field, place);
    Note(hasNumbers, Number, place);
    hasNonZeros = hasNonZeros || number->digits != Repeat('0');
    if (IsCode(field.text)) Note(hasCodes, Code, place);
    number->decimals == 4 ? AddPeriod(field.text) : void(hasOtherNumbers = true);
    if (number->decimals > 0 && !needsPoint) {
      const bool mayBeThousands =
          number->decimals == 3 && digits[0] != '0' && digits.size() > 4 && digits.size() < 8;
      needsPoint = !mayBeThousands;
      hasUnclearPoints |= mayBeThousands;
    }
  }
  void Merge(const CsvColumnStatistics& other) {
    if (symbol == 0) symbol = other.symbol;
    if (other.symbol != 0 && other.symbol != symbol)
      Note(hasTexts, Text, std::max(places[Amount], other.places[Amount]));
    CsvFindings::Merge(other);
    timeDecimals = std::max(timeDecimals, other.timeDecimals);
    dateOrders &= other.dateOrders;
    width = std::max(width, other.width);
    pairSurplus += other.pairSurplus;
    for (std::size_t kind = 0; kind < kKinds; ++kind) {
      places[kind] = std::min(places[kind], other.places[kind]);
      counts[kind] += other.counts[kind];
    }
    for (std::size_t form = 0; form < times.size(); ++form) times[form] += other.times[form];
    compactDates += other.compactDates;
    behindPoints.Merge(other.behindPoints);
    behindCommas.Merge(other.behindCommas);
  }
  // Also examines the numbers behind a text. Call it after Add.
  void Count(const CsvField& field, std::uint64_t place);
  // Ignores all texts other than numbers.
  void KeepNumbers();
  // The offset of the first other field if most are numbers or dates: it is probably a typing error or marks
  // a missing value. Numbers such as 4,70 belong to the others if the column would be numeric without its
  // texts. If the column has codes that may be decimals or amounts, the first of these.
  std::optional<std::uint64_t> FindOddField(char separator, char wantedMark) const;

  static Kind KindOf(std::string_view text);
  Kind UsualKind() const;
  // Whether most fields are numbers or amounts.
  bool AreMostlyNumbers() const { return UsualKind() <= Amount; }
  bool AreMostlyDates() const { return UsualKind() == Date || UsualKind() == Month; }
  bool ArePercentages() const { return symbol != 0 && kAmountSymbols[symbol - 1].text == kPercent; }
  bool IsEmpty() const { return !hasTexts && !hasNumbers && !hasDates && symbol == 0; }
  // Amounts are numbers, too, but only if all have the same symbol. 0 needs none.
  bool AreNumbers() const {
    return (symbol != 0 ? !hasNonZeros : hasNumbers) && !hasTexts && !hasDates && !(needsPoint && needsComma);
  }
  // The same with this decimal mark.
  bool AreNumbers(char decimalMark) const {
    return AreNumbers() && !(decimalMark == ',' ? needsPoint : needsComma);
  }
  // Whether values such as 501 234 567 and CAD 12 are codes if none is a quantity.
  bool MayBeCodes() const { return hasOtherMarks || symbol != 0; }
  // Whether some are quantities or have decimals, so that they are no codes.
  bool HaveQuantities() const {
    return hasQuantities || (MayBeCodes() && (needsPoint || needsComma) && !hasLongGroups);
  }
  bool AreCodes() const { return hasCodes || (MayBeCodes() && !HaveQuantities()); }
  // Whether all numbers are such as 2E10.
  bool AreExponents() const {
    return hasExponents && AreNumbers() && !hasOtherNumbers && !hasPeriods && symbol == 0;
  }
  // Whether codes such as 01.11 and 1523456789.1612345678 may also be numbers, such as 007.50 and averages.
  bool MayBeDecimals() const {
    return hasLongDecimals || (AreNumbers() && hasCodes && (needsPoint || needsComma));
  }
  // Whether numbers such as 5 100 or 5,12,104 may also be several values: none has decimals.
  bool MayBeLists() const {
    return hasIndianGroups ? !hasQuantities : hasOtherMarks && !needsPoint && !needsComma;
  }
  // The same for numbers such as 101,102 and 103, if commas aren't decimal marks.
  bool MayBePairs() const {
    return hasCommas && !hasShortGroups && !needsPoint && !needsComma && symbol == 0;
  }
  // Whether 3.10 and 3.1 are equal numbers, although they may be chapters. Computed numbers have more
  // decimals.
  bool LoseZeros(char decimalMark) const {
    const DecimalCounts& its = decimalMark == ',' ? behindCommas : behindPoints;
    return its.padded > its.fewest && its.most <= 3;
  }
  // Whether all numbers and codes may be dates such as 20240131 and 01.2024.
  bool MayBeDates() const {
    return !mustBeNumbers && AreNumbers() && compactDates > 0 &&
           compactDates == counts[Number] + counts[Code];
  }
  // Whether numbers such as 12.500 have thousands: programs that write zeros behind decimals don't write 980.
  bool AreThousands() const {
    return hasHundreds && !hasThousands && !needsPoint && !needsComma && hasUnclearPoints != hasCommas &&
           (hasCommas ? behindCommas : behindPoints).padded == 3;
  }
  // Whether numbers with points such as 52.520 and 48.137 may have decimals even if amounts have decimal
  // commas. 1.000 and 5.000 have thousands, and so has 1.234 beside 980.
  bool MayHavePoints() const { return hasUnclearPoints && !hasHundreds && behindPoints.exact > 0; }
  // Whether they may be codes of accounts or chapters, such as 1.1 and 12.10.
  bool MayBeChapters() const {
    return needsPoint && !needsComma && !hasMeasures && symbol == 0 && behindPoints.fewest == 1 &&
           behindPoints.most <= 2;
  }
  // Whether they can show which decimal mark the file has.
  bool ShowMark() const {
    return !mustBeTexts && AreNumbers() && !hasCodes && !MayBeLists() && (hasOtherNumbers || !hasPeriods);
  }
  bool RequirePoints() const { return ShowMark() && needsPoint; }
  TimeOrder OrderOfTimes() const;  // sorted unless most fields are times
  // Whether the caller must choose one of several orders of day, month and year.
  bool HaveSeveralOrders() const {
    return dateOrders != 0 && !std::has_single_bit(dateOrders) && (hasShortYears || dateOrders != kAnyOrder);
  }
  // The orders to suggest for columns that aren't read as dates by themselves: 0 if any fits.
  std::uint8_t UnclearOrders() const { return hasShortYears || HaveSeveralOrders() ? dateOrders : 0; }
  // Whether all can be read as dates in one of `dateOrders`.
  bool AreDates() const {
    const bool areAlike = !hasMonths || (hasClearMonths && !hasDays && !hasShortYears);
    return hasDates && !hasTexts && !hasNumbers && symbol == 0 && dateOrders != 0 && areAlike;
  }

 private:
  static constexpr std::uint64_t kNowhere = ~std::uint64_t{0};

  static bool IsLogical(std::string_view text);
  void Note(bool& hasKind, Kind kind, std::uint64_t place) {
    if (hasKind) return;
    hasKind = true;
    places[kind] = std::min(places[kind], place);
  }
  void AddPair(const CsvField& field);
  void AddForm(std::string_view number);
  void AddPeriod(std::string_view number) { (IsPeriod(number) ? hasPeriods : hasOtherNumbers) = true; }
  void AddUnusual(const CsvField& field, std::uint64_t place);
  bool AddNumber(std::string_view text, std::uint64_t place);
  bool AddAmount(std::string_view text, std::uint64_t place);
  bool TakeMark(std::string_view number);
  bool AddDate(std::string_view text, std::uint64_t place);
};

struct DecimalMark {
  char mark = '.';
  bool isAssumed = false;  // no number determines it, but the meaning of some depends on it
};

// The decimal marks of the columns of a file. If the caller wants a mark, it holds for all columns that don't
// require the other one. Otherwise, numbers have decimal commas if some require them and none a point. If
// commas are the separator, only columns with numbers such as 1.234,5 have: quoted 1,3 may be two answers.
// Numbers such as 12.500 beside 980 show that all of that form in the file have thousands, unless others
// require the point. Amounts have the mark that others in the same currency require, or else that of the file
// if the currency usually has it, too. If not, three digits after a mark are thousands, also in numbers.
// Codes such as 1.1 in the first column don't determine the mark.
class DecimalMarks {
 public:
  DecimalMarks(std::span<const CsvColumnStatistics> columns, char itsSeparator, char itsWantedMark);

  DecimalMark Of(const CsvColumnStatistics& column) const;

 private:
  enum Marks : std::uint8_t { kPoint = 1, kComma = 2 };

  static std::uint8_t UnclearMarks(const CsvColumnStatistics& column);  // which may be between thousands
  DecimalMark OfMoney(const CsvColumnStatistics& column) const;

  const char separator, wantedMark;                                    // 0: none is wanted
  std::array<std::uint8_t, std::size(kAmountSymbols) + 1> required{};  // by symbol; 0: numbers without one
  std::uint8_t usual = 0;         // required by numbers without a symbol, or else by amounts
  std::uint8_t thousands = 0;     // marks between thousands that some columns show and none requires
  bool hasCommas = false;         // some number without a symbol
  bool hasIndianGroups = false;   // so commas are rather between thousands
  bool arePointsAssumed = false;  // although only commas are required
  bool hasBothMarks = false;      // in different columns
  bool hasChapters = false;       // in the first column
};

// The orders of day, month and year, as they are appended to names of columns.
inline constexpr std::pair<std::string_view, DateOrder> kDateOrders[] = {
    {":ymd", kYearFirst}, {":dmy", kDayFirst}, {":mdy", kMonthFirst}};

// Suggests these orders for the dates of a column, such as "--date day:dmy or --date day:mdy", and "--date
// day" if there are none.
std::string SuggestOrders(const std::string& column, std::uint8_t orders,
                          const std::string& option = "--date ");

// Suggests to read a list of columns as numbers.
std::string SuggestNumbers(const std::string& columns);
// Suggests to load a table again with this column as text, to keep such codes or texts.
std::string SuggestTexts(const std::string& kept, const std::string& column);

// A column of the file, and how its fields are converted.
struct CsvColumn {
  static constexpr std::string_view kMissingWord = "NA";

  std::string name;
  CsvColumnStatistics fields{};
  bool isNumeric = false;           // all fields are numbers or missing, without codes such as 01234
  DateKind dates = DateKind::None;  // date columns are numeric, too
  std::size_t width = 1;            // bytes of a text
  char decimalMark = '.';
  bool isMarkAssumed = false;            // and some numbers depend on it
  bool isVerbatim = false;               // text, as the caller wants
  bool mustBeDates = false;              // as the caller wants
  std::optional<DateOrder> dateOrder{};  // as the caller says
  bool isTypeKnown = false;              // independently of the fields
  bool isIgnored = false;                // the column isn't loaded
  bool isWordMissing = false;            // unquoted NA is a missing value
  std::optional<bool> areCodes{};        // the texts of the table, such as those of countries, if it has some
  std::string oddText{};                 // the first of a few texts among numbers or dates, with its line
  const Transcoder* encoding = nullptr;  // of the table, if it isn't UTF-8

  // Determines the type from the fields of the column.
  void SetType(const CsvColumnStatistics& found, DecimalMark mark);

  // Whether the numbers may have decimal commas although the file suggests points: 1,250 and 12,5 decimals,
  // or 1.250 a thousand.
  bool MayHaveCommas() const {
    return decimalMark == '.' && fields.symbol == 0 && fields.hasCommas != fields.hasUnclearPoints &&
           fields.AreNumbers(',');
  }
  // Sets the type to that of an existing column. Throws if no field can be converted; other fields are
  // checked when they are read.
  void ReadAs(bool asNumbers, DateKind itsDates);
  void ReadAsWritten();
  bool IsEmpty() const { return !isNumeric && fields.IsEmpty(); }
  // Whether it is text although it could have another type.
  bool IsUnclear() const { return !isTypeKnown && (HasUnclearDates() || !oddText.empty()); }
  // Whether it is text, but contains dates if the caller says in which order: that of day and month is
  // ambiguous, or texts such as 10-11-12 and 01.2024 may also be codes.
  bool HasUnclearDates() const {
    return !isTypeKnown && dates == DateKind::None &&
           (fields.AreDates() || (!isNumeric && fields.MayBeDates()));
  }
  // Reads the column as dates. `order` is required if it is ambiguous.
  void ReadAsDate(std::optional<DateOrder> order = {});

  // Converts a text to the encoding of the table. Throws if it can't be represented or is too long.
  void Encode(const CsvField& field, std::span<char> target) const;

  // Whether a text that can't be converted becomes a missing value: it stands for no date, or the caller
  // wants numbers, or dates and the column has some. Dates in another order aren't omitted.
  bool IsOmitted(std::string_view text) const;

  // Converts a field; empty if it isn't a number or date, as the column requires.
  std::optional<double> ReadValue(std::string_view text) const;

 private:
  std::optional<double> ReadPlain(std::string_view text) const;  // a number without a currency
};

}  // namespace zolt
