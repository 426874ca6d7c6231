/*
 * Splits a text into tokens, one per call of Next, after Begin has chosen one of two ways. ASCII
 * texts without '@' are scanned byte by byte through a table of character classes; for others,
 * Begin lets a word breaker find all boundaries at once, and Next walks through them. Both ways
 * keep their position in `at`, which Rest reads. Tokens are views into the caller's text, whose
 * bytes must outlive them.
 */
#include "engines/texts/tokens.h"

#include <array>

#include "host/api/language.h"

namespace zolt {
namespace {

enum Class : std::uint8_t { kBlank, kLetter, kDigit, kJoiner, kSign };

constexpr std::array<Class, 256> kClasses = [] {
  std::array<Class, 256> classes{};
  for (int byte = 0; byte < 256; ++byte) {
    const auto character = static_cast<QJChar>(byte);
    classes[static_cast<std::size_t>(byte)] = IsAsciiLetter(character)   ? kLetter
                                              : IsAsciiDigit(character)  ? kDigit
                                              : byte == '_'              ? kJoiner
                                              : byte > ' ' && byte < 127 ? kSign
                                                                         : kBlank;
  }
  return classes;
}();

// The cast keeps bytes from 128 on from becoming negative indices where char is signed.
Class ClassOf(char byte) { return kClasses[static_cast<unsigned char>(byte)]; }

// Returns whether a sign belongs to the word or number around it.
bool Joins(char sign, Class around) {
  if (sign == '.' || sign == '\'') return around == kLetter || around == kDigit;
  // Commas and semicolons join digits only: "1,000" is one number, but "a,b" gives three tokens.
  return around == kDigit && (sign == ',' || sign == ';');
}

// A single letter decides, so "3rd" is a word; digits make a number only if no letter follows or
// precedes them.
TokenKind KindOf(std::string_view token, const Transcoder& utf8) {
  bool hasDigits = false;
  while (!token.empty()) {
    const QJChar character = utf8.Next(token);
    if (IsInClass(character, character::alpha)) return TokenKind::Word;
    hasDigits |= IsInClass(character, character::digit);
  }
  return hasDigits ? TokenKind::Number : TokenKind::Sign;
}

}  // namespace

void Tokens::Begin(std::string_view next) {
  text = next;
  at = nextEnd = 0;
  isPlain = IsAscii(text) && text.find('@') == text.npos;  // versions of the word breaker differ in addresses
  if (isPlain) return;
  if (!breaker) breaker = CreateWordBreaker(language);
  if (breaker) {
    breaker->Break(text, ends);
  } else {
    // Drops the boundaries of an earlier text, so that Next returns false instead of applying them
    // to this one.
    ends.clear();
  }
}

bool Tokens::Next(Token& token) { return isPlain ? NextInPlain(token) : NextFromBreaker(token); }

// Fast path for ASCII, with the same result as the word breaker.
bool Tokens::NextInPlain(Token& token) {
  const char* const bytes = text.data();
  const std::size_t size = text.size();
  while (at < size && ClassOf(bytes[at]) == kBlank) ++at;
  if (at == size) return false;
  const std::size_t begin = at;
  // Consumes the first byte whatever it is, so each token has at least one byte. A leading sign
  // stays alone: "..." gives three tokens.
  Class last = ClassOf(bytes[at++]);
  token.kind = TokenKind::Sign;
  if (last != kSign) {
    bool hasLetters = last == kLetter, hasDigits = last == kDigit;
    for (; at < size; ++at) {
      Class next = ClassOf(bytes[at]);
      if (next == kBlank) break;
      if (next == kSign) {
        // A sign stays inside only between two bytes of the same class. "3.5" is one token, while
        // "a.5" breaks before the dot and "3." leaves the dot for the next call.
        if (at + 1 == size || ClassOf(bytes[at + 1]) != last || !Joins(bytes[at], last)) break;
        // Steps over the sign to the byte after it, whose class is already known to be `last`.
        next = last;
        ++at;
      }
      last = next;
      hasLetters |= last == kLetter;
      hasDigits |= last == kDigit;
    }
    token.kind = hasLetters ? TokenKind::Word : hasDigits ? TokenKind::Number : TokenKind::Sign;
  }
  token.text = text.substr(begin, at - begin);
  return true;
}

bool Tokens::NextFromBreaker(Token& token) {
  const Transcoder& utf8 = *CreateTranscoder(kUtf8);
  while (nextEnd < ends.size()) {
    const std::size_t begin = at;
    at = ends[nextEnd++];
    token.text = text.substr(begin, at - begin);
    // A copy, because decoding a character removes it from the view and the token must keep its
    // first one.
    std::string_view rest = token.text;
    const QJChar first = utf8.Next(rest);
    // Skipped segments still advance `at`, so the next token begins after them.
    if (first <= ' ' || !IsInClass(first, character::graph)) continue;
    token.kind = KindOf(token.text, utf8);
    return true;
  }
  return false;
}

}  // namespace zolt
