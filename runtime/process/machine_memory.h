// How much memory the machine has, and how much of that is meant for this process and its neighbours.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace zolt {

// Reports of the kernel have lines of a label and a number.
std::string ReadReport(const std::string& path);                         // empty without one
double NumberInReport(std::string_view report, std::string_view label);  // -1 without such a line

struct MemoryState {
  double total, used;  // bytes; what the system would give back at once isn't used
  double available;    // to new programs, as the system estimates it; less than the rest when some is pinned
};

// Nothing when the system doesn't tell.
std::optional<MemoryState> MemoryOfMachine();

// A container or a service that may have less. Nothing when there is none.
std::optional<MemoryState> MemoryOfGroup();

// The folder of the group with the least limit of all that are around a process: `groups` is what the system
// says of it. Empty without a limit.
std::string FindLimitedGroup(const std::string& root, std::string_view groups);
std::optional<MemoryState> MemoryOfGroup(const std::string& folder);

// The smaller of the two.
double TotalMemory();

// What this process has freed and will use again before it asks the system for more.
double MemoryAtHand();

}  // namespace zolt
