#include "row_language/program_emitter.h"

#include <algorithm>
#include <functional>
#include <limits>
#include <map>

#include "row_language/code_analysis.h"
#include "row_language/emitter.h"
#include "row_language/lexer.h"

namespace zolt::programs {
namespace {

// With fewer tests of one variable a jump table isn't faster.
constexpr std::size_t kFewestTests = 4;
constexpr std::size_t kMostStores = 5'000'000;

bool IsConstant(const Node& node, std::vector<Constant>& constants) {
  if (node.kind == Node::Text) constants.emplace_back(node.text);
  if (node.kind == Node::Number) constants.emplace_back(node.number);
  const bool isNegative = node.kind == Node::Operation && node.opcode == Opcode::Negate;
  if (isNegative && node.arguments[0]->kind == Node::Number) {
    constants.emplace_back(operations::Negate(node.arguments[0]->number));
    return true;
  }
  return node.kind == Node::Text || node.kind == Node::Number;
}

class ProgramEmitter {
 public:
  ProgramEmitter(Program& source, Code& target)
      : program(source), code(target), emitter(target, source.tree) {}

  void Run();

 private:
  // Successive tests of one variable, as in `if ... else if ...`.
  struct Chain {
    const Node* variable = nullptr;
    std::vector<std::vector<Constant>> constants;
    std::vector<std::size_t> tests;  // indexes of their statements
  };

  void CacheColumnsOfLoops();
  void AllocateRegisters();
  void AllocateRegisters(Symbol& symbol, bool isCleared);
  void AllocateRegisters(Array& array);
  void AddCapacities(const Statement& assignment);
  std::string TextOf(double number) const;
  void SetInitial(std::int32_t index, bool isText, const Constant& value);
  void EmitVersion(bool withDerivatives);
  void Emit(const Statement& statement, std::vector<Label>& labels);
  void LoadCached();
  void StoreCached();
  void Return(RowProgram::Result result) { emitter.Return(static_cast<std::int32_t>(result)); }
  Chain FindChain(std::size_t test) const;
  bool FindConstants(const Node& condition, const Node*& variable, std::vector<Constant>& constants) const;
  double CapacityOf(const Symbol& variable, bool forText) const;
  Text ExplainOverflow(const Statement& assignment) const;
  Text ExplainNotNumeric(const Node& target) const;
  Label* InvalidValueTarget(const Statement& assignment, const Text& reason, std::vector<Label>& labels);
  void EmitFailures();

  template <typename Body>
  void ForEachSymbol(Body body) {
    for (Symbol& symbol : program.symbols.InOrder()) body(symbol);
    for (Symbol& symbol : program.symbols.Hidden()) body(symbol);
  }

  Program& program;
  Code& code;
  Emitter emitter;
  std::vector<std::size_t> boundAt;  // by label: index of the statement behind its Bind
  // By statement of a test that a Switch replaces: the label of its branch.
  std::map<std::size_t, Label> switched;
  std::vector<const Symbol*> stored;  // cached variables, which are written back at the end of a run
  std::size_t storeCount = 0;
  Label failed;
  std::map<Text, Label> invalidValueLabels;  // by failure message
};

std::string ProgramEmitter::TextOf(double number) const {
  char room[kWholeNumberWidth];
  const bool isCut = program.tree.numberWidth == kNumberWidth;
  const auto convert = isCut ? operations::TextOfNumber : operations::WholeTextOfNumber;
  return std::string(convert(number, {room, sizeof room}));
}

void ProgramEmitter::SetInitial(std::int32_t index, bool isText, const Constant& value) {
  const auto* text = std::get_if<std::string>(&value);
  if (isText) {
    code.initialTexts.push_back({index, text != nullptr ? *text : TextOf(std::get<double>(value))});
  } else {
    code.initialNumbers.push_back(
        {index, text != nullptr ? operations::NumberOfText(*text) : std::get<double>(value)});
  }
}

void ProgramEmitter::AllocateRegisters(Symbol& symbol, bool isCleared) {
  // A retained variable needs a register because its column's address changes with the row, and a text
  // because the program can't read a mark that is stored.
  const bool isMarked = program.tree.marksNoResult && symbol.isText && symbol.isAssigned;
  symbol.isCached = symbol.location != kNone && (symbol.isCached || symbol.isRetained || isMarked);
  const bool needsRegister = symbol.location == kNone || symbol.isCached;
  if (!needsRegister || isCleared == (symbol.isRetained || symbol.isAutomatic)) return;
  if (symbol.isText) {
    symbol.index = code.textRegisters++;
    code.buffers.push_back(static_cast<std::size_t>(symbol.length));
  } else {
    symbol.index = code.numberRegisters++;
  }
  if (symbol.isRetained && symbol.initial) SetInitial(symbol.index, symbol.isText, *symbol.initial);
}

void ProgramEmitter::AllocateRegisters(Array& array) {
  ElementRegisters places;
  places.lower = array.dimensions.size() == 1 ? static_cast<double>(array.dimensions.front().lower) : 0;
  places.count = static_cast<std::int32_t>(array.size);
  if (program.tree.marksNoResult) places.outside = kNoResult;
  array.index = static_cast<std::int32_t>(code.arrays.size());
  if (array.members.empty()) {
    std::int32_t& registers = array.isText ? code.textRegisters : code.numberRegisters;
    array.firstRegister = places.firstRegister = registers;
    registers += places.count;
    if (array.isText)
      code.buffers.resize(static_cast<std::size_t>(registers), static_cast<std::size_t>(array.length));
    if (array.isCompanion) code.initialNumbers.push_back({array.firstRegister, 0, places.count});
    for (std::size_t i = 0; i < array.initial.size(); ++i) {
      SetInitial(array.firstRegister + static_cast<std::int32_t>(i), array.isText, array.initial[i]);
    }
  }
  code.arrays.push_back(std::move(places));
}

// Adds a table of capacities for assignments to an element whose index is computed at run time.
void ProgramEmitter::AddCapacities(const Statement& assignment) {
  if (assignment.kind != Statement::Assign || assignment.target->kind != Node::Element) return;
  Array& array = *assignment.target->array;
  const bool forText = assignment.value->isText;
  const auto capacityOf = [&](const Symbol* member) { return CapacityOf(*member, forText); };
  const bool isDone = array.capacities[forText] != kNone || ExplainOverflow(assignment).empty();
  if (isDone ||
      std::ranges::adjacent_find(array.members, std::not_equal_to(), capacityOf) == array.members.end())
    return;
  const ElementRegisters& members = code.arrays[static_cast<std::size_t>(array.index)];
  ElementRegisters capacities{members.lower, members.count, code.numberRegisters, {}};
  for (const Symbol* const member : array.members)
    code.initialNumbers.push_back({code.numberRegisters++, capacityOf(member)});
  array.capacities[forText] = static_cast<std::int32_t>(code.arrays.size());
  code.arrays.push_back(std::move(capacities));
}

// Keeps number columns of loops in registers: they are loaded before the loop and stored after it. Columns
// that are only read are included up to the first branch in the body, as later ones may not be needed.
void ProgramEmitter::CacheColumnsOfLoops() {
  std::vector<bool> isStart(program.statements.size());
  for (std::size_t i = 0; i < program.statements.size(); ++i) {
    const Statement& statement = program.statements[i];
    const bool isJump = statement.label != kNone && statement.kind != Statement::Bind;
    if (isJump && boundAt[static_cast<std::size_t>(statement.label)] <= i) {
      isStart[boundAt[static_cast<std::size_t>(statement.label)]] = true;
    }
  }
  if (std::ranges::find(isStart, true) == isStart.end()) return;
  for (Symbol& symbol : program.symbols.InOrder()) symbol.isCached |= symbol.isAssigned && !symbol.isText;

  std::size_t node = 0;
  int tests = 0;  // remaining before the first branch in the body
  for (std::size_t i = 0; i < program.statements.size(); ++i) {
    const Statement& statement = program.statements[i];
    if (isStart[i]) tests = 2;
    for (; node < statement.nodesEnd; ++node) {
      Symbol* const symbol = program.tree.nodes[node].symbol;
      if (symbol && symbol->location != kNone && !symbol->isText && tests > 0) symbol->isCached = true;
    }
    if (statement.kind == Statement::JumpIf && tests > 0) --tests;
    if (statement.kind == Statement::Jump) tests = 0;
  }
}

void ProgramEmitter::AllocateRegisters() {
  CacheColumnsOfLoops();
  ForEachSymbol([&](Symbol& symbol) { AllocateRegisters(symbol, true); });
  code.clearedNumbers = code.numberRegisters;
  code.clearedTexts = code.textRegisters;
  ForEachSymbol([&](Symbol& symbol) {
    if (!symbol.isAutomatic) AllocateRegisters(symbol, false);
  });
  for (Array& array : program.symbols.Arrays()) AllocateRegisters(array);
  for (const Statement& statement : program.statements) AddCapacities(statement);
  code.retainedNumbers = code.numberRegisters;
  code.retainedTexts = code.textRegisters;
  // Automatic variables are set by the caller.
  ForEachSymbol([&](Symbol& symbol) {
    if (symbol.isAutomatic) AllocateRegisters(symbol, false);
    code.hasOrder |= symbol.isAutomatic;
  });
  ForEachSymbol([&](const Symbol& symbol) {
    if (symbol.isCached && symbol.isAssigned) stored.push_back(&symbol);
  });
  for (const Array& array : program.symbols.Arrays()) {
    for (const Symbol* member : array.members) {
      code.arrays[static_cast<std::size_t>(array.index)].registers.push_back(member->index);
    }
  }
}

void ProgramEmitter::LoadCached() {
  ForEachSymbol([&](const Symbol& symbol) {
    if (symbol.isCached && !symbol.isRetained && !symbol.start) emitter.Load(symbol);
  });
}

// Each `output` and `delete` statement repeats these stores.
void ProgramEmitter::StoreCached() {
  storeCount += stored.size();
  if (storeCount > kMostStores)
    throw CompileError{U"there are too many \"output\" and \"delete\" statements"};
  for (const Symbol* symbol : stored) emitter.Store(*symbol);
}

// Finds the constants of `v = 1`, `v in (1 2)` and of such conditions joined by `or`, if all are about one
// variable.
bool ProgramEmitter::FindConstants(const Node& condition, const Node*& variable,
                                   std::vector<Constant>& constants) const {
  const auto isVariable = [&](const Node* node) {
    if (node->kind != Node::Variable || (variable != nullptr && variable->symbol != node->symbol))
      return false;
    variable = node;
    return true;
  };
  const Node* node = &condition;
  for (; node->kind == Node::Or; node = node->arguments[0]) {
    if (node->arguments[1]->kind == Node::Or || !FindConstants(*node->arguments[1], variable, constants))
      return false;
  }
  if (node->kind != Node::Operation) return false;
  const Node* first = node->arguments[0];
  const Node* second = node->arguments[1];
  if (node->opcode == Opcode::IsEqual) {
    if (!(isVariable(first) && IsConstant(*second, constants)) &&
        !(isVariable(second) && IsConstant(*first, constants))) {
      return false;
    }
  } else if (node->opcode == Opcode::IsAmongNumbers && isVariable(first)) {
    const std::vector<Constant>& list = program.tree.lists[static_cast<std::size_t>(node->constant)];
    constants.insert(constants.end(), list.begin(), list.end());
  } else {
    return false;
  }
  // A text is compared with a number numerically, which tables of texts don't support.
  return !variable->isText || std::all_of(constants.begin(), constants.end(), [](const Constant& constant) {
    return std::holds_alternative<std::string>(constant);
  });
}

ProgramEmitter::Chain ProgramEmitter::FindChain(std::size_t test) const {
  Chain chain;
  for (std::size_t at = test; at < program.statements.size();) {
    const Statement& statement = program.statements[at];
    std::vector<Constant> constants;
    if (statement.kind != Statement::JumpIf || statement.sense ||
        !FindConstants(*statement.value, chain.variable, constants)) {
      break;
    }
    chain.tests.push_back(at);
    chain.constants.push_back(std::move(constants));
    at = boundAt[static_cast<std::size_t>(statement.label)];
    while (at < program.statements.size() && program.statements[at].kind == Statement::Bind) ++at;
  }
  return chain;
}

// Longest value, in bytes, that a variable accepts: unlimited if longer ones are truncated. Updates don't cut
// texts, since rows would lose them.
double ProgramEmitter::CapacityOf(const Symbol& variable, bool forText) const {
  const bool isCut = forText && (program.cutsTexts || (variable.isDeclared && !program.tree.marksNoResult));
  return isCut ? std::numeric_limits<double>::infinity() : variable.length;
}

// Returns the message for an assignment whose value may be too long for a variable, or an empty text.
Text ProgramEmitter::ExplainOverflow(const Statement& assignment) const {
  const Node &target = *assignment.target, &value = *assignment.value;
  if (!target.isText) return {};
  const std::vector<Symbol*> targets = target.symbol ? std::vector{target.symbol} : target.array->members;
  if (targets.empty()) {
    const bool hasRoom = value.isText || TextLength(value) <= target.length;
    return hasRoom ? Text()
                   : U"A number is too long for the text elements of an array. To enlarge them, write their "
                     U"length after \"$\", as in \"array names{3} $20 _temporary_;\".";
  }
  const auto tooShort = std::ranges::find_if(targets, [&](const Symbol* variable) {
    return TextLength(value) > CapacityOf(*variable, value.isText);
  });
  if (tooShort == targets.end()) return {};
  const Symbol& variable = **tooShort;
  const TextView ofArray = target.symbol ? U"" : U"an element of an array, such as ";
  Text reason = U"A value doesn't fit into " + Text(ofArray) + U'"' + variable.name + U"\", which holds " +
                FromAscii(std::to_string(variable.length)) + (variable.length == 1 ? U" byte." : U" bytes.");
  const bool isColumn = variable.isInput;
  if (!isColumn)
    reason += U" To enlarge it, begin the program with \"length " + variable.name + U" $5000;\".";
  return reason;
}

// The failure message for texts that are used as numbers but aren't any, which would clear a column. Empty if
// the target isn't a column, so that programs can test the result.
Text ProgramEmitter::ExplainNotNumeric(const Node& target) const {
  if (program.cutsTexts) return {};
  const std::vector<Symbol*> targets = target.symbol ? std::vector{target.symbol} : target.array->members;
  const auto column = std::ranges::find_if(targets, &Symbol::isInput);
  if (column == targets.end()) return {};
  if (target.isText) {
    return U"Arithmetic for column \"" + (*column)->name +
           U"\" uses a text that isn't a number. To concatenate texts, use \"||\".";
  }
  return U"A text that isn't a number can't be stored in the numeric column \"" + (*column)->name + U"\".";
}

// The target of the jump for values that can't be assigned for this reason, or null without a reason.
Label* ProgramEmitter::InvalidValueTarget(const Statement& assignment, const Text& reason,
                                          std::vector<Label>& labels) {
  if (reason.empty()) return nullptr;
  return assignment.label == kNone ? &invalidValueLabels[reason]
                                   : &labels[static_cast<std::size_t>(assignment.label)];
}

void ProgramEmitter::EmitFailures() {
  emitter.Bind(failed);
  Return(RowProgram::Result::Error);
  for (auto& [reason, label] : invalidValueLabels) {
    if (label.jumps.empty()) continue;
    emitter.Bind(label);
    emitter.Return(kFirstMessage + static_cast<std::int32_t>(code.failureMessages.size()));
    code.failureMessages.push_back(reason);
  }
}

void ProgramEmitter::Emit(const Statement& statement, std::vector<Label>& labels) {
  Label* label = statement.label == kNone ? nullptr : &labels[static_cast<std::size_t>(statement.label)];
  switch (statement.kind) {
    case Statement::Assign:
      return emitter.Assign(statement, label ? *label : failed,
                            InvalidValueTarget(statement, ExplainOverflow(statement), labels),
                            InvalidValueTarget(statement, ExplainNotNumeric(*statement.target), labels));
    case Statement::Clear: return emitter.Clear(*statement.target);
    case Statement::JumpIf: return emitter.JumpIf(*statement.value, statement.sense, *label);
    case Statement::Jump: return emitter.Jump(*label);
    case Statement::Bind: return emitter.Bind(*label);
    case Statement::Put: return emitter.Put(*statement.value);
    case Statement::Output: StoreCached(); return emitter.Output();
    case Statement::Delete: StoreCached(); return Return(RowProgram::Result::Delete);
  }
}

void ProgramEmitter::EmitVersion(bool withDerivatives) {
  ForEachSymbol([&](const Symbol& symbol) {
    const bool isNeeded = withDerivatives || symbol.kind == ProgramSymbol::Variable;
    if (symbol.start && !symbol.isRetained && isNeeded) emitter.Start(symbol);
  });
  LoadCached();

  std::vector<Label> labels(static_cast<std::size_t>(program.labelCount));
  for (std::size_t i = 0; i < program.statements.size(); ++i) {
    const Statement& statement = program.statements[i];
    if (statement.isDerivative && !withDerivatives) continue;
    if (statement.value) program.tree.numberWidth = statement.value->numberWidth;
    // An assignment shares values with the statements for its derivatives.
    if (i == 0 || !program.statements[i - 1].isDerivative || !withDerivatives) emitter.StartStatement();
    if (const auto known = switched.find(i); known != switched.end()) {
      Emit(statement, labels);  // for jumps from elsewhere, where the variable may have another value
      emitter.Bind(known->second);
      switched.erase(known);
      continue;
    }
    const Chain chain = FindChain(i);
    if (chain.tests.size() < kFewestTests) {
      Emit(statement, labels);
      continue;
    }
    std::vector<Label*> targets;
    for (const std::size_t test : chain.tests) targets.push_back(&switched[test]);
    targets.push_back(&labels[static_cast<std::size_t>(program.statements[chain.tests.back()].label)]);
    emitter.Switch(*chain.variable, chain.constants, targets);
    emitter.Bind(switched[i]);
    switched.erase(i);
  }
  StoreCached();
  Return(RowProgram::Result::Normal);
}

void ProgramEmitter::Run() {
  boundAt.resize(static_cast<std::size_t>(program.labelCount));
  for (std::size_t i = 0; i < program.statements.size(); ++i) {
    if (program.statements[i].kind == Statement::Bind) {
      boundAt[static_cast<std::size_t>(program.statements[i].label)] = i + 1;
    }
  }
  AllocateRegisters();
  EmitVersion(false);
  const bool hasDerivatives = std::any_of(program.statements.begin(), program.statements.end(),
                                          [](const Statement& statement) { return statement.isDerivative; });
  if (hasDerivatives) {
    code.derivativesStart = code.instructions.size();
    emitter.StartStatement();
    EmitVersion(true);
  }
  EmitFailures();
  emitter.Finish();
  code.carriesValues = MayReadEarlierValues(code);
  code.hasOrder |= code.carriesValues;
}

}  // namespace

void EmitProgram(Program& program, Code& code) { ProgramEmitter(program, code).Run(); }

}  // namespace zolt::programs
