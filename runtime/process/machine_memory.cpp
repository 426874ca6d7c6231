#include "runtime/process/machine_memory.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <limits>

namespace zolt {
namespace {

double LimitOf(const std::string& group) {
  const double limit = std::atof(ReadReport(group + "/memory.max").c_str());  // 0 for the word "max"
  return limit > 0 ? limit : std::numeric_limits<double>::infinity();
}

}  // namespace

std::string ReadReport(const std::string& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>()};
}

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
  const bool isEstimated = NumberInReport(report, "MemAvailable:") >= 0;
  return MemoryState{total, total - unused, isEstimated ? bytes("MemAvailable:") : unused};
}

std::string FindLimitedGroup(const std::string& root, std::string_view groups) {
  constexpr std::string_view kLabel = "0::/";
  const std::size_t begin = groups.starts_with(kLabel) ? 0 : groups.find("\n" + std::string(kLabel)) + 1;
  if (begin == 0 && !groups.starts_with(kLabel)) return {};
  std::string_view path = groups.substr(begin + kLabel.size() - 1);
  path = path.substr(0, path.find('\n'));
  if (path == "/") path = {};
  std::string found;
  for (double least = std::numeric_limits<double>::infinity();;) {
    const std::string folder = root + std::string(path);
    if (const double limit = LimitOf(folder); limit < least) found = folder, least = limit;
    if (path.empty()) return found;
    path = path.substr(0, path.rfind('/'));
  }
}

std::optional<MemoryState> MemoryOfGroup(const std::string& folder) {
  const double limit = LimitOf(folder);  // which may have changed
  if (!(limit < std::numeric_limits<double>::infinity())) return {};
  const std::string report = ReadReport(folder + "/memory.stat");
  double used = std::atof(ReadReport(folder + "/memory.current").c_str());
  for (const char* const label : {"inactive_file ", "active_file ", "slab_reclaimable "}) {
    used -= std::max(NumberInReport(report, label), 0.0);
  }
  return MemoryState{limit, used, limit - used};
}

std::optional<MemoryState> MemoryOfGroup() {
  static const std::string folder = FindLimitedGroup("/sys/fs/cgroup", ReadReport("/proc/self/cgroup"));
  return folder.empty() ? std::nullopt : MemoryOfGroup(folder);
}

double TotalMemory() {
  const auto machine = MemoryOfMachine(), group = MemoryOfGroup();
  const double ofMachine = machine ? machine->total : 0;
  return group ? std::min(ofMachine, group->total) : ofMachine;
}

}  // namespace zolt
