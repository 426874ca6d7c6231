#include "client/csv.h"

#include <sys/stat.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cerrno>
#include <cstdint>
#include <cstring>
#include <stdexcept>

#include "client/together.h"
#include "host/api/missing.h"
#include "runtime/process/portion.h"

namespace zolt {
namespace {

constexpr std::size_t kTextPiece = std::size_t{1} << 19;     // bytes of text
constexpr std::size_t kLargestRows = std::size_t{16} << 20;  // bytes of the rows made of it

struct Field {
  std::string_view text;
  bool isQuoted = false;
  bool hasQuotes = false;  // doubled ones
  bool isOpen = false;     // the text ends before the quotes are closed
  bool hasMore = false;    // something stands behind them
};

const char* FindFieldEnd(const char* at, const char* end, char separator) {
  const Word separators = Repeat(separator);
  for (; at < end; at += sizeof(Word)) {
    const Word word = ReadWord(at);
    const Word found = FindZero(word ^ separators) | FindZero(word ^ Repeat('\n'));
    if (found) return std::min(at + ByteOf(found), end);
  }
  return end;
}

// Takes the next field off a line and tells whether another one follows. `at` ends behind the separator or
// the end of the line.
bool NextField(const char*& at, const char* end, char separator, Field& field) {
  const char* begin = at;
  const char* last;
  field.hasQuotes = field.isOpen = field.hasMore = false;
  field.isQuoted = at < end && *at == '"';
  if (field.isQuoted) {
    ++begin;
    for (++at; at < end; ++at) {
      if (*at != '"') continue;
      if (at + 1 == end || at[1] != '"') break;
      field.hasQuotes = true;
      ++at;
    }
    last = at;
    field.isOpen = at == end;
    at = FindFieldEnd(at, end, separator);
    const auto isBlank = [](char character) { return character == ' ' || character == '\r'; };
    field.hasMore = !field.isOpen && !std::all_of(last + 1, at, isBlank);
  } else {
    at = FindFieldEnd(at, end, separator);
    last = at;
    if (last > begin && last[-1] == '\r' && (at == end || *at == '\n')) --last;
  }
  field.text = {begin, static_cast<std::size_t>(last - begin)};
  const bool another = at < end && *at == separator;
  if (at < end) ++at;
  return another;
}

std::size_t Length(const Field& field) {
  if (!field.hasQuotes) return field.text.size();
  return field.text.size() - static_cast<std::size_t>(std::ranges::count(field.text, '"')) / 2;
}

void Copy(const Field& field, char* target, std::size_t width) {
  char* const end = target + width;
  if (!field.hasQuotes) {
    target = std::copy(field.text.begin(), field.text.end(), target);
  } else {
    for (std::size_t i = 0; i < field.text.size(); ++i) {
      *target++ = field.text[i];
      i += field.text[i] == '"';
    }
  }
  std::fill(target, end, ' ');
}

// Files from many countries and programs have others than commas. What divides the names divides the rows.
// Names may have blanks in them: these divide only where all names stand in quotes, or the first row is as
// many numbers.
char FindSeparator(std::string_view text) {
  constexpr std::string_view kSeparators = ",;\t|";
  std::array<int, kSeparators.size()> counts{};
  bool isInQuotes = false;
  std::size_t end = 0, gaps = 0;
  for (; end < text.size() && (text[end] != '\n' || isInQuotes); ++end) {
    isInQuotes ^= text[end] == '"';
    gaps += !isInQuotes && text.substr(end).starts_with("\" \"");
    const std::size_t which = isInQuotes ? kSeparators.npos : kSeparators.find(text[end]);
    if (which != kSeparators.npos) ++counts[which];
  }
  const auto most = std::ranges::max_element(counts);
  if (*most > 0) return kSeparators[static_cast<std::size_t>(most - counts.begin())];
  if (gaps > 0 && std::ranges::count(text.substr(0, end), '"') == 2 * static_cast<std::ptrdiff_t>(gaps + 1)) {
    return ' ';
  }
  std::string_view row = text.substr(std::min(end + 1, text.size()));
  row = row.substr(0, row.find_first_of("\r\n"));
  const auto blanks = std::ranges::count(text.substr(0, end), ' ');
  const bool areNumbers = row.find_first_not_of("0123456789.+-eE ") == row.npos;
  return blanks > 0 && areNumbers && std::ranges::count(row, ' ') == blanks ? ' ' : kSeparators[0];
}

void CheckIsText(std::string_view text) {
  constexpr std::string_view kPacked[] = {"\x1F\x8B", "PK\x03\x04",
                                          "\xFD"
                                          "7zXZ",
                                          "\x28\xB5\x2F\xFD"};
  const auto begins = [&](std::string_view mark) { return text.starts_with(mark); };
  if (!std::ranges::any_of(kPacked, begins)) return;
  throw std::runtime_error("The file is packed. Unpack it first, or save a spreadsheet as CSV.");
}

// Some programs put names in single quotes.
void StripQuotes(std::vector<CsvFile::Column>& columns) {
  const auto isQuoted = [](const CsvFile::Column& column) {
    return column.name.size() > 2 && column.name.starts_with('\'') && column.name.ends_with('\'');
  };
  if (!std::ranges::all_of(columns, isQuoted)) return;
  for (CsvFile::Column& column : columns) column.name = column.name.substr(1, column.name.size() - 2);
}

bool IsBlankLine(const char* at, const char* end) {
  return at < end && (*at == '\n' || (*at == '\r' && at + 1 < end && at[1] == '\n'));
}

// The first byte that belongs to no character, or null.
const char* FindForeignByte(std::string_view text) {
  const char* at = text.data();
  for (std::size_t left = text.size(); left > 0;) {
    if (left >= sizeof(Word) && !(ReadWord(at) & Repeat('\x80'))) {
      at += sizeof(Word);
      left -= sizeof(Word);
      continue;
    }
    int length = 0;
    UChar32 character;
    U8_NEXT(at, length, static_cast<int>(std::min<std::size_t>(left, U8_MAX_LENGTH)), character);
    if (character < 0) return at;
    at += length;
    left -= static_cast<std::size_t>(length);
  }
  return nullptr;
}

// Files are read more than once: what was learnt about the rows must still be true of them.
void CheckIsTheSame(bool isTheSame) {
  if (!isTheSame) throw std::runtime_error("The file was changed while it was read.");
}

// Thrown where quotes are open at the end of a piece.
struct OpenQuotes : std::runtime_error {
  using std::runtime_error::runtime_error;
};

constexpr std::string_view kMissingWord = "NA";

// What is true of the fields of a column.
struct Finding {
  bool hasTexts = false;
  bool hasNumbers = false;
  bool hasCodes = false;  // numbers that are names for something
  // Numbers that only one of the two marks before decimals makes, and any that a comma may make.
  bool needsPoint = false, needsComma = false, hasComma = false;
  bool hasDates = false, hasTimes = false;
  std::uint8_t dateOrders = kAnyOrder;
  bool hasMissingWord = false;
  std::size_t width = 1;

  void Add(const Field& field) {
    width = std::max(width, Length(field));
    if (hasTexts || field.text.empty()) return;
    const auto number = ReadShortNumber(field.text.substr(field.text.starts_with('-')));
    if (!number) return AddUnusual(field);
    hasNumbers = true;
    hasCodes |= IsCode(field.text);
    if (number->decimals > 0 && !needsPoint) needsPoint = !ReadMarkedNumber(field.text, ',');
  }
  void Merge(const Finding& other) {
    hasTexts |= other.hasTexts;
    hasNumbers |= other.hasNumbers;
    hasCodes |= other.hasCodes;
    needsPoint |= other.needsPoint;
    needsComma |= other.needsComma;
    hasComma |= other.hasComma;
    hasDates |= other.hasDates;
    hasTimes |= other.hasTimes;
    dateOrders &= other.dateOrders;
    hasMissingWord |= other.hasMissingWord;
    width = std::max(width, other.width);
  }

  bool AreNumbers() const { return hasNumbers && !hasTexts && !hasDates; }
  bool AreDates() const { return hasDates && !hasTexts && !hasNumbers && dateOrders != 0; }

 private:
  void AddUnusual(const Field& field) {
    if ((!hasDates && AddNumber(field.text)) || AddDate(field.text)) return;
    if (IsMissingNumber(field.text)) {
      hasMissingWord |= field.text == kMissingWord && !field.isQuoted;
    } else {
      hasTexts = true;
    }
  }
  bool AddNumber(std::string_view text) {
    const bool isPlain = ReadNumber(text).has_value();
    if (isPlain && (needsPoint || text.find('.') == text.npos)) {
      hasCodes |= IsCode(text);
      return hasNumbers = true;
    }
    const bool withPoint = isPlain || ReadMarkedNumber(text, '.'),
               withComma = ReadMarkedNumber(text, ',').has_value();
    if (!withPoint && !withComma) return false;
    needsPoint |= !withComma;
    needsComma |= !withPoint;
    hasComma |= text.find(',') != text.npos;
    return hasNumbers = true;
  }
  bool AddDate(std::string_view text) {
    const DateOrders orders = OrdersOfDate(text);
    if (orders.possible == 0) return false;
    dateOrders &= orders.possible;
    hasTimes |= orders.hasTime;
    return hasDates = true;
  }
};

// Commas stand before decimals when that makes numbers of some column and takes them from none. Where they
// divide the fields they don't.
char FindDecimalMark(std::span<const Finding> columns, char separator) {
  bool gains = false;
  for (const Finding& column : columns) {
    if (!column.AreNumbers() || (column.needsPoint && column.needsComma)) continue;
    if (column.needsPoint) return '.';
    gains |= column.needsComma || (column.hasComma && separator == ';');
  }
  return gains && separator != ',' ? ',' : '.';
}

// What a piece of text does to quotes that are open before it.
struct Quotes {
  bool areOdd = false;

  void Merge(const Quotes& other) { areOdd |= other.areOdd; }
};

// A loop whose body may throw: the first exception is thrown on when all have ended.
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

CsvFile::CsvFile(const std::string& path, QJPuddle& threads, Communicator& readers) {
  Together(readers, [&] {
    Open(path);
    ReadNames();
  });
  CheckIsOneFile(readers, identity);
  // Small files, too, have something for everybody.
  pieceLength = std::min(kTextPiece, (size - firstRow) / static_cast<std::size_t>(readers.Size()) + 1);
  Divide(threads, readers);
  try {
    Learn(threads, readers);
  } catch (const OpenQuotes&) {
    // Quotes inside of a field without quotes (a 5" pipe) have led to a cut inside of another one.
    DivideRowByRow(size, readers);
    Learn(threads, readers);
  }
  // One long text makes all rows long, and those of a piece are in memory together.
  std::size_t rowLength = 0;
  for (const Column& column : columns) rowLength += column.isNumeric ? sizeof(double) : column.width;
  const std::size_t mostRows = std::max(kLargestRows / rowLength, std::size_t{1});
  const bool isLong = std::ranges::any_of(pieces, [&](const Piece& piece) { return piece.rows > mostRows; });
  if (readers.Maximum(isLong)) {
    DivideRowByRow(mostRows, readers);
    Learn(threads, readers);
  }
}

void CsvFile::Open(const std::string& path) {
  file = OpenFile(path);
  if (file) identity = file.Identity();
  struct stat status;
  if (!file || fstat(file.Number(), &status) != 0) {
    throw std::runtime_error("Can't read " + path + ": " + std::strerror(errno) + ".");
  }
  if (!S_ISREG(status.st_mode)) {
    throw std::runtime_error(path + " is no file but a folder, a pipe or a device.");
  }
  size = static_cast<std::size_t>(status.st_size);
  if (size == 0) throw std::runtime_error(path + " is empty.");
  CheckIsUnchanged();  // the size is that of the state that the processes agree on
}

void CsvFile::CheckIsUnchanged() const { CheckIsTheSame(file.Identity() == identity); }

void CsvFile::ReadAt(std::size_t begin, std::span<char> target) const {
  CheckIsTheSame(file.ReadAt(static_cast<std::int64_t>(begin), std::as_writable_bytes(target)).Ok());
}

CsvFile::Lines CsvFile::Read(std::size_t begin, std::size_t length) const {
  thread_local std::vector<char> memory;
  length = std::min(length, size - begin);
  memory.resize(length + 2 * sizeof(Word));
  const std::span text = std::span(memory).subspan(sizeof(Word), length);
  ReadAt(begin, text);
  return {{text.data(), length}, begin};
}

std::string CsvFile::LineOf(const Lines& lines, const char* place) const {
  std::int64_t number = 1 + std::count(lines.text.data(), place, '\n');
  std::vector<char> before(kTextPiece);
  for (std::size_t at = 0; at < lines.begin; at += before.size()) {
    before.resize(std::min(before.size(), lines.begin - at));
    ReadAt(at, before);
    number += std::ranges::count(before, '\n');
  }
  return "Line " + std::to_string(number);
}

void CsvFile::CheckCharacters(const Lines& lines) const {
  if (const char* foreign = FindForeignByte(lines.text)) {
    throw std::runtime_error(LineOf(lines, foreign) +
                             " is not in UTF-8. Convert the file first, for example with iconv.");
  }
}

// Calls visit(column, field) for every field of the rows and tells how many rows there were. A row may end
// early, but not have more fields than there are columns.
template <typename Visit, typename EndRow>
std::size_t CsvFile::ReadRows(const Lines& lines, Visit visit, EndRow endRow) const {
  const std::size_t columnCount = columns.size();
  const char* at = lines.text.data();
  const char* const end = at + lines.text.size();
  std::size_t rows = 0;
  while (at < end) {
    if (columnCount > 1 && IsBlankLine(at, end)) {
      at = std::find(at, end, '\n') + 1;
      continue;
    }
    Field field;
    std::size_t column = 0;
    bool another = true;
    while (another) {
      another = NextField(at, end, separator, field);
      if (column == columnCount) {
        throw std::runtime_error(LineOf(lines, field.text.data()) +
                                 " has more fields than there are columns: \"" +
                                 std::string(field.text.substr(0, 40)) + "\" is one too many.");
      }
      if (field.isOpen) {
        throw OpenQuotes(LineOf(lines, field.text.data()) + " has a field whose quotes are never closed.");
      }
      if (field.hasMore) {
        throw std::runtime_error(LineOf(lines, field.text.data()) +
                                 " has more of a field behind its quotes.");
      }
      visit(column++, field);
    }
    endRow(column);
    ++rows;
  }
  return rows;
}

// Calls visit(end) for each row from there on, until that returns false.
template <typename Visit>
void CsvFile::WalkRows(std::size_t begin, Visit visit) const {
  std::size_t length = kTextPiece;
  while (begin < size) {
    const std::string_view text = Read(begin, length).text;
    const std::size_t start = begin;
    const char* const end = text.data() + text.size();
    for (const char* at = text.data(); at < end;) {
      for (Field field; NextField(at, end, separator, field);) {
      }
      if (at == end && start + text.size() < size) break;  // the row may go on
      begin = start + static_cast<std::size_t>(at - text.data());
      if (!visit(begin)) return;
    }
    length = begin == start ? 2 * length : kTextPiece;
  }
}

void CsvFile::ReadNames() {
  constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
  const std::size_t begin = Read(0, kByteOrderMark.size()).text == kByteOrderMark ? kByteOrderMark.size() : 0;
  CheckIsText(Read(0, kTextPiece).text);
  firstRow = begin;
  separator = FindSeparator(Read(begin, kTextPiece).text);
  WalkRows(begin, [&](std::size_t end) {
    firstRow = end;
    return false;
  });
  const Lines lines = Read(begin, firstRow - begin);
  const std::string_view names = lines.text;
  const char* at = names.data();
  for (bool another = true; another;) {
    Field field;
    another = NextField(at, names.data() + names.size(), separator, field);
    columns.push_back({.name = std::string(Length(field), ' ')});
    Copy(field, columns.back().name.data(), columns.back().name.size());
    if (field.isOpen) throw std::runtime_error("Line 1 has a name whose quotes are never closed.");
    if (field.hasMore) throw std::runtime_error("Line 1 has more of a name behind its quotes.");
  }
  CheckCharacters(lines);
  if (columns.size() == 1 && columns[0].name.empty()) {
    throw std::runtime_error("Line 1 is empty, but should name the columns.");
  }
  if (names.find('\n') == names.npos && names.find('\r') < names.size() - 1) {
    throw std::runtime_error("The lines end in carriage returns alone. Turn them into line feeds first.");
  }
  StripQuotes(columns);
  NameAllFields();
}

// Where all rows have one field more than there are names, they begin with names of their own, or end in
// separators. A single one is rather a mistake, and so is a single name: that may be a title.
void CsvFile::NameAllFields() {
  constexpr std::size_t kEnough = 100;
  std::vector<std::size_t> ends{firstRow};
  WalkRows(firstRow, [&](std::size_t end) {
    ends.push_back(end);
    return ends.size() <= kEnough;
  });
  std::size_t rows = 0, longer = 0;
  bool haveNames = false;
  for (std::size_t i = 1; i < ends.size() && longer == rows; ++i) {
    const std::string_view row = Read(ends[i - 1], ends[i] - ends[i - 1]).text;
    const char *at = row.data(), *const end = at + row.size();
    if (IsBlankLine(at, end)) continue;
    Field field;
    std::size_t count = 1;
    while (NextField(at, end, separator, field)) ++count;
    longer += count == columns.size() + 1;
    haveNames |= !field.text.empty();
    ++rows;
  }
  if (rows < 2 || longer < rows || (haveNames && columns.size() == 1)) return;
  haveNames ? void(columns.insert(columns.begin(), {.name = "row"})) : columns.push_back({});
}

std::size_t CsvFile::FindRowEnd(std::size_t begin, bool isInQuotes) const {
  constexpr std::size_t kStep = 4096;
  for (; begin < size; begin += kStep) {
    const std::string_view text = Read(begin, kStep).text;
    for (std::size_t i = 0; i < text.size(); ++i) {
      isInQuotes ^= text[i] == '"';
      if (text[i] == '\n' && !isInQuotes) return begin + i + 1;
    }
  }
  return size;
}

// A line end ends a row only outside of quotes, that is after an even number of them.
void CsvFile::Divide(QJPuddle& threads, Communicator& readers) {
  std::vector<Quotes> quotes((size - firstRow + pieceLength - 1) / pieceLength);
  const Portion mine = PortionOf(readers, quotes.size());
  Together(readers, [&] {
    RunAll(threads, mine.end - mine.begin, [&](std::size_t i) {
      // Most pieces have none, which is found out faster than a count.
      const std::string_view text = Read(firstRow + (mine.begin + i) * pieceLength, pieceLength).text;
      quotes[mine.begin + i].areOdd = text.find('"') != text.npos && std::ranges::count(text, '"') % 2 != 0;
    });
  });
  MergeOverGrid(readers, std::span(quotes));

  Together(readers, [&] {
    std::size_t begin = firstRow;
    bool isInQuotes = false;
    for (std::size_t i = 0; i < quotes.size(); ++i) {
      isInQuotes ^= quotes[i].areOdd;
      const std::size_t next = firstRow + (i + 1) * pieceLength;
      if (next < begin) continue;  // in a long row
      const std::size_t end = FindRowEnd(std::min(next, size), isInQuotes);
      if (end > begin) pieces.push_back({begin, end - begin});
      begin = end;
    }
  });
  KeepPortion(readers);
}

void CsvFile::DivideRowByRow(std::size_t mostRows, Communicator& readers) {
  Together(readers, [&] {
    pieces.clear();
    std::size_t begin = firstRow, rows = 0;
    WalkRows(begin, [&](std::size_t end) {
      if (++rows < mostRows && end - begin < pieceLength && end < size) return true;
      pieces.push_back({begin, end - begin});
      begin = end;
      rows = 0;
      return true;
    });
  });
  KeepPortion(readers);
}

void CsvFile::KeepPortion(const Communicator& readers) {
  const Portion mine = PortionOf(readers, pieces.size());
  const auto first = pieces.begin();
  pieces = {first + static_cast<std::ptrdiff_t>(mine.begin), first + static_cast<std::ptrdiff_t>(mine.end)};
}

void CsvFile::Learn(QJPuddle& threads, Communicator& readers) {
  std::vector<Finding> all(columns.size(), Finding{.needsPoint = separator == ','});
  Together<OpenQuotes>(readers, [&] {
    std::vector<std::vector<Finding>> findings(pieces.size(), all);
    RunAll(threads, pieces.size(), [&](std::size_t i) {
      const Lines lines = Read(pieces[i].begin, pieces[i].length);
      CheckCharacters(lines);
      std::vector<Finding>& found = findings[i];
      pieces[i].rows = ReadRows(
          lines, [&](std::size_t column, const Field& field) { found[column].Add(field); },
          [](std::size_t) {});
    });
    for (const std::vector<Finding>& found : findings) {
      for (std::size_t i = 0; i < all.size(); ++i) all[i].Merge(found[i]);
    }
  });
  MergeOverGrid(readers, std::span(all));
  decimalMark = FindDecimalMark(all, separator);
  hasMissingWord = false;
  for (std::size_t i = 0; i < columns.size(); ++i) {
    const Finding& found = all[i];
    Column& column = columns[i];
    const bool hasOthers = decimalMark == ',' ? found.needsPoint : found.needsComma;
    column.hasTexts = found.hasTexts || found.hasDates || hasOthers;
    column.isNumeric = found.hasNumbers && !column.hasTexts && !found.hasCodes;
    column.width = found.width;
    column.hasDates = found.AreDates();
    column.dateOrders = found.dateOrders;
    column.dates = DateKind::None;
    if (column.hasDates && std::has_single_bit(found.dateOrders)) {
      column.isNumeric = true;
      column.dates = found.hasTimes ? DateKind::DateTimes : DateKind::Dates;
    }
    hasMissingWord |= column.isNumeric && found.hasMissingWord;
  }
  rowCount = 0;
  for (const Piece& piece : pieces) rowCount += static_cast<std::int64_t>(piece.rows);
  rowCount = readers.Sum(rowCount);
}

void CsvFile::ReadAs(std::size_t number, bool isNumeric, std::size_t width, DateKind dates) {
  Column& column = columns[number];
  const bool areDates = column.dates != DateKind::None;
  if (dates == DateKind::Dates && column.dates == DateKind::DateTimes) {
    throw std::runtime_error("Column \"" + column.name +
                             "\" of the file has times, that of the table dates.");
  }
  if (dates != DateKind::None && (areDates || !column.hasTexts)) {
    if (!areDates && column.isNumeric) dates = DateKind::None;  // days as numbers
  } else if (isNumeric && column.hasTexts) {
    throw std::runtime_error("Column \"" + column.name + "\" of the file has " +
                             (areDates ? "dates" : "texts") + ", that of the table " +
                             (dates != DateKind::None ? "dates." : "numbers."));
  }
  if (!isNumeric && column.width > width) {
    throw std::runtime_error("Column \"" + column.name + "\" of the file has texts of " +
                             std::to_string(column.width) + " bytes, that of the table takes " +
                             std::to_string(width) + ".");
  }
  column.isNumeric = isNumeric;
  column.dates = dates;
  if (!isNumeric) column.width = width;
}

void CsvFile::ReadAsWritten(std::size_t number) {
  ReadAs(number, false, columns[number].width);
  columns[number].isVerbatim = true;
}

bool CsvFile::HasUnclearDates(std::size_t number) const {
  const Column& column = columns[number];
  return column.hasDates && !column.isVerbatim && column.dates == DateKind::None;
}

void CsvFile::ReadAsDate(std::size_t number, std::optional<DateOrder> order) {
  Column& column = columns[number];
  if (column.dates != DateKind::None && !order) return;
  if (order) column.dateOrders = *order;
  if (HasUnclearDates(number) && !order) {
    throw std::runtime_error("Whether days or months come first in column \"" + column.name +
                             "\" can't be seen from its dates. Say " + column.name + ":dmy or " +
                             column.name + ":mdy.");
  }
  column.isNumeric = true;
  if (column.dates == DateKind::None) column.dates = DateKind::Dates;
}

std::optional<double> CsvFile::ReadValue(const Column& column, std::string_view text) const {
  std::optional<double> value;
  if (text.empty()) return kMissing;
  if (column.dates != DateKind::None) {
    const auto order = static_cast<DateOrder>(column.dateOrders & -column.dateOrders);
    value = ReadDate(text, order, column.dates == DateKind::DateTimes);
  } else {
    if (decimalMark == ',') value = ReadMarkedNumber(text, decimalMark);
    if (!value) value = ReadNumber(text);
    if (!value) value = ReadMarkedNumber(text, decimalMark);
  }
  if (!value && IsMissingNumber(text)) value = kMissing;
  return value;
}

void CsvFile::Fill(const Piece& piece, std::span<const std::size_t> offsets, std::size_t rowLength,
                   std::byte* rows) const {
  const std::byte* const end = rows + piece.rows * rowLength;
  const auto write = [&](std::size_t column, const Field& field) {
    CheckIsTheSame(rows != end);
    std::byte* const target = rows + offsets[column];
    if (columns[column].isNumeric) {
      const bool isUsual = columns[column].dates == DateKind::None && decimalMark == '.';
      std::optional<double> value = isUsual ? ReadNumber(field.text) : std::nullopt;
      if (!value) value = ReadValue(columns[column], field.text);
      if (!value && columns[column].dates != DateKind::None) {
        throw std::runtime_error("\"" + std::string(field.text.substr(0, 40)) + "\" in column \"" +
                                 columns[column].name + "\" is no date such as 2015-01-31.");
      }
      CheckIsTheSame(value.has_value());
      std::memcpy(target, &*value, sizeof *value);
    } else if (hasMissingWord && field.text == kMissingWord && !field.isQuoted &&
               !columns[column].isVerbatim) {
      std::memset(target, ' ', columns[column].width);
    } else {
      CheckIsTheSame(Length(field) <= columns[column].width);
      Copy(field, reinterpret_cast<char*>(target), columns[column].width);
    }
  };
  const auto endRow = [&](std::size_t column) {
    for (; column < columns.size(); ++column) write(column, {});
    rows += rowLength;
  };
  ReadRows(Read(piece.begin, piece.length), write, endRow);
  CheckIsTheSame(rows == end);
}

}  // namespace zolt
