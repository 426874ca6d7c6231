#include "host/extensions/row_language/batch_machine.h"

#include <algorithm>
#include <limits>
#include <numeric>
#include <type_traits>
#include <utility>

#include "host/extensions/row_language/lane_arithmetic.h"
#include "host/extensions/row_language/lane_filter.h"

namespace zolt::programs {
namespace {

constexpr std::size_t kFewestLanes = 16;
constexpr std::size_t kMostBytes = 4 << 20;
constexpr std::int64_t kMostRounds = 1 << 16;  // of loops in a run
constexpr std::size_t kMostConstants = 32;     // that stay in a near cache, in every lane
constexpr std::int32_t kNowhere = std::numeric_limits<std::int32_t>::max();

std::size_t BytesOfLane(const Code& code) {
  return std::accumulate(code.buffers.begin(), code.buffers.end(),
                         static_cast<std::size_t>(code.numberRegisters) * sizeof(double) +
                             static_cast<std::size_t>(code.textRegisters) * sizeof(Slice) + 1);
}

// Their length counts as effort, which isn't known for many rows at once.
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

// The comparison of numbers that does the same as one of cells.
Opcode OfNumbers(Opcode ofCells) {
  constexpr auto kFirst = static_cast<int>(Opcode::IsCellEqual), kSame = static_cast<int>(Opcode::IsEqual);
  static_assert(static_cast<int>(Opcode::IsCellGreaterOrEqual) - kFirst ==
                static_cast<int>(Opcode::IsGreaterOrEqual) - kSame);
  return static_cast<Opcode>(static_cast<int>(ofCells) - kFirst + kSame);
}

}  // namespace

// What an operand is in each lane.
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
  // Whether they can be read as an array of numbers.
  bool AreDense() const {
    return step == sizeof(double) && reinterpret_cast<std::uintptr_t>(first) % alignof(double) == 0;
  }
};

template <typename T>
struct SharedLanes {
  const T& value;
  const T& operator[](std::size_t) const { return value; }
};

// Calls an operation in each live lane and hands `body` the lane and the result.
template <auto Operation>
struct InvokeLanes;

template <typename Result, typename... Parameters, Result (*Operation)(Parameters...)>
struct InvokeLanes<Operation> {
  template <typename Body>
  static void On(BatchMachine& machine, const Instruction& instruction, Body body) {
    // BatchMachine::CanRun refuses code with arrays.
    if constexpr (!kTakesArray<Operation>) {
      machine.effort.Spend(machine.liveCount * (kTakesText<Operation> ? kTextEffort : 1));
      Call(machine, instruction, body);
    }
  }

 private:
  template <typename Body>
  static void Call(BatchMachine& machine, const Instruction& instruction, Body body) {
    [&]<std::size_t... I>(std::index_sequence<I...>) {
      const auto call = [&](const auto&... operands) {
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
  if (code.hasOrder || !code.arrays.empty()) return false;
  const bool isSimple =
      std::none_of(code.instructions.begin(), code.instructions.end(), [](const Instruction& instruction) {
        return instruction.opcode == Opcode::Output || instruction.opcode == Opcode::Put;
      });
  return isSimple && !(HasLoops(code) && HasTexts(code)) && BytesOfLane(code) * kFewestLanes <= kMostBytes;
}

BatchMachine::BatchMachine(std::shared_ptr<const Code> compiled, std::int64_t mostJumps)
    : code(std::move(compiled)),
      mostLanes(std::min(kMostLanes, kMostBytes / BytesOfLane(*code) / kLaneGroup * kLaneGroup)),
      numbers(static_cast<std::size_t>(code->numberRegisters) * mostLanes),
      texts(static_cast<std::size_t>(code->textRegisters) * mostLanes),
      spreadNumbers(std::tuple_size_v<decltype(Instruction::operands)> * mostLanes),
      spreadTexts(spreadNumbers.size()),
      live(mostLanes + kFilterGroup),
      places(mostLanes),
      jumps(HasLoops(*code) ? mostLanes : 0),
      mostRounds(std::min(kMostRounds, mostJumps)) {
  std::size_t total = 0;
  for (const std::size_t size : code->buffers) {
    bufferOffsets.push_back(total);
    total += size * mostLanes;
  }
  bytes.resize(total);
  if (code->numbers.size() > kMostConstants) return;
  for (const double constant : code->numbers) constants.insert(constants.end(), mostLanes, constant);
}

template <typename T>
inline auto BatchMachine::Lanes(std::int32_t operand, std::size_t position) {
  constexpr OperandKind kKind = KindOf<T>();
  const auto index = static_cast<std::size_t>(operand);
  const auto spread = [&](const auto& all, auto& room) {
    const auto lanes = room.begin() + static_cast<std::ptrdiff_t>(position * mostLanes);
    std::fill_n(lanes, laneCount, all[~index]);
    return &*lanes;
  };
  if constexpr (kKind == OperandKind::Number) {
    if (operand < 0 && !constants.empty()) return &constants[~index * mostLanes];
    return operand < 0 ? spread(code->numbers, spreadNumbers) : &numbers[index * mostLanes];
  } else if constexpr (kKind == OperandKind::Text) {
    return operand < 0 ? spread(code->texts, spreadTexts) : &texts[index * mostLanes];
  } else if constexpr (kKind == OperandKind::Buffer) {
    return BufferLanes{bytes.data() + bufferOffsets[index], code->buffers[index]};
  } else if constexpr (kKind == OperandKind::Cell) {
    const Place& place = code->places[index];
    const Area& area = areas[place.area];
    const auto length = static_cast<std::size_t>(place.length);
    const ValuePlace column{.offset = place.offset, .length = place.length};
    if (const char* const dense = area.beside ? area.beside->Find(column) : nullptr) {
      return CellLanes{const_cast<char*>(dense) + firstRow * length, length, length};
    }
    return CellLanes{area.Of(firstRow) + place.offset, area.step, length};
  } else {
    return SharedLanes<std::remove_cvref_t<T>>{code->Shared<T>(index)};
  }
}

template <typename Body>
inline void BatchMachine::ForEachLive(Body body) const {
  if (liveCount == laneCount) {
    for (std::size_t lane = 0; lane < laneCount; ++lane) body(lane);
  } else {
    for (std::size_t i = 0; i < liveCount; ++i) body(live[i]);
  }
}

// Notes that the live lanes go on at `target`. For those that a conditional jump leaves here that is wrong
// until Join notes their place.
inline void BatchMachine::SendLive(std::int32_t target) {
  const bool isEnd = target + 1 == static_cast<std::int32_t>(code->instructions.size());
  if (!isAnyWaiting) {
    if (isEnd) return;
    isAnyWaiting = true;
    std::fill_n(places.begin(), laneCount, kNowhere);
  }
  ForEachLive([this, place = isEnd ? kNowhere : target](std::size_t lane) { places[lane] = place; });
}

template <auto Operation, typename Keep>
inline void BatchMachine::Calculate(const Instruction& instruction, Keep keep) {
  if constexpr (std::is_pointer_v<decltype(kOfAllLanes<Operation>)>) {
    if (liveCount == laneCount) {
      effort.Spend(liveCount);
      return kOfAllLanes<Operation>(Lanes<double>(instruction.operands[0], 0),
                                    Lanes<double>(instruction.operands[1], 1), laneCount,
                                    &numbers[static_cast<std::size_t>(instruction.result) * mostLanes]);
    }
  }
  InvokeLanes<Operation>::On(*this, instruction, keep);
}

// Where all lanes are live, most tests of a loop send none away, and there is nothing to note.
template <auto Test>
inline void BatchMachine::Split(const Instruction& instruction, Opcode test) {
  const bool wereAll = liveCount == laneCount;
  if (!wereAll) SendLive(instruction.result);
  KeepStaying<Test>(instruction, test);
  if (!wereAll || liveCount == laneCount) return;
  const std::size_t staying = std::exchange(liveCount, laneCount);
  SendLive(instruction.result);
  liveCount = staying;
}

template <auto Test>
inline void BatchMachine::KeepStaying(const Instruction& instruction, Opcode test) {
  std::size_t staying = 0;
  const auto sort = [&, lanes = live.data(), sense = instruction.sense](std::size_t lane, bool holds) {
    lanes[staying] = static_cast<std::uint16_t>(lane);
    staying += holds != sense;
  };
  if constexpr (std::is_same_v<decltype(Test), bool (*)(double, double, double)>) {  // the end of a loop
    static_assert(Test == &operations::IsPast);
    if (liveCount == laneCount && instruction.sense &&
        !IsAnyPast(Lanes<double>(instruction.operands[0], 0), Lanes<double>(instruction.operands[1], 1),
                   Lanes<double>(instruction.operands[2], 2), laneCount)) {
      return;
    }
  }
  constexpr bool isOfNumbers = std::is_same_v<decltype(Test), bool (*)(double, double)>;
  if constexpr (isOfNumbers || std::is_same_v<decltype(Test), bool (*)(Cell, double)>) {
    if (instruction.operands[1] < 0) {
      const auto values = Lanes<std::conditional_t<isOfNumbers, double, Cell>>(instruction.operands[0], 0);
      const double limit = code->NumberConstant(instruction.operands[1]);
      if constexpr (isOfNumbers) {
        if (liveCount == laneCount && !IsMissing(limit)) {
          liveCount = FilterLanes(test, !instruction.sense, values, limit, laneCount, live.data());
          return;
        }
      } else if (values.AreDense() && !IsMissing(limit)) {
        const auto* const dense = reinterpret_cast<const double*>(values.first);
        const Opcode comparison = OfNumbers(test);
        const bool sense = !instruction.sense;
        liveCount = liveCount == laneCount
                        ? FilterLanes(comparison, sense, dense, limit, laneCount, live.data())
                        : FilterLanes(comparison, sense, dense, limit, laneCount, live.data(), liveCount);
        return;
      }
      ForEachLive([&](std::size_t lane) { sort(lane, Test(values[lane], limit)); });
      liveCount = staying;
      return;
    }
  }
  InvokeLanes<Test>::On(*this, instruction, sort);
  liveCount = staying;
}

// Each live lane goes on at the jump behind the Switch that the table has for its value.
template <typename Value, typename Table>
void BatchMachine::Spread(const Instruction& instruction, std::int32_t place) {
  const auto values = Lanes<Value>(instruction.operands[0], 0);
  const Table& table = code->Shared<Table>(static_cast<std::size_t>(instruction.operands[1]));
  SendLive(place + 1);
  ForEachLive([&](std::size_t lane) { places[lane] = place + 2 + table.Find(values[lane]); });
  liveCount = 0;
}

inline void BatchMachine::Join(std::int32_t place) {
  if (!isAnyWaiting || liveCount == laneCount) return;
  ForEachLive([&](std::size_t lane) { places[lane] = place; });
  liveCount = FilterLanes(places.data(), place, laneCount, live.data());
  isAnyWaiting = liveCount < laneCount;
}

// False when those that are left had better go on one by one.
bool BatchMachine::JumpBack(std::int32_t target) {
  constexpr std::size_t kFew = 16;  // that cost as much as all would
  constexpr std::int64_t kRoundsOfFew = 64;
  effort.Spend(liveCount);  // which tests of numbers don't
  if (liveCount == laneCount) {
    ++jumpsOfAll;
  } else {
    ForEachLive([this](std::size_t lane) { ++jumps[lane]; });
  }
  roundsLeft -= liveCount < kFew ? kMostRounds / kRoundsOfFew : 1;
  if (roundsLeft > 0 && liveCount == laneCount) return true;  // at once
  SendLive(target);
  liveCount = 0;
  if (roundsLeft > 0) return true;
  for (std::size_t lane = 0; lane < laneCount; ++lane) {
    if (places[lane] != kNowhere)
      rests.push_back({lane, static_cast<std::size_t>(places[lane]), jumpsOfAll + jumps[lane]});
  }
  return false;
}

std::uint16_t* BatchMachine::Run(const Area* areaAddresses, std::size_t first, std::size_t count,
                                 std::uint16_t* selected, std::size_t start) {
  areas = areaAddresses;
  firstRow = first;
  laneCount = liveCount = count;
  isAnyWaiting = false;
  roundsLeft = mostRounds;
  rests.clear();
  std::ranges::fill(jumps, 0);
  jumpsOfAll = 0;
  std::fill_n(numbers.begin(), static_cast<std::size_t>(code->clearedNumbers) * mostLanes, kMissing);
  std::fill_n(texts.begin(), static_cast<std::size_t>(code->clearedTexts) * mostLanes, Slice());

  for (auto place = static_cast<std::int32_t>(start);;) {
    const Instruction& instruction = code->instructions[static_cast<std::size_t>(place)];
    if (instruction.isJoin) Join(place);
    const auto keep = [&](auto& file) {
      return [lanes = &file[static_cast<std::size_t>(instruction.result) * mostLanes]](
                 std::size_t lane, auto value) { lanes[lane] = value; };
    };
    switch (instruction.opcode) {
#define VALUE(name)                                                            \
  case Opcode::name:                                                           \
    if constexpr (SignatureOf(operations::name).result == OperandKind::Text) { \
      InvokeLanes<&operations::name>::On(*this, instruction, keep(texts));     \
    } else {                                                                   \
      Calculate<&operations::name>(instruction, keep(numbers));                \
    }                                                                          \
    break;
#define EFFECT(name)                                                            \
  case Opcode::name:                                                            \
    InvokeLanes<&operations::name>::On(*this, instruction, [](std::size_t) {}); \
    break;
#define TEST(name)                                       \
  VALUE(name)                                            \
  case Opcode::JumpIf##name:                             \
    Split<&operations::name>(instruction, Opcode::name); \
    break;
#include "host/extensions/row_language/operations.def"
#undef VALUE
#undef EFFECT
#undef TEST
      case Opcode::Return:
        if (instruction.result != 0) {
          ForEachLive([&](std::size_t lane) { *selected++ = static_cast<std::uint16_t>(first + lane); });
        }
        SendLive(static_cast<std::int32_t>(code->instructions.size()) - 1);
        liveCount = 0;
        break;
      case Opcode::Jump:
        SendLive(instruction.result);
        liveCount = 0;
        break;
      case Opcode::Switch: Spread<double, NumberTable>(instruction, place); break;
      case Opcode::SwitchText: Spread<Slice, TextTable>(instruction, place); break;
      case Opcode::JumpBack:
        if (!JumpBack(instruction.result)) return selected;
        if (liveCount == 0) break;
        place = instruction.result;
        continue;
      case Opcode::Output:
      case Opcode::Put: break;  // refused by CanRun
    }
    ++place;
    if (liveCount == 0) {
      if (!isAnyWaiting) return selected;
      place = kNowhere;
      for (std::size_t lane = 0; lane < laneCount; ++lane) place = std::min(place, places[lane]);
      if (place == kNowhere) return selected;
    }
  }
}

}  // namespace zolt::programs
