#include "client/csv.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <stdexcept>

#include "client/collective_steps.h"
#include "client/csv_heading.h"
#include "host/api/missing.h"
#include "runtime/process/process_items.h"
#include "runtime/text/literals.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

constexpr std::size_t kTextChunk = std::size_t{1} << 19;     // bytes of text in a chunk
constexpr std::size_t kLargestRows = std::size_t{16} << 20;  // bytes of converted rows in a chunk

void CheckIsText(std::string_view text) {
  constexpr std::string_view kPacked[] = {"\x1F\x8B", "PK\x03\x04",
                                          "\xFD"
                                          "7zXZ",
                                          "\x28\xB5\x2F\xFD"};
  const auto begins = [&](std::string_view mark) { return text.starts_with(mark); };
  if (std::ranges::any_of(kPacked, begins)) {
    throw std::runtime_error(
        "The file is compressed or a spreadsheet. Decompress it, or save the spreadsheet as CSV.");
  }
}

// Position of a value, for messages.
struct FieldPlace {
  std::string line, column;
};

[[noreturn]] void Refuse(const FieldPlace& place, std::string_view text, const std::string& reason) {
  throw std::runtime_error(place.line + " has \"" + std::string(text.substr(0, 40)) + "\" in column \"" +
                           place.column + "\"" + reason);
}

// Removes single quotes around all names.
void StripQuotes(std::vector<CsvColumn>& columns) {
  const auto isQuoted = [](const CsvColumn& column) {
    return column.name.size() > 2 && column.name.starts_with('\'') && column.name.ends_with('\'');
  };
  if (!std::ranges::all_of(columns, isQuoted)) return;
  for (CsvColumn& column : columns) column.name = column.name.substr(1, column.name.size() - 2);
}

// Thrown if a quoted field doesn't end in its chunk.
struct OpenQuotes : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// Whether a part of the text contains an odd number of quotes, and thus toggles the quoting state.
struct Quotes {
  bool areOdd = false;

  void Merge(const Quotes& other) { areOdd |= other.areOdd; }
};

// A parallel loop whose body may throw. Rethrows the first exception after all iterations have ended.
template <typename Body>
void RunAll(QJPuddle& threads, std::size_t items, Body body) {
  std::vector<std::exception_ptr> failures(items);
  threads.Run(static_cast<int>(items), [&](int item) {
    const auto place = static_cast<std::size_t>(item);
    try {
      body(place);
    } catch (...) {
      failures[place] = std::current_exception();
    }
  });
  for (const std::exception_ptr& failure : failures) {
    if (failure) std::rethrow_exception(failure);
  }
}

}  // namespace

std::string VisibleName(std::string name) {
  std::erase(name, '\r');
  std::ranges::replace_if(
      name, [](char each) { return each >= 0 && each < ' '; }, ' ');
  return std::string(TrimAllBlanks(name));
}

CsvFile::CsvFile(const std::string& path, QJPuddle& threads, Communicator& readers, char itsDecimalMark,
                 const std::vector<std::string>& numbers)
    : wantedMark(itsDecimalMark) {
  RunCollectively(readers, [&] {
    file.Open(path);
    ReadNames();
    for (const std::string& name : numbers) Find(name).fields.mustBeNumbers = true;
  });
  CheckIsSameFile(readers, file.Identity());
  // Small files are divided between all processes, too.
  chunkLength = std::min(kTextChunk, (file.Size() - firstRow) / static_cast<std::size_t>(readers.Size()) + 1);
  Divide(threads, readers);
  try {
    DetectTypes(threads, readers);
  } catch (const OpenQuotes&) {
    // A quote in an unquoted field, such as 5" pipe, has caused a wrong division. Scans the file sequentially
    // instead.
    DivideRowByRow(file.Size(), readers);
    DetectTypes(threads, readers);
  }
  // A single long text makes all rows long. Limits the memory for the converted rows of a chunk.
  std::size_t rowLength = 0;
  for (const CsvColumn& column : columns) rowLength += column.isNumeric ? sizeof(double) : column.width;
  const std::size_t mostRows = std::max(kLargestRows / rowLength, std::size_t{1});
  const bool isLong = std::ranges::any_of(chunks, [&](const Chunk& chunk) { return chunk.rows > mostRows; });
  if (readers.Maximum(isLong)) {
    // Several chunks are in memory for each thread.
    DivideRowByRow(std::max(mostRows / 4, std::size_t{1}), readers);
    DetectTypes(threads, readers);
  }
}

CsvColumn& CsvFile::Find(const std::string& name) {
  auto column = std::ranges::find(columns, name, &CsvColumn::name);
  const auto isIt = [&](const CsvColumn& each) { return IsSameName(FromUtf8(each.name), FromUtf8(name)); };
  if (column == columns.end()) column = std::ranges::find_if(columns, isIt);
  if (column != columns.end()) return *column;
  const auto isWhole = [&](const CsvColumn& each) { return each.name.starts_with(name + ','); };
  const auto whole = std::ranges::find_if(columns, isWhole);
  throw std::runtime_error("The file has no column \"" + name + "\"." +
                           (whole == columns.end()
                                ? ""
                                : " Write names with commas in quotes: " + ForShell(ForList(whole->name))));
}

// Calls visit(column, field) for each field and endRow(fields, last) for each row. Returns the number of
// rows. Throws if a row has more fields than there are columns.
template <typename Visit, typename EndRow>
std::size_t CsvFile::ReadRows(const Chunk& chunk, const TextFile::Part& lines, Visit visit,
                              EndRow endRow) const {
  const CsvSeparator separator{fieldSeparator.separator, fieldSeparator.hasBlanks, chunk.hasWideBlanks};
  const std::size_t columnCount = columns.size();
  const char* at = lines.text.data();
  const char* const end = at + lines.text.size();
  std::size_t rows = 0;
  while (at < end) {
    if (fieldSeparator.hasBlanks && *at == ' ') {  // lines of spaces are blank, too
      ++at;
      continue;
    }
    if (columnCount > 1 && IsBlankLine(at, end)) {
      at = std::find(at, end, '\n') + 1;
      continue;
    }
    CsvField field;
    std::size_t column = 0;
    bool another = true;
    while (another) {
      another = NextField(at, end, separator, field);
      if (column == columnCount) {
        throw std::runtime_error(file.LineOf(lines, field.text.data()) + " has more fields than columns: \"" +
                                 std::string(field.text.substr(0, 40)) + "\" is one too many.");
      }
      if (field.isOpen) {
        throw OpenQuotes(file.LineOf(lines, field.text.data()) +
                         " has a quoted field without a closing quote.");
      }
      if (field.hasMore) {
        throw std::runtime_error(
            file.LineOf(lines, field.text.data()) +
            " has text after a closing quote. Write quotes within a quoted field twice.");
      }
      visit(column++, field);
    }
    endRow(column, field);
    ++rows;
  }
  return rows;
}

// Calls visit(end) for each row from `begin` on, until it returns false.
template <typename Visit>
void CsvFile::WalkRows(std::size_t begin, Visit visit) const {
  std::size_t length = kTextChunk;
  while (begin < file.Size()) {
    const std::string_view text = file.Read(begin, length).text;
    const std::size_t start = begin;
    const char* const end = text.data() + text.size();
    for (const char* at = text.data(); at < end;) {
      for (CsvField field; NextField(at, end, fieldSeparator, field);) {
      }
      if (at == end && start + text.size() < file.Size()) break;  // the row may continue
      begin = start + static_cast<std::size_t>(at - text.data());
      if (!visit(begin)) return;
    }
    length = begin == start ? 2 * length : kTextChunk;
  }
}

// Reads an optional first line such as "sep=;". Returns 0 if there is none.
char CsvFile::TakeSeparator(std::size_t& begin) const {
  constexpr std::string_view kMark = "sep=", kLine = "sep=;\r\n";
  const std::string_view line = file.Read(begin, kLine.size()).text;
  const std::size_t end = line.find('\n');
  const bool isThere = line.starts_with(kMark) && end != line.npos && end > kMark.size() &&
                       (end == kMark.size() + 1 || line[end - 1] == '\r');
  if (!isThere) return 0;
  const char separator = line[kMark.size()];
  begin += end + 1;
  return separator;
}

void CsvFile::ReadNames() {
  constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
  std::size_t begin = file.Read(0, kByteOrderMark.size()).text == kByteOrderMark ? kByteOrderMark.size() : 0;
  CheckIsText(file.Read(0, kTextChunk).text);
  firstRow = begin;
  const char declared = TakeSeparator(begin);
  const std::string_view lines = file.Read(begin, kTextChunk).text;
  const CsvHeading heading = FindHeading(lines, begin + lines.size() < file.Size(), declared);
  begin += heading.begin;
  fieldSeparator = heading.separator;
  skippedLineCount = heading.skippedLines;
  title = heading.title;
  WalkRows(begin, [&](std::size_t end) {
    firstRow = end;
    return false;
  });
  const TextFile::Part line = file.Read(begin, firstRow - begin);
  file.CheckIsUtf8(line);
  const std::string_view names = line.text.substr(0, line.text.find_last_not_of("\r\n") + 1);
  const char* at = names.data();
  areNamesQuoted = true;
  bool hasQuotes = false;
  for (bool another = true; another;) {
    CsvField field;
    another = NextField(at, names.data() + names.size(), fieldSeparator, field);
    const char* const unquoted = field.text.data() + (field.isQuoted ? field.text.size() : 0);
    if (std::find(unquoted, at, '\r') != at) {
      throw std::runtime_error("Some lines end with carriage returns only. Convert them to line feeds.");
    }
    areNamesQuoted &= field.isQuoted;
    hasQuotes |= field.isQuoted;
    columns.push_back({.name = std::string(field.Length(), ' ')});
    field.Copy(columns.back().name.data(), columns.back().name.size());
    if (field.isOpen) throw std::runtime_error("Line 1 has a quoted name without a closing quote.");
    if (field.hasMore) throw std::runtime_error("Line 1 has text after a closing quote.");
  }
  if (columns.size() == 1 && columns[0].name.empty()) {
    throw std::runtime_error("Line 1 is empty. It must name the columns.");
  }
  const auto isNameless = [](const CsvColumn& column) { return column.name.empty(); };
  hasOneName = columns.size() > 1 && !isNameless(columns[0]) &&
               std::all_of(columns.begin() + 1, columns.end(), isNameless);
  if (!hasQuotes) StripQuotes(columns);
  NameAllFields();
  for (std::size_t i = 0; i < columns.size(); ++i) {
    columns[i].name = VisibleName(columns[i].name);
    if (columns[i].name.empty()) columns[i].name = "column" + std::to_string(i + 1);
  }
}

// If all rows have one field more than the header, they start with row names or end with a separator. A
// single such row is probably an error, unless spaces separate, and a single header name a title. Unless the
// names are quoted, as R writes them, the rows may also have values such as 1,200.
void CsvFile::NameAllFields() {
  constexpr std::size_t kEnough = 100;
  std::vector<std::size_t> ends{firstRow};
  WalkRows(firstRow, [&](std::size_t end) {
    ends.push_back(end);
    return ends.size() <= kEnough;
  });
  std::size_t rows = 0, longerRows = 0;
  bool haveNames = false, areQuoted = areNamesQuoted;
  bool areFilled = columns.back().name.empty();  // the fields below a missing last name
  for (std::size_t i = 1; i < ends.size() && longerRows == rows; ++i) {
    const std::string_view row = file.Read(ends[i - 1], ends[i] - ends[i - 1]).text;
    const char *at = row.data(), *const end = at + row.size();
    if (IsBlankLine(at, end)) continue;
    CsvField field;
    std::size_t count = 1;
    areQuoted &= *at == '"';
    bool isFilled = false;  // the last field but one
    for (; NextField(at, end, fieldSeparator, field); ++count) isFilled = !field.text.empty();
    areFilled &= isFilled;
    longerRows += count == columns.size() + 1;
    haveNames |= !field.text.empty();
    ++rows;
  }
  const std::size_t least = fieldSeparator.separator == ' ' ? 1 : 2;
  if (rows < least || longerRows < rows || (haveNames && columns.size() == 1)) return;
  hasExtraFields = fieldSeparator.separator == ',' && (haveNames ? !areQuoted : areFilled);
  haveNames ? void(columns.insert(columns.begin(), {.name = "row"})) : columns.push_back({});
}

std::size_t CsvFile::FindRowEnd(std::size_t begin, bool isInQuotes) const {
  constexpr std::size_t kStep = 4096;
  for (; begin < file.Size(); begin += kStep) {
    const std::string_view text = file.Read(begin, kStep).text;
    for (std::size_t i = 0; i < text.size(); ++i) {
      isInQuotes ^= text[i] == '"';
      if (text[i] == '\n' && !isInQuotes) return begin + i + 1;
    }
  }
  return file.Size();
}

// A line break ends a row if it follows an even number of quotes.
void CsvFile::Divide(QJPuddle& threads, Communicator& readers) {
  std::vector<Quotes> quotes((file.Size() - firstRow + chunkLength - 1) / chunkLength);
  const ItemRange own = ItemsOfProcess(readers, quotes.size());
  RunCollectively(readers, [&] {
    RunAll(threads, own.end - own.begin, [&](std::size_t i) {
      // Searching for a quote is faster than counting them.
      const std::string_view text = file.Read(firstRow + (own.begin + i) * chunkLength, chunkLength).text;
      quotes[own.begin + i].areOdd = text.find('"') != text.npos && std::ranges::count(text, '"') % 2 != 0;
    });
  });
  MergeOverGrid(readers, std::span(quotes));

  RunCollectively(readers, [&] {
    std::size_t begin = firstRow;
    bool isInQuotes = false;
    for (std::size_t i = 0; i < quotes.size(); ++i) {
      isInQuotes ^= quotes[i].areOdd;
      const std::size_t next = firstRow + (i + 1) * chunkLength;
      if (next < begin) continue;  // the row continues beyond this position
      const std::size_t end = FindRowEnd(std::min(next, file.Size()), isInQuotes);
      if (end > begin) chunks.push_back({begin, end - begin});
      begin = end;
    }
  });
  KeepOwnChunks(readers);
}

void CsvFile::DivideRowByRow(std::size_t mostRows, Communicator& readers) {
  RunCollectively(readers, [&] {
    chunks.clear();
    std::size_t begin = firstRow, rows = 0;
    WalkRows(begin, [&](std::size_t end) {
      if (++rows < mostRows && end - begin < chunkLength && end < file.Size()) return true;
      chunks.push_back({begin, end - begin});
      begin = end;
      rows = 0;
      return true;
    });
  });
  KeepOwnChunks(readers);
}

void CsvFile::KeepOwnChunks(const Communicator& readers) {
  const ItemRange own = ItemsOfProcess(readers, chunks.size());
  const auto first = chunks.begin();
  chunks = {first + static_cast<std::ptrdiff_t>(own.begin), first + static_cast<std::ptrdiff_t>(own.end)};
}

// Returns text such as "line 17".
std::string CsvFile::LineAt(std::size_t place) const {
  const TextFile::Part part = file.Read(place, 1);
  std::string line = file.LineOf(part, part.text.data());
  line.front() = 'l';
  return line;
}

std::string CsvFile::DescribeText(std::size_t place) const {
  constexpr std::size_t kShown = 40;
  std::string text(file.Read(place - 1, kShown + 1).text);
  const bool isQuoted = text.front() == '"';
  const std::string ends = isQuoted ? "\"" : std::string{fieldSeparator.separator, '"', '\r', '\n'};
  text.erase(0, 1);
  text.erase(std::min(text.find_first_of(ends), text.size()));
  return '"' + text + "\" in " + LineAt(place);
}

void CsvFile::DetectTypes(QJPuddle& threads, Communicator& readers) {
  std::vector<CsvColumnStatistics> all(columns.size());
  for (std::size_t i = 0; i < all.size(); ++i) all[i].mustBeNumbers = columns[i].fields.mustBeNumbers;
  Occurrences shortRows;  // with fewer fields than columns, by their ends
  RunCollectively<OpenQuotes>(readers, [&] {
    std::vector<std::vector<CsvColumnStatistics>> findings(chunks.size(), all);
    std::vector<Occurrences> shortOnes(chunks.size());
    RunAll(threads, chunks.size(), [&](std::size_t i) {
      const TextFile::Part lines = file.Read(chunks[i].begin, chunks[i].length);
      chunks[i].hasWideBlanks = file.CheckIsUtf8(lines);
      std::vector<CsvColumnStatistics>& found = findings[i];
      const bool isFirst = lines.begin == firstRow;
      const auto placeOf = [&](const CsvField& field) { return lines.OffsetOf(field.text.data()); };
      const auto add = [&](std::size_t column, const CsvField& field) {
        found[column].Add(field, placeOf(field));
        if (isFirst || found[column].mustBeNumbers) found[column].Count(field, placeOf(field));
      };
      chunks[i].rows = ReadRows(chunks[i], lines, add, [&](std::size_t fields, const CsvField& last) {
        if (fields < columns.size()) shortOnes[i].Merge({1, placeOf(last)});
      });
    });
    for (const Occurrences& ofChunk : shortOnes) shortRows.Merge(ofChunk);
    for (const std::vector<CsvColumnStatistics>& found : findings) {
      for (std::size_t i = 0; i < all.size(); ++i) all[i].Merge(found[i]);
    }
  });
  MergeOverGrid(readers, std::span(all));
  MergeOverGrid(readers, std::span(&shortRows, 1));
  shortRowCount = shortRows.count;
  RunCollectively(readers, [&] {
    if (shortRowCount == 0) return;
    firstShortRow = LineAt(shortRows.first);
    if (fieldSeparator.separator != ' ' || !fieldSeparator.hasBlanks) return;
    throw std::runtime_error("Spaces align the columns, so it is unclear which values are missing in " +
                             firstShortRow + ". Write NA for missing values.");
  });
  for (CsvColumnStatistics& column : all) {
    if (column.mustBeNumbers) column.KeepNumbers();
  }
  for (std::size_t i = 0; i < columns.size(); ++i) columns[i].fields = all[i];
  FindTypes();
  rowCount = 0;
  for (const Chunk& chunk : chunks) rowCount += static_cast<std::int64_t>(chunk.rows);
  rowCount = readers.Sum(rowCount);
}

void CsvFile::FindTypes() {
  std::vector<CsvColumnStatistics> all;
  for (const CsvColumn& column : columns) all.push_back(column.fields);
  const DecimalMarks marks(all, fieldSeparator.separator, wantedMark);
  for (std::size_t i = 0; i < columns.size(); ++i) {
    if (columns[i].isTypeKnown) continue;
    columns[i].SetType(all[i], marks.Of(all[i]));
    const auto odd =
        columns[i].isNumeric ? std::nullopt : all[i].FindOddField(fieldSeparator.separator, wantedMark);
    columns[i].oddText = odd ? DescribeText(*odd) : "";
    // Unquoted NA is text if most others are codes such as those of countries.
    const CsvColumnStatistics& its = all[i];
    const bool quotesTexts = its.hasQuotes || (areNamesQuoted && !its.hasOthers),
               areCodes = columns[i].areCodes.value_or(its.pairSurplus > 0);
    columns[i].isWordMissing = its.hasMissingWord && (quotesTexts || !areCodes);
  }
}

// Calls visit(text) for the fields of a column, chunk by chunk, until it has returned true.
template <typename Visit>
void CsvFile::VisitFields(const CsvColumn& column, Visit visit) const {
  bool isEnough = false;
  const auto visitField = [&](std::size_t its, const CsvField& field) {
    if (&columns[its] == &column) isEnough |= visit(field.text);
  };
  for (auto chunk = chunks.begin(); chunk != chunks.end() && !isEnough; ++chunk)
    ReadRows(*chunk, file.Read(chunk->begin, chunk->length), visitField, [](std::size_t, const CsvField&) {});
}

std::vector<double> CsvFile::FindUnclearNumbers(const CsvColumn& column) const {
  std::vector<double> found;
  CsvColumn other = column;
  other.decimalMark = column.decimalMark == '.' ? ',' : '.';
  VisitFields(column, [&](std::string_view text) {
    const double value = std::abs(column.ReadValue(text).value_or(kMissing)),
                 second = std::abs(other.ReadValue(text).value_or(kMissing));
    const bool isUnclear = value < second || second < value;
    if (isUnclear) found.push_back(std::min(value, second));
    return isUnclear;
  });
  return found;
}

double CsvFile::FindLargest(const CsvColumn& column) const {
  double largest = 0;
  VisitFields(column, [&](std::string_view text) {
    const double size = std::abs(column.ReadValue(text).value_or(kMissing));
    if (size > largest) largest = size;
    return false;
  });
  return largest;
}

// Throws for values that an existing column can't store.
void CsvFile::CheckNumber(const TextFile::Part& lines, const CsvColumn& column, const CsvField& field,
                          bool isRead) const {
  const bool isDate = column.dates != DateKind::None,
             isCode = !isDate && column.fields.hasCodes && IsCode(field.text);
  if (isRead && !isCode) return;
  const FieldPlace place{file.LineOf(lines, field.text.data()), column.name};
  if (isDate) {
    const bool isText = !column.mustBeDates && OrdersOfDate(field.text).withShortYears == 0;
    Refuse(place, field.text,
           ", which isn't a date such as 2015-01-31." +
               (isText ? " To read dates, use --date " + ForShell(ForList(column.name)) + ". " +
                             SuggestTexts("texts", column.name)
                       : ""));
  }
  if (isCode) {
    Refuse(place, field.text,
           std::string(", which is numeric in the table, so the leading ") +
               (field.text[0] == '+' ? "plus" : "zero") + " would be lost. " +
               SuggestTexts("such codes", column.name) + ' ' + SuggestNumbers(ForList(column.name)));
  }
  CheckIsTheSame(false);
}

std::vector<Occurrences> CsvFile::Fill(const Chunk& chunk, std::span<const std::size_t> offsets,
                                       std::size_t rowLength, std::byte* rows) const {
  std::vector<Occurrences> lostTexts(columns.size());
  const std::byte* const end = rows + chunk.rows * rowLength;
  const TextFile::Part lines = file.Read(chunk.begin, chunk.length);
  const auto write = [&](std::size_t column, const CsvField& field) {
    CheckIsTheSame(rows != end);
    std::byte* const target = rows + offsets[column];
    const CsvColumn& its = columns[column];
    if (its.isIgnored) return;
    if (its.isNumeric) {
      const bool isUsual = its.dates == DateKind::None && its.fields.symbol == 0 && !its.fields.hasCodes &&
                           its.decimalMark == '.';
      std::optional<double> value = isUsual ? ReadNumber(field.text) : std::nullopt;
      if (!value) {
        value = its.ReadValue(field.text);
        if (value ? its.fields.hasCodes && !its.fields.mustBeNumbers : !its.IsOmitted(field.text)) {
          CheckNumber(lines, its, field, value.has_value());
        } else if (!value || (IsMissing(*value) && IsInfinity(field.text))) {
          lostTexts[column].Merge({1, lines.OffsetOf(field.text.data())});
          value = kMissing;
        }
      }
      std::memcpy(target, &*value, sizeof *value);
    } else if (its.isWordMissing && field.text == CsvColumn::kMissingWord && !field.isQuoted) {
      std::memset(target, ' ', its.width);
    } else if (its.encoding) {
      its.Encode(field, {reinterpret_cast<char*>(target), its.width});
    } else {
      CheckIsTheSame(field.Length() <= its.width);
      field.Copy(reinterpret_cast<char*>(target), its.width);
    }
  };
  const auto endRow = [&](std::size_t column, const CsvField&) {
    for (; column < columns.size(); ++column) write(column, {});
    rows += rowLength;
  };
  ReadRows(chunk, lines, write, endRow);
  CheckIsTheSame(rows == end);
  return lostTexts;
}

}  // namespace zolt
