#include "tables/memory.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <functional>
#include <mutex>
#include <new>
#include <string>
#include <utility>
#include <vector>

#include "host/api/descriptors.h"
#include "runtime/process/heap.h"
#include "runtime/process/machine_memory.h"
#include "runtime/util/spin.h"

namespace zolt {
namespace {

// Small pieces come from the heap. Those in small pages do for longer: the system counts their areas.
bool IsInHeap(std::size_t bytes, RowMemory::Pages pages) {
  return bytes < std::size_t{64} << (pages == RowMemory::Pages::Small ? 13 : 10);
}

// Memory that somebody has just been admitted to take counts as used until it is. All zeros at first.
class Promises {
 public:
  bool Admit(double bytes, double used, double limit, double shareLeft) {
    using Clock = std::chrono::steady_clock;
    constexpr Clock::duration kMoment = std::chrono::milliseconds(100);
    const Clock::duration time = Clock::now().time_since_epoch();
    if (time - now.begin > kMoment) {
      last = time - now.begin > 2 * kMoment ? Moment{time, used, 0} : now;
      now = {time, used, 0};
    }
    const double taken = std::max(used - last.used, 0.0);
    const double promised = std::max(last.promised + now.promised - taken, 0.0);
    if (used + promised + bytes >= limit * (1 - shareLeft)) return false;
    now.promised += bytes;
    return true;
  }
  // So much was given back, which would hide as much that others have taken.
  void Lower(double bytes) { last.used -= bytes, now.used -= bytes; }

 private:
  struct Moment {
    std::chrono::steady_clock::duration begin;
    double used;      // when it began
    double promised;  // since then
  };
  Moment last, now;  // together at least as long as a moment
};

// The promises of all processes that this user has on the machine: those of a grid ask at the same time for
// what is there once. Where there is no memory to share each process keeps its own.
class SharedPromises {
 public:
  SharedPromises() = default;  // of this process alone
  explicit SharedPromises(const char* kind) : name("/zolt_promises_" + std::to_string(geteuid()) + kind) {
    struct stat found {};
    bool isOurs;
    do {  // the last one who had it may just be removing it
      file = Descriptor(shm_open(name.c_str(), O_RDWR | O_CREAT, 0600));
      isOurs = file && fstat(file.Number(), &found) == 0 && found.st_uid == geteuid() &&
               Hold(F_OFD_SETLKW, F_RDLCK) && fstat(file.Number(), &found) == 0;
    } while (isOurs && found.st_nlink == 0);
    if (!isOurs || posix_fallocate(file.Number(), 0, sizeof own) != 0) return;
    void* const address = mmap(nullptr, sizeof own, PROT_READ | PROT_WRITE, MAP_SHARED, file.Number(), 0);
    if (address != MAP_FAILED) promises = static_cast<Promises*>(address);
  }

  // Nothing stays when the last process has ended. Until then the name does, for those who come later.
  ~SharedPromises() {
    // Each lets go first, or two that end together would both leave it to the other. Once one has removed it,
    // the name may be that of a new file.
    struct stat found {};
    const bool isLast = file && Hold(F_OFD_SETLK, F_UNLCK) && Hold(F_OFD_SETLK, F_WRLCK);
    if (isLast && fstat(file.Number(), &found) == 0 && found.st_nlink > 0) shm_unlink(name.c_str());
  }
  SharedPromises(const SharedPromises&) = delete;
  SharedPromises& operator=(const SharedPromises&) = delete;

  bool Admit(double bytes, double used, double limit, double shareLeft) {
    return Locked([&] { return promises->Admit(bytes, used, limit, shareLeft); });
  }
  void Lower(double bytes) {
    Locked([&] { return promises->Lower(bytes), true; });
  }
  bool AreShared() const { return promises != &own; }

 private:
  template <typename Step>
  bool Locked(Step step) {
    const std::lock_guard guard(lock);
    const bool isLocked = AreShared() && flock(file.Number(), LOCK_EX) == 0;  // ends with the process
    const bool result = step();
    if (isLocked) flock(file.Number(), LOCK_UN);
    return result;
  }
  // All who share the file hold it for reading, so only the last one gets it for writing.
  bool Hold(int command, short type) const {
    struct flock all {};
    all.l_type = type;
    return fcntl(file.Number(), command, &all) == 0;
  }

  const std::string name;
  BriefMutex lock;
  Descriptor file;
  Promises own{};
  Promises* promises = &own;
};

// Whether isKept(used, most, promises) says so of each limit.
using IsKept = std::function<bool(double used, double most, SharedPromises& promises)>;
bool AreKept(const MemoryLimit& limits, const IsKept& isKept) {
  static SharedPromises ofProcess, ofMachine(""), ofGroup("_group");
  if (limits.virtualBytes > 0) {
    const std::string report = ReadReport("/proc/self/status");
    const double used = NumberInReport(report, "VmSize:");
    if (report.empty() || (used >= 0 && !isKept(used * 1024, limits.virtualBytes, ofProcess))) return false;
  }
  if (limits.percent <= 0 || limits.percent >= 100) return true;

  const auto isBelow = [&](const MemoryState& state, SharedPromises& promises) {
    return isKept(state.used, state.total * limits.percent / 100, promises);
  };
  const auto machine = MemoryOfMachine(), group = MemoryOfGroup();
  return machine && isBelow(*machine, ofMachine) && (!group || isBelow(*group, ofGroup));
}

// Who takes what the process keeps at hand needs no more from the system. But not all that is asked for comes
// from there: once a limit is reached it has to go.
bool IsAtHand(const MemoryLimit& limits, double bytes) {
  static SharedPromises promises;
  return promises.Admit(bytes, -MemoryAtHand(), 0, 0) &&
         AreKept(limits, [](double used, double most, SharedPromises&) { return used < most; });
}

// All that the process keeps at hand, and tells those who watch what is used. Each counts only what he has
// given back himself: else what others were promised would seem to be taken, and be promised again.
void GiveBackFor(const MemoryLimit& limits) {
  static std::mutex lock;
  const std::lock_guard guard(lock);
  const auto ofProcess = [] { return 1024 * NumberInReport(ReadReport("/proc/self/status"), "VmRSS:"); };
  std::vector<double> before;
  (void)AreKept(limits, [&](double used, double, SharedPromises&) { return before.push_back(used), true; });
  const double ownBefore = ofProcess();
  GiveBackMemory();
  const double own = std::max(ownBefore - ofProcess(), 0.0);
  auto next = before.begin();
  (void)AreKept(limits, [&](double used, double, SharedPromises& promises) {
    const double given = next != before.end() ? std::max(*next++ - used, 0.0) : 0;
    promises.Lower(promises.AreShared() ? std::min(given, own) : given);
    return true;
  });
}

std::byte* Allocate(std::size_t bytes, RowMemory::Pages pages) {
  if (IsInHeap(bytes, pages)) return static_cast<std::byte*>(::operator new(bytes));
  if (pages != RowMemory::Pages::Small) {
    void* const area = pages == RowMemory::Pages::Large ? TakeArea(bytes) : TakeLastingArea(bytes);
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

RowMemory::Area::Area(std::size_t size, Pages itsPages)
    : bytes(size), address(Allocate(size, itsPages)), pages(itsPages) {}

RowMemory::Area::Area(std::span<std::byte> part, std::shared_ptr<const void> itsWhole,
                      const FileMemory* itsFile)
    : bytes(part.size()), address(part.data()), whole(std::move(itsWhole)), file(itsFile) {}

RowMemory::Area::~Area() {
  if (whole) return;
  if (IsInHeap(bytes, pages)) {
    ::operator delete(address);
  } else if (pages == Pages::Small) {
    munmap(address, bytes);
  } else {
    FreeArea(address, bytes);
  }
}

Status MemoryLimit::CheckMemLimit(double bytes) const {
  if (Admit(bytes).Ok() || IsAtHand(*this, bytes)) return {};
  GiveBackFor(*this);
  const Status status = Admit(bytes);
  if (status.Ok() || !spare || !spare->GiveBack()) return status;
  GiveBackFor(*this);
  return Admit(bytes);
}

Status MemoryLimit::Admit(double bytes, double shareLeft) const {
  const auto admit = [=](double used, double most, SharedPromises& promises) {
    return promises.Admit(bytes, used, most, shareLeft);
  };
  return AreKept(*this, admit) ? Status() : ZOLT_E_MEMORY_LIMIT;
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
