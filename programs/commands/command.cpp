#include "programs/commands/command.h"

#include <algorithm>
#include <cstdio>
#include <stdexcept>

#include "host/api/formats.h"
#include "tables/saved/passwords.h"

namespace zolt {

std::vector<const Command*>& Command::Known() {
  static std::vector<const Command*> commands;
  return commands;
}

void Command::AddAll(CLI::App& app, const ServerAddress& server) {
  std::ranges::sort(Known(), {}, [](const Command* command) { return std::string_view(command->name); });
  for (const Command* each : Known()) each->add(*app.add_subcommand(each->name, each->help), server);
}

Selection TableRows::Selected(const std::vector<std::string>& by) const {
  Selection rows{.table = table, .where = Decode(where)};
  for (const std::string& each : by) {
    const GroupWord key(each);
    rows.by.columns.push_back(Decode(key.name));
    rows.by.formats.push_back(Decode(key.format));
  }
  const bool hasFormat = std::ranges::any_of(rows.by.formats, [](const Text& each) { return !each.empty(); });
  if (!hasFormat) rows.by.formats.clear();
  return rows;
}

void AddRows(CLI::App& command, TableRows& rows) {
  command.add_option("table", rows.table)->required();
  AddWhere(command, rows.where);
}

void AddWhere(CLI::App& command, std::string& where) {
  command.add_option("--where", where, "Which rows: price > 100 and kind = 'new'");
}

CLI::Option* AddPassword(CLI::App& command, std::string& file) {
  return command
      .add_option("--password", file, "File whose first line is the password of an encrypted table")
      ->type_name("FILE");
}

Secret ReadPassword(const std::string& file) {
  Secret password;
  if (file.empty()) return password;
  const Status status = getCryptPwdFromServerConfig(file, password);
  if (status.Failed()) throw std::runtime_error(std::string(GetMessageText(status)));
  if (password.IsEmpty()) throw std::runtime_error(file + " can't be read.");
  return password;
}

void PrintLoaded(const std::string& table, const LoadedFile& loaded) {
  std::printf("%s has %s of %s.\n", table.c_str(), CountText(loaded.rows, "row").c_str(),
              CountText(static_cast<std::int64_t>(loaded.columns), "column").c_str());
}

std::string DateTimeText(double dateTime) { return FormatDateTime(dateTime, 19).value_or(""); }

LoadOptions TableOfFile::Options() const {
  return {.where = Decode(where),
          .withLevels = withLevels,
          .compress = compress,
          .label = Decode(label),
          .dates = dates,
          .texts = texts};
}

void AddTableOfFile(CLI::App& command, TableOfFile& table) {
  AddWhere(command, table.where);
  command.add_option("--label", table.label, "What the table is about");
  command
      .add_option("--text", table.texts, "Columns of the file that are names, though they look like numbers")
      ->delimiter(',')
      ->allow_extra_args(false);
  command.add_option("--date", table.dates, "Columns of the file with dates such as 2015-01-31")
      ->delimiter(',')
      ->allow_extra_args(false);
  command.add_flag("--compress", table.compress, "Keep the rows compressed");
  command.add_flag("--levels", table.withLevels,
                   "Keep the levels of the text columns; the table then takes no more rows");
}

}  // namespace zolt
