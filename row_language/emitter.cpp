/*
 * Translates expression trees and single assignments into register instructions, which it appends
 * to a shared Code. Emit walks an expression, Prepare collects and converts its operands, and
 * Finish folds the operation if they are all constant or appends an instruction otherwise; JumpIf
 * does the same for conditions, ending in a jump. An operand's sign carries meaning: values that
 * aren't constants have indices from 0 up, and constants have the complement of their position.
 * Registers and text buffers are recycled, so StartStatement must separate statements, and the
 * public Finish must come last to resolve the jumps.
 */
#include "row_language/emitter.h"

#include <algorithm>
#include <utility>

#include "row_language/lexer.h"

namespace zolt::programs {
namespace {

// A few characters of a source, such as a format, can create a constant of thousands of bytes.
constexpr std::size_t kMostFoldedBytes = 64 << 20;

// Returns the argument itself if there is no such variant, which FuseLoad takes as the sign that
// it can't fuse.
Opcode CellVariant(Opcode comparison) {
  switch (comparison) {
    case Opcode::IsEqual: return Opcode::IsCellEqual;
    case Opcode::IsUnequal: return Opcode::IsCellUnequal;
    case Opcode::IsLess: return Opcode::IsCellLess;
    case Opcode::IsLessOrEqual: return Opcode::IsCellLessOrEqual;
    case Opcode::IsGreater: return Opcode::IsCellGreater;
    case Opcode::IsGreaterOrEqual: return Opcode::IsCellGreaterOrEqual;
    default: return comparison;
  }
}

bool IsTest(const Node* node) {
  return node->kind == Node::Operation && SignatureOf(node->opcode).result == OperandKind::None;
}

// The operands of a chain such as `a and b and c`, which nests on its left side.
std::vector<const Node*> PartsOf(const Node& chain) {
  std::vector<const Node*> parts;
  const Node* node = &chain;
  // Collects the right operands from the last to the first, then the leftmost one, hence the
  // reversal. A nested chain of the other kind remains a single part.
  for (; node->kind == chain.kind; node = node->arguments[0]) parts.push_back(node->arguments[1]);
  parts.push_back(node);
  std::reverse(parts.begin(), parts.end());
  return parts;
}

// Operands of an operation that is evaluated at compile time.
struct ConstantFrame {
  const Code& code;
  // Scratch space for an operation that builds a text. The result may point into it, so it has to
  // live until ConstantOf has stored the text.
  std::vector<char>& room;

  template <typename T>
  decltype(auto) Operand(std::int32_t operand) const {
    constexpr OperandKind kKind = KindOf<T>();
    const auto index = static_cast<std::size_t>(operand);
    if constexpr (kKind == OperandKind::Number) {
      // Operand -1 is constant 0 and operand -3 is constant 2: the complement undoes the one that
      // ConstantOf applied.
      return code.numbers[~index];
    } else if constexpr (kKind == OperandKind::Text) {
      return code.texts[~index];
    } else if constexpr (kKind == OperandKind::Buffer) {
      room.resize(code.buffers[index]);
      return Buffer{room.data(), room.size()};
    } else if constexpr (kKind == OperandKind::Cell) {
      return Cell{};  // cells are never constant
    } else {
      return code.Shared<T>(index);
    }
  }
};

// All constants of a list have the same type.
bool HoldsText(const std::vector<Constant>& list) { return std::holds_alternative<std::string>(list[0]); }

// A list of texts can end up in a number table if the value compared with it is a number. Its
// constants are then converted like text operands.
double NumberOf(const Constant& constant) {
  const auto* text = std::get_if<std::string>(&constant);
  return text != nullptr ? operations::NumberOfText(*text) : std::get<double>(constant);
}

void AddTo(NumberTable& table, const Constant& constant, int value) { table.Add(NumberOf(constant), value); }
void AddTo(TextTable& table, const Constant& constant, int value) {
  table.Add(std::get<std::string>(constant), value);
}

// Adds a table that maps each constant to the index of its list.
template <typename Table>
std::int32_t AddTable(std::span<const std::vector<Constant>> lists, std::deque<Table>& tables) {
  // All lists share one table, and the value stored with a constant is its list's index. For a
  // membership test there is a single list, so each constant maps to 0.
  Table& table = tables.emplace_back();
  for (std::size_t i = 0; i < lists.size(); ++i) {
    for (const Constant& constant : lists[i]) AddTo(table, constant, static_cast<int>(i));
  }
  table.Finish();
  return static_cast<std::int32_t>(tables.size()) - 1;
}

}  // namespace

Emitter::Emitter(Code& target, const Tree& source) : code(target), tree(source) {
  // Operands that denote linked values are node constants, passed on unchanged, so the code needs
  // the linked values in the tree's order.
  code.linkedValues = tree.linkedValues;
}

void Emitter::Bind(Label& label) {
  label.address = static_cast<std::int32_t>(code.instructions.size());
  // From here on, a jump can arrive without having run the preceding instruction. FuseLoad and Set
  // compare this position with the end of the code before they remove or redirect that
  // instruction.
  lastBound = code.instructions.size();
  for (const std::size_t jump : label.jumps) code.instructions[jump].result = label.address;
}

void Emitter::Append(Instruction jump, Label& target) {
  jump.result = target.address;
  // The position is recorded before Add, when the size is still the index that the jump is about
  // to get.
  if (target.address < 0) target.jumps.push_back(code.instructions.size());
  Add(jump);
}

void Emitter::Finish() {
  // A label bound at the very end has the address after the last instruction. This Return gives
  // such jumps something to land on and keeps the lookups below in range.
  Return(0);
  CheckSize(code);
  std::vector<Instruction>& instructions = code.instructions;
  const auto at = [&](std::int32_t place) -> Instruction& {
    return instructions[static_cast<std::size_t>(place)];
  };
  // Jump threading: a jump to a jump leads to the latter's target, which is always further on.
  for (auto it = instructions.rbegin(); it != instructions.rend(); ++it) {
    // Going from the end to the start means that later jumps are already final, so one pass
    // shortens whole chains. If 2 leads to a Jump at 5 and that to a Jump at 9 with target 20,
    // then 9 is settled first, 5 gets 20, and so does 2.
    if (IsJump(it->opcode) && at(it->result).opcode == Opcode::Jump) it->result = at(it->result).result;
  }
  // Marks the instructions that can be reached from elsewhere than the line above. This follows
  // the threading, so that a jump marks its final target and not the one it now bypasses.
  for (std::size_t i = 0; i < instructions.size(); ++i) {
    const Instruction& instruction = instructions[i];
    if (IsJump(instruction.opcode) || instruction.opcode == Opcode::JumpBack) {
      at(instruction.result).isJoin = true;
    }
    // The jumps that follow a Switch are its targets too, although no result field refers to them.
    // For a Switch at 10 with three targets, they are 11, 12 and 13.
    const bool isSwitch = instruction.opcode == Opcode::Switch || instruction.opcode == Opcode::SwitchText;
    for (std::int32_t jump = 0; isSwitch && jump < instruction.operands[2]; ++jump)
      instructions[i + 1 + jump].isJoin = true;
  }
}

void Emitter::JumpIf(const Node& condition, bool sense, Label& target) {
  const Node* node = &condition;
  // A negation costs no instruction, since it merely swaps the outcome that jumps.
  for (; node->kind == Node::Not; node = node->arguments[0]) sense = !sense;

  if (node->kind == Node::And || node->kind == Node::Or) {
    // One true operand decides `or`, one false operand `and`.
    const bool deciding = node->kind == Node::Or;
    std::vector<const Node*> parts = PartsOf(*node);
    const Node* last = parts.back();
    parts.pop_back();
    Label end;
    // For `a and b` with sense false, both parts jump to the target when false. With sense true, a
    // false `a` skips to the end and only `b` can jump to the target, when it is true.
    for (const Node* part : parts) JumpIf(*part, deciding, deciding == sense ? target : end);
    JumpIf(*last, sense, target);
    Bind(end);
    return;
  }

  // Fusing has to precede JumpOf, because CellVariant knows the plain comparisons and not their
  // jumping forms.
  PendingInstruction test = PrepareTest(*node);
  FuseLoad(test);
  test.instruction.opcode = JumpOf(test.instruction.opcode);
  test.instruction.sense = sense;
  Release(test.values);
  Append(test.instruction, target);
}

Emitter::PendingInstruction Emitter::PrepareTest(const Node& node) {
  if (IsTest(&node)) return Prepare(node, Emit(*node.arguments[0]));
  // Anything that isn't a comparison or similar test is computed first and then tested for truth,
  // with a separate opcode for texts.
  const Value value = Emit(node);
  const Opcode test = value.isText ? Opcode::IsTextTrue : Opcode::IsTrue;
  return {Instruction(test, 0, {value.index}), {value}};
}

// Peephole optimization: a column that has just been loaded only to be compared with a constant is compared
// in place.
void Emitter::FuseLoad(PendingInstruction& test) {
  Instruction& comparison = test.instruction;
  const Opcode variant = CellVariant(comparison.opcode);
  // The second operand must be a constant, which has a negative index. The first must be
  // temporary: the register of a shared value has later users, so its Load must stay.
  if (variant == comparison.opcode || comparison.operands[1] >= 0 || !test.values[0].isTemporary) return;
  // If a label was bound after the Load, other paths arrive at the comparison without passing the
  // Load, so the two can't be merged.
  const bool isNew = lastBound != code.instructions.size();
  if (!isNew || code.instructions.back().opcode != Opcode::Load) return;
  comparison.opcode = variant;
  // The operand changes from a register to the location that the Load read. With x at location 3,
  // loading it to a register and comparing that with 5 becomes one comparison of location 3 with
  // 5.
  comparison.operands[0] = code.instructions.back().operands[0];
  code.instructions.pop_back();
}

// Iterates over left operands, since sums and concatenations may have thousands of them.
Emitter::Value Emitter::Emit(const Node& node) {
  std::vector<const Node*> operations;
  const Node* next = &node;
  // Collects the operations from the outermost inwards and stops at a leaf or at a node whose
  // value is already in a register.
  for (; next->kind == Node::Operation && !sharedValues.contains(next); next = next->arguments[0]) {
    operations.push_back(next);
  }
  // The map keeps the original flag so that StartStatement can free the register, while users get
  // a value that isn't temporary. Otherwise the first user would release a register that others
  // still read.
  const auto keep = [&](const Node& owner, Value value) {
    if (!owner.isShared) return value;
    sharedValues[&owner] = value;
    value.isTemporary = false;
    return value;
  };
  // Tests may use texts that aren't numbers, because their results aren't missing.
  const auto test = std::ranges::find_if(operations, IsTest);
  // Finds the outermost test and turns the jump off for all that is below it. In `(a < b) + c`, it
  // is off for `a` and `b`, and on again for `c` and the sum.
  Label* const outer = test == operations.end() ? notNumeric : std::exchange(notNumeric, nullptr);
  const auto known = sharedValues.find(next);
  Value value = known != sharedValues.end() ? known->second : keep(*next, EmitLeaf(*next));
  if (known != sharedValues.end()) value.isTemporary = false;
  for (auto it = operations.end(); it != operations.begin();) {
    const Node& operation = **--it;
    value = keep(operation, Finish(Prepare(operation, value)));
    if (it == test) notNumeric = outer;
  }
  return value;
}

Emitter::Value Emitter::EmitLeaf(const Node& node) {
  switch (node.kind) {
    case Node::Number: return ConstantOf(node.number);
    case Node::Text: return ConstantOf(Slice(node.text));
    case Node::Variable: return EmitVariable(*node.symbol);
    case Node::Element: return EmitElement(node);
    // Only `not`, `and` and `or` get here: Emit handles operations itself, or finds their shared
    // values.
    default: return EmitTruth(node);
  }
}

Emitter::Value Emitter::EmitVariable(const Symbol& symbol) {
  // A variable with a register is used in place and isn't temporary, so that Release can't hand
  // its register to another value.
  if (symbol.index != kNone) return {symbol.index, symbol.isText, false};
  const Value value = NewRegister(symbol.isText);
  Add(symbol.isText ? Opcode::LoadText : Opcode::Load, value.index, {symbol.location});
  return value;
}

Emitter::Value Emitter::EmitElement(const Node& node) {
  const Array& array = *node.array;
  // A null argument means that the index is known, so the element is addressed directly: the
  // elements lie in consecutive registers.
  if (node.arguments[0] == nullptr) return {array.firstRegister + node.constant, array.isText, false};
  const Value index = Convert(Emit(*node.arguments[0]), false);
  const Value value = NewRegister(array.isText);
  Add(array.isText ? Opcode::TextElement : Opcode::Element, value.index, {array.index, index.index});
  Release({index});
  return value;
}

void Emitter::Set(std::int32_t variable, bool isText, Value value) {
  value = Convert(value, isText);
  if (isText) {
    // The characters may lie in a buffer that the next statement hands out again, so a text needs
    // more than the plain Copy that does for numbers.
    Add(Opcode::KeepText, variable, {value.index, variable});
  } else if (value.isTemporary && lastBound != code.instructions.size()) {
    // For `x = a + b`, the sum goes straight to x and no Copy is needed. A truth value doesn't get
    // here: its label was just bound, and redirecting the last Copy would change only one of its
    // two branches.
    code.instructions.back().result = variable;  // the last instruction has computed the value
  } else {
    Add(Opcode::Copy, variable, {value.index});
  }
  Release({value});
}

void Emitter::Set(const Symbol& variable, Value value) {
  if (variable.index != kNone) return Set(variable.index, variable.isText, value);
  const Value stored = Convert(value, variable.isText);
  Add(variable.isText ? Opcode::StoreText : Opcode::Store, 0, {variable.location, stored.index});
  Release({stored});
}

void Emitter::Clear(const Node& variable) {
  Set(*variable.symbol, variable.symbol->isText ? ConstantOf(Slice()) : ConstantOf(kMissing));
}

void Emitter::Assign(const Statement& assignment, Label& outside, Label* tooLong, Label* notNumber) {
  const Node &target = *assignment.target, &value = *assignment.value;
  // In effect only while the value is computed and converted. It is reset below, so a text index
  // that isn't a number doesn't jump to `notNumber`.
  notNumeric = notNumber;
  Value given = Emit(value);
  if (!target.isText) given = Convert(given, false);
  if (assignment.isWritten) given = Mark(given, value);
  notNumeric = nullptr;
  // Elements can have individual capacities, held in another array that is chosen by whether the
  // value is a text. Without one, the fixed length of the target applies.
  const std::int32_t capacities =
      tooLong && target.kind == Node::Element ? target.array->capacities[value.isText] : kNone;
  if (tooLong && capacities == kNone) {
    // The length is tested on the text form, even of a number, and before anything is stored.
    given = Convert(given, true);
    const Value capacity = ConstantOf(static_cast<double>(target.length));
    Append(Instruction(JumpOf(Opcode::IsLonger), 0, {given.index, capacity.index}), *tooLong);
  }
  if (target.kind == Node::Variable) return Set(*target.symbol, given);
  const Array& array = *target.array;
  if (target.arguments[0] == nullptr) return Set(array.firstRegister + target.constant, array.isText, given);
  const Value stored = Convert(given, array.isText);
  const Value index = Convert(Emit(*target.arguments[0]), false);
  const Opcode test = array.isText ? Opcode::SetTextElement : Opcode::SetElement;
  Instruction jump(JumpOf(test), 0, {array.index, index.index, stored.index});
  // The jump is taken when the element could not be set.
  jump.sense = false;
  Append(jump, outside);
  if (capacities != kNone) {  // the element exists, or the jump above would have been taken
    const Value capacity = NewRegister(false);
    Add(Opcode::Element, capacity.index, {capacities, index.index});
    Append(Instruction(JumpOf(Opcode::IsLonger), 0, {stored.index, capacity.index}), *tooLong);
    Release({capacity});
  }
  Release({stored, index});
}

void Emitter::Put(const Node& line) {
  const Value text = Convert(Emit(line), true);
  Add(Opcode::Put, 0, {text.index});
  Release({text});
}

void Emitter::Start(const Symbol& symbol) {
  // The start value must be present, as it is read without a test. Copy and Store are the opcodes
  // for numbers, so this doesn't suit text symbols.
  const std::int32_t value = ConstantOf(*symbol.start).index;
  if (symbol.index != kNone) {
    Add(Opcode::Copy, symbol.index, {value});
  } else {
    Add(Opcode::Store, 0, {symbol.location, value});
  }
}

void Emitter::StartStatement() {
  // Shared values kept their registers for the whole statement. Those that are variables or
  // constants aren't temporary, and Release ignores them.
  for (const auto& [node, value] : sharedValues) Release({value});
  sharedValues.clear();
  // Buffers below this number keep their texts across statements; the others are handed out again
  // from here.
  nextBuffer = static_cast<std::size_t>(code.retainedTexts);
}

void Emitter::Load(const Symbol& symbol) {
  Add(symbol.isText ? Opcode::LoadText : Opcode::Load, symbol.index, {symbol.location});
}

void Emitter::Store(const Symbol& symbol) {
  const Opcode ofText = tree.marksNoResult ? Opcode::StoreMarkedText : Opcode::StoreText;
  Add(symbol.isText ? ofText : Opcode::Store, 0, {symbol.location, symbol.index});
}

void Emitter::Switch(const Node& variable, const std::vector<std::vector<Constant>>& constants,
                     const std::vector<Label*>& targets) {
  const Value value = EmitVariable(*variable.symbol);
  const std::int32_t table =
      value.isText ? AddTable(constants, code.textTables) : AddTable(constants, code.numberTables);
  Add(value.isText ? Opcode::SwitchText : Opcode::Switch, 0,
      {value.index, table, static_cast<std::int32_t>(targets.size())});
  Release({value});
  // The default comes first, directly after the Switch, then one jump per list in order: with the
  // Switch at 10, the default is at 11, list 0 at 12 and list 1 at 13. Each Jump adds exactly one
  // instruction, and nothing may come between them.
  Jump(*targets.back());
  for (std::size_t i = 0; i + 1 < targets.size(); ++i) Jump(*targets[i]);
}

Emitter::Value Emitter::EmitTruth(const Node& node) {
  Label isFalse, end;
  // A truth value is 1 or 0 and not missing, so texts that aren't numbers don't abort the
  // calculation here.
  Label* const outer = std::exchange(notNumeric, nullptr);
  JumpIf(node, false, isFalse);
  notNumeric = outer;
  // Both branches below write to this one register, so the result is in the same place whichever
  // way the condition goes.
  const Value result = NewRegister(false);
  const auto set = [&](double truth) { Add(Opcode::Copy, result.index, {ConstantOf(truth).index}); };
  set(1);
  Jump(end);
  Bind(isFalse);
  set(0);
  Bind(end);
  return result;
}

Emitter::PendingInstruction Emitter::Prepare(const Node& node, Value first) {
  PendingInstruction result{Instruction(node.opcode), {first}};
  // The caller has already computed the first operand, which lets Emit handle long left-nested
  // chains without recursion. A null argument ends the operands.
  for (std::size_t i = 1; i < node.arguments.size() && node.arguments[i] != nullptr; ++i) {
    result.values.push_back(Emit(*node.arguments[i]));
  }
  // Texts are compared as texts only if all operands are texts. If just one is a number, the
  // others are converted to numbers where the signature asks for them.
  const bool areTexts =
      std::all_of(result.values.begin(), result.values.end(), [](Value v) { return v.isText; });
  if (areTexts) result.instruction.opcode = TextVariant(node.opcode);
  if (areTexts && node.opcode == Opcode::IsAmongNumbers && HoldsText(ListOf(node))) {
    result.instruction.opcode = Opcode::IsAmongTexts;
  }

  const Signature& signature = SignatureOf(result.instruction.opcode);
  // Counts the operands that come from expressions, while `i` also counts buffers, tables and
  // fields, which have no entry in `values`.
  std::size_t value = 0;
  for (std::size_t i = 0; i < signature.operands.size(); ++i) {
    std::int32_t& operand = result.instruction.operands[i];
    switch (signature.operands[i]) {
      case OperandKind::Number:
      case OperandKind::Text: {
        Value& given = result.values[value];
        const bool toText = signature.operands[i] == OperandKind::Text;
        given = Convert(toText ? Mark(given, *node.arguments[value]) : given, toText);
        ++value;
        operand = given.index;
        break;
      }
      case OperandKind::Buffer: operand = BufferFor(node, result.values[0]); break;
      case OperandKind::Field:
        operand = static_cast<std::int32_t>(code.fields.size());
        code.fields.push_back({tree.formats[static_cast<std::size_t>(node.constant)],
                               static_cast<std::size_t>(node.length), static_cast<std::size_t>(node.number)});
        break;
      case OperandKind::LinkedValue: operand = node.constant; break;
      case OperandKind::NumberTable: operand = AddTable({&ListOf(node), 1}, code.numberTables); break;
      case OperandKind::TextTable: operand = AddTable({&ListOf(node), 1}, code.textTables); break;
      default: break;
    }
  }
  return result;
}

Emitter::Value Emitter::Finish(const PendingInstruction& prepared) {
  // Constants have negative indices, so the signs alone tell whether the operation can be
  // evaluated now.
  const bool isConstant =
      std::all_of(prepared.values.begin(), prepared.values.end(), [](Value v) { return v.index < 0; });
  if (isConstant) {
    const Value folded = Fold(prepared.instruction);
    // Counts every folded text, including intermediate ones and repeated ones that ConstantOf
    // stores once. The limit thus also stops long chains of growing constants.
    if (folded.isText) foldedBytes += code.texts[static_cast<std::size_t>(~folded.index)].size();
    if (foldedBytes > kMostFoldedBytes) throw CompileError{U"the constant texts need more than 64 MiB"};
    return folded;
  }
  Instruction instruction = prepared.instruction;
  const Signature& signature = SignatureOf(instruction.opcode);
  // Taken before the operands are released, so that the result doesn't get the register of one of
  // them.
  Value result = NewRegister(signature.result == OperandKind::Text);
  const auto* buffer = std::find(signature.operands.begin(), signature.operands.end(), OperandKind::Buffer);
  // Remembers where the text lies, so that a following concatenation can append to it in
  // BufferFor.
  if (buffer != signature.operands.end())
    result.buffer = instruction.operands[buffer - signature.operands.begin()];
  instruction.result = result.index;
  Release(prepared.values);
  Add(instruction);
  return result;
}

Emitter::Value Emitter::Convert(Value value, bool toText) {
  if (value.isText == toText) return value;
  // The test precedes the conversion, since the original text is needed to tell one that isn't a
  // number from a missing one.
  if (notNumeric && !toText) Append(Instruction(JumpOf(Opcode::IsNotNumeric), 0, {value.index}), *notNumeric);
  const Opcode ofNumber = tree.numberWidth == kNumberWidth ? Opcode::TextOfNumber : Opcode::WholeTextOfNumber;
  PendingInstruction conversion{Instruction(toText ? ofNumber : Opcode::NumberOfText), {value}};
  conversion.instruction.operands[0] = value.index;
  if (toText) conversion.instruction.operands[1] = NewBuffer(tree.numberWidth);
  // For a constant, this folds: the number 5 becomes a text constant without any instruction.
  return Finish(conversion);
}

// Tells a missing result of a calculation from missing values that are copied.
Emitter::Value Emitter::Mark(Value value, const Node& node) {
  if (!tree.marksNoResult || value.isText || node.kind != Node::Operation) return value;
  return Finish({Instruction(Opcode::MarkMissing, 0, {value.index}), {value}});
}

Emitter::Value Emitter::Fold(const Instruction& instruction) {
  std::vector<char> room;
  const ConstantFrame frame{code, room};
  const auto run = [&]<auto Operation>() {
    if constexpr (kTakesArray<Operation>) {
      return Value{};  // array operations are never constant
    } else {
      return ConstantOf(Invoke<Operation>::On(frame, instruction));
    }
  };
  switch (instruction.opcode) {
// The included list expands to one case per operation. Effects expand to nothing and so reach the
// default, while tests are folded like values.
#define VALUE(name)  \
  case Opcode::name: \
    return run.template operator()<&operations::name>();
#define TEST(name) VALUE(name)
#define EFFECT(name)
#include "row_language/operations.def"
#undef VALUE
#undef EFFECT
#undef TEST
    default: return {};
  }
}

Emitter::Value Emitter::ConstantOf(double number) {
  // The key is the bit pattern, since NaN has no place in an ordering of doubles and 0 and -0 must
  // remain distinct. The first constant gets -1, the second -2.
  const auto [entry, isNew] = numberConstants.try_emplace(std::bit_cast<std::uint64_t>(number),
                                                          ~static_cast<std::int32_t>(code.numbers.size()));
  if (isNew) code.numbers.push_back(number);
  return {entry->second, false, false};
}

Emitter::Value Emitter::ConstantOf(Slice text) {
  if (const auto known = textConstants.find(text); known != textConstants.end())
    return {known->second, true, false};
  const auto index = ~static_cast<std::int32_t>(code.texts.size());
  code.texts.push_back(code.strings.emplace_back(text));
  // The key refers to the stored text and not to the argument, which may point into the scratch
  // space of Fold.
  textConstants.emplace(code.texts.back(), index);
  return {index, true, false};
}

Emitter::Value Emitter::NewRegister(bool isText) {
  std::vector<std::int32_t>& free = isText ? freeTexts : freeNumbers;
  // The register counts grow only if no released register is free, so they reflect the most values
  // in use at once. Numbers and texts are numbered separately.
  if (free.empty()) return {isText ? code.textRegisters++ : code.numberRegisters++, isText, true};
  const std::int32_t index = free.back();
  free.pop_back();
  return {index, isText, true};
}

void Emitter::Release(const std::vector<Value>& values) {
  for (const Value& value : values) {
    // A value must be released just once. A second time would put its register on the list twice,
    // and two later values would overwrite each other.
    if (value.isTemporary) (value.isText ? freeTexts : freeNumbers).push_back(value.index);
  }
}

std::int32_t Emitter::NewBuffer(std::int32_t size) {
  // Adds at most one entry, so there must already be one for each retained text when
  // StartStatement sets the number.
  if (nextBuffer == code.buffers.size()) code.buffers.emplace_back();
  std::size_t& room = code.buffers[nextBuffer];
  // A buffer serves many statements and needs the largest size: 20 bytes in one and 50 in another
  // make 50.
  room = std::max(room, static_cast<std::size_t>(size));
  return static_cast<std::int32_t>(nextBuffer++);
}

// A chain of concatenations appends to one buffer if nothing else uses the intermediate results.
std::int32_t Emitter::BufferFor(const Node& operation, const Value& first) {
  // A shared first operand isn't temporary and a variable has no known buffer, so both lead to a
  // new one.
  if (operation.opcode != Opcode::Join || !first.isTemporary || first.buffer == kNone) {
    return NewBuffer(operation.length);
  }
  std::size_t& room = code.buffers[static_cast<std::size_t>(first.buffer)];
  // With joins of lengths 10, 25 and 40 in a chain, the one buffer grows to 40.
  room = std::max(room, static_cast<std::size_t>(operation.length));
  return first.buffer;
}

}  // namespace zolt::programs
