// What the commands of the client program are made of.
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

// Under which heading a command stands in the help of the program, in this order.
enum class Topic { Tables, Rows, Columns, Patterns, Server, Others };

// A command of the client program. A file makes those that it has known to the command line:
//   const Command kStop("stop", "Stop the server", AddStop, Topic::Server, "stop");
class Command {
 public:
  // Gives a command its options and says what it does. The address is known when it runs.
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

  static std::string ExampleOf(const std::string& name);  // without "zolt"
  // By topics and names. Only those among the words that people have given get their options: to make all of
  // them takes longer than most questions.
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

// A list: a,b behind an option, and a b or a,b where words may follow. A name with a comma stands in single
// quotes within it.
CLI::Option* AddList(CLI::App& command, const std::string& name, std::vector<std::string>& list,
                     const std::string& help);
template <typename Number>
CLI::Option* AddList(CLI::App& command, const std::string& name, std::vector<Number>& list,
                     const std::string& help) {
  return command.add_option(name, list, help)->delimiter(',')->allow_extra_args(false)->type_name("1,2");
}

// Options that mean the same in all commands.
CLI::Option* AddBy(
    CLI::App& command, std::vector<std::string>& by,
    const std::string& help = "For each value of these columns; rows that miss one are left out");
CLI::Option* AddKeep(CLI::App& command, std::vector<std::string>& columns,
                     const std::string& help = "Columns of the table that come along");
// Where several tables are made their names have these endings.
CLI::Option* AddInto(CLI::App& command, std::string& table,
                     const std::string& help = "Make a table with this name instead",
                     const std::vector<std::string>& endings = {""});

// A table and, usually, some of its rows: what most commands are about.
struct TableRows {
  std::string table, where;

  Selection Selected(const std::vector<std::string>& by = {}) const;  // grouped by these columns
  Selection With(const std::vector<Text>& columns) const;             // only those that have values there
  // For those who learn from such rows: fails when there is none.
  void CheckAnyHas(const ServerAddress& server, const std::vector<Text>& columns) const;
  // The server leaves texts out, or says less.
  void CheckHaveNumbers(const ServerAddress& server, const std::vector<std::string>& columns,
                        const char* command) const;
};
void AddRows(CLI::App& command, TableRows& rows);
// Columns for a line that people can copy: those behind another one.
std::string OthersThan(const Text& name, const std::vector<ColumnInfo>& columns, std::size_t count);
void AddWhere(CLI::App& command, std::string& where);

// The option that names a file whose first line is a password: command lines can be seen by everybody.
CLI::Option* AddPassword(CLI::App& command, std::string& file);
Secret ReadPassword(const std::string& file);  // none without a file

// What the words alone show to be wrong: the program ends with 2 in place of 1.
struct WrittenWrongly : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// Thrown when people know already what has failed: of the processes of a grid only one says it.
struct AlreadyTold {};

// A date-time in seconds as people write it.
std::string DateTimeText(double dateTime);

}  // namespace zolt
