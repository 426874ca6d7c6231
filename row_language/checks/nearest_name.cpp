#include "row_language/checks/nearest_name.h"

#include <algorithm>
#include <ranges>
#include <set>
#include <vector>

#include "host/api/language.h"

namespace zolt {
namespace {

// The words of a name in lower case, with a blank before and after each: " unit price " for Unit_Price, " 7 "
// for 0007.
Text WordsOf(TextView name) {
  constexpr QJChar kLastAscii = 0x7F;
  Text words = U" ";
  for (const QJChar each : name) {
    const QJChar letter = FoldCase(each);
    const bool isPart = IsAsciiDigit(letter) || IsAsciiLetter(letter) || letter > kLastAscii;
    const bool isFirst = words.back() == U' ';
    if (isPart ? !isFirst || letter != U'0' : !isFirst) words += isPart ? letter : U' ';
  }
  if (words.back() != U' ') words += U' ';
  return words;
}

// Whether one letter is missing, added or another one, or two are turned. Another letter makes another word
// of a short one, as in date and late. Another digit makes another month.
bool IsMistyped(const Text& typed, const Text& words) {
  constexpr std::size_t kShortest = 5, kLong = 8;  // with the blanks around them
  const std::size_t shorter = std::min(typed.size(), words.size());
  std::size_t begin = 0, end = 0;  // what both have
  while (begin < shorter && typed[begin] == words[begin]) ++begin;
  while (end < shorter - begin && typed[typed.size() - 1 - end] == words[words.size() - 1 - end]) ++end;
  const Text a = typed.substr(begin, typed.size() - begin - end),
             b = words.substr(begin, words.size() - begin - end);
  const bool isOther = a.size() == 1 && b.size() == 1 && typed.size() >= kLong,
             isTurned = a.size() == 2 && b == Text{a[1], a[0]};
  const auto digits = std::views::filter([](QJChar each) { return IsAsciiDigit(each); });
  return typed.size() >= kShortest && std::ranges::equal(typed | digits, words | digits) &&
         (a.size() + b.size() == 1 || isOther || isTurned);
}

}  // namespace

bool MeansSame(TextView typed, TextView name) {
  static const std::set<Text> kTruths[] = {{U" yes ", U" true ", U" y ", U" 1 "},
                                           {U" no ", U" false ", U" n "}};
  const Text word = WordsOf(typed), words = WordsOf(name);
  const auto hasBoth = [&](const auto& truth) { return truth.contains(word) && truth.contains(words); };
  if (word == U" " || word == words) return word != U" ";
  const bool isPattern = typed.find_first_of(U"%*") != typed.npos;
  return std::ranges::any_of(kTruths, hasBoth) ||
         (isPattern && words.find(word.substr(1, word.size() - 2)) != words.npos);
}

Text NearestName(TextView word, std::span<const Text> names) {
  const Text typed = WordsOf(word);
  if (typed == U" ") return {};
  std::vector<Text> similar;
  for (const Text& name : names) {
    if (MeansSame(word, name)) return name;
    const Text words = WordsOf(name);
    if (words.find(typed) != words.npos || IsMistyped(typed, words)) similar.push_back(name);
  }
  return similar.size() == 1 ? similar.front() : Text();
}

}  // namespace zolt
