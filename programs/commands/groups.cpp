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
#include "programs/commands/text_table.h"
#include "programs/commands/time_parts.h"

namespace zolt {
namespace {

const std::map<std::string, std::int32_t> kRankingStatistics{{"count", ScoreRule::Rows},
                                                             {"sum", ScoreRule::Sum},
                                                             {"mean", ScoreRule::Mean},
                                                             {"min", ScoreRule::Minimum},
                                                             {"max", ScoreRule::Maximum}};

struct GroupsArguments : TableRows {
  std::vector<std::string> columns, by;
  std::string rank;  // price, or price:mean
  std::string made;
  int count = 10;
  bool areSmallest = false;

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

void AddRanking(CLI::App& command, GroupsArguments& arguments) {
  command.add_option("--rank", arguments.rank,
                     "price:mean ranks by the mean price instead of the number of rows. Others are " +
                         Choices(kRankingStatistics) + "; the sum where none is named");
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
const Command kDistinct("distinct", "Count the different values of columns", AddDistinct, Topic::Columns);

// The first ones first: the server lists the smallest ones last.
void PrintRanked(const QJTable& list, const Ranking& ranking, const DateColumns& dates, bool areSmallest) {
  constexpr std::size_t kValue = 2, kScore = 3;
  const auto columns = list.Columns();
  const QJTabColumn& value = columns[kValue];
  TextTable table({{"Rank", kNumbers}, {Encode(value.Name()), value.IsNumeric()}, {"Score", kNumbers}});
  for (std::size_t i = 0; i < list.Rows(); ++i) {
    const std::size_t row = areSmallest ? list.Rows() - 1 - i : i;
    table.AddRow(
        {std::to_string(i + 1),
         value.IsNumeric() ? dates.Show(value.Name(), value.Numbers()[row]) : Trimmed(value.TextAt(row)),
         ScoreText(ranking, dates, columns[kScore].Numbers()[row])});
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
    const DateColumns dates(server, question->table);
    TopQuestion wanted{.largest = question->count, .ranking = question->Scores(dates)};
    if (question->areSmallest) std::swap(wanted.largest, wanted.smallest);
    for (const std::string& word : question->columns) {
      const Grouping asked = question->Selected({WithFormat(word, dates)}).by;
      const Text& column = asked.columns.front();
      wanted.columns = asked.columns;
      wanted.formats = asked.formats;
      // Missing values are no smallest ones, though they are often few.
      const Selection rows = question->areSmallest ? question->With({column}) : question->Selected();
      const std::vector<TopValues> found = AskTop(server, rows, wanted);
      if (&word != &question->columns.front()) PrintGap();
      const QJTable& list = found.at(0).tables.front();
      if (list.Name() == U"MISC") {  // alone when there is nothing to rank
        TextTable({{"Rank", kNumbers}, {Encode(column)}, {"Score", kNumbers}}).Print();
      } else {
        PrintRanked(list, wanted.ranking, dates, question->areSmallest);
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
    for (std::string& column : question->by) column = WithFormat(column, dates);
    const Selection rows = question->Selected(question->by);
    if (!question->made.empty()) {
      return KeepMade(server, AskGroupTable(server, rows, question->Scores(dates)), question->made);
    }
    const GroupsQuestion wanted{
        .ranking = question->Scores(dates), .most = question->count, .areLargest = !question->areSmallest};
    Print(AskGroups(server, rows, wanted).best, 0, [&](const QJTabColumn& column, double value) {
      return column.Name() == U"Score" ? std::optional(ScoreText(wanted.ranking, dates, value))
                                       : std::nullopt;
    });
  });
}
const Command kGroups("groups", "The groups of a table's rows, the best ones first", AddGroups,
                      Topic::Columns);

}  // namespace
}  // namespace zolt
