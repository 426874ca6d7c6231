#include "tables/memory.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <new>
#include <string>
#include <utility>

#include "runtime/process/heap.h"
#include "runtime/process/machine_memory.h"

namespace zolt {
namespace {

constexpr std::size_t kMapFrom = std::size_t{1} << 20;

// Memory that somebody has just been admitted to take counts as used until it is.
class Promises {
 public:
  bool Admit(double bytes, double used, double limit, double shareLeft) {
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::milliseconds kMoment{100};
    const std::lock_guard guard(lock);
    if (Clock::now() - begin > kMoment || limit != limitThen) {
      begin = Clock::now();
      limitThen = limit;
      usedThen = used;
      promised = 0;
    }
    const double taken = std::max(used - usedThen, 0.0);
    if (used + std::max(promised - taken, 0.0) + bytes >= limit * (1 - shareLeft)) return false;
    promised += bytes;
    return true;
  }

 private:
  std::mutex lock;
  std::chrono::steady_clock::time_point begin{};
  double limitThen = 0, usedThen = 0, promised = 0;
};

std::byte* Allocate(std::size_t bytes, RowMemory::Pages pages) {
  if (bytes < kMapFrom) return static_cast<std::byte*>(::operator new(bytes));
  if (pages == RowMemory::Pages::Large) {
    void* const area = TakeArea(bytes);
    if (!area) throw std::bad_alloc();
    return static_cast<std::byte*>(area);
  }
  void* const area = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (area == MAP_FAILED) throw std::bad_alloc();
  madvise(area, bytes, MADV_NOHUGEPAGE);
  return static_cast<std::byte*>(area);
}

}  // namespace

RowMemory::RowMemory(std::size_t bytes, Pages pages) {
  if (bytes > 0) area = std::make_shared<Area>(bytes, pages);
}

RowMemory::RowMemory(std::shared_ptr<const FileMemory> file)
    : area(std::make_shared<Area>(file->Bytes(), file, file.get())) {}

RowMemory RowMemory::CopyOf(std::span<const std::byte> bytes) {
  RowMemory copy(bytes.size());
  std::copy_n(bytes.data(), bytes.size(), copy.data());
  return copy;
}

RowMemory RowMemory::Part(std::size_t begin, std::size_t bytes) const {
  RowMemory part;
  part.area =
      std::make_shared<Area>(std::span(area->address, area->bytes).subspan(begin, bytes), area, area->file);
  return part;
}

bool RowMemory::Take(std::size_t begin, std::size_t end) const {
  return end <= size() && area->taken.compare_exchange_strong(begin, end);
}

RowMemory::Area::Area(std::size_t size, Pages pages) : bytes(size), address(Allocate(size, pages)) {}

RowMemory::Area::Area(std::span<std::byte> part, std::shared_ptr<const void> itsWhole,
                      const FileMemory* itsFile)
    : bytes(part.size()), address(part.data()), whole(std::move(itsWhole)), file(itsFile) {}

RowMemory::Area::~Area() {
  if (whole) return;
  if (bytes < kMapFrom) {
    ::operator delete(address);
  } else {
    FreeArea(address, bytes);
  }
}

Status MemoryLimit::CheckMemLimit(double bytes) const {
  if (Admit(bytes).Ok()) return {};
  GiveBackMemory();  // what is at hand counts as used
  const Status status = Admit(bytes);
  if (status.Ok() || !spare || !spare->GiveBack()) return status;
  GiveBackMemory();
  return Admit(bytes);
}

Status MemoryLimit::Admit(double bytes, double shareLeft) const {
  static Promises ofProcess, ofMachine, ofGroup;
  if (virtualBytes > 0) {
    const std::string report = ReadReport("/proc/self/status");
    const double used = NumberInReport(report, "VmSize:");
    const bool refused =
        report.empty() || (used >= 0 && !ofProcess.Admit(bytes, used * 1024, virtualBytes, shareLeft));
    if (refused) return ZOLT_E_MEMORY_LIMIT;
  }
  if (percent <= 0 || percent >= 100) return {};

  const auto hasRoom = [&](const MemoryState& state, Promises& promises) {
    return promises.Admit(bytes, state.used, state.total * percent / 100, shareLeft);
  };
  const auto machine = MemoryOfMachine(), group = MemoryOfGroup();
  const bool admitted = machine && hasRoom(*machine, ofMachine) && (!group || hasRoom(*group, ofGroup));
  return admitted ? Status() : ZOLT_E_MEMORY_LIMIT;
}

Status MemoryLimit::Take(std::size_t bytes, RowMemory& memory) const {
  RETURN_IF_FAILED(CheckMemLimit(static_cast<double>(bytes)));
  memory = RowMemory(bytes);
  return {};
}

Status MemoryLimit::Enlarge(RowMemory& room, std::size_t bytes) const {
  if (room.size() >= bytes) return {};
  room = RowMemory();
  RETURN_IF_FAILED(CheckForWork(static_cast<double>(bytes)));
  room = RowMemory(bytes);
  return {};
}

RowMemory MemoryLimit::Map(const Descriptor& file, std::int64_t begin, std::size_t bytes) const {
  const MemoryLimit ofProcess{.percent = 0, .virtualBytes = virtualBytes};
  if (ofProcess.CheckMemLimit(static_cast<double>(bytes)).Failed()) return {};
  const auto hasRoom = [limit = *this](std::size_t copy) {
    return limit.CheckMemLimit(static_cast<double>(copy)).Ok();
  };
  auto held = FileMemory::Hold(file, begin, bytes, hasRoom);
  return held ? RowMemory(std::move(held)) : RowMemory();
}

}  // namespace zolt
