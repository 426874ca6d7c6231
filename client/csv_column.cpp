#include "client/csv_column.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>
#include <stdexcept>

#include "host/api/missing.h"
#include "runtime/text/literals.h"

namespace zolt {
namespace {

[[noreturn]] void RefuseOrder(const CsvColumn& column, const std::string& option) {
  const auto suggest = [&](const char* order) { return option + ForShell(ForList(column.name + order)); };
  const std::string yearFirst = column.hasShortYears ? suggest(":ymd") + ", " : "";
  throw std::runtime_error("The order of day and month in column \"" + column.name + "\" is ambiguous. Use " +
                           yearFirst + suggest(":dmy") + " or " + suggest(":mdy") + '.');
}

}  // namespace

// Words that programs don't quote even if they quote texts.
bool CsvColumnStatistics::IsLogical(std::string_view text) {
  return text.empty() || text == CsvColumn::kMissingWord || text == "TRUE" || text == "FALSE";
}

void CsvColumnStatistics::AddPair(const CsvField& field) {
  const bool isMissing = field.text == CsvColumn::kMissingWord;
  hasMissingWord |= isMissing && !field.isQuoted;
  hasPairs |= !isMissing;
}

CsvColumnStatistics::Kind CsvColumnStatistics::KindOf(std::string_view text) {
  if (ReadNumber(text)) return Number;
  if (SplitAmount(text)) return Amount;
  if (ReadMonth(text)) return Month;
  return OrdersOfDate(text).possible != 0 ? Date : Text;
}

std::optional<std::uint64_t> CsvColumnStatistics::FindOddField() const {
  constexpr std::uint32_t kMany = 10;
  const auto usual = static_cast<std::size_t>(std::ranges::max_element(counts) - counts.begin());
  const std::uint32_t others = std::accumulate(counts.begin(), counts.end(), 0u) - counts[usual];
  if (usual == Text || counts[usual] < kMany * std::max(others, 1u)) return {};
  auto odd = places;
  odd[usual] = kNowhere;
  const std::uint64_t first = std::ranges::min(odd);
  return first == kNowhere ? std::nullopt : std::optional(first);
}

void CsvColumnStatistics::AddUnusual(const CsvField& field, std::uint64_t place) {
  // A column with a date such as 10-11-12 is text by default. For --date, only times matter then.
  constexpr std::size_t kShortDate = 8;
  if (hasShortYears && field.text.size() <= kShortDate) return;
  // A quoted "." is text; unquoted it is a missing number.
  const bool isPoint = field.isQuoted && field.text == ".";
  if (!isPoint && !hasDates && (AddAmount(field.text, place) || AddNumber(field.text, place))) return;
  if (!isPoint && (AddDate(field.text, place) || IsMissingNumber(field.text))) return;
  Note(hasTexts, Text, place);
}

bool CsvColumnStatistics::AddNumber(std::string_view text, std::uint64_t place) {
  if (!TakeMark(text)) return false;
  Note(hasNumbers, Number, place);
  return true;
}

bool CsvColumnStatistics::AddAmount(std::string_view text, std::uint64_t place) {
  const auto amount = SplitAmount(text);
  if (!amount || !TakeMark(amount->number)) return false;
  if (sign == 0) sign = amount->sign, places[Amount] = place;
  if (sign != amount->sign) Note(hasTexts, Text, place);
  return true;
}

// Finds out which decimal mark a number requires. Returns false for other texts.
bool CsvColumnStatistics::TakeMark(std::string_view number) {
  const std::optional<double> plain = ReadNumber(number);
  const bool isPlain = plain.has_value();
  hasLongNumbers |= isPlain && *plain == std::trunc(*plain) && (*plain >= 1e12 || *plain <= -1e11);
  if (isPlain && (needsPoint || number.find('.') == number.npos)) {
    hasCodes |= IsCode(number);
    return true;
  }
  const bool withPoint = isPlain || ReadMarkedNumber(number, '.'),
             withComma = ReadMarkedNumber(number, ',').has_value();
  if (!withPoint && !withComma) return false;
  needsPoint |= !withComma;
  needsComma |= !withPoint;
  hasComma |= number.find(',') != number.npos;
  hasUnclearMark |= withPoint && withComma;
  return true;
}

bool CsvColumnStatistics::AddDate(std::string_view text, std::uint64_t place) {
  if (ReadMonth(text)) {
    hasClearMonths |= !MayBeSeason(text);
    dateOrders &= kYearFirst;
    Note(hasMonths, Month, place);
    return hasDates = true;
  }
  const DateOrders orders = OrdersOfDate(text);
  if (orders.withShortYears == 0) return false;
  orders.possible != 0 ? Note(hasDays, Date, place) : Note(hasShortYears, Text, place);
  dateOrders &= orders.withShortYears;
  hasTimes |= orders.hasTime;
  hasZones |= orders.hasZone;
  timeDecimals = std::max(timeDecimals, orders.decimals);
  return hasDates = true;
}

DecimalMark FindDecimalMark(std::span<const CsvColumnStatistics> columns, char separator, bool withAmounts) {
  bool gains = false, isClear = false;
  for (const CsvColumnStatistics& column : columns) {
    if (!column.AreNumbers() || (column.needsPoint && column.needsComma)) continue;
    if (column.sign != 0 && !withAmounts) continue;
    if (column.needsPoint) return {'.'};
    isClear |= column.needsComma;
    gains |= column.needsComma || (column.hasComma && separator == ';');
  }
  return {gains && separator != ',' ? ',' : '.', !isClear};
}

void CsvColumn::SetType(const CsvColumnStatistics& found, char decimalMark) {
  const bool hasOthers = decimalMark == ',' ? found.needsPoint : found.needsComma;
  const bool hasOnlySomeSigns = found.hasNumbers && found.sign != 0;
  hasTexts = found.hasTexts || found.hasDates || hasOnlySomeSigns || hasOthers;
  isNumeric = found.AreNumbers() && !hasTexts && !found.hasCodes;
  sign = found.sign;
  width = found.width;
  hasPairs = found.hasPairs;
  hasCodes = found.hasCodes;
  hasMissingWord = found.hasMissingWord;
  hasLongNumbers = found.hasLongNumbers;
  hasDates = found.AreDates();
  hasShortYears = found.hasShortYears;
  dateOrders = found.dateOrders;
  hasTimes = found.hasTimes;
  hasZones = found.hasZones;
  timeDecimals = found.timeDecimals;
  dates = DateKind::None;
  if (hasDates && std::has_single_bit(found.dateOrders)) {
    isNumeric = true;
    dates = found.hasTimes ? DateKind::DateTimes : DateKind::Dates;
  }
}

void CsvColumn::ReadAs(bool asNumbers, DateKind itsDates) {
  const auto refuse = [&](const char* has, const char* wanted) {
    throw std::runtime_error("Column \"" + name + "\" of the file contains " + has +
                             ", but that of the table " + wanted + '.');
  };
  const bool areDates = hasDates || dates != DateKind::None;
  if (itsDates == DateKind::Dates && dates == DateKind::DateTimes) refuse("times", "dates");
  if (itsDates == DateKind::None && asNumbers && hasTexts) refuse(areDates ? "dates" : "texts", "numbers");
  if (itsDates == DateKind::None && mustBeDates) refuse("dates", asNumbers ? "numbers" : "texts");
  if (itsDates != DateKind::None && NeedsOrder()) RefuseOrder(*this, "--date ");
  isNumeric = asNumbers;
  dates = itsDates;
  // The file doesn't determine the type.
  hasDates = false;
  oddText.clear();
}

void CsvColumn::ReadAsWritten() {
  ReadAs(false, DateKind::None);
  isVerbatim = true;
  isWordMissing = false;
}

void CsvColumn::ReadAsDate(std::optional<DateOrder> order) {
  mustBeDates = true;
  if (dates != DateKind::None && !order) return;
  if (order) dateOrders = *order;
  if (NeedsOrder() && !order) RefuseOrder(*this, "");
  isOrderKnown = order.has_value();
  isNumeric = true;
  if (dates == DateKind::None) dates = hasTimes ? DateKind::DateTimes : DateKind::Dates;
}

void CsvColumn::Encode(const CsvField& field, std::span<char> target) const {
  std::string written(field.Length(), ' ');
  field.Copy(written.data(), written.size());
  const std::string encoded = encoding->Encode(FromUtf8(written));
  if (encoded.size() > target.size() || ToUtf8(encoding->Decode(encoded)) != written) {
    throw std::runtime_error("\"" + written + "\" can't be stored in column \"" + name +
                             "\" of the table, which holds " + std::to_string(target.size()) +
                             " bytes in the encoding " + std::string(encoding->Name()) + ".");
  }
  std::ranges::fill(std::ranges::copy(encoded, target.begin()).out, target.end(), ' ');
}

std::optional<double> CsvColumn::ReadValue(std::string_view text, char decimalMark) const {
  std::optional<double> value;
  if (text.empty()) return kMissing;
  if (dates != DateKind::None) {
    const auto order = static_cast<DateOrder>(dateOrders & -dateOrders);
    value = ReadDate(text, order, dates == DateKind::DateTimes, isOrderKnown);
    if (!value) value = ReadCompactDate(text, dates == DateKind::DateTimes);
    if (!value && dates == DateKind::Dates) value = ReadMonth(text);
  } else if (sign != 0) {
    value = ReadAmount(text, decimalMark);
  } else {
    if (decimalMark == ',') value = ReadMarkedNumber(text, decimalMark);
    if (!value) value = ReadNumber(text);
    if (!value) value = ReadMarkedNumber(text, decimalMark);
  }
  if (!value && IsMissingNumber(text)) value = kMissing;
  return value;
}

}  // namespace zolt
