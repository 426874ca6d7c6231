#include "programs/commands/result_tables.h"

#include <algorithm>
#include <cstdio>

#include "host/api/formats.h"
#include "host/api/language.h"
#include "host/api/missing.h"
#include "programs/commands/shown_numbers.h"
#include "programs/commands/words.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

// Whether a text column contains right-aligned numbers.
bool HasNumbers(const QJTabColumn& column, std::size_t rows) {
  bool hasBlanks = false;
  for (std::size_t row = 0; row < rows; ++row) {
    const std::string_view text = column.TextAt(row);
    if (!text.empty() && !TextToNumber(text.substr(0, text.size() - text.ends_with('%')))) return false;
    hasBlanks |= text.starts_with(' ');
  }
  return hasBlanks;
}

}  // namespace

bool NamedTables::Begin(const std::string& name, bool hasGap) {
  const bool isFirst = names.empty();
  names.push_back(name);
  if (!wanted.empty()) return name == wanted;
  if (!TextTable::IsForPeople()) return isFirst;
  std::printf("%s%s\n", isFirst || hasGap ? "" : "\n", WithoutControls(name).c_str());
  return true;
}

bool NamedTables::BeginOnly(const std::string& name) {
  names.push_back(name);
  return wanted.empty() || name == wanted;
}

std::string NamedTables::Missing(const std::string& command) {
  if (names.empty()) names.push_back(command);
  if (wanted.empty() || std::ranges::find(names, wanted) != names.end()) return "";
  std::string known;
  for (const std::string& name : names) known += (known.empty() ? "" : ", ") + name;
  return "There is no result table " + wanted + (names.size() > 1 ? ". Use one of " : ". The only one is ") +
         known + ".";
}

void Print(const QJTable& table, std::size_t firstColumn, const ShowNumber& show) {
  ResultRows rows(firstColumn, show);
  rows.Add(table);
  rows.Print();
}

std::span<const QJTabColumn> ResultRows::ColumnsOf(const QJTable& table) const {
  return table.Columns().subspan(std::min(firstColumn, table.Columns().size()));
}

std::string ResultRows::TextOf(const QJTabColumn& column, double value) const {
  constexpr int kNothing = MissingRank(skMissVal('_')), kInfinite = MissingRank(skMissVal('I'));
  if (IsMissing(value) && MissingRank(value) == kNothing) return "";  // not applicable
  if (const auto its = show ? show(column, value) : std::nullopt) return *its;
  if (IsMissing(value) && MissingRank(value) == kInfinite && TextTable::IsForPeople()) return "infinite";
  if (column.Label().starts_with(U"Pr >") && !IsMissing(value)) return ProbabilityText(value);
  return NumberText(value);
}

void ResultRows::Begin(const QJTable& first) {
  static const Text kColumn = U"Column";  // the name that other tables use
  for (const QJTabColumn& column : ColumnsOf(first)) {
    const Text& name = column.Name() == U"VarName" ? kColumn : column.Name();
    const Text& heading = column.Label().empty() ? name : column.Label();
    const bool isDescription = column.Name() == U"Descr" && column.Label().empty();
    headings.push_back({isDescription ? (TextTable::IsForPeople() ? "" : "Description") : Encode(heading),
                        column.IsNumeric() || HasNumbers(column, first.Rows())});
  }
  lines.emplace(headings);
  label = first.label;
  notes = first.notes;
}

void ResultRows::Add(const QJTable& table) {
  if (!lines) Begin(table);
  for (std::size_t row = 0; row < table.Rows(); ++row) {
    std::vector<std::string> cells;
    for (const QJTabColumn& column : ColumnsOf(table)) {
      // Removes the padding of class levels.
      const bool hasLevels = column.Name() == U"Parameter";
      cells.push_back(column.IsNumeric()                     ? TextOf(column, column.Numbers()[row])
                      : hasLevels                            ? WithoutGaps(std::string(column.TextAt(row)))
                      : headings[cells.size()].isOverNumbers ? Trimmed(column.TextAt(row))
                                                             : std::string(column.TextAt(row)));
    }
    lines->AddRow(cells);
  }
}

void ResultRows::Print() {
  if (!lines) return;
  if (!TextTable::IsForPeople()) return lines->Print();
  if (!label.empty()) std::printf("%s\n\n", Wrap(Encode(label)).c_str());
  lines->Print();
  for (const Text& note : notes) std::printf("\n%s\n", Wrap(Encode(note)).c_str());
}

}  // namespace zolt
