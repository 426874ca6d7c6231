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

void Show(const char* label, const std::string& value) {
  if (!value.empty()) std::printf("%-14s %s\n", label, WithoutControls(value).c_str());
}

void DescribeServer(const ServerAddress& server) {
  const auto [info, machines] = AskServer(server);
  Show("Machine", machines.back());
  Show("Owner", Utf8(info.owner));
  Show("Running since", Utf8(info.startText));
  Show("Processes", std::to_string(info.workerCount + 1));
  Show("Tables", std::to_string(info.tableCount));
  Show("Encoding", Utf8(info.encoding));
  Show("Locale", Utf8(info.locale));
  Show("Installed in", Utf8(info.directory));
}

void DescribeTable(const ServerAddress& server, const std::string& name) {
  const TableDescription table = AskTable(server, name);
  Show("Table", table.name);
  Show("Label", Encode(table.label));
  Show("Rows", std::to_string(table.info.rows));
  Show("Columns", std::to_string(table.info.columns));
  Show("Owner", Utf8(table.info.owner));
  Show("Created", DateTimeText(table.info.created));
  Show("Modified", DateTimeText(table.info.modified));
  Show("Encoding", Utf8(table.info.encodingName));
}

void AddInfo(CLI::App& command, const ServerAddress& server) {
  const auto table = std::make_shared<std::string>();
  command.add_option("table", *table);
  command.callback(
      [&server, table] { table->empty() ? DescribeServer(server) : DescribeTable(server, *table); });
}
const Command kInfo("info", "Describe the server or a table", AddInfo);

}  // namespace
}  // namespace zolt
