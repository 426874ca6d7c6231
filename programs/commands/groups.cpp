#include "client/groups.h"

#include "programs/commands/command.h"
#include "programs/commands/text_table.h"

namespace zolt {
namespace {

struct GroupsQuestion {
  std::string table;
  std::string where;
  std::vector<std::string> columns;
  std::vector<std::string> by;

  Selection Rows() const { return {.table = table, .where = Decode(where), .by = {.columns = Decode(by)}}; }
};

}  // namespace

void AddDistinct(CLI::App& app, const ServerAddress& server) {
  const auto question = std::make_shared<GroupsQuestion>();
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

}  // namespace zolt
