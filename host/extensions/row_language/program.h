// A row program between parser and code: a list of simple statements with jumps between them. Blocks and
// loops are gone, so nothing here nests and no pass over it needs recursion.
#pragma once

#include "host/extensions/row_language/tree.h"

namespace zolt::programs {

struct Statement {
  enum Kind : std::uint8_t {
    Assign,  // `value` to `target`
    JumpIf,  // when the truth of `value` is `sense`
    Jump,
    Bind,   // the label stands here
    Clear,  // `target` is missing
    Output,
    Delete,
    Put,
  };

  Kind kind;
  bool sense = false;
  bool isDerivative = false;   // only runs with derivatives need it
  std::int32_t label = kNone;  // of an assignment: where it leads without such an element
  Node* target = nullptr;
  Node* value = nullptr;
  std::size_t nodesEnd = 0;  // the tree's nodes up to here were read before the next statement
};

struct Program {
  Tree tree;
  SymbolTable symbols;
  std::vector<Statement> statements;
  std::int32_t labelCount = 0;
  std::int64_t elementCount = 0;  // of all arrays
  std::int64_t rangedNames = 0;   // in all ranges such as x1-x20
  bool hasOutput = false;
  bool writesRows = true;
  bool cutsTexts = true;  // to the room of columns and undeclared variables
};

}  // namespace zolt::programs
