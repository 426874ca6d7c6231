// Analyses formulas that use values from before they run, those of other rows or of a computed column that
// they replace, and formulas that may leave their column without a value.
#include <algorithm>
#include <unordered_set>

#include "row_language/checks/checks.h"

namespace zolt {
namespace {

using namespace programs;

// Finds out whether a variable can be read before it is assigned.
class FirstUse {
 public:
  FirstUse(const Program& itsProgram, const Symbol& itsVariable)
      : program(itsProgram), variable(itsVariable), places(PlacesOfLabels(program)) {
    for (const Node& node : program.tree.nodes) {
      if (Refers(node) || UsesAny(node.arguments)) readers.insert(&node);
    }
  }

  // Follows all paths from the beginning to the first assignment. A result is also read at the end.
  bool IsRead(bool isResult = false) const {
    std::vector<bool> isDone(program.statements.size() + 1);
    isDone.back() = true;
    for (std::vector<std::size_t> open{0}; !open.empty();) {
      const std::size_t place = open.back();
      open.pop_back();
      if (isResult && place == program.statements.size()) return true;
      if (isDone[place]) continue;
      isDone[place] = true;
      const Statement& statement = program.statements[place];
      const Node* const target = statement.target;
      if (readers.contains(statement.value) || (target && UsesAny(target->arguments))) return true;
      if (target && target->kind == Node::Variable && target->symbol == &variable) continue;
      if (statement.kind != Statement::Jump) open.push_back(place + 1);
      if (statement.label != kNone) open.push_back(places[static_cast<std::size_t>(statement.label)]);
    }
    return false;
  }

 private:
  bool Refers(const Node& node) const {
    if (node.kind != Node::Element) return node.kind == Node::Variable && node.symbol == &variable;
    return std::ranges::find(node.array->members, &variable) != node.array->members.end();
  }
  bool UsesAny(const std::array<Node*, 3>& values) const {
    return std::ranges::any_of(values, [&](const Node* value) { return readers.contains(value); });
  }

  const Program& program;
  const Symbol& variable;
  std::unordered_set<const Node*> readers;  // values that depend on the variable
  const std::vector<std::size_t> places;    // of the labels
};

bool ReadsFirst(const AnalyzedText& formula, TextView name) {
  const Symbol* const variable = formula.Parsed().symbols.Find(name);
  return variable && !variable->isRetained && FirstUse(formula.Parsed(), *variable).IsRead();
}

bool EndsEarly(const Program& program) {
  const std::int32_t end = program.statements.back().label;
  return std::ranges::any_of(program.statements, [&](const Statement& each) {
    return each.kind == Statement::Delete || (each.kind == Statement::Jump && each.label == end);
  });
}

}  // namespace

bool MayLeaveUnset(const SourceText& program, TextView variable) {
  const AnalyzedText analysis(program);
  const Symbol* const symbol = analysis.Compiles() ? analysis.Parsed().symbols.Find(variable) : nullptr;
  if (!symbol || symbol->isText || symbol->isRetained) return false;
  for (const Statement& statement : analysis.Parsed().statements) {
    if (statement.kind == Statement::Assign && statement.target->symbol == symbol) return false;
    if (statement.kind != Statement::Assign && statement.kind != Statement::Bind) return true;
  }
  return true;
}

bool UsesOtherRows(const SourceText& program, TextView result) {
  const AnalyzedText analysis(program);
  const Symbol* const value = analysis.Parsed().symbols.Find(result);
  const auto isFromOthers = [&](const Symbol& symbol) {
    const bool mayBeKept = symbol.isRetained && symbol.isAssigned;
    return symbol.isAutomatic || (mayBeKept && FirstUse(analysis.Parsed(), symbol).IsRead(&symbol == value));
  };
  return analysis.Compiles() && std::ranges::any_of(analysis.Parsed().symbols.InOrder(), isFromOthers);
}

OldValues FindUseOfOldValues(const SourceText& formula, const KnownColumn& old) {
  const AnalyzedText alone(formula);
  if (!alone.Compiles()) return OldValues::Unknown;
  if (!ReadsFirst(alone, old.name)) return OldValues::Unused;
  SourceText withOld = formula;
  withOld.columns.push_back(old);
  const AnalyzedText analysis(std::move(withOld));
  const auto converts = [&](const Statement& each) {
    if (each.kind != Statement::Assign ||
        analysis.ColumnOf(*each.target) != &analysis.Source().columns.back())
      return false;
    return each.value->isText != old.isText && !IsMissingLiteral(*each.value);
  };
  const bool isConverted = std::ranges::any_of(analysis.Parsed().statements, converts);
  return analysis.Compiles() && isConverted ? OldValues::Converted : OldValues::Used;
}

bool CanFollow(const SourceText& formula, const SourceText& old, TextView column) {
  const AnalyzedText first(old), second(formula);
  if (!first.Compiles() || !second.Compiles()) return false;
  const Symbol* const value = first.Parsed().symbols.Find(column);
  const auto isShared = [&](const Symbol& each) {
    return each.isAssigned && &each != value && second.Parsed().symbols.Find(each.name);
  };
  return !(value && value->isRetained) && !EndsEarly(first.Parsed()) &&
         std::ranges::none_of(first.Parsed().symbols.InOrder(), isShared);
}

}  // namespace zolt
