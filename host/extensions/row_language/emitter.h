// Turns expressions into code. An operation on constants is run at once and leaves a constant.
#pragma once

#include <map>
#include <span>
#include <vector>

#include "host/extensions/row_language/code.h"
#include "host/extensions/row_language/tree.h"

namespace zolt::programs {

// A place in the code that jumps lead to, known before or after them.
struct Label {
  std::int32_t place = -1;
  std::vector<std::size_t> jumps;  // that wait for the place
};

class Emitter {
 public:
  Emitter(Code& target, const Tree& source);

  // Jumps when the truth of the condition is `sense`, else goes on with the next instruction.
  void JumpIf(const Node& condition, bool sense, Label& target);
  void Jump(Label& target) {
    Append(Instruction(target.place < 0 ? Opcode::Jump : Opcode::JumpBack), target);
  }
  // Jumps to one of `targets` by the value of the variable, or to the last of them when none of the constants
  // equals it. A constant belongs to the first target that has it.
  void Switch(const Node& variable, const std::vector<std::vector<Constant>>& constants,
              const std::vector<Label*>& targets);
  // `outside` is where the program goes when there is no such element, and `tooLong`, unless it is null,
  // where the target has no room for the value.
  void Assign(const Node& target, const Node& value, Label& outside, Label* tooLong);
  void Clear(const Node& variable);  // it is missing then
  void Put(const Node& line);
  void Output() { Add(Opcode::Output); }
  void Start(const Symbol& symbol);  // gives it the value that runs begin with
  void Load(const Symbol& symbol);   // from its place to its register
  void Store(const Symbol& symbol);  // and back
  void Return(std::int32_t result) { Add(Opcode::Return, result); }
  void Bind(Label& label);
  // Nothing that was worked out before is used from here on, apart from the variables.
  void StartStatement();
  // To be called once, at the end: code ends with Return(0).
  void Finish();

 private:
  // A register with a value. Temporary ones serve again when the value has been used.
  struct Value {
    std::int32_t index = 0;
    bool isText = false;
    bool isTemporary = false;
    std::int32_t buffer = kNone;  // that holds the text
  };
  struct Prepared {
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
  Prepared Prepare(const Node& node, Value first);
  Prepared PrepareTest(const Node& node);
  void TestCell(Prepared& test);
  Value Finish(const Prepared& prepared);
  Value Convert(Value value, bool toText);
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
  std::size_t lastBound = 0;  // where the last label was bound
  std::size_t nextBuffer = 0;
  std::size_t foldedBytes = 0;  // of texts that constant operations gave
  std::vector<std::int32_t> freeNumbers;
  std::vector<std::int32_t> freeTexts;
  std::map<std::uint64_t, std::int32_t> numberConstants;
  std::map<Slice, std::int32_t> textConstants;
  std::map<const Node*, Value> sharedValues;
};

}  // namespace zolt::programs
