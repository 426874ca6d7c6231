// Columns that a table works out from its others.
#include <algorithm>
#include <stdexcept>

#include "client/tables.h"
#include "host/api/language.h"
#include "programs/commands/command.h"
#include "programs/commands/mistakes.h"
#include "runtime/text/strings.h"
#include "tables/columns/column_name.h"

namespace zolt {
namespace {

// Most formulas begin with the name of their column.
Text NameIn(TextView formula) {
  formula.remove_prefix(std::min(formula.find_first_not_of(U" \t\n"), formula.size()));
  const TextView name = TrimRight(formula.substr(0, formula.find(U'=')));
  const bool isQuoted = name.size() > 3 && (name.ends_with(U"'n") || name.ends_with(U"\"n")) &&
                        name.find(name.front(), 1) == name.size() - 2;
  if (isQuoted) return Text(name.substr(1, name.size() - 3));
  const auto isPart = [](QJChar each) { return each == U'_' || IsInClass(each, character::alnum); };
  if (name.empty() || !std::ranges::all_of(name, isPart)) {
    throw std::runtime_error("Which variable of the formula is the column? Tell it with --name.");
  }
  return Text(name);
}

void AddColumn(CLI::App& command, const ServerAddress& server) {
  struct Question {
    std::string table, formula, name, removed;
  };
  const auto question = std::make_shared<Question>();
  command.add_option("table", question->table)->required();
  auto* what = command.add_option_group("what")->require_option(1);
  what->add_option("formula", question->formula, "ratio = a / b");
  what->add_option("--remove", question->removed, "Name of a computed column");
  command.add_option("--name", question->name,
                     "Which variable of the formula is the column, if not the first");
  command.callback([&server, question] {
    if (!question->removed.empty()) {
      return AskRemoveColumn(server, question->table, Decode(question->removed));
    }
    const Text formula = ReadText(server, question->table, question->formula, Purpose::Program);
    const Text name = question->name.empty() ? NameIn(formula) : Decode(question->name);
    if (name.size() > ColumnName::kLongest) {
      throw std::runtime_error("The name \"" + Encode(name) + "\" is too long: columns have up to " +
                               std::to_string(ColumnName::kLongest) + " characters there.");
    }
    AskAddColumn(server, question->table, name, formula);
  });
}
const Command kColumn("column", "Add a column that is computed from others, or remove it", AddColumn,
                      Topic::Tables);

}  // namespace
}  // namespace zolt
