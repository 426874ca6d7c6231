// Reads expressions into a tree.
#pragma once

#include "host/api/formats.h"
#include "host/extensions/programs/lexer.h"
#include "host/extensions/programs/tree.h"

namespace zolt::programs {

class ExpressionParser {
 public:
  ExpressionParser(Lexer& words, Tree& target, SymbolTable& names, const Formatter& formats,
                   const Transcoder& tableEncoding)
      : lexer(words), tree(target), symbols(names), formatter(formats), encoding(tableEncoding) {}

  // Stops at the first word that can't continue the expression.
  Node* Parse() { return ParseBinary(1); }

  // A variable or an element of an array, to be read or assigned.
  Node* ParseVariable(bool isTarget);

  // A literal, signed or not.
  Constant ParseConstant();
  // Several in parentheses, separated by blanks, commas or both.
  std::vector<Constant> ParseList();

  void Expect(std::string_view symbol);
  [[noreturn]] void Fail(std::string_view message, Status status = ZOLT_E_FORMULA_81F) const;

 private:
  Node* ParseBinary(int least);
  Node* ParseOperand();
  Node* ParseElement(Array& array, bool isTarget);
  Node* ParseCall();
  Node* ParsePut();
  Node* ParseMembership(Node* value);
  Node* ParseMean(const std::vector<Node*>& values);
  bool IsNegation() const;

  Lexer& lexer;
  Tree& tree;
  SymbolTable& symbols;
  const Formatter& formatter;
  const Transcoder& encoding;
  int depth = 0;
};

}  // namespace zolt::programs
