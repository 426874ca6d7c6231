// Which label does a `goto` mean? One in its own block or in a block around it, forwards or backwards.
//
// A block may define a name more than once, since generated code repeats itself. If the name's first mention
// there is a definition, a `goto` means the last one before it, otherwise the next one after it.
#pragma once

#include <map>
#include <vector>

#include "host/extensions/row_language/program.h"

namespace zolt::programs {

class LabelScopes {
 public:
  explicit LabelScopes(std::vector<Statement>& list) : statements(list) {}

  void Open() { scopes.emplace_back(); }
  // These speak of the statement that comes next.
  void Define(const Text& name, std::int32_t label);
  void Mention(const Text& name, std::size_t position);
  // Leaves jumps that mean no label of this block to the one around it, and fails when there is none.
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
  struct Uses {
    std::vector<Definition> definitions;
    std::vector<Jump> jumps;
  };

  void Resolve(const Uses& uses);

  std::vector<Statement>& statements;
  std::vector<std::map<Text, Uses>> scopes;
};

}  // namespace zolt::programs
