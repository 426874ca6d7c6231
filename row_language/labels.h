// Resolves the labels of `goto` statements. A label must be in the same block or an enclosing one, before or
// after the `goto`.
//
// A block may define a label more than once, since generated code repeats itself. If its first mention in the
// block is a definition, `goto` means the last definition before it, otherwise the next one after it.
#pragma once

#include <map>
#include <vector>

#include "row_language/program.h"

namespace zolt::programs {

class LabelScopes {
 public:
  explicit LabelScopes(std::vector<Statement>& list) : statements(list) {}

  void Open() { scopes.emplace_back(); }
  // These refer to the next statement.
  void Define(const Text& name, std::int32_t label);
  void Mention(const Text& name, std::size_t position);
  // Passes jumps without a label in this block to the enclosing one. Throws a CompileError if there is none.
  void Close();

 private:
  struct Definition {
    std::size_t statement;
    std::int32_t label;
  };
  struct Jump {
    std::size_t statement;
    std::size_t position;  // in the source
  };
  // All definitions of a label in a block, and the jumps to it.
  struct Uses {
    std::vector<Definition> definitions;
    std::vector<Jump> jumps;
  };

  void Resolve(const Uses& uses);

  std::vector<Statement>& statements;
  std::vector<std::map<Text, Uses>> scopes;
};

}  // namespace zolt::programs
