#include "client/csv_heading.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <optional>
#include <utility>
#include <vector>

namespace zolt {
namespace {

struct CsvLine {
  std::size_t begin;
  std::vector<std::string_view> fields{};
  bool isValid = true;          // no text follows a closing quote
  std::size_t strayQuotes = 0;  // fields with quotes in the middle
};

// The first lines that aren't blank.
std::vector<CsvLine> DivideLines(std::string_view text, bool isCut, CsvSeparator separator) {
  constexpr std::size_t kEnough = 100;
  std::vector<CsvLine> lines;
  const char *at = text.data(), *const end = at + text.size();
  while (at < end && lines.size() < kEnough) {
    if (IsBlankLine(at, end)) {
      at = std::find(at, end, '\n') + 1;
      continue;
    }
    CsvLine& line = lines.emplace_back(CsvLine{static_cast<std::size_t>(at - text.data())});
    for (bool another = true; another;) {
      CsvField field;
      another = NextField(at, end, separator, field);
      line.fields.push_back(field.text);
      line.isValid &= !field.hasMore && !field.isOpen;
      line.strayQuotes += !field.isQuoted && field.text.find('"') != field.text.npos;
    }
  }
  if (isCut && at == end && lines.size() > 1) lines.pop_back();
  return lines;
}

// Whether a field follows blanks that are no part of it.
bool FollowsBlank(std::string_view field) { return field.data()[field.data()[-1] == '"' ? -2 : -1] == ' '; }

// How a separator divides the lines: the number of fields that most of them have, and the number of these
// lines. If two separators divide as many lines, that of the fields is the one without blanks behind it, and
// without quotes in the middle of fields.
struct LineShape {
  std::size_t fields = 1, lines = 0, faults = 0;
  bool isComplete = false;  // there are names for all fields
  // If all fields have names with another separator, too: whether the names contain it, and whether blanks
  // follow their own one, as in titles; whether the other one divides fields of most lines into texts and
  // numbers, such as "Ulm;48.4" of Ulm;48.4,10.0; and the number of columns of numbers or dates.
  int nameFaults = 0;
  bool isMixed = false;
  std::size_t quantities = 0;

  bool IsBetterThan(const LineShape& other) const {
    if (isComplete != other.isComplete) return isComplete;
    if (nameFaults != other.nameFaults) return nameFaults < other.nameFaults;
    if (isMixed != other.isMixed) return other.isMixed;
    if (quantities != other.quantities) return quantities > other.quantities;
    return lines > other.lines || (lines == other.lines && faults < other.faults);
  }
};

LineShape UsualShape(std::span<const CsvLine> lines) {
  std::map<std::size_t, std::size_t> counts;
  LineShape usual;
  for (const CsvLine& line : lines) {
    counts[line.fields.size()] += line.isValid && line.fields.size() > 1;
    for (const std::string_view field : std::span(line.fields).subspan(1))
      usual.faults += FollowsBlank(field);
    usual.faults += line.strayQuotes;
  }
  for (const auto& [fields, count] : counts) {
    if (count > 0 && count >= usual.lines) usual.fields = fields, usual.lines = count;
  }
  return usual;
}

std::size_t CountFields(std::string_view text, CsvSeparator separator) {
  const char* at = text.data();
  std::size_t count = 1;
  for (CsvField field; NextField(at, text.data() + text.size(), separator, field);) ++count;
  return count;
}

// Whether spaces align the columns: some line would have too many fields if each space separated two.
bool AreAligned(std::string_view text, std::size_t columns) {
  while (!text.empty() && CountFields(text, {' '}) <= columns)
    text.remove_prefix(std::min(text.find('\n'), text.size() - 1) + 1);
  return !text.empty();
}

// Whether spaces separate numbers, dates and markers of missing ones in the first line.
bool AreSpacedNumbers(std::string_view text) {
  const char* at = text.data();
  for (bool another = true; another;) {
    CsvField field;
    another = NextField(at, text.data() + text.size(), {' ', true}, field);
    const bool isNumber = field.text.find_first_not_of("0123456789.+-eENA") == field.text.npos;
    if (field.hasMore || (!isNumber && !IsMissingNumber(field.text))) return false;
  }
  return true;
}

// Spaces are separators only if all names are quoted, or if the first row consists of the same number of
// numbers. Printed data frames have one more, a name of the row, with spaces above it.
CsvSeparator FindSpaces(std::string_view text) {
  const std::string_view names = text.substr(0, text.find('\n'));
  std::ptrdiff_t gaps = 0;
  for (std::size_t at = 0; (at = names.find("\" \"", at)) != names.npos; at += 2) ++gaps;
  if (gaps > 0 && std::ranges::count(names, '"') == 2 * (gaps + 1)) return {' '};
  const std::string_view row = text.substr(std::min(names.size() + 1, text.size()));
  if (!AreSpacedNumbers(row)) return {};
  for (const CsvSeparator spaces : {CsvSeparator{' ', true}, CsvSeparator{' '}}) {
    const std::size_t count = CountFields(text, spaces), its = CountFields(row, spaces);
    const bool isNamed = its == count + 1 && text.starts_with(' ') && !row.starts_with(' ');
    if (count > 1 && (its == count || isNamed)) return {' ', AreAligned(text, its)};
    if (names.find("  ") != names.npos) break;  // no name is missing there
  }
  return {};
}

// Whether most of the fields that a column has in these lines are years.
bool HasYears(std::span<const CsvLine> lines, std::size_t column) {
  const auto isYear = [&](const CsvLine& line) {
    return column < line.fields.size() && IsYear(TrimBlanks(line.fields[column]));
  };
  return 2 * static_cast<std::size_t>(std::ranges::count_if(lines, isYear)) > lines.size();
}

std::vector<CsvColumnStatistics> ExamineColumns(std::span<const CsvLine> rows, std::size_t count) {
  std::vector<CsvColumnStatistics> columns(count);
  for (const CsvLine& row : rows) {
    for (std::size_t i = 0; i < std::min(count, row.fields.size()); ++i) columns[i].Count({row.fields[i]}, 0);
  }
  return columns;
}

bool IsEmptyField(std::string_view field) { return TrimBlanks(field).empty(); }

// Whether a field marks a missing value, such as -, ? and NaN.
bool IsMarker(std::string_view field) {
  return !field.empty() && (field.find_first_not_of("-?") == field.npos || IsMissingNumber(field));
}

// Whether the first line names the columns of the following ones: it has names for all numbers and dates. If
// there are only texts, `ofTexts` decides. Below an empty line, one name is enough: others may be missing, or
// dates above dates.
bool NamesColumns(std::span<const CsvLine> lines, bool ofTexts = false, bool isBelowEmpty = false) {
  const std::vector<std::string> names(lines[0].fields.begin(), lines[0].fields.end());
  const std::vector<CsvColumnStatistics> columns = ExamineColumns(lines.subspan(1), names.size());
  bool hasNames = ofTexts;
  for (std::size_t i = 0; i < columns.size(); ++i) {
    using Statistics = CsvColumnStatistics;
    if (columns[i].UsualKind() >= Statistics::Code) continue;
    const std::string_view name = TrimBlanks(names[i]);
    if (name.empty() && isBelowEmpty) continue;
    if (name.empty() || IsMarker(name)) return false;
    const Statistics::Kind kind = Statistics::KindOf(name);
    if (kind <= Statistics::Amount && (!IsYear(name) || HasYears(lines.subspan(1), i))) return false;
    hasNames |= kind != Statistics::Date || columns[i].UsualKind() != Statistics::Date;
  }
  return hasNames && (isBelowEmpty || !AreValues(names, columns));
}

bool IsComment(const CsvLine& line) { return line.fields[0].starts_with('#'); }

// The number of fields without the empty ones at the end, with which spreadsheets pad the lines.
std::size_t FilledLength(const CsvLine& line) {
  const auto last = std::find_if_not(line.fields.rbegin(), line.fields.rend(), IsEmptyField);
  return static_cast<std::size_t>(line.fields.rend() - last);
}

// Whether the lines above this one may be titles: they are comments, or shorter than this line and than most
// of the rows below it, which have no more fields than this one.
bool MayFollowTitles(std::span<const CsvLine> lines, std::size_t names, std::size_t usual) {
  std::size_t title = 0;
  for (const CsvLine& line : lines.first(names)) {
    if (!IsComment(line)) title = std::max(title, FilledLength(line));
  }
  const std::size_t length = FilledLength(lines[names]);
  const auto isRow = [&](const CsvLine& line) {
    const std::size_t its = FilledLength(line);
    return its > title && its <= length;
  };
  const std::span<const CsvLine> rows = lines.subspan(names + 1);
  return title < std::min(length, usual) &&
         2 * static_cast<std::size_t>(std::ranges::count_if(rows, isRow)) > rows.size();
}

// The line with the names of columns that spaces separate, if there are titles above it, but no rows.
// Otherwise 0. `lines` are divided by spaces.
std::size_t FindSpacedNames(std::string_view text, std::span<const CsvLine> lines) {
  const auto names = std::ranges::find_if(
      lines, [&](const CsvLine& line) { return FindSpaces(text.substr(line.begin)).separator == ' '; });
  const auto count = static_cast<std::size_t>(names - lines.begin());
  if (count == 0 || 2 * count >= lines.size()) return 0;
  const auto isNumber = [](std::string_view field) {  // also of a phone
    return field.find_first_not_of("0123456789.+-/()") == field.npos;
  };
  const auto isRow = [&](const CsvLine& line) {
    return line.fields.size() > 1 && std::ranges::all_of(line.fields, isNumber);
  };
  const auto isAligned = [&](const CsvLine& line) {
    return CountFields(text.substr(line.begin), {' '}) > line.fields.size();
  };
  const std::size_t columns = names[1].fields.size();
  const auto isTooLong = [&](const CsvLine& line) { return line.fields.size() > columns; };
  const bool areQuoted = text[names->begin] == '"';  // above texts, too
  const auto hasNumbers = [&](const CsvLine& line) {
    return areQuoted || AreSpacedNumbers(text.substr(line.begin));
  };
  const auto isWhole = [&](const CsvLine& line) { return line.fields.size() == columns && hasNumbers(line); };
  // Units have as many names above them. Codes below a remark may be phone numbers, whose name or first one
  // is above it.
  const CsvLine& title = names[-1];
  const bool areUnits = title.fields.size() == names->fields.size() && isAligned(title),
             isRemark = (title.fields.size() == 1 || isRow(title)) && !areQuoted && !isAligned(*names) &&
                        IsCode(names[1].fields[0]);
  // Numbers in the first line may be the size of the table.
  const bool areNames = !areUnits && !isRemark && std::none_of(lines.begin() + 1, names, isRow) &&
                        std::none_of(names + 1, lines.end(), isTooLong) &&
                        std::all_of(names + 1, lines.end() - 1, hasNumbers) &&  // the last may have totals
                        2 * std::count_if(names + 1, lines.end(), isWhole) > lines.end() - names - 1 &&
                        NamesColumns(lines.subspan(count), areQuoted);
  return areNames ? count : 0;
}

// Whether most lines from the names on are alike. Those above don't count.
bool AreAlike(std::span<const CsvLine> lines, const LineShape& usual, std::size_t names) {
  return 2 * usual.lines > lines.size() - names;
}

// Returns the line with the names: the first one that has as many fields as most lines, or one less, if the
// rows begin with their names. A later one wins if it names the columns and has only titles above it.
std::size_t FindNames(std::span<const CsvLine> lines, const LineShape& usual) {
  std::optional<std::size_t> found;
  for (std::size_t i = 0; i < lines.size(); ++i) {
    const std::size_t fields = lines[i].fields.size();
    const bool isLong = fields + (fields > 1) >= usual.fields;
    if (!isLong || (usual.fields > 1 && FilledLength(lines[i]) == 0)) continue;
    const bool isBelowEmpty = i > 0 && FilledLength(lines[i - 1]) == 0;
    if (found && MayFollowTitles(lines, i, usual.fields) &&
        NamesColumns(lines.subspan(i), false, isBelowEmpty))
      return i;
    if (!found) found = i;
  }
  if (!found || (usual.fields > 1 && !AreAlike(lines, usual, *found))) return 0;
  const auto isTitle = [](const CsvLine& line) { return !IsComment(line) && FilledLength(line) > 0; };
  // Above values, a shorter line is no title: it has the names, and the rows have too many fields. Among
  // texts, only a single field is a title: with two columns, or blanks behind the commas, it may be the name
  // of texts that have commas.
  const bool hasTitle = std::ranges::any_of(lines.first(*found), isTitle);
  const bool isSingle = usual.fields > 2 && lines[0].fields.size() == 1 && AreAlike(lines, usual, 0) &&
                        std::string_view(lines[*found].fields[1].data() - 2, 2) != ", ";
  return hasTitle && !NamesColumns(lines.subspan(*found), isSingle) ? 0 : *found;
}

// Whether most lines are alike, and have names for all fields. Rows may have one more, as they begin with
// their own names. A few may have a separator in a text.
bool IsComplete(std::span<const CsvLine> lines, const LineShape& usual) {
  const std::size_t names = FindNames(lines, usual);
  if (!AreAlike(lines, usual, names) || !lines[names].isValid) return false;
  const std::size_t count = lines[names].fields.size();
  return count + (count > 1) >= usual.fields;
}

// Compares the fields with those that another separator gives.
void CompareFields(std::span<const CsvLine> lines, char other, LineShape& usual) {
  const std::size_t line = FindNames(lines, usual);
  const std::span<const std::string_view> names = lines[line].fields;
  usual.nameFaults = std::ranges::any_of(names, [&](auto name) { return name.find(other) != name.npos; }) +
                     std::ranges::any_of(names.subspan(1), FollowsBlank);
  const std::span<const CsvLine> rows = lines.subspan(line + 1);
  const auto isMixed = [&](std::string_view field) {
    // Amounts such as -240,00 and 59,00 EUR contain no separator.
    const std::string_view whole = TrimBlanks(field);
    if (whole.empty() || CsvColumnStatistics::KindOf(whole) < CsvColumnStatistics::Code) return false;
    std::array<bool, 2> has{};
    for (bool another = true; another;) {
      const std::size_t end = std::min(field.find(other), field.size());
      const std::string_view part = TrimBlanks(field.substr(0, end));
      if (!part.empty()) has[CsvColumnStatistics::KindOf(part) < CsvColumnStatistics::Code] = true;
      another = end < field.size();
      field.remove_prefix(end + another);
    }
    return has[0] && has[1];
  };
  const auto mixed = std::ranges::count_if(
      rows, [&](const CsvLine& row) { return std::ranges::any_of(row.fields, isMixed); });
  usual.isMixed = 2 * mixed > std::ssize(rows);
  const auto isQuantity = [](const CsvColumnStatistics& column) {
    return column.UsualKind() < CsvColumnStatistics::Code;
  };
  usual.quantities =
      static_cast<std::size_t>(std::ranges::count_if(ExamineColumns(rows, usual.fields), isQuantity));
}

}  // namespace

CsvHeading FindHeading(std::string_view text, bool isCut, char declared) {
  constexpr std::string_view kSeparators = ";\t|,";
  std::vector<CsvLine> lines;
  LineShape usual;
  char separator = 0;
  for (const char each : declared != 0 ? std::string_view(&declared, 1) : kSeparators) {
    std::vector<CsvLine> its = DivideLines(text, isCut, {each, true});
    LineShape shape = UsualShape(its);
    shape.isComplete = IsComplete(its, shape);
    if (shape.isComplete && usual.isComplete) {
      CompareFields(its, separator, shape);
      CompareFields(lines, each, usual);
    }
    if (!shape.IsBetterThan(usual)) continue;
    separator = each;
    usual = shape;
    lines = std::move(its);
  }
  const bool isDivided = usual.isComplete && usual.fields > 1;
  std::vector<CsvLine> spaced;
  if (declared == 0 && !isDivided) spaced = DivideLines(text, isCut, {' ', true});
  std::size_t names = FindSpacedNames(text, spaced);
  if (names > 0) {
    separator = 0;  // it only occurs in the title
    lines = std::move(spaced);
  } else {
    if (separator == 0) lines = DivideLines(text, isCut, {'\0'});
    if (lines.empty()) return {};
    names = FindNames(lines, usual);
  }
  CsvHeading heading;
  heading.begin = lines[names].begin;
  if (separator == 0) {
    heading.separator = declared != 0 ? CsvSeparator{declared} : FindSpaces(text.substr(heading.begin));
  } else {
    const std::span<const std::string_view> others = std::span(lines[names].fields).subspan(1);
    heading.separator = {separator, !others.empty() && std::ranges::all_of(others, FollowsBlank)};
  }
  for (const CsvLine& line : std::span(lines).first(names)) {
    if (FilledLength(line) == 0 || heading.skippedLines++ > 0) continue;
    for (const std::string_view field : line.fields) {
      if (!IsEmptyField(field)) heading.title += (heading.title.empty() ? "" : " ") + std::string(field);
    }
  }
  return heading;
}

bool AreValues(std::span<const std::string> names, std::span<const CsvColumnStatistics> columns) {
  using Statistics = CsvColumnStatistics;
  std::vector<std::optional<double>> numbers(names.size() + 2);  // those above numbers, between two others
  std::size_t count = 0;
  for (std::size_t i = 0; i < names.size(); ++i) {
    const std::string_view name = TrimBlanks(names[i]);
    const Statistics::Kind kind = name.empty() ? Statistics::Text : Statistics::KindOf(name);
    const Statistics::Kind its = columns[i].UsualKind();
    if (kind == Statistics::Date && its == Statistics::Date) return true;
    count += kind == Statistics::Number || IsMarker(name);
    if (kind > Statistics::Amount || its > Statistics::Amount) continue;
    numbers[i + 1] = ReadNumber(name);
    if (!numbers[i + 1] || *numbers[i + 1] != std::trunc(*numbers[i + 1])) return true;
  }
  if (count == names.size()) return true;
  for (std::size_t i = 1; i <= names.size(); ++i) {
    if (!numbers[i]) continue;
    const bool ascends = (numbers[i - 1] && *numbers[i - 1] < *numbers[i]) ||
                         (numbers[i + 1] && *numbers[i] < *numbers[i + 1]);
    const std::string_view name = TrimBlanks(names[i - 1]);
    if (!ascends && !(IsYear(name) && name >= "1900")) return true;  // 1650 alone is rather an amount
  }
  return false;
}

}  // namespace zolt
