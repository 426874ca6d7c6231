#include "tables/saved/csv_lines.h"

#include <charconv>
#include <cmath>
#include <cstring>

namespace zolt {
namespace {

void AddField(std::string_view field, std::string& text) {
  if (field.find_first_of(",\"\r\n") == field.npos) {
    text += field;
  } else {
    text += '"';
    for (const char character : field) text.append(character == '"' ? 2 : 1, character);
    text += '"';
  }
  text += ',';
}

// Every field has left a comma behind it. An empty line would be no row for its readers.
void EndLine(std::size_t begin, std::string& text) {
  if (text.size() > begin) text.pop_back();
  if (text.size() == begin) text += "\"\"";
  text += '\n';
}

}  // namespace

// The form that "%.15g" chooses.
void AddNumber(double value, std::string& text) {
  const double magnitude = std::abs(value);
  const bool isPlain = magnitude == 0 || (magnitude >= 1e-4 && magnitude < 1e15);
  char digits[32];
  const auto form = isPlain ? std::chars_format::fixed : std::chars_format::scientific;
  text.append(digits, std::to_chars(digits, std::end(digits), value, form).ptr);
}

CsvLines::CsvLines(const qjVarList& all, Dates dates) {
  for (const qjVar& var : all) {
    if (var.offset < 0) continue;
    const bool mayBeDate = dates == Dates::AsDates && var.type == qjVar::kNumeric;
    const DateKind kind = mayBeDate ? DatesOfFormat(var.format) : DateKind::None;
    columns.push_back({var, kind == DateKind::None ? DateText() : DateTextFor(kind, var.formatD)});
  }
}

void CsvLines::AddNames(const Transcoder& encoding, std::string& text) const {
  const std::size_t begin = text.size();
  for (const Column& column : columns) AddField(encoding.Encode(column.var.name), text);
  EndLine(begin, text);
}

void CsvLines::AddRow(const char* row, std::string& text) const {
  const std::size_t begin = text.size();
  for (const auto& [column, date] : columns) {
    const char* const place = row + column.offset;
    if (column.type != qjVar::kNumeric) {
      const std::string_view field(place, static_cast<std::size_t>(column.length));
      AddField(field.substr(0, field.find_last_not_of(' ') + 1), text);
      continue;
    }
    double value;
    std::memcpy(&value, place, sizeof value);
    if (date.format && !std::isnan(value)) {
      text.resize(text.size() + date.width);
      date.format->Write(value, std::span(text).last(date.width));
    } else if (!std::isnan(value)) {
      AddNumber(value, text);
    }
    text += ',';
  }
  EndLine(begin, text);
}

}  // namespace zolt
