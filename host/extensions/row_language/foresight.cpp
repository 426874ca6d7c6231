/*
 * Judges compiled code without running it. HasFewRounds finds the loops that count between
 * constants and multiplies their rounds into a bound on jumps backwards. MayReadEarlierValues
 * makes a ValuesOfRuns, which walks the instructions once in order and carries the set of
 * registers that surely have a value. Jumps hand this set to their targets, and sets that meet
 * there keep only what they have in common. Code that can't be followed gets the careful answer:
 * many rounds, or earlier values read.
 */
#include "host/extensions/row_language/foresight.h"

#include <map>
#include <optional>

namespace zolt::programs {
namespace {

// `do counter = first to last by step`, all of them constants.
struct CountedLoop {
  std::int32_t counter;
  double first, last, step;
};

// These write an element although they are jumps: their `result` is a place in the code, so the
// register must be found through the array.
bool IsSetting(Opcode opcode) {
  return opcode == Opcode::JumpIfSetElement || opcode == Opcode::JumpIfSetTextElement;
}

const ElementPlaces& ArrayOf(const Code& code, const Instruction& instruction) {
  return code.arrays[static_cast<std::size_t>(instruction.operands[0])];
}

// The loop that ends with the jump backwards at `end`, if only its end changes the counter.
std::optional<CountedLoop> FindCountedLoop(const Code& code, std::size_t end) {
  const std::vector<Instruction>& instructions = code.instructions;
  const auto start = static_cast<std::size_t>(instructions[end].result);
  if (start == 0) return {};
  const Instruction &first = instructions[start - 1], &test = instructions[start],
                    &next = instructions[end - 1];
  const std::int32_t counter = test.operands[0], last = test.operands[1], step = test.operands[2];
  // Negative operands are constants, so neither the end nor the step can change during the loop.
  // Test and addition must share the step, or the rounds worked out here wouldn't be those of a
  // run.
  const bool isCounted = test.opcode == Opcode::JumpIfIsPast && test.sense && last < 0 && step < 0 &&
                         first.opcode == Opcode::Copy && first.result == counter && first.operands[0] < 0 &&
                         next.opcode == Opcode::Add && next.result == counter &&
                         next.operands[0] == counter && next.operands[1] == step;
  if (!isCounted) return {};
  // Leaves out the addition at `end - 1`, the one change allowed. The `result` of a jump is a
  // target, which could equal the counter's index by chance.
  for (std::size_t i = start; i < end - 1; ++i) {
    const Instruction& instruction = instructions[i];
    if (!IsJump(instruction.opcode) && instruction.result == counter) return {};
    if (!IsSetting(instruction.opcode)) continue;
    const std::vector<std::int32_t>& elements = ArrayOf(code, instruction).registers;
    if (std::ranges::find(elements, counter) != elements.end()) return {};
  }
  return CountedLoop{counter, code.NumberConstant(first.operands[0]), code.NumberConstant(last),
                     code.NumberConstant(step)};
}

// Hands `body` what the counter is in each round. Gives the number of rounds, or nothing beyond `most`.
template <typename Body>
std::optional<std::int64_t> ForEachRound(const CountedLoop& loop, std::int64_t most, Body body) {
  // Adds the step repeatedly, as the code does, so that rounding gives the same rounds. From 1 to
  // 6 by 2 there are three: 1, 3 and 5. If `most` is 2, the body still gets 1 and 3 before nothing
  // is returned.
  std::int64_t rounds = 0;
  for (double i = loop.first; !operations::IsPast(i, loop.last, loop.step);
       i = operations::Add(i, loop.step)) {
    if (++rounds > most) return {};
    body(i);
  }
  return rounds;
}

// Follows all ways through the code at once and notes which of the registers that keep their values have got
// one on each of them.
class ValuesOfRuns {
 public:
  explicit ValuesOfRuns(const Code& itsCode);
  bool MayReadEarlier();

 private:
  using Registers = std::vector<bool>;
  // Stands for whatever has no bit in Registers. IsKnown takes it as known.
  static constexpr std::size_t kOther = ~std::size_t{0};

  // Numbers come first, then texts. If numbers 4 to 9 and texts from 2 on are kept, text 3 has the
  // place 3 - 2 + 6 = 7.
  std::size_t PlaceOf(std::int32_t index, bool isText) const {
    const std::int32_t begin = isText ? code.clearedTexts : code.clearedNumbers;
    if (index < begin || index >= (isText ? code.keptTexts : code.keptNumbers)) return kOther;
    return static_cast<std::size_t>(index - begin + (isText ? code.keptNumbers - code.clearedNumbers : 0));
  }
  std::size_t ResultOf(const Instruction& instruction) const;
  // Where an element of the instruction's array is.
  std::size_t ElementAt(const Instruction& instruction, double index) const {
    const bool isText =
        instruction.opcode == Opcode::TextElement || instruction.opcode == Opcode::JumpIfSetTextElement;
    const std::int32_t element = ArrayOf(code, instruction).Find(index);
    return element == ElementPlaces::kOutside ? kOther : PlaceOf(element, isText);
  }
  const std::vector<std::size_t>& ElementsOf(const Instruction& instruction);
  bool IsKnown(std::size_t place) const { return place == kOther || (*known)[place]; }
  bool AreOperandsKnown(const Instruction& instruction);
  void Send(std::int32_t target, const Registers& registers);
  bool Follow(std::int32_t place);
  void NoteElements(const Instruction& instruction);

  // Must stay before `constant`, whose size is worked out from it.
  const Code& code;
  std::map<std::int32_t, std::vector<std::size_t>> elements;  // by array: those that keep their values
  std::map<std::int32_t, CountedLoop> counted;  // by their start: loops that have a round at least
  Registers constant;                           // has those that no run changes
  std::optional<Registers> known;               // nothing where no way leads
  std::map<std::int32_t, Registers> sent;       // to places further on
  std::map<std::int32_t, Registers> atStart;    // of loops
  // What each round of the loop does that began last, until it may go one way or another.
  const CountedLoop* loop = nullptr;
  std::map<const CountedLoop*, std::vector<std::size_t>> written;  // by all its rounds together
};

ValuesOfRuns::ValuesOfRuns(const Code& itsCode)
    : code(itsCode),
      constant(static_cast<std::size_t>(code.keptNumbers - code.clearedNumbers + code.keptTexts -
                                        code.clearedTexts),
               true) {
  for (std::size_t i = 0; i < code.instructions.size(); ++i) {
    const Instruction& instruction = code.instructions[i];
    if (const std::size_t place = ResultOf(instruction); place != kOther) constant[place] = false;
    if (IsSetting(instruction.opcode)) {
      for (const std::size_t place : ElementsOf(instruction)) constant[place] = false;
    }
    if (instruction.opcode != Opcode::JumpBack) continue;
    // Stays empty until the walk passes the start of the loop, which is how Follow can tell.
    atStart.try_emplace(instruction.result);
    const std::optional<CountedLoop> found = FindCountedLoop(code, i);
    // A loop without rounds sets nothing, so its exit may not count on its body.
    if (found && !operations::IsPast(found->first, found->last, found->step)) {
      counted.emplace(instruction.result, *found);
    }
  }
}

std::size_t ValuesOfRuns::ResultOf(const Instruction& instruction) const {
  const Opcode opcode = instruction.opcode;
  if (opcode >= Opcode::Jump || IsJump(opcode) || opcode == Opcode::Store || opcode == Opcode::StoreText)
    return kOther;
  return PlaceOf(instruction.result, SignatureOf(opcode).result == OperandKind::Text);
}

// Filled at the first request for an array; `isNew` keeps later ones from adding the places again.
const std::vector<std::size_t>& ValuesOfRuns::ElementsOf(const Instruction& instruction) {
  const auto [found, isNew] = elements.try_emplace(instruction.operands[0]);
  const ElementPlaces& all = ArrayOf(code, instruction);
  for (std::int32_t i = 0; isNew && i < all.count; ++i) {
    const std::size_t place = ElementAt(instruction, all.lower + i);
    if (place != kOther) found->second.push_back(place);
  }
  return found->second;
}

bool ValuesOfRuns::AreOperandsKnown(const Instruction& instruction) {
  const Opcode opcode = instruction.opcode;
  const std::int32_t first = instruction.operands[0];
  if (opcode == Opcode::Switch) return IsKnown(PlaceOf(first, false));
  if (opcode == Opcode::SwitchText || opcode == Opcode::Put) return IsKnown(PlaceOf(first, true));
  if (opcode >= Opcode::Jump) return true;
  const Signature& signature = SignatureOf(opcode);
  for (std::size_t i = 0; i < signature.operands.size(); ++i) {
    const bool isText = signature.operands[i] == OperandKind::Text;
    if (!isText && signature.operands[i] != OperandKind::Number) continue;
    if (!IsKnown(PlaceOf(instruction.operands[i], isText))) return false;
  }
  if (opcode != Opcode::Element && opcode != Opcode::TextElement) return true;
  // The index isn't known before the run, so a single element without a value is enough to say no.
  return std::ranges::all_of(ElementsOf(instruction), [this](std::size_t place) { return IsKnown(place); });
}

// If one way brings registers A and B and another only B, then only B is known at the target.
void ValuesOfRuns::Send(std::int32_t target, const Registers& registers) {
  const auto [there, isFirst] = sent.try_emplace(target, registers);
  if (isFirst) return;
  for (std::size_t i = 0; i < registers.size(); ++i) there->second[i] = there->second[i] && registers[i];
}

// The elements that a loop sets one by one have got their values when it ends.
void ValuesOfRuns::NoteElements(const Instruction& instruction) {
  // Only an element chosen by the counter itself is sure to differ from round to round as
  // ForEachRound says. If that stops early, the elements noted so far still count, so its result
  // isn't needed.
  if (!loop || instruction.operands[1] != loop->counter) return;
  (void)ForEachRound(*loop, ArrayOf(code, instruction).count, [&](double index) {
    const std::size_t place = ElementAt(instruction, index);
    if (place != kOther) written[loop].push_back(place);
  });
}

// False when a loop can be entered elsewhere than at its start.
bool ValuesOfRuns::Follow(std::int32_t place) {
  const Instruction& instruction = code.instructions[static_cast<std::size_t>(place)];
  const auto its = counted.find(place);
  // Setting an element leaves `loop` as it is, so several may be set in a row. Any other jump
  // makes it uncertain whether the rest of a round is run.
  if (IsSetting(instruction.opcode)) {
    NoteElements(instruction);
  } else if (IsJump(instruction.opcode) || instruction.opcode >= Opcode::Jump) {
    loop = its == counted.end() ? nullptr : &its->second;
  }
  if (const std::size_t result = ResultOf(instruction); result != kOther) (*known)[result] = true;
  // The test of a counted loop sends nothing: there is at least one round, so its exit gets the
  // registers at the JumpBack.
  if (IsJump(instruction.opcode) && its == counted.end()) Send(instruction.result, *known);
  switch (instruction.opcode) {
    case Opcode::Switch:
    case Opcode::SwitchText:
      // A Switch at 10 with 3 in that operand goes on at 11, 12 or 13.
      for (std::int32_t i = 1; i <= instruction.operands[2]; ++i) Send(place + i, *known);
      break;
    case Opcode::JumpBack: {
      const Registers& before = atStart[instruction.result];
      if (before.empty()) return false;
      // The body was followed with what was known at its start. If a round can end with less,
      // later rounds would begin with less too.
      for (std::size_t i = 0; i < before.size(); ++i) {
        if (before[i] && !(*known)[i]) return false;
      }
      if (const auto ended = counted.find(instruction.result); ended != counted.end()) {
        for (const std::size_t each : written[&ended->second]) (*known)[each] = true;
        Send(code.instructions[static_cast<std::size_t>(instruction.result)].result, *known);
      }
      break;
    }
    case Opcode::Jump:
    case Opcode::Return: break;
    default: return true;
  }
  // None of these goes on with the next instruction, which is reached only if something was sent
  // there.
  known.reset();
  return true;
}

bool ValuesOfRuns::MayReadEarlier() {
  // Bounds the time. With 1,000 registers and 100,000 instructions the product is 100,000,000,
  // more than 2^26 = 67,108,864, and the answer is true without a look at the code.
  constexpr std::size_t kMostWork = std::size_t{1} << 26;
  if (constant.empty()) return false;
  if (constant.size() * code.instructions.size() > kMostWork) return true;
  for (std::size_t i = 0; i < code.instructions.size(); ++i) {
    const auto place = static_cast<std::int32_t>(i);
    // Runs are taken to begin at both places, with only the constant registers known. This has to
    // precede the joining below, so that what was sent here can't add to them.
    if (i == 0 || i == code.derivativesStart) known = constant;
    // Jumps forwards to this place have all been passed by now. Coming from the instruction before
    // is one more way in.
    if (sent.contains(place)) {
      if (known) Send(place, *known);
      known = sent.extract(place).mapped();
    }
    if (!known) continue;
    if (const auto start = atStart.find(place); start != atStart.end()) start->second = *known;
    // Operands are checked first, since Follow marks the result: an addition that reads its own
    // target reads the earlier value.
    if (!AreOperandsKnown(code.instructions[i]) || !Follow(place)) return true;
  }
  return false;
}

}  // namespace

bool HasFewRounds(const Code& code, std::int64_t most) {
  if (!HasLoops(code)) return true;
  if (HasTexts(code)) return false;  // work on them counts as jumps
  std::int64_t product = 1;          // as loops may lie in each other
  for (std::size_t i = 0; i < code.instructions.size(); ++i) {
    if (code.instructions[i].opcode != Opcode::JumpBack) continue;
    const std::optional<CountedLoop> loop = FindCountedLoop(code, i);
    const auto rounds = loop ? ForEachRound(*loop, most, [](double) {}) : std::nullopt;
    if (!rounds) return false;
    // Two loops of 10 rounds give 11 * 11 = 121, which covers the 10 + 10 * 10 = 110 jumps of
    // nested ones. Before this line the product is at most `most`, and so are the rounds, so 64
    // bits suffice while `most` stays below about 3 billion.
    product *= *rounds + 1;
    if (product > most) return false;
  }
  return true;
}

bool MayReadEarlierValues(const Code& code) { return ValuesOfRuns(code).MayReadEarlier(); }

}  // namespace zolt::programs
