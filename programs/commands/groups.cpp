#include "client/groups.h"

#include <cstdio>
#include <map>
#include <utility>

#include "client/tables.h"
#include "groups/group_scores.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/made_tables.h"
#include "programs/commands/text_table.h"

namespace zolt {
namespace {

const std::map<std::string, std::int32_t> kRankingStatistics{{"count", ScoreRule::Rows},
                                                             {"sum", ScoreRule::Sum},
                                                             {"mean", ScoreRule::Mean},
                                                             {"min", ScoreRule::Minimum},
                                                             {"max", ScoreRule::Maximum}};

struct GroupsArguments : TableRows {
  std::vector<std::string> columns, by;
  std::string score, statistic = "sum";
  std::string made;
  int count = 10;
  bool areSmallest = false;

  Ranking Scores() const {
    if (score.empty()) return {.by = Ranking::Rows};
    return {Ranking::Statistic, {}, Decode(score), kRankingStatistics.at(statistic)};
  }
};

void AddRanking(CLI::App& command, GroupsArguments& arguments) {
  command.add_option("--rank", arguments.score, "Rank by this column instead of the number of rows");
  command.add_option("--statistic", arguments.statistic, "Of that column: " + Choices(kRankingStatistics))
      ->check(CLI::IsMember(kRankingStatistics).description(""))
      ->capture_default_str();
  command.add_option("--count", arguments.count, "How many to show")
      ->check(CLI::Range(1, 1'000'000).description(""))
      ->capture_default_str();
  command.add_flag("--smallest", arguments.areSmallest, "Begin at the other end");
}

void AddDistinct(CLI::App& command, const ServerAddress& server) {
  const auto question = std::make_shared<GroupsArguments>();
  AddRows(command, *question);
  AddList(command, "columns", question->columns, "All columns by default");
  AddBy(command, question->by);
  command.callback([&server, question] {
    std::vector<Heading> headings = KeyHeadings(question->by);
    headings.insert(headings.end(), {{"Column"}, {"Different", kNumbers}, {"Missing", kNumbers}});
    TextTable table(headings);
    for (const auto& [keys, columns] :
         AskDistinct(server, question->Selected(question->by), Decode(question->columns))) {
      for (const DistinctValues& column : columns) {
        std::vector<std::string> cells = KeyCells(keys);
        cells.insert(cells.end(), {Encode(column.column), std::to_string(column.distinct),
                                   std::to_string(column.missing)});
        table.AddRow(cells);
      }
    }
    table.Print();
  });
}
const Command kDistinct("distinct", "Count the different values of columns", AddDistinct, Topic::Columns);

// The first ones first: the server lists the smallest ones last.
void PrintRanked(const QJTable& list, const DateColumns& dates, bool areSmallest) {
  constexpr std::size_t kValue = 2, kScore = 3;
  const auto columns = list.Columns();
  const QJTabColumn& value = columns[kValue];
  TextTable table({{"Rank", kNumbers}, {Encode(value.Name()), value.IsNumeric()}, {"Score", kNumbers}});
  for (std::size_t i = 0; i < list.Rows(); ++i) {
    const std::size_t row = areSmallest ? list.Rows() - 1 - i : i;
    table.AddRow(
        {std::to_string(i + 1),
         value.IsNumeric() ? dates.Show(value.Name(), value.Numbers()[row]) : Trimmed(value.TextAt(row)),
         NumberText(columns[kScore].Numbers()[row])});
  }
  if (TextTable::IsForPeople()) std::printf("%s\n\n", Encode(list.label).c_str());
  table.Print();
}

void AddTop(CLI::App& command, const ServerAddress& server) {
  const auto question = std::make_shared<GroupsArguments>();
  AddRows(command, *question);
  AddList(command, "columns", question->columns, "Whose values are ranked, each for itself")->required();
  AddRanking(command, *question);
  command.callback([&server, question] {
    TopQuestion wanted{.largest = question->count, .ranking = question->Scores()};
    if (question->areSmallest) std::swap(wanted.largest, wanted.smallest);
    const DateColumns dates(server, question->table);
    for (const Text& column : Decode(question->columns)) {
      wanted.columns = {column};
      // Missing values are no smallest ones, though they are often few.
      const Selection rows = question->areSmallest ? question->With({column}) : question->Selected();
      const std::vector<TopValues> found = AskTop(server, rows, wanted);
      if (column != Decode(question->columns.front())) PrintGap();
      const QJTable& list = found.at(0).tables.front();
      if (list.Name() == U"MISC") {  // alone when there is nothing to rank
        TextTable({{"Rank", kNumbers}, {Encode(column)}, {"Score", kNumbers}}).Print();
      } else {
        PrintRanked(list, dates, question->areSmallest);
      }
    }
  });
}
const Command kTop("top", "The values that occur most often, or that matter most", AddTop, Topic::Columns);

void AddGroups(CLI::App& command, const ServerAddress& server) {
  const auto question = std::make_shared<GroupsArguments>();
  AddRows(command, *question);
  AddList(command, "columns", question->by, "Rows with the same values here are a group")->required();
  AddRanking(command, *question);
  AddInto(command, question->made, "Make a table of all groups with this name instead");
  command.callback([&server, question] {
    const DateColumns dates(server, question->table);
    for (std::string& column : question->by) column = dates.WithFormat(column);
    const Selection rows = question->Selected(question->by);
    if (!question->made.empty()) {
      return KeepMade(server, AskGroupTable(server, rows, question->Scores()), question->made);
    }
    const GroupsQuestion wanted{
        .ranking = question->Scores(), .most = question->count, .areLargest = !question->areSmallest};
    Print(AskGroups(server, rows, wanted).best);
  });
}
const Command kGroups("groups", "The groups of a table's rows, the best ones first", AddGroups,
                      Topic::Columns);

}  // namespace
}  // namespace zolt
