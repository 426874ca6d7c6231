// Forward-mode automatic differentiation of row programs.
//
// Every variable that depends on a parameter gets a hidden companion variable, which has its derivative. The
// assignments to the companions precede the assignment to the variable itself, so that they use the same old
// values. This works unchanged with branches, loops, arrays and jumps. Second derivatives are companions of
// companions.
#pragma once

#include <map>
#include <set>
#include <span>
#include <variant>
#include <vector>

#include "row_language/program.h"

namespace zolt::programs {

class Differentiator {
 public:
  explicit Differentiator(Program& source) : program(source) {}

  // See ProgramCompiler::Differentiate. Throws a CompileError if a derivative doesn't exist.
  std::vector<DerivativeEntry> Differentiate(std::span<ProgramSymbol* const> functions,
                                             std::span<ProgramSymbol* const> variables);

 private:
  using Variable = std::variant<Symbol*, Array*>;

  // Identifies a derivative: the original variable and the parameters in ascending order, none for the
  // variable itself.
  struct Origin {
    Variable variable;
    std::vector<std::size_t> parameters;

    auto operator<=>(const Origin&) const = default;
  };

  static Variable TargetOf(const Statement& assignment);
  std::size_t FirstParameter(const Statement& assignment) const;
  Origin OriginOf(Variable variable) const;
  Origin Derived(Variable variable, std::size_t parameter) const;

  bool Depends(Variable variable, std::size_t parameter) const;
  bool Depends(Node& value, std::size_t parameter) const;
  bool AddDependent(const Node& target, std::size_t parameter);
  void FindDependent(std::size_t level);
  // End of the statements whose companions are inserted before the first of them: one assignment or, for
  // second derivatives, all companions that precede an assignment.
  std::size_t EndOfGroup(std::size_t first, std::size_t level) const;
  bool HasLevel(const Statement& statement, std::size_t level) const;
  void AddCompanions(std::size_t level);

  Symbol& CompanionOf(Symbol& symbol, std::size_t parameter);
  Array& CompanionOf(Array& array, std::size_t parameter);
  Statement DerivativeOf(const Statement& assignment, std::size_t parameter);
  // Null stands for zero: a structural zero must not be multiplied by a missing value.
  Node* DerivativeOf(Node& value, std::size_t parameter);
  Node* DerivativeOf(Node& node, const std::map<const Node*, Node*>& known, std::size_t parameter);
  void SetConstant(Symbol& derivative) const;

  Program& program;
  std::vector<const Symbol*> parameters;
  std::size_t levelCount = 0;  // 0, 1 with first derivatives, 2 with second ones
  std::set<Origin> dependent;
  std::map<Origin, Variable> companions;
  std::map<Variable, Origin> origins;  // by companion
};

}  // namespace zolt::programs
