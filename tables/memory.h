// Memory for rows, and the memory limits of a server.
#pragma once

#include <atomic>
#include <cstddef>
#include <functional>
#include <memory>
#include <new>
#include <span>

#include "host/api/file_memory.h"
#include "host/api/status.h"
#include "host/api/text.h"

namespace zolt {

// Uninitialized memory that is shared by all copies of this object. Large areas are allocated in huge pages
// directly from the system and returned as soon as they are freed.
class RowMemory {
 public:
  // Large pages are faster. Small pages use no memory until they are filled. Lasting areas have large pages
  // and are for data that outlives the request.
  enum class Pages { Large, Small, Lasting };

  RowMemory() = default;
  explicit RowMemory(std::size_t bytes, Pages pages = Pages::Large);  // throws std::bad_alloc
  static RowMemory CopyOf(std::span<const std::byte> bytes);
  // Rows that stay in a memory-mapped file; read-only.
  explicit RowMemory(std::shared_ptr<const FileMemory> file);
  // A part of this memory, which keeps the whole area allocated.
  RowMemory Part(std::size_t begin, std::size_t bytes) const;

  // Throws std::bad_alloc if a mapped file has changed and there was no memory for a copy.
  std::byte* data() const { return area ? area->Begin() : nullptr; }
  std::size_t size() const { return area ? area->bytes : 0; }
  bool IsMapped() const { return area && area->file; }
  explicit operator bool() const { return area != nullptr; }

  // For memory that one thread fills while others read its beginning: assigns the bytes from `begin` to `end`
  // to one caller, and only if exactly the bytes before them have been assigned.
  bool Take(std::size_t begin, std::size_t end) const;

  // Distinguishes this memory from all other, even after it has been freed.
  std::weak_ptr<const void> Identity() const { return area; }

 private:
  struct Area {
    Area(std::size_t size, Pages itsPages);
    Area(std::span<std::byte> part, std::shared_ptr<const void> itsWhole, const FileMemory* itsFile);
    ~Area();
    Area(const Area&) = delete;
    Area& operator=(const Area&) = delete;

    std::byte* Begin() const {
      if (file && file->IsLost()) throw std::bad_alloc();
      return address;
    }

    const std::size_t bytes;
    std::byte* const address;
    const Pages pages = Pages::Large;
    const std::shared_ptr<const void> whole{};  // owner of the bytes; null: this area
    const FileMemory* const file = nullptr;     // the mapped file, if any
    std::atomic<std::size_t> taken = 0;
  };
  std::shared_ptr<Area> area;
};

// Cached data that can be dropped when memory is needed. Dropping it may free rows, so callers that request
// memory must not hold locks which that needs.
class ReclaimableMemory {
 public:
  virtual ~ReclaimableMemory() = default;
  virtual bool ReleaseUnused() = 0;  // returns whether anything was freed; thread-safe
};

// Grants memory for rows and results as long as the machine has enough for the server and other programs.
struct MemoryLimit {
  // For a server that shares its machine with other programs: it may use all available memory of the machine,
  // container or service except for a small reserve.
  static constexpr double kAvailable = -1;

  // Or the percentage of the machine's memory that may be in use; 0 and 100: no limit.
  double percent = kAvailable;
  double virtualBytes = 0;                     // limit for the address space of the process; 0: no limit
  std::shared_ptr<ReclaimableMemory> spare{};  // dropped before a request is refused
  bool isOfGrid = false;  // the processes of a grid request the same memory at the same time

  // Returns ZOLT_E_MEMORY_LIMIT if `bytes` more would exceed a limit. Memory that was granted but hasn't been
  // touched yet counts as used.
  Status CheckMemLimit(double bytes) const;
  // The same for temporary memory of requests. Small amounts are always granted, so that the server still
  // replies when the memory is full.
  Status CheckTemporaryMemory(double bytes) const {
    constexpr double kLittle = 1 << 20;
    return bytes < kLittle ? Status() : CheckMemLimit(bytes);
  }
  // For caches: whether memory would still be left for other purposes. Doesn't drop any data.
  bool HasSpare(double bytes) const;
  // Checks the limit and allocates; throws std::bad_alloc if the system has no memory.
  Status Take(std::size_t bytes, RowMemory& memory) const;
  // Makes sure that `room` has at least this size. Its content is lost if it grows.
  Status Enlarge(RowMemory& room, std::size_t bytes) const;
  // Maps a part of a file as rows without reading it. Only the limit for the address space applies. Returns
  // an empty object if FileMemory can't map it.
  RowMemory Map(const Descriptor& file, std::int64_t begin, std::size_t bytes) const;
};

// Call this when a request has ended; `isIdle` tells whether no other is running. Then what they were granted
// no longer counts. Returns true if the next request may need the free memory that the process has retained:
// if hardly more was left at some moment since the last such call.
bool EndGrantsIf(const std::function<bool()>& isIdle);

// Explains why memory was last refused: what was requested and available, and which option changes the limit.
// Each refusal is explained only once.
Text ExplainMemoryLimit();

}  // namespace zolt
