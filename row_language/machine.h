// Bytecode interpreter for one row at a time. All memory is allocated in the constructor.
#pragma once

#include <memory>
#include <vector>

#include "row_language/code.h"
#include "row_language/operation_costs.h"
#include "row_language/row_programs.h"

namespace zolt::programs {

class Machine {
 public:
  // Result of a run that exceeded the limit of backward jumps.
  static constexpr std::int32_t kEndless = -1;

  // Side effects that statements have outside the machine.
  class Host {
   public:
    virtual ~Host() = default;
    virtual bool Output() = 0;
    virtual void Put(Slice line) = 0;
  };

  // `mostJumpsBack` limits the backward jumps of a run.
  explicit Machine(std::shared_ptr<const Code> compiled, Host* outside = nullptr,
                   std::int64_t mostJumpsBack = 0);

  // Sets the retained variables to their initial values.
  void StartPass();
  // Save and restore the values of the retained variables.
  std::string SaveState() const;
  void RestoreState(std::string_view saved);
  // Returns the result of the Return instruction that ends the run. `areas` has the address of each area for
  // this row.
  std::int32_t Run(char* const* areas, std::size_t firstInstruction = 0);

  // Continues a run at an instruction with the values that are in the registers. `jumpsBefore` backward jumps
  // have been made.
  std::int32_t Continue(char* const* areas, std::size_t instruction, std::int64_t jumpsBefore);

  double& Number(std::int32_t index) { return numbers[index]; }
  Slice& Text(std::int32_t index) { return texts[index]; }
  // Whether any run has read an array element outside the bounds.
  bool WasOutside() const { return wasOutside; }

 private:
  std::shared_ptr<const Code> code;
  Host* host;
  std::int64_t mostJumps;
  std::vector<double> numberFile;  // constants, then registers
  std::vector<Slice> textFile;
  std::vector<char> bytes;
  std::vector<Buffer> buffers;
  double* numbers;  // points to register 0
  Slice* texts;
  bool wasOutside = false;
  Effort effort;
};

}  // namespace zolt::programs
