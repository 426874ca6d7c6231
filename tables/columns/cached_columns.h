// Cached columns of a block: dense arrays with copies of single columns.
//
// Rows are stored contiguously, so a scan of one column reads all others, too. Columns that are read
// repeatedly are therefore copied. The copies are optional: they are freed with their block, or earlier when
// memory is short. As blocks never change, the copies are always valid.
#pragma once

#include <atomic>
#include <chrono>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "host/api/value_ranks.h"
#include "runtime/util/numbering.h"
#include "runtime/util/spin.h"
#include "tables/memory.h"

namespace zolt {

// Uncompressed rows of a block.
struct PlainRows {
  const char* first = nullptr;
  std::size_t count = 0;
  std::size_t length = 0;  // of each row, in bytes
};

// Dense copy of a column, in one of several forms.
class CachedColumn {
 public:
  // How the copy represents the values.
  enum class Form : std::uint8_t {
    Values,
    // Dictionary encoding for columns with few distinct values: rows with equal values have equal codes.
    Codes,
    // Dictionary encoding in one byte for at most 256 distinct numbers.
    DictionaryNumbers,
    // Approximate ranks in one byte; see ValueRanks.
    NumberRanks,
    TextRanks,
  };
  static constexpr std::size_t kForms = 5;
  // Identifies a cached column: the position of its values in a row, and the form of the copy.
  struct Place {
    std::size_t offset;  // in the row
    std::size_t length;
    Form form;
    auto operator<=>(const Place&) const = default;
  };
  using Code = std::uint16_t;

  // Rows are copied in chunks of this size.
  static constexpr std::size_t kChunkRows = 4096;

  CachedColumn(const Place& itsPlace, std::size_t rows);
  ~CachedColumn();
  CachedColumn(const CachedColumn&) = delete;
  CachedColumn& operator=(const CachedColumn&) = delete;

  // Called once whenever a chunk is read, by the thread that reads its first row. Returns whether the chunk
  // is cached. It is copied when it is read for the second time, if `limit` permits.
  bool Read(std::size_t chunk, const PlainRows& rows, const MemoryLimit& limit);
  // The same for threads that start after the first row of the chunk.
  bool Has(std::size_t chunk) const { return chunks[chunk].load(std::memory_order_acquire) == State::Cached; }
  // Values of the block, starting with its first row; valid for cached chunks.
  const char* Values() const {
    return reinterpret_cast<const char*>(memory.data()) + (HasBytes() ? kTable : 0);
  }
  const ValueRanks::Begins& RankBegins() const {
    return *reinterpret_cast<const ValueRanks::Begins*>(memory.data());
  }
  // For DictionaryNumbers: the values by their codes.
  const double* Numbers() const { return reinterpret_cast<const double*>(memory.data()); }
  // Whether all cached values are integers with at most seven digits.
  bool AreSmall() const { return areSmall.load(std::memory_order_relaxed); }

  std::size_t Width() const {
    return HasBytes() ? 1 : place.form == Form::Codes ? sizeof(Code) : place.length;
  }
  std::size_t CodeCount() const { return mostCodes; }  // upper bound of the codes
  std::size_t Bytes() const { return taken.load(std::memory_order_relaxed); }
  std::uint64_t Number() const { return number; }  // unique among all columns

 private:
  // The same size as a table of 256 numbers.
  static constexpr std::size_t kTable = sizeof(ValueRanks::Begins);

  enum class State : char { New, Read, Filling, Cached, Refused };

  State Fill(std::size_t begin, std::size_t end, const PlainRows& rows, const MemoryLimit& limit);
  bool HasCodes() const { return place.form == Form::Codes || place.form == Form::DictionaryNumbers; }
  bool IsRanked() const { return place.form >= Form::NumberRanks; }
  bool HasBytes() const { return IsRanked() || place.form == Form::DictionaryNumbers; }  // after a table
  std::uint64_t WordOf(const PlainRows& rows, std::size_t row) const {
    return OrderWordAt(rows.first + row * rows.length + place.offset, place.form == Form::TextRanks,
                       place.length);
  }
  bool MayTakeMemory();
  bool TakeMemory(const PlainRows& rows, const MemoryLimit& limit);
  bool MayBeFew(std::size_t begin, std::size_t end, const PlainRows& rows) const;
  template <typename CodeOfForm>
  State Encode(std::size_t begin, std::size_t end, const PlainRows& rows);
  void AddNumber(std::size_t code, const char* value);
  void ChooseRanks(const PlainRows& rows);
  void Rank(std::size_t begin, std::size_t end, const PlainRows& rows);

  const Place place;
  const std::size_t rowCount;
  const std::size_t mostCodes;
  const std::uint64_t number;
  std::vector<std::atomic<State>> chunks;

  std::mutex lock;  // guards the following members; `memory` doesn't change after the first chunk is cached
  RowMemory memory;
  std::atomic<std::size_t> taken = 0;
  std::atomic<bool> areSmall = true;
  std::chrono::steady_clock::time_point nextTry{};  // next attempt to allocate memory
  Numbering codes;
};

// Further cached data that is derived from rows and can be recomputed.
class CachedData {
 public:
  explicit CachedData(std::size_t itsBytes);
  virtual ~CachedData();
  CachedData(const CachedData&) = delete;
  CachedData& operator=(const CachedData&) = delete;

  const std::size_t bytes;
};

// The cached columns of a block, or of all blocks of a file. Copies of this object start empty, since they
// belong to another block.
class CachedColumns {
 public:
  CachedColumns() = default;
  CachedColumns(const CachedColumns&) {}
  CachedColumns& operator=(const CachedColumns&) = delete;
  ~CachedColumns();

  std::shared_ptr<CachedColumn> Find(const CachedColumn::Place& place, std::size_t rows) const;
  // Returns null if nothing is cached under this name. `wasAsked` tells whether it was requested before, and
  // is therefore worth caching.
  std::shared_ptr<const CachedData> FindCached(const std::string& name, bool& wasAsked) const;
  // The same without recording the request.
  std::shared_ptr<const CachedData> GetCached(const std::string& name) const;
  void Keep(const std::string& name, std::shared_ptr<const CachedData> column) const;
  std::size_t Bytes() const;

  // Drops all cached columns of the process; returns whether there were any. Threads that are using a column
  // can continue until the end of a block.
  static bool ReleaseUnused();
  static std::size_t AllBytes();

 private:
  using Named = std::pair<std::string, std::shared_ptr<const CachedData>>;

  void Register() const;
  void Clear() const;

  mutable std::atomic<bool> isRegistered = false;
  mutable SpinMutex lock;
  mutable std::map<CachedColumn::Place, std::shared_ptr<CachedColumn>> columns;
  mutable std::vector<Named> made;  // a few; the last one was used last
};

}  // namespace zolt
