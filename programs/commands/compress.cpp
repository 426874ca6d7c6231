#include <cstdio>

#include "client/results.h"
#include "client/tables.h"
#include "programs/commands/command.h"
#include "programs/commands/text_table.h"

namespace zolt {
namespace {

struct Tables {
  std::string table, copy;
};

void Run(const ServerAddress& server, const Tables& names, Packing packing) {
  const PackedTable packed = AskPacking(server, {names.table}, packing);
  const bool isKept = !packed.copy.empty() && !names.copy.empty();
  if (isKept) KeepTable(server, packed.copy, names.copy);
  Print(packed.report);
  if (isKept) std::printf("\nThe copy is now %s.\n", names.copy.c_str());
  if (!packed.copy.empty()) return;
  std::printf("\nNothing to do: %s is %s already.\n", names.table.c_str(),
              packing == Packing::Compress ? "compressed" : "uncompressed");
}

Command::Add To(Packing packing) {
  return [packing](CLI::App& command, const ServerAddress& server) {
    const auto names = std::make_shared<Tables>();
    command.add_option("table", names->table)->required();
    AddInto(command, names->copy, "The name of the copy")->required();
    command.callback([&server, names, packing] { Run(server, *names, packing); });
  };
}
const Command kCompress("compress", "Make a copy of a table with compressed rows", To(Packing::Compress),
                        Topic::Tables);
const Command kUncompress("uncompress", "Make a copy of a table with plain rows", To(Packing::Uncompress),
                          Topic::Tables);

}  // namespace
}  // namespace zolt
