#include "programs/commands/text_values.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "client/rows.h"
#include "host/api/formats.h"
#include "programs/commands/command.h"

namespace zolt {
namespace {

constexpr std::int64_t kRead = 1000;  // rows

std::set<std::string> DifferentTexts(const QJTable& rows) {
  std::set<std::string> texts;
  const bool hasTexts = !rows.Columns().empty() && !rows.Columns()[0].IsNumeric();
  for (std::size_t row = 0; hasTexts && row < rows.Rows(); ++row)
    texts.emplace(TrimBlanks(rows.Columns()[0].TextAt(row)));
  return texts;
}

bool BeginsWithNumber(const std::string& text) { return IsDigit(text[text.starts_with('-')]); }
std::size_t CountDigits(const char* text) { return std::strspn(text, "0123456789"); }

// Writes all whole numbers in the same width, so that texts sort as people read them: A-9 before A-20.
std::string PadNumbers(const std::string& text, bool haveDecimals) {
  constexpr std::size_t kWidth = 40;
  std::string padded;
  for (char last = ' '; const char& each : text) {
    const bool isWhole = !IsDigit(last) && last != ',' && !(haveDecimals && last == '.');
    if (isWhole && IsDigit(each)) padded.append(kWidth - std::min(CountDigits(&each), kWidth), '0');
    padded += last = each;
  }
  return padded;
}

// What is before the last digits of a constant, if they are no number but the beginning of codes: 44 of 4451,
// unless others have as few digits, and 10 of 1011 beside 01 and 0111, as numbers have zeros for one width.
std::optional<std::string> FindBeginning(const std::set<std::string>& texts, const std::string& constant) {
  const std::size_t place = constant.find_last_not_of("0123456789") + 1;
  const std::string before = constant.substr(0, place);
  const auto readNumber = [&](const std::string& text) {  // without zeros
    return std::to_string(std::strtoull(text.c_str() + place, nullptr, 10));
  };
  bool isNumber = place == constant.size();
  std::set<std::size_t> widths;  // of numbers with zeros
  for (const std::string& text : texts) {
    if (!text.starts_with(before) || !IsDigit(text[place])) continue;
    isNumber |= readNumber(text).size() <= readNumber(constant).size();
    if (text[place] == '0' && IsDigit(text[place + 1])) widths.insert(CountDigits(text.c_str() + place));
  }
  return isNumber && widths.size() < 2 ? std::nullopt : std::optional(before);
}

}  // namespace

std::set<std::string> ReadFirstTexts(const ServerAddress& server, const std::string& table,
                                     const Text& column, const std::string& where) {
  const Selection known = TableRows{table, where}.With({column});
  return DifferentTexts(AskRows(server, {.rows = known, .columns = {column}, .count = kRead}));
}

std::set<std::string> ReadFirstResults(const ServerAddress& server, const Selection& rows,
                                       const Text& calculation, const Text& variable) {
  const Text place = variable + U"_place", most = FromAscii(std::to_string(kRead));
  Text program = variable + U" = " + calculation;
  program += U"; if missing(" + variable + U") then delete";
  program += U"; " + place + U" + 1; if " + place + U" > " + most + U" then delete";
  return DifferentTexts(Collect(*OpenScores(server, {rows, program, {}, {variable}})));
}

CsvColumnStatistics ReadAsFields(const std::set<std::string>& texts) {
  const std::string word(sizeof(Word), ' ');  // fields are read in words
  CsvColumnStatistics found;
  std::uint64_t place = 0;
  for (const std::string& each : texts) {
    const std::string text = word + each + word;
    const CsvField field{TrimBlanks(text)};
    found.Add(field, place);
    found.Count(field, place++);
  }
  return found;
}

std::optional<Meaning> MeaningOf(const std::string& text, DateOrder order) {
  constexpr std::string_view kNumber = "-.0123456789";
  constexpr std::size_t kLongest = 40;  // other texts aren't values
  if (text.size() > kLongest) return {};
  const std::size_t end = std::min(text.find_first_not_of(kNumber), text.size());
  const std::string date = end > 0 ? text : text.substr(text.find(' ') + 1);  // Fri 01.03.2024
  // 22.4.1 may be a version.
  const bool hasShortYears = text.find('/') != text.npos || (text.size() == 8 && text[2] == '.');
  for (const DateOrder each : {order, kDayFirst, kMonthFirst, kYearFirst}) {
    if (const auto read = ReadDate(date, each, true, hasShortYears)) return Meaning{*read, kOfDates};
  }
  if (const auto month = ReadCompactDate(text, false); month && text.find_first_of("/-") != text.npos)
    return Meaning{*month * kDayLength, kOfDates};
  const std::optional<double> number = TextToNumber(text.substr(0, end));
  if (!number) return {};
  if (text.ends_with('m') || text.ends_with('M')) {  // 9am, 2:15 PM
    const std::string minutes = text.find(':') == text.npos ? ":00" : "";
    const auto time =
        ReadDate("2000-01-01 " + text.substr(0, end) + minutes + text.substr(end), kYearFirst, true);
    if (time) return Meaning{std::fmod(*time, kDayLength) / 3600, kOfTimes};
  }
  const bool hasMinutes = text.substr(end, 1) == ":";
  const auto minutes = hasMinutes ? TextToNumber(text.substr(end + 1, 2)) : std::nullopt,
             seconds = text.size() > end + 4 ? TextToNumber(text.substr(end + 4)) : 0;
  if (!minutes || !seconds) return Meaning{*number, text.substr(end)};
  const double hours = std::abs(*number) + *minutes / 60 + *seconds / 3600;
  return Meaning{text.front() == '-' ? -hours : hours, kOfTimes};
}

bool MeansValueOf(const std::string& typed, const std::string& text) {
  return std::ranges::any_of(std::array{kDayFirst, kMonthFirst}, [&](DateOrder order) {
    const std::optional<Meaning> wanted = MeaningOf(typed, order), its = MeaningOf(text, order);
    return wanted && its && wanted->value == its->value && !its->unit.empty() &&
           (wanted->unit == its->unit || (wanted->unit.empty() && its->unit.starts_with(' ')));
  });
}

std::string FindMisplaced(const std::set<std::string>& texts, const std::set<std::string>& selected,
                          const std::string& constant, const std::array<bool, 3>& accepted,
                          bool areSelected) {
  constexpr std::array kSizes{"XXS", "XS", "S", "M", "L", "XL", "XXL"};
  const auto findSize = [&](const std::string& text) { return std::ranges::find(kSizes, text); };
  const bool areSizes = texts.contains("XL") && findSize(constant) != kSizes.end();
  const Meaning limit = MeaningOf(constant).value_or(Meaning{});
  const bool isDate = limit.unit == kOfDates || IsYear(constant.substr(0, 4));
  const CsvColumnStatistics fields = ReadAsFields(texts);
  const auto isVersion = [](const std::string& text) {
    return text.starts_with('v') || std::ranges::count(text, '.') > 1;
  };
  const bool haveDecimals =  // unlike 1.9 and 1.10, 1.9.0, or v1.9
      fields.AreNumbers() ? !fields.LoseZeros('.') : std::ranges::none_of(texts, isVersion);
  const std::optional<std::string> beginning = FindBeginning(texts, constant);
  const auto isMisplaced = [&](const std::string& text) {
    const auto accepts = [&](auto order) { return accepted[1 + (order > 0) - (order < 0)]; };
    const bool isAccepted = accepts(text.compare(constant));
    if (isAccepted != areSelected) return false;
    if (areSizes && findSize(text) != kSizes.end())
      return accepts(findSize(text) - findSize(constant)) != isAccepted;
    const Meaning its = MeaningOf(text).value_or(Meaning{});
    if (isDate && its.unit == kOfDates && !IsYear(text.substr(0, 4))) return true;
    if (its.unit == kOfTimes) return accepts(its.value - limit.value) != isAccepted;
    const bool hasOtherUnit = its.unit != limit.unit && its.unit.starts_with(' ') &&
                              limit.unit.starts_with(' ') && text.find(' ') != constant.find(' ');
    if (hasOtherUnit || BeginsWithNumber(text) != BeginsWithNumber(constant)) return isAccepted;
    if (beginning && text.starts_with(*beginning)) return false;
    return accepts(PadNumbers(text, haveDecimals).compare(PadNumbers(constant, haveDecimals))) != isAccepted;
  };
  const std::set<std::string>& all = areSelected ? selected : texts;
  const auto found = std::ranges::find_if(all, isMisplaced);
  return found == all.end() ? "" : *found;
}

}  // namespace zolt
