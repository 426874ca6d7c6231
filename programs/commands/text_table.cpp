#include "programs/commands/text_table.h"

#include <sys/ioctl.h>
#include <unicode/uchar.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <limits>

#include "host/api/formats.h"
#include "host/api/language.h"
#include "host/api/missing.h"
#include "programs/commands/words.h"

namespace zolt {
namespace {

// Places on a terminal.
std::size_t Width(const std::string& text) {
  std::size_t width = 0;
  for (const QJChar each : Decode(text)) {
    const auto kind = u_getIntPropertyValue(static_cast<UChar32>(each), UCHAR_EAST_ASIAN_WIDTH);
    const bool isCombined = u_getCombiningClass(static_cast<UChar32>(each)) != 0;
    width += isCombined ? 0 : kind == U_EA_WIDE || kind == U_EA_FULLWIDTH ? 2 : 1;
  }
  return width;
}

// Of the part that begins with the point.
std::size_t FractionWidth(const std::string& number) {
  return number.size() - std::min(number.size(), number.find_first_of(".e"));
}

// Without end unless a terminal shows it.
std::size_t OutputWidth() {
  winsize size{};
  const bool isKnown = ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) == 0 && size.ws_col > 0;
  return isKnown ? size.ws_col : std::numeric_limits<std::size_t>::max();
}

}  // namespace

TextTable::TextTable(const std::vector<Heading>& headings) {
  for (const auto& [text, isOverNumbers] : headings) {
    columns.push_back({{WithoutControls(text), isOverNumbers}, {}});
  }
}

void TextTable::AddRow(const std::vector<std::string>& cells) {
  for (std::size_t i = 0; i < columns.size(); ++i) columns[i].cells.push_back(WithoutControls(cells.at(i)));
}

std::vector<std::string> TextTable::Column::Layout() const {
  const bool isNumeric = heading.isOverNumbers;
  std::vector<std::string> lines{heading.text};
  std::size_t fraction = 0;
  for (const std::string& cell : cells) fraction = std::max(fraction, FractionWidth(cell));
  for (const std::string& cell : cells) {
    lines.push_back(isNumeric ? cell + std::string(fraction - FractionWidth(cell), ' ') : cell);
  }
  std::size_t width = 0;
  for (const std::string& line : lines) width = std::max(width, Width(line));
  for (std::string& line : lines) line.insert(isNumeric ? 0 : line.size(), width - Width(line), ' ');
  return lines;
}

void TextTable::Print() const {
  if (columns.empty()) return;
  const std::size_t room = OutputWidth();
  std::size_t next = 1;
  do {
    if (next > 1) std::puts("");
    std::vector<std::string> lines = columns[0].Layout();
    for (const std::size_t first = next; next < columns.size(); ++next) {
      const std::vector<std::string> added = columns[next].Layout();
      if (next > first && Width(lines[0]) + 2 + Width(added[0]) > room) break;
      for (std::size_t i = 0; i < lines.size(); ++i) lines[i] += "  " + added[i];
    }
    for (std::string& line : lines) {
      line.erase(line.find_last_not_of(' ') + 1);
      std::puts(line.c_str());
    }
  } while (next < columns.size());
}

std::vector<Heading> KeyHeadings(const std::vector<std::string>& by) {
  std::vector<Heading> headings;
  for (const std::string& column : by) headings.push_back({column});
  return headings;
}

std::vector<std::string> KeyCells(const std::vector<std::string>& keys) {
  std::vector<std::string> cells;
  for (const std::string& key : keys) cells.push_back(Trimmed(key));
  return cells;
}

void Print(const QJTable& table, std::size_t firstColumn) {
  constexpr int kNothing = MissingRank(skMissVal('_'));  // the column doesn't apply
  const auto text = [](double value) {
    return IsMissing(value) && MissingRank(value) == kNothing ? "" : NumberText(value);
  };
  const auto columns = table.Columns().subspan(std::min(firstColumn, table.Columns().size()));
  std::vector<Heading> headings;
  for (const QJTabColumn& column : columns) {
    const Text& heading = column.Label().empty() ? column.Name() : column.Label();
    headings.push_back({Encode(heading), column.IsNumeric()});
  }
  TextTable lines(headings);
  for (std::size_t row = 0; row < table.Rows(); ++row) {
    std::vector<std::string> cells;
    for (const QJTabColumn& column : columns) {
      cells.push_back(column.IsNumeric() ? text(column.Numbers()[row]) : std::string(column.TextAt(row)));
    }
    lines.AddRow(cells);
  }
  if (!table.label.empty()) std::printf("%s\n\n", Encode(table.label).c_str());
  lines.Print();
  for (const Text& note : table.notes) std::printf("\n%s\n", Encode(note).c_str());
}

std::string WithoutControls(const std::string& text) {
  Text characters = Decode(text);
  std::ranges::replace_if(
      characters, [](QJChar each) { return IsInClass(each, character::cntrl); }, U' ');
  return Encode(characters);
}

std::string NumberText(double value) {
  if (IsMissing(value)) return NumberToText(value, 2);
  constexpr double kAllExact = 0x1p53;  // so far every whole number is a double
  const bool isWhole = value == std::trunc(value);
  const bool isPlain = std::abs(value) < kAllExact && (isWhole || std::abs(value) >= 1e5);
  char text[64];
  const int length = isPlain ? std::snprintf(text, sizeof text, "%.*f", isWhole ? 0 : 1, value)
                             : std::snprintf(text, sizeof text, "%.6g", value);
  return {text, static_cast<std::size_t>(length)};
}

}  // namespace zolt
