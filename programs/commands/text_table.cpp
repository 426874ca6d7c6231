#include "programs/commands/text_table.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "host/api/formats.h"
#include "host/api/missing.h"

namespace zolt {
namespace {

// Characters, not bytes.
std::size_t Width(const std::string& text) {
  return static_cast<std::size_t>(
      std::count_if(text.begin(), text.end(), [](char byte) { return (byte & 0xC0) != 0x80; }));
}

// Of the part that begins with the point.
std::size_t FractionWidth(const std::string& number) {
  return number.size() - std::min(number.size(), number.find_first_of(".e"));
}

}  // namespace

TextTable::TextTable(const std::vector<std::string>& headings) {
  for (const std::string& heading : headings) {
    const bool isNumeric = heading.starts_with('>');
    columns.push_back({heading.substr(isNumeric), isNumeric, {}});
  }
}

void TextTable::AddRow(const std::vector<std::string>& cells) {
  for (std::size_t i = 0; i < columns.size(); ++i) columns[i].cells.push_back(cells.at(i));
}

std::vector<std::string> TextTable::Column::Layout() const {
  std::vector<std::string> lines{heading};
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
  std::vector<std::string> lines;
  for (const Column& column : columns) {
    const std::vector<std::string> added = column.Layout();
    lines.resize(added.size());
    for (std::size_t i = 0; i < added.size(); ++i) lines[i] += (lines[i].empty() ? "" : "  ") + added[i];
  }
  for (std::string& line : lines) {
    line.erase(line.find_last_not_of(' ') + 1);
    std::puts(line.c_str());
  }
}

void Print(const QJTable& table) {
  const Transcoder& utf8 = *CreateTranscoder(kUtf8);
  std::vector<std::string> headings;
  for (const QJTabColumn& column : table.Columns()) {
    const std::string heading = utf8.Encode(column.Label().empty() ? column.Name() : column.Label());
    headings.push_back(column.IsNumeric() ? ">" + heading : heading);
  }
  TextTable lines(headings);
  for (std::size_t row = 0; row < table.Rows(); ++row) {
    std::vector<std::string> cells;
    for (const QJTabColumn& column : table.Columns()) {
      cells.push_back(column.IsNumeric() ? NumberText(column.Numbers()[row])
                                         : std::string(column.TextAt(row)));
    }
    lines.AddRow(cells);
  }
  if (!table.label.empty()) std::printf("%s\n\n", utf8.Encode(table.label).c_str());
  lines.Print();
  for (const Text& note : table.notes) std::printf("\n%s\n", utf8.Encode(note).c_str());
}

std::string NumberText(double value) {
  if (IsMissing(value)) return NumberToText(value, 2);
  const bool isWhole = value == std::trunc(value);
  const bool isLong = std::abs(value) >= 1e5 && std::abs(value) < 1e15;
  char text[64];
  const int length = isLong || (isWhole && std::abs(value) < 1e15)
                         ? std::snprintf(text, sizeof text, "%.*f", isWhole ? 0 : 1, value)
                         : std::snprintf(text, sizeof text, "%.6g", value);
  return {text, static_cast<std::size_t>(length)};
}

}  // namespace zolt
