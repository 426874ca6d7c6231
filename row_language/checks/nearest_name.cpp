#include "row_language/checks/nearest_name.h"

#include <algorithm>
#include <numeric>
#include <ranges>
#include <set>
#include <utility>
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

// Damerau-Levenshtein distance: letters to insert, delete, transpose or replace, where the last costs
// `replaced`.
std::size_t Distance(const Text& a, const Text& b, std::size_t replaced) {
  std::vector<std::size_t> beforeLast, last(b.size() + 1), row(b.size() + 1);
  std::iota(last.begin(), last.end(), std::size_t{0});
  for (std::size_t i = 1; i <= a.size(); ++i) {
    row[0] = i;
    for (std::size_t j = 1; j <= b.size(); ++j) {
      const bool isSame = a[i - 1] == b[j - 1];
      row[j] = std::min({last[j] + 1, row[j - 1] + 1, last[j - 1] + (isSame ? 0 : replaced)});
      const bool areTurned = i > 1 && j > 1 && a[i - 1] == b[j - 2] && a[i - 2] == b[j - 1];
      if (areTurned) row[j] = std::min(row[j], beforeLast[j - 2] + 1);
    }
    beforeLast = std::exchange(last, row);
  }
  return last.back();
}

// Another letter makes another word of a short one, as in date and late. Another digit makes another month.
bool IsMistyped(const Text& typed, const Text& words) {
  constexpr std::size_t kShortest = 3, kLetters = 6, kBlanks = 2;
  const std::size_t length = typed.size() - kBlanks, most = std::max(length / kLetters, std::size_t{1});
  const auto digits = std::views::filter([](QJChar each) { return IsAsciiDigit(each); });
  return length >= kShortest && std::ranges::equal(typed | digits, words | digits) &&
         Distance(typed, words, length < kLetters ? 2 : 1) <= most;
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
