// Conversion and parsing of words of the command line, which are UTF-8.
#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>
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

// Removes a name in single or double quotes from the beginning of a text. It may be a literal, as in
// 'net sales'n:mean. Returns an empty text if the quotes don't end before one of `ends`: they are part of a
// name.
inline std::string TakeQuotedName(std::string_view& text, std::string_view ends = ",:=") {
  if (!text.starts_with('\'') && !text.starts_with('"')) return "";
  const char quote = text.front();
  std::string name;
  std::size_t end = 1;
  for (; end < text.size() && (text[end] != quote || text.substr(end + 1).starts_with(quote)); ++end) {
    name += text[end];
    end += text[end] == quote;  // a quote within the name is doubled
  }
  if (end >= text.size()) return "";
  std::string_view rest = text.substr(end + 1);
  const auto isOver = [&] {
    const std::size_t next = rest.find_first_not_of(' ');
    return next == rest.npos || ends.find(rest[next]) != ends.npos || ends.find(rest[0]) != ends.npos;
  };
  if (!isOver() && (rest[0] == 'n' || rest[0] == 'N')) rest.remove_prefix(1);
  if (!isOver()) return "";
  text = rest;
  return name;
}

// Removes the quotes around a name, which may have a suffix.
inline std::string WithoutQuotes(const std::string& word) {
  std::string_view rest = word;
  std::string name = TakeQuotedName(rest);
  return name.append(rest);
}

// Removes the first word of a list such as a,b or 'a, b', c. A word in quotes may have a suffix, as in
// 'net sales':mean. Blanks around separators are ignored; those at the ends of the list belong to names.
inline std::string TakeWord(std::string_view& list, char separator = ',') {
  std::string word = TakeQuotedName(list);
  const std::size_t end = list.find(separator);
  const std::string_view rest = list.substr(0, end);
  word.append(end == list.npos && word.empty() ? rest : TrimRight(rest));
  list = end == list.npos ? std::string_view() : TrimBlanks(list.substr(end + 1));
  return word;
}

inline std::vector<std::string> SplitList(std::string_view words) {
  std::vector<std::string> list;
  while (!words.empty()) {
    if (std::string word = TakeWord(words); !word.empty()) list.push_back(std::move(word));
  }
  return list;
}
// The words of several lists.
inline std::vector<std::string> SplitList(const std::vector<std::string>& lists) {
  std::vector<std::string> all;
  for (const std::string& list : lists) std::ranges::copy(SplitList(list), std::back_inserter(all));
  return all;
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
