#include "client/csv.h"

#include <sys/stat.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cerrno>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <optional>
#include <stdexcept>

#include "client/together.h"
#include "host/api/calendar.h"
#include "host/api/formats.h"
#include "host/api/missing.h"
#include "runtime/process/portion.h"

namespace zolt {
namespace {

constexpr std::size_t kTextPiece = std::size_t{1} << 19;     // bytes of text
constexpr std::size_t kLargestRows = std::size_t{16} << 20;  // bytes of the rows made of it

struct Field {
  std::string_view text;
  bool hasQuotes = false;  // doubled ones
  bool isOpen = false;     // the text ends before the quotes are closed
  bool hasMore = false;    // something stands behind them
};

// Texts are read in words of eight characters, the first in the lowest byte. A word may reach past the text
// on either side, which is why the file has room around it.
using Word = std::uint64_t;

constexpr Word Repeat(char character) { return ~Word{0} / 255 * static_cast<unsigned char>(character); }

Word ReadWord(const char* at) {
  Word word;
  std::memcpy(&word, at, sizeof word);
  return word;
}

// Sets the highest bit of the first zero byte, and perhaps of others above it.
constexpr Word FindZero(Word word) { return (word - Repeat(1)) & ~word & Repeat('\x80'); }

constexpr int ByteOf(Word bit) { return std::countr_zero(bit) / 8; }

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
  if (at < end && *at == '"') {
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

// Whole numbers that a double can't hold exactly are no numbers here but names for something.
std::optional<double> ReadUnusualNumber(std::string_view text) {
  constexpr double kLargestWhole = 9007199254740992;  // 2^53
  const std::optional<double> value = TextToNumber(text);
  if (!value || !(std::abs(*value) > kLargestWhole)) return value;
  return text.find_first_not_of("+-0123456789 ") == text.npos ? std::nullopt : value;
}

// The number that eight digits make.
constexpr Word EightDigits(Word digits) {
  digits -= Repeat('0');
  digits = digits * 10 + (digits >> 8);  // pairs, in every second byte
  constexpr Word kPairs = 0x000000FF000000FF;
  return ((digits & kPairs) * (100 + (Word{1'000'000} << 32)) +
          (digits >> 16 & kPairs) * (1 + (Word{10'000} << 32))) >>
         32;
}

constexpr bool AreDigits(Word word) {
  return ((word + Repeat(0x7F - '9')) | (word - Repeat('0'))) & Repeat('\x80') ? false : true;
}

// Most numbers are short: they have up to eight digits, a point among them or not.
struct ShortNumber {
  Word digits;  // as characters, with zeros before them
  int decimals;
};

std::optional<ShortNumber> ReadShortNumber(std::string_view text) {
  if (text.empty() || text.size() > sizeof(Word)) return {};
  // The text ends with the word.
  const int unused = 8 * static_cast<int>(sizeof(Word) - text.size());
  const Word before = (Word{1} << unused) - 1;
  Word word = ReadWord(text.data() + text.size() - sizeof(Word));
  word = (word & ~before) | (Repeat('0') & before);
  int decimals = 0;
  if (const Word point = FindZero(word ^ Repeat('.'))) {
    if (text.size() == 1) return {};
    const int place = 8 * ByteOf(point);
    decimals = 7 - ByteOf(point);
    const Word ahead = word & ((Word{1} << place) - 1);
    const Word behind = decimals ? word >> (place + 8) << (place + 8) : 0;
    word = behind | ahead << 8 | '0';
  }
  if (!AreDigits(word)) return {};
  return ShortNumber{word, decimals};
}

bool IsNumber(std::string_view text) {
  return ReadShortNumber(text.substr(text.starts_with('-'))) || ReadUnusualNumber(text);
}

// Both the digits and the power of ten are exact in short numbers, so that the quotient is rounded as it
// should be.
std::optional<double> ReadNumber(std::string_view text) {
  static constexpr double kPowers[] = {1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8};
  const bool isNegative = text.starts_with('-');
  const auto number = ReadShortNumber(text.substr(isNegative));
  if (!number) return ReadUnusualNumber(text);
  const double value = static_cast<double>(EightDigits(number->digits)) / kPowers[number->decimals];
  return isNegative ? -value : value;
}

// What files write where a number is missing, or none that can be counted with.
bool IsMissingNumber(std::string_view text) {
  constexpr std::string_view kWords[] = {"na", "n/a", "nan", "null", "inf", "-inf", "infinity", "-infinity"};
  constexpr std::size_t kLongest = kWords[7].size();
  text = TrimBlanks(text);
  if (text.size() > kLongest) return false;
  std::string word(text);
  std::ranges::transform(word, word.begin(), [](char each) {
    return each >= 'A' && each <= 'Z' ? static_cast<char>(each - 'A' + 'a') : each;
  });
  return std::ranges::find(kWords, word) != std::end(kWords);
}

// Which of 1/2/2015 is the month, nobody knows: that is no date here.
std::optional<double> ReadDate(std::string_view text) {
  text = TrimBlanks(text);
  const char *at = text.data(), *const end = at + text.size();
  std::int32_t parts[3];
  char mark = 0;
  for (std::int32_t& part : parts) {
    if (&part != parts) {
      if (at == end || (mark != 0 && *at != mark)) return {};
      mark = *at++;
    }
    const auto [rest, error] = std::from_chars(at, end, part);
    if (error != std::errc()) return {};
    at = rest;
  }
  if (at != end || std::string_view("-/.").find(mark) == std::string_view::npos) return {};
  if (mark == '.' && parts[0] <= 31) std::swap(parts[0], parts[2]);
  const auto [year, month, day] = parts;
  const bool isInCalendar = year > 1582 && year < 10'000 && month >= 1 && month <= 12;
  if (!isInCalendar || day < 1 || day > DaysInMonth(year, month)) return {};
  return DayOf({year, month, day});
}

// Postcodes and the like begin with zeros that numbers would lose.
bool IsCode(std::string_view text) {
  return text.size() > 1 && text[0] == '0' && text.find_first_not_of("0123456789") == text.npos;
}

// Files from many countries and programs have others than commas. What divides the names divides the rows.
char FindSeparator(std::string_view text) {
  constexpr std::string_view kSeparators = ",;\t|";
  std::array<int, kSeparators.size()> counts{};
  bool isInQuotes = false;
  for (const char each : text) {
    isInQuotes ^= each == '"';
    if (each == '\n' && !isInQuotes) break;
    const std::size_t which = isInQuotes ? kSeparators.npos : kSeparators.find(each);
    if (which != kSeparators.npos) ++counts[which];
  }
  return kSeparators[static_cast<std::size_t>(std::ranges::max_element(counts) - counts.begin())];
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

// What is true of the fields of a column.
struct Finding {
  bool hasNumbers = false;
  bool hasTexts = false;
  bool hasCodes = false;  // numbers that are names for something
  std::size_t width = 1;

  void Add(const Field& field) {
    width = std::max(width, Length(field));
    if (hasTexts || field.text.empty()) return;
    if (IsNumber(field.text)) {
      hasNumbers = true;
      hasCodes |= IsCode(field.text);
    } else {
      hasTexts = !IsMissingNumber(field.text);
    }
  }
  void Merge(const Finding& other) {
    hasNumbers |= other.hasNumbers;
    hasTexts |= other.hasTexts;
    hasCodes |= other.hasCodes;
    width = std::max(width, other.width);
  }
};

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
  std::vector<Finding> all(columns.size());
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
  for (std::size_t i = 0; i < columns.size(); ++i) {
    columns[i].isNumeric = all[i].hasNumbers && !all[i].hasTexts && !all[i].hasCodes;
    columns[i].hasTexts = all[i].hasTexts;
    columns[i].width = all[i].width;
  }
  rowCount = 0;
  for (const Piece& piece : pieces) rowCount += static_cast<std::int64_t>(piece.rows);
  rowCount = readers.Sum(rowCount);
}

void CsvFile::ReadAs(std::size_t number, bool isNumeric, std::size_t width) {
  Column& column = columns[number];
  if (isNumeric && column.hasTexts) {
    throw std::runtime_error("Column \"" + column.name +
                             "\" of the file has texts, that of the table numbers.");
  }
  if (!isNumeric && column.width > width) {
    throw std::runtime_error("Column \"" + column.name + "\" of the file has texts of " +
                             std::to_string(column.width) + " bytes, that of the table takes " +
                             std::to_string(width) + ".");
  }
  column.isNumeric = isNumeric;
  if (!isNumeric) column.width = width;
}

void CsvFile::ReadAsDate(std::size_t number) { columns[number].isNumeric = columns[number].isDate = true; }

void CsvFile::Fill(const Piece& piece, std::span<const std::size_t> offsets, std::size_t rowLength,
                   std::byte* rows) const {
  const std::byte* const end = rows + piece.rows * rowLength;
  const auto write = [&](std::size_t column, const Field& field) {
    CheckIsTheSame(rows != end);
    std::byte* const target = rows + offsets[column];
    if (columns[column].isNumeric) {
      const bool isDate = columns[column].isDate;
      std::optional<double> value = field.text.empty() ? kMissing
                                    : isDate           ? ReadDate(field.text)
                                                       : ReadNumber(field.text);
      if (!value && IsMissingNumber(field.text)) value = kMissing;
      if (!value && isDate) {
        throw std::runtime_error("\"" + std::string(field.text.substr(0, 40)) + "\" in column \"" +
                                 columns[column].name + "\" is no date such as 2015-01-31.");
      }
      CheckIsTheSame(value.has_value());
      std::memcpy(target, &*value, sizeof *value);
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
