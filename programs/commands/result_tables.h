// Result tables of commands and of the server.
#pragma once

#include <cstddef>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "host/api/results.h"
#include "programs/commands/text_table.h"

namespace zolt {

// The result tables of a command, the most important one first. People see all tables with their names;
// programs get the first one, or that which --show names.
class NamedTables {
 public:
  // Whether to print the table that follows. `hasGap` says that an empty line has already been printed.
  static bool Begin(const std::string& name, bool hasGap = false);
  // The same for the only table of a command, above which people see no name.
  static bool BeginOnly(const std::string& name);
  // Error message if no table had the name of --show. Tables without a name have that of their command.
  static std::string Missing(const std::string& command);
  static void Clear() { names.clear(); }

  static inline std::string wanted;

 private:
  static inline std::vector<std::string> names;
};

// Prints a result table of the server with its label and notes, without the columns before `firstColumn`.
// `show` can format numbers in a different way.
using ShowNumber = std::function<std::optional<std::string>(const QJTabColumn& column, double value)>;
void Print(const QJTable& table, std::size_t firstColumn = 0, const ShowNumber& show = {});

// Collects the rows of several result tables with the same columns, such as those of groups, and prints them
// as one table.
class ResultRows {
 public:
  explicit ResultRows(std::size_t itsFirstColumn = 0, ShowNumber itsShow = {})
      : firstColumn(itsFirstColumn), show(std::move(itsShow)) {}

  void Add(const QJTable& table);
  bool IsEmpty() const { return !lines; }
  void Print();

 private:
  std::span<const QJTabColumn> ColumnsOf(const QJTable& table) const;
  std::string TextOf(const QJTabColumn& column, double value) const;
  void Begin(const QJTable& first);

  std::size_t firstColumn;
  ShowNumber show;
  std::vector<Heading> headings;
  std::optional<TextTable> lines;
  Text label;
  std::vector<Text> notes;
};

}  // namespace zolt
