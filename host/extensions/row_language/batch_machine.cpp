/*
 * Runs a compiled program on many rows at once: each instruction is carried out for all live
 * lanes, one lane a row, before the next one. Registers are arrays over the lanes, though a number
 * register may hold one value for all (Shared) or results still to be made finite (Rough). Where a
 * test divides the lanes, `places` notes where those sent away go on, and Join takes them in again
 * there. CanRun has to approve the code before a machine is made. Run starts with new lanes each
 * time and leaves those that had better go on singly in `rests`.
 */
#include "host/extensions/row_language/batch_machine.h"

#include <algorithm>
#include <limits>
#include <numeric>
#include <type_traits>
#include <utility>

namespace zolt::programs {
namespace {

constexpr std::size_t kFewestLanes = 16;
constexpr std::size_t kMostBytes = 4 << 20;
constexpr std::int64_t kMostRounds = 1 << 16;  // of loops in a run
// Code that sends rows this way and that, as large trees do, is slower here: where fewer than one lane in
// four is live in a step.
constexpr std::size_t kFewestLive = 4;
constexpr std::size_t kEnoughSteps = 128;  // to say so
constexpr std::size_t kOperands = std::tuple_size_v<Operands>;
constexpr std::size_t kMostConstants = 32;  // that stay in a near cache, in every lane
// Greater than the index of an instruction, so the lowest of all places is this only when no lane
// waits.
constexpr std::int32_t kNowhere = std::numeric_limits<std::int32_t>::max();

// The 1 at the end keeps the sum above zero, because the constructor divides by it.
std::size_t BytesOfLane(const Code& code) {
  return std::accumulate(code.buffers.begin(), code.buffers.end(),
                         static_cast<std::size_t>(code.numberRegisters) * sizeof(double) +
                             static_cast<std::size_t>(code.textRegisters) * sizeof(Slice) + 1);
}

// The comparison of numbers that does the same as one of cells.
Opcode OfNumbers(Opcode ofCells) {
  // Shifts by the distance between the two groups of opcodes, which must therefore list their
  // comparisons in the same order; the assertion compares only their extent.
  constexpr auto kFirst = static_cast<int>(Opcode::IsCellEqual), kSame = static_cast<int>(Opcode::IsEqual);
  static_assert(static_cast<int>(Opcode::IsCellGreaterOrEqual) - kFirst ==
                static_cast<int>(Opcode::IsGreaterOrEqual) - kSame);
  return static_cast<Opcode>(static_cast<int>(ofCells) - kFirst + kSame);
}

// Operations that the values of numbers alone decide.
template <auto Operation>
constexpr bool kIsOfNumbers = [] {
  const Signature signature = SignatureOf(Operation);
  // Cells and texts may differ from lane to lane even if all numbers are shared, so operations
  // that take or give them don't count.
  return signature.result != OperandKind::Text &&
         std::ranges::all_of(signature.operands, [](OperandKind kind) {
           return kind == OperandKind::None || kind == OperandKind::Number ||
                  kind == OperandKind::NumberTable;
         });
}();

// Pointers to functions of different types can't be compared with each other, but types made from
// them can.
template <auto Operation>
struct Is {};
template <auto One, auto Other>
constexpr bool kAreSame = std::is_same_v<Is<One>, Is<Other>>;

}  // namespace

// The operands of an operation that gives the same for all lanes.
struct BatchMachine::SharedFrame {
  const BatchMachine& machine;

  template <typename T>
  decltype(auto) Operand(std::int32_t operand) const {
    if constexpr (KindOf<T>() == OperandKind::Number) {
      return machine.SharedNumber(operand);
    } else {
      // Only operations that pass kIsOfNumbers get here, so this operand is a table, which belongs
      // to the code and not to a lane.
      return machine.code->Shared<T>(static_cast<std::size_t>(operand));
    }
  }
};

// What an operand is in each lane.
struct BufferLanes {
  char* first;
  std::size_t size;
  // With a size of 20, lane 3 has bytes 60 to 79.
  Buffer operator[](std::size_t lane) const { return {first + lane * size, size}; }
};

// The step is the distance between the cells of neighbouring rows: the length of the cell where a
// column is stored by itself, the length of a row otherwise.
struct CellLanes {
  char* first;
  std::size_t step;
  std::size_t length;
  Cell operator[](std::size_t lane) const { return {first + lane * step, length}; }
  // Whether they can be read as an array of numbers.
  bool AreDense() const {
    // Reading through a pointer to double also requires an aligned address, which cells inside
    // rows needn't have.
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
    // Effort is charged for live lanes only, and before the work is done.
    machine.effort.Spend(machine.liveCount * (kTakesText<Operation> ? kTextEffort : 1));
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
          // Without loops `jumps` is empty and there is nothing to limit, so bytes are counted
          // only in code that may repeat them.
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
      // The position gives each operand its own room for spreading, so two shared operands of one
      // instruction don't overwrite each other.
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
  // At least 16 lanes must fit into 4 MiB, so a lane may take up to 256 KiB.
  return isSimple && BytesOfLane(code) * kFewestLanes <= kMostBytes;
}

// The number of lanes is what fits into kMostBytes, rounded down to whole groups. `numberFile`
// holds the spread constants, then the registers, then one row for each operand that Lanes has to
// spread. As `numbers` points to the first register, constant i has the index -1 - i. With more
// than kMostConstants constants none is spread here, and Lanes does it on demand.
BatchMachine::BatchMachine(std::shared_ptr<const Code> compiled, std::int64_t mostJumpsBack)
    : code(std::move(compiled)),
      mostLanes(std::min(kMostLanes, kMostBytes / BytesOfLane(*code) / kLaneGroup * kLaneGroup)),
      spreadConstants(code->numbers.size() > kMostConstants ? 0 : code->numbers.size()),
      numberFile((spreadConstants + static_cast<std::size_t>(code->numberRegisters) + kOperands) * mostLanes /
                 kLaneGroup),
      numbers(numberFile[spreadConstants * mostLanes / kLaneGroup].numbers),
      contents(static_cast<std::size_t>(code->numberRegisters)),
      texts(static_cast<std::size_t>(code->textRegisters) * mostLanes),
      spreadTexts(kOperands * mostLanes),
      live(mostLanes + kFilterGroup),
      places(mostLanes),
      jumps(HasLoops(*code) ? mostLanes : 0),
      mostJumps(mostJumpsBack) {
  // The rooms of a buffer lie together for all lanes: with 64 lanes, buffers of 10 and 20 bytes
  // begin at 0 and 640, and the total is 1920.
  std::size_t total = 0;
  for (const std::size_t size : code->buffers) {
    bufferOffsets.push_back(total);
    total += size * mostLanes;
  }
  bytes.resize(total);
  for (std::size_t i = 0; i < spreadConstants; ++i) {
    std::fill_n(NumbersOf(-1 - static_cast<std::int64_t>(i)), mostLanes, code->numbers[i]);
  }
  // What keeps its value from row to row here is never assigned, or always before it is read.
  for (std::int32_t i = code->clearedNumbers; i < code->keptNumbers; ++i) SetShared(i, kMissing);
  for (const auto& [index, value, count] : code->initialNumbers) {
    for (std::int32_t i = 0; i < count; ++i) SetShared(index + i, value);
  }
  for (const InitialText& initial : code->initialTexts) {
    for (std::size_t lane = 0; lane < mostLanes; ++lane) SetElement(initial.index, lane, initial.value);
  }
}

// Gives one lane's finished value: a rough result is made finite on the way out, while the
// register stays rough.
double BatchMachine::Number(std::size_t lane, std::int32_t index) const {
  if (IsShared(index)) return SharedNumber(index);
  const double number = NumbersOf(index)[lane];
  return contents[static_cast<std::size_t>(index)] == Content::Rough ? operations::Finite(number) : number;
}

// Writes lane 0 only. The other lanes hold leftovers until FillLanes spreads the value.
inline void BatchMachine::SetShared(std::int32_t index, double value) {
  *NumbersOf(index) = value;
  contents[static_cast<std::size_t>(index)] = Content::Shared;
}

// Looks at operands that are numbers and ignores the rest, so the answer is complete only for
// operations that pass kIsOfNumbers.
template <auto Operation>
inline bool BatchMachine::AreShared(const Operands& operands) const {
  constexpr Signature kSignature = SignatureOf(Operation);
  for (std::size_t i = 0; i < operands.size(); ++i) {
    if (kSignature.operands[i] == OperandKind::Number && !IsShared(operands[i])) return false;
  }
  return true;
}

// Gives every lane of a register its value.
inline void BatchMachine::FillLanes(std::int32_t index) {
  double* const lanes = NumbersOf(index);
  // Afterwards the register counts as Each, so a second call costs nothing, and single lanes may
  // be assigned.
  const Content before = std::exchange(contents[static_cast<std::size_t>(index)], Content::Each);
  if (before == Content::Shared) std::fill_n(lanes, laneCount, *lanes);
  if (before == Content::Rough) MakeFinite(lanes, laneCount);
}

// Gives something that can be indexed by lane, whatever the kind of operand. With `mayBeRough` the
// caller accepts results that aren't finite yet; otherwise they are made finite in place first.
template <typename T>
inline auto BatchMachine::Lanes(std::int32_t operand, std::size_t position, bool mayBeRough) {
  constexpr OperandKind kKind = KindOf<T>();
  const auto index = static_cast<std::size_t>(operand);
  const auto spread = [&](const auto value, auto* lanes) {
    std::fill_n(lanes, laneCount, value);
    return lanes;
  };
  if constexpr (kKind == OperandKind::Number) {
    const bool isSpread = operand < 0 && spreadConstants > 0;
    // The value is spread into the spare row of this position and not into its own register, which
    // so remains Shared and cheap for later instructions.
    if (!isSpread && IsShared(operand)) {
      return spread(SharedNumber(operand),
                    NumbersOf(code->numberRegisters + static_cast<std::int64_t>(position)));
    }
    if (!isSpread && !mayBeRough) FillLanes(operand);
    return NumbersOf(operand);
  } else if constexpr (kKind == OperandKind::Text) {
    // Constant texts have negative operands, too: -1 means the first and -3 the third, as ~ turns
    // them into 0 and 2.
    return operand < 0 ? spread(code->texts[~index], &spreadTexts[position * mostLanes])
                       : &texts[index * mostLanes];
  } else if constexpr (kKind == OperandKind::Buffer) {
    return BufferLanes{bytes.data() + bufferOffsets[index], code->buffers[index]};
  } else if constexpr (kKind == OperandKind::Cell) {
    const auto& [place, value] = code->places[index];
    const Area& area = areas[place];
    const auto length = static_cast<std::size_t>(value.length);
    // Where the column is also stored beside the rows, its cells lie next to each other: with a
    // first row of 100 and a length of 8 they begin at byte 800. Otherwise they are read from the
    // rows themselves.
    if (const char* const dense = area.beside ? area.beside->Find(value) : nullptr) {
      return CellLanes{const_cast<char*>(dense) + firstRow * length, length, length};
    }
    return CellLanes{area.Of(firstRow) + value.offset, area.step, length};
  } else {
    return SharedLanes<std::remove_cvref_t<T>>{code->Shared<T>(index)};
  }
}

template <typename Body>
inline void BatchMachine::ForEachLive(Body body) {
  // `live` isn't looked at here and may be out of date while all lanes are live.
  if (liveCount == laneCount) {
    for (std::size_t lane = 0; lane < laneCount; ++lane) body(lane);
  } else {
    // KeepLive leaves its result as marks; they become a list only when some step needs the single
    // lanes.
    if (std::exchange(areMarked, false)) ListMarked(marks, laneCount, 0, live.data());
    for (std::size_t i = 0; i < liveCount; ++i) body(live[i]);
  }
}

// Long texts count as jumps, so a loop over them reaches the limit in fewer rounds. A count below
// kBytesAJump adds nothing.
inline void BatchMachine::CountBytes(std::size_t lane, std::size_t count) {
  const std::size_t amount = count / kBytesAJump;
  effort.Spend(amount);
  jumps[lane] += static_cast<std::int64_t>(amount);
}

// Notes that the live lanes go on at `target`. For those that a conditional jump leaves here that is wrong
// until Join notes their place.
inline void BatchMachine::SendLive(std::int32_t target) {
  const bool isEnd = target + 1 == static_cast<std::int32_t>(code->instructions.size());
  if (!isAnyWaiting) {
    // While none waits, lanes that are done need no note: they cease to be live, and Run ends when
    // the others have finished as well.
    if (isEnd) return;
    isAnyWaiting = true;
    // Places from an earlier split are out of date. Lanes that finished unnoted get kNowhere here,
    // so they aren't woken again.
    std::fill_n(places.begin(), laneCount, kNowhere);
  }
  ForEachLive([this, place = isEnd ? kNowhere : target](std::size_t lane) { places[lane] = place; });
}

// Of all lanes.
void BatchMachine::CopyNumbers(std::int32_t from, std::int32_t to) {
  if (IsShared(from)) return SetShared(to, SharedNumber(from));
  // Source and target of memcpy must not overlap.
  if (from == to) return;
  std::memcpy(NumbersOf(to), NumbersOf(from), laneCount * sizeof(double));
  // A copy of rough numbers is rough itself and is made finite when it is read.
  contents[static_cast<std::size_t>(to)] = contents[static_cast<std::size_t>(from)];
}

template <auto Operation>
void BatchMachine::ReadElements(const Instruction& instruction) {
  const ElementPlaces& elements = code->arrays[static_cast<std::size_t>(instruction.operands[0])];
  const auto read = [&](auto* results, auto missing, auto valueOf) {
    const double* const indices = Lanes<double>(instruction.operands[1], 1);
    ForEachLive([&](std::size_t lane) {
      const std::int32_t element = elements.Find(indices[lane]);
      const bool isOutside = element == ElementPlaces::kOutside;
      // A lane whose index lies outside goes on with a missing number or an empty text; the flag
      // records that it happened.
      wasOutside |= isOutside;
      results[lane] = isOutside ? missing : valueOf(lane, element);
    });
  };
  effort.Spend(liveCount * (kTakesText<Operation> ? kTextEffort : 1));
  if constexpr (kAreSame<Operation, &operations::TextElement>) {
    read(TextsOf(instruction.result), Slice(),
         [this](std::size_t lane, std::int32_t element) { return Text(lane, element); });
  } else if constexpr (kAreSame<Operation, &operations::Element>) {
    // With one index for all lanes, a single element is meant and its register can be copied
    // whole. An index outside falls through to the loop, which notes it.
    if (liveCount == laneCount && IsShared(instruction.operands[1])) {
      const std::int32_t element = elements.Find(SharedNumber(instruction.operands[1]));
      if (element != ElementPlaces::kOutside) return CopyNumbers(element, instruction.result);
    }
    FillLanes(instruction.result);  // which may be an element, too
    read(NumbersOf(instruction.result), kMissing,
         [this](std::size_t lane, std::int32_t element) { return Number(lane, element); });
  }
}

inline void BatchMachine::SetElement(std::int32_t index, std::size_t lane, double value) {
  // Lane 0 of a shared register stands for all lanes, so assigning it without spreading first
  // would change the others as well.
  if (contents[static_cast<std::size_t>(index)] != Content::Each) FillLanes(index);
  NumbersOf(index)[lane] = value;
}

// The register of a text and its buffer have the same index; each lane has `size` bytes of its own
// there.
void BatchMachine::SetElement(std::int32_t index, std::size_t lane, Slice value) {
  const std::size_t size = code->buffers[static_cast<std::size_t>(index)];
  char* const room = bytes.data() + bufferOffsets[static_cast<std::size_t>(index)] + lane * size;
  TextsOf(index)[lane] = operations::KeepText(value, {room, size}, *code->encoding);
}

template <auto Operation>
inline void BatchMachine::Calculate(const Instruction& instruction) {
  double* const results = NumbersOf(instruction.result);
  if (liveCount == laneCount) {
    // The state is set only after the calculation, because the result may also be an operand, as
    // in x = x + 1, and Lanes has to see its old state.
    contents[static_cast<std::size_t>(instruction.result)] = CalculateAll<Operation>(instruction, results);
  } else {
    FillLanes(instruction.result);  // for the lanes that keep what they have
    InvokeLanes<Operation>::On(*this, instruction,
                               [results](std::size_t lane, double value) { results[lane] = value; });
  }
}

template <auto Operation>
inline BatchMachine::Content BatchMachine::CalculateAll(const Instruction& instruction, double* results) {
  if constexpr (kIsOfNumbers<Operation>) {
    if (AreShared<Operation>(instruction.operands)) {
      // One result is calculated for all lanes, so one unit is charged.
      effort.Spend(1);
      *results = Invoke<Operation>::On(SharedFrame{*this}, instruction);
      return Content::Shared;
    }
  }
  if constexpr (std::is_pointer_v<decltype(kOfAllLanes<Operation>)>) {
    effort.Spend(liveCount);
    // These functions go over all lanes without looking for results that aren't finite, hence
    // Rough. Operands may be rough too, except a divisor: dividing by infinity would give an
    // ordinary 0, and nothing could tell later that something went wrong.
    kOfAllLanes<Operation>(
        Lanes<double>(instruction.operands[0], 0, true),
        Lanes<double>(instruction.operands[1], 1, !kAreSame<Operation, &operations::Divide>), laneCount,
        results);
    return Content::Rough;
  }
  if constexpr (kAreSame<Operation, &operations::Load>) {
    const CellLanes cells = Lanes<Cell>(instruction.operands[0], 0);
    if (cells.step == sizeof(double)) {
      effort.Spend(liveCount);
      // Copying bytes works at any address, so the test of AreDense isn't needed.
      std::memcpy(results, cells.first, laneCount * sizeof(double));
      return Content::Each;
    }
  }
  InvokeLanes<Operation>::On(*this, instruction,
                             [results](std::size_t lane, double value) { results[lane] = value; });
  return Content::Each;
}

// Gives the place where the live lanes go on. Where all are live, most tests of a loop send none away, or
// all, and there is nothing to note.
template <auto Test>
inline std::int32_t BatchMachine::Split(const Instruction& instruction, Opcode test, std::int32_t next) {
  if (liveCount < laneCount) {
    // All live lanes are noted at the target before the test. Those that leave then have the right
    // place already, and those that stay get theirs from Join.
    SendLive(instruction.result);
    KeepStaying<Test>(instruction, test);
    return next;
  }
  if constexpr (kAreSame<Test, &operations::SetElement>) {
    // All lanes set the same element, so the whole register is copied. An index outside sends all
    // of them to the target.
    if (IsShared(instruction.operands[1])) {
      const ElementPlaces& elements = code->arrays[static_cast<std::size_t>(instruction.operands[0])];
      const std::int32_t element = elements.Find(SharedNumber(instruction.operands[1]));
      if (element == ElementPlaces::kOutside) return instruction.result;
      effort.Spend(liveCount);
      CopyNumbers(instruction.operands[2], element);
      return next;
    }
  }
  if constexpr (kIsOfNumbers<Test>) {
    if (AreShared<Test>(instruction.operands)) {
      effort.Spend(1);
      const bool holds = Invoke<Test>::On(SharedFrame{*this}, instruction);
      // All lanes go the same way, so none has to be noted and they stay together.
      return holds == instruction.sense ? instruction.result : next;
    }
  }
  KeepStaying<Test>(instruction, test);
  if (liveCount == laneCount) return next;
  // SendLive has to reach every lane, so all count as live for a moment; that way it doesn't touch
  // the list or the marks of those staying. With 64 lanes of which 10 stay, all 64 are noted at
  // the target, and Join later corrects the 10.
  const std::size_t staying = std::exchange(liveCount, laneCount);
  // With all lanes leaving, the run simply continues at the target with all of them live.
  if (staying == 0) return instruction.result;
  SendLive(instruction.result);
  liveCount = staying;
  return next;
}

// Those for which the comparison gives `sense`.
void BatchMachine::KeepLive(Opcode comparison, bool sense, const double* values, double limit) {
  // The live lanes are known in one of three ways: all of them, as marks, or as a list.
  const bool areListed = liveCount < laneCount && !areMarked;
  // Marks that don't describe the live lanes yet start at 1 for every lane. Those behind laneCount
  // are 0, so none of them stands for a lane.
  if (!areMarked || liveCount == laneCount) {
    std::fill_n(marks.begin(), laneCount, 1);
    std::fill_n(&marks[laneCount], kFilterGroup, 0);
  }
  const std::size_t marked = KeepMarks(comparison, sense, values, limit, laneCount, marks);
  areMarked = !areListed;
  // The marks were made for all lanes here, even for those not live, so they only thin out the
  // list. In the other case they remain the result, and a further test narrows them without a
  // list.
  if (areListed) {
    const auto end = std::remove_if(live.begin(), live.begin() + static_cast<std::ptrdiff_t>(liveCount),
                                    [this](std::uint16_t lane) { return marks[lane] == 0; });
    liveCount = static_cast<std::size_t>(end - live.begin());
  } else {
    liveCount = marked;
  }
}

template <auto Test>
inline void BatchMachine::KeepStaying(const Instruction& instruction, Opcode test) {
  std::size_t staying = 0;
  // Writes every lane but advances only for those that stay, which spares a branch. As no more are
  // kept than were visited, the list can be overwritten while ForEachLive reads it.
  const auto sort = [&, lanes = live.data(), sense = instruction.sense](std::size_t lane, bool holds) {
    lanes[staying] = static_cast<std::uint16_t>(lane);
    staying += holds != sense;
  };
  if constexpr (std::is_same_v<decltype(Test), bool (*)(double, double, double)>) {  // the end of a loop
    static_assert(Test == &operations::IsPast);
    // In most rounds no lane has finished its loop. Then all stay, and neither list nor marks are
    // needed.
    if (liveCount == laneCount && instruction.sense &&
        !IsAnyPast(Lanes<double>(instruction.operands[0], 0), Lanes<double>(instruction.operands[1], 1),
                   Lanes<double>(instruction.operands[2], 2), laneCount)) {
      return;
    }
  }
  constexpr bool isOfNumbers = std::is_same_v<decltype(Test), bool (*)(double, double)>;
  if constexpr (isOfNumbers || std::is_same_v<decltype(Test), bool (*)(Cell, double)>) {
    if (IsShared(instruction.operands[1])) {
      const auto values = Lanes<std::conditional_t<isOfNumbers, double, Cell>>(instruction.operands[0], 0);
      const double limit = SharedNumber(instruction.operands[1]);
      const double* dense;
      if constexpr (isOfNumbers) {
        dense = values;
      } else {
        dense = values.AreDense() ? reinterpret_cast<const double*>(values.first) : nullptr;
      }
      // A missing limit is left to the test itself, lane by lane.
      if (dense && !IsMissing(limit)) {
        // `sense` is the outcome that jumps, and KeepLive wants the one that stays.
        return KeepLive(isOfNumbers ? test : OfNumbers(test), !instruction.sense, dense, limit);
      }
      ForEachLive([&](std::size_t lane) { sort(lane, Test(values[lane], limit)); });
      liveCount = staying;
      areMarked = false;
      return;
    }
  }
  if constexpr (kTakesArray<Test>) {
    constexpr bool isOfTexts = kAreSame<Test, &operations::SetTextElement>;
    const ElementPlaces& elements = code->arrays[static_cast<std::size_t>(instruction.operands[0])];
    const double* const indices = Lanes<double>(instruction.operands[1], 1);
    const auto* const values =
        Lanes<std::conditional_t<isOfTexts, Slice, double>>(instruction.operands[2], 2);
    effort.Spend(liveCount * (isOfTexts ? kTextEffort : 1));
    ForEachLive([&](std::size_t lane) {
      const std::int32_t element = elements.Find(indices[lane]);
      if constexpr (isOfTexts) {
        if (!jumps.empty()) CountBytes(lane, values[lane].size());
      }
      // An assignment is a test as well: it fails for an index outside, where nothing is stored.
      if (element != ElementPlaces::kOutside) SetElement(element, lane, values[lane]);
      sort(lane, element != ElementPlaces::kOutside);
    });
  } else {
    InvokeLanes<Test>::On(*this, instruction, sort);
  }
  // Set only now, since ForEachLive uses the old count as its bound.
  liveCount = staying;
  areMarked = false;
}

// Each live lane goes on at the jump behind the Switch that the table has for its value.
template <typename Value, typename Table>
void BatchMachine::Spread(const Instruction& instruction, std::int32_t place) {
  const auto values = Lanes<Value>(instruction.operands[0], 0);
  const Table& table = code->Shared<Table>(static_cast<std::size_t>(instruction.operands[1]));
  // Makes `places` valid if no lane has waited so far; the next line then replaces the place of
  // each live lane.
  SendLive(place + 1);
  // For a Switch at 10, a result of 3 leads to instruction 15.
  ForEachLive([&](std::size_t lane) { places[lane] = place + 2 + table.Find(values[lane]); });
  // No lane is live any more, so Run goes on at the lowest of these places.
  liveCount = 0;
}

inline void BatchMachine::Join(std::int32_t place) {
  if (!isAnyWaiting || liveCount == laneCount) return;
  // Lanes that stayed at a conditional jump still have its target noted, which is corrected here.
  // After that the lanes to go on are just those with this place, whether they came by falling
  // through or were waiting.
  ForEachLive([&](std::size_t lane) { places[lane] = place; });
  liveCount = FilterLanes(places.data(), place, laneCount, live.data());
  areMarked = false;
  // Lanes that are done keep this true, because they never become live again.
  isAnyWaiting = liveCount < laneCount;
}

// False when the live lanes had better go on one by one.
bool BatchMachine::MayJumpBack() {
  constexpr std::size_t kFew = 16;  // that cost as much as all would
  constexpr std::int64_t kRoundsOfFew = 64;
  effort.Spend(liveCount);  // which tests of numbers don't
  // A round with fewer than 16 live lanes costs 1024 of the 65536, so after 64 such rounds the
  // next one is refused.
  roundsLeft -= liveCount < kFew ? kMostRounds / kRoundsOfFew : 1;
  bool may = roundsLeft >= 0;
  if (code->textRegisters > 0) {  // else no lane has made more jumps than there were rounds
    ForEachLive([&](std::size_t lane) { may &= jumpsOfAll + jumps[lane] < mostJumps; });
  }
  return may;
}

// Requires that the places of all lanes are right, so live lanes must have been sent somewhere
// before. Lanes at kNowhere are done and left out; the others take along the jumps they have made,
// so that the limit holds for both parts together.
void BatchMachine::LeaveRest() {
  for (std::size_t lane = 0; lane < laneCount; ++lane) {
    if (places[lane] == kNowhere) continue;
    const std::int64_t before = jumps.empty() ? 0 : jumpsOfAll + jumps[lane];
    rests.push_back({lane, static_cast<std::size_t>(places[lane]), before});
  }
}

bool BatchMachine::JumpBack(std::int32_t place) {
  if (!MayJumpBack()) {
    // The lanes are to go on at this very instruction, as its jump hasn't been made or counted.
    SendLive(place);
    LeaveRest();
    return false;
  }
  if (liveCount == laneCount) {
    // One counter for all saves a pass over the lanes; a lane's jumps are this number plus its
    // own.
    ++jumpsOfAll;
  } else {
    ForEachLive([this](std::size_t lane) { ++jumps[lane]; });
  }
  return true;
}

// Handles the rows from `first` on, at most mostLanes of them, and begins at instruction `start`.
// Chosen rows are written to `selected` as 16-bit numbers, and the end of what was written is
// returned. Afterwards the caller has to look at `failure`, and at `rests` for lanes that haven't
// finished.
std::uint16_t* BatchMachine::Run(const Area* areaAddresses, std::size_t first, std::size_t count,
                                 std::uint16_t* selected, std::size_t start) {
  areas = areaAddresses;
  firstRow = first;
  laneCount = liveCount = count;
  isAnyWaiting = false;
  failure = 0;
  roundsLeft = std::min(kMostRounds, mostJumps);
  rests.clear();
  std::ranges::fill(jumps, 0);
  jumpsOfAll = 0;
  // Only these registers are cleared; those behind them keep what an earlier run or the
  // constructor left.
  for (std::int32_t i = 0; i < code->clearedNumbers; ++i) SetShared(i, kMissing);
  std::fill_n(texts.begin(), static_cast<std::size_t>(code->clearedTexts) * mostLanes, Slice());

  std::size_t steps = 0, stepsOfLanes = 0;
  for (auto place = static_cast<std::int32_t>(start);;) {
    const Instruction& instruction = code->instructions[static_cast<std::size_t>(place)];
    if (instruction.isJoin) Join(place);
    ++steps;
    stepsOfLanes += liveCount;
    std::int32_t next = place + 1;
    const auto keepText = [&](std::size_t lane, Slice value) {
      texts[static_cast<std::size_t>(instruction.result) * mostLanes + lane] = value;
    };
    switch (instruction.opcode) {
// Each operation in operations.def becomes one or two cases. The signature decides at compile time
// whether its result goes to the lanes of a text register or to those of a number register, and
// operations on arrays have their own way.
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
// A test can be used in two ways: its result is stored like any other value, or it divides the
// lanes at a jump.
#define TEST(name)                                                    \
  VALUE(name)                                                         \
  case Opcode::JumpIf##name:                                          \
    next = Split<&operations::name>(instruction, Opcode::name, next); \
    break;
#include "host/extensions/row_language/operations.def"
#undef VALUE
#undef EFFECT
#undef TEST
      case Opcode::Return:
        if (instruction.result != 0 && instruction.result != kChosen) {
          // A failure in one lane ends the run for all, including those that wait elsewhere.
          failure = instruction.result;
          return selected;
        }
        if (instruction.result == kChosen && liveCount < laneCount && areMarked) {
          // Marks can be turned into row numbers directly, without listing the lanes first.
          selected += ListMarked(marks, laneCount, first, selected);
        } else if (instruction.result == kChosen) {
          ForEachLive([&](std::size_t lane) { *selected++ = static_cast<std::uint16_t>(first + lane); });
        }
        // The last instruction stands for the end, so SendLive notes these lanes as done.
        SendLive(static_cast<std::int32_t>(code->instructions.size()) - 1);
        liveCount = 0;
        break;
      case Opcode::Jump:
        if (liveCount == laneCount) {
          next = instruction.result;
        } else {
          // Other lanes may wait before the target, so the live ones are noted there instead of
          // going on at once.
          SendLive(instruction.result);
          liveCount = 0;
        }
        break;
      case Opcode::Switch: Spread<double, NumberTable>(instruction, place); break;
      case Opcode::SwitchText: Spread<Slice, TextTable>(instruction, place); break;
      case Opcode::JumpBack:
        if (!JumpBack(place)) return selected;
        next = instruction.result;
        break;
      case Opcode::Output:
      case Opcode::Put: break;  // refused by CanRun
    }
    place = next;
    if (liveCount == 0) {
      if (!isAnyWaiting) return selected;
      // Going on at the lowest place lets lanes further back catch up with those ahead, so they
      // can be joined. The instruction there must be a join, since only Join makes waiting lanes
      // live again.
      place = LowestOf(places.data(), laneCount);
      if (place == kNowhere) return selected;
      // After 200 steps with 64 lanes, 12800 steps of lanes were possible; with fewer than 3200
      // made, less than a quarter were live on average. No lane is live at this point, so all
      // places are right for LeaveRest.
      if (mostJumps > 0 && steps >= kEnoughSteps && stepsOfLanes * kFewestLive < steps * laneCount) {
        LeaveRest();
        // Judged by full batches only, and only if more than half of the lanes were left over;
        // once set here, it stays set in later runs.
        isThin |= laneCount == mostLanes && rests.size() > laneCount / 2;
        return selected;
      }
    }
  }
}

}  // namespace zolt::programs
