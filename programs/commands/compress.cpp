#include <algorithm>
#include <stdexcept>

#include "client/files.h"
#include "client/results.h"
#include "client/statistics.h"
#include "programs/commands/command.h"
#include "programs/commands/made_tables.h"
#include "programs/commands/text_table.h"

namespace zolt {
namespace {

struct Tables {
  std::string table, copy;
};

// The server copies what rows hold. Columns that it works out are none of that.
void AddComputed(const ServerAddress& server, const std::string& table, const std::string& copy) {
  const auto isComputed = [](const ColumnInfo& column) { return column.record.offset < 0; };
  if (std::ranges::none_of(AskColumnInfo(server, table), isComputed)) return;
  try {
    for (const auto& [column, program] : AskFormulas(server, table)) {
      AskAddColumn(server, copy, column, program);
    }
  } catch (...) {
    AskDrop(server, copy);
    throw;
  }
}

void Run(const ServerAddress& server, const Tables& names, Packing packing) {
  const PackedTable packed = AskPacking(server, {names.table}, packing);
  if (packed.copy.empty()) {
    const char* const form = packing == Packing::Compress ? "compressed" : "uncompressed";
    throw std::runtime_error(names.table + " is " + form + " already. There is no copy.");
  }
  AddComputed(server, names.table, packed.copy);
  KeepMade(server, packed.copy, names.copy);
  Print(packed.report);
  PrintRemark("\nThe copy is now " + names.copy + ".");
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
