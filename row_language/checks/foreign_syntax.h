// Recognizes syntax of other languages and suggests the equivalent in the row language. Each operator, phrase
// and function is a line in the tables of foreign_syntax.cpp.
#pragma once

#include <initializer_list>
#include <optional>
#include <string_view>
#include <vector>

#include "host/api/text.h"
#include "row_language/lexer.h"

namespace zolt::programs {

// Replacement for a range of characters.
struct Correction {
  std::size_t begin, end;
  Text text;
};

// Returns the line or statement at `place` with the corrections applied, ready to be copied.
Text ApplyCorrections(TextView text, std::size_t place, const std::vector<Correction>& corrections);
// Returns the whole text with the corrections applied.
Text Corrected(TextView text, const std::vector<Correction>& corrections);
// Replaces a token, with blanks around it where a word needs them.
Correction Replace(TextView text, std::size_t begin, std::size_t end, TextView word);

// Writes a value in place of each # in a calculation or condition.
Text Fill(TextView calculation, TextView value);
// The condition that a value matches a pattern such as 'E%', '%st%' or '*st', or doesn't match it.
Text MatchPattern(TextView value, TextView pattern, bool isNegated);
// The last characters of a text.
Text LastCharacters(TextView value, std::size_t count);

// Whether the token is one of these words or signs.
bool IsAmong(const Token& token, std::initializer_list<std::string_view> words);
// Whether the token is `and`, `or`, `not`, `if`, `then` or `else`, and so no value.
bool IsKeyword(const Token& token);
// Leaves out the quotes of text editors around words: “O’Neill”. The lexer takes them for parts of names.
TextView WithoutTypographicQuotes(TextView words);

// Syntax of another language, and how to replace it. Without corrections, the explanation tells all.
struct ForeignSyntax {
  Text explanation;
  std::vector<Correction> corrections{};
};
// Finds all operators such as && and !=, and explains the first one. Texts with them probably use || for
// `or`, which is replaced, too. By itself, || is only foreign if it `joinsConditions`.
std::optional<ForeignSyntax> FindForeignOperators(TextView text, bool joinsConditions = false);
// Finds the first other sign or phrase in a text that doesn't compile, such as `between 3 and 5`.
std::optional<ForeignSyntax> FindForeignPhrase(TextView text, bool hasStatements);
inline constexpr TextView kSelectRange = U"To select a range, write: ";

// The equivalent of another language's function or unquoted value: `length` for `len`, a dot for `null`.
// Empty if unknown.
TextView EquivalentName(TextView foreign);

}  // namespace zolt::programs
