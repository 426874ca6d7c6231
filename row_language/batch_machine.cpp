#include "row_language/batch_machine.h"

#include <algorithm>
#include <limits>
#include <numeric>
#include <type_traits>
#include <utility>

namespace zolt::programs {
namespace {

constexpr std::size_t kFewestLanes = 16;
constexpr std::size_t kMostBytes = 4 << 20;
constexpr std::int64_t kMostRounds = 1 << 16;  // of loops, in one run
// Code with many divergent branches, such as large decision trees, runs faster row by row. That is assumed if
// on average fewer than one lane in four is active.
constexpr std::size_t kFewestLive = 4;
constexpr std::size_t kEnoughSteps = 128;  // before that average is used
constexpr std::size_t kOperands = std::tuple_size_v<Operands>;
constexpr std::size_t kMostConstants = 32;  // so many fit into the L1 cache with a copy for every lane
constexpr std::int32_t kNowhere = std::numeric_limits<std::int32_t>::max();

std::size_t BytesOfLane(const Code& code) {
  return std::accumulate(code.buffers.begin(), code.buffers.end(),
                         static_cast<std::size_t>(code.numberRegisters) * sizeof(double) +
                             static_cast<std::size_t>(code.textRegisters) * sizeof(Slice) + 1);
}

// The comparison of numbers that corresponds to one of cells.
Opcode OfNumbers(Opcode ofCells) {
  constexpr auto kFirst = static_cast<int>(Opcode::IsCellEqual), kSame = static_cast<int>(Opcode::IsEqual);
  static_assert(static_cast<int>(Opcode::IsCellGreaterOrEqual) - kFirst ==
                static_cast<int>(Opcode::IsGreaterOrEqual) - kSame);
  return static_cast<Opcode>(static_cast<int>(ofCells) - kFirst + kSame);
}

// Operations whose result depends only on numbers.
template <auto Operation>
constexpr bool kIsOfNumbers = [] {
  const Signature signature = SignatureOf(Operation);
  return signature.result != OperandKind::Text &&
         std::ranges::all_of(signature.operands, [](OperandKind kind) {
           return kind == OperandKind::None || kind == OperandKind::Number ||
                  kind == OperandKind::NumberTable;
         });
}();

// Makes an operation comparable at compile time: functions of different types can't be compared with ==.
template <auto Operation>
struct Is {};
template <auto One, auto Other>
constexpr bool kAreSame = std::is_same_v<Is<One>, Is<Other>>;

}  // namespace

// Operands of an operation whose result is the same for all lanes.
struct BatchMachine::UniformFrame {
  const BatchMachine& machine;

  template <typename T>
  decltype(auto) Operand(std::int32_t operand) const {
    if constexpr (KindOf<T>() == OperandKind::Number) {
      return machine.UniformNumber(operand);
    } else {
      return machine.code->Shared<T>(static_cast<std::size_t>(operand));
    }
  }
};

// These types access the value of an operand in each lane.
struct BufferLanes {
  char* first;
  std::size_t size;
  Buffer operator[](std::size_t lane) const { return {first + lane * size, size}; }
};

struct CellLanes {
  char* first;
  std::size_t step;
  std::size_t length;
  Cell operator[](std::size_t lane) const { return {first + lane * step, length}; }
  // Whether the cells are contiguous, aligned numbers.
  bool AreDense() const {
    return step == sizeof(double) && reinterpret_cast<std::uintptr_t>(first) % alignof(double) == 0;
  }
};

template <typename T>
struct UniformLanes {
  const T& value;
  const T& operator[](std::size_t) const { return value; }
};

// Calls an operation in each live lane and passes lane and result to `body`.
template <auto Operation>
struct InvokeLanes;

template <typename Result, typename... Parameters, Result (*Operation)(Parameters...)>
struct InvokeLanes<Operation> {
  template <typename Body>
  static void On(BatchMachine& machine, const Instruction& instruction, Body body) {
    machine.effort.Spend(machine.liveCount * (kTakesText<Operation> ? kTextCost : 1));
    Call(machine, instruction, body);
  }

 private:
  template <typename T>
  static std::size_t BytesOf(const T& operand) {
    if constexpr (std::is_same_v<T, Slice>) return operand.size();
    return 0;
  }
  template <typename Body>
  static void Call(BatchMachine& machine, const Instruction& instruction, Body body) {
    [&]<std::size_t... I>(std::index_sequence<I...>) {
      const auto call = [&](const auto&... operands) {
        if constexpr (kTakesText<Operation>) {
          if (!machine.jumps.empty()) {
            machine.ForEachLive([&](std::size_t lane) {
              machine.CountBytes(lane, (std::size_t{0} + ... + BytesOf(operands[lane])));
            });
          }
        }
        machine.ForEachLive([&](std::size_t lane) {
          if constexpr (std::is_void_v<Result>) {
            Operation(operands[lane]...);
          } else {
            body(lane, Operation(operands[lane]...));
          }
        });
      };
      call(machine.Lanes<Parameters>(instruction.operands[I], I)...);
    }
    (std::index_sequence_for<Parameters...>());
  }
};

bool BatchMachine::CanRun(const Code& code) {
  if (code.hasOrder) return false;
  const bool isSimple =
      std::none_of(code.instructions.begin(), code.instructions.end(), [](const Instruction& instruction) {
        return instruction.opcode == Opcode::Output || instruction.opcode == Opcode::Put;
      });
  return isSimple && BytesOfLane(code) * kFewestLanes <= kMostBytes;
}

BatchMachine::BatchMachine(std::shared_ptr<const Code> compiled, std::int64_t mostJumpsBack)
    : code(std::move(compiled)),
      mostLanes(std::min(kMostLanes, kMostBytes / BytesOfLane(*code) / kLaneGroup * kLaneGroup)),
      broadcastConstants(code->numbers.size() > kMostConstants ? 0 : code->numbers.size()),
      numberFile((broadcastConstants + static_cast<std::size_t>(code->numberRegisters) + kOperands) *
                 mostLanes / kLaneGroup),
      numbers(numberFile[broadcastConstants * mostLanes / kLaneGroup].numbers),
      contents(static_cast<std::size_t>(code->numberRegisters)),
      texts(static_cast<std::size_t>(code->textRegisters) * mostLanes),
      broadcastTexts(kOperands * mostLanes),
      live(mostLanes + kFilterGroup),
      resumeAt(mostLanes),
      jumps(HasLoops(*code) ? mostLanes : 0),
      mostJumps(mostJumpsBack) {
  std::size_t total = 0;
  for (const std::size_t size : code->buffers) {
    bufferOffsets.push_back(total);
    total += size * mostLanes;
  }
  bytes.resize(total);
  for (std::size_t i = 0; i < broadcastConstants; ++i) {
    std::fill_n(NumbersOf(-1 - static_cast<std::int64_t>(i)), mostLanes, code->numbers[i]);
  }
  // In code without order, retained variables are never assigned, or always before they are read.
  for (std::int32_t i = code->clearedNumbers; i < code->retainedNumbers; ++i) SetUniform(i, kMissing);
  for (const auto& [index, value, count] : code->initialNumbers) {
    for (std::int32_t i = 0; i < count; ++i) SetUniform(index + i, value);
  }
  for (const InitialText& initial : code->initialTexts) {
    for (std::size_t lane = 0; lane < mostLanes; ++lane) SetElement(initial.index, lane, initial.value);
  }
}

double BatchMachine::Number(std::size_t lane, std::int32_t index) const {
  if (IsUniform(index)) return UniformNumber(index);
  const double number = NumbersOf(index)[lane];
  return contents[static_cast<std::size_t>(index)] == Content::Unchecked ? operations::Finite(number)
                                                                         : number;
}

inline void BatchMachine::SetUniform(std::int32_t index, double value) {
  *NumbersOf(index) = value;
  contents[static_cast<std::size_t>(index)] = Content::Uniform;
}

template <auto Operation>
inline bool BatchMachine::AreUniform(const Operands& operands) const {
  constexpr Signature kSignature = SignatureOf(Operation);
  for (std::size_t i = 0; i < operands.size(); ++i) {
    if (kSignature.operands[i] == OperandKind::Number && !IsUniform(operands[i])) return false;
  }
  return true;
}

// Copies a uniform value to all lanes and makes results of vector arithmetic finite.
inline void BatchMachine::FillLanes(std::int32_t index) {
  double* const lanes = NumbersOf(index);
  const Content before = std::exchange(contents[static_cast<std::size_t>(index)], Content::PerLane);
  if (before == Content::Uniform) std::fill_n(lanes, laneCount, *lanes);
  if (before == Content::Unchecked) MakeFinite(lanes, laneCount);
}

template <typename T>
inline auto BatchMachine::Lanes(std::int32_t operand, std::size_t position, bool mayBeUnchecked) {
  constexpr OperandKind kKind = KindOf<T>();
  const auto index = static_cast<std::size_t>(operand);
  const auto broadcast = [&](const auto value, auto* lanes) {
    std::fill_n(lanes, laneCount, value);
    return lanes;
  };
  if constexpr (kKind == OperandKind::Number) {
    const bool isBroadcast = operand < 0 && broadcastConstants > 0;
    if (!isBroadcast && IsUniform(operand)) {
      return broadcast(UniformNumber(operand),
                       NumbersOf(code->numberRegisters + static_cast<std::int64_t>(position)));
    }
    if (!isBroadcast && !mayBeUnchecked) FillLanes(operand);
    return NumbersOf(operand);
  } else if constexpr (kKind == OperandKind::Text) {
    return operand < 0 ? broadcast(code->texts[~index], &broadcastTexts[position * mostLanes])
                       : &texts[index * mostLanes];
  } else if constexpr (kKind == OperandKind::Buffer) {
    return BufferLanes{bytes.data() + bufferOffsets[index], code->buffers[index]};
  } else if constexpr (kKind == OperandKind::Cell) {
    const auto& [areaIndex, value] = code->locations[index];
    const Area& area = areas[areaIndex];
    const auto length = static_cast<std::size_t>(value.length);
    if (const char* const dense = area.denseColumns ? area.denseColumns->Find(value) : nullptr) {
      return CellLanes{const_cast<char*>(dense) + firstRow * length, length, length};
    }
    return CellLanes{area.Of(firstRow) + value.offset, area.step, length};
  } else {
    return UniformLanes<std::remove_cvref_t<T>>{code->Shared<T>(index)};
  }
}

template <typename Body>
inline void BatchMachine::ForEachLive(Body body) {
  if (liveCount == laneCount) {
    for (std::size_t lane = 0; lane < laneCount; ++lane) body(lane);
  } else {
    if (std::exchange(areMarked, false)) ListMarked(marks, laneCount, 0, live.data());
    for (std::size_t i = 0; i < liveCount; ++i) body(live[i]);
  }
}

inline void BatchMachine::CountBytes(std::size_t lane, std::size_t count) {
  effort.Spend(count / kBytesPerUnit);
  jumps[lane] += static_cast<std::int64_t>(count / kBytesPerRound);
}

// Sets the position at which the live lanes continue. Lanes that stay after a conditional jump are included,
// but Join sets their position before it is used.
inline void BatchMachine::RedirectLive(std::int32_t target) {
  const bool isEnd = target + 1 == static_cast<std::int32_t>(code->instructions.size());
  if (!isAnyWaiting) {
    if (isEnd) return;
    isAnyWaiting = true;
    std::fill_n(resumeAt.begin(), laneCount, kNowhere);
  }
  ForEachLive([this, address = isEnd ? kNowhere : target](std::size_t lane) { resumeAt[lane] = address; });
}

// For all lanes.
void BatchMachine::CopyNumbers(std::int32_t from, std::int32_t to) {
  if (IsUniform(from)) return SetUniform(to, UniformNumber(from));
  if (from == to) return;
  std::memcpy(NumbersOf(to), NumbersOf(from), laneCount * sizeof(double));
  contents[static_cast<std::size_t>(to)] = contents[static_cast<std::size_t>(from)];
}

template <auto Operation>
void BatchMachine::ReadElements(const Instruction& instruction) {
  const ElementRegisters& elements = code->arrays[static_cast<std::size_t>(instruction.operands[0])];
  const auto read = [&](auto* results, auto missing, auto valueOf) {
    const double* const indices = Lanes<double>(instruction.operands[1], 1);
    ForEachLive([&](std::size_t lane) {
      const std::int32_t element = elements.Find(indices[lane]);
      const bool isOutside = element == ElementRegisters::kOutside;
      wasOutside |= isOutside;
      results[lane] = isOutside ? missing : valueOf(lane, element);
    });
  };
  effort.Spend(liveCount * (kTakesText<Operation> ? kTextCost : 1));
  if constexpr (kAreSame<Operation, &operations::TextElement>) {
    read(TextsOf(instruction.result), Slice(),
         [this](std::size_t lane, std::int32_t element) { return Text(lane, element); });
  } else if constexpr (kAreSame<Operation, &operations::Element>) {
    if (liveCount == laneCount && IsUniform(instruction.operands[1])) {
      const std::int32_t element = elements.Find(UniformNumber(instruction.operands[1]));
      if (element != ElementRegisters::kOutside) return CopyNumbers(element, instruction.result);
    }
    FillLanes(instruction.result);  // as `result` may be an element itself
    read(NumbersOf(instruction.result), elements.outside,
         [this](std::size_t lane, std::int32_t element) { return Number(lane, element); });
  }
}

inline void BatchMachine::SetElement(std::int32_t index, std::size_t lane, double value) {
  if (contents[static_cast<std::size_t>(index)] != Content::PerLane) FillLanes(index);
  NumbersOf(index)[lane] = value;
}

void BatchMachine::SetElement(std::int32_t index, std::size_t lane, Slice value) {
  const std::size_t size = code->buffers[static_cast<std::size_t>(index)];
  char* const room = bytes.data() + bufferOffsets[static_cast<std::size_t>(index)] + lane * size;
  TextsOf(index)[lane] = operations::KeepText(value, {room, size}, *code->encoding);
}

template <auto Operation>
inline void BatchMachine::Calculate(const Instruction& instruction) {
  double* const results = NumbersOf(instruction.result);
  if (liveCount == laneCount) {
    contents[static_cast<std::size_t>(instruction.result)] = CalculateAll<Operation>(instruction, results);
  } else {
    FillLanes(instruction.result);  // lanes that aren't live keep their values
    InvokeLanes<Operation>::On(*this, instruction,
                               [results](std::size_t lane, double value) { results[lane] = value; });
  }
}

template <auto Operation>
inline BatchMachine::Content BatchMachine::CalculateAll(const Instruction& instruction, double* results) {
  if constexpr (kIsOfNumbers<Operation>) {
    if (AreUniform<Operation>(instruction.operands)) {
      effort.Spend(1);
      *results = Invoke<Operation>::On(UniformFrame{*this}, instruction);
      return Content::Uniform;
    }
  }
  if constexpr (std::is_pointer_v<decltype(kVectorized<Operation>)>) {
    effort.Spend(liveCount);
    kVectorized<Operation>(
        Lanes<double>(instruction.operands[0], 0, true),
        Lanes<double>(instruction.operands[1], 1, !kAreSame<Operation, &operations::Divide>), laneCount,
        results);
    return Content::Unchecked;
  }
  if constexpr (kAreSame<Operation, &operations::Load>) {
    const CellLanes cells = Lanes<Cell>(instruction.operands[0], 0);
    if (cells.step == sizeof(double)) {
      effort.Spend(liveCount);
      std::memcpy(results, cells.first, laneCount * sizeof(double));
      return Content::PerLane;
    }
  }
  InvokeLanes<Operation>::On(*this, instruction,
                             [results](std::size_t lane, double value) { results[lane] = value; });
  return Content::PerLane;
}

// Conditional jump: returns the position at which the live lanes continue. If all lanes are live and go the
// same way, as in most tests of a loop, no positions are set.
template <auto Test>
inline std::int32_t BatchMachine::Split(const Instruction& instruction, Opcode test, std::int32_t next) {
  if (liveCount < laneCount) {
    RedirectLive(instruction.result);
    KeepRemaining<Test>(instruction, test);
    return next;
  }
  if constexpr (kAreSame<Test, &operations::SetElement>) {
    if (IsUniform(instruction.operands[1])) {
      const ElementRegisters& elements = code->arrays[static_cast<std::size_t>(instruction.operands[0])];
      const std::int32_t element = elements.Find(UniformNumber(instruction.operands[1]));
      if (element == ElementRegisters::kOutside) return instruction.result;
      effort.Spend(liveCount);
      CopyNumbers(instruction.operands[2], element);
      return next;
    }
  }
  if constexpr (kIsOfNumbers<Test>) {
    if (AreUniform<Test>(instruction.operands)) {
      effort.Spend(1);
      const bool holds = Invoke<Test>::On(UniformFrame{*this}, instruction);
      return holds == instruction.sense ? instruction.result : next;
    }
  }
  KeepRemaining<Test>(instruction, test);
  if (liveCount == laneCount) return next;
  const std::size_t remaining = std::exchange(liveCount, laneCount);
  if (remaining == 0) return instruction.result;
  RedirectLive(instruction.result);
  liveCount = remaining;
  return next;
}

// Keeps the lanes live for which the comparison gives `sense`.
void BatchMachine::FilterLive(Opcode comparison, bool sense, const double* values, double limit) {
  const bool areListed = liveCount < laneCount && !areMarked;
  if (!areMarked || liveCount == laneCount) {
    std::fill_n(marks.begin(), laneCount, 1);
    std::fill_n(&marks[laneCount], kFilterGroup, 0);
  }
  const std::size_t marked = KeepMarks(comparison, sense, values, limit, laneCount, marks);
  areMarked = !areListed;
  if (areListed) {
    const auto end = std::remove_if(live.begin(), live.begin() + static_cast<std::ptrdiff_t>(liveCount),
                                    [this](std::uint16_t lane) { return marks[lane] == 0; });
    liveCount = static_cast<std::size_t>(end - live.begin());
  } else {
    liveCount = marked;
  }
}

template <auto Test>
inline void BatchMachine::KeepRemaining(const Instruction& instruction, Opcode test) {
  std::size_t remaining = 0;
  const auto sort = [&, lanes = live.data(), sense = instruction.sense](std::size_t lane, bool holds) {
    lanes[remaining] = static_cast<std::uint16_t>(lane);
    remaining += holds != sense;
  };
  if constexpr (std::is_same_v<decltype(Test), bool (*)(double, double, double)>) {  // loop condition
    static_assert(Test == &operations::IsPast);
    if (liveCount == laneCount && instruction.sense &&
        !IsAnyPast(Lanes<double>(instruction.operands[0], 0), Lanes<double>(instruction.operands[1], 1),
                   Lanes<double>(instruction.operands[2], 2), laneCount)) {
      return;
    }
  }
  constexpr bool isOfNumbers = std::is_same_v<decltype(Test), bool (*)(double, double)>;
  if constexpr (isOfNumbers || std::is_same_v<decltype(Test), bool (*)(Cell, double)>) {
    if (IsUniform(instruction.operands[1])) {
      const auto values = Lanes<std::conditional_t<isOfNumbers, double, Cell>>(instruction.operands[0], 0);
      const double limit = UniformNumber(instruction.operands[1]);
      const double* dense;
      if constexpr (isOfNumbers) {
        dense = values;
      } else {
        dense = values.AreDense() ? reinterpret_cast<const double*>(values.first) : nullptr;
      }
      if (dense && !IsMissing(limit)) {
        return FilterLive(isOfNumbers ? test : OfNumbers(test), !instruction.sense, dense, limit);
      }
      ForEachLive([&](std::size_t lane) { sort(lane, Test(values[lane], limit)); });
      liveCount = remaining;
      areMarked = false;
      return;
    }
  }
  if constexpr (kTakesArray<Test>) {
    constexpr bool isOfTexts = kAreSame<Test, &operations::SetTextElement>;
    const ElementRegisters& elements = code->arrays[static_cast<std::size_t>(instruction.operands[0])];
    const double* const indices = Lanes<double>(instruction.operands[1], 1);
    const auto* const values =
        Lanes<std::conditional_t<isOfTexts, Slice, double>>(instruction.operands[2], 2);
    effort.Spend(liveCount * (isOfTexts ? kTextCost : 1));
    ForEachLive([&](std::size_t lane) {
      const std::int32_t element = elements.Find(indices[lane]);
      if constexpr (isOfTexts) {
        if (!jumps.empty()) CountBytes(lane, values[lane].size());
      }
      if (element != ElementRegisters::kOutside) SetElement(element, lane, values[lane]);
      sort(lane, element != ElementRegisters::kOutside);
    });
  } else {
    InvokeLanes<Test>::On(*this, instruction, sort);
  }
  liveCount = remaining;
  areMarked = false;
}

// Jump table: each live lane continues at the jump that the table has for its value.
template <typename Value, typename Table>
void BatchMachine::JumpByTable(const Instruction& instruction, std::int32_t address) {
  const auto values = Lanes<Value>(instruction.operands[0], 0);
  const Table& table = code->Shared<Table>(static_cast<std::size_t>(instruction.operands[1]));
  RedirectLive(address + 1);
  ForEachLive([&](std::size_t lane) { resumeAt[lane] = address + 2 + table.Find(values[lane]); });
  liveCount = 0;
}

inline void BatchMachine::Join(std::int32_t address) {
  if (!isAnyWaiting || liveCount == laneCount) return;
  ForEachLive([&](std::size_t lane) { resumeAt[lane] = address; });
  liveCount = FilterLanes(resumeAt.data(), address, laneCount, live.data());
  areMarked = false;
  isAnyWaiting = liveCount < laneCount;
}

// False if the live lanes should be finished one by one.
bool BatchMachine::MayJumpBack() {
  constexpr std::size_t kFew = 16;  // as expensive as all lanes
  constexpr std::int64_t kRoundsOfFew = 64;
  effort.Spend(liveCount);  // not included in tests of numbers
  roundsLeft -= liveCount < kFew ? kMostRounds / kRoundsOfFew : 1;
  bool may = roundsLeft >= 0;
  if (code->textRegisters > 0) {  // without texts, no lane has made more jumps than there were rounds
    ForEachLive([&](std::size_t lane) { may &= commonJumps + jumps[lane] < mostJumps; });
  }
  return may;
}

void BatchMachine::SaveUnfinishedLanes() {
  for (std::size_t lane = 0; lane < laneCount; ++lane) {
    if (resumeAt[lane] == kNowhere) continue;
    const std::int64_t before = jumps.empty() ? 0 : commonJumps + jumps[lane];
    unfinishedLanes.push_back({lane, static_cast<std::size_t>(resumeAt[lane]), before});
  }
}

bool BatchMachine::JumpBack(std::int32_t address) {
  if (!MayJumpBack()) {
    RedirectLive(address);
    SaveUnfinishedLanes();
    return false;
  }
  if (liveCount == laneCount) {
    ++commonJumps;
  } else {
    ForEachLive([this](std::size_t lane) { ++jumps[lane]; });
  }
  return true;
}

std::uint16_t* BatchMachine::Run(const Area* areaAddresses, std::size_t first, std::size_t count,
                                 std::uint16_t* selected, std::size_t start) {
  areas = areaAddresses;
  firstRow = first;
  laneCount = liveCount = count;
  isAnyWaiting = false;
  failure = 0;
  roundsLeft = std::min(kMostRounds, mostJumps);
  unfinishedLanes.clear();
  std::ranges::fill(jumps, 0);
  commonJumps = 0;
  for (std::int32_t i = 0; i < code->clearedNumbers; ++i) SetUniform(i, kMissing);
  std::fill_n(texts.begin(), static_cast<std::size_t>(code->clearedTexts) * mostLanes, Slice());

  std::size_t steps = 0, stepsOfLanes = 0;
  for (auto address = static_cast<std::int32_t>(start);;) {
    const Instruction& instruction = code->instructions[static_cast<std::size_t>(address)];
    if (instruction.isJoin) Join(address);
    ++steps;
    stepsOfLanes += liveCount;
    std::int32_t next = address + 1;
    const auto keepText = [&](std::size_t lane, Slice value) {
      texts[static_cast<std::size_t>(instruction.result) * mostLanes + lane] = value;
    };
    switch (instruction.opcode) {
#define VALUE(name)                                                                   \
  case Opcode::name:                                                                  \
    if constexpr (kTakesArray<&operations::name>) {                                   \
      ReadElements<&operations::name>(instruction);                                   \
    } else if constexpr (SignatureOf(operations::name).result == OperandKind::Text) { \
      InvokeLanes<&operations::name>::On(*this, instruction, keepText);               \
    } else {                                                                          \
      Calculate<&operations::name>(instruction);                                      \
    }                                                                                 \
    break;
#define EFFECT(name)                                                            \
  case Opcode::name:                                                            \
    InvokeLanes<&operations::name>::On(*this, instruction, [](std::size_t) {}); \
    break;
#define TEST(name)                                                    \
  VALUE(name)                                                         \
  case Opcode::JumpIf##name:                                          \
    next = Split<&operations::name>(instruction, Opcode::name, next); \
    break;
#include "row_language/operations.def"
#undef VALUE
#undef EFFECT
#undef TEST
      case Opcode::Return:
        if (instruction.result != 0 && instruction.result != kRowSelected) {
          failure = instruction.result;
          return selected;
        }
        if (instruction.result == kRowSelected && liveCount < laneCount && areMarked) {
          selected += ListMarked(marks, laneCount, first, selected);
        } else if (instruction.result == kRowSelected) {
          ForEachLive([&](std::size_t lane) { *selected++ = static_cast<std::uint16_t>(first + lane); });
        }
        RedirectLive(static_cast<std::int32_t>(code->instructions.size()) - 1);
        liveCount = 0;
        break;
      case Opcode::Jump:
        if (liveCount == laneCount) {
          next = instruction.result;
        } else {
          RedirectLive(instruction.result);
          liveCount = 0;
        }
        break;
      case Opcode::Switch: JumpByTable<double, NumberTable>(instruction, address); break;
      case Opcode::SwitchText: JumpByTable<Slice, TextTable>(instruction, address); break;
      case Opcode::JumpBack:
        if (!JumpBack(address)) return selected;
        next = instruction.result;
        break;
      case Opcode::Output:
      case Opcode::Put: break;  // excluded by CanRun
    }
    address = next;
    if (liveCount == 0) {
      if (!isAnyWaiting) return selected;
      address = LowestOf(resumeAt.data(), laneCount);
      if (address == kNowhere) return selected;
      if (mostJumps > 0 && steps >= kEnoughSteps && stepsOfLanes * kFewestLive < steps * laneCount) {
        SaveUnfinishedLanes();
        hasDiverged |= laneCount == mostLanes && unfinishedLanes.size() > laneCount / 2;
        return selected;
      }
    }
  }
}

}  // namespace zolt::programs
