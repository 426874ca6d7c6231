#include "host/extensions/programs/machine.h"

#include <numeric>

namespace zolt::programs {
namespace {

// Register -1 is the first constant, so they stand in reverse before register 0.
template <typename T>
std::vector<T> MakeRegisters(const std::vector<T>& constants, std::int32_t count) {
  std::vector<T> file(constants.rbegin(), constants.rend());
  file.resize(constants.size() + static_cast<std::size_t>(count));
  return file;
}

}  // namespace

Machine::Machine(std::shared_ptr<const Code> compiled)
    : code(std::move(compiled)),
      numberFile(MakeRegisters(code->numbers, code->numberRegisters)),
      textFile(MakeRegisters(code->texts, code->textRegisters)),
      bytes(std::accumulate(code->buffers.begin(), code->buffers.end(), std::size_t{0})),
      numbers(numberFile.data() + code->numbers.size()),
      texts(textFile.data() + code->texts.size()) {
  char* next = bytes.data();
  for (const std::size_t size : code->buffers) {
    buffers.push_back({next, size});
    next += size;
  }
}

template <typename T>
inline decltype(auto) Machine::Operand(std::int32_t operand) const {
  constexpr OperandKind kKind = KindOf<T>();
  const auto index = static_cast<std::size_t>(operand);
  if constexpr (kKind == OperandKind::Number) {
    return numbers[operand];
  } else if constexpr (kKind == OperandKind::Text) {
    return texts[operand];
  } else if constexpr (kKind == OperandKind::Buffer) {
    return buffers[index];
  } else if constexpr (kKind == OperandKind::Cell) {
    const Place& place = code->places[index];
    return Cell{areas[place.area] + place.offset, static_cast<std::size_t>(place.length)};
  } else {
    return code->Shared<T>(index);
  }
}

std::int32_t Machine::Run(char* const* areaAddresses) {
  static constexpr const void* kLabels[] = {
#define VALUE(name) &&name,
#define EFFECT(name) &&name,
#define TEST(name) &&name, &&JumpIf##name,
#include "host/extensions/programs/operations.def"
#undef VALUE
#undef EFFECT
#undef TEST
      &&Jump, &&Return};

  areas = areaAddresses;
  const Instruction* const start = code->instructions.data();
  const Instruction* next = start;
#define CONTINUE goto* kLabels[static_cast<std::size_t>(next->opcode)]
  CONTINUE;

#define VALUE(name)                                               \
  name:                                                           \
  Set(next->result, Invoke<&operations::name>::On(*this, *next)); \
  ++next;                                                         \
  CONTINUE;
#define EFFECT(name)                           \
  name:                                        \
  Invoke<&operations::name>::On(*this, *next); \
  ++next;                                      \
  CONTINUE;
#define TEST(name)                                                                                        \
  VALUE(name)                                                                                             \
  JumpIf##name : next = Invoke<&operations::name>::On(*this, *next) == next->sense ? start + next->result \
                                                                                   : next + 1;            \
  CONTINUE;
#include "host/extensions/programs/operations.def"
#undef VALUE
#undef EFFECT
#undef TEST

Jump:
  next = start + next->result;
  CONTINUE;
Return:
  return next->result;
#undef CONTINUE
}

}  // namespace zolt::programs
