// Work that modules from outside do.
#include "client/external.h"

#include "programs/commands/command.h"
#include "programs/commands/made_tables.h"
#include "programs/commands/passing_table.h"
#include "programs/commands/shown_rows.h"

namespace zolt {
namespace {

void AddExternal(CLI::App& command, const ServerAddress& server) {
  struct Question : TableRows {
    std::string module, options, kept;
    std::vector<std::string> columns;
    bool isBeside = false;
    std::int32_t limit = 0;
    Output output;
  };
  const auto question = std::make_shared<Question>();
  AddRows(command, *question);
  command.add_option("module", question->module, "Its file in the folder that the server was given")
      ->required();
  AddList(command, "columns", question->columns, "What it gets to see; all columns by default");
  command.add_option("--options", question->options, "A text for the module")->type_name("TEXT");
  command.add_flag("--beside", question->isBeside,
                   "Run it in a process of its own, which the server survives");
  command.add_option("--seconds", question->limit, "Seconds after which it is given up")->check(AtLeast(1));
  AddInto(command, question->kept);
  question->output.AddTo(command);
  command.callback([&server, question] {
    const ExternalWish wish{.module = Decode(question->module),
                            .columns = Decode(question->columns),
                            .options = Decode(question->options),
                            .limit = question->limit,
                            .isBeside = question->isBeside};
    PassingTable made(server, AskExternal(server, question->Selected(), wish).table);
    if (!question->kept.empty()) return KeepMade(server, made.Release(), question->kept);
    ShowRows(server, {.rows = {made.Name()}}, question->output);
  });
}
const Command kExternal("external", "Let a module of the server's owner make a table of rows", AddExternal,
                        Topic::Patterns, "external sales mean.so price");

}  // namespace
}  // namespace zolt
