#include "programs/commands/command.h"

#include <algorithm>
#include <cstdio>
#include <map>
#include <stdexcept>

#include "client/columns.h"
#include "host/api/formats.h"
#include "programs/commands/column_statistic.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/terminal.h"
#include "runtime/text/literals.h"
#include "tables/saved/passwords.h"

namespace zolt {

std::vector<const Command*>& Command::Known() {
  static std::vector<const Command*> commands;
  return commands;
}

void Command::AddAll(CLI::App& app, const ServerAddress& server, std::span<const char* const> words) {
  static constexpr const char* kHeadings[] = {"Tables", "Rows", "Statistics and plots", "Models and analyses",
                                              "Server", "Help"};
  std::ranges::sort(Known(), {}, [](const Command* command) {
    return std::pair(command->topic, std::string_view(command->name));
  });
  // If a command comes first, the others aren't needed; creating them takes as long as a request.
  const auto isFirst = [&](const Command* each) {
    return words.size() > 1 && std::string_view(words[1]) == each->name &&
           std::string_view(words[1]) != "help";
  };
  const bool isChosen = std::ranges::any_of(Known(), isFirst);
  for (const Command* each : Known()) {
    if (isChosen && !isFirst(each)) continue;
    CLI::App& command = *app.add_subcommand(each->name, each->help);
    command.group(kHeadings[static_cast<std::size_t>(each->topic)]);
    if (!each->otherName.empty()) command.alias(std::string(each->otherName));
    const auto isIt = [&](std::string_view word) { return word == each->name || word == each->otherName; };
    if (std::ranges::none_of(words, isIt)) continue;
    each->add(command, server);
    command.footer(command.get_footer() + (command.get_footer().empty() ? "" : "\n\n") + "Example: zolt " +
                   each->example);
    for (CLI::App* const part : command.get_subcommands({})) {
      if (!part->get_name().empty()) part->group("Commands");
    }
  }
}

constexpr const char* kListOfNames = "A,B";  // type of options with a list of names

CLI::Option* AddList(CLI::App& command, const std::string& name, std::vector<std::string>& list,
                     const std::string& help) {
  const auto take = [&list](const std::vector<std::string>& words) { list = SplitList(words); };
  CLI::Option* const option = command.add_option_function<std::vector<std::string>>(name, take, help);
  return name.starts_with('-') ? option->allow_extra_args(false)->type_name(kListOfNames)
                               : option->type_name("");
}

bool TakesNames(const CLI::Option& option) {
  const std::string type = option.get_type_name();
  return type == kListOfNames || (type.empty() && option.get_positional());
}

CLI::Option* AddOrder(CLI::App& command, std::vector<Grouping::Order>& order, const std::string& help) {
  const auto take = [&order](const std::vector<std::string>& lists) {
    order.clear();
    for (std::string_view rest : lists) {
      while (!rest.empty()) {
        const bool isDescending = rest.starts_with('-');
        rest.remove_prefix(isDescending);
        const std::string name = TakeWord(rest);
        if (isDescending || !name.empty()) order.push_back({Decode(name), isDescending});
      }
    }
  };
  return command.add_option_function<std::vector<std::string>>("--order", take, help)
      ->allow_extra_args(false)
      ->type_name(kListOfNames);
}

void TakeMinus(const ServerAddress& server, const std::string& table, std::vector<Grouping::Order>& order) {
  for (auto& [name, isDescending, aggregator] : order) {
    if (isDescending || !name.starts_with(U'-')) continue;
    const std::vector<ColumnInfo> columns = AskColumnInfo(server, table);
    isDescending = !FindColumn(columns, name) && FindColumn(columns, name.substr(1));
    if (isDescending) name.erase(0, 1);
  }
}

CLI::Option* AddColumn(CLI::App& command, const std::string& name, std::string& column,
                       const std::string& help) {
  return command.add_option(name, column, help)->transform(WithoutQuotes)->type_name("COLUMN");
}

CLI::Option* AddBy(CLI::App& command, std::vector<std::string>& by, const std::string& help) {
  return AddList(command, "--by", by, help);
}

CLI::Option* AddKeep(CLI::App& command, std::vector<std::string>& columns, const std::string& help) {
  return AddList(command, "--keep", columns, help);
}

CLI::Option* AddInto(CLI::App& command, std::string& table, const std::string& help,
                     const std::vector<std::string>& endings) {
  CLI::Option* const option = command.add_option("--into", table, help)->type_name("TABLE");
  NewTableNames::Add(command, option, endings);
  return option;
}

Selection TableRows::Selected(const std::vector<std::string>& by) const {
  Selection rows{.table = table, .where = Decode(where)};
  rows.by.flags = flag::levelsByValue;        // sorts numbers and dates by value
  rows.by.flags2 = flag2::withoutPartitions;  // ignores partitions of the source table
  for (const std::string& each : by) {
    const GroupColumn key(each);
    rows.by.columns.push_back(Decode(key.name));
    rows.by.formats.push_back(Decode(key.format));
  }
  const bool hasFormat = std::ranges::any_of(rows.by.formats, [](const Text& each) { return !each.empty(); });
  if (!hasFormat) rows.by.formats.clear();
  return rows;
}

Selection TableRows::With(const std::vector<Text>& columns) const {
  Selection rows = Selected();
  if (!rows.where.empty()) rows.where = U"(" + rows.where + U")";
  for (const Text& column : columns) {
    if (!rows.where.empty()) rows.where += U" and ";
    rows.where += U"not missing(" + GenerateNLiteral(column) + U")";
  }
  return rows;
}

void TableRows::CheckAnyHas(const ServerAddress& server, const std::vector<Text>& columns) const {
  if (AskNumRows(server, With(columns)) > 0) return;
  std::string names;
  for (const Text& column : columns) {
    const std::string name = '"' + Encode(column) + '"';
    if (names.find(name) == names.npos) names += (names.empty() ? "" : ", ") + name;
  }
  throw std::runtime_error("No row has a value in " + (columns.size() > 1 ? "all of " + names : names) + ".");
}

std::string TableRows::DescribeOmitted(const ServerAddress& server, const std::vector<Text>& columns) const {
  std::int64_t omitted = 0;
  std::vector<Text> distinct;
  for (const Text& column : columns) {
    if (std::ranges::count(distinct, column) > 0) continue;
    omitted += AskNumMissing(server, With(distinct), {column});  // faster than all at once with "or"
    distinct.push_back(column);
  }
  if (omitted == 0) return "";
  std::string names;
  for (const Text& column : distinct) {
    if (!names.empty()) names += &column == &distinct.back() ? " or " : ", ";
    names += Encode(column);
  }
  return "Omitted: " + CountText(omitted, "row") + " without a value of " + WithoutControls(names) + '.';
}

void TableRows::CheckHaveNumbers(const ServerAddress& server, const std::vector<std::string>& names,
                                 const char* command) const {
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, table);
  for (const std::string& name : names) {
    const ColumnInfo* const column = FindColumn(columns, Decode(name));
    if (!column || column->record.type == QJPLIM_COLINFO::kNumeric) continue;
    CheckAnyHas(server, {Decode(name)});
    const std::string advice = AdviseNumbers(server, table, name);
    if (!advice.empty())
      throw std::runtime_error(name + " contains text, but " + command + " requires numbers." + advice);
    throw std::runtime_error(name + " contains text, but " + command +
                             " requires numbers. To count its values, use 'zolt count' with --by " +
                             ForShell(ForList(name)) + ".");
  }
}

void AddRows(CLI::App& command, TableRows& rows) {
  command.add_option("table", rows.table, "Name of the table")->required();
  AddWhere(command, rows.where);
}

void AddWhere(CLI::App& command, std::string& where) {
  command
      .add_option("--where", where,
                  "Select the rows that match a condition, such as \"price > 100 and kind = 'new'\"")
      ->type_name("CONDITION");
}

CLI::Option* AddPassword(CLI::App& command, std::string& file, const std::string& help) {
  return command.add_option("--password", file, help)->type_name("FILE");
}

Secret ReadPassword(const std::string& file) {
  static std::map<std::string, Secret> passwords;  // a pipe can't be read again if the command starts over
  if (file.empty()) return {};
  Secret& password = passwords[file];
  if (!password.IsEmpty()) return Secret(password.View());
  const Status status = getCryptPwdFromServerConfig(file, password);
  if (status.Failed()) throw std::runtime_error(std::string(GetMessageText(status)));
  if (password.IsEmpty()) throw std::runtime_error(file + " can't be read.");
  return Secret(password.View());
}

std::string DateTimeText(double dateTime) { return FormatDateTime(dateTime, 19).value_or(""); }

}  // namespace zolt
