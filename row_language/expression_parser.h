// Precedence-climbing parser for expressions.
#pragma once

#include "host/api/formats.h"
#include "row_language/lexer.h"
#include "row_language/syntax_tree.h"

namespace zolt::programs {

// What expressions may refer to besides variables.
struct CompilationContext {
  explicit CompilationContext(const Transcoder& tableEncoding)
      : encoding(tableEncoding), formatter(tableEncoding) {}

  const Transcoder& encoding;
  Formatter formatter;
  LinkedTables linkedTables;
};

class ExpressionParser {
 public:
  ExpressionParser(Lexer& words, Tree& target, SymbolTable& names, CompilationContext& outside)
      : lexer(words), tree(target), symbols(names), context(outside) {}

  // Stops at the first token that can't continue the expression.
  Node* Parse() { return ParseBinary(1); }

  // Parses a variable or array element that is read or assigned.
  Node* ParseVariable(bool isTarget);

  // Literals that are assigned must be representable in the table's encoding.
  enum class Purpose { Compare, Assign };
  // Parses a literal with an optional sign.
  Constant ParseConstant(Purpose purpose);
  // Parses literals in parentheses, separated by blanks or commas.
  std::vector<Constant> ParseList(Purpose purpose);
  // Parses the right side of an assignment.
  Node* ParseAssigned();

  void Expect(std::string_view symbol);
  [[noreturn]] void Fail(std::string_view message, Status status = ZOLT_E_PROGRAM_INVALID) const;

 private:
  void Deepen();
  Node* ParseBinary(int least);
  void Locate(const Node* expression, std::size_t begin);  // it ends before the current token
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
  CompilationContext& context;
  int depth = 0;
};

}  // namespace zolt::programs
