#include "client/groups.h"

#include <cstdio>
#include <map>
#include <utility>

#include "client/tables.h"
#include "engines/aggregates/aggregators.h"
#include "groups/group_scores.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/key_cells.h"
#include "programs/commands/made_tables.h"
#include "programs/commands/shown_rows.h"
#include "programs/commands/text_table.h"
#include "programs/commands/time_parts.h"

namespace zolt {
namespace {

const std::map<std::string, std::int32_t> kRankingStatistics{{"n", ScoreRule::Rows},
                                                             {"sum", ScoreRule::Sum},
                                                             {"mean", ScoreRule::Mean},
                                                             {"min", ScoreRule::Minimum},
                                                             {"max", ScoreRule::Maximum}};

struct GroupsArguments : TableRows {
  std::vector<std::string> columns, by;
  std::string rank;  // price, or price:mean
  std::string made;
  Output output{.usual = 10};
  bool areSmallest = false;

  std::string ScoreName() const {
    return rank.empty() ? "Rows" : Scores().statistic != 0 || rank.ends_with(":sum") ? rank : rank + ":sum";
  }

  Ranking Scores(const DateColumns& dates) const {
    const Ranking ranking = Scores();
    if (dates.Has(ranking.score) && KinshipOf(ranking.statistic) == Kinship::None)
      RefuseSum(Encode(ranking.score));
    return ranking;
  }

 private:
  Ranking Scores() const {
    if (rank.empty()) return {.by = Ranking::Rows};
    const std::size_t colon = rank.rfind(':');
    const auto statistic = kRankingStatistics.find(rank.substr(colon + 1));
    if (colon == rank.npos || statistic == kRankingStatistics.end())
      return {Ranking::Statistic, {}, Decode(rank)};
    return {Ranking::Statistic, {}, Decode(rank.substr(0, colon)), statistic->second};
  }
};

// Scores are as the column by which groups are ranked, where they are values of it.
std::string ScoreText(const Ranking& ranking, const DateColumns& dates, double score) {
  return KinshipOf(ranking.statistic) == Kinship::None ? NumberText(score) : dates.Show(ranking.score, score);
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
    const KeyCells shown(server, question->table, question->by);
    for (const auto& [keys, columns] :
         AskDistinct(server, question->Selected(question->by), Decode(question->columns))) {
      for (const DistinctValues& column : columns) {
        std::vector<std::string> cells = shown.Show(keys);
        cells.insert(cells.end(), {Encode(column.column), std::to_string(column.distinct),
                                   std::to_string(column.missing)});
        table.AddRow(cells);
      }
    }
    table.Print();
  });
}
const Command kDistinct("distinct", "Count the different values of columns", AddDistinct, Topic::Columns,
                        "distinct sales");

void PrintRanked(const QJTable& groups, const GroupsArguments& asked, const DateColumns& dates,
                 const KeyCells& keys) {
  std::vector<Heading> headings = KeyHeadings(asked.by);
  for (std::size_t i = 0; i < headings.size(); ++i) {
    headings[i].isOverNumbers = !keys.IsText(i) && !dates.Has(Decode(headings[i].text));
  }
  headings.insert(headings.begin(), {"Rank", kNumbers});
  headings.push_back({asked.ScoreName(), kNumbers});
  TextTable table(headings);
  const Ranking ranking = asked.Scores(dates);
  const auto columns = groups.Columns();
  for (std::size_t row = 0; row < groups.Rows(); ++row) {
    std::vector<std::string> cells{std::to_string(row + 1)};
    for (std::size_t i = 0; i < asked.by.size(); ++i)
      cells.push_back(keys.Show(i, columns[i + 1].TextAt(row)));
    cells.push_back(ScoreText(ranking, dates, columns.back().Numbers()[row]));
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
                         Choices(kRankingStatistics) + "; the sum where none is named");
  question->output.AddTo(command);
  command.add_flag("--smallest", question->areSmallest, "Begin at the other end");
  AddInto(command, question->made, "Make a table of all groups with this name instead");
  command.callback([&server, question] {
    const DateColumns dates(server, question->table);
    for (std::string& column : question->by) column = WithFormat(column, dates);
    const Selection rows = question->Selected(question->by);
    if (!question->made.empty()) {
      return KeepMade(server, AskGroupTable(server, rows, question->Scores(dates)), question->made);
    }
    constexpr std::int64_t kAll = 0;
    const std::int64_t most = question->output.Most();
    const GroupsQuestion wanted{.ranking = question->Scores(dates),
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
