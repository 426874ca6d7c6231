// Splits lines of CSV files into fields. Texts are read in 8-byte words, see client/csv_values.h.
#pragma once

#include <algorithm>
#include <cstddef>
#include <string_view>

#include "client/csv_values.h"

namespace zolt {

// A field of a line, as it is in the file.
struct CsvField {
  std::string_view text;
  bool isQuoted = false;
  bool hasQuotes = false;  // contains doubled quotes
  bool isOpen = false;     // the closing quote is missing
  bool hasMore = false;    // text follows the closing quote

  std::size_t Length() const {
    if (!hasQuotes) return text.size();
    return text.size() - static_cast<std::size_t>(std::ranges::count(text, '"')) / 2;
  }
  // Copies the unquoted text, padded with spaces.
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

// Separator of a file.
struct CsvSeparator {
  char separator = ',';
  bool hasBlanks = false;     // spaces after separators are ignored; several spaces are one separator
  bool hasWideBlanks = true;  // there may be blanks around fields that aren't ASCII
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

inline bool IsBlankLine(const char* at, const char* end) {
  return at < end && (*at == '\n' || (*at == '\r' && at + 1 < end && at[1] == '\n'));
}

// The same as NextField, but without removing wide blanks.
inline bool NextWholeField(const char*& at, const char* end, CsvSeparator division, CsvField& field) {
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
    // Some programs write two carriage returns.
    while (last > begin && last[-1] == '\r' && (at == end || *at == '\n')) --last;
  }
  field.text = {begin, static_cast<std::size_t>(last - begin)};
  if (division.hasBlanks && separator == ' ') {
    // Spaces at the end of a line separate nothing.
    const char* const next = std::find_if(at, end, [](char character) { return character != ' '; });
    if (next == end || IsBlankLine(next, end)) at = std::find(next, end, '\n');
  }
  const bool another = at < end && *at == separator;
  if (at < end) ++at;
  return another;
}

// Reads the next field and returns whether another one follows in the line. Sets `at` to the position after
// the separator or line break.
inline bool NextField(const char*& at, const char* end, CsvSeparator division, CsvField& field) {
  const bool another = NextWholeField(at, end, division, field);
  if (division.hasWideBlanks) field.text = TrimWideBlanks(field.text);
  return another;
}

}  // namespace zolt
