#include "row_language/checks/nearest_name.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>

#include "host/api/language.h"
#include "row_language/checks/constants.h"
#include "row_language/lexer.h"

namespace zolt {
namespace {

// The words of a name in lower case, with a blank before and after each: " unit price " for Unit_Price.
Text WordsOf(TextView name) {
  constexpr QJChar kLastAscii = 0x7F;
  Text words = U" ";
  for (const QJChar each : name) {
    const QJChar letter = FoldCase(each);
    const bool isPart = IsAsciiDigit(letter) || IsAsciiLetter(letter) || letter > kLastAscii;
    if (isPart || words.back() != U' ') words += isPart ? letter : U' ';
  }
  if (words.back() != U' ') words += U' ';
  return words;
}

Text LettersOf(TextView text) {  // and digits
  Text letters = WordsOf(text);
  std::erase(letters, U' ');
  return letters;
}

// Without what people write in several ways: Type 1 and type-1, 7 and 0007, 7:30 and 0730. But 1.5 isn't 15,
// nor A+ A-.
Text EssenceOf(TextView text) {
  constexpr TextView kSigns = U"<>+-#";
  Text essence;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const bool isBetween =
        i > 0 && i + 1 < text.size() && IsAsciiDigit(text[i - 1]) && IsAsciiDigit(text[i + 1]);
    essence += isBetween && (text[i] == U'.' || text[i] == U',') ? U"." : LettersOf(text.substr(i, 1));
  }
  if (essence.empty()) return essence;
  essence.erase(0, std::min(essence.find_first_not_of(U'0'), essence.size() - 1));
  const Text below(kSigns.find(text.front()) < 4 && IsAsciiDigit(essence.front()), text.front()),
      more(kSigns.find(text.back()) < kSigns.size(), text.back());
  return below + essence + more;
}

// Whether a text is what a pattern such as Ea%, *ast or %as% means. But 5% may be a share.
bool Matches(TextView pattern, TextView text) {
  const auto isAny = [](QJChar each) { return each == U'%' || each == U'*'; };
  const Text part = LettersOf(pattern), its = LettersOf(text);
  const bool isShare = std::ranges::all_of(part, IsAsciiDigit) && std::ranges::any_of(text, isAny);
  return !part.empty() && !isShare && std::ranges::any_of(pattern, isAny) && its.find(part) != its.npos &&
         (isAny(pattern.front()) || its.starts_with(part)) && (isAny(pattern.back()) || its.ends_with(part));
}

// Another letter makes another word of a short one, as in date and late, and Team B and 12a aren't Team A and
// 12.
bool AreMistyped(const Text& typed, const Text& words) {
  constexpr std::size_t kShortest = 5, kLong = 8;  // with the blanks around them
  const auto [typedRest, rest] = std::ranges::mismatch(typed, words);
  Text a(typedRest, typed.end()), b(rest, words.end());  // also without the end that both have
  while (!a.empty() && !b.empty() && a.back() == b.back()) a.pop_back(), b.pop_back();
  const auto isLetter = [](QJChar each) { return each != U' ' && !IsAsciiDigit(each); };
  const auto at = static_cast<std::size_t>(rest - words.begin());  // never the first blank
  const bool isInWord =
                 typed.size() >= kShortest && (isLetter(words[at - 1]) || isLetter(words[at + b.size()])),
             isOther = a.size() == 1 && b.size() == 1 && typed.size() >= kLong,
             isTurned = a.size() == 2 && b == Text{a[1], a[0]};
  return isInWord && std::ranges::all_of(a + b, isLetter) &&
         (a.size() + b.size() == 1 || isOther || isTurned);
}

}  // namespace

bool MeansSame(TextView typed, TextView name) {
  static const std::set<Text> kTruths[] = {
      {U"yes", U"true", U"y", U"1"}, {U"no", U"false", U"n"}, {U"no", U"false", U"0"}};
  const Text word = EssenceOf(typed), its = EssenceOf(name);
  const auto hasBoth = [&](const auto& truth) { return truth.contains(word) && truth.contains(its); };
  return !word.empty() && (word == its || std::ranges::any_of(kTruths, hasBoth) || Matches(typed, name));
}

Text NearestName(TextView word, std::span<const Text> names) {
  const Text typed = WordsOf(word);
  if (typed == U" " || programs::ReadDay(word)) return {};  // 02.03.2024 may be another day
  std::map<Text, Text> similar;  // by their words, since Harbour and HARBOUR are equally near
  for (const Text& name : names) {
    const Text words = WordsOf(name);
    if (words == typed) return name;
    if (words.find(typed) != words.npos || AreMistyped(typed, words) || MeansSame(word, name))
      similar.emplace(words, name);
  }
  return similar.size() == 1 ? similar.begin()->second : Text();
}

}  // namespace zolt
