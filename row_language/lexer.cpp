#include "row_language/lexer.h"

#include <algorithm>
#include <charconv>
#include <limits>

#include "host/api/language.h"
#include "host/api/missing.h"

namespace zolt::programs {
namespace {

bool IsBlank(QJChar c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n' || c == 0; }

constexpr std::string_view kSymbols[] = {"**", "||", "~=", "^=", "<>", "<=", ">="};

// Converts a numeric literal; one outside the range of doubles gives the nearest double.
double ToDouble(const std::string& digits) {
  double value = 0;
  const auto result = std::from_chars(digits.data(), digits.data() + digits.size(), value);
  if (result.ec != std::errc::result_out_of_range) return value;
  // The position of the first nonzero digit tells an overflow from an underflow.
  const std::size_t exponentMark = std::min(digits.find('E'), digits.size());
  const std::size_t point = std::min(digits.find('.'), exponentMark);
  const std::size_t first = digits.find_first_of("123456789");
  const auto places = static_cast<double>(point) - static_cast<double>(first);
  double exponent = 0;
  for (std::size_t i = exponentMark + 1; i < digits.size(); ++i) {
    if (digits[i] != '-') exponent = exponent * 10 + (digits[i] - '0');
  }
  if (exponentMark + 1 < digits.size() && digits[exponentMark + 1] == '-') exponent = -exponent;
  return places + exponent > 0 ? std::numeric_limits<double>::max() : 0;
}

}  // namespace

bool Token::Is(std::string_view word) const {
  if ((kind != Name && kind != Symbol) || text.size() != word.size()) return false;
  return std::equal(word.begin(), word.end(), text.begin(), [](char expected, QJChar c) {
    return static_cast<QJChar>(expected) == (c >= 'A' && c <= 'Z' ? c + 32 : c);
  });
}

Text FoldCase(TextView name) {
  Text folded(TrimRight(name));
  for (QJChar& c : folded) c = c == U'\n' ? U' ' : zolt::FoldCase(c);  // as in IsSameName
  return folded;
}

std::size_t Lexer::SkipBlanks(std::size_t position, bool& passedBreak) const {
  while (position < source.size()) {
    if (IsBlank(source[position])) {
      passedBreak |= source[position++] == '\n';
    } else if (source[position] == '/' && At(position + 1) == '*') {
      const std::size_t end = source.find(U"*/", position + 2);
      if (end == TextView::npos) throw CompileError{U"unterminated comment", position};
      passedBreak |= source.substr(position, end - position).find('\n') != TextView::npos;
      position = end + 2;
    } else {
      break;
    }
  }
  return position;
}

Token Lexer::Read(std::size_t position) const {
  Token result;
  result.position = result.end = SkipBlanks(position, result.afterBreak);
  if (result.position == source.size()) return result;

  const QJChar first = source[result.position];
  const QJChar second = At(result.position + 1);
  if (first == '\'' || first == '"') {
    ReadQuoted(result);
  } else if (IsAsciiDigit(first) || first == '.') {
    ReadNumber(result);
  } else if (StartsName(first)) {
    result.kind = Token::Name;
    while (ContinuesName(At(result.end))) ++result.end;
    result.text = source.substr(result.position, result.end - result.position);
  } else {
    result.kind = Token::Symbol;
    const bool isPair = std::any_of(std::begin(kSymbols), std::end(kSymbols), [&](std::string_view pair) {
      return static_cast<QJChar>(pair[0]) == first && static_cast<QJChar>(pair[1]) == second;
    });
    result.end += isPair ? 2 : 1;
    result.text = source.substr(result.position, result.end - result.position);
  }
  return result;
}

// A name literal such as 'unit price'n ends in n. Only n_ continues it, since generated code appends suffixes
// to quoted names; 'a'ne is a text followed by the operator `ne`.
void Lexer::ReadQuoted(Token& result) const {
  const QJChar quote = source[result.position];
  std::size_t next = result.position + 1;
  for (;; ++next) {
    if (next >= source.size()) throw CompileError{U"missing closing quote", result.position};
    if (source[next] == quote) {
      if (At(next + 1) != quote) break;
      ++next;
    }
    if (source[next] == kLineBreak[0] && At(next + 1) == kLineBreak[1]) {
      result.text += U'\n';
      ++next;
      continue;
    }
    // Callers may break long lines at blanks, also inside quotes.
    if (source[next] == '\r' && At(next + 1) == '\n') continue;
    result.text += source[next] == '\n' ? U' ' : source[next];
  }
  ++next;
  result.kind = Token::TextLiteral;
  if ((At(next) == 'n' || At(next) == 'N') && (At(next + 1) == '_' || !ContinuesName(At(next + 1)))) {
    result.kind = Token::QuotedName;
    for (++next; ContinuesName(At(next)); ++next) result.text += source[next];
    if (result.text.empty()) throw CompileError{U"empty name", result.position};
  }
  result.end = next;
}

void Lexer::ReadNumber(Token& result) const {
  result.kind = Token::Number;
  std::size_t next = result.position;
  if (source[next] == '.' && !IsAsciiDigit(At(next + 1))) {
    const QJChar kind = At(next + 1);
    const bool hasKind = (IsAsciiLetter(kind) || kind == '_') && !ContinuesName(At(next + 2));
    result.end = next + 1 + hasKind;
    result.number = !hasKind      ? kMissing
                    : kind == '_' ? MissingOfRank(0)
                                  : MissingOfRank(static_cast<int>(kind & ~0x20u) - 'A' + 2);
    return;
  }

  std::string digits;
  const auto take = [&] {
    while (IsAsciiDigit(At(next))) digits += static_cast<char>(source[next++]);
  };
  take();
  if (At(next) == '.') {
    digits += '.';
    ++next;
    take();
  }
  const bool isSigned = At(next + 1) == '-' || At(next + 1) == '+';
  if ((At(next) == 'E' || At(next) == 'e') && IsAsciiDigit(At(next + 1 + isSigned))) {
    digits += At(next + 1) == '-' ? "E-" : "E";
    next += 1 + isSigned;
    take();
  }
  result.end = next;
  result.number = ToDouble(digits);
}

TextView Lexer::NextFormat() {
  bool ignored = false;
  const std::size_t start = SkipBlanks(token.end, ignored);
  std::size_t end = start;
  if (At(end) == '$') ++end;
  while (ContinuesName(At(end))) ++end;
  if (At(end) == '.') ++end;
  while (IsAsciiDigit(At(end))) ++end;
  token.end = end;
  Next();
  return source.substr(start, end - start);
}

}  // namespace zolt::programs
