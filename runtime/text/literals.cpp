/*
 * Quotes names, texts and command words whose characters would otherwise be misread, and finds
 * name literals in program text. GenerateNLiteral builds on DupSingleQuote; IsPlain decides both
 * which names need no quotes and whether a match in a program is a whole word.
 */
#include "runtime/text/literals.h"

#include <algorithm>

#include "host/api/language.h"
#include "row_language/lexer.h"

namespace zolt {
namespace {

bool IsPlain(QJChar character) {
  return IsAsciiLetter(character) || IsAsciiDigit(character) || character == U'_';
}

}  // namespace

Text DupSingleQuote(TextView text) {
  Text doubled;
  for (const QJChar character : text) {
    if (character == U'\n') {
      doubled += programs::kLineBreak;
    } else {
      doubled.append(character == U'\'' ? 2 : 1, character);
    }
  }
  return doubled;
}

Text GenerateNLiteral(TextView name) {
  const bool isPlain = !name.empty() && !IsAsciiDigit(name.front()) && std::ranges::all_of(name, IsPlain);
  if (isPlain || name.empty()) return Text(name);
  Text shown(name);
  // Must precede DupSingleQuote, which would turn the line breaks into its marks.
  std::ranges::replace(shown, U'\n', U' ');  // the same name
  return U"'" + DupSingleQuote(shown) + U"'n";
}

std::size_t FindLiteral(TextView program, TextView literal, std::size_t begin) {
  const auto isSame = [](QJChar a, QJChar b) { return FoldCase(a) == FoldCase(b); };
  // Adding instead of subtracting avoids wrapping when the literal is longer than the program.
  for (; begin + literal.size() <= program.size(); ++begin) {
    const auto first = program.begin() + static_cast<std::ptrdiff_t>(begin);
    const auto found = std::search(first, program.end(), literal.begin(), literal.end(), isSame);
    if (found == program.end()) break;
    begin = static_cast<std::size_t>(found - program.begin());
    const std::size_t end = begin + literal.size();
    // Rejects matches inside longer words: "sales" isn't found in "netsales" or "sales_2". The
    // search then resumes one character later.
    const bool isPart =
        (begin > 0 && IsPlain(program[begin - 1])) || (end < program.size() && IsPlain(program[end]));
    if (!isPart) return begin;
  }
  return program.npos;
}

std::string ForShell(const std::string& word) {
  constexpr std::string_view kSpecial = " \t\n!\"#$&'()*;<=>?[\\]^`{|}~", kSpecialInQuotes = "\"$\\`";
  if (word.find_first_of(kSpecial) == word.npos) return word;
  // Within single quotes the shell changes nothing, but they can't contain a single quote. Such
  // words get double quotes, with backslashes before the characters that stay special there.
  if (word.find('\'') == word.npos) return '\'' + word + '\'';
  std::string quoted = "\"";
  for (const char each : word) {
    if (kSpecialInQuotes.find(each) != kSpecialInQuotes.npos) quoted += '\\';
    quoted += each;
  }
  return quoted + '"';
}

std::string ForList(const std::string& word) {
  constexpr std::string_view kSpecial = "=~*+,'\"", kSpecialAtBegin = " -[";
  // For an empty word, word[0] is NUL, so the word counts as plain and is returned as it is.
  const bool isPlain = word.find_first_of(kSpecial) == word.npos && !word.ends_with(' ') &&
                       kSpecialAtBegin.find(word[0]) == word.npos;
  if (isPlain) return word;
  std::string quoted = "'";
  for (const char each : word) quoted.append(each == '\'' ? 2 : 1, each);
  return quoted + '\'';
}

}  // namespace zolt
