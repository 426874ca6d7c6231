#include "programs/commands/omitted_rows.h"

#include <algorithm>

#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/input_checks.h"
#include "programs/commands/text_table.h"
#include "programs/commands/time_steps.h"
#include "runtime/text/literals.h"

namespace zolt {
namespace {

// Names of the columns without which the command leaves out rows, as the user has written them.
std::vector<std::string> RequiredColumns(const CLI::App& command) {
  constexpr std::string_view kOthers[] = {"copy", "count", "crosstab", "optimize"};
  if (std::ranges::count(kOthers, command.get_name()) > 0) return {};
  if (!WordsOf(command, "--with-missing").empty()) return {};
  std::vector<std::string> names;
  const auto addLists = [&](const char* option) {
    std::ranges::copy(SplitList(WordsOf(command, option)), std::back_inserter(names));
  };
  addLists("--by");
  // K-means keeps rows without a value, as members of no cluster.
  if (command.get_name() == "top" || !WordsOf(command, "--radius").empty()) addLists("columns");
  for (const char* const option : {"--time", "--basket", "--item"})
    std::ranges::copy(WordsOf(command, option), std::back_inserter(names));
  return names;
}

TableRows RowsOf(const CLI::App& command) {
  const std::vector<std::string> where = WordsOf(command, "--where");
  return {WordsOf(command, "table").front(), where.empty() ? "" : where.front()};
}

std::string DescribeIncomplete(const ServerAddress& server, const CLI::App& command) {
  const std::vector<std::string> names = RequiredColumns(command);
  if (!TextTable::IsForPeople() || names.empty()) return "";
  const TableRows rows = RowsOf(command);
  const DateColumns known(server, rows.table);
  std::vector<Text> columns;
  for (const std::string& name : names) columns.push_back(Decode(SuffixedColumn(name, known).name));
  return rows.DescribeOmitted(server, columns);
}

// Returned goods are often booked as negative units.
std::string DescribeNegative(const ServerAddress& server, const CLI::App& command, const char* option) {
  const std::vector<std::string> words = WordsOf(command, option);
  if (words.empty()) return "";
  const std::string& column = words.front();
  const Text name = GenerateNLiteral(Decode(column));
  std::string omitted = DescribeOmitted(
      server, RowsOf(command), name + U" < 0 and not missing(" + name + U')', column + " is negative");
  if (!omitted.empty() && command.get_name() == "crosstab") {
    omitted += " To add up all values, use --cells " + WithoutControls(ForShell(column)) + ":sum.";
  }
  return omitted;
}

}  // namespace

std::vector<std::string> DescribeOmitted(const ServerAddress& server, const CLI::App& command) {
  try {
    return {DescribeIncomplete(server, command), DescribeNegative(server, command, "--weight"),
            DescribeNegative(server, command, "--frequency")};
  } catch (const RequestFailed&) {
    return {};  // the command will report it
  }
}

std::string DescribeOmitted(const ServerAddress& server, const TableRows& rows, const Text& condition,
                            const std::string& reason) {
  Selection omitted = rows.Selected();
  omitted.where = omitted.where.empty() ? condition : U'(' + omitted.where + U") and " + condition;
  const std::int64_t count = AskNumRows(server, omitted);
  return count == 0 ? "" : "Omitted: " + CountText(count, "row") + " where " + WithoutControls(reason) + '.';
}

}  // namespace zolt
