#include "programs/commands/column_statistic.h"

#include <algorithm>
#include <map>
#include <set>

#include "actions/stats/wire.h"
#include "client/results.h"
#include "engines/aggregates/aggregators.h"
#include "programs/commands/error_messages.h"
#include "programs/commands/messages.h"
#include "programs/commands/shown_numbers.h"
#include "programs/commands/terminal.h"
#include "programs/commands/text_values.h"
#include "programs/commands/time_steps.h"
#include "programs/commands/words.h"
#include "runtime/text/literals.h"
#include "runtime/text/strings.h"
#include "tables/columns/column_name.h"

namespace zolt {
namespace {

const std::map<std::string, std::int32_t> kStatistics{{"n", statistic::n},
                                                      {"sum", statistic::sum},
                                                      {"mean", statistic::mean},
                                                      {"min", statistic::min},
                                                      {"max", statistic::max}};

std::string HowToGetNumbers(const ServerAddress& server, const std::string& table,
                            const std::string& column) {
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, table);
  Text name = Decode(column);
  const ColumnInfo* const its = FindColumn(columns, name);
  if (its && its->record.offset < 0)  // computed, so the file doesn't have it
    return " To convert its texts to numbers, write: " + ConvertTexts(table, columns, name);
  return " To read its texts as numbers, load it with --number " +
         WithoutControls(ForShell(ForList(column))) + '.';
}

// Explains how to load texts as numbers, if most of the first ones are numbers as `load` reads them. Codes
// such as 1.1 and 1.10 are, but would become equal, so that there is no such advice.
struct TextsAsNumbers {
  bool areMostlyNumbers = false;
  std::string advice{};
};
TextsAsNumbers ReadAsNumbers(const ServerAddress& server, const std::string& table, const std::string& column,
                             const std::set<std::string>& texts) {
  const CsvColumnStatistics found = ReadAsFields(texts);
  if (found.IsEmpty() || found.AreCodes() || !found.AreMostlyNumbers()) return {};
  if (found.MayBeChapters() && found.LoseZeros('.')) return {true};
  return {true, HowToGetNumbers(server, table, column)};
}

// Explains how to load dates whose characters have another order, maybe beside others such as k.A. Empty for
// other texts.
std::string HowToSortDates(const std::set<std::string>& texts, const std::string& column) {
  constexpr std::size_t kWhole = 10;  // characters of 2015-01-31
  const auto isUnsorted = [](const std::string& text) {
    const bool isDate = ReadAsFields({text}).counts[CsvColumnStatistics::Date] > 0;
    return isDate && !(IsYear(text.substr(0, 4)) && text.size() >= kWhole);
  };
  const CsvColumnStatistics fields = ReadAsFields(texts);
  const bool hasDates = fields.counts[CsvColumnStatistics::Date] > 0 && !fields.hasDateCodes;
  if (!hasDates || std::ranges::none_of(texts, isUnsorted)) return "";
  return "load the table with " + SuggestOrders(column, fields.UnclearOrders()) + '.';
}

// Tells that the texts of a column have another order than the numbers, dates or times that they mean.
std::string DescribeOrder(const ServerAddress& server, const std::string& table, const std::string& column) {
  const std::set<std::string> texts = ReadFirstTexts(server, table, Decode(column));
  const TextsAsNumbers numbers = ReadAsNumbers(server, table, column, texts);
  return numbers.areMostlyNumbers
             ? WithoutControls(column) + " has texts, so 10 comes before 9." + numbers.advice
             : DescribeOrderOfTimes(texts, column);
}

}  // namespace

std::string DescribeOrderOfTimes(const std::set<std::string>& texts, const std::string& column) {
  const std::string name = WithoutControls(column), dates = HowToSortDates(texts, column);
  if (!dates.empty()) return name + " has dates as texts, which have another order. To sort dates, " + dates;
  return ReadAsFields(texts).OrderOfTimes() == TimeOrder::Sorted
             ? ""
             : name + " has texts, so 10:00 comes before 9:05.";
}

std::string ConvertTexts(const std::string& table, const std::vector<ColumnInfo>& columns, Text& column) {
  const Text number =
      UniqueName(U"number", [&](TextView name) { return FindColumn(columns, name) != nullptr; });
  const std::string program = Encode(number + U" = " + GenerateNLiteral(column) + U" + 0");
  column = number;
  return "zolt columns " + ForShell(table) + ' ' + WithoutControls(ForShell(program));
}

bool HasUnit(std::uint32_t statistic) {
  return (statistic & (aggregator::sum | aggregator::std | aggregator::stdErr)) != 0;
}

ColumnStatistic::ColumnStatistic(const std::string& word, const DateColumns& columns, const char* usual)
    : name(word), how(usual) {
  const SuffixedColumn taken(word, columns);
  if (kStatistics.contains(taken.how)) name = taken.name, how = taken.how;
  statistic = kStatistics.at(how);
}

std::string ColumnStatistic::Statistics() { return Choices(kStatistics); }

void ColumnStatistic::Check(const ServerAddress& server, const std::string& table,
                            const DateColumns& dates) const {
  const std::size_t colon = std::min(name.rfind(':'), name.size());
  const std::string column = name.substr(0, colon), suffix = name.substr(std::min(colon + 1, name.size()));
  const std::string known = SuggestStatistic(column, suffix);
  if (dates.FindColumn(Decode(column)) && !dates.FindColumn(Decode(name))) {
    const std::string others = " Use one of " + Statistics() + "; 'zolt aggregate' has more.";
    throw std::runtime_error("Unknown statistic \"" + suffix + "\"." + (known.empty() ? others : known));
  }
  if (statistic == statistic::sum) CheckHasSum(name, dates);
  std::string advice;
  const auto counted = std::ranges::find_if_not(dates.All(), &KnownColumn::isText);
  if (statistic == statistic::n && counted != dates.All().end()) {
    advice = " To count rows, use a column with numbers or dates: " +
             WithoutControls(ForShell(ForList(Encode(counted->name) + ":n")));
  }
  CheckHasNumbers(server, table, name, dates, " has no numbers.", advice);
}

NumberCell ColumnStatistic::Show(double value, const DateColumns& dates) const {
  const ValueRelation valueRelation = ValueRelationOf(statistic);
  if (HasUnit(static_cast<std::uint32_t>(statistic))) return dates.ShowSize(Decode(name), value);
  if (valueRelation == ValueRelation::None) return NumberText(value);
  return dates.Show(Decode(name), value, valueRelation == ValueRelation::Value ? kAllDigits : kAsNeeded);
}

const KnownColumn* FindTexts(const DateColumns& dates, const std::string& column) {
  const KnownColumn* const found = dates.FindColumn(Decode(column));
  return found && found->isText ? found : nullptr;
}

std::string AdviseNumbers(const ServerAddress& server, const std::string& table, const std::string& column) {
  return ReadAsNumbers(server, table, column, ReadFirstTexts(server, table, Decode(column))).advice;
}

void NoteCategories(const ServerAddress& server, const std::string& table, std::span<const Text> inputs) {
  const DateColumns dates(server, table);
  std::set<std::string> told;
  for (const Text& input : inputs) {
    const std::string name = Encode(input);
    if (!FindTexts(dates, name) || !told.insert(name).second) continue;
    const std::string advice = AdviseNumbers(server, table, name);
    if (!advice.empty())
      PrintInfo(WithoutControls(name) + " has texts, so each of its numbers is a category." + advice);
  }
}

void CheckHasNumbers(const ServerAddress& server, const std::string& table, const std::string& column,
                     const DateColumns& dates, const std::string& why, const std::string& advice) {
  const KnownColumn* const texts = FindTexts(dates, column);
  if (!texts) return;
  throw std::runtime_error(WithoutControls(column) + why +
                           (advice.empty() ? AdviseNumbers(server, table, column) : advice));
}

void NoteSortedTexts(const ServerAddress& server, const std::string& table, const std::string& column,
                     const DateColumns& dates) {
  if (FindTexts(dates, column)) PrintInfo(DescribeOrder(server, table, column));
}

void NoteSortedTexts(const ServerAddress& server, const std::string& table,
                     std::span<const Grouping::Order> order) {
  if (order.empty()) return;
  const DateColumns dates(server, table);
  for (const Grouping::Order& each : order) NoteSortedTexts(server, table, Encode(each.column), dates);
}

}  // namespace zolt
