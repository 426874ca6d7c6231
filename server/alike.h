// Processes of a grid sort, hash and merge for each other, which takes that they do it in the same way.
#pragma once

#include <array>
#include <span>
#include <string>

#include "request/instance.h"

namespace zolt {

struct Machine {
  char name[128];
  // What all must have in common.
  std::array<char, 40> build;  // of this module
  std::uint32_t byteOrder;
  std::array<char, 16> locale;
  std::array<char, 40> orderOfTexts;
};

Machine DescribeMachine(const InstanceState& instance);

// Which machine differs from the last one, and how. Nothing when all are alike.
std::string FindDifference(std::span<const Machine> machines);

}  // namespace zolt
