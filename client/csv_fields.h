// The fields of a line of CSV. Texts need room for a word on either side, see client/csv_values.h.
#pragma once

#include <algorithm>
#include <cstddef>
#include <string_view>

#include "client/csv_values.h"

namespace zolt {

struct CsvField {
  std::string_view text;
  bool isQuoted = false;
  bool hasQuotes = false;  // doubled ones
  bool isOpen = false;     // the text ends before the quotes are closed
  bool hasMore = false;    // something stands behind them

  std::size_t Length() const {
    if (!hasQuotes) return text.size();
    return text.size() - static_cast<std::size_t>(std::ranges::count(text, '"')) / 2;
  }
  // With blanks behind it.
  void Copy(char* target, std::size_t width) const {
    char* const end = target + width;
    if (!hasQuotes) {
      target = std::copy(text.begin(), text.end(), target);
    } else {
      for (std::size_t i = 0; i < text.size(); ++i) {
        *target++ = text[i];
        i += text[i] == '"';
      }
    }
    std::fill(target, end, ' ');
  }
};

// What divides the fields of a file.
struct CsvDivision {
  char separator = ',';
  bool hasBlanks = false;  // each separator has some behind it, which belong to no field
};

inline const char* FindFieldEnd(const char* at, const char* end, char separator) {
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
inline bool NextField(const char*& at, const char* end, CsvDivision division, CsvField& field) {
  const char separator = division.separator;
  while (division.hasBlanks && at < end && *at == ' ') ++at;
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

inline bool IsBlankLine(const char* at, const char* end) {
  return at < end && (*at == '\n' || (*at == '\r' && at + 1 < end && at[1] == '\n'));
}

}  // namespace zolt
