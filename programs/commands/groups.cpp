#include "client/groups.h"

#include <algorithm>
#include <cstdio>
#include <optional>

#include "client/tables.h"
#include "programs/commands/column_statistic.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/group_cells.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/row_output.h"
#include "programs/commands/shown_numbers.h"
#include "programs/commands/text_table.h"
#include "programs/commands/time_steps.h"

namespace zolt {
namespace {

struct GroupsArguments : TableRows {
  std::vector<std::string> columns, by;
  std::string rank;                      // such as price or price:mean
  std::optional<ColumnStatistic> score;  // the same, parsed
  std::string made;
  Output output{.usual = 10};
  bool areSmallest = false;

  Ranking Scores() const {
    return score ? Ranking{Ranking::Statistic, {}, Decode(score->name), score->statistic}
                 : Ranking{.by = Ranking::Rows};
  }
};

void AddDistinct(CLI::App& command, const ServerAddress& server) {
  const auto arguments = std::make_shared<GroupsArguments>();
  AddRows(command, *arguments);
  AddList(command, "columns", arguments->columns, "Columns; all by default");
  AddBy(command, arguments->by);
  command.callback([&server, arguments] {
    std::vector<Heading> headings = GroupingHeadings(arguments->by);
    headings.insert(headings.end(), {{"Column"}, {"Distinct", kNumbers}, {"Missing", kNumbers}});
    TextTable table(headings);
    const GroupCells shown(server, arguments->table, arguments->by);
    std::vector<std::string> cells(headings.size()), names;
    const auto add = [&](const DistinctInGroup& group) {
      const std::size_t keys = arguments->by.size();
      for (std::size_t i = 0; i < keys; ++i) cells[i] = shown.Show(i, group.keys.at(i));
      for (std::size_t i = 0; i < group.columns.size(); ++i) {
        if (i == names.size()) names.push_back(Encode(group.columns[i].column));
        cells[keys] = names[i];
        cells[keys + 1] = std::to_string(group.columns[i].distinct);
        cells[keys + 2] = std::to_string(group.columns[i].missing);
        table.AddRow(cells);
      }
    };
    AskDistinct(server, arguments->Selected(arguments->by), Decode(arguments->columns), {}, 0, add);
    table.Print();
  });
}
const Command kDistinct("distinct", "Count distinct values", AddDistinct, Topic::Statistics,
                        "distinct sales");

// Removes repeated columns.
void RemoveRepeated(std::vector<std::string>& words) {
  for (auto word = words.begin(); word != words.end();) {
    const auto isIt = [&](const std::string& other) { return IsSameName(Decode(other), Decode(*word)); };
    word = std::any_of(words.begin(), word, isIt) ? words.erase(word) : std::next(word);
  }
}

void PrintRanked(const QJTable& groups, const GroupsArguments& arguments, const DateColumns& dates,
                 const GroupCells& keys) {
  std::vector<Heading> headings = GroupingHeadings(arguments.by);
  for (std::size_t i = 0; i < headings.size(); ++i) {
    headings[i].isOverNumbers = !keys.IsText(i) && !dates.Has(Decode(headings[i].text));
  }
  headings.insert(headings.begin(), {"Rank", kNumbers});
  const std::optional<ColumnStatistic>& score = arguments.score;
  headings.push_back({score ? score->Word() : "Rows", kNumbers});
  TextTable table(headings);
  const auto columns = groups.Columns();
  for (std::size_t row = 0; row < groups.Rows(); ++row) {
    std::vector<std::string> cells{std::to_string(row + 1)};
    for (std::size_t i = 0; i < arguments.by.size(); ++i)
      cells.push_back(keys.Show(i, columns[i + 1].TextAt(row)));
    const double value = columns.back().Numbers()[row];
    cells.push_back(score ? score->Show(value, dates) : NumberText(value));
    table.AddRow(cells);
  }
  table.Print();
}

void AddTop(CLI::App& command, const ServerAddress& server) {
  const auto arguments = std::make_shared<GroupsArguments>();
  AddRows(command, *arguments);
  AddList(command, "columns", arguments->by, "Columns to group by")->required();
  AddColumn(command, "--rank", arguments->rank,
            "Rank by a statistic instead of the number of rows, such as price:mean. Statistics (sum by "
            "default): " +
                ColumnStatistic::Statistics())
      ->type_name("COLUMN:STATISTIC");
  arguments->output.AddTo(command);
  command.add_flag("--smallest", arguments->areSmallest,
                   "List the groups with the fewest rows, or the lowest statistic of --rank, first");
  AddInto(command, arguments->made, "Save a table of all groups instead of printing the first ones");
  command.callback([&server, arguments] {
    const DateColumns dates(server, arguments->table);
    if (!arguments->rank.empty())
      arguments->score.emplace(arguments->rank, dates).Check(server, arguments->table, dates);
    for (std::string& column : arguments->by) column = WithFormat(column, dates);
    RemoveRepeated(arguments->by);
    const Selection rows = arguments->Selected(arguments->by);
    if (!arguments->made.empty()) {
      return SaveResult(server, AskGroupTable(server, rows, arguments->Scores()), arguments->made);
    }
    constexpr std::int64_t kAll = 0;
    const std::int64_t most = arguments->output.Most();
    const GroupsRequest wanted{.ranking = arguments->Scores(),
                               .most = static_cast<std::int32_t>(most == kAllRows ? kAll : most),
                               .areLargest = !arguments->areSmallest};
    const ListedGroups groups = AskGroups(server, rows, wanted);
    PrintRanked(groups.best, *arguments, dates, GroupCells(server, arguments->table, arguments->by));
    arguments->output.PrintOmitted(groups.count, "group");
  });
}
const Command kTop("top", "List the most frequent values, or groups ranked by a statistic", AddTop,
                   Topic::Statistics, "top sales product --rank units:sum");

}  // namespace
}  // namespace zolt
