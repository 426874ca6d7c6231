// The command external, which runs a user-defined module.
#include "client/external.h"

#include "programs/commands/command.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/row_output.h"
#include "programs/commands/scoped_table.h"
#include "programs/option_checks.h"

namespace zolt {
namespace {

void AddExternal(CLI::App& command, const ServerAddress& server) {
  struct Arguments : TableRows {
    std::string module, options, into;
    std::vector<std::string> columns;
    bool inSeparateProcess = false;
    std::int32_t limit = 0;
    Output output;
  };
  const auto arguments = std::make_shared<Arguments>();
  AddRows(command, *arguments);
  command
      .add_option("module", arguments->module,
                  "File name of the module in the folder that --modules of zoltserver names")
      ->required();
  AddList(command, "columns", arguments->columns, "Columns that the module reads; all by default");
  command.add_option("--options", arguments->options, "Text to pass to the module")->type_name("TEXT");
  command.add_flag("--beside", arguments->inSeparateProcess,
                   "Run the module in a separate process, so that a crash doesn't affect the server");
  command
      .add_option("--seconds", arguments->limit,
                  "Time limit in seconds; only with --beside does it also stop a module that never returns")
      ->check(AtLeast(1));
  AddInto(command, arguments->into);
  arguments->output.AddTo(command);
  command.callback([&server, arguments] {
    const ExternalRequest request{.module = Decode(arguments->module),
                                  .columns = Decode(arguments->columns),
                                  .options = Decode(arguments->options),
                                  .limit = arguments->limit,
                                  .inSeparateProcess = arguments->inSeparateProcess};
    ScopedTable made(server, AskExternal(server, arguments->Selected(), request).table);
    if (!arguments->into.empty()) return SaveResult(server, made.Release(), arguments->into);
    ShowRows(server, {.rows = {made.Name()}}, arguments->output);
  });
}
const Command kExternal("external", "Run a user-defined module (shared library) on the rows of a table",
                        AddExternal, Topic::Models, "external parts mean.so region price --options price");

}  // namespace
}  // namespace zolt
