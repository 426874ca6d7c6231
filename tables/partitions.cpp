#include "tables/partitions.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <functional>
#include <numeric>
#include <optional>
#include <utility>

#include "host/api/interruption.h"
#include "runtime/process/memory_cache.h"
#include "runtime/util/run_merger.h"
#include "tables/block_memory.h"
#include "tables/reserved_memory.h"
#include "tables/view_reader.h"

namespace zolt {
namespace {

constexpr std::size_t kEffort = 10;  // for reading a row or a key

// Position of the next row of a partition.
struct RowPlace {
  std::byte* next = nullptr;
  std::byte* end = nullptr;  // of its block
  std::size_t nextBlock = 0;
};

// A row to be sorted. The sort is stable.
struct OrderedRow {
  std::array<std::uint64_t, 2> beginning;
  const std::byte* row;  // for a view: the reference
};

// Compares the sort keys of rows, and the rows themselves only if their keys are equal.
class IsBefore {
 public:
  explicit IsBefore(const RowOrder& itsOrder) : order(itsOrder), isComplete(order.HasCompleteKey()) {}

  bool operator()(const OrderedRow& a, const OrderedRow& b) const {
    if (a.beginning[0] != b.beginning[0]) return a.beginning[0] < b.beginning[0];
    if (a.beginning[1] != b.beginning[1]) return a.beginning[1] < b.beginning[1];
    return !isComplete && order(a.row, b.row);
  }

 private:
  const RowOrder& order;
  const bool isComplete;
};

// A part of the rows that one thread distributes over the partitions.
struct Section {
  struct BlockRows {
    std::shared_ptr<const FileBlock> block;
    std::size_t begin, end;  // rows
  };
  struct Group {  // the rows of one partition
    std::size_t rows = 0;
    RowPlace place{};
    OrderedRow* unsorted = nullptr;  // the next element, if all threads sort the partition together
  };

  std::vector<BlockRows> blocks;
  Numbering keys{0};
  std::vector<std::uint32_t> ofRows;   // key numbers of the rows
  std::vector<Group> groups;           // by key number
  std::vector<std::uint32_t> inOrder;  // key numbers, ordered by key
};

// Copies rows to the blocks of their partitions. Each section is read by one thread, which keeps the order of
// its rows.
class PartitionMaker {
 public:
  PartitionMaker(ThreadPool& threads, const ServerTable& itsTable, const RowOrder& itsOrder,
                 PartitionIndex& itsIndex)
      : pool(threads),
        table(itsTable),
        order(itsOrder),
        index(itsIndex),
        rowLength(table.file->RowLength()),
        mostRows(std::max((table.file->IsCompressed() ? TableFile::kMostPacked : kLargestBlock) / rowLength,
                          std::size_t{1})),
        storedLength(rowLength) {}

  Status Make(std::vector<TableFile::Place> rows) {
    if (!rows.empty() && rows.front().block->view) {
      view = rows.front().block;
      storedLength = ViewReader(*view).ReferenceLength();
    }
    CreateSections(std::move(rows));
    RETURN_IF_FAILED(ForEach(sections, [this](Section& section) { FindGroups(section); }));
    // Reserved only now, because finding the groups takes long and others can use the memory meanwhile.
    RETURN_IF_FAILED(reserved.Reserve(table.file->Limit(), rowCount * MovedLength()));
    if (packs) toPackMemory = RowMemory(rowCount * MovedLength());
    ListPartitions();
    if (packs) return CompressRows();
    RETURN_IF_FAILED(ForEach(sections, [this](Section& section) { MoveRows(section); }));
    if (large.empty()) sections.clear();
    if (order.HasColumns()) RETURN_IF_FAILED(SortRows());
    sections.clear();
    large.clear();
    RETURN_IF_FAILED(ForEach(index.partitions, [this](const Partition& partition) { Finish(partition); }));
    for (auto& block : newBlocks) table.file->ShareBlock(std::move(block));
    return {};
  }

 private:
  template <typename Items, typename Job>
  Status ForEach(Items& items, Job job) {
    return RunJobs(pool, items.size(), pool.Size(), [&](std::size_t i) { return job(items[i]), Status(); });
  }

  void CreateSections(std::vector<TableFile::Place> blocks) {
    constexpr std::size_t kWorthAThread = 10'000, kWorthAll = 100'000;  // rows
    std::size_t rows = 0;
    for (const TableFile::Place& place : blocks) rows += static_cast<std::size_t>(place.block->rows);
    rowCount = rows;
    const std::size_t most = std::max(rows / pool.Size() + 1, kWorthAThread);
    const bool maySortTogether = order.HasColumns() && (!view || order.HasCompleteKey());
    packs = table.file->IsCompressed() && (!order.HasColumns() || maySortTogether);
    mostPerThread = maySortTogether ? std::max(rows / pool.Size(), kWorthAll) : rows;
    std::size_t room = 0;
    for (TableFile::Place& place : blocks) {
      const auto end = static_cast<std::size_t>(place.block->rows);
      for (std::size_t begin = 0, some; begin < end; begin += some, room -= some) {
        if (room == 0) sections.emplace_back(), room = most;
        some = std::min(end - begin, room);
        sections.back().blocks.push_back({place.block, begin, begin + some});
      }
      place.block = nullptr;
    }
  }

  // Calls visit(rows, stored, count) for several rows at a time. `stored` is the stored form of the first
  // row: the row itself, or its reference in a view.
  template <typename Visit>
  void Read(const Section::BlockRows& chunk, Visit visit) const {
    const std::byte* const stored = chunk.block->stored.data();
    if (!view) {
      const std::byte* const first = stored + chunk.begin * rowLength;
      return visit(first, first, chunk.end - chunk.begin);
    }
    constexpr std::size_t kRoom = std::size_t{256} << 10;  // size of the buffer, unless a row is longer
    const std::size_t most = std::clamp(kRoom / rowLength, std::size_t{1}, ViewReader::kMost);
    ViewReader reader(*view);
    const auto rows =
        std::make_unique_for_overwrite<std::byte[]>(std::min(chunk.end - chunk.begin, most) * rowLength);
    std::vector<const std::byte*> references;
    for (std::size_t begin = chunk.begin, count; begin < chunk.end; begin += count) {
      count = std::min(chunk.end - begin, most);
      references.clear();
      for (std::size_t i = 0; i < count; ++i) references.push_back(stored + (begin + i) * storedLength);
      reader.Fill(references, rows.get());
      visit(rows.get(), references.front(), count);
    }
  }

  void FindGroups(Section& section) {
    section.keys = Numbering(index.keyLength);
    PartitionLookup numbers(table, [&section](const std::string& key) {
      const std::uint32_t number = section.keys.FindOrAdd(key.data());
      if (number < section.groups.size()) return number;
      CheckCapacity(section.groups, section.groups.size() + 1);
      section.groups.emplace_back();
      return number;
    });
    std::size_t rows = 0;
    for (const Section::BlockRows& chunk : section.blocks) rows += chunk.end - chunk.begin;
    section.ofRows.resize(rows);
    std::span<std::uint32_t> left = section.ofRows;
    for (const Section::BlockRows& chunk : section.blocks) {
      Read(chunk, [&](const std::byte* first, const std::byte*, std::size_t count) {
        numbers.LookUp(first, rowLength, left.first(count));
        for (const std::uint32_t number : left.first(count)) ++section.groups[number].rows;
        left = left.subspan(count);
      });
    }
    section.inOrder.resize(section.groups.size());
    std::iota(section.inOrder.begin(), section.inOrder.end(), 0u);
    Effort effort;
    std::ranges::sort(section.inOrder, {}, [&](std::uint32_t number) {
      effort.Spend(kEffort);
      return section.keys[number];
    });
  }

  void ListPartitions();
  void AddPartition(const std::string& key, std::span<Section::Group* const> groups);

  RowPlace BeginningOf(std::size_t block) const {
    std::byte* const begin = memory[block].data();
    return {begin, begin + memory[block].size(), block + 1};
  }
  RowPlace PlaceOf(std::size_t row, std::size_t firstBlock) const {
    RowPlace place = BeginningOf(firstBlock + row / mostRows);
    place.next += row % mostRows * rowLength;
    return place;
  }

  // What MoveRows stores for each row.
  std::size_t MovedLength() const { return packs ? sizeof(OrderedRow) : rowLength; }

  void MoveRows(Section& section) {
    const std::uint32_t* number = section.ofRows.data();
    for (Section::BlockRows& chunk : section.blocks) {
      CheckInterruption();
      std::size_t filled = chunk.end - chunk.begin;
      if (!large.empty()) {  // their rows are copied when they have been sorted
        const auto isSortedFirst = [&](std::uint32_t its) { return section.groups[its].unsorted != nullptr; };
        filled -= static_cast<std::size_t>(std::count_if(number, number + filled, isSortedFirst));
      }
      (void)reserved.Take(table.file->Limit(), filled * MovedLength());
      Read(chunk, [&](const std::byte* row, const std::byte* stored, std::size_t count) {
        for (; count > 0; --count, row += rowLength, stored += storedLength) {
          Section::Group& group = section.groups[*number++];
          if (group.unsorted) {
            *group.unsorted++ = {order.SortKeyOf(row), stored};
            continue;
          }
          RowPlace& place = group.place;
          if (place.next == place.end) place = BeginningOf(place.nextBlock);
          place.next = std::copy_n(row, rowLength, place.next);
        }
      });
      if (!packs && large.empty()) chunk.block = nullptr;  // frees the memory of the old rows
    }
  }

  std::span<RowMemory> BlocksOf(const Partition& partition) {
    return std::span(memory).subspan(partition.firstBlock, partition.blockCount);
  }

  // A partition that is too large for one thread. Its rows are sorted by reference and then copied directly
  // to their final positions.
  struct LargePartition {
    std::size_t firstBlock;
    std::size_t rows;
    RowMemory unsorted;  // an OrderedRow for each row
  };

  Status SortRows() {
    RETURN_IF_FAILED(ForEach(index.partitions, [this](const Partition& partition) {
      if (static_cast<std::size_t>(partition.rows) <= mostPerThread) Sort(BlocksOf(partition));
    }));
    for (const LargePartition& partition : large) RETURN_IF_FAILED(Sort(partition));
    return {};
  }

  void Sort(std::span<OrderedRow> rows) const {
    Effort effort;
    std::ranges::stable_sort(rows, [&, isBefore = IsBefore(order)](const OrderedRow& a, const OrderedRow& b) {
      effort.Spend(kEffort);
      return isBefore(a, b);
    });
  }

  void Sort(std::span<RowMemory> blocks) const {
    constexpr std::size_t kWorthACheck = std::size_t{1} << 20;
    std::size_t bytes = 0;
    for (const RowMemory& block : blocks) bytes += block.size();
    const std::size_t ofOrder = bytes / rowLength * sizeof(OrderedRow);
    if (ofOrder >= kWorthACheck) CheckInterruption(ofOrder + bytes);
    std::vector<OrderedRow> rows;
    rows.reserve(bytes / rowLength);
    for (const RowMemory& block : blocks) {
      const std::byte* const end = block.data() + block.size();
      for (const std::byte* row = block.data(); row < end; row += rowLength) {
        rows.push_back({order.SortKeyOf(row), row});
      }
    }
    Sort(rows);
    // The blocks keep their memory. If each thread replaced those of many partitions, all rows would need it
    // twice, since a thread can't reuse small blocks of other threads.
    const RowMemory sorted(bytes);
    std::byte* to = sorted.data();
    for (const OrderedRow& row : rows) to = std::copy_n(row.row, rowLength, to);
    const std::byte* from = sorted.data();
    for (const RowMemory& block : blocks) {
      std::copy_n(from, block.size(), block.data());
      from += block.size();
    }
  }

  // `reader` is set if the rows come from a view.
  void Copy(std::span<const std::byte* const> rows, std::optional<ViewReader>& reader, std::byte* to) const {
    if (reader) return reader->Fill(rows, to);
    for (const std::byte* const row : rows) to = std::copy_n(row, rowLength, to);
  }
  void Copy(std::span<const std::byte* const> rows, std::optional<ViewReader>& reader, RowPlace& to) const {
    while (!rows.empty()) {
      if (to.next == to.end) to = BeginningOf(to.nextBlock);
      const auto some =
          rows.first(std::min(rows.size(), static_cast<std::size_t>(to.end - to.next) / rowLength));
      Copy(some, reader, std::exchange(to.next, to.next + some.size() * rowLength));
      rows = rows.subspan(some.size());
    }
  }

  Status Sort(const LargePartition& partition) {
    const std::span rows(reinterpret_cast<OrderedRow*>(partition.unsorted.data()), partition.rows);
    constexpr std::size_t kLine = 64, kFetched = 4 * kLine;  // bytes
    const std::size_t runs = 2 * pool.Size();
    std::vector<std::span<const OrderedRow>> sorted;
    for (std::size_t run = 0; run < runs; ++run) {
      const std::size_t begin = rows.size() * run / runs, end = rows.size() * (run + 1) / runs;
      sorted.push_back(rows.subspan(begin, end - begin));
    }
    RETURN_IF_FAILED(RunJobs(pool, runs, runs, [&](std::size_t run) {
      Sort(rows.subspan(static_cast<std::size_t>(sorted[run].data() - rows.data()), sorted[run].size()));
      return Status();
    }));
    const RunMerger<OrderedRow, IsBefore> merger(std::move(sorted), 4 * runs, IsBefore(order));
    return RunJobs(pool, merger.Ranges(), runs, [&](std::size_t range) {
      (void)reserved.Take(table.file->Limit(), rows.size() * rowLength / merger.Ranges());
      std::array<const std::byte*, 64> prefetched;  // rows being prefetched from random positions
      std::size_t count = 0;
      std::optional<ViewReader> reader;
      if (view) reader.emplace(*view);
      RowPlace target;
      merger.Merge(range, rows.size(), [&](std::size_t place, const OrderedRow& next) {
        if (!target.next) target = PlaceOf(place, partition.firstBlock);
        for (std::size_t at = 0; at < std::min(storedLength, kFetched); at += kLine) {
          __builtin_prefetch(next.row + at);
        }
        prefetched[count++] = next.row;
        if (count == prefetched.size()) Copy({prefetched.data(), std::exchange(count, 0)}, reader, target);
      });
      Copy({prefetched.data(), count}, reader, target);
      return Status();
    });
  }

  // Compresses each new block as soon as it has its rows, so that the uncompressed rows are never in memory
  // twice.
  Status CompressRows() {
    RETURN_IF_FAILED(ForEach(sections, [this](Section& section) { MoveRows(section); }));
    RETURN_IF_FAILED(ForEach(index.partitions, [this](const Partition& partition) {
      Pack(partition, toPack[static_cast<std::size_t>(&partition - index.partitions.data())]);
    }));
    for (auto& block : newBlocks) table.file->ShareBlock(std::move(block));
    return {};
  }

  void Pack(const Partition& partition, std::span<OrderedRow> rows) {
    constexpr std::size_t kWorthACheck = std::size_t{1} << 20;
    if (order.HasColumns()) Sort(rows);
    std::optional<ViewReader> reader;
    if (view) reader.emplace(*view);
    for (std::size_t i = 0; i < partition.blockCount; ++i) {
      const std::span<OrderedRow> ofBlock = rows.first(std::min(rows.size(), mostRows));
      rows = rows.subspan(ofBlock.size());
      const std::size_t bytes = ofBlock.size() * rowLength;
      CheckInterruption(bytes < kWorthACheck ? 0 : bytes);
      RowMemory plain(bytes);
      std::array<const std::byte*, 64> some;
      for (std::size_t begin = 0, count; begin < ofBlock.size(); begin += count) {
        count = std::min(some.size(), ofBlock.size() - begin);
        std::ranges::transform(ofBlock.subspan(begin, count), some.begin(), &OrderedRow::row);
        Copy({some.data(), count}, reader, plain.data() + begin * rowLength);
      }
      newBlocks[partition.firstBlock + i] = table.file->MakeBlock(std::move(plain), bytes);
    }
  }

  void Finish(const Partition& partition) {
    const std::span<RowMemory> blocks = BlocksOf(partition);
    for (std::size_t i = 0; i < blocks.size(); ++i) {
      const std::size_t bytes = blocks[i].size();
      newBlocks[partition.firstBlock + i] = table.file->MakeBlock(std::move(blocks[i]), bytes);
    }
  }

  ThreadPool& pool;
  const ServerTable& table;
  const RowOrder& order;
  PartitionIndex& index;
  const std::size_t rowLength;
  const std::size_t mostRows;               // per block
  std::shared_ptr<const FileBlock> view{};  // a block of the view, if the rows come from one
  std::size_t storedLength;                 // of a row, or of its reference in a view
  std::size_t rowCount = 0;
  std::size_t mostPerThread = 0;  // maximum number of rows that one thread sorts
  ReservedMemory reserved;        // what MoveRows will fill
  std::vector<Section> sections;
  std::vector<LargePartition> large;
  std::vector<RowMemory> memory;              // of the new blocks, unless they are compressed
  bool packs = false;                         // whether the new blocks are compressed one by one
  RowMemory toPackMemory;                     // then an OrderedRow per row, partition after partition
  std::vector<std::span<OrderedRow>> toPack;  // those of each partition
  std::vector<std::shared_ptr<const FileBlock>> newBlocks;
};

// Creates the partitions in the order of their keys and allocates memory for their rows.
void PartitionMaker::ListPartitions() {
  class SectionGroups {
   public:
    explicit SectionGroups(Section& itsSection) : section(&itsSection), numbers(section->inOrder) {
      Prefetch();
    }

    std::string_view Key() const { return key; }
    bool IsEmpty() const { return numbers.empty(); }
    Section::Group* Take() {
      Section::Group* const group = &section->groups[numbers.front()];
      numbers = numbers.subspan(1);
      Prefetch();
      return group;
    }

   private:
    // Prefetches the next keys and groups, which are at random positions.
    void Prefetch() {
      constexpr std::size_t kAhead = 8;
      if (numbers.empty()) return;
      key = section->keys[numbers.front()];
      const std::uint32_t soon = numbers[std::min(kAhead, numbers.size() - 1)];
      __builtin_prefetch(section->keys[soon].data());
      __builtin_prefetch(&section->groups[soon]);
    }

    Section* section;
    std::span<const std::uint32_t> numbers;
    std::string_view key{};
  };
  std::vector<SectionGroups> left;
  for (Section& section : sections) left.emplace_back(section);
  std::vector<Section::Group*> groups;
  Effort effort;
  for (std::size_t count = 1; !left.empty(); ++count) {
    effort.Spend(left.size() * kEffort);
    if (count % 50'000 == 0) CheckInterruption(50'000 * (kBlockRecord + kBlockEntries));
    const std::string_view key = std::ranges::min_element(left, {}, &SectionGroups::Key)->Key();
    groups.clear();
    for (SectionGroups& some : left) {
      if (some.Key() == key) groups.push_back(some.Take());
    }
    AddPartition(std::string(key), groups);
    std::erase_if(left, std::mem_fn(&SectionGroups::IsEmpty));
  }
}

void PartitionMaker::AddPartition(const std::string& key, std::span<Section::Group* const> groups) {
  // All partitions are filled while the old rows still exist. With large pages, many short partitions would
  // need as much memory as all rows.
  constexpr std::size_t kWorthLargePages = std::size_t{3} << 20;
  std::size_t rows = 0;
  for (const Section::Group* const group : groups) rows += group->rows;
  const std::size_t firstBlock = newBlocks.size(), blocks = (rows + mostRows - 1) / mostRows;
  index.partitions.push_back({key, firstBlock, blocks, static_cast<std::int64_t>(rows)});
  newBlocks.resize(firstBlock + blocks);
  if (packs) {
    OrderedRow* next = toPack.empty() ? reinterpret_cast<OrderedRow*>(toPackMemory.data())
                                      : std::to_address(toPack.back().end());
    toPack.emplace_back(next, rows);
    for (Section::Group* const group : groups) next = (group->unsorted = next) + group->rows;
    return;
  }
  for (std::size_t left = rows; left > 0; left -= std::min(left, mostRows)) {
    const std::size_t bytes = std::min(left, mostRows) * rowLength;
    memory.emplace_back(bytes, bytes < kWorthLargePages ? RowMemory::Pages::Small : RowMemory::Pages::Large);
  }
  OrderedRow* unsorted = nullptr;
  if (rows > mostPerThread) {
    const std::size_t bytes = rows * sizeof(OrderedRow);
    CheckInterruption(bytes);
    unsorted = reinterpret_cast<OrderedRow*>(
        large.emplace_back(LargePartition{firstBlock, rows, RowMemory(bytes)}).unsorted.data());
  }
  std::size_t row = 0;
  for (Section::Group* const group : groups) {
    if (unsorted) group->unsorted = unsorted + row;
    group->place = PlaceOf(row, firstBlock);
    row += group->rows;
  }
}

}  // namespace

const Partition* PartitionIndex::Find(std::string_view key) const {
  std::string whole(key);
  whole.resize(keyLength, ' ');
  const auto found = std::ranges::lower_bound(partitions, whole, {}, &Partition::key);
  return found != partitions.end() && found->key == whole ? &*found : nullptr;
}

Status PartitionTable(ThreadPool& threads, ServerTable& table, const Locale& locale, Collation collation,
                      bool compress) {
  RETURN_IF_FAILED(PartitionKey(table).Check(nullptr));
  auto textOrder = CreateCollator(locale, table.encoding->Id(), collation);
  if (!textOrder) return ZOLT_E_NO_MEMORY;
  return PartitionTable(threads, table,
                        std::make_shared<const RowOrder>(*table.columns, table.orderBy, std::move(textOrder)),
                        compress);
}

Status PartitionTable(ThreadPool& threads, ServerTable& table, std::shared_ptr<const RowOrder> order,
                      bool compress) {
  const auto isStream = [](const TableFile::Place& place) { return place.block->IsStream(); };
  if (std::ranges::any_of(table.file->Blocks(), isStream)) return ZOLT_E_UNCOMPRESS;
  const MemoryLimit limit = table.file->Limit();
  constexpr double kNumber = sizeof(std::uint32_t);  // key number of each row
  RETURN_IF_FAILED(limit.CheckMemLimit(static_cast<double>(table.file->LocalRows()) * kNumber));
  std::vector<TableFile::Place> rows(table.file->Blocks().begin(), table.file->Blocks().end());
  table.file = std::make_shared<TableFile>(table.file->RowLength(), limit, compress);
  table.partitions = nullptr;
  auto index = std::make_shared<PartitionIndex>();
  index->keyLength = PartitionKey(table).Length();
  RETURN_IF_FAILED(PartitionMaker(threads, table, *order, *index).Make(std::move(rows)));
  index->order = std::move(order);
  table.partitions = std::move(index);
  ReleaseIfManyFreed(table.partitions->partitions.size());  // temporary memory of the partitioning
  return {};
}

std::shared_ptr<TableFile> RowsOf(const Partition* partition, const TableFile& file) {
  auto part = std::make_shared<TableFile>(file.RowLength(), file.Limit(), file.IsCompressed());
  if (!partition) return part;
  const auto places = file.Blocks().subspan(partition->firstBlock, partition->blockCount);
  for (const TableFile::Place& place : places) part->ShareBlock(place.block, place.marks, place.numbers);
  return part;
}

}  // namespace zolt
