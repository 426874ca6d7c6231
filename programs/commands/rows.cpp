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
  command->callback([&server, names] { Print(AskRows(server, {{names->table}, {}, 0, names->rows})); });
}

}  // namespace zolt
