/*
 * Reads memory figures from the text reports of the Linux kernel, for the machine and for the
 * control group that limits the process. FindLimitedGroup picks the folder of that group,
 * GroupReports reads its files in the format of either version, and TotalMemory combines both
 * sources. A report that can't be read is treated as empty text, so its values count as absent.
 */
#include "runtime/process/machine_memory.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <limits>

namespace zolt {
namespace {

// The files of a control group, whose names differ between versions 1 and 2.
struct GroupReports {
  explicit GroupReports(const std::string& itsFolder)
      : folder(itsFolder), isVersion1(!ReadReport(folder + "/memory.limit_in_bytes").empty()) {}

  // Infinite without a limit: the file has "max" in version 2, a huge number in version 1.
  double Limit() const {
    constexpr double kUnlimited = 0x1p60;
    const double limit = Number(isVersion1 ? "/memory.limit_in_bytes" : "/memory.max");
    // Both "max" and a missing file parse as 0, which fails the first test and so means no limit.
    return limit > 0 && limit < kUnlimited ? limit : std::numeric_limits<double>::infinity();
  }
  double Used() const {
    const std::string report = ReadReport(folder + "/memory.stat");
    double used = Number(isVersion1 ? "/memory.usage_in_bytes" : "/memory.current");
    // A missing label yields -1. Without the max, subtracting it would add a byte.
    for (const char* const label : {"inactive_file ", "active_file ", "slab_reclaimable "}) {
      used -= std::max(NumberInReport(report, (isVersion1 ? "total_" : "") + std::string(label)), 0.0);
    }
    return used;
  }

 private:
  double Number(const char* file) const { return std::atof(ReadReport(folder + file).c_str()); }

  // Must stay declared before isVersion1, whose initializer reads it.
  const std::string folder;
  const bool isVersion1;
};

// Returns the rest of the first line that contains the label, if any.
std::optional<std::string_view> RestOfLine(std::string_view lines, std::string_view label) {
  const std::size_t at = lines.find(label);
  if (at == lines.npos) return {};
  const std::string_view rest = lines.substr(at + label.size());
  return rest.substr(0, rest.find('\n'));
}

}  // namespace

std::string ReadReport(const std::string& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>()};
}

// The label must begin a line: a search for "Cached:" passes over "SwapCached:". The number is
// copied because atof needs a terminated string; it stops at the unit.
double NumberInReport(std::string_view report, std::string_view label) {
  std::size_t at = report.find(label);
  while (at != report.npos && at > 0 && report[at - 1] != '\n') at = report.find(label, at + 1);
  return at == report.npos ? -1 : std::atof(std::string(report.substr(at + label.size(), 32)).c_str());
}

std::optional<MemoryState> MemoryOfMachine() {
  const std::string report = ReadReport("/proc/meminfo");
  if (report.empty()) return {};
  const auto bytes = [&](const char* label) { return 1024 * std::max(NumberInReport(report, label), 0.0); };
  const double total = bytes("MemTotal:");
  const double unused = bytes("MemFree:") + bytes("Cached:") + bytes("SReclaimable:");
  // Where the kernel gives no estimate, the unused memory takes its place.
  const bool isEstimated = NumberInReport(report, "MemAvailable:") >= 0;
  return MemoryState{total, total - unused, isEstimated ? bytes("MemAvailable:") : unused};
}

std::string FindLimitedGroup(const std::string& root, std::string_view groups) {
  const auto ofMemory = RestOfLine(groups, ":memory:");  // version 1
  const auto ofAll = RestOfLine(groups, "0::");          // version 2
  if (!ofMemory && !ofAll) return {};
  const std::string top = ofMemory ? root + "/memory" : root;
  std::string_view path = ofMemory ? *ofMemory : *ofAll;
  if (path == "/") path = {};
  std::string found;
  // Climbs from the group of the process to the top, since the limits of parents apply, too:
  // "/a/b", "/a", then "". If these have limits of 4 GB, 2 GB and none, the folder of "/a" is
  // returned. On a tie the deeper group stays.
  for (double least = std::numeric_limits<double>::infinity();;) {
    const std::string folder = top + std::string(path);
    if (const double limit = GroupReports(folder).Limit(); limit < least) found = folder, least = limit;
    if (path.empty()) return found;
    path = path.substr(0, path.rfind('/'));
  }
}

std::optional<MemoryState> MemoryOfGroup(const std::string& folder) {
  const GroupReports group(folder);
  const double limit = group.Limit();  // read again, since it may change
  if (!(limit < std::numeric_limits<double>::infinity())) return {};
  const double used = group.Used();
  return MemoryState{limit, used, limit - used};
}

std::optional<MemoryState> MemoryOfGroup() {
  // The search runs once per process, while the limit and the usage are read anew on each call.
  static const std::string folder = FindLimitedGroup("/sys/fs/cgroup", ReadReport("/proc/self/cgroup"));
  return folder.empty() ? std::nullopt : MemoryOfGroup(folder);
}

double TotalMemory() {
  const auto machine = MemoryOfMachine(), group = MemoryOfGroup();
  const double ofMachine = machine ? machine->total : 0;
  // A limit may exceed the physical memory: 64 GB on a machine with 16 GB give 16 GB.
  return group ? std::min(ofMachine, group->total) : ofMachine;
}

}  // namespace zolt
