#include "client/statistics.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <functional>
#include <optional>

#include "client/columns.h"
#include "client/distributions.h"
#include "client/groups.h"
#include "client/results.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/group_cells.h"
#include "programs/commands/intervals.h"
#include "programs/commands/messages.h"
#include "programs/commands/shown_numbers.h"
#include "programs/commands/text_table.h"
#include "programs/commands/visible_rows.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

// Arguments of the command summary.
struct SummaryArguments : TableRows {
  std::vector<std::string> columns;
  std::vector<std::string> by;
  bool all = false;
};

template <typename Record>
std::string Name(const Record& record) {
  return Encode({record.name, static_cast<std::size_t>(record.nameLength)});
}

// Relative to the highest bar.
double Unevenness(const std::vector<double>& heights) {
  double sum = 0;
  for (std::size_t i = 1; i < heights.size(); ++i) sum += std::abs(heights[i] - heights[i - 1]);
  return sum / std::ranges::max(heights);
}

// The heights of a histogram's bars. Bins may contain one, two or none of the possible values, such as years.
// So bars show the number of rows for each of these, if that is more even.
std::vector<double> HeightsOf(const QJPLIM_VARINFO_12BIN& record) {
  const std::vector<double> counts(std::begin(record.binCounts), std::end(record.binCounts));
  const auto bins = static_cast<double>(counts.size());
  std::vector<double> best = counts;
  const double range = record.max - record.min, sum = record.n * (record.mean - record.min);
  for (const double step : StepsOf({record.n, range, sum, bins - std::ranges::count(counts, 0)})) {
    const double steps = std::round(range / step);
    std::vector<double> heights;
    double bin = 0, before = 0;
    for (const double count : counts) {
      const double next = ++bin < bins ? std::ceil(bin * steps / bins) : steps + 1;
      if (count > 0 || next > before) heights.push_back(count / (next - before));
      before = next;
    }
    if (Unevenness(heights) < Unevenness(best)) best = heights;
  }
  return best;
}

// A histogram in one line.
std::string Picture(const QJPLIM_VARINFO_12BIN& record) {
  constexpr const char* kBars[] = {" ", "▁", "▂", "▃", "▄", "▅", "▆", "▇", "█"};
  const std::vector<double> heights = HeightsOf(record);
  const double highest = *std::ranges::max_element(heights);
  std::string picture;
  for (const double height : heights) {
    picture += kBars[height == 0 ? 0 : std::max(1, static_cast<int>(std::lround(height / highest * 8)))];
  }
  return picture;
}

// The selected columns, or all, divided by type.
struct ColumnsByType {
  std::vector<Text> numbers, texts;
};

ColumnsByType DivideByType(const ServerAddress& server, const SummaryArguments& arguments) {
  ColumnsByType columns;
  const std::vector<ColumnInfo> known = AskColumnInfo(server, arguments.table);
  const auto isText = [&](const Text& name) {
    const auto found = std::ranges::find_if(
        known, [&](const ColumnInfo& each) { return IsSameName(FieldText(each.record.name), name); });
    return found != known.end() && found->record.type != QJPLIM_COLINFO::kNumeric;
  };
  std::vector<Text> names = Decode(arguments.columns);
  if (names.empty()) {
    for (const ColumnInfo& each : known) names.emplace_back(FieldText(each.record.name));
  }
  for (const Text& name : names) (isText(name) ? columns.texts : columns.numbers).push_back(name);
  return columns;
}

struct TextSummary {
  std::string name;
  double missing, different;
  std::string mostFrequent;
};

std::vector<TextSummary> SummarizeTexts(const ServerAddress& server, const Selection& rows,
                                        const std::vector<Text>& columns) {
  constexpr int kShown = 4;
  std::vector<TextSummary> texts;
  if (columns.empty()) return texts;
  const std::vector<DistinctInGroup> distinct = AskDistinct(server, rows, columns);
  for (const DistinctValues& column : distinct.at(0).columns) {
    texts.push_back({Encode(column.column), static_cast<double>(column.missing),
                     static_cast<double>(column.distinct), ""});
  }
  const TopValuesRequest request{.columns = columns, .largest = kShown, .ranking = {.by = Ranking::Rows}};
  const std::vector<TopValues> lists = AskTop(server, rows, request);
  for (std::size_t i = 0; i < std::min(lists.size(), texts.size()); ++i) {
    const std::vector<QJTable>& tables = lists[i].tables;
    if (tables.empty() || tables.front().Name() != U"TOPK") continue;  // no row has a text
    const QJTable& top = tables.front();
    CheckShape(top, {"tntn"});
    for (std::size_t row = 0; row < top.Rows(); ++row) {
      const std::string text = Trimmed(top.Columns()[2].TextAt(row));
      if (text.empty()) continue;
      texts[i].mostFrequent += (texts[i].mostFrequent.empty() ? "" : ", ") + text + " (" +
                               ReadableNumber(top.Columns()[3].Numbers()[row]) + ")";
    }
    if (texts[i].different > kShown) texts[i].mostFrequent += ", …";
  }
  return texts;
}

struct NumberSummary {
  const DateColumns& dates;
  QJPLIM_VARINFO_12BIN record, drawn;  // `drawn` omits extreme outliers
  std::optional<double> median;

  NumberCell Show(double value, int digits = kAllDigits) const {
    return dates.Show(FieldText(record.name), value, digits);
  }
};

// Adds the columns whose pictures omit outliers to `withOutliers`.
std::vector<NumberSummary> SummarizeNumbers(const ServerAddress& server, const Selection& rows,
                                            const std::vector<Text>& columns, const DateColumns& dates,
                                            std::vector<VisibleRows>& withOutliers) {
  std::vector<NumberSummary> numbers;
  for (const QJPLIM_VARINFO_12BIN& record : AskTwelveBins(server, rows, columns)) {
    numbers.push_back({dates, record, record, {}});
  }
  const auto medians = AskPercentiles(server, rows, columns, std::vector{50.0});
  for (std::size_t i = 0; i < std::min(numbers.size(), medians.size()); ++i) {
    numbers[i].median = medians[i].value;
  }
  for (std::size_t i = 0; TextTable::IsForPeople() && i < numbers.size(); ++i) {
    if (!MayHaveOutliers(numbers[i].record)) continue;
    const std::vector column{Text(FieldText(numbers[i].record.name))};
    const VisibleRows visible(server, rows, column[0]);
    if (visible.AreAll()) continue;
    numbers[i].drawn = AskTwelveBins(server, visible.Rows(), column).at(0);
    withOutliers.push_back(visible);
  }
  return numbers;
}

// A column of the summary, with its value for numeric columns, text columns or both.
struct Fact {
  Heading heading;
  std::function<std::string(const NumberSummary& column)> ofNumbers;
  std::function<std::string(const TextSummary& column)> ofTexts = nullptr;
};

std::vector<Fact> AllFacts() {
  using Numbers = const NumberSummary&;
  using Texts = const TextSummary&;
  return {
      {{"Column"}, [](Numbers of) { return Name(of.record); }, [](Texts of) { return of.name; }},
      {{"Missing", kNumbers},
       [](Numbers of) { return NumberText(of.record.nMiss); },
       [](Texts of) { return NumberText(of.missing); }},
      {{"Minimum", kNumbers}, [](Numbers of) { return of.Show(of.record.min); }},
      {{.text = "Distribution", .isOverPictures = true}, [](Numbers of) { return Picture(of.drawn); }},
      {{"Maximum", kNumbers}, [](Numbers of) { return of.Show(of.record.max); }},
      {{"Median", kNumbers}, [](Numbers of) { return of.median ? of.Show(*of.median) : ""; }},
      {{"Mean", kNumbers}, [](Numbers of) { return of.Show(of.record.mean, kAsNeeded); }},
      {{"Std dev", kNumbers},
       [](Numbers of) { return of.dates.ShowSize(FieldText(of.record.name), of.record.std); }},
      {{"Distinct", kNumbers}, nullptr, [](Texts of) { return NumberText(of.different); }},
      {{"Most frequent"}, nullptr, [](Texts of) { return of.mostFrequent; }},
  };
}

// Programs always get the same columns; people get those with content.
void PrintFacts(const std::vector<NumberSummary>& numbers, const std::vector<TextSummary>& texts) {
  std::vector<Fact> facts = AllFacts();
  if (TextTable::IsForPeople()) {
    std::erase_if(facts, [&](const Fact& fact) {
      return (!fact.ofNumbers || numbers.empty()) && (!fact.ofTexts || texts.empty());
    });
  }
  std::vector<Heading> headings;
  for (const Fact& fact : facts) headings.push_back(fact.heading);
  TextTable table(headings);
  const auto add = [&](const auto& columns, auto show) {
    for (const auto& column : columns) {
      std::vector<std::string> cells;
      for (const Fact& fact : facts) cells.push_back(fact.*show ? (fact.*show)(column) : "");
      table.AddRow(cells);
    }
  };
  add(numbers, &Fact::ofNumbers);
  add(texts, &Fact::ofTexts);
  table.Print();
}

// Programs get one table, people one for numbers and one for texts.
void PrintMain(const ServerAddress& server, const SummaryArguments& arguments) {
  const auto [numberColumns, textColumns] = DivideByType(server, arguments);
  const Selection rows = arguments.Selected();
  const std::vector<TextSummary> texts = SummarizeTexts(server, rows, textColumns);
  std::optional<DateColumns> dates;
  std::vector<NumberSummary> numbers;
  std::vector<VisibleRows> withOutliers;
  if (!numberColumns.empty()) {
    dates.emplace(server, arguments.table);
    numbers = SummarizeNumbers(server, rows, numberColumns, *dates, withOutliers);
  }
  if (!TextTable::IsForPeople()) return PrintFacts(numbers, texts);
  if (!numbers.empty()) PrintFacts(numbers, {});
  if (!withOutliers.empty()) VisibleRows::PrintOutliers(withOutliers, *dates);
  if (!numbers.empty() && !texts.empty()) PrintGap();
  if (!texts.empty()) PrintFacts({}, texts);
}

void PrintAll(const std::vector<QJPLIM_VARINFO>& records, const DateColumns& dates) {
  enum Kind { Number, Value, Mean, Size, Sum, FromZero };  // Sum and FromZero have no meaning for dates
  constexpr struct {
    const char* name;
    double QJPLIM_VARINFO::*value;
    Kind kind = Number;
  } kLines[] = {
      {"Values", &QJPLIM_VARINFO::n},
      {"Missing", &QJPLIM_VARINFO::nMiss},
      {"Minimum", &QJPLIM_VARINFO::min, Value},
      {"Maximum", &QJPLIM_VARINFO::max, Value},
      {"Sum", &QJPLIM_VARINFO::sum, Sum},
      {"Mean", &QJPLIM_VARINFO::mean, Mean},
      {"Std dev", &QJPLIM_VARINFO::std, Size},
      {"Std error", &QJPLIM_VARINFO::stdErr, Size},
      {"Variance", &QJPLIM_VARINFO::var},
      {"Coeff of variation, %", &QJPLIM_VARINFO::cv, FromZero},
      {"Sum of squares", &QJPLIM_VARINFO::uss, FromZero},
      {"  corrected", &QJPLIM_VARINFO::css},
      {"t of mean 0", &QJPLIM_VARINFO::t, FromZero},
      {"  Pr > |t|", &QJPLIM_VARINFO::prT, FromZero},
  };
  std::vector<Heading> headings{{TextTable::IsForPeople() ? "" : "Statistic"}};
  for (const QJPLIM_VARINFO& record : records) headings.push_back({Name(record), kNumbers});
  TextTable table(headings);
  for (const auto& [name, value, kind] : kLines) {
    std::vector<std::string> cells{TextTable::IsForPeople() ? name : Trimmed(name)};
    for (const QJPLIM_VARINFO& record : records) {
      const TextView column = FieldText(record.name);
      cells.push_back(kind >= Sum && dates.Has(column) ? ""
                      : value == &QJPLIM_VARINFO::prT  ? ProbabilityText(record.prT)
                      : kind == Value                  ? dates.Show(column, record.*value, kAllDigits)
                      : kind == Mean                   ? dates.Show(column, record.*value)
                      : kind == Size || kind == Sum    ? dates.ShowSize(column, record.*value)
                                                       : NumberText(record.*value));
    }
    table.AddRow(cells);
  }
  table.Print();
}

TextTable TableOfGroups(const std::vector<std::string>& by, bool isSingle) {
  std::vector<Heading> headings = GroupingHeadings(by);
  if (!isSingle) headings.push_back({"Column"});
  for (const char* const heading : {"Values", "Missing", "Sum", "Mean", "Std dev", "Minimum", "Maximum"}) {
    headings.push_back({heading, kNumbers});
  }
  return TextTable(headings);
}

// Prints a line for each group and column.
void PrintGroups(const ServerAddress& server, const SummaryArguments& arguments,
                 const std::vector<Text>& names) {
  std::optional<TextTable> table;
  const DateColumns dates(server, arguments.table);
  const GroupCells keys(server, arguments.table, arguments.by);
  bool isSingle = true;
  AskGroupSummary(server, arguments.Selected(arguments.by), names, [&](const GroupStatistics& group) {
    if (!table) table = TableOfGroups(arguments.by, isSingle = group.columns.size() == 1);
    for (const QJPLIM_VARINFO& record : group.columns) {
      std::vector<std::string> cells = keys.Show(group.keys);
      if (!isSingle) cells.push_back(Name(record));
      const TextView name = FieldText(record.name);
      cells.insert(cells.end(),
                   {NumberText(record.n), NumberText(record.nMiss),
                    dates.Has(name) ? "" : dates.ShowSize(name, record.sum), dates.Show(name, record.mean),
                    dates.ShowSize(name, record.std), dates.Show(name, record.min, kAllDigits),
                    dates.Show(name, record.max, kAllDigits)});
      table->AddRow(cells);
    }
  });
  if (!table) table = TableOfGroups(arguments.by, isSingle);
  table->Print();
}

void AddSummary(CLI::App& command, const ServerAddress& server) {
  const auto arguments = std::make_shared<SummaryArguments>();
  AddRows(command, *arguments);
  AddList(command, "columns", arguments->columns, "Columns; all by default");
  AddBy(command, arguments->by, "Summarize numeric columns for each group of these columns");
  command.add_flag("--details", arguments->all, "Show all statistics of numeric columns")->excludes("--by");
  command.callback([&server, arguments] {
    const std::vector<Text> columns = Decode(arguments->columns);
    if (!arguments->by.empty()) {
      PrintGroups(server, *arguments, columns);
    } else if (arguments->all) {
      PrintAll(AskSummary(server, arguments->Selected(), columns), DateColumns(server, arguments->table));
    } else {
      PrintMain(server, *arguments);
    }
  });
}
const Command kSummary("summary", "Summarize the columns of a table", AddSummary, Topic::Statistics,
                       "summary sales");

}  // namespace
}  // namespace zolt
