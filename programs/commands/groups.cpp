#include "client/groups.h"

#include <algorithm>
#include <cstdio>
#include <optional>

#include "client/tables.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/key_cells.h"
#include "programs/commands/made_tables.h"
#include "programs/commands/measured_column.h"
#include "programs/commands/shown_rows.h"
#include "programs/commands/text_table.h"
#include "programs/commands/time_parts.h"

namespace zolt {
namespace {

struct GroupsArguments : TableRows {
  std::vector<std::string> columns, by;
  std::string rank;  // price, or price:mean
  std::string made;
  Output output{.usual = 10};
  bool areSmallest = false;

  std::optional<MeasuredColumn> Score() const {
    return rank.empty() ? std::nullopt : std::optional<MeasuredColumn>(rank);
  }
  Ranking Scores() const {
    const auto score = Score();
    return score ? Ranking{Ranking::Statistic, {}, Decode(score->name), score->statistic}
                 : Ranking{.by = Ranking::Rows};
  }
};

void AddDistinct(CLI::App& command, const ServerAddress& server) {
  const auto question = std::make_shared<GroupsArguments>();
  AddRows(command, *question);
  AddList(command, "columns", question->columns, "All columns by default");
  AddBy(command, question->by);
  command.callback([&server, question] {
    std::vector<Heading> headings = KeyHeadings(question->by);
    headings.insert(headings.end(), {{"Column"}, {"Different", kNumbers}, {"Missing", kNumbers}});
    TextTable table(headings);
    const KeyCells shown(server, question->table, question->by);
    std::vector<std::string> cells(headings.size()), names;
    const auto add = [&](const DistinctInGroup& group) {
      const std::size_t keys = question->by.size();
      for (std::size_t i = 0; i < keys; ++i) cells[i] = shown.Show(i, group.keys.at(i));
      for (std::size_t i = 0; i < group.columns.size(); ++i) {
        if (i == names.size()) names.push_back(Encode(group.columns[i].column));
        cells[keys] = names[i];
        cells[keys + 1] = std::to_string(group.columns[i].distinct);
        cells[keys + 2] = std::to_string(group.columns[i].missing);
        table.AddRow(cells);
      }
    };
    AskDistinct(server, question->Selected(question->by), Decode(question->columns), {}, 0, add);
    table.Print();
  });
}
const Command kDistinct("distinct", "Count the different values of columns", AddDistinct, Topic::Columns,
                        "distinct sales");

// A column makes the same groups however often it is named.
void RemoveRepeated(std::vector<std::string>& words) {
  for (auto word = words.begin(); word != words.end();) {
    const auto isIt = [&](const std::string& other) { return IsSameName(Decode(other), Decode(*word)); };
    word = std::any_of(words.begin(), word, isIt) ? words.erase(word) : std::next(word);
  }
}

void PrintRanked(const QJTable& groups, const GroupsArguments& asked, const DateColumns& dates,
                 const KeyCells& keys) {
  std::vector<Heading> headings = KeyHeadings(asked.by);
  for (std::size_t i = 0; i < headings.size(); ++i) {
    headings[i].isOverNumbers = !keys.IsText(i) && !dates.Has(Decode(headings[i].text));
  }
  headings.insert(headings.begin(), {"Rank", kNumbers});
  const auto score = asked.Score();
  headings.push_back({score ? score->Word() : "Rows", kNumbers});
  TextTable table(headings);
  const auto columns = groups.Columns();
  for (std::size_t row = 0; row < groups.Rows(); ++row) {
    std::vector<std::string> cells{std::to_string(row + 1)};
    for (std::size_t i = 0; i < asked.by.size(); ++i)
      cells.push_back(keys.Show(i, columns[i + 1].TextAt(row)));
    const double value = columns.back().Numbers()[row];
    cells.push_back(score ? score->Show(value, dates) : NumberText(value));
    table.AddRow(cells);
  }
  table.Print();
}

void AddTop(CLI::App& command, const ServerAddress& server) {
  const auto question = std::make_shared<GroupsArguments>();
  AddRows(command, *question);
  AddList(command, "columns", question->by, "Rows with the same values here are a group")->required();
  command.add_option("--rank", question->rank,
                     "price:mean ranks by the mean price instead of the number of rows. Others are " +
                         MeasuredColumn::Statistics() + "; the sum where none is named");
  question->output.AddTo(command);
  command.add_flag("--smallest", question->areSmallest, "Begin at the other end");
  AddInto(command, question->made, "Make a table of all groups with this name instead");
  command.callback([&server, question] {
    const DateColumns dates(server, question->table);
    if (const auto score = question->Score()) score->Check(dates);
    for (std::string& column : question->by) column = WithFormat(column, dates);
    RemoveRepeated(question->by);
    const Selection rows = question->Selected(question->by);
    if (!question->made.empty()) {
      return KeepMade(server, AskGroupTable(server, rows, question->Scores()), question->made);
    }
    constexpr std::int64_t kAll = 0;
    const std::int64_t most = question->output.Most();
    const GroupsQuestion wanted{.ranking = question->Scores(),
                                .most = static_cast<std::int32_t>(most == kAllRows ? kAll : most),
                                .areLargest = !question->areSmallest};
    const ListedGroups groups = AskGroups(server, rows, wanted);
    PrintRanked(groups.best, *question, dates, KeyCells(server, question->table, question->by));
    question->output.TellRest(groups.count, "group");
  });
}
const Command kTop("top", "The values that most rows have, or that matter most", AddTop, Topic::Columns,
                   "top sales product --rank units:sum");

}  // namespace
}  // namespace zolt
