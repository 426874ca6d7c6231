#include "programs/commands/text_values.h"

#include <algorithm>
#include <set>

#include "client/columns.h"
#include "client/groups.h"
#include "client/results.h"
#include "client/rows.h"
#include "host/api/formats.h"
#include "programs/commands/words.h"
#include "runtime/text/literals.h"

namespace zolt {
namespace {

// True and false as people, R, Python and other programs write them, and the word for missing values in such
// columns.
constexpr std::pair<TextView, TextView> kTruths[] = {
    {U"TRUE", U"FALSE"}, {U"True", U"False"}, {U"true", U"false"}, {U"yes", U"no"},  {U"Yes", U"No"},
    {U"YES", U"NO"},     {U"Y", U"N"},        {U"y", U"n"},        {U"ja", U"nein"}, {U"Ja", U"Nein"}};
constexpr TextView kMissingWord = U"NA";

constexpr std::size_t kSome = 1000;  // texts of a column
constexpr const char* kDigits = "0123456789";
bool HasDigits(std::string_view text) { return text.find_first_of(kDigits) != text.npos; }

// Finds out what stands before and behind the numbers in most texts; others may have no digits. Leaves both
// empty if that isn't always the same, as in 2 1/2, or if the numbers may have another mark, as in 1.250 kg.
void FindUnit(const std::set<std::string>& texts, TextValues& found) {
  std::string prefix, unit;
  std::set<std::string> numbers;
  std::size_t others = 0;
  for (const std::string_view text : texts) {
    others += !HasDigits(text);
    if (!HasDigits(text)) continue;
    const std::size_t first = text.find_first_of(kDigits),
                      begin = first == 1 && text.starts_with('-') ? 0 : first,
                      end = std::min(text.find_first_not_of("0123456789.", first), text.size());
    const std::string_view number = text.substr(begin, end - begin), rest = text.substr(end);
    if (numbers.empty()) prefix = text.substr(0, begin);
    if (!TextToNumber(number) || text.substr(0, begin) != prefix) return;
    numbers.emplace(number);
    const std::string_view its = rest.starts_with(' ') && !HasDigits(rest) ? " " : rest;
    if (unit.empty()) unit = its;
    if (!its.empty() && its != unit) return;
  }
  const CsvColumnStatistics fields = ReadAsFields(numbers);
  const bool isInPrefix = !unit.empty() && prefix.find(unit) != prefix.npos;
  if (isInPrefix || others > numbers.size() || (fields.hasUnclearPoints && !fields.needsPoint)) return;
  found.prefix = Decode(prefix);
  found.unit = Decode(unit);
}

}  // namespace

void FindDates(const std::set<std::string>& texts, const Text& column, TextValues& found) {
  const CsvColumnStatistics fields = ReadAsFields(texts);
  std::set<std::string> forms;
  std::uint32_t shortOnes = 0;
  std::string date;
  for (const std::string& text : texts) {
    std::string form = text.substr(0, text.find_first_of(" T")), marks = form;
    std::erase_if(marks, IsDigit);
    if (marks != "--" && marks != "//" && marks != "..") continue;
    date = form;
    std::ranges::replace_if(form, IsDigit, '0');
    shortOnes += form.find("0000") == form.npos;
    forms.insert(form);
  }
  const std::uint32_t dates = fields.counts[CsvColumnStatistics::Date];
  if (forms.empty() || dates == 0 || shortOnes > dates || fields.hasDateCodes) return;
  const bool isYearFirst = forms.begin()->starts_with("0000");
  found.dates = Decode("load the table with " + SuggestOrders(Encode(column), fields.UnclearOrders()) +
                       (isYearFirst ? ", or compute numbers such as 20240131." : "."));
  found.date = Decode(date);
  found.areSorted = isYearFirst && forms.size() == 1 && date.size() == 10;
  found.unit.clear();  // all may end with -12-31
}

namespace {

// Describes texts as numbers. Their other properties remain unknown.
TextValues DescribeNumbers(const std::set<std::string>& texts) {
  constexpr std::size_t kLongestShown = 30;
  std::vector<std::string_view> others;
  std::ranges::copy_if(texts, std::back_inserter(others),
                       [](std::string_view text) { return !TextToNumber(text); });
  TextValues found{.areWords = others.size() == texts.size()};
  const bool haveDigits = std::ranges::count_if(others, HasDigits) * 2 > std::ssize(others);
  const auto shown = std::ranges::find_if(others, [&](std::string_view text) {
    return HasDigits(text) == haveDigits && text.size() <= kLongestShown;
  });
  if (shown != others.end()) found.other = Decode(*shown);
  const CsvColumnStatistics fields = ReadAsFields(texts);
  if (AreMostlyNumbers(fields)) {
    found.areMisread = fields.hasUnclearPoints && !fields.needsPoint && !others.empty();
    found.mustBeLoaded = found.areMisread || fields.hasAccounts ||
                         fields.counts[CsvColumnStatistics::MarkedNumber] > 0 ||
                         fields.counts[CsvColumnStatistics::Amount] > 0;
  }
  if (!found.mustBeLoaded) FindUnit(texts, found);
  return found;
}

// The texts of a column if it has two and none is missing.
std::vector<Text> FindBoth(const ServerAddress& server, const std::string& table, const Text& column) {
  const Text name = GenerateNLiteral(column);
  if (AskNumRows(server, {table, U"missing(" + name + U')'}) > 0) return {};
  std::vector<Text> both;
  for (Text where; both.size() < 2; where = name + U" ~= '" + DupSingleQuote(both.back()) + U'\'') {
    const QJTable row = AskRows(server, {.rows = {table, where}, .columns = {column}, .count = 1}, {"t"});
    if (row.Rows() == 0) return {};
    both.push_back(FromUtf8(TrimBlanks(row.Columns()[0].TextAt(0))));
  }
  std::ranges::sort(both);
  return both;
}

}  // namespace

std::vector<std::string> ReadFirstTexts(const ServerAddress& server, const std::string& table,
                                        const Text& column, std::size_t count) {
  const QJTable rows =
      AskRows(server, {.rows = {table}, .columns = {column}, .count = static_cast<std::int64_t>(count)});
  std::vector<std::string> texts;
  if (rows.Columns().empty() || rows.Columns()[0].IsNumeric()) return texts;
  for (std::size_t row = 0; row < rows.Rows(); ++row) texts.emplace_back(rows.Columns()[0].TextAt(row));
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

bool AreMostlyNumbers(const CsvColumnStatistics& fields) {
  return !fields.IsEmpty() && !fields.AreCodes() && fields.AreMostlyNumbers();
}

HasRows HasRowsIn(const ServerAddress& server, const std::vector<std::string>& tables) {
  return [&server, tables](const Text& clause) {
    return std::ranges::any_of(tables, [&](const std::string& table) {
      try {
        return AskNumRows(server, {table, clause}) > 0;
      } catch (const RequestFailed& failure) {
        if (failure.reply.status != ZOLT_E_WHERE_UNKNOWN_VAR) throw;
        return false;  // another table has the column
      }
    });
  };
}

TextValues DescribeTexts(const KnownColumn& column, const HasRows& hasRows, const FirstTexts& firstTexts) {
  // In quotes, since names such as `in` are also keywords.
  const Text name = U'\'' + DupSingleQuote(column.name) + U"'n", isMissing = U"missing(" + name + U')';
  const auto hasOthers = [&](const std::vector<TextView>& known) {
    Text clause = U"not " + isMissing;
    for (const TextView word : known) clause += U" and " + name + U" ~= '" + Text(word) + U'\'';
    return hasRows(clause);
  };
  constexpr std::size_t kMostBytes = 1'000'000;
  const std::size_t count =
      std::clamp(kMostBytes / static_cast<std::size_t>(std::max(column.length, 1)), std::size_t{1}, kSome);
  const std::vector<std::string> first = firstTexts(column.name, count);
  std::set<std::string> texts;
  for (const std::string& text : first) texts.emplace(TrimBlanks(text));
  texts.erase("");
  TextValues found = DescribeNumbers(texts);
  FindDates(texts, column.name, found);
  if (found.areWords && first.size() >= count) found.areWords = !hasRows(U"not missing(" + name + U" + 0)");
  if (!found.areWords || !found.dates.empty()) return found;
  if (texts.empty() && !hasOthers({})) return {.areMissing = true};
  std::vector<TextView> known{kMissingWord};
  for (const auto& [yes, no] : kTruths) known.insert(known.end(), {yes, no});
  const auto isOther = [&](const std::string& text) { return std::ranges::count(known, Decode(text)) == 0; };
  if (std::ranges::any_of(texts, isOther) || hasOthers(known) || !hasOthers({kMissingWord})) return found;
  for (const auto& [yes, no] : kTruths) {
    if (hasOthers({yes, no, kMissingWord})) continue;
    found.areMarks = !hasOthers({yes}) && hasRows(isMissing);
    found.yes = yes;
    if (!found.areMarks) found.no = no;
    break;
  }
  return found;
}

TextsOfColumn TextsInTables(const ServerAddress& server, std::vector<std::string> tables) {
  return [&server, tables = std::move(tables)](const KnownColumn& column) {
    const auto firstTexts = [&](const Text& name, std::size_t count) {
      std::vector<std::string> texts;
      for (const std::string& table : tables) {
        try {
          std::ranges::move(ReadFirstTexts(server, table, name, count), std::back_inserter(texts));
        } catch (const RequestFailed&) {  // another table has the column
        }
      }
      return texts;
    };
    TextValues texts = DescribeTexts(column, HasRowsIn(server, tables), firstTexts);
    if (texts.areWords && texts.yes.empty() && texts.dates.empty() && tables.size() == 1) {
      const auto found = AskDistinct(server, {tables.front(), {}}, std::vector{column.name}, {}, 3);
      const std::int64_t distinct = found.at(0).columns.at(0).distinct;
      texts.areMarks = distinct == 1;
      if (distinct == 2) texts.both = FindBoth(server, tables.front(), column.name);
    }
    return texts;
  };
}

}  // namespace zolt
