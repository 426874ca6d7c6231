// Runs compiled code over many rows at once, an instruction at a time. A register then holds a value for
// every lane, which is a row of the run. A conditional jump splits the lanes: those that jump wait at the
// place where they go on, and the others run until they come there too. Behind a loop lanes wait for those
// that are still in it.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "host/api/where.h"
#include "host/extensions/row_language/code.h"
#include "host/extensions/row_language/effort.h"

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

  // No row makes more than `mostJumps` jumps backwards here.
  explicit BatchMachine(std::shared_ptr<const Code> compiled, std::int64_t mostJumps = 0);

  std::size_t MostLanes() const { return mostLanes; }
  // Runs rows `firstRow` to firstRow + count - 1, at most MostLanes(). Appends those for which the code
  // returns 1 to `selected` and returns its new end. The code begins at instruction `start`.
  std::uint16_t* Run(const Area* areaAddresses, std::size_t firstRow, std::size_t count,
                     std::uint16_t* selected, std::size_t start = 0);

  // Where a row of the last run must go on alone, as its loop takes many rounds or few others are in it.
  struct Rest {
    std::size_t lane;
    std::size_t place;
    std::int64_t jumps;  // backwards, so far
  };
  const std::vector<Rest>& Rests() const { return rests; }
  double Number(std::size_t lane, std::int32_t index) const {
    return numbers[static_cast<std::size_t>(index) * mostLanes + lane];
  }

 private:
  template <typename T>
  auto Lanes(std::int32_t operand, std::size_t position);
  template <auto Operation>
  friend struct InvokeLanes;

  template <typename Body>
  void ForEachLive(Body body) const;
  template <auto Operation, typename Keep>
  void Calculate(const Instruction& instruction, Keep keep);
  template <auto Test>
  void Split(const Instruction& instruction, Opcode test);
  template <auto Test>
  void KeepStaying(const Instruction& instruction, Opcode test);
  template <typename Value, typename Table>
  void Spread(const Instruction& instruction, std::int32_t place);
  void SendLive(std::int32_t target);
  void Join(std::int32_t place);
  bool JumpBack(std::int32_t target);

  std::shared_ptr<const Code> code;
  std::size_t mostLanes;
  std::vector<double> numbers;  // mostLanes values a register
  std::vector<Slice> texts;
  std::vector<double> constants;      // repeated for every lane, if there aren't many
  std::vector<double> spreadNumbers;  // else those of the instruction in work
  std::vector<Slice> spreadTexts;
  std::vector<char> bytes;
  std::vector<std::size_t> bufferOffsets;
  const Area* areas = nullptr;
  std::size_t firstRow = 0;

  std::size_t laneCount = 0;
  std::size_t liveCount = 0;  // all lanes are live when it is laneCount
  std::vector<std::uint16_t> live;
  bool isAnyWaiting = false;
  std::vector<std::int32_t> places;  // where each lane goes on
  std::vector<std::int32_t> jumps;   // backwards, of each lane; none in code without loops
  std::int32_t jumpsOfAll = 0;       // beside these
  const std::int64_t mostRounds;
  std::int64_t roundsLeft = 0;
  std::vector<Rest> rests;
  Effort effort;
};

}  // namespace zolt::programs
