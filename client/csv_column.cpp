#include "client/csv_column.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>
#include <stdexcept>

#include "host/api/formats.h"
#include "host/api/missing.h"
#include "runtime/text/literals.h"

namespace zolt {
namespace {

[[noreturn]] void RefuseOrder(const CsvColumn& column, const std::string& option) {
  throw std::runtime_error("The dates in column \"" + column.name + "\" are ambiguous. Use " +
                           SuggestOrders(column.name, column.fields.dateOrders, option) + '.');
}

bool IsMoney(std::uint8_t symbol) { return symbol != 0 && kAmountSymbols[symbol - 1].text != kPercent; }

}  // namespace

std::string SuggestOrders(const std::string& column, std::uint8_t orders, const std::string& option) {
  if (orders == 0) return option + ForShell(ForList(column));
  std::string suggested;
  for (const auto& [ending, order] : kDateOrders) {
    if (!(orders & order)) continue;
    orders ^= order;
    if (!suggested.empty()) suggested += orders == 0 ? " or " : ", ";
    suggested += option + ForShell(ForList(column + std::string(ending)));
  }
  return suggested;
}

std::string SuggestNumbers(const std::string& columns) {
  return "To read numbers, use --number " + ForShell(columns) + '.';
}

std::string SuggestTexts(const std::string& kept, const std::string& column) {
  return "To keep " + kept + ", load the table with --text " + ForShell(ForList(column)) + '.';
}

// Words that programs don't quote even if they quote texts.
bool CsvColumnStatistics::IsLogical(std::string_view text) {
  return text.empty() || text == CsvColumn::kMissingWord || text == "TRUE" || text == "FALSE";
}

void CsvColumnStatistics::AddPair(const CsvField& field) {
  if (field.text == CsvColumn::kMissingWord) {
    hasMissingWord |= !field.isQuoted;
    return;
  }
  const auto isCapital = [](char each) { return each >= 'A' && each <= 'Z'; };
  pairSurplus += std::ranges::all_of(field.text, isCapital) ? 1 : -1;
}

void CsvColumnStatistics::AddForm(std::string_view number) {
  const bool isNegative = number.starts_with('-');
  const std::size_t end = std::min(number.find('.'), number.size()), digits = end - isNegative;
  if (end == number.size() && number != "0") (digits <= 3 ? hasHundreds : hasThousands) = true;
  hasMeasures |= isNegative || number.starts_with('0') || digits > 2;
}

CsvColumnStatistics::Kind CsvColumnStatistics::KindOf(std::string_view text) {
  if (ReadNumber(text)) return IsCode(text) ? Code : Number;
  if (SplitAmount(text)) return Amount;
  const bool mayBeMarked = text.front() <= '9' && IsDigit(text.back());  // few texts
  if (mayBeMarked && (ReadMarkedNumber(text, '.') || ReadMarkedNumber(text, ','))) return MarkedNumber;
  if (ReadMonth(text)) return Month;
  return OrdersOfDate(text).withShortYears != 0 ? Date : Text;
}

void DecimalCounts::Add(std::string_view decimals) {
  const auto count = static_cast<std::uint8_t>(std::min(decimals.size(), std::size_t{0xFE}));
  fewest = std::min(fewest, count);
  most = std::max(most, count);
  std::uint8_t& alike = decimals.ends_with('0') ? padded : exact;
  alike = std::max(alike, count);
}

void CsvColumnStatistics::Count(const CsvField& field, std::uint64_t place) {
  const std::string_view text = TrimBlanks(field.text);
  if (text.starts_with(kRealMinus)) return Count({WithPlainMinus(text)}, place);
  if (text.empty() || IsMissingNumber(text)) return;
  // Others may be numbers, even if most are missing.
  if (!mustBeNumbers && text.find_first_not_of('-') == text.npos) return;
  const Kind kind = KindOf(text);
  // 2- may be a grade, unless there are others such as 92-.
  const std::string_view accounted =
      kind == Text ? FindAccountedNumber(text, mustBeNumbers && text.size() > 2) : std::string_view();
  if (!accounted.empty() && KindOf(accounted) <= MarkedNumber) {
    hasAccounts = true;
    return Count({accounted}, place);
  }
  ++counts[kind];
  if (kind == Number) AddForm(text);
  hasLongWholes |= kind == Text && text.find('.') == text.npos && TextToNumber(text);
  constexpr std::size_t kCompactDate = 8;
  if ((kind == Number && text.size() == kCompactDate && IsYear(text.substr(0, 4))) || IsPeriod(text))
    compactDates += ReadCompactDate(text, false).has_value();
  // Times such as " 9:05" are sorted.
  const TimeForm form = kind == Number ? TimeForm::Number
                        : kind == Text ? FormOfTime(field.text)
                                       : TimeForm::None;
  ++times[static_cast<std::size_t>(form)];
  const std::size_t mark = kind == Number         ? text.find('.')
                           : kind == MarkedNumber ? text.rfind(',')
                                                  : text.npos;
  if (mark < text.size() - 1) (kind == Number ? behindPoints : behindCommas).Add(text.substr(mark + 1));
  if (hasTexts && kind <= Amount && !AddAmount(text, place)) AddNumber(text, place);
  if (hasTexts && (kind == Date || kind == Month)) AddDate(text, place);
}

void CsvColumnStatistics::KeepNumbers() {
  hasTexts = hasDates = false;
  if (!hasNonZeros || !ArePercentages()) return;
  // Beside 5%, 7 may be 7%, so only the more frequent ones are read, and 0.
  counts[Amount] > counts[Number] + counts[MarkedNumber] ? void(hasNonZeros = false) : void(symbol = 0);
}

TimeOrder CsvColumnStatistics::OrderOfTimes() const {
  const auto count = [&](TimeForm form) { return times[static_cast<std::size_t>(form)]; };
  const auto numbers = count(TimeForm::Number),
             hours = count(TimeForm::ShortHour) + count(TimeForm::LongHour),
             seconds = count(TimeForm::ShortHourWithSeconds) + count(TimeForm::LongHourWithSeconds),
             hundreds = count(TimeForm::Hundreds), unsorted = count(TimeForm::Unsorted),
             all = hours + seconds + hundreds + unsorted;
  if (all == 0 || numbers + all <= count(TimeForm::None)) return TimeOrder::Sorted;
  if ((numbers > 0) + (hours > 0) + (seconds > 0) + (hundreds > 0) > 1 || unsorted > 0)
    return TimeOrder::Mixed;
  const auto shortOnes = count(TimeForm::ShortHour) + count(TimeForm::ShortHourWithSeconds);
  return shortOnes > 0 && shortOnes < hours + seconds ? TimeOrder::LacksZeros : TimeOrder::Sorted;
}

CsvColumnStatistics::Kind CsvColumnStatistics::UsualKind() const {
  const auto most = std::ranges::max_element(counts);
  return *most == 0 ? Text : static_cast<Kind>(most - counts.begin());
}

std::optional<std::uint64_t> CsvColumnStatistics::FindOddField(char separator, char wantedMark) const {
  if (MayBeDates()) return {};
  if (MayBeDecimals()) return places[hasLongDecimals ? Text : Code];
  if (AreExponents()) return places[Number];
  if (symbol != 0 && AreNumbers() && AreCodes()) return places[Amount];
  CsvColumnStatistics numbers = *this;
  numbers.KeepNumbers();
  const char mark = DecimalMarks({&numbers, 1}, separator, wantedMark).Of(numbers).mark;
  auto found = counts;
  auto odd = places;
  if (!AreNumbers() && numbers.AreNumbers(mark) && !AreCodes()) {
    found[Number] += std::exchange(found[MarkedNumber], 0);
    odd[MarkedNumber] = kNowhere;
  }
  const auto usual = static_cast<std::size_t>(std::ranges::max_element(found) - found.begin());
  const std::uint32_t others = std::accumulate(found.begin(), found.end(), 0u) - found[usual];
  // 01067 is a code beside 10115, but not beside 5.
  const bool areTexts = usual == Text || usual == MarkedNumber || usual == Code ||
                        (usual == Number && hasCodes && !hasHundreds);
  // Beside some times such as 1:00.32, 59.40 is a time, too.
  const std::uint32_t least = OrderOfTimes() == TimeOrder::Mixed ? 10 * others : others;
  if (areTexts || found[usual] <= least) return {};
  odd[usual] = kNowhere;
  const std::uint64_t first = std::ranges::min(odd);
  return first == kNowhere ? std::nullopt : std::optional(first);
}

void CsvColumnStatistics::AddUnusual(const CsvField& field, std::uint64_t place) {
  const std::string_view text = field.text;
  if (text.starts_with(kRealMinus)) return AddUnusual({WithPlainMinus(text)}, place);
  // A quoted "." is text; unquoted it is a missing number.
  if (field.isQuoted && text == ".") return Note(hasTexts, Text, place);
  if (IsMissingNumber(text)) {
    hasMissingPoint |= TrimBlanks(text).starts_with('.');
    return;
  }
  if (!hasDates && (AddAmount(text, place) || AddNumber(text, place))) return;
  if (AddDate(text, place)) return;
  if (TextToNumber(text)) (text.find('.') == text.npos ? hasLongWholes : hasLongDecimals) = true;
  Note(hasTexts, Text, place);
}

bool CsvColumnStatistics::AddNumber(std::string_view text, std::uint64_t place) {
  if (!TakeMark(text)) return false;
  const std::string_view trimmed = TrimBlanks(text);
  if (IsCode(trimmed)) Note(hasCodes, Code, place);
  MayBeExponentCode(trimmed) ? void(hasExponents = true) : AddPeriod(text);
  hasNonZeros |= text.find_first_of("123456789") != text.npos;
  Note(hasNumbers, Number, place);
  if (needsComma || hasOtherMarks) places[MarkedNumber] = std::min(places[MarkedNumber], place);
  return true;
}

bool CsvColumnStatistics::AddAmount(std::string_view text, std::uint64_t place) {
  const auto amount = SplitAmount(text);
  if (!amount || !TakeMark(amount->number)) return false;
  if (symbol == 0) symbol = amount->symbol, places[Amount] = place;
  if (symbol != amount->symbol) Note(hasTexts, Text, place);
  hasSymbolsBehind |= amount->isSymbolBehind;
  hasQuantities |= amount->isSymbolBehind || !kAmountSymbols[amount->symbol - 1].MayBeginCode() ||
                   !std::ranges::all_of(amount->number, IsDigit);
  return true;
}

// Finds out which decimal mark a number requires. Returns false for other texts.
bool CsvColumnStatistics::TakeMark(std::string_view number) {
  const std::optional<double> plain = ReadNumber(number);
  const bool isPlain = plain.has_value(), hasPoint = number.find('.') != number.npos;
  hasLongNumbers |= isPlain && *plain == std::trunc(*plain) && (*plain >= 1e12 || *plain <= -1e11);
  // 1.25E+03 has a point even beside decimal commas.
  if (isPlain && (needsPoint || !hasPoint || number.find_first_of("eE") != number.npos)) return true;
  const bool withPoint = isPlain || ReadMarkedNumber(number, '.'),
             withComma = ReadMarkedNumber(number, ',').has_value(), isUnclear = withPoint && withComma,
             hasComma = number.find(',') != number.npos;
  if (!withPoint && !withComma) return false;
  needsPoint |= !withComma;
  needsComma |= !withPoint;
  hasUnclearPoints |= isUnclear && hasPoint;
  hasCommas |= hasComma;
  const std::size_t digits = std::min(number.find_first_of("0123456789"), number.size());  // none in ","
  hasShortGroups |= number.substr(digits).find_first_of(".,") < 3;
  hasLongGroups |= !isUnclear && !(withPoint ? hasPoint : hasComma);
  if (isPlain) return true;
  number = TrimBlanks(number);
  number.remove_prefix(number.starts_with('-') || number.starts_with('+'));
  const std::size_t mark = number.find_first_not_of("0123456789.,eE+-");
  hasOtherMarks |= mark != number.npos;
  const std::size_t wholeEnd = std::min(number.find('.'), number.size());
  hasIndianGroups |= withPoint && wholeEnd > 7 && number[wholeEnd - 7] == ',';
  // Codes such as 501 234 567 have no decimals, and begin with three digits or are longer than 1 234 567.
  constexpr std::size_t kLongest = 9;
  hasQuantities |= mark == number.npos
                       ? hasPoint && hasComma
                       : number[mark] != ' ' || !isUnclear || (mark < 3 && number.size() <= kLongest);
  return true;
}

bool CsvColumnStatistics::AddDate(std::string_view text, std::uint64_t place) {
  if (!hasShortYears && ReadMonth(text)) {  // beside 10-11-12, months are texts
    hasClearMonths |= !MayBeSeason(text);
    Note(hasMonths, Month, place);
    return hasDates = true;
  }
  const DateOrders orders = OrdersOfDate(text);
  hasTimes |= orders.hasTime;  // also if the caller wants another order
  if (orders.withShortYears == 0) return false;
  if (orders.isMissing) return Note(hasDates, Date, place), true;
  Note(orders.possible != 0 ? hasDays : hasShortYears, Date, place);
  dateOrders &= orders.withShortYears;
  hasDateCodes |= orders.mayBeCode;
  hasZones |= orders.hasZone;
  timeDecimals = std::max(timeDecimals, orders.decimals);
  return hasDates = true;
}

std::uint8_t DecimalMarks::UnclearMarks(const CsvColumnStatistics& column) {
  return static_cast<std::uint8_t>(kPoint * column.hasUnclearPoints | kComma * column.hasCommas);
}

DecimalMarks::DecimalMarks(std::span<const CsvColumnStatistics> columns, char itsSeparator,
                           char itsWantedMark)
    : separator(itsSeparator), wantedMark(itsWantedMark) {
  std::uint8_t all = 0;  // required marks
  for (const CsvColumnStatistics& column : columns) {
    hasIndianGroups |= column.AreNumbers() && column.hasIndianGroups;
    if (!column.ShowMark()) continue;
    if (&column == columns.data() && separator != ',' && column.MayBeChapters()) {
      hasChapters = true;
      continue;
    }
    const std::uint8_t needed = column.needsPoint ? kPoint : column.needsComma ? kComma : 0;
    all |= needed;
    if (column.symbol != 0 || !column.hasOtherMarks) required[column.symbol] |= needed;
    if (column.hasOtherMarks) continue;  // beside 1 234,5, 1.250 may have decimals
    usual |= needed;
    hasCommas |= column.symbol == 0 && column.hasCommas;
    if (column.symbol == 0 && column.AreThousands()) thousands |= UnclearMarks(column);
  }
  if (separator == ',') required[0] = kPoint;
  arePointsAssumed = separator == ',' && all == kComma;
  hasBothMarks = all == (kPoint | kComma);
  if (required[0] != 0) usual = required[0];
  for (const CsvColumnStatistics& column : columns) {
    if (!column.ShowMark() || !IsMoney(column.symbol)) continue;
    thousands |= UnclearMarks(column) & (OfMoney(column).mark == ',' ? kPoint : kComma);
  }
  thousands &= ~all;
}

DecimalMark DecimalMarks::Of(const CsvColumnStatistics& column) const {
  const bool isAmount = column.symbol != 0;
  // Beside 1.125, even 1.234,5 may be a typing error.
  const bool mayDiffer =
      isAmount || wantedMark || column.mustBeNumbers || (column.HaveQuantities() && !column.hasUnclearPoints);
  // Columns with both marks are only read if the caller wants numbers.
  if (column.needsPoint && column.needsComma) return {wantedMark ? wantedMark : '.', !wantedMark};
  if (column.needsPoint) return {'.'};
  if (column.needsComma && mayDiffer) return {','};
  if (wantedMark) return {wantedMark};
  const std::uint8_t alike = required[column.symbol];
  if (alike == kComma) return {','};
  const bool areThousands = column.AreThousands() || (thousands & UnclearMarks(column)) != 0;
  if (!isAmount && areThousands && !(alike == kPoint && column.hasCommas))
    return {column.hasCommas ? '.' : ',', true};
  if (alike == kPoint) return {'.', !isAmount && (arePointsAssumed || (hasBothMarks && !column.needsComma))};
  if (IsMoney(column.symbol)) return OfMoney(column);
  // Percentages such as 3.375% have decimals.
  if (usual == kComma && !(isAmount && column.hasUnclearPoints)) return {',', column.MayHavePoints()};
  if (usual == kPoint) return {'.', isAmount && column.hasCommas};
  const bool areCommas =
      separator == ';' && usual == 0 && !hasIndianGroups && !hasChapters && (hasCommas || column.hasCommas);
  return {areCommas ? ',' : '.', true};
}

// Finds the mark if no column in the same currency requires one. Unless the file has the decimal mark that is
// usual for the currency, three digits are thousands.
DecimalMark DecimalMarks::OfMoney(const CsvColumnStatistics& column) const {
  const bool areWithCommas = column.hasSymbolsBehind || kAmountSymbols[column.symbol - 1].hasCommas,
             areAlike = usual == (areWithCommas ? kComma : kPoint);
  const bool isComma = areAlike ? areWithCommas : !column.hasCommas;
  const bool isClear =
      isComma ? usual == kComma : usual == kPoint && !areWithCommas && !column.hasUnclearPoints;
  return {isComma ? ',' : '.', !isClear};
}

void CsvColumn::SetType(const CsvColumnStatistics& found, DecimalMark mark) {
  fields = found;
  width = found.width;
  decimalMark = mark.mark;
  const bool areNumbers =
      found.mustBeNumbers || (found.AreNumbers() && !found.AreCodes() && !found.AreExponents());
  isMarkAssumed = mark.isAssumed && areNumbers && (found.hasUnclearPoints || found.hasCommas);
  const bool areDates = found.AreDates() && found.UnclearOrders() == 0 && !found.hasDateCodes;
  dates = !areDates ? DateKind::None : found.hasTimes ? DateKind::DateTimes : DateKind::Dates;
  const bool arePoints = found.IsEmpty() && found.hasMissingPoint;  // missing numbers
  isNumeric = areDates || arePoints || found.mustBeNumbers || (areNumbers && found.AreNumbers(decimalMark));
}

void CsvColumn::ReadAs(bool asNumbers, DateKind itsDates) {
  const auto refuse = [&](const std::string& has, const char* wanted, const std::string& advice = {}) {
    throw std::runtime_error("Column \"" + name + "\" of the file contains " + has +
                             ", but that of the table " + wanted + '.' + advice);
  };
  const bool areDates = dates != DateKind::None || fields.AreDates(),
             haveTexts = !fields.IsEmpty() && !fields.mustBeNumbers && !fields.AreNumbers(decimalMark);
  if (itsDates == DateKind::Dates && dates == DateKind::DateTimes) refuse("times", "dates");
  if (itsDates == DateKind::None && asNumbers && haveTexts) {
    if (fields.hasLongWholes)
      refuse("numbers with more than 15 digits", "shorter ones", ' ' + SuggestTexts("all digits", name));
    const std::string texts = oddText.empty() ? "texts" : "texts such as " + oddText;
    refuse(areDates ? "dates" : texts, "numbers",
           fields.AreNumbers() ? " To read decimal commas, use --decimal ','."
           : areDates          ? ""
                               : ' ' + SuggestNumbers(ForList(name)) + ' ' + SuggestTexts("texts", name));
  }
  if (fields.mustBeNumbers && !asNumbers) refuse("numbers", "texts");
  if (fields.mustBeNumbers && itsDates != DateKind::None) refuse("numbers", "dates");
  if (itsDates == DateKind::None && mustBeDates) refuse("dates", asNumbers ? "numbers" : "texts");
  if (itsDates != DateKind::None && !mustBeDates && fields.UnclearOrders() != 0)
    RefuseOrder(*this, "--date ");
  isNumeric = asNumbers;
  dates = itsDates;
  isTypeKnown = true;
}

void CsvColumn::ReadAsWritten() {
  ReadAs(false, DateKind::None);
  fields.mustBeTexts = true;
  isVerbatim = true;
  isWordMissing = false;
}

void CsvColumn::ReadAsDate(std::optional<DateOrder> order) {
  mustBeDates = true;
  if (dates != DateKind::None && !order) return;
  if (!order && fields.HaveSeveralOrders()) RefuseOrder(*this, "");
  dateOrder = order;
  isNumeric = true;
  if (dates == DateKind::None) dates = fields.hasTimes ? DateKind::DateTimes : DateKind::Dates;
}

bool CsvColumn::IsOmitted(std::string_view text) const {
  if (fields.mustBeNumbers) return true;
  const DateOrders orders = OrdersOfDate(text);
  return orders.isMissing || (mustBeDates && (fields.hasDates || isTypeKnown) && orders.withShortYears == 0);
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

std::optional<double> CsvColumn::ReadPlain(std::string_view text) const {
  std::optional<double> value;
  if (decimalMark == ',') value = ReadMarkedNumber(text, decimalMark);
  if (!value) value = ReadNumber(text);
  if (!value) value = ReadMarkedNumber(text, decimalMark);
  // The column may have both marks if the caller wants numbers.
  if (!value && fields.needsComma) value = ReadMarkedNumber(text, ',');
  // So do they accept that the last digits of long numbers are lost.
  if (!value && fields.mustBeNumbers) value = TextToNumber(text);
  const std::string_view accounted =
      !value && fields.hasAccounts ? FindAccountedNumber(text, fields.mustBeNumbers) : std::string_view();
  if (!accounted.empty()) value = ReadPlain(accounted);
  return value && !accounted.empty() ? -*value : value;
}

std::optional<double> CsvColumn::ReadValue(std::string_view text) const {
  std::optional<double> value;
  if (text.empty()) return kMissing;
  if (text.starts_with(kRealMinus)) return ReadValue(WithPlainMinus(text));
  if (dates != DateKind::None) {
    const auto order = dateOrder.value_or(static_cast<DateOrder>(fields.dateOrders & -fields.dateOrders));
    value = ReadDate(text, order, dates == DateKind::DateTimes, dateOrder || fields.hasShortYears);
    if (!value) value = ReadCompactDate(text, dates == DateKind::DateTimes);
    if (!value && dates == DateKind::Dates) value = ReadMonth(text);
  } else {
    if (fields.symbol != 0) value = ReadAmount(text, fields.symbol, decimalMark);
    if (!value) {
      const std::optional<double> plain = ReadPlain(text);
      if (plain && (IsMissing(*plain) || *plain == 0 || fields.symbol == 0 || fields.hasNonZeros))
        value = plain;
    }
  }
  if (!value && IsMissingNumber(text)) value = kMissing;
  return value;
}

}  // namespace zolt
