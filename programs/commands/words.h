// Conversion and parsing of words of the command line, which are UTF-8.
#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "host/api/language.h"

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

// Splits a,b or 'a, b',c.
inline std::vector<std::string> SplitList(std::string_view words) {
  std::vector<std::string> list;
  while (!words.empty()) {
    const std::size_t quote = words.front() == '\'' ? words.find('\'', 1) : words.npos;
    const bool isQuoted = quote != words.npos;
    const std::size_t end = std::min(words.find(',', isQuoted ? quote : 0), words.size());
    const std::string_view word = isQuoted ? words.substr(1, quote - 1) : words.substr(0, end);
    if (!word.empty()) list.emplace_back(word);
    words.remove_prefix(std::min(end + 1, words.size()));
  }
  return list;
}

// Quotes a word of a suggested command if the shell would change it.
inline std::string ForShell(const std::string& word) {
  constexpr std::string_view kSpecial = " \t\n!\"#$&'()*;<=>?[\\]^`{|}~", kSpecialInQuotes = "\"$\\`";
  if (word.find_first_of(kSpecial) == word.npos) return word;
  if (word.find('\'') == word.npos) return '\'' + word + '\'';
  std::string quoted = "\"";
  for (const char each : word) {
    if (kSpecialInQuotes.find(each) != kSpecialInQuotes.npos) quoted += '\\';
    quoted += each;
  }
  return quoted + '"';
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
