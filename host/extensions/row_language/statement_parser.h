// Reads a program text into simple statements with jumps. Blocks are kept on a stack of the parser's own, so
// that chains of `else if` may be of any length.
#pragma once

#include "host/extensions/row_language/expression_parser.h"
#include "host/extensions/row_language/labels.h"
#include "host/extensions/row_language/program.h"

namespace zolt::programs {

class StatementParser {
 public:
  StatementParser(Program& target, TextView text, Surroundings& outside)
      : program(target),
        encoding(outside.encoding),
        lexer(text),
        expressions(lexer, target.tree, target.symbols, outside),
        labels(target.statements) {}

  void Parse();
  void ParseFormula(std::span<const Text> names);  // of its results

 private:
  // A construct whose end is still to come.
  struct Open {
    enum Kind : std::uint8_t { Then, Else, Group, Loop, Select, When } kind;
    std::int32_t next = kNone;  // label of what follows the part that is being read
    std::int32_t end = kNone;
    std::int32_t start = kNone;  // of a loop
    Node* condition = nullptr;   // of `do until`
    Symbol* counter = nullptr;
    Node* step = nullptr;
    Node* subject = nullptr;  // of a select on a value
    bool hasOtherwise = false;
  };
  using Method = void (StatementParser::*)();

  bool IsKeyword(std::string_view word) const;
  Method FindKeyword() const;
  void ParseStatements();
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
  void Assign(Symbol& variable, Node* value);
  // The value of an expression that is used more than once, in a variable of its own unless it is constant.
  Node* Keep(Node* value);

  Program& program;
  const Transcoder& encoding;
  Lexer lexer;
  ExpressionParser expressions;
  LabelScopes labels;
  std::vector<Open> open;
  std::int32_t textEnd = kNone;
  std::int32_t textFails = kNone;  // of a formula: it goes on there without results
  bool mayFail = false;
};

}  // namespace zolt::programs
