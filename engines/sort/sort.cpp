/*
 * Sorts the rows of one process in two steps. SortRows chooses an entry type by the key length and
 * calls Sort, where threads take chunks of the source, collect entries in a RowCollector of their
 * own and sort them. The sorted runs are then merged in parallel into `rows`. Equal keys are
 * ordered by row number, so the result doesn't depend on which thread read a row. If few rows are
 * wanted, collectors discard entries behind these while reading.
 */
#include "engines/sort/sort.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <memory_resource>
#include <string>
#include <type_traits>
#include <utility>

#include "runtime/util/run_merger.h"
#include "scan/scan.h"

namespace zolt {
namespace {

// Eight bytes of a key as an integer that compares like them. The first ones decide most comparisons.
std::uint64_t BeginningOf(std::string_view key, std::size_t from = 0) {
  // Bytes after the end of the key count as zero: "ab" becomes 0x6162000000000000. The swap makes
  // the first byte the most significant one.
  std::uint64_t bytes = 0;
  if (from < key.size()) std::memcpy(&bytes, key.data() + from, std::min(key.size() - from, sizeof bytes));
  return __builtin_bswap64(bytes);
}

// A row with a key of at most 8 bytes.
struct ShortEntry {
  ShortEntry(std::string_view key, std::int64_t number) : beginning(BeginningOf(key)), row(number) {}

  std::uint64_t beginning;
  std::int64_t row;

  // Compares members in the order of their declaration, so `beginning` must stay before `row`.
  auto operator<=>(const ShortEntry&) const = default;
  void CopyTo(std::pmr::memory_resource&) {}
};

// A row with a key of several words, such as a few numbers.
template <std::size_t kMore>
struct WordsEntry {
  WordsEntry(std::string_view key, std::int64_t number) : beginning(BeginningOf(key)), row(number) {
    for (std::size_t i = 0; i < kMore; ++i) rest[i] = BeginningOf(key, (i + 1) * sizeof beginning);
  }

  std::uint64_t beginning;
  std::array<std::uint64_t, kMore> rest;
  std::int64_t row;

  bool operator<(const WordsEntry& other) const {
    if (beginning != other.beginning) return beginning < other.beginning;
    for (std::size_t i = 0; i < kMore; ++i) {
      if (rest[i] != other.rest[i]) return rest[i] < other.rest[i];
    }
    return row < other.row;
  }
  void CopyTo(std::pmr::memory_resource&) {}
};

// A row with a key of any length, which is stored elsewhere.
struct LongEntry {
  // Refers to the bytes of `key` without copying them, so CopyTo must be called before the
  // collector writes its next key there.
  LongEntry(std::string_view key, std::int64_t number)
      : beginning(BeginningOf(key)), row(number), bytes(key.data()), length(key.size()) {}

  std::uint64_t beginning;
  std::int64_t row;
  const char* bytes;
  std::size_t length;

  std::string_view Key() const { return {bytes, length}; }
  bool operator<(const LongEntry& other) const {
    if (beginning != other.beginning) return beginning < other.beginning;
    const int order = Key().compare(other.Key());
    return order != 0 ? order < 0 : row < other.row;
  }
  // Copies the key to permanent memory.
  void CopyTo(std::pmr::memory_resource& memory) {
    char* const target = static_cast<char*>(memory.allocate(length, 1));
    std::memcpy(target, bytes, length);
    bytes = target;
  }
};

// Includes a copy of the row, for compressed blocks.
template <typename Entry>
struct CopiedEntry : Entry {
  using Entry::Entry;

  // Sort and RowCollector detect this member with `requires`. Until CopyTo it refers to the row
  // where it was read.
  std::string_view copy{};

  void CopyTo(std::pmr::memory_resource& memory) {
    Entry::CopyTo(memory);
    char* const target = static_cast<char*>(memory.allocate(copy.size(), 1));
    std::memcpy(target, copy.data(), copy.size());
    copy = {target, copy.size()};
  }
};

// Collects the rows of one thread: all, or those that may be among the first.
template <typename Entry>
class RowCollector {
 public:
  // Reserved memory that isn't used costs nothing.
  RowCollector(const SortKey& sortKey, std::int64_t mostRows, const MemoryLimit& memoryLimit,
               std::size_t room)
      : sortBy(sortKey), most(static_cast<std::size_t>(mostRows)), limit(memoryLimit) {
    // For kAllRows, 2 * most is 2^64 - 2, which still fits, and `room` decides.
    entries.reserve(std::min(room, std::max(2 * most, kWorthCutting)));
  }

  Status Add(const SelectedRows& all) {
    if (entries.size() >= nextCheck) RETURN_IF_FAILED(CheckMemory());
    std::uint16_t room[SelectedRows::kMost];
    // The bound is the one of the last Cut. This is a coarse filter; the exact comparison follows
    // for each remaining row.
    const SelectedRows rows = isFull ? sortBy.DropBehind(entries[most - 1].beginning, all, room) : all;
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      key.clear();
      sortBy.Write(rows.Row(i), rows.Computed(i), key);
      Entry entry(key, rows.Number(i));
      if constexpr (requires { entry.copy; }) entry.copy = {rows.Row(i), rows.rowLength};
      // A row with the same key as the bound but a higher number isn't less and is dropped, which
      // keeps table order among equal keys.
      if (isFull && !(entry < entries[most - 1])) continue;
      entry.CopyTo(*memory);
      entries.push_back(entry);
      // If `most` is 100, this cuts at 256 entries and again after 156 more; if it is 1000, at
      // 2000. Each cut removes at least half of the entries, so its cost per added entry stays
      // constant on average. For kAllRows there is no cut.
      if (entries.size() / 2 >= most && entries.size() >= kWorthCutting) Cut();
    }
    return {};
  }

  void Sort() {
    std::sort(entries.begin(), entries.end());
    // Entries added since the last Cut may still exceed `most`.
    if (entries.size() > most)
      entries.erase(entries.begin() + static_cast<std::ptrdiff_t>(most), entries.end());
  }
  // The rows that remain, sorted.
  std::span<const Entry> Entries() const { return entries; }

 private:
  static constexpr std::size_t kWorthCutting = 256;
  static constexpr std::size_t kWorthACheck = std::size_t{1} << 17;  // entries

  // Drops entries after the first `most`, since they can't be in the result.
  void Cut() {
    const auto end = entries.begin() + static_cast<std::ptrdiff_t>(most);
    // Puts the greatest of the first `most` at end - 1, where Add looks for its bound. Entries
    // appended later leave it there.
    std::nth_element(entries.begin(), end - 1, entries.end());
    entries.erase(end, entries.end());
    isFull = true;
    // The old memory must live until the remaining keys are copied from it. A monotonic buffer
    // can't free single keys, so this move is what releases those of dropped entries.
    auto others = std::exchange(memory, std::make_unique<std::pmr::monotonic_buffer_resource>());
    for (Entry& entry : entries) entry.CopyTo(*memory);
  }
  Status CheckMemory() {
    nextCheck += kWorthACheck;
    // `key` still holds the last key written, whose length serves as an estimate. Entries of 16
    // bytes with keys of 8 make 2^17 * 40 bytes, or 5 MiB.
    const std::size_t bytes = kWorthACheck * (2 * sizeof(Entry) + key.size());
    return limit.CheckTemporaryMemory(static_cast<double>(bytes));
  }

  const SortKey& sortBy;
  const std::size_t most;
  const MemoryLimit limit;
  std::size_t nextCheck = kWorthACheck;
  std::string key;
  bool isFull = false;  // entries[most - 1] is the greatest of the first `most`
  std::vector<Entry> entries;
  std::unique_ptr<std::pmr::monotonic_buffer_resource> memory =
      std::make_unique<std::pmr::monotonic_buffer_resource>();
};

// `copies` must be set if Entry is a CopiedEntry, and null otherwise.
template <typename Entry>
Status Sort(ThreadPool& pool, const RowSource& source, const SortKey& key, std::int64_t most,
            const MemoryLimit& limit, RowNumbers& rows, CopiedRows* copies) {
  const std::vector<RowChunk> chunks = SplitIntoChunks(source);
  const std::size_t threads = std::min(chunks.size(), pool.Size());
  // Threads seldom get many more rows than the average.
  const std::size_t room = static_cast<std::size_t>(source.file->LocalRows()) / threads / 4 * 5;
  // The runs refer to entries inside these collectors, which therefore must exist until the merge
  // is done.
  PerThread<RowCollector<Entry>> found(pool);
  std::atomic<std::size_t> next = 0;
  const Status read = pool.Run(threads, [&](PoolThread& thread) -> Status {
    RowReader reader(source);
    RowCollector<Entry>& mine = found.Of(thread, key, most, limit, room);
    for (std::size_t chunk; (chunk = next++) < chunks.size() && !thread.MustStop();) {
      RETURN_IF_FAILED(AddRows(thread, reader, chunks[chunk], mine));
    }
    mine.Sort();
    return {};
  });
  RETURN_IF_FAILED(read);

  std::vector<std::span<const Entry>> runs;
  std::size_t count = 0;
  found.ForEach([&](RowCollector<Entry>& part) { count += runs.emplace_back(part.Entries()).size(); });
  RETURN_IF_FAILED(limit.CheckTemporaryMemory(static_cast<double>(count * sizeof(std::int64_t))));
  // Each thread keeps up to `most` entries: with 4 threads and `most` = 100, `count` can be 400,
  // but only 100 rows are returned.
  rows.resize(std::min(count, static_cast<std::size_t>(most)));
  const std::size_t rowLength = source.file->RowLength();
  const RowMemory copied(copies ? rows.size() * rowLength : 0);
  if (copies) copies->numbers.resize(rows.size());
  const RunMerger<Entry> merger(std::move(runs), 4 * threads);
  // Jobs write to their places without a lock, which relies on ranges that don't overlap.
  const Status merged = RunJobs(pool, merger.Ranges(), threads, [&](std::size_t range) {
    merger.Merge(range, rows.size(), [&](std::size_t place, const Entry& entry) {
      rows[place] = entry.row;
      if constexpr (requires { entry.copy; }) {
        std::memcpy(copied.data() + place * rowLength, entry.copy.data(), rowLength);
        // Needs the number in the source, so it uses entry.row. The copy stores rows in sorted
        // order, so there the number of a row is its place.
        copies->numbers[place] = source.file->GlobalRowNumber(entry.row);
        rows[place] = static_cast<std::int64_t>(place);
      }
    });
    return Status();
  });
  if (merged.Failed() || !copies) return merged;
  copies->file = std::make_shared<TableFile>(rowLength, limit);
  return copies->file->AddBlockToFile(copied, copied.size());
}

// Whether copying the first rows is faster than decompressing their blocks again, and takes little memory.
bool IsWorthCopies(const RowSource& source, std::int64_t most) {
  constexpr std::size_t kMuch = std::size_t{8} << 20;  // bytes; threads need some more
  const auto isStream = [](const TableFile::Place& place) { return place.block->IsStream(); };
  // Only stored rows are copied, which rules out computed values. With rows of 100 bytes, `most`
  // may be up to 83886.
  return !source.computed && static_cast<std::size_t>(most) <= kMuch / source.file->RowLength() &&
         std::ranges::any_of(source.file->Blocks(), isStream);
}

}  // namespace

Status SortRows(ThreadPool& pool, const RowSource& source, const SortKey& key, std::int64_t most,
                const MemoryLimit& limit, RowNumbers& rows, CopiedRows* copies) {
  rows.clear();
  if (!source.file || most <= 0) return {};
  if (copies && !IsWorthCopies(source, most)) copies = nullptr;
  const auto sort = [&]<typename Entry>(std::type_identity<Entry>) {
    return copies ? Sort<CopiedEntry<Entry>>(pool, source, key, most, limit, rows, copies)
                  : Sort<Entry>(pool, source, key, most, limit, rows, nullptr);
  };
  // Length 0 means unknown and leads to LongEntry. A key of 16 bytes gets WordsEntry<1>; one of 24
  // gets WordsEntry<3>, whose last word is then zero for all rows.
  const auto fits = [&](std::size_t bytes) { return key.Length() > 0 && key.Length() <= bytes; };
  if (fits(sizeof(std::uint64_t))) return sort(std::type_identity<ShortEntry>());
  if (fits(2 * sizeof(std::uint64_t))) return sort(std::type_identity<WordsEntry<1>>());
  if (fits(4 * sizeof(std::uint64_t))) return sort(std::type_identity<WordsEntry<3>>());
  return sort(std::type_identity<LongEntry>());
}

}  // namespace zolt
