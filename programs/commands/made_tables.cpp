#include "programs/commands/made_tables.h"

#include <algorithm>
#include <cstdio>

#include "client/tables.h"
#include "programs/commands/text_table.h"
#include "programs/commands/words.h"
#include "runtime/text/strings.h"
#include "tables/columns/column_name.h"

namespace zolt {
namespace {

Text NameOf(const ColumnInfo& column) { return Text(FieldText(column.record.name)); }

}  // namespace

AddedColumns::AddedColumns(const ServerAddress& server, const std::string& table,
                           const std::vector<Text>& carried)
    : columns(AskColumnInfo(server, table)) {
  std::erase_if(columns, [&](const ColumnInfo& column) {
    return std::ranges::any_of(carried, [&](const Text& name) { return IsSameName(name, NameOf(column)); });
  });
}

Text AddedColumns::Front() const { return NameOf(columns.at(0)); }

Text AddedColumns::Find(TextView name) const {
  const auto isIt = [&](const ColumnInfo& column) { return NameOf(column) == name || column.label == name; };
  const auto found = std::ranges::find_if(columns, isIt);
  return found == columns.end() ? Text() : NameOf(*found);
}

void KeepMade(const ServerAddress& server, const std::vector<std::pair<std::string, std::string>>& names) {
  KeepTables(server, names);
  for (const auto& [made, name] : names) TellNames(server, name);
}

void TellNames(const ServerAddress& server, const std::string& table) {
  constexpr int kMost = 10;
  int count = 0;
  for (const auto& [column, label] : AskColumnInfo(server, table)) {
    const TextView name = FieldText(column.name);
    if (StandsFor(name, label) && ++count <= kMost) TellName(label, name, table);
  }
  if (count > kMost) {
    std::fprintf(stderr, "%d others have new names, too: 'zolt columns %s' tells them.\n", count - kMost,
                 WithoutControls(table).c_str());
  }
}

void TellName(TextView wanted, TextView name, const std::string& table) {
  std::fprintf(stderr, "The column \"%s\" is called \"%s\"%s.\n", WithoutControls(Encode(wanted)).c_str(),
               WithoutControls(Encode(name)).c_str(),
               table.empty() ? "" : (" in " + WithoutControls(table)).c_str());
}

}  // namespace zolt
