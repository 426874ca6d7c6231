// Vectorized bytecode interpreter, which runs each instruction for many rows at once. A register has a value
// for every lane, that is, for every row of the batch.
//
// A conditional jump can make lanes diverge. Those that jump wait at the target until the others arrive
// there, as threads of a GPU reconverge; behind a loop, lanes wait for those that are still in it. Values
// that are the same for all rows, such as most loop counters, are computed once.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "row_language/code.h"
#include "row_language/lane_arithmetic.h"
#include "row_language/lane_filter.h"
#include "row_language/operation_costs.h"
#include "row_language/where.h"

namespace zolt::programs {

// Strided array with an element for each row: `first`, first + step, ...
struct Area {
  char* first;
  std::size_t step;
  DenseColumnSource* denseColumns = nullptr;  // may have columns of these rows in contiguous form

  char* Of(std::size_t row) const { return first + row * step; }
};

class BatchMachine {
 public:
  // False for code that needs the rows in order, has output, or needs too much memory per row.
  static bool CanRun(const Code& code);

  // `mostJumps` limits the backward jumps of a row. If it is 0, as for clauses, all rows are run to their
  // end.
  explicit BatchMachine(std::shared_ptr<const Code> compiled, std::int64_t mostJumps = 0);

  std::size_t MostLanes() const { return mostLanes; }
  // Runs rows `firstRow` to firstRow + count - 1, at most MostLanes(), from instruction `start` on. Appends
  // the rows for which the code returns kRowSelected to `selected` and returns its new end; kFilterGroup
  // further elements may be overwritten.
  std::uint16_t* Run(const Area* areaAddresses, std::size_t firstRow, std::size_t count,
                     std::uint16_t* selected, std::size_t start = 0);

  // A row of the last run that a Machine must finish, as its loop has many iterations or few other rows take
  // the same path.
  struct UnfinishedLane {
    std::size_t lane;
    std::size_t instruction;
    std::int64_t jumps;  // backward jumps so far
  };
  const std::vector<UnfinishedLane>& UnfinishedLanes() const { return unfinishedLanes; }
  double Number(std::size_t lane, std::int32_t index) const;
  Slice Text(std::size_t lane, std::int32_t index) const { return TextsOf(index)[lane]; }
  // Whether later rows should be run one by one, as most took different paths.
  bool HasDiverged() const { return hasDiverged; }
  // The failure that the code returned for some row of the last run, or 0.
  std::int32_t Failure() const { return failure; }
  // Whether any run has read an array element outside the bounds.
  bool WasOutside() const { return wasOutside; }

 private:
  // State of a number register.
  enum class Content : std::uint8_t {
    PerLane,    // a value for every lane
    Uniform,    // the first lane has the value of all
    Unchecked,  // a value for every lane, where infinity and any NaN stand for a missing value
  };
  struct UniformFrame;

  bool IsUniform(std::int32_t operand) const {
    return operand < 0 || contents[static_cast<std::size_t>(operand)] == Content::Uniform;
  }
  double UniformNumber(std::int32_t operand) const {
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
  bool AreUniform(const Operands& operands) const;
  void SetUniform(std::int32_t index, double value);
  void FillLanes(std::int32_t index);

  template <typename T>
  auto Lanes(std::int32_t operand, std::size_t position, bool mayBeUnchecked = false);
  template <auto Operation>
  friend struct InvokeLanes;

  template <typename Body>
  void ForEachLive(Body body);
  void FilterLive(Opcode comparison, bool sense, const double* values, double limit);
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
  void KeepRemaining(const Instruction& instruction, Opcode test);
  template <typename Value, typename Table>
  void JumpByTable(const Instruction& instruction, std::int32_t address);
  void RedirectLive(std::int32_t target);
  void Join(std::int32_t address);
  void CountBytes(std::size_t lane, std::size_t count);
  bool MayJumpBack();
  bool JumpBack(std::int32_t address);
  void SaveUnfinishedLanes();

  std::shared_ptr<const Code> code;
  std::size_t mostLanes;
  std::size_t broadcastConstants;  // constants with a copy for every lane: all of them unless there are many
  // mostLanes values for each constant, register and operand of the current instruction.
  std::vector<LaneGroup> numberFile;
  double* numbers;  // points to register 0
  std::vector<Content> contents;
  std::vector<Slice> texts;
  std::vector<Slice> broadcastTexts;  // constant operands of the current instruction
  std::vector<char> bytes;
  std::vector<std::size_t> bufferOffsets;
  const Area* areas = nullptr;
  std::size_t firstRow = 0;

  std::size_t laneCount = 0;
  std::size_t liveCount = 0;  // all lanes are live if it equals laneCount
  std::vector<std::uint16_t> live;
  LaneMarks marks;         // marks live lanes if these aren't listed in `live`
  bool areMarked = false;  // true after comparisons, as another one may follow
  bool isAnyWaiting = false;
  std::vector<std::int32_t> resumeAt;  // next instruction of each lane
  // Backward jumps of each lane, including the equivalent for work on texts; empty in code without loops.
  std::vector<std::int64_t> jumps;
  std::int64_t commonJumps = 0;  // made by all lanes, not included in `jumps`
  const std::int64_t mostJumps;
  std::int64_t roundsLeft = 0;
  std::vector<UnfinishedLane> unfinishedLanes;
  bool hasDiverged = false;
  std::int32_t failure = 0;
  bool wasOutside = false;
  Effort effort;
};

}  // namespace zolt::programs
