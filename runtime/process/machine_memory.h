// Physical memory of the machine, and the limit that applies to this process and its cgroup.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace zolt {

// Kernel reports consist of lines with a label and a number.
std::string ReadReport(const std::string& path);                         // empty if it can't be read
double NumberInReport(std::string_view report, std::string_view label);  // -1 if there is no such line

// Memory of the machine, or of a control group with a limit.
struct MemoryState {
  double total, used;  // in bytes; immediately reclaimable memory isn't used
  // For new programs, as estimated by the kernel; less than total - used if some memory is pinned.
  double available;
};

// Empty if the system doesn't provide this information.
std::optional<MemoryState> MemoryOfMachine();

// The limit of a container or service (cgroup). Empty without a limit.
std::optional<MemoryState> MemoryOfGroup();

// The folder of the group with the lowest limit among all groups that contain a process; `groups` is the
// kernel's list of them. Empty without a limit.
std::string FindLimitedGroup(const std::string& root, std::string_view groups);
std::optional<MemoryState> MemoryOfGroup(const std::string& folder);

// The smaller of both totals.
double TotalMemory();

// Freed memory that the process will reuse before it requests more from the system.
double CachedMemory();
// What large areas have taken of it since the start, and what they have returned to the system instead. So
// much more memory has been filled than the growth of the memory in use shows.
double ReusedMemory();
double ReturnedMemory();

}  // namespace zolt
