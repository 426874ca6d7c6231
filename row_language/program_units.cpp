#include "row_language/program_units.h"

#include <algorithm>
#include <array>
#include <bit>
#include <utility>

#include "host/api/formats.h"
#include "host/api/missing.h"

namespace zolt::programs {
namespace {

// The units that a number may have: a set, since a variable may get different values. The set of a value that
// is always missing is empty, as that is compatible with all units.
using Units = std::uint8_t;
constexpr Units kPlain = 1, kDays = 2, kSeconds = 4;
constexpr Units kZero = 8;       // where clients convert dates, 0 stands for no date
constexpr Units kMultiple = 16;  // of a date, such as hours; a date minus this isn't a date
constexpr Units kDates = kDays | kSeconds, kOfDates = kDates | kMultiple, kNumbers = kPlain | kZero;

constexpr Units UnitsOf(DateKind kind) { return static_cast<Units>(1 << static_cast<int>(kind)); }
// The kind of dates that all values with these units are.
constexpr DateKind KindOf(Units units) {
  const Units others = units & ~kZero;
  return others == kDays ? DateKind::Dates : others == kSeconds ? DateKind::DateTimes : DateKind::None;
}

struct Value {
  Units units = kPlain;
  const void* column = nullptr;  // a column with that unit

  friend bool operator==(const Value&, const Value&) = default;
};

// A day plus a number of days is a day, the sum of two days isn't.
Value Sum(const Value& a, const Value& b) {
  constexpr Units kAdded = kNumbers | kMultiple;
  const int units = (b.units & kAdded ? a.units : 0) | (a.units & kAdded ? b.units : 0) |
                    (a.units & kDates && b.units & kDates ? kPlain : 0);
  return {static_cast<Units>(units), a.column ? a.column : b.column};
}
Value Difference(const Value& a, Units b) {
  const int units = (b & kNumbers ? a.units : 0) | (a.units && b & kOfDates ? kPlain : 0);
  return {static_cast<Units>(units), a.column};
}
Value Product(Units a, Units b) {
  const int units =
      (a && b && (a | b) & kOfDates ? kMultiple : 0) | (a & kNumbers && b & kNumbers ? kPlain : 0);
  return {static_cast<Units>(units)};
}
// The result of a multiplication by 86400, which converts days to seconds, or of a division, which does the
// opposite.
Value Converted(Units units, Units from, Units to) {
  const int others = units & kDates & ~from ? kMultiple : 0;
  return {static_cast<Units>((units & ~kDates) | (units & from ? to : 0) | others)};
}
bool IsDayInSeconds(const Node& node) { return node.kind == Node::Number && node.number == 86400; }

// Propagates units along the assignments of a program.
class UnitFinder {
 public:
  using LiteralOf = std::function<const Node*(const Node&)>;

  // With `itsLiteralOf`, texts that aren't numbers are dates that will be replaced by their numbers.
  explicit UnitFinder(const Program& itsProgram, LiteralOf itsLiteralOf = {})
      : program(itsProgram), literalOf(std::move(itsLiteralOf)), haveDates(literalOf != nullptr) {
    for (const Symbol& symbol : program.symbols.InOrder()) {
      const bool isVariable = (symbol.isAssigned || symbol.isRetained) && symbol.unit.kind == DateKind::None;
      if (isVariable) variables.emplace(&symbol, Variable{.units = StartOf(symbol)});
    }
  }

  void Find() {
    if (!ReadAll()) return GiveUp();
    // In t = day; y = year(t); t = at; only the first value reaches year(). That matters for variables whose
    // values have different units. If these include dates, a 0 is treated like a missing value.
    for (auto& [symbol, variable] : variables) {
      if (!(variable.units & kDates) || std::has_single_bit(variable.units)) continue;
      variable.place = flow.size();
      flow.push_back(0);
    }
    const std::size_t reaching = static_cast<std::size_t>(program.labelCount) * flow.size();
    if (flow.empty() || reaching > kMostSteps) return;
    atLabels.resize(reaching);
    written.resize(flow.size());
    for (auto& [symbol, variable] : variables) variable.units = StartOf(*symbol);
    if (!ReadAll()) return GiveUp();
    if (haveDates && ConvertMixed() && !ReadAll()) GiveUp();
  }

  ProgramUnit Of(const Symbol& symbol) const {
    const auto found = variables.find(&symbol);
    return found == variables.end() ? ProgramUnit() : found->second.Unit(found->second.units);
  }
  NodeUnits OfNodes() const {
    NodeUnits found;
    for (const auto& [symbol, variable] : variables) {
      const DateKind kind = variable.isInSeconds ? DateKind::DateTimes : KindOf(variable.units);
      if (kind != DateKind::None) found.variables.emplace(symbol, kind);
    }
    for (const auto& [node, value] : values) {
      const DateKind kind = KindOf(value.units);
      if (kind != DateKind::None) found.units.emplace(node, ProgramUnit{kind, value.column});
      if ((value.units & kDates) == kDates) found.mixed.insert(node);
    }
    return found;
  }

 private:
  static constexpr std::size_t kMostSteps = 5'000'000;
  static constexpr std::size_t kNowhere = std::string::npos;

  struct Variable {
    Units units = 0;                       // of all its values
    std::array<const void*, 3> columns{};  // the first one of each kind
    std::size_t place = kNowhere;          // in `flow`, if its values have different units
    bool isInSeconds = false;              // in all rows, since clients convert its days

    ProgramUnit Unit(Units its) const {
      const DateKind kind = KindOf(its);
      return {kind, columns[static_cast<std::size_t>(kind)]};
    }
  };

  // Repeats passes until no units change. Every second pass begins at the end of the program, so that c = b;
  // b = a; a = day; doesn't need a pass for each variable. Returns false if that takes too long.
  bool ReadAll() {
    for (bool isBackward = false; Read(isBackward); isBackward = !isBackward && flow.empty()) {
      if (steps > kMostSteps) return false;
    }
    return true;
  }
  // Treats all variables as plain numbers.
  void GiveUp() {
    variables.clear();
    flow.clear();
    Read(false);
  }

  // Makes one pass over the program. Returns whether the units of any variable have changed.
  bool Read(bool isBackward) {
    hasChanged = false;
    steps += program.tree.nodes.size();
    for (const auto& [symbol, variable] : variables) {
      if (variable.place == kNowhere) continue;
      flow[variable.place] = symbol->isRetained ? variable.units : StartOf(*symbol);
    }
    const std::size_t last = program.statements.size();
    for (std::size_t i = 0; i <= last; ++i) ReadStatement(isBackward ? last - i : i);
    return hasChanged;
  }
  // Reads the nodes of a statement. Those of a clause follow the last statement.
  void ReadStatement(std::size_t index) {
    const auto& nodes = program.tree.nodes;
    const auto& statements = program.statements;
    const std::size_t end = index < statements.size() ? statements[index].nodesEnd : nodes.size();
    for (std::size_t i = index > 0 ? statements[index - 1].nodesEnd : 0; i < end; ++i) Read(nodes[i]);
    if (index == statements.size()) {
      if (!program.hasOutput) WriteRow();
      return;
    }
    const Statement& statement = statements[index];
    if (statement.kind == Statement::Assign) Assign(*statement.target, Of(*statement.value));
    if (flow.empty()) return;
    if (statement.kind == Statement::Output) WriteRow();
    if (statement.kind == Statement::Jump || statement.kind == Statement::JumpIf) Jump(statement.label);
    if (statement.kind == Statement::Jump || statement.kind == Statement::Delete) std::ranges::fill(flow, 0);
    if (statement.kind == Statement::Bind) {
      std::ranges::transform(flow, AtLabel(statement.label), flow.begin(), std::bit_or());
    }
  }
  void Read(const Node& node) {
    Value value = ValueOf(node);
    if (KindOf(value.units) == DateKind::None) value.column = nullptr;
    value == Value() ? (void)values.erase(&node) : (void)values.insert_or_assign(&node, value);
  }

  std::span<Units> AtLabel(std::int32_t label) {
    return std::span(atLabels).subspan(static_cast<std::size_t>(label) * flow.size(), flow.size());
  }
  void Jump(std::int32_t label) {
    const std::span<Units> there = AtLabel(label);
    steps += flow.size();
    for (std::size_t i = 0; i < flow.size(); ++i) {
      hasChanged |= (flow[i] & ~there[i]) != 0;
      there[i] |= flow[i];
    }
  }

  void WriteRow() { std::ranges::transform(flow, written, written.begin(), std::bit_or()); }
  // Variables whose days become those of other variables, as in next = d + 7.
  std::unordered_set<const Symbol*> FindPassed() const {
    std::unordered_set<const Symbol*> passed;
    const auto pass = [&](const Node* value) {
      if (value && value->kind == Node::Variable && Of(*value).units & kDays) passed.insert(value->symbol);
    };
    for (const Node& node : program.tree.nodes) {
      if ((Of(node).units & kDates) == kDays) std::ranges::for_each(node.arguments, pass);
    }
    for (const Statement& statement : program.statements) {
      if (statement.kind == Statement::Assign) pass(statement.value);
    }
    return passed;
  }
  // Finds variables that are written with days in some rows and with seconds in others. Clients convert the
  // days, unless other variables get them. Returns whether any are converted: values that may be either are
  // in seconds then.
  bool ConvertMixed() {
    if (std::ranges::find(program.tree.nodes, Node::Element, &Node::kind) != program.tree.nodes.end())
      return false;
    const std::unordered_set<const Symbol*> passed = FindPassed();
    bool isAny = false;
    for (auto& [symbol, variable] : variables) {
      const bool isMixed = variable.place != kNowhere && (written[variable.place] & ~kZero) == kDates;
      variable.isInSeconds = isMixed && !passed.contains(symbol);
      isAny |= variable.isInSeconds;
    }
    if (!isAny) return false;
    for (auto& [symbol, variable] : variables) variable.units = StartOf(*symbol);
    std::ranges::fill(atLabels, 0);
    return true;
  }

  Value Of(const Node& node) const {
    const auto known = values.find(&node);
    return known == values.end() ? Value() : known->second;
  }

  Value ValueOf(const Node& node) {
    if (node.isText) return {IsDate(node) ? Units() : kPlain};
    if (node.kind == Node::Number) return {UnitsOfNumber(node.number)};
    if (node.kind == Node::Variable) return OfVariable(*node.symbol);
    if (node.kind == Node::Element && haveDates) return OfElements(*node.array);
    if (node.kind != Node::Operation || !node.arguments[0]) return {};
    const Node &first = *node.arguments[0], *const second = node.arguments[1];
    switch (node.opcode) {
      case Opcode::Add: return Sum(Of(first), Of(*second));
      case Opcode::Subtract: return Difference(Of(first), IsDate(*second) ? kDays : Of(*second).units);
      case Opcode::Multiply:
        if (IsDayInSeconds(first)) return Converted(Of(*second).units, kDays, kSeconds);
        if (IsDayInSeconds(*second)) return Converted(Of(first).units, kDays, kSeconds);
        return Product(Of(first).units, Of(*second).units);
      case Opcode::Divide:
        if (IsDayInSeconds(*second)) return Converted(Of(first).units, kSeconds, kDays);
        return Product(Of(first).units, Of(*second).units);
      case Opcode::AddSkipping:  // in mean()
        if (!haveDates) return {};
        [[fallthrough]];
      case Opcode::Minimum:
      case Opcode::Maximum: return Choice(first, *second);
      case Opcode::Copy:
      case Opcode::Truncate:
      case Opcode::Floor:
      case Opcode::Ceiling: return Of(first);
      case Opcode::LookUp: {
        const ProgramUnit unit = program.tree.linkedValues[static_cast<std::size_t>(node.constant)].unit;
        return {UnitsOf(unit.kind), unit.column};
      }
      default: return {};
    }
  }

  Units UnitsOfNumber(double number) const {
    return IsMissing(number) ? Units() : haveDates && number == 0 ? kZero : kPlain;
  }

  // Whether an operand is a date. Clients write day - '2015-01-31' as day - int(20119).
  bool IsDate(const Node& node) const {
    const Node* const literal = haveDates ? literalOf(node) : nullptr;
    if (literal) return !TextToNumber(literal->text);
    return node.opcode == Opcode::Truncate && node.arguments[0]->kind == Node::Number;
  }

  // A number that is compared with days is a day: in max(day, '2015-01-31') the date has already been
  // converted, or will be.
  Value Choice(const Node& first, const Node& second) const {
    const auto takesUnit = [&](const Node& node) {
      return node.kind == Node::Number || (haveDates && node.isText);
    };
    if (takesUnit(first)) return takesUnit(second) ? Value() : Of(second);
    if (takesUnit(second)) return Of(first);
    const Value a = Of(first), b = Of(second);
    const auto units = static_cast<Units>(a.units | b.units);
    // Clients convert dates to seconds where these meet dates with times.
    const bool areConverted = haveDates && (UnitsOf(KindOf(a.units)) | UnitsOf(KindOf(b.units))) == kDates;
    return {static_cast<Units>(areConverted ? units & ~kDays : units), a.column ? a.column : b.column};
  }

  // The units that a variable has before it is assigned a value.
  Units StartOf(const Symbol& symbol) const {
    if (symbol.isInput)
      return symbol.length > 0 ? kPlain : Units();  // a column without values has no type yet
    const auto* const number = symbol.initial ? std::get_if<double>(&*symbol.initial) : nullptr;
    return number ? UnitsOfNumber(*number) : Units();
  }
  Value OfVariable(const Symbol& symbol) const {
    if (symbol.unit.kind != DateKind::None) return {UnitsOf(symbol.unit.kind), symbol.unit.column};
    const auto found = variables.find(&symbol);
    if (found == variables.end()) return {};
    const Variable& variable = found->second;
    int units = variable.place == kNowhere ? variable.units : flow[variable.place] & ~kZero;
    if (variable.isInSeconds && (units & kDates) == kDates) units &= ~kDays;
    return {static_cast<Units>(units), variable.Unit(static_cast<Units>(units)).column};
  }
  Value OfElements(const Array& array) {
    steps += array.members.size();
    Value all{elements[&array]};
    if (!array.initial.empty()) all.units |= kPlain;
    for (const Symbol* const member : array.members) all.units |= OfVariable(*member).units;
    return all;
  }

  void Assign(const Node& target, const Value& value) {
    if (target.kind == Node::Variable) {
      const auto found = variables.find(target.symbol);
      if (found == variables.end()) return;
      Add(found->second, value);
      if (found->second.place != kNowhere) flow[found->second.place] = value.units;
      values.erase(&target);  // it had another value before
      return;
    }
    // Which element gets the value isn't known. Dates in arrays are shown as numbers.
    const Value given = haveDates ? value : Value();
    steps += target.array->members.size();
    for (const Symbol* const member : target.array->members) {
      const auto found = variables.find(member);
      if (found == variables.end()) continue;
      Add(found->second, given);
      if (found->second.place != kNowhere) flow[found->second.place] |= given.units;
    }
    Units& all = elements[target.array];
    hasChanged |= (given.units & ~all) != 0;
    all |= given.units;
  }
  void Add(Variable& variable, const Value& value) {
    hasChanged |= (value.units & ~variable.units) != 0;
    variable.units |= value.units;
    const void*& column = variable.columns[static_cast<std::size_t>(KindOf(value.units))];
    if (!column) column = value.column;
  }

  const Program& program;
  const LiteralOf literalOf;
  const bool haveDates;
  std::unordered_map<const Node*, Value> values;  // without those that are plain numbers
  std::unordered_map<const Symbol*, Variable> variables;
  std::unordered_map<const Array*, Units> elements;  // of values assigned to unknown elements
  // The units that variables with different ones have at the current place, at each label, and in the rows
  // that are written.
  std::vector<Units> flow, atLabels, written;
  std::size_t steps = 0;
  bool hasChanged = false;
};

bool HasDates(const Program& program) {
  const auto hasUnit = [](const auto& column) { return column.unit.kind != DateKind::None; };
  return std::ranges::any_of(program.symbols.InOrder(), hasUnit) ||
         std::ranges::any_of(program.tree.linkedValues, hasUnit);
}

}  // namespace

void FindUnits(Program& program) {
  if (!HasDates(program)) return;
  UnitFinder finder(program);
  finder.Find();
  for (Symbol& symbol : program.symbols.InOrder()) {
    if (symbol.isAssigned && symbol.unit.kind == DateKind::None) symbol.unit = finder.Of(symbol);
  }
}

NodeUnits FindNodeUnits(const Program& program, std::function<const Node*(const Node&)> literalOf) {
  if (!HasDates(program)) return {};
  UnitFinder finder(program, std::move(literalOf));
  finder.Find();
  return finder.OfNodes();
}

}  // namespace zolt::programs
