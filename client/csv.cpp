#include "client/csv.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <optional>
#include <stdexcept>

#include "host/api/formats.h"
#include "host/api/missing.h"

namespace zolt {
namespace {

constexpr std::size_t kPiece = std::size_t{2} << 20;  // bytes

struct Field {
  std::string_view text;
  bool hasQuotes = false;  // doubled ones
};

// Takes the next field off a line and tells whether another one follows. `at` ends behind the comma or the
// end of the line.
bool NextField(const char*& at, const char* end, Field& field) {
  const char* begin = at;
  const char* last;
  field.hasQuotes = false;
  if (at < end && *at == '"') {
    ++begin;
    for (++at; at < end; ++at) {
      if (*at != '"') continue;
      if (at + 1 == end || at[1] != '"') break;
      field.hasQuotes = true;
      ++at;
    }
    last = at;
    while (at < end && *at != ',' && *at != '\n') ++at;
  } else {
    while (at < end && *at != ',' && *at != '\n') ++at;
    last = at;
    if (last > begin && last[-1] == '\r' && (at == end || *at == '\n')) --last;
  }
  field.text = {begin, static_cast<std::size_t>(last - begin)};
  const bool another = at < end && *at == ',';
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

// Most numbers have few digits: then both the digits and the power of ten are exact, and so is their
// quotient's rounding.
std::optional<double> ReadNumber(std::string_view text) {
  constexpr std::size_t kExactDigits = 15;
  constexpr std::array<double, kExactDigits + 1> kPowers = {1,   1e1, 1e2,  1e3,  1e4,  1e5,  1e6,  1e7,
                                                            1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14, 1e15};
  const char* at = text.data();
  const char* const end = at + text.size();
  const bool isNegative = at < end && *at == '-';
  at += isNegative;
  const char* const first = at;
  const char* point = nullptr;
  if (text.size() > kExactDigits + 2) return ReadUnusualNumber(text);
  std::uint64_t digits = 0;
  for (; at < end; ++at) {
    const auto digit = static_cast<unsigned char>(*at - '0');
    if (digit <= 9) {
      digits = digits * 10 + digit;
    } else if (*at == '.' && !point) {
      point = at;
    } else {
      return ReadUnusualNumber(text);
    }
  }
  const auto count = static_cast<std::size_t>(end - first) - (point != nullptr);
  if (count == 0 || count > kExactDigits) return ReadUnusualNumber(text);
  const double value =
      static_cast<double>(digits) / kPowers[point ? static_cast<std::size_t>(end - point) - 1 : 0];
  return isNegative ? -value : value;
}

bool IsBlankLine(const char* at, const char* end) {
  return at < end && (*at == '\n' || (*at == '\r' && at + 1 < end && at[1] == '\n'));
}

// Calls visit(column, field) for every field of the rows and tells how many rows there were. A row may end
// early, but not have more fields than there are columns.
template <typename Visit, typename EndRow>
std::size_t ReadRows(std::string_view lines, std::size_t columnCount, Visit visit, EndRow endRow) {
  const char* at = lines.data();
  const char* const end = at + lines.size();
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
      another = NextField(at, end, field);
      if (column == columnCount) {
        throw std::runtime_error("A line has more fields than there are columns: \"" +
                                 std::string(field.text.substr(0, 40)) + "\" is one too many.");
      }
      visit(column++, field);
    }
    endRow(column);
    ++rows;
  }
  return rows;
}

// What is true of the fields of a column.
struct Finding {
  bool hasNumbers = false;
  bool hasTexts = false;
  std::size_t width = 1;

  void Add(const Field& field) {
    width = std::max(width, Length(field));
    if (hasTexts || field.text.empty()) return;
    (ReadNumber(field.text) ? hasNumbers : hasTexts) = true;
  }
  void Merge(const Finding& other) {
    hasNumbers |= other.hasNumbers;
    hasTexts |= other.hasTexts;
    width = std::max(width, other.width);
  }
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

CsvFile::CsvFile(const std::string& path, QJPuddle& threads) {
  Open(path);
  try {
    ReadNames();
    Divide(threads);
    Learn(threads);
  } catch (...) {
    munmap(const_cast<char*>(text.data()), text.size());
    throw;
  }
}

CsvFile::~CsvFile() { munmap(const_cast<char*>(text.data()), text.size()); }

void CsvFile::Open(const std::string& path) {
  const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  struct stat status;
  if (file < 0 || fstat(file, &status) != 0) throw std::runtime_error("Can't read " + path + ".");
  const auto size = static_cast<std::size_t>(status.st_size);
  void* const area = size ? mmap(nullptr, size, PROT_READ, MAP_PRIVATE, file, 0) : MAP_FAILED;
  close(file);
  if (area == MAP_FAILED) throw std::runtime_error(path + (size ? " can't be mapped." : " is empty."));
  text = {static_cast<const char*>(area), size};
}

void CsvFile::ReadNames() {
  constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
  data = text;
  if (data.starts_with(kByteOrderMark)) data.remove_prefix(kByteOrderMark.size());
  const char* at = data.data();
  const char* const end = at + data.size();
  for (bool another = true; another;) {
    Field field;
    another = NextField(at, end, field);
    columns.push_back({.name = std::string(Length(field), ' ')});
    Copy(field, columns.back().name.data(), columns.back().name.size());
  }
  data.remove_prefix(static_cast<std::size_t>(at - data.data()));
}

// A line end ends a row only outside of quotes, that is after an even number of them.
void CsvFile::Divide(QJPuddle& threads) {
  const std::size_t count = (data.size() + kPiece - 1) / kPiece;
  std::vector<char> isOdd(count);
  RunAll(threads, count, [&](std::size_t i) {
    isOdd[i] = std::ranges::count(data.substr(i * kPiece, kPiece), '"') % 2 != 0;
  });

  std::size_t begin = 0;
  bool isInQuotes = false;
  for (std::size_t i = 0; i + 1 < count; ++i) {
    isInQuotes ^= isOdd[i];
    bool isInside = isInQuotes;
    std::size_t cut = (i + 1) * kPiece;
    for (; cut < data.size() && (isInside || data[cut] != '\n'); ++cut) isInside ^= data[cut] == '"';
    if (cut <= begin || cut >= data.size()) continue;
    pieces.push_back({data.substr(begin, cut + 1 - begin)});
    begin = cut + 1;
  }
  if (begin < data.size()) pieces.push_back({data.substr(begin)});
}

void CsvFile::Learn(QJPuddle& threads) {
  std::vector<std::vector<Finding>> findings(pieces.size(), std::vector<Finding>(columns.size()));
  RunAll(threads, pieces.size(), [&](std::size_t i) {
    std::vector<Finding>& found = findings[i];
    pieces[i].rows = ReadRows(
        pieces[i].lines, columns.size(),
        [&](std::size_t column, const Field& field) { found[column].Add(field); }, [](std::size_t) {});
  });
  for (std::size_t i = 0; i < columns.size(); ++i) {
    Finding all;
    for (const std::vector<Finding>& found : findings) all.Merge(found[i]);
    columns[i].isNumeric = all.hasNumbers && !all.hasTexts;
    columns[i].width = all.width;
  }
}

void CsvFile::Fill(const Piece& piece, std::span<const std::size_t> offsets, std::size_t rowLength,
                   std::byte* rows) const {
  const auto write = [&](std::size_t column, const Field& field) {
    std::byte* const target = rows + offsets[column];
    if (columns[column].isNumeric) {
      const double value = field.text.empty() ? kMissing : *ReadNumber(field.text);
      std::memcpy(target, &value, sizeof value);
    } else {
      Copy(field, reinterpret_cast<char*>(target), columns[column].width);
    }
  };
  const auto endRow = [&](std::size_t column) {
    for (; column < columns.size(); ++column) write(column, {});
    rows += rowLength;
  };
  ReadRows(piece.lines, columns.size(), write, endRow);
}

}  // namespace zolt
