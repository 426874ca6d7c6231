// Parser for row programs. It lowers blocks and loops to simple statements with jumps. Open blocks are on an
// explicit stack, so chains of `else if` may have any length.
#pragma once

#include "row_language/copied_formulas.h"
#include "row_language/expression_parser.h"
#include "row_language/labels.h"
#include "row_language/program.h"

namespace zolt::programs {

class StatementParser {
 public:
  StatementParser(Program& target, TextView text, CompilationContext& outside)
      : program(target),
        encoding(outside.encoding),
        lexer(text),
        expressions(lexer, target.tree, target.symbols, outside),
        labels(target.statements),
        copied(FindCopiedFormulas(text)) {}

  void Parse();
  void ParseFormula(std::span<const Text> names);  // `names` are the variables that the formula computes

 private:
  // A construct that hasn't ended yet.
  struct Open {
    enum Kind : std::uint8_t { Then, Else, Group, Loop, Select, When } kind;
    std::int32_t next = kNone;  // label behind the branch that is being parsed
    std::int32_t end = kNone;
    std::int32_t start = kNone;  // of a loop
    Node* condition = nullptr;   // of `do until` and `if`
    Symbol* counter = nullptr;
    Node* step = nullptr;
    Node* subject = nullptr;  // of `select (value)`
    bool hasOtherwise = false;
  };
  using Method = void (StatementParser::*)();

  bool IsKeyword(std::string_view word) const;
  Method FindKeyword() const;
  void ParseStatements();
  void ParseUntil(std::size_t position);
  void ParseStatement();
  void Complete();
  void EndStatement(bool mayEndWithLine);

  void ParseAssignment();
  void ParseIf();
  void ParseDo();
  void ParseCountedLoop();
  void ParseEnd();
  void ParseSelect();
  void ParseWhen();
  void ParseOtherwise();
  void ParseGoto();
  void ParseReturn();
  void ParseOutput();
  void ParseDelete();
  void ParsePut();
  void ParseLength();
  void ParseDrop();
  void ParseRetain();
  void ParseArray();
  void ParseDimensions(Array& array);
  void ParseInitialValues(Array& array);
  std::int32_t ParseTextLength();
  std::vector<Symbol*> ParseNames();

  void Enter(Open block);
  std::int32_t NewLabel() { return program.labelCount++; }
  Statement& Add(Statement::Kind kind, std::int32_t label = kNone);
  void AddJumpIf(Node* condition, bool sense, std::int32_t label);
  void AddPlace(SourcePlace::Kind kind, const Node* value = nullptr, bool sense = true);
  void Assign(Symbol& variable, Node* value);
  // Stores the value of an expression that is used more than once in a hidden variable, unless it is
  // constant.
  Node* Keep(Node* value);

  Program& program;
  const Transcoder& encoding;
  Lexer lexer;
  ExpressionParser expressions;
  LabelScopes labels;
  std::vector<Open> open;
  const std::vector<CopiedFormula> copied;
  std::int32_t endLabel = kNone;
  std::int32_t failureLabel = kNone;  // of a formula, where it clears its results
  bool mayFail = false;
};

}  // namespace zolt::programs
