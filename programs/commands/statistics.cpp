#include "client/statistics.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <optional>

#include "programs/commands/command.h"
#include "programs/commands/text_table.h"

namespace zolt {
namespace {

// What the commands of this file are asked for.
struct StatisticsQuestion : TableRows {
  std::vector<std::string> columns;
  std::vector<std::string> by;
  bool all = false;
};

template <typename Record>
std::string Name(const Record& record) {
  return Encode({record.name, static_cast<std::size_t>(record.nameLength)});
}

// A small picture of how the values are distributed.
std::string Picture(const QJPLIM_VARINFO_12BIN& record) {
  constexpr const char* kBars[] = {" ", "▁", "▂", "▃", "▄", "▅", "▆", "▇", "█"};
  const double highest = *std::ranges::max_element(record.binCounts);
  std::string picture;
  for (const double count : record.binCounts) {
    picture += kBars[count == 0 ? 0 : std::max(1, static_cast<int>(std::lround(count / highest * 8)))];
  }
  return picture;
}

void PrintMain(const std::vector<QJPLIM_VARINFO_12BIN>& records) {
  TextTable table({{"Column"},
                   {"Values", kNumbers},
                   {"Missing", kNumbers},
                   {"Mean", kNumbers},
                   {"Std dev", kNumbers},
                   {"Minimum", kNumbers},
                   {.text = "Distribution", .isOverPictures = true},
                   {"Maximum", kNumbers}});
  for (const QJPLIM_VARINFO_12BIN& record : records) {
    table.AddRow({Name(record), NumberText(record.n), NumberText(record.nMiss), NumberText(record.mean),
                  NumberText(record.std), NumberText(record.min), Picture(record), NumberText(record.max)});
  }
  table.Print();
}

void PrintAll(const std::vector<QJPLIM_VARINFO>& records) {
  constexpr struct {
    const char* name;
    double QJPLIM_VARINFO::*value;
  } kLines[] = {
      {"Values", &QJPLIM_VARINFO::n},
      {"Missing", &QJPLIM_VARINFO::nMiss},
      {"Minimum", &QJPLIM_VARINFO::min},
      {"Maximum", &QJPLIM_VARINFO::max},
      {"Sum", &QJPLIM_VARINFO::sum},
      {"Mean", &QJPLIM_VARINFO::mean},
      {"Std dev", &QJPLIM_VARINFO::std},
      {"Std error", &QJPLIM_VARINFO::stdErr},
      {"Variance", &QJPLIM_VARINFO::var},
      {"Variation, %", &QJPLIM_VARINFO::cv},
      {"Sum of squares", &QJPLIM_VARINFO::uss},
      {"  corrected", &QJPLIM_VARINFO::css},
      {"t of mean 0", &QJPLIM_VARINFO::t},
      {"  Pr > |t|", &QJPLIM_VARINFO::prT},
  };
  std::vector<Heading> headings{{""}};
  for (const QJPLIM_VARINFO& record : records) headings.push_back({Name(record), kNumbers});
  TextTable table(headings);
  for (const auto& [name, value] : kLines) {
    std::vector<std::string> cells{name};
    for (const QJPLIM_VARINFO& record : records) {
      const bool isTiny = value == &QJPLIM_VARINFO::prT && record.*value < 0.0001;
      cells.push_back(isTiny ? "<0.0001" : NumberText(record.*value));
    }
    table.AddRow(cells);
  }
  table.Print();
}

TextTable TableOfGroups(const std::vector<std::string>& by, bool isSingle) {
  std::vector<Heading> headings = KeyHeadings(by);
  if (!isSingle) headings.push_back({"Column"});
  for (const char* const heading : {"Values", "Missing", "Sum", "Mean", "Std dev", "Minimum", "Maximum"}) {
    headings.push_back({heading, kNumbers});
  }
  return TextTable(headings);
}

// A line for each group, and for each column where there are several.
void PrintGroups(const ServerAddress& server, const StatisticsQuestion& question,
                 const std::vector<Text>& names) {
  std::optional<TextTable> table;
  bool isSingle = true;
  AskGroupSummary(server, question.Selected(question.by), names, [&](const GroupStatistics& group) {
    if (!table) table = TableOfGroups(question.by, isSingle = group.columns.size() == 1);
    for (const QJPLIM_VARINFO& record : group.columns) {
      std::vector<std::string> cells = KeyCells(group.keys);
      if (!isSingle) cells.push_back(Name(record));
      for (const double value :
           {record.n, record.nMiss, record.sum, record.mean, record.std, record.min, record.max}) {
        cells.push_back(NumberText(value));
      }
      table->AddRow(cells);
    }
  });
  if (!table) table = TableOfGroups(question.by, isSingle);
  table->Print();
}

void AddSummary(CLI::App& command, const ServerAddress& server) {
  const auto question = std::make_shared<StatisticsQuestion>();
  AddRows(command, *question);
  command.add_option("columns", question->columns, "All numeric columns by default");
  command.add_option("--by", question->by, "Statistics for each value of these columns")->delimiter(',');
  command.add_flag("--all", question->all, "All statistics")->excludes("--by");
  command.callback([&server, question] {
    const std::vector<Text> columns = Decode(question->columns);
    if (!question->by.empty()) {
      PrintGroups(server, *question, columns);
    } else if (question->all) {
      PrintAll(AskSummary(server, question->Selected(), columns));
    } else {
      PrintMain(AskTwelveBins(server, question->Selected(), columns));
    }
  });
}
const Command kSummary("summary", "Statistics of a table's numeric columns", AddSummary);

void AddCount(CLI::App& command, const ServerAddress& server) {
  const auto question = std::make_shared<StatisticsQuestion>();
  AddRows(command, *question);
  command.callback([&server, question] {
    std::printf("%lld\n", static_cast<long long>(AskNumRows(server, question->Selected())));
  });
}
const Command kCount("count", "Count the rows of a table", AddCount);

void AddColumns(CLI::App& command, const ServerAddress& server) {
  const auto name = std::make_shared<std::string>();
  command.add_option("table", *name)->required();
  command.callback([&server, name] {
    TextTable table({{"Column"}, {"Type"}, {"Bytes", kNumbers}, {"Format"}, {"Label"}});
    for (const auto& [record, label] : AskColumnInfo(server, *name)) {
      const bool isNumeric = record.type == QJPLIM_COLINFO::kNumeric;
      table.AddRow({Name(record), isNumeric ? "number" : "text", std::to_string(record.length),
                    Encode(FieldText(record.formatName)), Encode(label)});
    }
    table.Print();
  });
}
const Command kColumns("columns", "Describe the columns of a table", AddColumns);

}  // namespace
}  // namespace zolt
