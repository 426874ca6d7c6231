#include "client/pairs.h"

#include <algorithm>
#include <cstdio>

#include "client/columns.h"
#include "programs/commands/command.h"
#include "programs/commands/messages.h"
#include "programs/commands/shown_numbers.h"
#include "programs/commands/text_table.h"

namespace zolt {
namespace {

struct CorrelationArguments : TableRows {
  std::vector<std::string> columns;
};

std::string Rounded(double value) {
  if (IsMissing(value) || !TextTable::IsForPeople()) return NumberText(value);
  char text[16];
  std::snprintf(text, sizeof text, "%.3f", value);
  return text;
}

// The names of the columns, also if all are used by default.
std::vector<std::string> NamesOf(const ServerAddress& server, const CorrelationArguments& arguments) {
  if (!arguments.columns.empty()) return arguments.columns;
  std::vector<std::string> names;
  for (const auto& [record, label] : AskColumnInfo(server, arguments.table)) {
    const bool isNumeric = record.type == QJPLIM_COLINFO::kNumeric && record.isClass == 0;
    if (isNumeric) names.push_back(Encode(FieldText(record.name)));
  }
  return names;
}

void PrintCorrelations(const std::vector<std::string>& names, const std::vector<double>& correlations) {
  std::vector<Heading> headings{{TextTable::IsForPeople() ? "" : "Column"}};
  for (const std::string& name : names) headings.push_back({name, kNumbers});
  TextTable table(headings);
  // People see the lower triangle, programs get the whole matrix.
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
  const auto arguments = std::make_shared<CorrelationArguments>();
  AddRows(command, *arguments);
  AddList(command, "columns", arguments->columns, "Columns to correlate; all numeric ones by default");
  command.callback([&server, arguments] {
    constexpr std::size_t kMany = 2000;
    const std::vector<std::string> names = NamesOf(server, *arguments);
    if (names.size() > kMany) {
      PrintInfo("Computing the correlations of " + std::to_string(names.size()) +
                " columns may take long. Name those that you need.");
    }
    const std::vector<double> correlations =
        AskCorrelations(server, arguments->Selected(), Decode(arguments->columns));
    PrintCorrelations(names, correlations);
  });
}
const Command kCorrelation("correlation", "Compute Pearson correlations of numeric columns", AddCorrelation,
                           Topic::Statistics, "correlation sales");

}  // namespace
}  // namespace zolt
