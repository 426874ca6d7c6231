#include "tables/memory.h"

#include <sys/mman.h>

#include <algorithm>
#include <chrono>
#include <limits>
#include <mutex>
#include <new>
#include <optional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "host/api/descriptors.h"
#include "host/api/messages.h"
#include "runtime/process/machine_memory.h"
#include "runtime/process/memory_cache.h"
#include "runtime/text/format.h"
#include "tables/active_requests.h"
#include "tables/block_memory.h"
#include "tables/columns/cached_columns.h"
#include "tables/granted_memory.h"
#include "tables/memory_left.h"
#include "tables/reserved_memory.h"

namespace zolt {
namespace {

// Small areas come from the heap. With small pages larger ones do, too, since the system has a maximum number
// of mappings.
bool IsInHeap(std::size_t bytes, RowMemory::Pages pages) {
  return bytes < std::size_t{64} << (pages == RowMemory::Pages::Small ? 13 : 10);
}

// One of the limits of the process, with the current values of the system.
struct Limit {
  double used, most;           // bytes
  double reserve;              // part of `most` that caches leave free
  GrantedMemory& granted;      // granted memory that hasn't been touched yet
  double total = 0;            // memory of the machine or container; 0: a limit for the address space
  bool isForRequests = false;  // the rest of `total` is for small amounts of requests, not for other programs
};

// Either limits the percentage of the memory in use, or uses what is available to new programs.
Limit LimitOf(const MemoryLimit& limit, const MemoryState& state, GrantedMemory& granted) {
  constexpr double kForOthers = 0.1;  // of the limit
  if (limit.percent > 0) {
    const double most = state.total * limit.percent / 100;
    return {state.used, most, most * kForOthers, granted, state.total};
  }
  constexpr double kReserve = 1 / 32., kLargestReserve = 512 << 20;
  // In small containers, the reserve must also suffice for amounts that are too small to be checked.
  constexpr double kSmallAmounts = 30 << 20, kMostForSmall = 1 / 12.;
  // Further requests need it for each of their threads, but must leave some memory to use.
  constexpr double kOfFurtherThread = 768 << 10, kMostForRequests = 1 / 2.;
  const std::size_t threads = limit.isOfGrid ? 0 : activeRequests.FurtherThreads();
  const double further = kOfFurtherThread * static_cast<double>(threads);
  const double forRequests = std::min(std::min(state.total * kMostForSmall, kSmallAmounts) + further,
                                      state.total * kMostForRequests);
  const double forOthers = std::min(state.total * kReserve, kLargestReserve);
  const double reserve = std::max(forRequests, forOthers);
  return {state.total - state.available, state.total - reserve, reserve, granted, state.total,
          forRequests > forOthers};
}

// Physical memory that has been granted to this process, or to all processes of this user on the machine.
struct PhysicalMemory {
  GrantedMemory ofMachine, ofGroup;
};
PhysicalMemory& GrantedPhysicalMemory(bool isOfGrid) {
  constexpr auto kPhysical = GrantedMemory::Resource::Physical;
  static PhysicalMemory ofProcess{GrantedMemory(kPhysical), GrantedMemory(kPhysical)};
  if (!isOfGrid) return ofProcess;
  static PhysicalMemory ofAll{GrantedMemory(""), GrantedMemory("_group")};
  return ofAll;
}

// If a value can't be read no memory is available.
std::vector<Limit> LimitsOf(const MemoryLimit& limit) {
  static GrantedMemory ofAddresses;
  std::vector<Limit> limits;
  if (limit.virtualBytes > 0) {
    const double used = 1024 * NumberInReport(ReadReport("/proc/self/status"), "VmSize:");
    limits.push_back({used, used < 0 ? 0 : limit.virtualBytes, 0, ofAddresses});
  }
  if (limit.percent == 0 || limit.percent >= 100) return limits;

  PhysicalMemory& granted = GrantedPhysicalMemory(limit.isOfGrid);
  const double reserved = granted.ofMachine.Reserved();
  const auto add = [&](const MemoryState& state, GrantedMemory& its) {
    limits.push_back(LimitOf(limit, state, its));
    limits.back().used += reserved;
  };
  add(MemoryOfMachine().value_or(MemoryState()), granted.ofMachine);
  if (const std::optional<MemoryState> group = MemoryOfGroup()) add(*group, granted.ofGroup);
  return limits;
}

// Whether the free memory that the process has retained is enough. Not all allocations can use it, so it must
// be returned to the system once a limit is reached, or for an amount that the reserve couldn't replace.
bool IsRetained(const MemoryLimit& limit, double bytes) {
  static GrantedMemory granted;
  const auto hasRoom = [bytes](const Limit& each) {
    const bool isPhysical = each.total > 0;
    return each.used < each.most && (!isPhysical || each.used + bytes < each.most + each.reserve / 2);
  };
  return bytes < granted.Grant(bytes, -CachedMemory(), 0) && std::ranges::all_of(LimitsOf(limit), hasRoom);
}

// Returns all retained free memory to the system.
void ReleaseRetained(const MemoryLimit& limit) {
  static std::mutex lock;
  const std::lock_guard guard(lock);
  const std::string before = ReadReport("/proc/self/status");
  ReleaseCachedMemory();
  const std::string now = ReadReport("/proc/self/status");
  for (const Limit& each : LimitsOf(limit)) {
    const char* const label = each.total > 0 ? "VmRSS:" : "VmSize:";
    const double freed = 1024 * (NumberInReport(before, label) - NumberInReport(now, label));
    each.granted.Lower(std::max(freed, 0.0));
  }
}

// A request for memory that exceeded a limit, for the message to the client.
struct Refusal {
  double requested, available, most, total;  // bytes
  bool isByPercent, isForRequests;
};
std::mutex refusing;
std::optional<Refusal> lastRefusal;  // not reported to a client yet

// The physical memory that was left at the tightest moment since EndGrantsIf, in bytes.
constexpr double kMuch = std::numeric_limits<double>::infinity();
std::atomic<double> leastLeft = kMuch;

void NoteLeft(double bytes) {
  for (double least = leastLeft; bytes < least && !leastLeft.compare_exchange_weak(least, bytes);) {
  }
}

// Returns nothing if the memory is granted.
std::optional<Refusal> Refuse(const MemoryLimit& limit, double bytes) {
  for (const Limit& each : LimitsOf(limit)) {
    const double left = each.granted.Grant(bytes, each.used, each.most);
    if (each.total > 0) NoteLeft(std::max(left - bytes, 0.0));
    if (bytes < left) continue;
    return Refusal{bytes, std::max(left, 0.0), each.most, each.total, limit.percent > 0, each.isForRequests};
  }
  return {};
}

// What a thread may still take in small amounts. A check takes longer than filling a small block, and tables
// can have very many of them, so amounts in quick succession are checked together.
struct SmallAmounts {
  double percent = 0, virtualBytes = 0;  // of the limit
  std::chrono::steady_clock::time_point end{};
  int checks = 0;   // made one by one
  double left = 0;  // bytes
};

// Returns false if this amount must be checked by itself.
bool IsAmongSmall(const MemoryLimit& limit, double bytes) {
  constexpr double kSmall = 16 << 10, kTogether = 1 << 20;  // bytes
  constexpr int kSeries = 16;
  constexpr std::chrono::milliseconds kSoon{10};
  thread_local SmallAmounts granted;
  if (bytes > kSmall) return false;
  const auto now = std::chrono::steady_clock::now();
  const bool isSame = limit.percent == granted.percent && limit.virtualBytes == granted.virtualBytes;
  if (!isSame || now > granted.end) granted = {limit.percent, limit.virtualBytes, now + kSoon};
  bytes += kBlockRecord;
  if (granted.left < bytes) {
    if (++granted.checks < kSeries || Refuse(limit, kTogether)) return false;
    granted.left = kTogether;
    granted.end = now + kSoon;
  }
  granted.left -= bytes;
  return true;
}

std::byte* Allocate(std::size_t bytes, RowMemory::Pages pages) {
  if (IsInHeap(bytes, pages)) return static_cast<std::byte*>(::operator new(bytes));
  if (pages != RowMemory::Pages::Small) {
    void* const area =
        pages == RowMemory::Pages::Large ? AllocateLargeArea(bytes) : AllocateLongLivedArea(bytes);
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
  if (IsAmongSmall(*this, bytes) || !Refuse(*this, bytes) || IsRetained(*this, bytes)) return {};
  ReleaseRetained(*this);
  std::optional<Refusal> refusal = Refuse(*this, bytes);
  if (refusal && spare && spare->ReleaseUnused()) {
    ReleaseRetained(*this);
    refusal = Refuse(*this, bytes);
  }
  if (!refusal) return {};
  const std::lock_guard guard(refusing);
  lastRefusal = refusal;
  return ZOLT_E_MEMORY_LIMIT;
}

bool MemoryLimit::HasSpare(double bytes) const {
  return std::ranges::all_of(LimitsOf(*this), [bytes](const Limit& each) {
    return bytes < each.granted.Grant(bytes, each.used, each.most - each.reserve);
  });
}

double MemoryLeft(const MemoryLimit& limit) {
  constexpr double kAll = std::numeric_limits<double>::infinity();  // is never granted
  double left = kAll;
  for (const Limit& each : LimitsOf(limit)) {
    left = std::min(left, each.granted.Grant(kAll, each.used, each.most));
  }
  return std::max(left, 0.0) + CachedMemory() + static_cast<double>(CachedColumns::AllBytes());
}

Status MemoryLimit::Take(std::size_t bytes, RowMemory& memory) const {
  RETURN_IF_FAILED(CheckMemLimit(static_cast<double>(bytes)));
  memory = RowMemory(bytes);
  return {};
}

Status MemoryLimit::Enlarge(RowMemory& room, std::size_t bytes) const {
  if (room.size() >= bytes) return {};
  room = RowMemory();
  RETURN_IF_FAILED(CheckTemporaryMemory(static_cast<double>(bytes)));
  room = RowMemory(bytes);
  return {};
}

RowMemory MemoryLimit::Map(const Descriptor& file, std::int64_t begin, std::size_t bytes) const {
  const MemoryLimit ofProcess{.percent = 0, .virtualBytes = virtualBytes};
  if (ofProcess.CheckMemLimit(static_cast<double>(bytes)).Failed()) return {};
  const auto hasRoom = [limit = *this](std::size_t copy) {
    return limit.CheckMemLimit(static_cast<double>(copy)).Ok();
  };
  auto held = FileMemory::Map(file, begin, bytes, hasRoom);
  return held ? RowMemory(std::move(held)) : RowMemory();
}

Status ReservedMemory::Reserve(const MemoryLimit& limit, std::size_t bytes) {
  constexpr std::chrono::milliseconds kStep{50};
  constexpr int kMostSteps = 5;  // for all threads together, which would wait one after another
  const std::lock_guard guard(lock);
  if (left >= bytes) return {};
  Status room = AddRoom(limit, bytes - left);
  // What other requests were granted a moment ago still counts, even if they have freed it since.
  for (; room.Failed() && steps < kMostSteps; ++steps) {
    std::this_thread::sleep_for(kStep);
    room = AddRoom(limit, bytes - left);
  }
  return room;
}

Status ReservedMemory::Take(const MemoryLimit& limit, std::size_t bytes) {
  const std::lock_guard guard(lock);
  if (left < bytes) {
    std::size_t more = std::max(bytes, std::min(taken + bytes, mostAtOnce));
    Status room = AddRoom(limit, more);
    while (room.Failed() && more > bytes && purpose != Purpose::Cache) {
      mostAtOnce = more / 2;
      more = std::max(bytes, mostAtOnce);
      room = AddRoom(limit, more);
    }
    RETURN_IF_FAILED(room);
  }
  if (left > 0) Add(-static_cast<std::int64_t>(std::min(left, bytes)));
  taken += bytes;
  return {};
}

void ReservedMemory::Release() {
  if (left == 0) return;
  PhysicalMemory& granted = GrantedPhysicalMemory(isOfGrid);
  for (GrantedMemory* const its : {&granted.ofMachine, &granted.ofGroup}) {
    its->Lower(static_cast<double>(left));
  }
  Add(-static_cast<std::int64_t>(left));
}

// A request's first megabyte isn't worth a check.
Status ReservedMemory::AddRoom(const MemoryLimit& limit, std::size_t bytes) {
  constexpr std::size_t kLittle = std::size_t{1} << 20;
  if (taken + left + bytes <= kLittle) return {};
  RETURN_IF_FAILED(limit.CheckMemLimit(static_cast<double>(bytes)));
  isOfGrid = limit.isOfGrid;
  Add(static_cast<std::int64_t>(bytes));
  return {};
}

void ReservedMemory::Add(std::int64_t bytes) {
  left += static_cast<std::size_t>(bytes);
  GrantedPhysicalMemory(isOfGrid).ofMachine.AddReserved(bytes);
}

bool EndGrantsIf(const std::function<bool()>& isIdle) {
  constexpr double kPart = 0.25, kInThreads = 128 << 20;  // bytes that idle threads may retain besides
  PhysicalMemory& granted = GrantedPhysicalMemory(false);
  for (GrantedMemory* const its : {&granted.ofMachine, &granted.ofGroup}) its->ForgetIf(isIdle);
  const double cached = CachedMemory();
  return isIdle() && leastLeft.exchange(kMuch) <= std::min(cached / kPart, cached + kInThreads);
}

Text ExplainMemoryLimit() {
  std::unique_lock guard(refusing);
  const std::optional<Refusal> refusal = std::exchange(lastRefusal, {});
  guard.unlock();
  if (!refusal) return RenderMessage(ZOLT_E_MEMORY_LIMIT);
  const auto& [requested, available, most, total, isByPercent, isForRequests] = *refusal;
  const Text numbers =
      qjzFormat("The memory limit of the server has been reached: %s more are needed, and %s are available. ",
                {BytesText(requested), BytesText(available)});
  if (total == 0) {
    return numbers + qjzFormat(
                         "Each process may use %s of virtual memory; to change this, start zoltserver with "
                         "--addresses MIB.",
                         {BytesText(most)});
  }
  if (isByPercent) {
    return numbers +
           qjzFormat("Up to %s of %s may be in use; to change this, start zoltserver with --memory PERCENT.",
                     {BytesText(most), BytesText(total)});
  }
  if (isForRequests) {
    return numbers +
           qjzFormat("%s are reserved for small amounts of memory that requests need.",
                     {BytesText(total - most)}) +
           (activeRequests.FurtherThreads() > 0 ? U" Fewer requests at the same time need less." : U"");
  }
  return numbers +
         qjzFormat(
             "%s are reserved for other programs; to use them, too, start zoltserver with --memory 100.",
             {BytesText(total - most)});
}

}  // namespace zolt
