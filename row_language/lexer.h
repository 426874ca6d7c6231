// Lexer of the row language. No word is reserved: whether `or` is a name or an operator depends on the
// context, so the parsers decide that.
#pragma once

#include <optional>

#include "host/api/status.h"
#include "host/api/text.h"

namespace zolt::programs {

// Thrown to end a compilation. `position` counts characters from the beginning of the source, which is the
// current one unless `source` names another.
struct CompileError {
  Text message;
  std::size_t position = 0;
  Status status = ZOLT_E_PROGRAM_INVALID;
  std::optional<std::size_t> source{};
};

struct Token {
  enum Kind : std::uint8_t {
    End,
    Name,         // `text` has it as written
    QuotedName,   // from a name literal: `text` has the name, which is never an operator or keyword
    TextLiteral,  // `text` has its characters
    Number,       // `number` has its value, possibly a missing one
    Symbol,       // `text` has the operator or punctuation mark
  };

  Kind kind = End;
  bool afterBreak = false;  // a line break precedes it
  std::size_t position = 0;
  std::size_t end = 0;  // end offset in the source
  Text text;
  double number = 0;

  // Compares without regard to case. `word` must be in lower case.
  bool Is(std::string_view word) const;
};

// The characters of names without quotes.
constexpr bool StartsName(QJChar c) { return IsAsciiLetter(c) || c == '_' || c >= 0x80; }
constexpr bool ContinuesName(QJChar c) { return StartsName(c) || IsAsciiDigit(c); }

// The form in which names are compared: without regard to case and trailing blanks.
Text FoldCase(TextView name);

// A line break in quotes. The character itself is read as a blank, since some clients break long lines there.
inline constexpr TextView kLineBreak = U"\r\x1E";

class Lexer {
 public:
  explicit Lexer(TextView sourceText) : source(sourceText) { Next(); }

  const Token& Current() const { return token; }
  TextView Spelling() const { return source.substr(token.position, token.end - token.position); }
  void Next() {
    passed = token.end;
    token = Read(passed);
  }
  std::size_t Passed() const { return passed; }  // end of the token before the current one
  // The token after the current one, or after `previous`, without advancing.
  Token Peek() const { return Read(token.end); }
  Token Peek(const Token& previous) const { return Read(previous.end); }

  // Reads the format that must follow the current token, such as $8. or NLBEST12.2, and advances to the token
  // behind it.
  TextView NextFormat();

 private:
  Token Read(std::size_t position) const;
  std::size_t SkipBlanks(std::size_t position, bool& passedBreak) const;
  void ReadQuoted(Token& result) const;
  void ReadNumber(Token& result) const;
  QJChar At(std::size_t position) const { return position < source.size() ? source[position] : 0; }

  TextView source;
  Token token;
  std::size_t passed = 0;
};

}  // namespace zolt::programs
