// Tokenizer: splits UTF-8 text into words, numbers and signs.
//
//   Tokens tokens("en");
//   tokens.Begin("Don't wait: 3.5 hours!");
//   for (Token token; tokens.Next(token);) token.text;  // Don't wait : 3.5 hours !
//
// Not thread-safe.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "host/api/words.h"

namespace zolt {

enum class TokenKind : std::uint8_t { Word, Number, Sign };

struct Token {
  std::string_view text;
  TokenKind kind;
};

class Tokens {
 public:
  explicit Tokens(const char* itsLanguage) : language(itsLanguage) {}

  void Begin(std::string_view text);
  bool Next(Token& token);  // false at the end
  std::string_view Rest() const { return text.substr(at); }

 private:
  bool NextInPlain(Token& token);
  bool NextFromBreaker(Token& token);

  const char* const language;
  std::string_view text;
  std::size_t at = 0;
  bool isPlain = true;
  // For texts that aren't plain, which are split as a whole.
  std::unique_ptr<WordBreaker> breaker;
  std::vector<std::uint32_t> ends;
  std::size_t nextEnd = 0;
};

}  // namespace zolt
