#include "client/groups.h"

#include <cstdio>
#include <map>
#include <utility>

#include "client/tables.h"
#include "groups/group_scores.h"
#include "programs/commands/command.h"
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
  command.add_option("--by", arguments.score, "Rank by this column instead of the number of rows");
  command.add_option("--statistic", arguments.statistic, "Of that column")
      ->check(CLI::IsMember(kRankingStatistics))
      ->capture_default_str();
  command.add_option("--count", arguments.count, "How many to show")
      ->check(CLI::Range(1, 1'000'000).description(""))
      ->capture_default_str();
  command.add_flag("--smallest", arguments.areSmallest, "Begin at the other end");
}

void AddDistinct(CLI::App& command, const ServerAddress& server) {
  const auto question = std::make_shared<GroupsArguments>();
  AddRows(command, *question);
  command.add_option("columns", question->columns, "All columns by default");
  command.add_option("--by", question->by, "Count them for each value of these columns")->delimiter(',');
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
const Command kDistinct("distinct", "Count the different values of columns", AddDistinct);

void AddTop(CLI::App& command, const ServerAddress& server) {
  const auto question = std::make_shared<GroupsArguments>();
  AddRows(command, *question);
  command.add_option("columns", question->columns)->required();
  AddRanking(command, *question);
  command.callback([&server, question] {
    TopQuestion wanted{.columns = Decode(question->columns), .ranking = question->Scores()};
    wanted.largest = question->areSmallest ? 0 : question->count;
    wanted.smallest = question->areSmallest ? question->count : 0;
    bool isFirst = true;
    for (const auto& [name, tables] : AskTop(server, question->Selected(), wanted)) {
      if (!std::exchange(isFirst, false)) std::puts("");
      Print(tables.front(), 1);
    }
  });
}
const Command kTop("top", "The values that occur most often, or that matter most", AddTop);

void AddGroups(CLI::App& command, const ServerAddress& server) {
  const auto question = std::make_shared<GroupsArguments>();
  AddRows(command, *question);
  command.add_option("columns", question->by, "Rows with the same values here are a group")->required();
  AddRanking(command, *question);
  command.add_option("--keep", question->made, "Make a table of all groups with this name instead");
  command.callback([&server, question] {
    const Selection rows = question->Selected(question->by);
    if (!question->made.empty()) {
      return KeepTable(server, AskGroupTable(server, rows, question->Scores()), question->made);
    }
    const GroupsQuestion wanted{
        .ranking = question->Scores(), .most = question->count, .areLargest = !question->areSmallest};
    Print(AskGroups(server, rows, wanted).best);
  });
}
const Command kGroups("groups", "The groups of a table's rows, the best ones first", AddGroups);

}  // namespace
}  // namespace zolt
