#include "programs/commands/new_tables.h"

#include <algorithm>
#include <cstdio>
#include <set>
#include <stdexcept>
#include <tuple>

#include "client/results.h"
#include "client/rows.h"
#include "client/tables.h"
#include "programs/commands/load_arguments.h"
#include "programs/commands/messages.h"
#include "programs/commands/terminal.h"
#include "programs/commands/words.h"
#include "runtime/text/format.h"
#include "runtime/text/strings.h"
#include "tables/columns/column_name.h"

namespace zolt {
namespace {

Text NameOf(const ColumnInfo& column) { return Text(FieldText(column.record.name)); }

// Leaves out columns that are copies of columns which had been renamed already.
void LeaveOutCopied(const ServerAddress& server, std::vector<SavedTable>& saved) {
  const bool hasRenamed =
      std::ranges::any_of(saved, [](const SavedTable& each) { return !each.renamed.empty(); });
  if (!hasRenamed || !server.snapshot) return;
  const auto& [temporaries, read] = std::tie(server.snapshot->temporaries, server.snapshot->read);
  ServerAddress now = server;
  now.snapshot = nullptr;  // the sources may have changed since they were read
  for (const std::string& source : std::set(read.begin(), read.end())) {
    if (std::ranges::count(temporaries, source) > 0) continue;
    DescribeIfKept([&] {
      const std::vector<ColumnInfo> old = AskRenamedColumns(now, source);
      for (SavedTable& table : saved) {
        std::erase_if(table.renamed, [&](const ColumnInfo& column) {
          const ColumnInfo* const same = FindColumn(old, NameOf(column));
          return same && same->label == column.label;
        });
      }
    });
  }
}

}  // namespace

std::multimap<const CLI::App*, std::pair<const CLI::Option*, std::string>>& NewTableNames::Known() {
  static std::multimap<const CLI::App*, std::pair<const CLI::Option*, std::string>> known;
  return known;
}

void NewTableNames::Add(CLI::App& command, const CLI::Option* option,
                        const std::vector<std::string>& endings) {
  for (const std::string& ending : endings) Known().emplace(&command, std::pair(option, ending));
  AddReplace(command);
}

void NewTableNames::AddReplace(CLI::App& command) {
  if (command.get_option_no_throw("--replace")) return;
  command.add_flag("--replace", mayReplace, "Overwrite if the name exists");
}

std::vector<std::string> NewTableNames::In(const CLI::App& command) {
  std::vector<std::string> names;
  const auto [begin, end] = Known().equal_range(&command);
  for (auto known = begin; known != end; ++known) {
    const auto& [option, ending] = known->second;
    if (option->count() > 0) names.push_back(option->results().front() + ending);
  }
  return names;
}

void NewTableNames::Check(const ServerAddress& server, const std::vector<std::string>& names) {
  if (names.empty()) return;
  std::vector<TableDescription> tables;
  if (!mayReplace) {
    tables = AskTables(server);
  } else {
    for (const std::string& name : names) CheckMayChange(server, name);
  }
  for (auto name = names.begin(); name != names.end(); ++name) {
    const auto isIt = [wanted = Decode(*name)](const std::string& other) {
      return IsSameName(Decode(other), wanted);
    };
    if (std::any_of(names.begin(), name, isIt)) {
      throw std::runtime_error("Two new tables can't have the same name: " + *name + ".");
    }
    if (std::ranges::none_of(tables, isIt, &TableDescription::name)) continue;
    throw std::runtime_error("There is a table " + WithoutControls(*name) +
                             " already. Use --replace to overwrite it.");
  }
}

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

std::vector<SavedTable> SaveTables(const ServerAddress& server,
                                   const std::vector<std::pair<std::string, std::string>>& names) {
  std::vector<SavedTable> saved;
  for (const auto& [made, name] : names) saved.push_back({name, AskRenamedColumns(server, made)});
  LeaveOutCopied(server, saved);
  RenameTemporaries(server, names, NewTableNames::mayReplace);
  return saved;
}

void PrintSaved(const ServerAddress& server, const std::vector<SavedTable>& tables) {
  for (const auto& [table, renamed] : tables) {
    DescribeIfKept([&, &name = table] {
      PrintTableSize(server, name);
      PrintMissingKeys(server, name);
    });
    PrintRenamedColumns(table, renamed);
  }
}

void PrintTableSize(const ServerAddress& server, const std::string& table) {
  const QJPLIM_TABLEINFO info = AskTable(server, table).info;
  PrintInfo(WithoutControls(table) + ": " + CountText(info.rows, "row") + ", " +
            CountText(info.columns, "column") + ".");
}

CompressedSize AskCompressedSize(const ServerAddress& server, const std::string& table) {
  // This system table lists the memory of all processes.
  RowRequest request{.rows = {"_T_TABLEMEMORY"}};
  request.columns = {U"Tablename", U"CompressedSize", U"UncompressedSize"};
  const QJTable sizes = AskRows(server, request, {"tnn"});
  CompressedSize found;
  for (std::size_t row = 0; row < sizes.Rows(); ++row) {
    if (!IsSameName(Decode(sizes.Columns()[0].TextAt(row)), Decode(table))) continue;
    const double size = sizes.Columns()[1].Numbers()[row];
    if (IsMissing(size)) continue;
    found.bytes += size;
    found.plainBytes += sizes.Columns()[2].Numbers()[row];
  }
  return found;
}

void PrintMemory(const ServerAddress& server, const std::string& table) {
  const auto [bytes, plainBytes] = AskCompressedSize(server, table);
  if (plainBytes == 0) return;
  PrintInfo("Compressed size: " + BytesText(bytes) + " instead of " + BytesText(plainBytes) + ".");
}

std::vector<ColumnInfo> AskRenamedColumns(const ServerAddress& server, const std::string& table) {
  std::vector<ColumnInfo> columns = AskColumnInfo(server, table);
  std::erase_if(columns, [](const ColumnInfo& column) {
    return !IsShortenedFrom(FieldText(column.record.name), column.label);
  });
  return columns;
}

void PrintRenamedColumns(const std::string& table, const std::vector<ColumnInfo>& columns) {
  constexpr std::size_t kMost = 10;
  for (std::size_t i = 0; i < std::min(columns.size(), kMost); ++i) {
    std::fprintf(stderr, "Column \"%s\" was renamed to \"%s\" in %s.\n",
                 WithoutControls(Encode(columns[i].label)).c_str(),
                 WithoutControls(Encode(FieldText(columns[i].record.name))).c_str(),
                 WithoutControls(table).c_str());
  }
  if (columns.size() > kMost) {
    std::fprintf(stderr, "%zu more columns were renamed, too. To list them, write: zolt columns %s\n",
                 columns.size() - kMost, ForShell(WithoutControls(table)).c_str());
  }
}

}  // namespace zolt
