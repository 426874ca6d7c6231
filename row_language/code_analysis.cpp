#include "row_language/code_analysis.h"

#include <map>
#include <optional>

namespace zolt::programs {
namespace {

// `do counter = first to last by step` with constant bounds and step.
struct CountedLoop {
  std::int32_t counter;
  double first, last, step;
};

bool IsElementAssignment(Opcode opcode) {
  return opcode == Opcode::JumpIfSetElement || opcode == Opcode::JumpIfSetTextElement;
}

const ElementRegisters& ArrayOf(const Code& code, const Instruction& instruction) {
  return code.arrays[static_cast<std::size_t>(instruction.operands[0])];
}

// Recognizes the loop that ends with the backward jump at `end`, if nothing else changes the counter.
std::optional<CountedLoop> FindCountedLoop(const Code& code, std::size_t end) {
  const std::vector<Instruction>& instructions = code.instructions;
  const auto start = static_cast<std::size_t>(instructions[end].result);
  if (start == 0) return {};
  const Instruction &first = instructions[start - 1], &test = instructions[start],
                    &next = instructions[end - 1];
  const std::int32_t counter = test.operands[0], last = test.operands[1], step = test.operands[2];
  const bool isCounted = test.opcode == Opcode::JumpIfIsPast && test.sense && last < 0 && step < 0 &&
                         first.opcode == Opcode::Copy && first.result == counter && first.operands[0] < 0 &&
                         next.opcode == Opcode::Add && next.result == counter &&
                         next.operands[0] == counter && next.operands[1] == step;
  if (!isCounted) return {};
  for (std::size_t i = start; i < end - 1; ++i) {
    const Instruction& instruction = instructions[i];
    if (!IsJump(instruction.opcode) && instruction.result == counter) return {};
    if (!IsElementAssignment(instruction.opcode)) continue;
    const std::vector<std::int32_t>& elements = ArrayOf(code, instruction).registers;
    if (std::ranges::find(elements, counter) != elements.end()) return {};
  }
  return CountedLoop{counter, code.NumberConstant(first.operands[0]), code.NumberConstant(last),
                     code.NumberConstant(step)};
}

// Calls `body` with the counter of each iteration. Returns the number of iterations, or nothing if it exceeds
// `most`.
template <typename Body>
std::optional<std::int64_t> ForEachRound(const CountedLoop& loop, std::int64_t most, Body body) {
  std::int64_t rounds = 0;
  for (double i = loop.first; !operations::IsPast(i, loop.last, loop.step);
       i = operations::Add(i, loop.step)) {
    if (++rounds > most) return {};
    body(i);
  }
  return rounds;
}

// Definite-assignment analysis: a forward data-flow analysis that determines which of the retained registers
// have been assigned on all paths through the code.
class AssignmentAnalysis {
 public:
  explicit AssignmentAnalysis(const Code& itsCode);
  bool MayReadEarlier();

 private:
  using Registers = std::vector<bool>;
  static constexpr std::size_t kUntracked = ~std::size_t{0};

  std::size_t IndexOf(std::int32_t index, bool isText) const {
    const std::int32_t begin = isText ? code.clearedTexts : code.clearedNumbers;
    if (index < begin || index >= (isText ? code.retainedTexts : code.retainedNumbers)) return kUntracked;
    return static_cast<std::size_t>(index - begin +
                                    (isText ? code.retainedNumbers - code.clearedNumbers : 0));
  }
  std::size_t ResultOf(const Instruction& instruction) const;
  // The register of an element of the instruction's array.
  std::size_t ElementAt(const Instruction& instruction, double index) const {
    const bool isText =
        instruction.opcode == Opcode::TextElement || instruction.opcode == Opcode::JumpIfSetTextElement;
    const std::int32_t element = ArrayOf(code, instruction).Find(index);
    return element == ElementRegisters::kOutside ? kUntracked : IndexOf(element, isText);
  }
  const std::vector<std::size_t>& ElementsOf(const Instruction& instruction);
  bool IsAssigned(std::size_t slot) const { return slot == kUntracked || (*assigned)[slot]; }
  bool AreOperandsAssigned(const Instruction& instruction);
  void Merge(std::int32_t target, const Registers& registers);
  bool Analyze(std::int32_t address);
  void AddLoopElements(const Instruction& instruction);

  const Code& code;
  std::map<std::int32_t, std::vector<std::size_t>> elements;  // by array: indexes of its retained elements
  std::map<std::int32_t, CountedLoop> counted;                // by start: loops with at least one iteration
  Registers constant;                                         // registers that no run changes
  std::optional<Registers> assigned;           // assigned registers; nothing in unreachable code
  std::map<std::int32_t, Registers> incoming;  // by target further on: registers assigned on all paths to it
  std::map<std::int32_t, Registers> atLoopStart;  // the same at the start of loops
  // The loop whose body is being analyzed, up to its first branch, which every iteration executes.
  const CountedLoop* loop = nullptr;
  // Elements that all iterations of a loop together assign.
  std::map<const CountedLoop*, std::vector<std::size_t>> written;
};

AssignmentAnalysis::AssignmentAnalysis(const Code& itsCode)
    : code(itsCode),
      constant(static_cast<std::size_t>(code.retainedNumbers - code.clearedNumbers + code.retainedTexts -
                                        code.clearedTexts),
               true) {
  for (std::size_t i = 0; i < code.instructions.size(); ++i) {
    const Instruction& instruction = code.instructions[i];
    if (const std::size_t slot = ResultOf(instruction); slot != kUntracked) constant[slot] = false;
    if (IsElementAssignment(instruction.opcode)) {
      for (const std::size_t slot : ElementsOf(instruction)) constant[slot] = false;
    }
    if (instruction.opcode != Opcode::JumpBack) continue;
    atLoopStart.try_emplace(instruction.result);
    const std::optional<CountedLoop> found = FindCountedLoop(code, i);
    if (found && !operations::IsPast(found->first, found->last, found->step)) {
      counted.emplace(instruction.result, *found);
    }
  }
}

std::size_t AssignmentAnalysis::ResultOf(const Instruction& instruction) const {
  const Opcode opcode = instruction.opcode;
  if (opcode >= Opcode::Jump || IsJump(opcode) || opcode == Opcode::Store || opcode == Opcode::StoreText)
    return kUntracked;
  return IndexOf(instruction.result, SignatureOf(opcode).result == OperandKind::Text);
}

const std::vector<std::size_t>& AssignmentAnalysis::ElementsOf(const Instruction& instruction) {
  const auto [found, isNew] = elements.try_emplace(instruction.operands[0]);
  const ElementRegisters& all = ArrayOf(code, instruction);
  for (std::int32_t i = 0; isNew && i < all.count; ++i) {
    const std::size_t slot = ElementAt(instruction, all.lower + i);
    if (slot != kUntracked) found->second.push_back(slot);
  }
  return found->second;
}

bool AssignmentAnalysis::AreOperandsAssigned(const Instruction& instruction) {
  const Opcode opcode = instruction.opcode;
  const std::int32_t first = instruction.operands[0];
  if (opcode == Opcode::Switch) return IsAssigned(IndexOf(first, false));
  if (opcode == Opcode::SwitchText || opcode == Opcode::Put) return IsAssigned(IndexOf(first, true));
  if (opcode >= Opcode::Jump) return true;
  const Signature& signature = SignatureOf(opcode);
  for (std::size_t i = 0; i < signature.operands.size(); ++i) {
    const bool isText = signature.operands[i] == OperandKind::Text;
    if (!isText && signature.operands[i] != OperandKind::Number) continue;
    if (!IsAssigned(IndexOf(instruction.operands[i], isText))) return false;
  }
  if (opcode != Opcode::Element && opcode != Opcode::TextElement) return true;
  return std::ranges::all_of(ElementsOf(instruction), [this](std::size_t slot) { return IsAssigned(slot); });
}

void AssignmentAnalysis::Merge(std::int32_t target, const Registers& registers) {
  const auto [there, isFirst] = incoming.try_emplace(target, registers);
  if (isFirst) return;
  for (std::size_t i = 0; i < registers.size(); ++i) there->second[i] = there->second[i] && registers[i];
}

// A loop that assigns an element per iteration has assigned all of them when it ends.
void AssignmentAnalysis::AddLoopElements(const Instruction& instruction) {
  if (!loop || instruction.operands[1] != loop->counter) return;
  (void)ForEachRound(*loop, ArrayOf(code, instruction).count, [&](double index) {
    const std::size_t slot = ElementAt(instruction, index);
    if (slot != kUntracked) written[loop].push_back(slot);
  });
}

// Analyzes one instruction. False if a loop can be entered elsewhere than at its start.
bool AssignmentAnalysis::Analyze(std::int32_t address) {
  const Instruction& instruction = code.instructions[static_cast<std::size_t>(address)];
  const auto countedLoop = counted.find(address);
  if (IsElementAssignment(instruction.opcode)) {
    AddLoopElements(instruction);
  } else if (IsJump(instruction.opcode) || instruction.opcode >= Opcode::Jump) {
    loop = countedLoop == counted.end() ? nullptr : &countedLoop->second;
  }
  if (const std::size_t result = ResultOf(instruction); result != kUntracked) (*assigned)[result] = true;
  if (IsJump(instruction.opcode) && countedLoop == counted.end()) Merge(instruction.result, *assigned);
  switch (instruction.opcode) {
    case Opcode::Switch:
    case Opcode::SwitchText:
      for (std::int32_t i = 1; i <= instruction.operands[2]; ++i) Merge(address + i, *assigned);
      break;
    case Opcode::JumpBack: {
      const Registers& before = atLoopStart[instruction.result];
      if (before.empty()) return false;
      for (std::size_t i = 0; i < before.size(); ++i) {
        if (before[i] && !(*assigned)[i]) return false;
      }
      if (const auto ended = counted.find(instruction.result); ended != counted.end()) {
        for (const std::size_t each : written[&ended->second]) (*assigned)[each] = true;
        Merge(code.instructions[static_cast<std::size_t>(instruction.result)].result, *assigned);
      }
      break;
    }
    case Opcode::Jump:
    case Opcode::Return: break;
    default: return true;
  }
  assigned.reset();
  return true;
}

bool AssignmentAnalysis::MayReadEarlier() {
  constexpr std::size_t kMostWork = std::size_t{1} << 26;
  if (constant.empty()) return false;
  if (constant.size() * code.instructions.size() > kMostWork) return true;
  for (std::size_t i = 0; i < code.instructions.size(); ++i) {
    const auto address = static_cast<std::int32_t>(i);
    if (i == 0 || i == code.derivativesStart) assigned = constant;
    if (incoming.contains(address)) {
      if (assigned) Merge(address, *assigned);
      assigned = incoming.extract(address).mapped();
    }
    if (!assigned) continue;
    if (const auto start = atLoopStart.find(address); start != atLoopStart.end()) start->second = *assigned;
    if (!AreOperandsAssigned(code.instructions[i]) || !Analyze(address)) return true;
  }
  return false;
}

}  // namespace

bool HasFewRounds(const Code& code, std::int64_t most) {
  if (!HasLoops(code)) return true;
  if (HasTexts(code)) return false;  // as work on texts counts as jumps
  std::int64_t product = 1;          // as loops may be nested
  for (std::size_t i = 0; i < code.instructions.size(); ++i) {
    if (code.instructions[i].opcode != Opcode::JumpBack) continue;
    const std::optional<CountedLoop> loop = FindCountedLoop(code, i);
    const auto rounds = loop ? ForEachRound(*loop, most, [](double) {}) : std::nullopt;
    if (!rounds) return false;
    product *= *rounds + 1;
    if (product > most) return false;
  }
  return true;
}

bool MayReadEarlierValues(const Code& code) { return AssignmentAnalysis(code).MayReadEarlier(); }

}  // namespace zolt::programs
