#include <cstdio>

#include "client/administration.h"
#include "client/tables.h"
#include "programs/commands/command.h"
#include "programs/commands/text_table.h"

namespace zolt {
namespace {

template <std::size_t capacity>
std::string Utf8(const QJChar (&field)[capacity]) {
  return Encode(FieldText(field));
}

template <std::size_t capacity>
std::string Utf8(const char (&field)[capacity]) {
  return std::string(FieldText(field));
}

class Facts {
 public:
  void Add(const char* label, const std::string& value) {
    if (value.empty()) return;
    constexpr std::size_t kLabel = 15;
    const std::size_t room = std::max(OutputWidth(), 2 * kLabel) - kLabel;
    if (TextTable::IsForPeople()) {
      std::printf("%-14s %s\n", label, Wrap(WithoutControls(value), room, kLabel).c_str());
    }
    table.AddRow({label, value});
  }
  void End() {
    if (!TextTable::IsForPeople()) table.Print();
  }

 private:
  TextTable table{{{"Fact"}, {"Value"}}};
};

void DescribeServer(const ServerAddress& server, Facts& facts) {
  const auto [info, machines] = AskServer(server);
  const auto version = AskVersion(server);
  facts.Add("Version",
            std::to_string(version[0]) + '.' + std::to_string(version[1]) + '.' + std::to_string(version[2]));
  facts.Add("Machine", machines.back());
  facts.Add("Owner", Utf8(info.owner));
  facts.Add("Running since", DateTimeText(info.startTime));
  facts.Add("Processes", std::to_string(info.workerCount + 1));
  facts.Add("Tables", std::to_string(info.tableCount));
  facts.Add("Encoding", Utf8(info.encoding));
  facts.Add("Locale", Utf8(info.locale));
  facts.Add("Installed in", Utf8(info.directory));
}

void DescribeTable(const ServerAddress& server, const std::string& name, Facts& facts) {
  const TableDescription table = AskTable(server, name);
  facts.Add("Table", table.name);
  facts.Add("Label", Encode(table.label));
  facts.Add("Rows", std::to_string(table.info.rows));
  facts.Add("Columns", std::to_string(table.info.columns));
  facts.Add("Owner", Utf8(table.info.owner));
  facts.Add("Created", DateTimeText(table.info.created));
  facts.Add("Modified", DateTimeText(table.info.modified));
  facts.Add("Encoding", Utf8(table.info.encodingName));
  if (table.deletedRows > 0) facts.Add("Deleted rows", std::to_string(table.deletedRows));
}

void AddInfo(CLI::App& command, const ServerAddress& server) {
  const auto table = std::make_shared<std::string>();
  command.add_option("table", *table, "Name of a table; without it, the server is described");
  command.callback([&server, table] {
    Facts facts;
    table->empty() ? DescribeServer(server, facts) : DescribeTable(server, *table, facts);
    facts.End();
  });
}
const Command kInfo("info", "Show information about the server or a table", AddInfo, Topic::Tables,
                    "info sales");

}  // namespace
}  // namespace zolt
