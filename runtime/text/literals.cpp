#include "runtime/text/literals.h"

#include <algorithm>

#include "host/api/language.h"

namespace zolt {
namespace {

bool IsPlain(QJChar character) {
  return IsAsciiLetter(character) || IsAsciiDigit(character) || character == U'_';
}

}  // namespace

Text DupSingleQuote(TextView text) {
  Text doubled;
  for (const QJChar character : text) doubled.append(character == U'\'' ? 2 : 1, character);
  return doubled;
}

Text GenerateNLiteral(TextView name) {
  const bool isPlain = !name.empty() && !IsAsciiDigit(name.front()) && std::ranges::all_of(name, IsPlain);
  return isPlain || name.empty() ? Text(name) : U"'" + DupSingleQuote(name) + U"'n";
}

std::size_t FindLiteral(TextView program, TextView literal, std::size_t begin) {
  const auto fold = [](QJChar each) { return FoldCase(each); };
  for (;; ++begin) {
    const auto found = std::ranges::search(program.substr(begin), literal, {}, fold, fold);
    if (found.empty()) return program.npos;
    begin = static_cast<std::size_t>(found.begin() - program.begin());
    const std::size_t end = begin + literal.size();
    const bool isPart =
        (begin > 0 && IsPlain(program[begin - 1])) || (end < program.size() && IsPlain(program[end]));
    if (!isPart) return begin;
  }
}

}  // namespace zolt
