#include "client/pairs.h"

#include <algorithm>
#include <cstdio>

#include "client/columns.h"
#include "programs/commands/command.h"
#include "programs/commands/text_table.h"

namespace zolt {
namespace {

struct PairsQuestion : TableRows {
  std::vector<std::string> columns;
};

std::string Rounded(double value) {
  if (IsMissing(value) || !TextTable::IsForPeople()) return NumberText(value);
  char text[16];
  std::snprintf(text, sizeof text, "%.3f", value);
  return text;
}

// The names as the table has them, also when none was given.
std::vector<std::string> NamesOf(const ServerAddress& server, const PairsQuestion& question) {
  if (!question.columns.empty()) return question.columns;
  std::vector<std::string> names;
  for (const auto& [record, label] : AskColumnInfo(server, question.table)) {
    const bool isNumeric = record.type == QJPLIM_COLINFO::kNumeric && record.isClass == 0;
    if (isNumeric) names.push_back(Encode(FieldText(record.name)));
  }
  return names;
}

void PrintCorrelations(const std::vector<std::string>& names, const std::vector<double>& correlations) {
  std::vector<Heading> headings{{TextTable::IsForPeople() ? "" : "Column"}};
  for (const std::string& name : names) headings.push_back({name, kNumbers});
  TextTable table(headings);
  // Half of them says all to people; programs go on with the whole matrix.
  const bool isWhole = !TextTable::IsForPeople();
  const auto between = [&](std::size_t a, std::size_t b) {
    const auto [less, more] = std::minmax(a, b);
    return correlations.at(more * (more + 1) / 2 + less);
  };
  for (std::size_t row = 0; row < names.size(); ++row) {
    std::vector<std::string> cells{names[row]};
    for (std::size_t column = 0; column < names.size(); ++column) {
      cells.push_back(column <= row || isWhole ? Rounded(between(row, column)) : "");
    }
    table.AddRow(cells);
  }
  table.Print();
}

void AddCorrelation(CLI::App& command, const ServerAddress& server) {
  const auto question = std::make_shared<PairsQuestion>();
  AddRows(command, *question);
  AddList(command, "columns", question->columns, "All numeric columns by default");
  command.callback([&server, question] {
    constexpr std::size_t kMany = 2000;
    const std::vector<std::string> names = NamesOf(server, *question);
    if (names.size() > kMany) {
      PrintNote("These are the correlations of " + std::to_string(names.size()) +
                " columns, which may take long. Name some of them: correlation " + question->table +
                OthersThan({}, AskColumnInfo(server, question->table), 3));
    }
    const std::vector<double> correlations =
        AskCorrelations(server, question->Selected(), Decode(question->columns));
    PrintCorrelations(names, correlations);
  });
}
const Command kCorrelation("correlation", "Correlations of numeric columns", AddCorrelation, Topic::Columns,
                           "correlation sales");

}  // namespace
}  // namespace zolt
