/*
 * Writes the groups of a request as a temporary table, with two columns for each key, its value
 * and its text, in front of the action's own. MakeGroupTable first settles which value stands for
 * a text that many values share, then has WriteRows sort the groups and write them in pieces on
 * several threads, and at last partitions the table if that is wanted. KeyImages, SmallestValues
 * and KnownValues are the sources from which GroupRows takes the keys. Many steps are collective,
 * so all processes have to reach them in the same order and take the same branches before them.
 */
#include "groups/result_table.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "groups/numbered_groups.h"
#include "groups/scan_groups.h"
#include "host/api/missing.h"
#include "request/body.h"
#include "request/compressed.h"
#include "request/flags.h"
#include "request/reply.h"
#include "scan/merge_objects.h"
#include "workers/pool.h"

namespace zolt {

// What rows have of their keys, by level: where groups share their levels, it is written once and copied.
class KeyImages {
 public:
  KeyImages() = default;
  KeyImages(const GroupKeys& keys, const RowLayout& layout);

  // An image covers both the value and the text of a level, which is why each one counts as 2
  // columns.
  void Write(const GroupKeys& keys, std::uint32_t group, RowWriter& row) const {
    for (std::size_t i = 0; i < columns.size(); ++i) {
      const auto& [length, bytes] = columns[i];
      row.AddColumns(std::span(bytes).subspan(keys.Level(group, i) * length, length), 2);
    }
  }
  // Brings them from memory for a group that comes soon, whose key is at hand.
  void Fetch(const GroupKeys& keys, std::uint32_t group) const {
    // Small columns are likely to be cached anyway. With images of 40 bytes, 1,000 levels take
    // 40,000 bytes and are skipped, while 2,000 levels take 80,000 and are fetched.
    constexpr std::size_t kNearCache = std::size_t{64} << 10;
    for (std::size_t i = 0; i < columns.size(); ++i) {
      const auto& [length, bytes] = columns[i];
      if (bytes.size() <= kNearCache) continue;
      const std::byte* const its = &bytes[keys.Level(group, i) * length];
      __builtin_prefetch(its);
      // An image may reach into a second cache line, so its last byte is fetched too.
      __builtin_prefetch(its + length - 1);
    }
  }

 private:
  struct Column {
    std::size_t length;
    std::vector<std::byte> bytes;
  };
  std::vector<Column> columns;
};

namespace {

// A column that is a key for the second time gets a number: `year3` and `year3_f`.
Text NameOf(const GroupBy& groupBy, std::size_t place) {
  const auto isSame = [&](const FormattedColumn& other) {
    return other.column == groupBy.columns[place].column;
  };
  // Only earlier places count, so that the first use of a column keeps the plain name.
  const auto end = groupBy.columns.begin() + static_cast<std::ptrdiff_t>(place);
  Text name = groupBy.columns[place].column->name;
  if (std::find_if(groupBy.columns.begin(), end, isSame) == end) return name;
  const std::string number = std::to_string(place + 1);
  // The name gives way, not the number: without the cut, the digits or the ending could exceed the
  // longest name allowed.
  name.resize(std::min(name.size(), ColumnName::kLongest - 2 - number.size()));  // "_f" follows
  return name.append(number.begin(), number.end());
}

// As rows keep it. Of a bin the number that stands for it.
void AddRaw(const KeyColumn& column, std::string_view value, RowWriter& row) {
  if (column.place.isText) return void(row.Add(value));
  double number;
  // The bytes of a level needn't be aligned for a double, so they are copied rather than cast.
  std::memcpy(&number, value.data(), sizeof number);
  row.Add(column.IsDivided() ? column.Label(number) : number);
}

void AddPlace(const KeyColumn& column, double place, RowWriter& row) {
  row.Add(place).Add(column.TextOf(place));
}

// The same where groups don't share their levels.
void FetchLevels(const GroupKeys& keys, std::uint32_t group) {
  for (std::size_t i = 0; i < keys.ColumnCount(); ++i) {
    const std::uint32_t level = keys.Level(group, i);
    __builtin_prefetch(keys.Column(i).Raw(level).data());
    __builtin_prefetch(keys.Column(i).Identity(level).data());
  }
}

// The smallest values that the rows of each group have in the columns of its keys, side by side.
class SmallestValues {
 public:
  explicit SmallestValues(std::span<const KeyColumn> keyColumns) : columns(keyColumns) {
    // Numbers begin at infinity and texts as bytes of 0xFF, the upper ends from which Lower brings
    // them down.
    constexpr double kNone = std::numeric_limits<double>::infinity();
    for (const KeyColumn& column : columns) {
      column.place.isText ? void(fresh.append(column.RawLength(), '\xFF'))
                          : void(fresh.append(reinterpret_cast<const char*>(&kNone), sizeof kNone));
    }
  }

  std::size_t BytesPerGroup() const { return fresh.size(); }
  // Has to come before Add or Merge for new groups, as these write without checking the size.
  // Groups that exist already keep their values, and a smaller number changes nothing.
  void Grow(std::size_t groups) {
    AskForRoom(values, groups * fresh.size());
    while (values.size() < groups * fresh.size()) values.insert(values.end(), fresh.begin(), fresh.end());
  }
  SmallestValues Fresh() const { return SmallestValues(columns); }
  void Add(const SelectedRows& rows, const std::uint32_t* groups) {
    std::size_t offset = 0;
    for (const KeyColumn& column : columns) {
      const ValuePlace& place = column.place;
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        if (groups[i] == kNoGroup) continue;
        // Computed columns lie in a memory of their own, the others in the row itself; the offset
        // counts from whichever it is.
        Lower(column, (place.isComputed ? rows.Computed(i) : rows.Row(i)) + place.offset,
              &values[groups[i] * fresh.size() + offset]);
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
  // Reads what Save has written. Bytes that end too early give an error, and the group stays as it
  // was.
  Status Merge(std::uint32_t group, std::span<const std::byte>& bytes) {
    const auto other = TakeBytes(bytes, fresh.size());
    if (other.empty()) return ZOLT_E_INVALID_OPTION;
    Merge(group, reinterpret_cast<const char*>(other.data()));
    return {};
  }
  const char* operator[](std::uint32_t group) const { return &values[group * fresh.size()]; }
  char* operator[](std::uint32_t group) { return &values[group * fresh.size()]; }

 private:
  static void Lower(const KeyColumn& column, const char* value, char* smallest) {
    if (column.IsLess(value, smallest)) std::memcpy(smallest, value, column.RawLength());
  }
  void Merge(std::uint32_t group, const char* others) {
    char* mine = (*this)[group];
    for (const KeyColumn& column : columns) {
      Lower(column, others, mine);
      mine += column.RawLength();
      others += column.RawLength();
    }
  }

  std::span<const KeyColumn> columns;
  std::string fresh;  // as a group begins
  std::vector<char> values;
};

// Of the groups that this process owns, at all steps of an axis together: some may have no rows. They take a
// pass of their own, which groups with a single key don't need: these know their smallest value. Collective.
Status FindSmallest(RequestContext& ccx, const GroupBy& groupBy, Groups<SmallestValues>& found) {
  std::span<const KeyColumn> keys = groupBy.keys;
  // The axis is the last key. Without it, a step that has no rows still finds the smallest values
  // of its group. The caller makes sure that there are at least two keys, so one is left.
  if (keys.back().axis) keys = keys.first(keys.size() - 1);
  const SmallestValues fresh(keys);
  const auto find = [&]() -> Status {
    found = Groups<SmallestValues>(keys, fresh, PartitionCount(ccx.Grid()));
    RowSource rows;
    RETURN_IF_FAILED(FindRows(ccx, ccx.work, rows));
    GroupPass<SmallestValues> pass(ccx.Workers(), rows, keys, groupBy.chosen.get());
    return pass.Run(found, fresh, [](const GroupKeys&) { return true; });
  };
  RETURN_IF_FAILED(Agreed(ccx, find));
  return MergeOverGrid(ccx, found, GroupsAt::TheirOwner);
}

// Gives all groups with the same text the smallest value that one of them has. Collective.
Status LevelOut(RequestContext& ccx, const GroupBy& groupBy, Groups<SmallestValues>& smallest) {
  std::size_t offset = 0;
  // The offset moves on in the loop header, so that keys passed over by continue count too. Behind
  // keys of 8 and 4 bytes, the third one is at 12.
  for (std::size_t i = 0; i < groupBy.keys.size(); offset += groupBy.keys[i++].RawLength()) {
    if (!groupBy.keys[i].HidesValue()) continue;
    Levels levels(groupBy.keys[i]);
    // Visits the same field of all groups twice: first to collect the values by text, then to
    // write the smallest ones back.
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
    // Both steps have to come before anything is written back. If one process has July 3 for the
    // text 2024-07 and another has July 1, the groups of both must get July 1.
    RETURN_IF_FAILED(MergeObjects(ccx.Grid(), levels));
    RETURN_IF_FAILED(ShareObject(ccx.Grid(), levels));
    (void)forAll(
        [&](std::string_view text, char* value) { std::ranges::copy(levels.Raw(levels.Find(text)), value); });
  }
  return {};
}

// What the keys of all partitions know of the columns whose texts many values have: the smallest of them.
class KnownValues {
 public:
  // Collective.
  Status Find(RequestContext& ccx, const GroupBy& groupBy, std::span<const GroupKeys* const> partitions) {
    for (std::size_t i = 0; i < groupBy.keys.size(); ++i) {
      // Keys that don't hide their values get an entry as well, though it stays empty, so that an
      // index means the same key here and in Write. AreNeeded also relies on there being entries
      // after Find.
      Levels& levels = columns.emplace_back(groupBy.keys[i]);
      if (!groupBy.keys[i].HidesValue()) continue;
      RETURN_IF_FAILED(Agreed(ccx, [&] {
        for (const GroupKeys* const keys : partitions) {
          const Levels& its = keys->Column(i);
          for (std::uint32_t level = 0; level < its.Size(); ++level) (void)levels.Take(its, level);
        }
        return Status();
      }));
      RETURN_IF_FAILED(MergeObjects(ccx.Grid(), levels));
      RETURN_IF_FAILED(ShareObject(ccx.Grid(), levels));
    }
    return {};
  }
  bool AreNeeded() const { return !columns.empty(); }
  // As GroupRows takes them.
  void Write(const GroupKeys& keys, std::uint32_t group, std::string& values) const {
    // Puts the raw values of all keys one behind the other, since GroupRows steps through them by
    // their lengths. Hidden ones are looked up by their text, the others come from the group's own
    // keys.
    values.clear();
    for (std::size_t i = 0; i < columns.size(); ++i) {
      const std::uint32_t level = keys.Level(group, i);
      values += columns[i].Key().HidesValue()
                    ? columns[i].Raw(columns[i].Find(keys.Column(i).Identity(level)))
                    : keys.Column(i).Raw(level);
    }
  }

 private:
  std::vector<Levels> columns;
};

// Rows of a block, in the memory where they stay. They come there while a near cache still has them.
class BlockRows {
 public:
  explicit BlockRows(std::size_t expected) : memory(expected) {}  // bytes

  void Add(std::span<const std::byte> rows) {
    // Room at least doubles, so that many small additions don't copy the rows each time: with 90
    // of 100 bytes in use, 20 more lead to 200.
    if (size + rows.size() > memory.size()) Move(std::max(size + rows.size(), 2 * memory.size()));
    std::copy_n(rows.data(), rows.size(), memory.data() + size);
    size += rows.size();
  }
  std::shared_ptr<const FileBlock> MakeBlock(const TableFile& file) {
    constexpr std::size_t kMostSpare = 8;  // part
    // Copies the rows once more only if much room would be wasted. Of 1,000 bytes, 900 in use
    // leave 100 spare, within the limit of 112, and stay; 800 in use leave 200, above 100, and are
    // moved. The memory is given away afterwards, so this is the last call.
    if (memory.size() - size > size / kMostSpare) Move(size);
    return file.MakeBlock(std::move(memory), size);
  }
  std::size_t Size() const { return size; }

 private:
  void Move(std::size_t room) {
    RowMemory other(room);
    std::copy_n(memory.data(), size, other.data());
    memory = std::move(other);
  }

  RowMemory memory;
  std::size_t size = 0;
};

// Sorts the groups, cuts the order into pieces, and lets each job fill the block of one piece. The
// blocks are added to the file only when all jobs are done. Numbers, if there are any, run
// parallel to the sorted order and say which row each group becomes.
Status WriteRows(RequestContext& ccx, const GroupBy& groupBy, const std::vector<const GroupKeys*>& partitions,
                 Groups<SmallestValues>& smallest, const KnownValues& known, const RowLayout& layout,
                 const WriteGroup& write, std::span<const std::int64_t> numbers, TableFile& file) {
  constexpr std::size_t kFewest = 1024, kUsualPieces = 256, kAtOnce = 512, kAhead = 16, kNear = 8;  // groups
  constexpr std::size_t kLargePage = std::size_t{2} << 20;
  const std::vector<GroupPlace> order = OrderGroups(partitions, groupBy.orders, &ccx.Workers());
  std::vector<GroupPlace> places;  // among the smallest values
  for (std::size_t i = 0; !smallest.partitions.empty() && i < order.size(); ++i) {
    // The entry at i belongs to the group at i of the order. Looking them up here leaves the jobs
    // with nothing but reading.
    places.push_back(smallest.Take(*partitions[order[i].partition], order[i].number));
  }
  // Images contain the values of the keys themselves, so they can't be used where smallest or
  // known values have to replace these.
  const bool areShared = HaveSameLevels(partitions) && places.empty() && !known.AreNeeded();
  const KeyImages images = areShared ? KeyImages(*partitions.front(), layout) : KeyImages();
  // Never below kFewest, because clamp needs its bounds in order: rows of 4,096 bytes would give
  // 512 here.
  const std::size_t most = std::max(kLargePage / layout.RowLength(), kFewest);
  // With rows of 100 bytes the upper bound is 20,971 groups. Then 100,000 groups make pieces of
  // 1,024, a million make pieces of 3,906, and ten million make pieces of 20,971.
  const std::size_t ofPiece = std::clamp(order.size() / kUsualPieces, kFewest, most);
  std::vector<std::size_t> ends;  // of the pieces; between those that aren't full come groups of others
  for (std::size_t i = 1; i <= order.size(); ++i) {
    const bool isNext = i < order.size() && (numbers.empty() || numbers[i] == numbers[i - 1] + 1);
    const std::size_t begin = ends.empty() ? 0 : ends.back();
    // A piece ends where it is full, where the numbers have a gap, or with the last group. The
    // numbers 0, 1, 2, 7, 8 give the ends 3 and 5, so that each block covers adjacent rows.
    // Without groups there are no pieces.
    if (!isNext || i - begin == ofPiece) ends.push_back(i);
  }
  const std::size_t pieces = ends.size();
  // Usually a group has one row. Plain tables ask for the room of all these at once.
  const std::size_t askedForGroup = file.IsCompressed() ? 0 : layout.RowLength();
  // For a compressed file this asks for nothing, and each piece asks for its actual size once its
  // rows are known.
  RETURN_IF_FAILED(file.Limit().CheckMemLimit(static_cast<double>(order.size() * askedForGroup)));
  std::vector<std::shared_ptr<const FileBlock>> blocks(pieces);
  const auto beginOf = [&](std::size_t piece) { return piece == 0 ? 0 : ends[piece - 1]; };
  const auto writeSome = [&](std::size_t begin, std::size_t end) {
    GroupRows rows(groupBy, layout, areShared ? &images : nullptr, end - begin);
    std::string values;
    for (std::size_t i = begin; i < end; ++i) {
      const GroupKeys& keys = *partitions[order[i].partition];
      // Near the end of the order, the last group is fetched repeatedly instead of reading behind
      // it.
      rows.soon = order[std::min(i + kAhead, order.size() - 1)];
      partitions[rows.soon.partition]->Fetch(rows.soon.number);
      // Fetching takes two steps. The levels of a group must be at hand before it is known where
      // their values and texts lie, so the first step runs 16 groups ahead and this one, which
      // reads the levels, only 8.
      const GroupPlace near = order[std::min(i + kNear, order.size() - 1)];
      const GroupKeys& keysOfNear = *partitions[near.partition];
      areShared ? images.Fetch(keysOfNear, near.number) : FetchLevels(keysOfNear, near.number);
      if (known.AreNeeded()) known.Write(keys, order[i].number, values);
      // Known values lie in a string that is rewritten for the next group, so the pointer is good
      // for this group only. Null means that the values of the keys themselves will do.
      rows.Begin(keys, order[i].number,
                 known.AreNeeded() ? values.data()
                 : places.empty()  ? nullptr
                                   : smallest[places[i]]);
      write(order[i], rows);
    }
    return rows.Take();
  };
  const auto writePiece = [&](std::size_t piece) -> Status {
    const std::size_t expected = (ends[piece] - beginOf(piece)) * askedForGroup;
    BlockRows rows(expected);
    for (std::size_t i = beginOf(piece); i < ends[piece]; i += kAtOnce)
      rows.Add(writeSome(i, std::min(i + kAtOnce, ends[piece])));
    // Happens if groups have more than one row, and with any row of a compressed file, where
    // nothing was expected. The check is for the whole piece, not just for what exceeds the
    // expectation.
    if (rows.Size() > expected) {
      RETURN_IF_FAILED(file.Limit().CheckMemLimit(static_cast<double>(rows.Size())));
    }
    blocks[piece] = rows.MakeBlock(file);
    return {};
  };
  RETURN_IF_FAILED(RunJobs(ccx.Workers(), pieces, pieces, writePiece));
  // Jobs may finish in any order, but blocks are shared by the order of pieces, which keeps the
  // table sorted.
  for (std::size_t i = 0; i < pieces; ++i) {
    // The range excludes its end: a piece with the numbers 7 and 8 gets 7 to 9.
    const RowRange place =
        numbers.empty() ? RowRange() : RowRange{numbers[beginOf(i)], numbers[ends[i] - 1] + 1};
    if (blocks[i]) file.ShareBlock(std::move(blocks[i]), nullptr, place);
  }
  return {};
}

// Whether the texts of keys show their values, so that nobody has to find out which ones stand behind them.
// Collective.
bool ShowValues(RequestContext& ccx, std::span<const GroupKeys* const> partitions) {
  const auto isExact = [](const GroupKeys* keys) {
    for (std::size_t i = 0; i < keys->ColumnCount(); ++i) {
      const Levels& levels = keys->Column(i);
      if (levels.Key().HidesValue() && !levels.AreExact()) return false;
    }
    return true;
  };
  // One process with a hidden value is enough for all to get false. They need a common answer, as
  // collective steps depend on it. A process without partitions doesn't object.
  return ccx.Grid().Maximum(!std::ranges::all_of(partitions, isExact)) == 0;
}

// A partition takes several times as much memory as the one row that most groups have, and so many of them
// nobody asks for one by one. Collective.
bool HasManyGroups(RequestContext& ccx, const std::vector<const GroupKeys*>& partitions) {
  constexpr std::int64_t kMany = 100'000;
  std::int64_t count = 0;
  for (const GroupKeys* const keys : partitions) count += static_cast<std::int64_t>(keys->Size());
  // Counts the groups of all processes: four with 30,000 each have 120,000, which is many, though
  // none of them would think so alone.
  return ccx.Grid().Sum(count) > kMany;
}

}  // namespace

void AddKeyColumn(const FormattedColumn& column, std::size_t width, const NameSet& names, RowLayout& layout) {
  const auto isTaken = [&](TextView name) {
    // The text column must avoid both the columns that exist already and the names of keys that
    // are added later.
    return layout.Columns()->FindName(name) || names.contains(Text(name));
  };
  const qjVar& raw = layout.AddRawVar(*column.column, column.format);
  layout.AddChrVar(FreeName(WithEnding(raw.name, U"_f"), isTaken), static_cast<std::int64_t>(width));
}

void AddKeyColumns(const GroupBy& groupBy, RowLayout& layout) {
  NameSet names;
  // All names are collected before any column is added. With the keys year and year_f, the text of
  // the first would otherwise take the name of the second.
  for (std::size_t i = 0; i < groupBy.columns.size(); ++i) names.insert(NameOf(groupBy, i));
  for (std::size_t i = 0; i < groupBy.columns.size(); ++i) {
    // A copy, since the name may get a number and the column of the request must keep its own.
    qjVar column = *groupBy.columns[i].column;
    column.name = NameOf(groupBy, i);
    AddKeyColumn({&column, groupBy.columns[i].format}, Levels(groupBy.keys[i]).Width(), names, layout);
  }
}

std::vector<std::string> AddNameColumn(const RequestContext& ccx, const std::vector<const qjVar*>& columns,
                                       RowLayout& layout) {
  constexpr std::size_t kLongest = 64;
  const Transcoder& encoding = *ccx.work.table->encoding;
  std::vector<std::string> names;
  // At least 1, so that the column has a width even without names.
  std::size_t width = 1;
  for (const qjVar* const column : columns) {
    const std::string name = encoding.Encode(column->name);
    // Cut after encoding, so that the limit applies to the text as the table stores it.
    names.emplace_back(encoding.Cut(name, kLongest));
    width = std::max(width, names.back().size());
  }
  layout.AddChrVar(U"_Column_", static_cast<std::int64_t>(width));
  return names;
}

void AddKey(const GroupBy& groupBy, const GroupKeys& keys, std::uint32_t group, std::size_t column,
            RowWriter& row) {
  const Levels& levels = keys.Column(column);
  const std::uint32_t level = keys.Level(group, column);
  // A level of an axis is the number of a step. Its label is the place to show, and the text is
  // made from that place rather than taken from the levels.
  if (groupBy.keys[column].axis)
    return AddPlace(groupBy.keys[column], groupBy.keys[column].Label(levels.Number(level)), row);
  AddRaw(groupBy.keys[column], levels.Raw(level), row);
  row.Add(levels.Text(level));
}

// Requires that the layout begins with a value and a text column for each key, in the order of the
// keys, as AddKeyColumns adds them.
KeyImages::KeyImages(const GroupKeys& keys, const RowLayout& layout) {
  auto place = layout.Columns()->begin();
  for (std::size_t i = 0; i < keys.ColumnCount(); ++i) {
    const qjVar& value = *place;
    ++place;
    const qjVar& text = *place;
    ++place;
    // The distance between the two offsets, so that a gap between value and text becomes part of
    // the image. A value at 0 and a text of 10 bytes at 8 give images of 18 bytes, and level 3
    // begins at byte 54.
    const auto behindValue = static_cast<std::size_t>(text.offset - value.offset);
    const auto textLength = static_cast<std::size_t>(text.length);
    const Levels& levels = keys.Column(i);
    Column& column = columns.emplace_back(Column{behindValue + textLength, {}});
    AskForRoom(column.bytes, levels.Size() * column.length);
    // Also sets all bytes to zero, so that a gap behind the value has defined contents.
    column.bytes.resize(levels.Size() * column.length);
    for (std::uint32_t level = 0; level < levels.Size(); ++level) {
      std::byte* const its = &column.bytes[level * column.length];
      // Longer texts are cut to the column, and shorter ones are filled up with blanks below.
      const std::string_view raw = levels.Raw(level), shown = levels.Text(level).substr(0, textLength);
      std::memcpy(its, raw.data(), raw.size());
      std::ranges::fill(std::ranges::copy(std::as_bytes(std::span(shown)), its + behindValue).out,
                        its + column.length, std::byte{' '});
    }
  }
}

RowWriter& GroupRows::Add(double place) {
  if (images) {
    images->Write(*keys, number, rows);
    return rows;
  }
  const char* value = values;
  for (std::size_t i = 0; i < groupBy.keys.size(); ++i) {
    const KeyColumn& column = groupBy.keys[i];
    // Only the value is replaced. The text still comes from the group, as it is the same for all
    // values behind it.
    if (values && column.HidesValue()) {
      AddRaw(column, {value, column.RawLength()}, rows);
      rows.Add(keys->Text(number, i));
    } else if (column.axis && !IsMissing(place)) {
      AddPlace(column, place, rows);
    } else {
      AddKey(groupBy, *keys, number, i, rows);
    }
    // Moves past every key, whether or not its value was used, because the values of all keys lie
    // side by side.
    if (values) value += column.RawLength();
  }
  return rows;
}

Status MakeGroupTable(RequestContext& ccx, const GroupBy& groupBy,
                      const std::vector<const GroupKeys*>& partitions, const RowLayout& layout,
                      const WriteGroup& write, TemporaryTable& made, KeyValues values) {
  // HasManyGroups is collective and is asked last, so the conditions before it have to come out
  // the same in all processes.
  const bool isPartitioned = !groupBy.keys.empty() && !(ccx.header.flags2 & flag2::withoutPartitions) &&
                             !HasManyGroups(ccx, partitions);
  // A table that is going to be partitioned is written plain at first; PartitionTable gets the
  // wish for compression instead.
  const bool compress = WantsCompressed(ccx);
  RETURN_IF_FAILED(
      AddTempTable(ccx, layout, made, compress && !isPartitioned ? Rows::Compressed : Rows::Plain));
  Groups<SmallestValues> smallest;
  KnownValues known;
  // ShowValues, which is collective, is asked only if several keys exist and one of them can hide
  // values at all.
  const bool isAnyHidden = groupBy.keys.size() > 1 &&
                           std::ranges::any_of(groupBy.keys, &KeyColumn::HidesValue) &&
                           !ShowValues(ccx, partitions);
  // Say the groups (2024-07, a) and (2024-07, b) have July 3 and July 1 as their smallest values.
  // OfGroup keeps both, OfText writes July 1 for both, and KnownOfText takes the smallest value
  // that the keys have seen, without another pass over the rows.
  if (isAnyHidden && values == KeyValues::KnownOfText) {
    RETURN_IF_FAILED(known.Find(ccx, groupBy, partitions));
  } else if (isAnyHidden) {
    RETURN_IF_FAILED(FindSmallest(ccx, groupBy, smallest));
    if (values == KeyValues::OfText) RETURN_IF_FAILED(LevelOut(ccx, groupBy, smallest));
  }
  // Stays empty for a partitioned table, and WriteRows then cuts pieces by their size alone.
  std::vector<std::int64_t> numbers;
  if (!isPartitioned) RETURN_IF_FAILED(NumberFewGroups(ccx, groupBy, partitions, numbers));
  return Agreed(ccx, [&] {
    ServerTable& table = *made.table;
    RETURN_IF_FAILED(
        WriteRows(ccx, groupBy, partitions, smallest, known, layout, write, numbers, *table.file));
    if (!isPartitioned) return Status();
    const std::vector<TextView> catalogs = FormatCatalogs(ccx);  // those that the keys were written with
    table.formatCatalogs.assign(catalogs.begin(), catalogs.end());
    // Each key has two columns, so its value is at 2 * i. The keys year and month have their
    // values at 0 and 2, and each name ends with a zero character, even the last one.
    for (std::size_t i = 0; i < groupBy.keys.size(); ++i) {
      (table.partitionBy += (*table.columns)[2 * i].name) += U'\0';
    }
    return PartitionTable(ccx, table, compress);
  });
}

bool AnswerWithTable(RequestContext& ccx, Status& status, TemporaryTable& made) {
  // Sending can fail as well, and the status then says so. If no answer has gone out by then, that
  // status is what the client gets.
  if (made.table) status = SendTempTableResult(ccx, status, made);
  if (ccx.answered) return true;
  (void)Answer(ccx, status);
  return false;
}

}  // namespace zolt
