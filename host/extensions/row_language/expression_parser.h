// Reads expressions into a tree.
#pragma once

#include "host/api/formats.h"
#include "host/extensions/row_language/lexer.h"
#include "host/extensions/row_language/tree.h"

namespace zolt::programs {

// What expressions may refer to beside variables.
struct Surroundings {
  explicit Surroundings(const Transcoder& tableEncoding)
      : encoding(tableEncoding), formatter(tableEncoding) {}

  const Transcoder& encoding;
  Formatter formatter;
  LinkedTables linkedTables;
};

std::vector<Text> FunctionNames();

class ExpressionParser {
 public:
  ExpressionParser(Lexer& words, Tree& target, SymbolTable& names, Surroundings& outside)
      : lexer(words), tree(target), symbols(names), surroundings(outside) {}

  // Stops at the first word that can't continue the expression.
  Node* Parse() { return ParseBinary(1); }

  // A variable or an element of an array, to be read or assigned.
  Node* ParseVariable(bool isTarget);

  // What becomes of literals: values are compared with them, or get them.
  enum class Purpose { Compare, Assign };
  // A literal, signed or not.
  Constant ParseConstant(Purpose purpose);
  // Several in parentheses, separated by blanks, commas or both.
  std::vector<Constant> ParseList(Purpose purpose);
  // An expression whose value a variable gets.
  Node* ParseAssigned();

  void Expect(std::string_view symbol);
  [[noreturn]] void Fail(std::string_view message, Status status = ZOLT_E_PROGRAM_INVALID) const;

 private:
  void Deepen();
  Node* ParseBinary(int least);
  Node* ParseOperand();
  Node* ParseElement(Array& array, bool isTarget);
  Node* ParseCall();
  Node* ParsePut();
  Node* ParseLookup();
  Text ParseQuoted();
  [[noreturn]] void FailForeign(const ForeignText& foreign) const;
  Node* ParseMembership(Node* value);
  Node* ParseAmong(Node* value);
  Node* ParseMean(const std::vector<Node*>& values);
  bool IsNegation() const;

  Lexer& lexer;
  Tree& tree;
  SymbolTable& symbols;
  Surroundings& surroundings;
  int depth = 0;
};

}  // namespace zolt::programs
