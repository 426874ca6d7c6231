#include "row_language/program_units.h"

#include <algorithm>
#include <unordered_map>

#include "host/api/formats.h"
#include "host/api/missing.h"

namespace zolt::programs {
namespace {

// Unit of a value. Missing values are compatible with any.
struct Unit {
  enum Kind : std::uint8_t { Any, OfColumn, None } kind = Any;
  ProgramUnit unit{};

  friend bool operator==(const Unit&, const Unit&) = default;
};

constexpr Unit kNoUnit{Unit::None};

// Unit of a value that is either of two.
Unit Common(Unit a, Unit b) {
  if (a.kind == Unit::Any) return b;
  if (b.kind == Unit::Any) return a;
  const bool isSame = a.kind == Unit::OfColumn && b.kind == Unit::OfColumn && a.unit.kind == b.unit.kind;
  return isSame ? a : kNoUnit;
}

// Propagates units along the assignments of a program.
class UnitFinder {
 public:
  // With `itsHaveDates`, texts that aren't numbers are dates that will be replaced by their numbers.
  explicit UnitFinder(const Program& itsProgram, bool itsHaveDates = false)
      : program(itsProgram), haveDates(itsHaveDates) {}

  void Find() {
    // Values may flow back to the beginning of a loop. If that needs more rounds, no variable gets a unit.
    // Units that turn out to be wrong may take some more to disappear.
    constexpr int kMostRounds = 4;
    for (int round = 0; Read(); ++round) {
      hasGivenUp = round >= kMostRounds && (hasNew || round >= 2 * kMostRounds);
      if (hasGivenUp) return (void)Read();
    }
  }
  ProgramUnit Of(const Symbol& variable) { return hasGivenUp ? ProgramUnit() : variables[&variable].unit; }
  NodeUnits OfNodes() const {
    NodeUnits found;
    for (const auto& [node, unit] : units) {
      if (unit.kind == Unit::OfColumn) found.emplace(node, unit.unit);
    }
    return found;
  }

 private:
  // Makes one pass over the program. Returns whether any variable's unit has changed.
  bool Read() {
    hasChanged = hasNew = false;
    auto node = program.tree.nodes.begin();
    std::size_t read = 0;
    for (const Statement& statement : program.statements) {
      for (; read < statement.nodesEnd; ++read, ++node) Read(*node);
      if (statement.kind != Statement::Assign) continue;
      const Node& target = *statement.target;
      if (target.kind == Node::Variable) Merge(*target.symbol, Of(statement.value));
      if (target.kind != Node::Element) continue;
      for (const Symbol* const member : target.array->members) Merge(*member, kNoUnit);
    }
    for (; node != program.tree.nodes.end(); ++node) Read(*node);  // of a clause
    return hasChanged;
  }
  void Read(const Node& node) {
    if (const Unit unit = UnitOf(node); unit != kNoUnit) {
      units[&node] = unit;
    } else if (haveDates || node.kind == Node::Operation) {
      // Otherwise, variables keep the unit that they have before they are assigned others.
      units.erase(&node);
    }
  }

  Unit Of(const Node* node) const {
    const auto known = units.find(node);
    return known == units.end() ? kNoUnit : known->second;
  }

  Unit UnitOf(const Node& node) {
    if (node.isText) return kNoUnit;
    if (node.kind == Node::Number) return IsMissing(node.number) ? Unit() : kNoUnit;
    if (node.kind == Node::Variable) return OfVariable(*node.symbol);
    if (node.kind != Node::Operation) return kNoUnit;
    const Node *const first = node.arguments[0], *const second = node.arguments[1];
    switch (node.opcode) {
      case Opcode::Add: return UnitOfSum(Of(first), Of(second));
      case Opcode::Subtract:
        return Of(second).kind == Unit::OfColumn || IsRounded(*second) || IsDate(*second) ? kNoUnit
                                                                                          : Of(first);
      case Opcode::Minimum:
      case Opcode::Maximum: return UnitOfChoice(UnitAsOperand(*first), UnitAsOperand(*second));
      case Opcode::Copy:
      case Opcode::Truncate:
      case Opcode::Floor:
      case Opcode::Ceiling: return Of(first);
      case Opcode::LookUp: {
        const ProgramUnit unit = program.tree.linkedValues[static_cast<std::size_t>(node.constant)].unit;
        return unit.kind != 0 ? Unit{Unit::OfColumn, unit} : kNoUnit;
      }
      default: return kNoUnit;
    }
  }

  // Clients write day - '2015-01-31' as day - int(20119), which isn't a day.
  static bool IsRounded(const Node& node) {
    return node.opcode == Opcode::Truncate && node.arguments[0]->kind == Node::Number;
  }

  // A number that is compared with days is a day: in max(day, '2015-01-31') the date has already been
  // converted.
  Unit UnitAsOperand(const Node& node) const {
    return node.kind == Node::Number || IsDate(node) ? Unit() : Of(&node);
  }
  bool IsDate(const Node& node) const {
    return haveDates && node.kind == Node::Text && !TextToNumber(node.text);
  }

  // Clients convert dates to the greater unit of those with times.
  Unit UnitOfChoice(Unit a, Unit b) const {
    const bool areDates = haveDates && a.kind == Unit::OfColumn && b.kind == Unit::OfColumn;
    if (areDates) return a.unit.kind > b.unit.kind ? a : b;
    return Common(a, b);
  }

  Unit OfVariable(const Symbol& symbol) {
    if (symbol.unit.kind != 0) return {Unit::OfColumn, symbol.unit};
    return symbol.isAssigned && !hasGivenUp ? variables[&symbol] : kNoUnit;
  }

  // Unit of a sum: a day plus a number of days is a day, the sum of two days isn't.
  static Unit UnitOfSum(Unit a, Unit b) {
    if (a.kind == Unit::OfColumn && b.kind == Unit::OfColumn) return kNoUnit;
    return a.kind == Unit::OfColumn || b.kind == Unit::Any ? a : b.kind == Unit::OfColumn ? b : a;
  }

  void Merge(const Symbol& variable, Unit value) {
    Unit& its = variables[&variable];
    const bool startsAsNumber = variable.initial || variable.start;
    const Unit now = Common(its, startsAsNumber ? kNoUnit : value);
    hasChanged |= now != its;
    hasNew |= now != its && its.kind == Unit::Any;
    its = now;
  }

  const Program& program;
  std::unordered_map<const Node*, Unit> units;  // without those whose unit is None
  std::unordered_map<const Symbol*, Unit> variables;
  const bool haveDates;
  bool hasChanged = false, hasNew = false, hasGivenUp = false;
};

}  // namespace

void FindUnits(Program& program) {
  const auto hasUnit = [](const auto& column) { return column.unit.kind != 0; };
  if (std::ranges::none_of(program.symbols.InOrder(), hasUnit) &&
      std::ranges::none_of(program.tree.linkedValues, hasUnit)) {
    return;
  }
  UnitFinder finder(program);
  finder.Find();
  for (Symbol& symbol : program.symbols.InOrder()) {
    if (symbol.isAssigned && symbol.unit.kind == 0) symbol.unit = finder.Of(symbol);
  }
}

NodeUnits FindNodeUnits(const Program& program) {
  UnitFinder finder(program, true);
  finder.Find();
  return finder.OfNodes();
}

}  // namespace zolt::programs
