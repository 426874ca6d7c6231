#include "row_language/code.h"

#include <numeric>

#include "row_language/lexer.h"

namespace zolt::programs {

const Signature& SignatureOf(Opcode opcode) {
  static constexpr Signature kSignatures[] = {
#define VALUE(name) SignatureOf(operations::name),
#define EFFECT(name) SignatureOf(operations::name),
#define TEST(name) SignatureOf(operations::name), SignatureOf(operations::name),
#include "row_language/operations.def"
#undef VALUE
#undef EFFECT
#undef TEST
  };
  return kSignatures[static_cast<std::size_t>(opcode)];
}

void CheckSize(const Code& code) {
  constexpr std::size_t kMostForVariables = 256 << 20;
  const std::size_t bytes = std::accumulate(code.buffers.begin(), code.buffers.end(),
                                            static_cast<std::size_t>(code.numberRegisters) * sizeof(double) +
                                                static_cast<std::size_t>(code.textRegisters) * sizeof(Slice));
  if (bytes > kMostForVariables) throw CompileError{U"the variables need more than 256 MiB"};
}

bool IsJump(Opcode opcode) {
  switch (opcode) {
    case Opcode::Jump:
#define VALUE(name)
#define EFFECT(name)
#define TEST(name) case Opcode::JumpIf##name:
#include "row_language/operations.def"
#undef VALUE
#undef EFFECT
#undef TEST
      return true;
    default: return false;
  }
}

bool HasLoops(const Code& code) {
  return std::ranges::find(code.instructions, Opcode::JumpBack, &Instruction::opcode) !=
         code.instructions.end();
}

bool HasTexts(const Code& code) {
  const auto isText = [](OperandKind kind) {
    return kind == OperandKind::Text || kind == OperandKind::Buffer;
  };
  return std::ranges::any_of(code.instructions, [&](const Instruction& instruction) {
    if (instruction.opcode >= Opcode::Jump) return instruction.opcode == Opcode::SwitchText;
    const Signature& signature = SignatureOf(instruction.opcode);
    return isText(signature.result) || std::ranges::any_of(signature.operands, isText);
  });
}

}  // namespace zolt::programs
