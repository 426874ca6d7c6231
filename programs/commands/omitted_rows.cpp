#include "programs/commands/omitted_rows.h"

#include <algorithm>

#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/input_checks.h"
#include "programs/commands/text_table.h"
#include "programs/commands/time_steps.h"

namespace zolt {
namespace {

// Names of the columns without which the command leaves out rows, as the user has written them.
std::vector<std::string> RequiredColumns(const CLI::App& command) {
  constexpr std::string_view kOthers[] = {"copy", "count", "crosstab", "optimize"};
  if (std::ranges::count(kOthers, command.get_name()) > 0) return {};
  if (!WordsOf(command, "--with-missing").empty()) return {};
  std::vector<std::string> names;
  const auto addLists = [&](const char* option) {
    for (const std::string& list : WordsOf(command, option))
      std::ranges::copy(SplitList(list), std::back_inserter(names));
  };
  addLists("--by");
  // K-means keeps rows without a value, as members of no cluster.
  if (command.get_name() == "top" || !WordsOf(command, "--radius").empty()) addLists("columns");
  for (const char* const option : {"--time", "--basket", "--item"})
    std::ranges::copy(WordsOf(command, option), std::back_inserter(names));
  return names;
}

}  // namespace

std::string DescribeOmitted(const ServerAddress& server, const CLI::App& command) {
  const std::vector<std::string> names = RequiredColumns(command);
  if (!TextTable::IsForPeople() || names.empty()) return "";
  const std::vector<std::string> where = WordsOf(command, "--where");
  const TableRows rows{WordsOf(command, "table").front(), where.empty() ? "" : where.front()};
  const DateColumns known(server, rows.table);
  std::vector<Text> columns;
  for (const std::string& name : names) columns.push_back(Decode(SuffixedColumn(name, known).name));
  try {
    return rows.DescribeOmitted(server, columns);
  } catch (const RequestFailed&) {
    return "";  // the command will report it
  }
}

}  // namespace zolt
