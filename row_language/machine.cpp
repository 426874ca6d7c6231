#include "row_language/machine.h"

#include <algorithm>
#include <cstring>
#include <numeric>

namespace zolt::programs {
namespace {

// Constants precede register 0 in reverse order, as register -1 is the first constant.
template <typename T>
std::vector<T> MakeRegisters(const std::vector<T>& constants, std::int32_t count) {
  std::vector<T> file(constants.rbegin(), constants.rend());
  file.resize(constants.size() + static_cast<std::size_t>(count));
  return file;
}

// A copy of the machine's pointers that the compiler can keep in processor registers.
struct Frame {
  const Code& code;
  double* numbers;
  Slice* texts;
  const Buffer* buffers;
  char* const* areas;
  bool& wasOutside;

  void Set(std::int32_t index, double value) const { numbers[index] = value; }
  void Set(std::int32_t index, Slice value) const { texts[index] = value; }

  template <typename T>
  decltype(auto) Operand(std::int32_t operand) const {
    using Bare = std::remove_cvref_t<T>;
    const auto index = static_cast<std::size_t>(operand);
    if constexpr (std::is_same_v<Bare, double>) {
      return numbers[operand];
    } else if constexpr (std::is_same_v<Bare, Slice>) {
      return texts[operand];
    } else if constexpr (std::is_same_v<Bare, Buffer>) {
      return buffers[index];
    } else if constexpr (std::is_same_v<Bare, Cell>) {
      const auto& [area, value] = code.locations[index];
      return Cell{areas[area] + value.offset, static_cast<std::size_t>(value.length)};
    } else if constexpr (std::is_same_v<Bare, NumberArray>) {
      return NumberArray{code.arrays[index], numbers, wasOutside};
    } else if constexpr (std::is_same_v<Bare, TextArray>) {
      return TextArray{code.arrays[index], texts, buffers, wasOutside};
    } else {
      return code.Shared<T>(index);
    }
  }
};

// Total length of the texts that an operation reads.
template <auto Operation>
struct TextBytes;

template <typename Result, typename... Parameters, Result (*Operation)(Parameters...)>
struct TextBytes<Operation> {
  static std::size_t Of(const Frame& frame, const Instruction& instruction) {
    return [&]<std::size_t... I>(std::index_sequence<I...>) {
      const auto length = [&]<typename Parameter>(std::type_identity<Parameter>, std::int32_t operand) {
        if constexpr (std::is_same_v<Parameter, Slice>) return frame.texts[operand].size();
        return std::size_t{0};
      };
      return (std::size_t{0} + ... +
              length(std::type_identity<std::remove_cvref_t<Parameters>>(), instruction.operands[I]));
    }
    (std::index_sequence_for<Parameters...>());
  }
};

}  // namespace

Machine::Machine(std::shared_ptr<const Code> compiled, Host* outside, std::int64_t mostJumpsBack)
    : code(std::move(compiled)),
      host(outside),
      mostJumps(mostJumpsBack),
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

void Machine::StartPass() {
  std::fill(numbers + code->clearedNumbers, numbers + code->retainedNumbers, kMissing);
  std::fill(texts + code->clearedTexts, texts + code->retainedTexts, Slice(""));
  for (const auto& [index, value, count] : code->initialNumbers) std::fill_n(numbers + index, count, value);
  for (const InitialText& initial : code->initialTexts) {
    texts[initial.index] = operations::KeepText(
        initial.value, buffers[static_cast<std::size_t>(initial.index)], *code->encoding);
  }
}

std::string Machine::SaveState() const {
  const auto count = static_cast<std::size_t>(code->retainedNumbers - code->clearedNumbers);
  std::string saved(reinterpret_cast<const char*>(numbers + code->clearedNumbers), count * sizeof(double));
  for (std::int32_t i = code->clearedTexts; i < code->retainedTexts; ++i) {
    const auto length = static_cast<std::uint32_t>(texts[i].size());
    saved.append(reinterpret_cast<const char*>(&length), sizeof length);
    saved.append(texts[i].data(), length);
  }
  return saved;
}

void Machine::RestoreState(std::string_view saved) {
  const auto count = static_cast<std::size_t>(code->retainedNumbers - code->clearedNumbers);
  const auto take = [&](void* target, std::size_t length) {
    length = std::min(length, saved.size());
    if (length > 0) std::memcpy(target, saved.data(), length);
    saved.remove_prefix(length);
  };
  take(numbers + code->clearedNumbers, count * sizeof(double));
  for (std::int32_t i = code->clearedTexts; i < code->retainedTexts; ++i) {
    std::uint32_t length = 0;
    take(&length, sizeof length);
    const std::string_view text = saved.substr(0, length);
    texts[i] = operations::KeepText(text, buffers[static_cast<std::size_t>(i)], *code->encoding);
    saved.remove_prefix(text.size());
  }
}

std::int32_t Machine::Run(char* const* areas, std::size_t firstInstruction) {
  std::fill_n(numbers, code->clearedNumbers, kMissing);
  std::fill_n(texts, code->clearedTexts, Slice());
  return Continue(areas, firstInstruction, 0);
}

std::int32_t Machine::Continue(char* const* areas, std::size_t instruction, std::int64_t jumpsBefore) {
  static constexpr const void* kLabels[] = {
#define VALUE(name) &&name,
#define EFFECT(name) &&name,
#define TEST(name) &&name, &&JumpIf##name,
#include "row_language/operations.def"
#undef VALUE
#undef EFFECT
#undef TEST
      &&Jump, &&JumpBack, &&Return, &&Switch, &&SwitchText, &&Output, &&Put};

  const Frame frame{*code, numbers, texts, buffers.data(), areas, wasOutside};
  effort.Spend(code->instructions.size());
  std::int64_t jumpsLeft = mostJumps - jumpsBefore;
  const Instruction* const start = code->instructions.data();
  const Instruction* next = start + instruction;
#define CONTINUE goto* kLabels[static_cast<std::size_t>(next->opcode)]
  CONTINUE;

#define SPEND(name)                                                            \
  if constexpr (kTakesText<&operations::name>) {                               \
    const std::size_t length = TextBytes<&operations::name>::Of(frame, *next); \
    effort.Spend(kTextCost + length / kBytesPerUnit);                          \
    jumpsLeft -= static_cast<std::int64_t>(length / kBytesPerRound);           \
  }
#define VALUE(name)                                                     \
  name:                                                                 \
  SPEND(name);                                                          \
  frame.Set(next->result, Invoke<&operations::name>::On(frame, *next)); \
  ++next;                                                               \
  CONTINUE;
#define EFFECT(name)                           \
  name:                                        \
  SPEND(name);                                 \
  Invoke<&operations::name>::On(frame, *next); \
  ++next;                                      \
  CONTINUE;
#define TEST(name)                                                                                     \
  VALUE(name)                                                                                          \
  JumpIf##name : SPEND(name);                                                                          \
  next = Invoke<&operations::name>::On(frame, *next) == next->sense ? start + next->result : next + 1; \
  CONTINUE;
#include "row_language/operations.def"
#undef VALUE
#undef EFFECT
#undef TEST
#undef SPEND

JumpBack:
  if (--jumpsLeft < 0) return kEndless;
  effort.Spend(static_cast<std::size_t>(next - start - next->result));  // for the body of the loop
Jump:
  next = start + next->result;
  CONTINUE;
Return:
  return next->result;
Switch:
  next += 2 + frame.Operand<NumberTable>(next->operands[1]).Find(numbers[next->operands[0]]);
  CONTINUE;
SwitchText:
  next += 2 + frame.Operand<TextTable>(next->operands[1]).Find(texts[next->operands[0]]);
  CONTINUE;
Output:
  if (!host->Output()) return kFailed;
  ++next;
  CONTINUE;
Put:
  host->Put(texts[next->operands[0]]);
  ++next;
  CONTINUE;
#undef CONTINUE
}

}  // namespace zolt::programs
