// Runs compiled code over many rows at once, an instruction at a time. A register then holds a value for
// every lane, which is a row of the run. A conditional jump splits the lanes: those that jump wait at the
// place where they go on, and the others run until they come there too. Behind a loop lanes wait for those
// that are still in it. What is the same for all rows, such as the counters of most loops, is worked out
// once. This is a vectorized interpreter, whose lanes diverge and meet again as the threads of a graphics
// processor do.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "host/api/where.h"
#include "host/extensions/row_language/code.h"
#include "host/extensions/row_language/effort.h"
#include "host/extensions/row_language/lane_arithmetic.h"
#include "host/extensions/row_language/lane_filter.h"

namespace zolt::programs {

// An address for each row: `first`, first + step, ...
struct Area {
  char* first;
  std::size_t step;
  ColumnsBeside* beside = nullptr;  // may have values of these rows, too

  char* Of(std::size_t row) const { return first + row * step; }
};

class BatchMachine {
 public:
  static bool CanRun(const Code& code);

  // No row makes more than `mostJumps` jumps backwards here. Where it may make none, as in clauses, all rows
  // come to their end.
  explicit BatchMachine(std::shared_ptr<const Code> compiled, std::int64_t mostJumps = 0);

  std::size_t MostLanes() const { return mostLanes; }
  // Runs rows `firstRow` to firstRow + count - 1, at most MostLanes(). Appends those for which the code
  // returns kChosen to `selected` and returns its new end; kFilterGroup more elements may be overwritten. The
  // code begins at instruction `start`.
  std::uint16_t* Run(const Area* areaAddresses, std::size_t firstRow, std::size_t count,
                     std::uint16_t* selected, std::size_t start = 0);

  // Where a row of the last run must go on alone, as its loop takes many rounds or few others go the same
  // way.
  struct Rest {
    std::size_t lane;
    std::size_t place;
    std::int64_t jumps;  // backwards, so far
  };
  const std::vector<Rest>& Rests() const { return rests; }
  double Number(std::size_t lane, std::int32_t index) const;
  Slice Text(std::size_t lane, std::int32_t index) const { return TextsOf(index)[lane]; }
  // Whether rows had better be run one by one from now on, as most go ways of their own.
  bool IsThin() const { return isThin; }
  // What the code has returned for the row at which the last run has failed; else 0.
  std::int32_t Failure() const { return failure; }
  // Whether some run has read an element that its array doesn't have.
  bool WasOutside() const { return wasOutside; }

 private:
  // What a register of numbers holds.
  enum class Content : std::uint8_t {
    Each,    // a value for every lane
    Shared,  // in the first lane the value of all
    Rough,   // a value for every lane; infinite ones and all NaNs stand for a missing one
  };
  struct SharedFrame;

  bool IsShared(std::int32_t operand) const {
    return operand < 0 || contents[static_cast<std::size_t>(operand)] == Content::Shared;
  }
  double SharedNumber(std::int32_t operand) const {
    return operand < 0 ? code->NumberConstant(operand) : *NumbersOf(operand);
  }
  double* NumbersOf(std::int64_t index) const {
    return numbers + index * static_cast<std::int64_t>(mostLanes);
  }
  const Slice* TextsOf(std::int32_t index) const {
    return &texts[static_cast<std::size_t>(index) * mostLanes];
  }
  Slice* TextsOf(std::int32_t index) { return &texts[static_cast<std::size_t>(index) * mostLanes]; }
  template <auto Operation>
  bool AreShared(const Operands& operands) const;
  void SetShared(std::int32_t index, double value);
  void FillLanes(std::int32_t index);

  template <typename T>
  auto Lanes(std::int32_t operand, std::size_t position, bool mayBeRough = false);
  template <auto Operation>
  friend struct InvokeLanes;

  template <typename Body>
  void ForEachLive(Body body);
  void KeepLive(Opcode comparison, bool sense, const double* values, double limit);
  template <auto Operation>
  void Calculate(const Instruction& instruction);
  template <auto Operation>
  Content CalculateAll(const Instruction& instruction, double* results);
  void CopyNumbers(std::int32_t from, std::int32_t to);
  template <auto Operation>
  void ReadElements(const Instruction& instruction);
  void SetElement(std::int32_t index, std::size_t lane, double value);
  void SetElement(std::int32_t index, std::size_t lane, Slice value);
  template <auto Test>
  std::int32_t Split(const Instruction& instruction, Opcode test, std::int32_t next);
  template <auto Test>
  void KeepStaying(const Instruction& instruction, Opcode test);
  template <typename Value, typename Table>
  void Spread(const Instruction& instruction, std::int32_t place);
  void SendLive(std::int32_t target);
  void Join(std::int32_t place);
  void CountBytes(std::size_t lane, std::size_t count);
  bool MayJumpBack();
  bool JumpBack(std::int32_t place);
  void LeaveRest();

  std::shared_ptr<const Code> code;
  std::size_t mostLanes;
  std::size_t spreadConstants;        // that every lane has: all, if there aren't many
  std::vector<LaneGroup> numberFile;  // mostLanes values of each: constants, registers, the operands in work
  double* numbers;                    // register 0
  std::vector<Content> contents;
  std::vector<Slice> texts;
  std::vector<Slice> spreadTexts;  // operands of the instruction in work
  std::vector<char> bytes;
  std::vector<std::size_t> bufferOffsets;
  const Area* areas = nullptr;
  std::size_t firstRow = 0;

  std::size_t laneCount = 0;
  std::size_t liveCount = 0;  // all lanes are live when it is laneCount
  std::vector<std::uint16_t> live;
  LaneMarks marks;         // of live lanes, where these aren't in the list
  bool areMarked = false;  // which conditions leave so, as the next one may follow
  bool isAnyWaiting = false;
  std::vector<std::int32_t> places;  // where each lane goes on
  // Backwards, of each lane, and what work on texts adds to them; none in code without loops.
  std::vector<std::int64_t> jumps;
  std::int64_t jumpsOfAll = 0;  // beside these
  const std::int64_t mostJumps;
  std::int64_t roundsLeft = 0;
  std::vector<Rest> rests;
  bool isThin = false;
  std::int32_t failure = 0;
  bool wasOutside = false;
  Effort effort;
};

}  // namespace zolt::programs
