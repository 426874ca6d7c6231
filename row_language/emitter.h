// Generates bytecode for expressions, with constant folding.
#pragma once

#include <map>
#include <span>
#include <vector>

#include "row_language/code.h"
#include "row_language/program.h"

namespace zolt::programs {

// A jump target, which may be bound before or after the jumps to it.
struct Label {
  std::int32_t address = -1;
  std::vector<std::size_t> jumps;  // to be patched when the label is bound
};

class Emitter {
 public:
  Emitter(Code& target, const Tree& source);

  // Jumps if the truth of the condition is `sense`, otherwise continues with the next instruction.
  void JumpIf(const Node& condition, bool sense, Label& target);
  void Jump(Label& target) {
    Append(Instruction(target.address < 0 ? Opcode::Jump : Opcode::JumpBack), target);
  }
  // Jumps to the first of `targets` whose constants include the variable's value, or to the last target if
  // none do.
  void Switch(const Node& variable, const std::vector<std::vector<Constant>>& constants,
              const std::vector<Label*>& targets);
  // Jumps to `outside` if the array has no such element. Unless they are null, also jumps to `tooLong` if the
  // value is too long for a text target, and to `notNumber` if a text isn't the number that it is used as.
  void Assign(const Statement& assignment, Label& outside, Label* tooLong, Label* notNumber);
  void Clear(const Node& variable);  // sets it to missing
  void Put(const Node& line);
  void Output() { Add(Opcode::Output); }
  void Start(const Symbol& symbol);  // sets the value with which runs begin
  void Load(const Symbol& symbol);   // copies the bound value to its register
  void Store(const Symbol& symbol);  // copies the register to the bound value
  void Return(std::int32_t result) { Add(Opcode::Return, result); }
  void Bind(Label& label);
  // Discards the values of shared nodes; only variables keep theirs.
  void StartStatement();
  // Must be called once, at the end. It appends Return(0).
  void Finish();

 private:
  // A register that has a value. Temporary ones are reused after the value has been consumed.
  struct Value {
    std::int32_t index = 0;
    bool isText = false;
    bool isTemporary = false;
    std::int32_t buffer = kNone;  // contains the text
  };
  // An instruction whose operands are known, but not the register of its result.
  struct PendingInstruction {
    Instruction instruction;
    std::vector<Value> values;
  };

  Value Emit(const Node& node);
  Value EmitLeaf(const Node& node);
  Value EmitVariable(const Symbol& symbol);
  Value EmitElement(const Node& node);
  Value EmitTruth(const Node& node);
  void Set(std::int32_t variable, bool isText, Value value);
  void Set(const Symbol& variable, Value value);
  PendingInstruction Prepare(const Node& node, Value first);
  PendingInstruction PrepareTest(const Node& node);
  void FuseLoad(PendingInstruction& test);
  Value Finish(const PendingInstruction& prepared);
  Value Convert(Value value, bool toText);
  Value Mark(Value value, const Node& node);
  Value Fold(const Instruction& instruction);

  Value ConstantOf(double number);
  Value ConstantOf(Slice text);
  Value NewRegister(bool isText);
  void Release(const std::vector<Value>& values);
  std::int32_t NewBuffer(std::int32_t size);
  std::int32_t BufferFor(const Node& operation, const Value& first);
  const std::vector<Constant>& ListOf(const Node& node) const {
    return tree.lists[static_cast<std::size_t>(node.constant)];
  }
  void Add(Opcode opcode, std::int32_t result = 0, const Operands& operands = {}) {
    Add(Instruction(opcode, result, operands));
  }
  void Add(const Instruction& instruction) {
    budget.Spend(sizeof instruction);
    code.instructions.push_back(instruction);
  }
  void Append(Instruction jump, Label& target);

  Code& code;
  const Tree& tree;
  Budget budget{std::size_t{256} << 20};
  std::size_t lastBound = 0;  // instruction at which the last label was bound
  std::size_t nextBuffer = 0;
  std::size_t foldedBytes = 0;  // of texts from constant folding
  Label* notNumeric = nullptr;  // target of the jump for texts that aren't numbers; null: they are missing
  std::vector<std::int32_t> freeNumbers;
  std::vector<std::int32_t> freeTexts;
  std::map<std::uint64_t, std::int32_t> numberConstants;
  std::map<Slice, std::int32_t> textConstants;
  std::map<const Node*, Value> sharedValues;
};

}  // namespace zolt::programs
