// Runs compiled code for one row at a time. Everything that a run needs is made beforehand.
#pragma once

#include <memory>
#include <vector>

#include "host/extensions/programs/code.h"

namespace zolt::programs {

class Machine {
 public:
  explicit Machine(std::shared_ptr<const Code> compiled);

  // Returns what the code returns. `areaAddresses` holds the address of each area for this row.
  std::int32_t Run(char* const* areaAddresses);

  double& Number(std::int32_t index) { return numbers[index]; }
  Slice& Text(std::int32_t index) { return texts[index]; }

  // For Invoke.
  template <typename T>
  decltype(auto) Operand(std::int32_t operand) const;

 private:
  void Set(std::int32_t index, double value) { numbers[index] = value; }
  void Set(std::int32_t index, Slice value) { texts[index] = value; }

  std::shared_ptr<const Code> code;
  std::vector<double> numberFile;  // constants, then registers
  std::vector<Slice> textFile;
  std::vector<char> bytes;
  std::vector<Buffer> buffers;
  double* numbers;  // register 0
  Slice* texts;
  char* const* areas = nullptr;
};

}  // namespace zolt::programs
