// Memory for rows, and the limits to what a server takes.
#pragma once

#include <atomic>
#include <cstddef>
#include <memory>
#include <new>
#include <span>

#include "host/api/file_memory.h"
#include "host/api/status.h"
#include "host/api/text.h"

namespace zolt {

// Uninitialised memory, shared by the copies of this object. Large areas come from the system in huge pages
// and go back to it at once.
class RowMemory {
 public:
  // Large pages are faster. Small ones take no memory that isn't filled yet. Lasting ones are large, and
  // for what is made beside a request and outlives it.
  enum class Pages { Large, Small, Lasting };

  RowMemory() = default;
  explicit RowMemory(std::size_t bytes, Pages pages = Pages::Large);  // throws std::bad_alloc
  static RowMemory CopyOf(std::span<const std::byte> bytes);
  // Rows that stay in a file, for reading only.
  explicit RowMemory(std::shared_ptr<const FileMemory> file);
  // Some of these bytes. They keep all of them.
  RowMemory Part(std::size_t begin, std::size_t bytes) const;

  // Throws std::bad_alloc when a file has changed and there was no room for what it held.
  std::byte* data() const { return area ? area->Begin() : nullptr; }
  std::size_t size() const { return area ? area->bytes : 0; }
  bool IsInFile() const { return area && area->file; }
  explicit operator bool() const { return area != nullptr; }

  // For memory that is filled piece by piece while others read what is there: gives the bytes from `begin` to
  // `end` to one caller alone, and only when all before them have been given away.
  bool Take(std::size_t begin, std::size_t end) const;

  // Tells this memory from all other, even when it has gone.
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
    const std::shared_ptr<const void> whole{};  // that has the bytes; none: they are this area's own
    const FileMemory* const file = nullptr;     // that they lie in
    std::atomic<std::size_t> taken = 0;
  };
  std::shared_ptr<Area> area;
};

// Keeps what is good to have as long as nobody else needs its memory. Rows may go with it, so whoever asks
// for memory holds no lock that they need for that.
class SpareMemory {
 public:
  virtual ~SpareMemory() = default;
  virtual bool GiveBack() = 0;  // whether there was any; from any thread
};

// Grants memory for rows and results as long as the machine has enough for them and for others.
struct MemoryLimit {
  // For a server that shares its machine with any other programs: it may take what is available there, and in
  // its container or service, except for a small reserve.
  static constexpr double kAvailable = -1;

  double percent = kAvailable;           // or of the machine's memory that may be in use; 0 and 100: no limit
  double virtualBytes = 0;               // of the process; 0 is no limit
  std::shared_ptr<SpareMemory> spare{};  // goes before anybody is refused
  bool isOfGrid = false;                 // whose processes ask for the same memory at the same time

  // ZOLT_E_MEMORY_LIMIT when `bytes` more would pass a limit. What was granted and isn't touched yet counts,
  // too.
  Status CheckMemLimit(double bytes) const;
  // The same for what requests need to answer. A little takes no question, so that a full machine still
  // answers.
  Status CheckForWork(double bytes) const {
    constexpr double kLittle = 1 << 20;
    return bytes < kLittle ? Status() : CheckMemLimit(bytes);
  }
  // For caches: whether there would still be room for others. Nobody has to give anything back.
  bool HasSpare(double bytes) const;
  // Asks, and throws std::bad_alloc when the system has none.
  Status Take(std::size_t bytes, RowMemory& memory) const;
  // Makes room for a request to work in at least so large. What was in it is gone then.
  Status Enlarge(RowMemory& room, std::size_t bytes) const;
  // Bytes of a file as rows, without reading them. They count only for the size of the process. Nothing where
  // FileMemory can't hold them.
  RowMemory Map(const Descriptor& file, std::int64_t begin, std::size_t bytes) const;
};

// Why the process has last refused memory: what was requested and available, and the option that changes the
// limit. Each refusal is explained once.
Text ExplainMemoryLimit();

}  // namespace zolt
