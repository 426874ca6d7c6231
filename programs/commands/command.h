// Base of the commands of the command-line client, and options that several commands have.
#pragma once

#include <CLI/CLI.hpp>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "client/columns.h"
#include "client/connection.h"
#include "client/selection.h"
#include "host/api/cipher.h"
#include "programs/commands/words.h"

namespace zolt {

// Headings of the commands in `zolt help`, in this order.
enum class Topic { Tables, Rows, Statistics, Models, Server, Help };

// A command of the client. It registers itself, so that each source file can define its own:
//   const Command kStop("stop", "Stop the server", AddStop, Topic::Server, "stop");
class Command {
 public:
  // Adds the options and the callback of a command. The server address is set when the callback runs.
  using Add = std::function<void(CLI::App& command, const ServerAddress& server)>;

  Command(const char* itsName, const char* itsHelp, Add itsOptions, Topic itsTopic, const char* itsExample,
          const char* itsOtherName = "")
      : name(itsName),
        help(itsHelp),
        add(std::move(itsOptions)),
        topic(itsTopic),
        example(itsExample),
        otherName(itsOtherName) {
    Known().push_back(this);
  }
  Command(const Command&) = delete;
  Command& operator=(const Command&) = delete;

  // Adds all commands, sorted by topic and name. Only those named on the command line get their options,
  // since creating all options takes longer than most requests.
  static void AddAll(CLI::App& app, const ServerAddress& server, std::span<const char* const> words);

 private:
  static std::vector<const Command*>& Known();

  const char* const name;
  const char* const help;
  const Add add;
  const Topic topic;
  const char* const example;
  const std::string_view otherName;  // may be empty
};

// Adds an option or argument with a list of names: `a,b`, and for arguments also `a b`. In longer lists, a
// name with a comma is written in quotes.
CLI::Option* AddList(CLI::App& command, const std::string& name, std::vector<std::string>& list,
                     const std::string& help);
bool TakesNames(const CLI::Option& option);  // whether it has such a list
template <typename Number>
CLI::Option* AddList(CLI::App& command, const std::string& name, std::vector<Number>& list,
                     const std::string& help) {
  return command.add_option(name, list, help)->delimiter(',')->allow_extra_args(false)->type_name("1,2");
}

// Adds the option --order: a list of columns, with - before those that sort in descending order.
CLI::Option* AddOrder(CLI::App& command, std::vector<Grouping::Order>& order, const std::string& help);
// Also takes a minus within the quotes, as in '-net sales', for the direction unless a column has this name.
void TakeMinus(const ServerAddress& server, const std::string& table, std::vector<Grouping::Order>& order);

// Adds an option or argument whose value is the name of a column.
CLI::Option* AddColumn(CLI::App& command, const std::string& name, std::string& column,
                       const std::string& help);

// Options with the same meaning in all commands.
CLI::Option* AddBy(CLI::App& command, std::vector<std::string>& by,
                   const std::string& help =
                       "Group by these columns; date:month groups the column date by month, such as 2024-07. "
                       "Rows with a missing value there are left out");
CLI::Option* AddKeep(CLI::App& command, std::vector<std::string>& columns,
                     const std::string& help = "Columns of the table to include in the result");
// If a command creates several tables, `endings` are the suffixes of their names.
CLI::Option* AddInto(CLI::App& command, std::string& table,
                     const std::string& help = "Save the result as a new table instead of printing it",
                     const std::vector<std::string>& endings = {""});

// A table and an optional condition on its rows: the input of most commands.
struct TableRows {
  std::string table, where;

  Selection Selected(const std::vector<std::string>& by = {}) const;  // grouped by these columns
  Selection With(const std::vector<Text>& columns) const;             // only those that have values there
  // Fails if no row has values in all of these columns.
  void CheckAnyHas(const ServerAddress& server, const std::vector<Text>& columns) const;
  // Describes rows that a command leaves out because they have no value in one of these columns. Empty if
  // there are none.
  std::string DescribeOmitted(const ServerAddress& server, const std::vector<Text>& columns) const;
  // Fails for text columns, which the server would ignore.
  void CheckHaveNumbers(const ServerAddress& server, const std::vector<std::string>& columns,
                        const char* command) const;
};
void AddRows(CLI::App& command, TableRows& rows);
void AddWhere(CLI::App& command, std::string& where);

// Adds the option --password. It names a file, as other users can see command lines.
CLI::Option* AddPassword(CLI::App& command, std::string& file, const std::string& help);
Secret ReadPassword(const std::string& file);  // empty without a file

// An invalid command line: the exit status is 2 instead of 1.
struct InvalidCommand : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// Thrown after the error has been printed: only one process of a grid prints it.
struct AlreadyReported {};

// A date-time, given in seconds, as text.
std::string DateTimeText(double dateTime);

}  // namespace zolt
