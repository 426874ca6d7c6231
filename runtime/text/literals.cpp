#include "runtime/text/literals.h"

#include <algorithm>

namespace zolt {
namespace {

bool IsDigit(QJChar character) { return character >= U'0' && character <= U'9'; }

bool IsPlain(QJChar character) {
  const QJChar lower = character | 0x20;
  return (lower >= U'a' && lower <= U'z') || IsDigit(character) || character == U'_';
}

}  // namespace

Text DupSingleQuote(TextView text) {
  Text doubled;
  for (const QJChar character : text) doubled.append(character == U'\'' ? 2 : 1, character);
  return doubled;
}

Text GenerateNLiteral(TextView name) {
  const bool isPlain = !name.empty() && !IsDigit(name.front()) && std::ranges::all_of(name, IsPlain);
  return isPlain || name.empty() ? Text(name) : U"'" + DupSingleQuote(name) + U"'n";
}

}  // namespace zolt
