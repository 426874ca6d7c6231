// Checks that the processes of a grid are compatible. They sort, hash and merge for each other, so all must
// do it in the same way.
#pragma once

#include <array>
#include <span>
#include <string>

#include "request/instance.h"

namespace zolt {

// What must be equal in all processes, and the name of the machine for the error message.
struct Machine {
  char name[128];
  // The following must be equal in all processes.
  std::array<char, 40> build;  // build id of this module
  std::uint32_t byteOrder;
  std::array<char, 16> locale;
  std::array<char, 40> collationVersion;
};

Machine DescribeMachine(const InstanceState& instance);

// Describes which machine differs from the last one, and how. Empty if all are compatible.
std::string FindDifference(std::span<const Machine> machines);

}  // namespace zolt
