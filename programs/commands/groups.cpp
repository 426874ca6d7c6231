#include "client/groups.h"

#include <cstdio>
#include <map>
#include <utility>

#include "client/tables.h"
#include "programs/commands/command.h"
#include "programs/commands/text_table.h"

namespace zolt {
namespace {

const std::map<std::string, std::int32_t> kRankingStatistics{
    {"count", 0x1}, {"sum", 0x8}, {"mean", 0x10}, {"min", 0x8000}, {"max", 0x10000}};

struct GroupsArguments {
  std::string table;
  std::string where;
  std::vector<std::string> columns;
  std::vector<std::string> by;

  std::string score;
  std::string statistic = "sum";
  std::string made;
  int count = 10;
  bool byRows = false;
  bool areSmallest = false;

  Ranking Scores() const {
    if (!score.empty()) return {Ranking::Statistic, {}, Decode(score), kRankingStatistics.at(statistic)};
    return {.by = byRows ? Ranking::Rows : Ranking::Value};
  }
  Selection Rows() const { return {.table = table, .where = Decode(where), .by = {.columns = Decode(by)}}; }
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

}  // namespace

void AddDistinct(CLI::App& app, const ServerAddress& server) {
  const auto question = std::make_shared<GroupsArguments>();
  CLI::App* command = app.add_subcommand("distinct", "Count the different values of columns");
  command->add_option("table", question->table)->required();
  command->add_option("columns", question->columns, "All columns by default");
  command->add_option("--where", question->where, "Which rows: price > 100 and kind = 'new'");
  command->add_option("--by", question->by, "Count them for each value of these columns")->delimiter(',');
  command->callback([&server, question] {
    std::vector<Heading> headings;
    for (const std::string& column : question->by) headings.push_back({column});
    headings.insert(headings.end(), {{"Column"}, {"Different", kNumbers}, {"Missing", kNumbers}});
    TextTable table(headings);
    for (const auto& [keys, columns] : AskDistinct(server, question->Rows(), Decode(question->columns))) {
      for (const DistinctValues& column : columns) {
        std::vector<std::string> cells;
        for (const std::string& key : keys) cells.push_back(Trimmed(key));
        cells.insert(cells.end(), {Encode(column.column), std::to_string(column.distinct),
                                   std::to_string(column.missing)});
        table.AddRow(cells);
      }
    }
    table.Print();
  });
}

void AddTop(CLI::App& app, const ServerAddress& server) {
  const auto question = std::make_shared<GroupsArguments>();
  CLI::App* command = app.add_subcommand("top", "The values that occur most often, or that matter most");
  command->add_option("table", question->table)->required();
  command->add_option("columns", question->columns)->required();
  command->add_option("--where", question->where, "Which rows: price > 100 and kind = 'new'");
  AddRanking(*command, *question);
  command->callback([&server, question] {
    question->byRows = true;
    TopQuestion wanted{.columns = Decode(question->columns), .ranking = question->Scores()};
    wanted.largest = question->areSmallest ? 0 : question->count;
    wanted.smallest = question->areSmallest ? question->count : 0;
    bool isFirst = true;
    for (const auto& [name, tables] : AskTop(server, question->Rows(), wanted)) {
      if (!std::exchange(isFirst, false)) std::puts("");
      Print(tables.front(), 1);
    }
  });
}

void AddGroups(CLI::App& app, const ServerAddress& server) {
  const auto question = std::make_shared<GroupsArguments>();
  CLI::App* command = app.add_subcommand("groups", "The groups of a table's rows, the best ones first");
  command->add_option("table", question->table)->required();
  command->add_option("columns", question->by, "Rows with the same values here are a group")->required();
  command->add_option("--where", question->where, "Which rows: price > 100 and kind = 'new'");
  AddRanking(*command, *question);
  command->add_option("--keep", question->made, "Make a table of all groups with this name instead");
  command->callback([&server, question] {
    question->byRows = true;
    if (!question->made.empty()) {
      AskPromote(server, AskGroupTable(server, question->Rows(), question->Scores()), question->made);
      return;
    }
    Print(AskGroups(
              server, question->Rows(),
              {.ranking = question->Scores(), .most = question->count, .areLargest = !question->areSmallest})
              .best);
  });
}

}  // namespace zolt
