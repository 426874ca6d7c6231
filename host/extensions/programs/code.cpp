#include "host/extensions/programs/code.h"

namespace zolt::programs {

const Signature& SignatureOf(Opcode opcode) {
  static constexpr Signature kSignatures[] = {
#define VALUE(name) SignatureOf(operations::name),
#define EFFECT(name) SignatureOf(operations::name),
#define TEST(name) SignatureOf(operations::name), SignatureOf(operations::name),
#include "host/extensions/programs/operations.def"
#undef VALUE
#undef EFFECT
#undef TEST
  };
  return kSignatures[static_cast<std::size_t>(opcode)];
}

bool IsJump(Opcode opcode) {
  switch (opcode) {
    case Opcode::Jump:
#define VALUE(name)
#define EFFECT(name)
#define TEST(name) case Opcode::JumpIf##name:
#include "host/extensions/programs/operations.def"
#undef VALUE
#undef EFFECT
#undef TEST
      return true;
    default: return false;
  }
}

}  // namespace zolt::programs
