#include "tables/saved/csv_lines.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "host/api/formats.h"
#include "host/api/text.h"

namespace zolt {
namespace {

// Adds quotes if needed.
void AddField(std::string_view field, bool isSpecial, std::string& text) {
  isSpecial ? AddQuoted(field, text) : static_cast<void>(text += field);
  text += ',';
}

// Each field is followed by a comma. Empty lines would be ignored by readers.
void EndLine(std::size_t begin, std::string& text) {
  if (text.size() > begin) text.pop_back();
  if (text.size() == begin) text += "\"\"";
  text += '\n';
}

}  // namespace

void AddQuoted(std::string_view field, std::string& text) {
  text += '"';
  for (const char character : field) text.append(character == '"' ? 2 : 1, character);
  text += '"';
}

bool IsSpecialName(std::string_view name) {
  const bool hasMarks = name.find_first_of(",;|\t#'\"\r\n") != name.npos;
  return hasMarks || name.starts_with(' ') || name.ends_with(' ');
}

bool IsSpecialText(std::string_view text, bool isOnly) {
  const bool areNumbers =
      isOnly && text.find(' ') != text.npos && text.find_first_not_of("0123456789.+-eE ") == text.npos;
  return areNumbers || text == "NA" || text == "." || text.find_first_of(",\"\r\n") != text.npos;
}

// Integers have no exponent up to 2^53, where doubles stop to distinguish them: they may be identifiers.
void AddNumber(double value, std::string& text) {
  const double magnitude = std::abs(value);
  const bool isPlain = magnitude == 0 || (magnitude >= 1e-4 && magnitude <= 0x1p53);
  char digits[32];
  const auto form = isPlain ? std::chars_format::fixed : std::chars_format::scientific;
  text.append(digits, std::to_chars(digits, std::end(digits), value, form).ptr);
}

// Multiplying by 100 would round, so this moves the decimal point of the digits.
void AddPercentage(double value, std::string& text) {
  std::array<char, 32> written;
  const char* const end =
      std::to_chars(written.begin(), written.end(), std::abs(value), std::chars_format::scientific).ptr;
  const std::string_view all(written.data(), end);
  const std::size_t mark = all.find('e');
  std::string digits(all.substr(0, mark));
  std::erase(digits, '.');
  const int exponent = std::atoi(std::string(all.substr(mark + 1)).c_str());
  const int whole = value == 0 ? 1 : exponent + 3;  // digits before the point
  if (whole < 1) digits.insert(0, static_cast<std::size_t>(1 - whole), '0');
  const auto point = static_cast<std::size_t>(std::max(whole, 1));
  if (digits.size() < point) digits.append(point - digits.size(), '0');
  if (digits.size() > point) digits.insert(point, 1, '.');
  text.append(std::signbit(value) ? "-" : "").append(digits) += '%';
}

CsvRowWriter::CsvRowWriter(const qjVarList& all, Dates dates) {
  for (const qjVar& var : all) {
    if (var.offset < 0) continue;
    const bool hasForm = dates == Dates::AsDates && var.type == qjVar::kNumeric;
    columns.push_back({var, hasForm ? DatesOfFormat(var.format) : DateKind::None,
                       hasForm && IsPercentage(var.format, var.formatD)});
  }
}

void CsvRowWriter::AddNames(const Transcoder& encoding, std::string& text) const {
  const std::size_t begin = text.size();
  for (const Column& column : columns) {
    const std::string name = encoding.Encode(column.var.name);
    AddField(name, IsSpecialName(name), text);
  }
  EndLine(begin, text);
}

void CsvRowWriter::AddRow(const char* row, std::string& text) const {
  const std::size_t begin = text.size();
  for (const auto& [column, itsDates, isPercentage] : columns) {
    const char* const place = row + column.offset;
    if (column.type != qjVar::kNumeric) {
      const std::string_view field =
          TrimRight(std::string_view(place, static_cast<std::size_t>(column.length)));
      AddField(field, IsSpecialText(field, columns.size() == 1), text);
      continue;
    }
    double value;
    std::memcpy(&value, place, sizeof value);
    if (itsDates != DateKind::None && !std::isnan(value)) {
      char date[kLongestDate];
      text.append(date, WriteDate(itsDates, column.formatD, value, date));
    } else if (!std::isnan(value)) {
      isPercentage ? AddPercentage(value, text) : AddNumber(value, text);
    }
    text += ',';
  }
  EndLine(begin, text);
}

}  // namespace zolt
