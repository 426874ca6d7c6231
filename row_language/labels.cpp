/*
 * Collects the definitions and jumps of each open block by name and, when the block closes, writes
 * labels into the statements that jump. Names that the block doesn't define move on to the
 * enclosing block, and closing the outermost one throws for them. Open() must come before Define()
 * and Mention().
 */
#include "row_language/labels.h"

#include <algorithm>

#include "row_language/lexer.h"

namespace zolt::programs {

void LabelScopes::Define(const Text& name, std::int32_t label) {
  scopes.back()[name].definitions.push_back({statements.size(), label});
}

void LabelScopes::Mention(const Text& name, std::size_t position) {
  scopes.back()[name].jumps.push_back({statements.size(), position});
}

void LabelScopes::Close() {
  std::map<Text, Uses> closing = std::move(scopes.back());
  scopes.pop_back();
  for (auto& [name, uses] : closing) {
    if (!uses.definitions.empty()) {
      Resolve(uses);
    } else if (scopes.empty()) {
      throw CompileError{U"no label \"" + name + U"\" can be reached from here", uses.jumps.front().position};
    } else {
      std::vector<Jump>& outer = scopes.back()[name].jumps;
      // Copies the shorter list, as Resolve() doesn't depend on the order of jumps.
      if (outer.size() < uses.jumps.size()) outer.swap(uses.jumps);
      outer.insert(outer.end(), uses.jumps.begin(), uses.jumps.end());
    }
  }
}

void LabelScopes::Resolve(const Uses& uses) {
  const std::vector<Definition>& definitions = uses.definitions;
  const bool beginsWithJump = std::any_of(uses.jumps.begin(), uses.jumps.end(), [&](const Jump& jump) {
    return jump.statement < definitions.front().statement;
  });
  for (const Jump& jump : uses.jumps) {
    const auto next = std::upper_bound(
        definitions.begin(), definitions.end(), jump.statement,
        [](std::size_t statement, const Definition& definition) { return statement < definition.statement; });
    // With definitions at 2 and 6, a jump at 4 goes back to 2, or on to 6 if there is also a jump
    // at 0.
    const bool takesNext = next == definitions.begin() || (beginsWithJump && next != definitions.end());
    statements[jump.statement].label = takesNext ? next->label : std::prev(next)->label;
  }
}

}  // namespace zolt::programs
