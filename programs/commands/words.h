// Conversion and parsing of words of the command line, which are UTF-8.
#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "host/api/language.h"
#include "runtime/text/literals.h"

namespace zolt {

inline Text Decode(std::string_view text) { return FromUtf8(text); }

inline std::vector<Text> Decode(const std::vector<std::string>& texts) {
  std::vector<Text> decoded;
  for (const std::string& text : texts) decoded.push_back(Decode(text));
  return decoded;
}

inline std::string Encode(TextView text) { return ToUtf8(text); }

inline std::string Trimmed(std::string_view text) { return std::string(TrimBlanks(text)); }

// A grouping column with an optional format, as in day:MONYY7. or price:8.1
struct GroupColumn {
  explicit GroupColumn(const std::string& word) : name(word) {
    const std::size_t colon = word.rfind(':'), point = word.find_last_not_of("0123456789");
    if (colon == word.npos || word[point] != '.') return;
    name = word.substr(0, colon);
    format = word.substr(colon + 1);
  }

  std::string name, format;
};

// Collapses repeated spaces.
inline std::string WithoutGaps(std::string text) {
  const auto areBlanks = [](char one, char other) { return one == ' ' && other == ' '; };
  text.erase(std::unique(text.begin(), text.end(), areBlanks), text.end());
  return Trimmed(text);
}

// Removes a name in quotes from the beginning of a text. It may be a literal, as in 'net sales'n:mean.
// Returns an empty text if there is none.
inline std::string TakeQuotedName(std::string_view& text) {
  std::string name;
  std::size_t end = 1;
  if (!text.starts_with('\'')) return name;
  for (; end < text.size() && (text[end] != '\'' || text.substr(end).starts_with("''")); ++end) {
    name += text[end];
    end += text[end] == '\'';
  }
  if (end >= text.size()) return "";
  ++end;
  const bool isLiteral = end < text.size() && (text[end] == 'n' || text[end] == 'N') &&
                         (end + 1 == text.size() || text[end + 1] == ':' || text[end + 1] == ',');
  text.remove_prefix(end + isLiteral);
  return name;
}

// Removes the quotes around a name, which may have a suffix.
inline std::string WithoutQuotes(const std::string& word) {
  std::string_view rest = word;
  std::string name = TakeQuotedName(rest);
  return name.append(rest);
}

// Splits a,b or 'a, b',c. A word in quotes may have a suffix: 'net sales':mean.
inline std::vector<std::string> SplitList(std::string_view words) {
  std::vector<std::string> list;
  while (!words.empty()) {
    const std::string name = TakeQuotedName(words);
    const std::size_t end = std::min(words.find(','), words.size());
    const std::string_view rest = words.substr(0, end);
    const std::string word = name + std::string(name.empty() ? rest : TrimBlanks(rest));
    if (!word.empty()) list.push_back(word);
    words.remove_prefix(std::min(end + 1, words.size()));
  }
  return list;
}

// The opposite of SplitList.
inline std::string JoinList(const std::vector<std::string>& words) {
  std::string list;
  for (const std::string& word : words) (list += list.empty() ? "" : ",") += ForList(word);
  return list;
}

// Lists the allowed values of an option.
template <typename Value>
std::string Choices(const std::map<std::string, Value>& words) {
  std::string list;
  for (const auto& [word, value] : words) (list += list.empty() ? "" : ", ") += word;
  return list;
}

// "1 row" or "2 rows".
inline std::string CountText(std::int64_t count, const char* what) {
  return std::to_string(count) + ' ' + what + (count == 1 ? "" : "s");
}

}  // namespace zolt
