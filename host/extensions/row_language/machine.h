// Runs compiled code for one row at a time. Everything that a run needs is made beforehand.
#pragma once

#include <memory>
#include <vector>

#include "host/api/row_programs.h"
#include "host/extensions/row_language/code.h"
#include "host/extensions/row_language/effort.h"

namespace zolt::programs {

class Machine {
 public:
  // What a run gives that has made too many jumps backwards.
  static constexpr std::int32_t kEndless = -1;

  // What statements reach beyond the machine.
  class Host {
   public:
    virtual ~Host() = default;
    virtual bool Output() = 0;
    virtual void Put(Slice line) = 0;
  };

  // Stops a run at that many jumps backwards.
  explicit Machine(std::shared_ptr<const Code> compiled, Host* outside = nullptr,
                   std::int64_t mostJumpsBack = 0);

  // Gives the variables that keep their values the initial ones.
  void StartPass();
  // The values that they have, and back.
  std::string SaveKept() const;
  void RestoreKept(std::string_view kept);
  // Gives what the Return gives at which the code ends. `areas` holds the address of each area for this row.
  std::int32_t Run(char* const* areas, std::size_t firstInstruction = 0);

  // Goes on from an instruction with the numbers that are in the registers, after so many jumps backwards.
  std::int32_t Continue(char* const* areas, std::size_t instruction, std::int64_t jumpsBefore);

  double& Number(std::int32_t index) { return numbers[index]; }
  Slice& Text(std::int32_t index) { return texts[index]; }
  // Whether some run has read an element that its array doesn't have.
  bool WasOutside() const { return wasOutside; }

 private:
  std::shared_ptr<const Code> code;
  Host* host;
  std::int64_t mostJumps;
  std::vector<double> numberFile;  // constants, then registers
  std::vector<Slice> textFile;
  std::vector<char> bytes;
  std::vector<Buffer> buffers;
  double* numbers;  // register 0
  Slice* texts;
  bool wasOutside = false;
  Effort effort;
};

}  // namespace zolt::programs
