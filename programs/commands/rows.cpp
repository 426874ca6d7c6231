// The rows of a table.
#include "client/rows.h"

#include "programs/commands/command.h"
#include "programs/commands/text_table.h"

namespace zolt {

void AddHead(CLI::App& app, const ServerAddress& server) {
  struct Names {
    std::string table;
    std::int64_t rows = 10;
  };
  const auto names = std::make_shared<Names>();
  CLI::App* command = app.add_subcommand("head", "Show the first rows of a table");
  command->add_option("table", names->table)->required();
  command->add_option("--rows", names->rows, "How many")
      ->capture_default_str()
      ->check(CLI::NonNegativeNumber);
  command->callback(
      [&server, names] { Print(AskRows(server, {.rows = {names->table}, .count = names->rows})); });
}

void AddFetch(CLI::App& app, const ServerAddress& server) {
  struct Names : TableRows {
    std::vector<std::string> columns, order;
    std::int64_t first = 1, rows = 20;
  };
  const auto names = std::make_shared<Names>();
  CLI::App* command = app.add_subcommand("fetch", "Show rows of a table");
  AddRows(*command, *names);
  command->add_option("columns", names->columns, "All columns by default");
  command->add_option("--order", names->order, "Columns to sort by: -price turns one round")
      ->delimiter(',')
      ->allow_extra_args(false);
  command->add_option("--first", names->first, "Number of the first row")
      ->capture_default_str()
      ->check(CLI::PositiveNumber);
  command->add_option("--rows", names->rows, "How many")
      ->capture_default_str()
      ->check(CLI::NonNegativeNumber);
  command->callback([&server, names] {
    Print(AskRows(server, {.rows = names->Selected(),
                           .columns = Decode(names->columns),
                           .first = names->first - 1,
                           .count = names->rows,
                           .order = Decode(names->order)}));
  });
}

}  // namespace zolt
