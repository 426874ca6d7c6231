#include "programs/commands/text_values.h"

#include <algorithm>
#include <cmath>

#include "client/rows.h"
#include "host/api/formats.h"
#include "programs/commands/command.h"

namespace zolt {

std::set<std::string> ReadFirstTexts(const ServerAddress& server, const std::string& table,
                                     const Text& column, const std::string& where) {
  constexpr std::int64_t kCount = 1000;
  const Selection known = TableRows{table, where}.With({column});
  const QJTable rows = AskRows(server, {.rows = known, .columns = {column}, .count = kCount});
  std::set<std::string> texts;
  const bool hasTexts = !rows.Columns().empty() && !rows.Columns()[0].IsNumeric();
  for (std::size_t row = 0; hasTexts && row < rows.Rows(); ++row)
    texts.emplace(TrimBlanks(rows.Columns()[0].TextAt(row)));
  return texts;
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
  const std::optional<Meaning> limit = MeaningOf(constant);
  if (!limit) return "";
  const auto isWord = [](const std::string& text) { return std::ranges::none_of(text, IsDigit); };
  const auto isAlike = [&](const std::string& text) {
    const std::optional<Meaning> its = MeaningOf(text);
    return its && its->unit == limit->unit;
  };
  // Numbers are texts because of words such as unknown. But 44 may be the beginning of codes such as 4400.
  const auto isShort = [&](const std::string& text) {
    return text.size() <= constant.size() && isAlike(text);
  };
  const bool haveWords = std::ranges::any_of(texts, isWord) && std::ranges::any_of(texts, isShort) &&
                         2 * std::ranges::count_if(texts, isAlike) > std::ranges::ssize(texts),
             isDate = limit->unit == kOfDates || IsYear(constant.substr(0, 4));
  const auto isMisplaced = [&](const std::string& text) {
    const auto accepts = [&](const auto& its, const auto& other) {
      return accepted[1 + (its > other) - (its < other)];
    };
    const std::optional<Meaning> its = MeaningOf(text);
    const bool isAccepted = accepts(text, constant);
    if (text == constant || isAccepted != areSelected) return false;
    if (!its) return isWord(text) && haveWords && isAccepted;
    if (isDate && its->unit == kOfDates && !IsYear(text.substr(0, 4))) return true;
    if (limit->unit.empty() && its->unit != kOfTimes && !(its->unit.empty() && haveWords)) return false;
    if (limit->unit.starts_with(' ') && its->unit != limit->unit)  // 500 MB beside 1 GB, but not 2025 Q3
      return text.find(' ') < text.size() && text.find(' ') != constant.find(' ');
    return (its->value != limit->value || its->unit == limit->unit) &&
           accepts(its->value, limit->value) != isAccepted;
  };
  const std::set<std::string>& all = areSelected ? selected : texts;
  const auto found = std::ranges::find_if(all, isMisplaced);
  return found == all.end() ? "" : *found;
}

}  // namespace zolt
