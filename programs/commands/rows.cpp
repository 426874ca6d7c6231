// The rows of a table.
#include "client/rows.h"

#include "host/api/language.h"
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
  struct Names {
    std::string table, where;
    std::vector<std::string> columns, order;
    std::int64_t first = 1, rows = 20;
  };
  const auto names = std::make_shared<Names>();
  CLI::App* command = app.add_subcommand("fetch", "Show rows of a table");
  command->add_option("table", names->table)->required();
  command->add_option("columns", names->columns, "All columns by default");
  command->add_option("--where", names->where, "Which rows: price > 100 and kind = 'new'");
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
    const auto decode = [](const std::vector<std::string>& texts) {
      std::vector<Text> decoded;
      for (const std::string& text : texts) decoded.push_back(CreateTranscoder(kUtf8)->Decode(text));
      return decoded;
    };
    Print(AskRows(server, {.rows = {names->table, CreateTranscoder(kUtf8)->Decode(names->where)},
                           .columns = decode(names->columns),
                           .first = names->first - 1,
                           .count = names->rows,
                           .order = decode(names->order)}));
  });
}

}  // namespace zolt
