// Words of the row language. No word is reserved: whether `or` is a name or an operator depends on where it
// stands, so that decision is the parsers'.
#pragma once

#include <optional>

#include "host/api/status.h"
#include "host/api/text.h"

namespace zolt::programs {

// Ends a compilation. `position` counts characters from the beginning of the source, which is the one being
// read unless `source` names another.
struct CompileError {
  Text message;
  std::size_t position = 0;
  Status status = ZOLT_E_PROGRAM_INVALID;
  std::optional<std::size_t> source{};
};

struct Token {
  enum Kind : std::uint8_t {
    End,
    Name,         // `text` holds it as written
    QuotedName,   // the same, from a name literal; never an operator or a keyword
    TextLiteral,  // `text` holds its characters
    Number,       // `number`, which may be a missing value
    Symbol,       // `text` holds an operator or a mark
  };

  Kind kind = End;
  bool afterBreak = false;  // a line break stands before it
  std::size_t position = 0;
  std::size_t end = 0;  // of its characters in the source
  Text text;
  double number = 0;

  // For words in lower case and symbols.
  bool Is(std::string_view word) const;
};

// The form in which names are compared.
Text FoldCase(TextView name);

class Lexer {
 public:
  explicit Lexer(TextView sourceText) : source(sourceText) { Next(); }

  const Token& Current() const { return token; }
  TextView Spelling() const { return source.substr(token.position, token.end - token.position); }
  void Next() { token = Read(token.end); }
  // The token after the current one, or after `previous`.
  Token Peek() const { return Read(token.end); }
  Token Peek(const Token& previous) const { return Read(previous.end); }

  // The characters of a format such as $8. or NLBEST12.2, which must stand after the current token. The token
  // behind it becomes the current one.
  TextView NextFormat();

 private:
  Token Read(std::size_t position) const;
  std::size_t SkipBlanks(std::size_t position, bool& passedBreak) const;
  void ReadQuoted(Token& result) const;
  void ReadNumber(Token& result) const;
  QJChar At(std::size_t position) const { return position < source.size() ? source[position] : 0; }

  TextView source;
  Token token;
};

}  // namespace zolt::programs
