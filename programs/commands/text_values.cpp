#include "programs/commands/text_values.h"

#include <algorithm>
#include <cmath>
#include <regex>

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
  constexpr std::size_t kLongest = 40;  // since regular expressions need much stack
  static const std::regex kTime(R"((-?)(\d{1,5})(?::(\d\d))?(?::(\d\d))?(?: ?([AaPp])[Mm])?)");
  const std::string word = text.substr(0, kLongest),
                    date = word.substr(std::min(word.find(' ') + 1, word.find_first_of("0123456789")));
  for (const DateOrder each : {order, kDayFirst, kMonthFirst, kYearFirst}) {
    if (const std::optional<double> read = ReadDate(date, each, true, true)) return Meaning{*read, kOfDates};
  }
  const std::optional<double> month =
      word.find('/') < word.size() ? ReadCompactDate(word, false) : std::nullopt;
  if (month) return Meaning{*month * kDayLength, kOfDates};
  std::smatch time;
  if (std::regex_match(word, time, kTime) && time.length(3) + time.length(5) > 0) {
    const auto part = [&](std::size_t i) { return TextToNumber(time.str(i)).value_or(0); };
    const double noon = time.str(5) == "p" || time.str(5) == "P" ? 12 : 0,
                 hour = time.length(5) == 0 ? part(2) : std::fmod(part(2), 12) + noon;
    return Meaning{(time.length(1) == 0 ? 1 : -1) * (hour * 3600 + part(3) * 60 + part(4)), kOfTimes};
  }
  const std::size_t end = std::min(word.find_first_not_of("-0123456789."), word.size());
  const std::optional<double> number = TextToNumber(word.substr(0, end));
  return number ? std::optional(Meaning{*number, word.substr(end)}) : std::nullopt;
}

// With zeros before numbers, which sorts 9 before 10 and B-5 before B-12. Codes such as RE-013 already have
// some.
std::string WithEqualNumbers(const std::string& text) {
  constexpr std::size_t kDigits = 20;
  std::string all;
  for (std::size_t begin = 0, end = 0; begin < text.size(); begin = end) {
    end = std::min(text.find_first_not_of("0123456789", begin), text.size());
    if (end == begin)
      end = std::min(text.find_first_of("0123456789", begin), text.size());
    else if (text[begin] != '0')
      all.append(kDigits - std::min(end - begin, kDigits), '0');
    all.append(text, begin, end - begin);
  }
  return all;
}

bool MeansValueOf(const std::string& typed, const std::string& text) {
  return std::ranges::any_of(std::array{kDayFirst, kMonthFirst}, [&](DateOrder order) {
    const std::optional<Meaning> wanted = MeaningOf(typed, order), its = MeaningOf(text, order);
    return wanted && its && wanted->value == its->value && !its->unit.empty() &&
           (wanted->unit == its->unit || (wanted->unit.empty() && its->unit.starts_with(' ')));
  });
}

std::string FindMisplaced(const std::set<std::string>& texts, const std::set<std::string>& selected,
                          const std::string& constant, const std::array<bool, 3>& accepted) {
  const std::optional<Meaning> limit = MeaningOf(constant);
  const bool isNumber = limit && limit->unit.empty(),
             isDate = IsYear(constant.substr(0, 4)) || (limit && limit->unit == kOfDates);
  const auto isWord = [](const std::string& text) { return std::ranges::none_of(text, IsDigit); };
  const auto isAlike = [&](const std::string& text) {
    const std::optional<Meaning> its = MeaningOf(text);
    return its && limit && its->unit == limit->unit;
  };
  // Numbers and dates beside words such as unknown. Codes may be selected by their first digits.
  const bool haveWords = std::ranges::any_of(texts, isWord) &&
                         2 * std::ranges::count_if(texts, isAlike) > std::ranges::ssize(texts);
  const auto isMisplaced = [&](const std::string& text) {
    const auto accepts = [&](const auto& its, const auto& other) {
      return accepted[1 + (its > other) - (its < other)];
    };
    const std::optional<Meaning> its = MeaningOf(text);
    const bool isAccepted = accepts(text, constant), isTime = its && its->unit == kOfTimes,
               hasUnit = its && its->unit.starts_with(' ');
    if (isAccepted && !selected.contains(text)) return false;
    if (isWord(text)) return haveWords && isAccepted;
    if (isDate && its && its->unit == kOfDates) return !IsYear(text.substr(0, 4));
    if (!its || !limit || !(isNumber || isTime || hasUnit))
      return !TextToNumber(text) && accepts(WithEqualNumbers(text), WithEqualNumbers(constant)) != isAccepted;
    if (its->unit != limit->unit && !(isNumber && (isTime || hasUnit)))
      return hasUnit && limit->unit.starts_with(' ');
    return (haveWords || !its->unit.empty()) &&
           accepts(its->value / (isNumber && isTime ? 3600 : 1), limit->value) != isAccepted;
  };
  std::set<std::string> all = selected;
  all.insert(texts.begin(), texts.end());
  const auto found = std::ranges::find_if(all, isMisplaced);
  return found == all.end() ? "" : *found;
}

}  // namespace zolt
