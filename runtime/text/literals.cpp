#include "runtime/text/literals.h"

#include <algorithm>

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

}  // namespace zolt
