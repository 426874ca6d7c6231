#include <cstdio>

#include "client/results.h"
#include "client/tables.h"
#include "programs/commands/command.h"
#include "programs/commands/text_table.h"

namespace zolt {
namespace {

struct Names {
  std::string table, copy;
};

void Run(const ServerAddress& server, const Names& names, Packing packing) {
  const PackedTable packed = AskPacking(server, {names.table}, packing);
  const bool isKept = !packed.copy.empty() && !names.copy.empty();
  if (isKept) KeepTable(server, packed.copy, names.copy);
  Print(packed.report);
  if (isKept) std::printf("\nThe copy is now %s.\n", names.copy.c_str());
  if (!packed.copy.empty()) return;
  std::printf("\nNothing to do: %s is %s already.\n", names.table.c_str(),
              packing == Packing::Compress ? "compressed" : "uncompressed");
}

void Add(CLI::App& app, const ServerAddress& server, const char* name, const char* help, Packing packing) {
  const auto names = std::make_shared<Names>();
  CLI::App* command = app.add_subcommand(name, help);
  command->add_option("table", names->table)->required();
  command->add_option("copy", names->copy, "A name for the copy, which is a temporary table otherwise");
  command->callback([&server, names, packing] { Run(server, *names, packing); });
}

}  // namespace

void AddCompress(CLI::App& app, const ServerAddress& server) {
  Add(app, server, "compress", "Make a copy of a table with compressed rows", Packing::Compress);
  Add(app, server, "uncompress", "Make a copy of a table with plain rows", Packing::Uncompress);
}

}  // namespace zolt
