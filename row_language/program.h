// Intermediate representation of a row program: a flat list of simple statements with jumps, without blocks
// and loops, so that passes need no recursion.
#pragma once

#include "row_language/syntax_tree.h"

namespace zolt::programs {

struct Statement {
  enum Kind : std::uint8_t {
    Assign,  // `value` to `target`
    JumpIf,  // if the truth of `value` is `sense`
    Jump,
    Bind,   // defines the label
    Clear,  // sets `target` to missing
    Output,
    Delete,
    Put,
  };

  Kind kind;
  bool sense = false;
  bool isDerivative = false;   // only needed by runs with derivatives
  bool isWritten = false;      // an assignment of the source, not one to the counter of a loop
  std::int32_t label = kNone;  // of an assignment: the target if the element doesn't exist
  Node* target = nullptr;
  Node* value = nullptr;
  std::size_t nodesEnd = 0;  // number of the tree's nodes before the next statement
};

// A place in the source, in its order: where a value is assigned, or where a block of statements begins or
// ends.
struct SourcePlace {
  enum Kind : std::uint8_t {
    Assignment,  // of `value` to `target`
    Block,
    Branch,   // a block that only runs if the truth of `value` is `sense`
    Reached,  // the same for the other statements of a block, such as those behind `if ... then return`
    BranchEnd,
  };

  Kind kind;
  const Node* value = nullptr;
  bool sense = true;
  const Node* target = nullptr;
};

// A parsed program: its statements, with their expressions and symbols.
struct Program {
  Tree tree;
  SymbolTable symbols;
  std::vector<Statement> statements;
  std::vector<SourcePlace> places;  // only if `findsPlaces` is set before parsing
  std::int32_t labelCount = 0;
  std::int64_t elementCount = 0;  // of all arrays
  std::int64_t rangedNames = 0;   // in all ranges such as x1-x20
  bool hasOutput = false;
  bool writesRows = true;
  bool findsPlaces = false;
  bool cutsTexts = true;  // to the length of columns and undeclared variables, instead of failing
};

}  // namespace zolt::programs
