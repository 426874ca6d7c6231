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

bool MeansValueOf(const std::string& typed, const std::string& text) {
  return std::ranges::any_of(std::array{kDayFirst, kMonthFirst}, [&](DateOrder order) {
    const std::optional<Meaning> wanted = MeaningOf(typed, order), its = MeaningOf(text, order);
    return wanted && its && wanted->value == its->value && !its->unit.empty() &&
           (wanted->unit == its->unit || (wanted->unit.empty() && its->unit.starts_with(' ')));
  });
}

std::optional<Meaning> FindSwapped(const std::set<std::string>& texts, const std::string& constant) {
  const std::optional<Meaning> limit = MeaningOf(constant);
  if (!limit) return {};
  const bool isNumber = limit->unit.empty();
  std::optional<Meaning> swapped;
  bool hasShort = !isNumber;  // accounts such as 4400 may be selected by their first digits
  for (const std::string& text : texts) {
    std::optional<Meaning> its = MeaningOf(text);
    if (!its || (its->unit != limit->unit && !isNumber)) continue;
    const bool isTime = its->unit == kOfTimes, isDate = its->unit == kOfDates;
    if (isNumber && isTime) its->value /= 3600;  // start > '9'
    if (isNumber && isDate) its->value = YearOf(static_cast<std::int32_t>(its->value / kDayLength));
    hasShort |= isTime || isDate || text.size() <= constant.size();
    if ((text < constant) != (its->value < limit->value)) swapped = its;
  }
  return hasShort ? swapped : std::nullopt;
}

}  // namespace zolt
