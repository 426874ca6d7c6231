// Work that modules from outside do.
#include "client/external.h"

#include "client/tables.h"
#include "programs/commands/command.h"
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
  command.add_option("columns", question->columns, "What it gets to see; all columns by default");
  command.add_option("--options", question->options, "A text for the module")->type_name("TEXT");
  command.add_flag("--beside", question->isBeside,
                   "Run it in a process of its own, which the server survives");
  command.add_option("--limit", question->limit, "Seconds after which it is given up")->check(AtLeast(1));
  command.add_option("--keep", question->kept, "Name of a table for the result instead of showing it");
  question->output.AddTo(command);
  command.callback([&server, question] {
    const ExternalWish wish{.module = Decode(question->module),
                            .columns = Decode(question->columns),
                            .options = Decode(question->options),
                            .limit = question->limit,
                            .isBeside = question->isBeside};
    const std::string made = AskExternal(server, question->Selected(), wish).table;
    if (!question->kept.empty()) return KeepTable(server, made, question->kept);
    Show(*OpenRows(server, {.rows = {made}}), question->output.isCsv, question->output.Most());
    AskDrop(server, made);
  });
}
const Command kExternal("external", "Let a module of the server's owner make a table of rows", AddExternal);

}  // namespace
}  // namespace zolt
