/*
 * Builds the temporary table of a group result, in which a value and a text for each key precede
 * what the caller's WriteGroup adds, and replies with it. MakeGroupTable drives the steps: it
 * creates the table, finds the value that stands for a text covering several, writes the sorted
 * groups into blocks on the pool, and then shares the blocks, has them sorted or partitions the
 * table. Processes must reach the collective steps in the same order, which is why writing the
 * blocks and other local work that can fail runs inside Agreed.
 */
#include "results/groups/result_table.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "groups/scan_groups.h"
#include "host/api/missing.h"
#include "request/body.h"
#include "request/compressed_results.h"
#include "request/flags.h"
#include "request/flags_of.h"
#include "request/reply.h"
#include "results/groups/sorted_result_rows.h"
#include "scan/merge_objects.h"
#include "tables/rows_to_store.h"
#include "threads/pool.h"

namespace zolt {

namespace {

// If a column is a key for the second time, its name gets a number: `year3` and `year3_f`.
Text NameOf(const GroupBy& groupBy, std::size_t place) {
  const auto isSame = [&](const FormattedColumn& other) {
    return other.column == groupBy.columns[place].column;
  };
  const auto end = groupBy.columns.begin() + static_cast<std::ptrdiff_t>(place);
  Text name = groupBy.columns[place].column->name;
  // Only earlier places count, so the first occurrence keeps its plain name. A repeated `year` at
  // index 2 becomes `year3`.
  if (std::find_if(groupBy.columns.begin(), end, isSame) == end) return name;
  const std::string number = std::to_string(place + 1);
  // The name is shortened before the number is added, so that the number survives in the longest
  // names and keeps them distinct.
  name.resize(std::min(name.size(), ColumnName::kLongest - 2 - number.size()));  // "_f" follows
  return name.append(number.begin(), number.end());
}

// Writes a value in its stored form; for a bin, its representative value.
void AddRaw(const KeyColumn& column, std::string_view value, RowWriter& row) {
  if (column.place.isText) return void(row.Add(value));
  double number;
  // The bytes are copied because a view into stored values need not be aligned for a double.
  std::memcpy(&number, value.data(), sizeof number);
  row.Add(column.IsDivided() ? column.Label(number) : number);
}

void AddPlace(const KeyColumn& column, double place, RowWriter& row) {
  // The value comes before the text, as AddKeyColumn lays out the two columns.
  row.Add(place).Add(column.TextOf(place));
}

// Aggregate state with the smallest values of the key columns among the rows of each group, concatenated.
// With an axis, only rows that have a step count.
class SmallestValues {
 public:
  SmallestValues(std::span<const KeyColumn> keyColumns, const KeyColumn* itsSteps)
      : columns(keyColumns), steps(itsSteps) {
    constexpr double kNone = std::numeric_limits<double>::infinity();
    for (const KeyColumn& column : columns) {
      // These initial values give way to whatever IsLess ranks below them. A numeric key followed
      // by a text of 3 bytes starts as the 8 bytes of infinity and three 0xFF.
      column.place.isText ? void(fresh.append(column.RawLength(), '\xFF'))
                          : void(fresh.append(reinterpret_cast<const char*>(&kNone), sizeof kNone));
    }
  }

  std::size_t BytesPerGroup() const { return fresh.size(); }
  void Grow(std::size_t groups) {
    // Groups that exist keep their values; new ones get a copy of `fresh`. The vector may move, so
    // pointers from operator[] don't survive this call.
    CheckCapacity(values, groups * fresh.size());
    while (values.size() < groups * fresh.size()) values.insert(values.end(), fresh.begin(), fresh.end());
  }
  // Passes on the columns and the axis, but none of the values found so far.
  SmallestValues Fresh() const { return {columns, steps}; }
  void Add(const SelectedRows& rows, const std::uint32_t* groups) {
    double times[SelectedRows::kMost];
    // The axis values are fetched once for the batch and then serve the loops of all key columns.
    if (steps) rows.Gather(steps->place, times);
    std::size_t offset = 0;
    for (const KeyColumn& column : columns) {
      const ValueLocation& place = column.place;
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        // Such a row belongs to no group, and its number would index far outside `values`.
        if (groups[i] == kNoGroup) continue;
        const char* const value = (place.isComputed ? rows.Computed(i) : rows.Row(i)) + place.offset;
        char* const smallest = (*this)[groups[i]] + offset;
        // The comparison comes first because it rejects most candidates once a small value is
        // known; the step is worked out just for those that remain.
        if (!column.IsLess(value, smallest) || (steps && IsMissing(steps->axis->StepOf(times[i])))) continue;
        std::memcpy(smallest, value, column.RawLength());
      }
      offset += column.RawLength();
    }
  }
  void Merge(std::uint32_t mine, const SmallestValues& other, std::uint32_t theirs) {
    Merge(mine, other[theirs]);
  }
  void Save(std::uint32_t group, std::vector<std::byte>& bytes) const {
    Append(bytes, std::string_view((*this)[group], fresh.size()));
  }
  Status Merge(std::uint32_t group, std::span<const std::byte>& bytes) {
    // Save writes exactly this many bytes for a group, without a length, so both processes must
    // have the same key columns. Too little input yields an error before the group is changed.
    const auto other = TakeBytes(bytes, fresh.size());
    if (other.empty()) return ZOLT_E_INVALID_OPTION;
    Merge(group, reinterpret_cast<const char*>(other.data()));
    return {};
  }
  const char* operator[](std::uint32_t group) const { return &values[group * fresh.size()]; }
  char* operator[](std::uint32_t group) { return &values[group * fresh.size()]; }

 private:
  void Merge(std::uint32_t group, const char* others) {
    char* mine = (*this)[group];
    for (const KeyColumn& column : columns) {
      // Each column is compared on its own, so the result may combine values from different rows
      // of the group.
      if (column.IsLess(others, mine)) std::memcpy(mine, others, column.RawLength());
      mine += column.RawLength();
      others += column.RawLength();
    }
  }

  std::span<const KeyColumn> columns;
  const KeyColumn* steps;
  std::string fresh;  // initial values of a group
  std::vector<char> values;
};

// For the groups that this process owns, across all steps of an axis, some of which may have no rows. This
// needs an additional scan, except for a single key, whose levels know their smallest values. Collective.
Status FindSmallest(RequestContext& ccx, const GroupBy& groupBy, Groups<SmallestValues>& found) {
  std::span<const KeyColumn> keys = groupBy.keys;
  const KeyColumn* const steps = keys.back().axis ? &keys.back() : nullptr;
  // The axis is the last key, so the offsets of the others don't change without it. At least one
  // key remains, since AreValuesKnown lets a single key pass without a scan.
  if (steps) keys = keys.first(keys.size() - 1);
  const SmallestValues fresh(keys, steps);
  const auto find = [&]() -> Status {
    // Assigned afresh, keyed without the axis: groups that differ only in their step become one
    // here and later share its values.
    found = Groups<SmallestValues>(keys, fresh, PartitionCount(ccx.Grid()));
    RowSource rows;
    RETURN_IF_FAILED(OpenVisibleRows(ccx, ccx.visible, rows));
    HashAggregation<SmallestValues> pass(ccx.Threads(), rows, keys, groupBy.chosen.get());
    return pass.Run(found, fresh, [](const GroupKeys&) { return true; });
  };
  RETURN_IF_FAILED(Agreed(ccx, find));
  // After this a process holds the complete minimum for the groups that it owns, which are the
  // ones it will write.
  return MergeOverGrid(ccx, found, GroupsAt::Owners);
}

// Assigns the same value to all groups with the same text: the smallest one. Collective.
Status UnifyValues(RequestContext& ccx, const GroupBy& groupBy, Groups<SmallestValues>& smallest) {
  std::size_t offset = 0;
  // The offset is advanced in the loop header, so that it also moves past keys that the `continue`
  // skips.
  for (std::size_t i = 0; i < groupBy.keys.size(); offset += groupBy.keys[i++].RawLength()) {
    if (!groupBy.keys[i].HidesValue()) continue;
    // One level for each text gathers the smallest value, first here, then over all processes, and
    // is written back at the end. If 4.96 and 5.04 both appear as 5.0, the groups of both get
    // 4.96.
    Levels levels(groupBy.keys[i]);
    const auto forAll = [&](auto use) {
      for (auto& [keys, values] : smallest.partitions) {
        for (std::uint32_t group = 0; group < keys.Size(); ++group) {
          use(keys.Column(i).Identity(keys.Level(group, i)), values[group] + offset);
        }
      }
      return Status();
    };
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      return forAll([&](std::string_view text, const char* value) { (void)levels.Add(text.data(), value); });
    }));
    RETURN_IF_FAILED(MergeObjects(ccx.Grid(), levels));
    RETURN_IF_FAILED(BroadcastObject(ccx.Grid(), levels));
    (void)forAll(
        [&](std::string_view text, char* value) { std::ranges::copy(levels.Raw(levels.Find(text)), value); });
  }
  return {};
}

// Whether the values behind the texts of a key are known without a scan: the texts represent them exactly, or
// sorted groups share their levels. Collective.
bool AreValuesKnown(RequestContext& ccx, const GroupBy& groupBy, std::span<const GroupKeys* const> partitions,
                    std::size_t column) {
  // This exit depends on the grouping alone, so the processes take it together and none waits in
  // the Maximum below.
  if (groupBy.keys.size() == 1 || !groupBy.keys[column].HidesValue()) return true;
  const auto isKnown = [&](const GroupKeys* keys) {
    return keys->Column(column).AreExact() || (groupBy.sorted != Sorted::No && keys->Shares(column));
  };
  // One process that doesn't know the values is enough for a no everywhere. A process without
  // partitions doesn't object, as all_of is true for an empty list.
  return ccx.Grid().Maximum(!std::ranges::all_of(partitions, isKnown)) == 0;
}

// For keys whose texts may represent several values: the value to be written for each text or group.
struct HiddenValues {
  // By column: smallest values known to the keys of all partitions.
  std::vector<std::optional<Levels>> ofTexts;
  Groups<SmallestValues> ofGroups{};  // or smallest values found by a scan

  // Collective.
  Status Find(RequestContext& ccx, const GroupBy& groupBy, std::span<const GroupKeys* const> partitions,
              KeyValues values) {
    // The size is set even if nothing is hidden, because GroupKeyWriter looks at the entry of each
    // key.
    ofTexts.resize(groupBy.keys.size());
    for (std::size_t i = 0; i < groupBy.keys.size(); ++i) {
      if (AreValuesKnown(ccx, groupBy, partitions, i)) continue;
      // The condition is the same for all columns, so either the scan or the levels are used,
      // never a mix of both.
      if (values != KeyValues::KnownOfText && groupBy.sorted == Sorted::No) {
        RETURN_IF_FAILED(FindSmallest(ccx, groupBy, ofGroups));
        // One scan covers the remaining columns too, so the loop ends at the first column that
        // needs it.
        return values == KeyValues::OfText ? UnifyValues(ccx, groupBy, ofGroups) : Status();
      }
      RETURN_IF_FAILED(Agreed(ccx, [&] {
        // Joins the levels of the local partitions, so that a text found in several of them ends
        // up with one value. This covers the values that the keys know, without reading rows
        // again.
        Levels& all = ofTexts[i].emplace(groupBy.keys[i]);
        for (const GroupKeys* const keys : partitions) {
          const Levels& its = keys->Column(i);
          for (std::uint32_t level = 0; level < its.Size(); ++level) (void)all.Take(its, level);
        }
        return Status();
      }));
      // Merging and then broadcasting gives the processes the same levels, so a text gets the same
      // value wherever its group is written.
      RETURN_IF_FAILED(MergeObjects(ccx.Grid(), *ofTexts[i]));
      RETURN_IF_FAILED(BroadcastObject(ccx.Grid(), *ofTexts[i]));
    }
    return {};
  }
};

// Builds a block of rows in its final memory, copying them while they are still cached.
class BlockRows {
 public:
  explicit BlockRows(std::size_t expected) : memory(expected) {}  // in bytes

  void Add(std::span<const std::byte> rows) {
    // Capacity at least doubles, which keeps the copying linear. From 0, three additions of 4000
    // bytes lead to 4000, 8000 and 16000. Spans from Rows() are invalid after a move.
    if (size + rows.size() > memory.size()) Move(std::max(size + rows.size(), 2 * memory.size()));
    std::copy_n(rows.data(), rows.size(), memory.data() + size);
    size += rows.size();
  }
  std::shared_ptr<const FileBlock> MakeBlock(const TableFile& file) {
    constexpr std::size_t kMostSpare = 8;  // at most an eighth may be unused
    // With 12000 of 16000 bytes used, the spare 4000 exceed 1500 and the rows move to exact
    // memory; with 15000 used they stay. The memory is given away below, so this must be the last
    // call.
    if (memory.size() - size > size / kMostSpare) Move(size);
    return file.MakeBlock(std::move(memory), size);
  }
  std::size_t Size() const { return size; }
  std::span<const std::byte> Rows() const { return {memory.data(), size}; }

 private:
  void Move(std::size_t capacity) {
    RowMemory other(capacity);
    std::copy_n(memory.data(), size, other.data());
    memory = std::move(other);
  }

  RowMemory memory;
  std::size_t size = 0;
};

// The sorted groups; needs no list if they are sorted already.
class GroupSequence {
 public:
  GroupSequence(ThreadPool& pool, std::span<const GroupKeys* const> partitions,
                std::span<const LevelOrder> order) {
    // Partitions of 3, 0 and 2 groups give 0, 3, 3, 5.
    for (const GroupKeys* const keys : partitions) begins.push_back(begins.back() + keys->Size());
    if (!AreSorted(partitions, order)) listed = OrderGroups(partitions, order, &pool);
  }

  std::size_t Size() const { return begins.back(); }
  // Returns up to capacity.size() groups from `first` on, possibly stored in `capacity`.
  std::span<const GroupPlace> Read(std::size_t first, std::span<GroupPlace> capacity) const {
    // `first` must not exceed Size(), or the unsigned difference wraps around.
    const std::size_t count = std::min(capacity.size(), Size() - first);
    // Here the result points into the list and `capacity` stays untouched, so callers must read
    // the returned span.
    if (!listed.empty()) return std::span(listed).subspan(first, count);
    // upper_bound skips empty partitions: with begins 0, 3, 3, 5, group 3 is the first one of
    // partition 2, not of the empty partition 1.
    auto partition = static_cast<std::uint32_t>(std::ranges::upper_bound(begins, first) - begins.begin() - 1);
    for (std::size_t i = 0; i < count; ++i) {
      while (first + i == begins[partition + 1]) ++partition;
      capacity[i] = {partition, static_cast<std::uint32_t>(first + i - begins[partition])};
    }
    return capacity.first(count);
  }

 private:
  std::vector<std::size_t> begins{0};  // begin of each partition, then the end
  std::vector<GroupPlace> listed;
};

// Chooses a block size so that all threads have work. Large blocks use huge pages and can reuse memory freed
// by the scan, but very long rows must not take gigabytes until they are compressed.
std::size_t RowsOfBlock(std::size_t rows, std::size_t rowLength) {
  constexpr std::size_t kFewest = 1024, kUsualBlocks = 256, kFewBlocks = 16;
  constexpr std::size_t kLarge = std::size_t{1} << 19, kHugePage = std::size_t{2} << 20;  // bytes
  const std::size_t large = kLarge / rowLength + 1;
  // For 1,000,000 rows of 100 bytes, `large` is 5243; a sixteenth of the rows is more, so 5243
  // wins over 1,000,000 / 256 = 3906. With 50,000 rows a sixteenth is 3125, too few for large
  // blocks.
  const std::size_t wanted = std::max(rows / kUsualBlocks, rows / kFewBlocks >= large ? large : 0);
  // The lower bound of 1 keeps blocks from having no rows when a single row is longer than
  // kMostPacked.
  const std::size_t fewest = std::clamp(TableFile::kMostPacked / rowLength, std::size_t{1}, kFewest);
  // The upper end is a huge page, 20971 rows of 100 bytes. The max keeps it from falling below
  // `fewest` for very long rows, as clamp requires.
  return std::clamp(wanted, fewest, std::max(kHugePage / rowLength, fewest));
}

// Writes the sorted groups of this process into blocks in the format of `file`.
Status WriteBlocks(RequestContext& ccx, const GroupBy& groupBy, std::span<const GroupKeys* const> partitions,
                   HiddenValues& hidden, const RowLayout& layout, const WriteGroup& write,
                   std::size_t rowsOfGroup, const TableFile& file,
                   std::vector<std::shared_ptr<const FileBlock>>& blocks) {
  constexpr std::size_t kAtOnce = 128, kAhead = 16;  // groups
  ThreadPool& pool = ccx.Threads();
  const GroupSequence order(pool, partitions, groupBy.orders);
  // Stays empty unless a scan found the values; Read then has no capacity and returns nothing, so
  // the loop is skipped.
  std::vector<GroupPlace> smallest(hidden.ofGroups.partitions.empty() ? 0 : order.Size());
  const std::span<const GroupPlace> all = order.Read(0, smallest);
  for (std::size_t i = 0; i < all.size(); ++i) {
    // If the groups were sorted already, `all` lies in `smallest` itself. That works because an
    // entry is read before it is replaced by the place of the same group in `ofGroups`.
    smallest[i] = hidden.ofGroups.Take(*partitions[all[i].partition], all[i].number);
  }
  GroupKeyWriter keys(groupBy.keys, partitions, hidden.ofTexts, layout);
  keys.StoreFor(ccx, groupBy);
  // Rounded up, so a chunk has at least one group and a group's rows are not split between blocks.
  // `rowsOfGroup` must not be 0.
  const std::size_t groupsPerChunk =
      (RowsOfBlock(order.Size() * rowsOfGroup, layout.RowLength()) + rowsOfGroup - 1) / rowsOfGroup;
  // Counts groups that make up about 128 rows: 26 groups of 5 rows, or 1 group of 200. It can't
  // exceed kAtOnce, so `capacity` has room for the groups ahead.
  const std::size_t atOnce = (kAtOnce + rowsOfGroup - 1) / rowsOfGroup;
  // For uncompressed tables, reserve the memory of all expected rows at once.
  const std::size_t reservedPerGroup = file.IsCompressed() ? 0 : rowsOfGroup * layout.RowLength();
  // Checked for the whole table before the first chunk allocates its share.
  RETURN_IF_FAILED(file.Limit().CheckMemLimit(static_cast<double>(order.Size() * reservedPerGroup)));
  // The list has its final size before the jobs start, so each job fills its own slot and the
  // blocks are in sorted order whichever finishes first.
  blocks.resize((order.Size() + groupsPerChunk - 1) / groupsPerChunk);
  const auto writeChunk = [&](std::size_t chunk) -> Status {
    const std::size_t begin = chunk * groupsPerChunk, end = std::min(begin + groupsPerChunk, order.Size());
    const std::size_t expected = (end - begin) * reservedPerGroup;
    BlockRows block(expected);
    GroupRows rows(groupBy.keys.size(), layout);
    for (std::size_t first = begin; first < end; first += atOnce) {
      GroupPlace capacity[kAtOnce + kAhead];
      const std::span<const GroupPlace> groups = order.Read(first, capacity);
      // Read may return groups beyond this batch or even this chunk. They serve as a look ahead
      // and are not written here.
      for (std::size_t i = 0; i < std::min(atOnce, end - first); ++i) {
        // Names the group 16 places ahead, or the last one read near the end, while the current
        // group is written.
        rows.soon = groups[std::min(i + kAhead, groups.size() - 1)];
        // Null tells the key writer to use the values of the levels. As `smallest` is empty or
        // complete, the rows of a batch agree in this, which GroupKeyWriter::Write relies on.
        rows.Begin(groups[i], smallest.empty() ? nullptr : hidden.ofGroups[smallest[first + i]]);
        write(groups[i], rows);
      }
      block.Add(rows.Finish(keys));
    }
    if (file.IsCompressed()) return Store(Pack(block.Rows(), file), file, blocks[chunk]);
    // `rowsOfGroup` is an estimate. If the groups wrote more, the reservation checked above was
    // too small and the block is checked at its real size.
    if (block.Size() > expected) {
      RETURN_IF_FAILED(file.Limit().CheckMemLimit(static_cast<double>(block.Size())));
    }
    blocks[chunk] = block.MakeBlock(file);
    return {};
  };
  RETURN_IF_FAILED(RunJobs(pool, blocks.size(), blocks.size(), writeChunk));
  // Slots without a block drop out; the others keep their order.
  std::erase(blocks, nullptr);
  return {};
}

// With too many groups, partitioning is useless: a partition needs several times the memory of the single row
// that most groups have. Collective.
bool HasManyGroups(RequestContext& ccx, const std::vector<const GroupKeys*>& partitions) {
  constexpr std::int64_t kMany = 100'000;
  std::int64_t count = 0;
  for (const GroupKeys* const keys : partitions) count += static_cast<std::int64_t>(keys->Size());
  // The sum is taken over all processes, so that they reach the same decision about partitioning.
  return ccx.Grid().Sum(count) > kMany;
}

}  // namespace

void AddKeyColumn(const FormattedColumn& column, std::size_t width, const NameSet& names, RowLayout& layout) {
  // `names` also holds keys that the layout doesn't have yet. With the keys `year` and `year_f`,
  // the text of `year` must not take the name of the second key.
  const auto isTaken = [&](TextView name) {
    return layout.Columns()->FindName(name) || names.contains(Text(name));
  };
  const qjVar& raw = layout.AddRawVar(*column.column, column.format);
  layout.AddChrVar(UniqueName(WithSuffix(raw.name, U"_f"), isTaken), static_cast<std::int64_t>(width));
}

void AddKeyColumns(const GroupBy& groupBy, RowLayout& layout) {
  NameSet names;
  // The names of all keys are collected before the first column is added, since a text column is
  // named while later keys are still to come.
  for (std::size_t i = 0; i < groupBy.columns.size(); ++i) names.insert(NameOf(groupBy, i));
  for (std::size_t i = 0; i < groupBy.columns.size(); ++i) {
    // Works on a copy, as the name may get a number and the table's own column must keep its name.
    qjVar column = *groupBy.columns[i].column;
    column.name = NameOf(groupBy, i);
    AddKeyColumn({&column, groupBy.columns[i].format}, Levels(groupBy.keys[i]).Width(), names, layout);
  }
}

std::vector<std::string> AddNameColumn(const RequestContext& ccx, const std::vector<const qjVar*>& columns,
                                       RowLayout& layout) {
  constexpr std::size_t kLongest = 64;
  const Transcoder& encoding = *ccx.visible.table->encoding;
  std::vector<std::string> names;
  // Starts at 1, so that the column has a width even if there are no names or just empty ones.
  std::size_t width = 1;
  for (const qjVar* const column : columns) {
    const std::string name = encoding.Encode(column->name);
    // The limit applies to encoded bytes, so the name is cut after encoding; the width then fits
    // the longest name that is left.
    names.emplace_back(encoding.Cut(name, kLongest));
    width = std::max(width, names.back().size());
  }
  layout.AddChrVar(U"_Column_", static_cast<std::int64_t>(width));
  return names;
}

std::shared_ptr<const qjVarList> FinishKeyColumns(const RequestContext& ccx, const GroupBy& groupBy,
                                                  std::shared_ptr<const qjVarList> columns) {
  if (!HasPlainKeys(ccx)) return columns;
  const auto finished = std::make_shared<qjVarList>(qjVarList::Namesakes::Keep);
  for (std::size_t i = 0; i < columns->size(); ++i) {
    qjVar column = (*columns)[i];
    // With two keys, columns 0 and 2 hold values, 1 and 3 their texts, and the rest belongs to the
    // caller.
    const bool isKey = i % 2 == 0 && i / 2 < groupBy.keys.size();
    // Built like the one in GroupKeyWriter::StoreFor, so that the format of the column matches the
    // values written into it.
    const PeriodStart start =
        isKey ? PeriodStart(groupBy.keys[i / 2], groupBy.columns[i / 2], true) : PeriodStart();
    if (const FormatRecord& format = start.Format(); !format.name.empty()) {
      column.format = format.name;
      column.formatWidth = format.width;
      column.formatW = format.w;
      column.formatD = format.d;
    }
    finished->AddVar(std::move(column));
  }
  return finished;
}

void AddKey(const GroupBy& groupBy, const GroupKeys& keys, std::uint32_t group, std::size_t column,
            RowWriter& row) {
  const Levels& levels = keys.Column(column);
  const std::uint32_t level = keys.Level(group, column);
  if (groupBy.keys[column].axis)
    return AddPlace(groupBy.keys[column], groupBy.keys[column].Label(levels.Number(level)), row);
  // The stored value goes out here even if the text stands for several; the smallest value is
  // found elsewhere, for keys written by GroupKeyWriter.
  AddRaw(groupBy.keys[column], levels.Raw(level), row);
  row.Add(levels.Text(level));
}

std::span<const std::byte> GroupRows::Finish(const GroupKeyWriter& keys) {
  const std::span<std::byte> written = rows.View();
  // Keys are filled in once the whole batch has been written, so `groups` must have one entry for
  // each row, in the same order.
  keys.Write(groups, written.data());
  // The returned bytes still lie in the buffer of `rows`, so the caller copies or uses them before
  // it writes further rows.
  groups.clear();
  return written;
}

Status MakeGroupTable(RequestContext& ccx, const GroupBy& groupBy,
                      const std::vector<const GroupKeys*>& partitions, const RowLayout& layout,
                      const WriteGroup& write, TemporaryTable& made, KeyValues values,
                      std::size_t rowsOfGroup) {
  const bool areLong =
      RowsLike(ccx, ccx.visible) == Rows::Compressed;  // partitioning needs them uncompressed
  // The collective count comes last, and the short circuit may skip it, so the conditions before
  // it have to come out the same in all processes.
  const bool isPartitioned = !groupBy.keys.empty() && !(ccx.header.flags2 & flag2::withoutPartitions) &&
                             !areLong && !HasManyGroups(ccx, partitions);
  const bool compress = areLong || WantsCompressed(ccx);
  // A table to be partitioned starts plain even if compression is wanted; PartitionTable then gets
  // that wish.
  RETURN_IF_FAILED(
      AddTempTable(ccx, layout, made, compress && !isPartitioned ? Rows::Compressed : Rows::Plain));
  HiddenValues hidden;
  // Comes before any block is written, because the key writer takes its values from `hidden`.
  RETURN_IF_FAILED(hidden.Find(ccx, groupBy, partitions, values));
  ServerTable& table = *made.table;
  // This may change the formats of the value columns, but the rows are still written with the
  // offsets of `layout`.
  table.columns = FinishKeyColumns(ccx, groupBy, table.columns);
  // Partitioned tables are sorted by partition.
  const bool mustMerge =
      ccx.Grid().Size() > 2 && !isPartitioned && !groupBy.keys.empty() && groupBy.sorted != Sorted::AsWanted;
  std::vector<std::shared_ptr<const FileBlock>> blocks;
  const auto writeFor = [&](const TableFile& file) {
    return WriteBlocks(ccx, groupBy, partitions, hidden, layout, write, rowsOfGroup, file, blocks);
  };
  if (mustMerge) {
    RETURN_IF_FAILED(
        Agreed(ccx, [&] { return writeFor(TableFile(layout.RowLength(), table.file->Limit())); }));
    return SortResultRows(ccx, groupBy, layout, std::move(blocks), *table.file);
  }
  return Agreed(ccx, [&] {
    RETURN_IF_FAILED(writeFor(*table.file));
    // Blocks are appended in the order of their chunks, which is the order of the groups.
    for (auto& block : blocks) table.file->ShareBlock(std::move(block));
    if (!isPartitioned) return Status();
    const std::vector<TextView> catalogs = FormatCatalogs(ccx);  // the ones used to write the keys
    table.formatCatalogs.assign(catalogs.begin(), catalogs.end());
    for (std::size_t i = 0; i < groupBy.keys.size(); ++i) {
      (table.partitionBy += (*table.columns)[2 * i].name) += U'\0';
    }
    // Needs the blocks in the file and the names of the value columns in `partitionBy`, so it is
    // the last step.
    return PartitionTable(ccx, table, compress);
  });
}

bool ReplyWithTable(RequestContext& ccx, Status& status, TemporaryTable& made) {
  // Without a table the status alone is sent below. The result of sending is stored in `status`,
  // which the caller sees.
  if (made.table) status = SendTempTableResult(ccx, status, made);
  // True means that the client has its answer; otherwise the status is sent as the reply and the
  // caller gets false.
  if (ccx.answered) return true;
  (void)SendStatus(ccx, status);
  return false;
}

}  // namespace zolt
