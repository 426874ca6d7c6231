#include "engines/aggregates/all_steps.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>
#include <optional>

namespace zolt {
namespace {

constexpr std::uint32_t kNoStep = kNoGroup;
constexpr std::uint32_t kBeyondSteps = kNoStep - 1;  // where shifts bring the ends of longer months, say

struct Step {
  std::uint32_t number;
  std::uint32_t part;  // of the axis, where it is cut
};

// The steps of values, of which most come again: days, hours.
class StepFinder {
 public:
  StepFinder(const Axis& itsAxis, std::uint32_t itsPartLength)
      : axis(itsAxis), partLength(itsPartLength), known(1 << kBits, {0, Find(0)}) {}

  Step operator()(double value) {
    const auto bits = std::bit_cast<std::uint64_t>(value);
    Known& its = known[bits * kFactor >> (64 - kBits)];  // neighbours stand in different places
    if (its.bits != bits) its = {bits, Find(value)};
    return its.step;
  }

 private:
  static constexpr int kBits = 14;
  static constexpr std::uint64_t kFactor = 0x9E3779B97F4A7C15;
  struct Known {
    std::uint64_t bits;
    Step step;
  };

  Step Find(double value) const {
    const double step = axis.StepOf(value);
    if (step < 0 || step > static_cast<double>(axis.Last())) return {kBeyondSteps, 0};
    const std::uint32_t number = IsMissing(step) ? kNoStep : static_cast<std::uint32_t>(step);
    return {number, number / partLength};
  }

  const Axis& axis;
  const std::uint32_t partLength;
  std::vector<Known> known;
};

// What a worker knows of the lines that it has met.
struct WorkerLines {
  WorkerLines(std::span<const KeyColumn> columns, const Axis& axis, std::uint32_t partLength)
      : keys(columns), stepOf(axis, partLength) {}

  // Where there is room for what it knows of further ones.
  void Grow() {
    partitionOf.resize(keys.Size(), kNoPartition);
    numbers.resize(keys.Size(), kNoGroup);
  }

  GroupKeys keys;
  StepFinder stepOf;
  std::vector<std::uint16_t> partitionOf{};  // kNoPartition until a row has a step
  std::vector<std::uint32_t> numbers{};      // there
  std::vector<char> lost{};                  // what is kept for rows of no step
};

// The lines of a partition, and which steps of them it has.
struct PartitionLines {
  GroupKeys keys;
  std::uint32_t begin, count;
};

// Workers add up the steps of one piece of the rows after the other. Where there are too many for that, rows
// wait with their steps until all workers add them to the partitions of the result. Either way that happens
// in the order of the rows, so the result is the same for any number of workers.
class StepPass {
 public:
  StepPass(WorkerPool& workerPool, const RowSource& rows, std::span<const KeyColumn> keys,
           const Aggregates& itsFresh)
      : pool(workerPool),
        source(rows),
        time(keys.back()),
        others(keys.first(keys.size() - 1)),
        fresh(itsFresh),
        steps(static_cast<std::size_t>(time.axis->Last()) + 1),
        pieces(CutForGroups(rows)),
        readers(pool),
        workers(pool) {}

  // False when there are so many steps that most would have no rows, or rows beyond them: then nothing is
  // found.
  Status Run(Groups<Aggregates>& result, bool& isDone) {
    RETURN_IF_FAILED(pool.Run(1, [&](Worker&) { return ChooseWay(); }));
    if (!isTooMuch) CutSteps(result.partitions.size());
    while (next < pieces.size() && !isTooMuch) {
      RETURN_IF_FAILED(ReadSome(pieces.size()));
      RETURN_IF_FAILED(RunJobs(pool, lines.size(), waiting / kWorthAWorker, [&](std::size_t i) {
        for (std::optional<Piece>& piece : found) {
          if (piece && !isTooMuch) MergeInto(result.partitions[i].parts, i, *piece);
        }
        return Status();
      }));
    }
    isDone = !isTooMuch;
    return isDone ? NameGroups(result) : Status();
  }

  // The same for a line that is cut, whose rows go to the processes that own their steps. Collective.
  Status Send(Communicator& grid, Groups<Aggregates>& result, bool& isDone) {
    const std::size_t partitions = result.partitions.size();
    keepsRows = true;
    mostSteps = steps;
    for (const Share& piece : pieces) rowsOfPiece += CountRows(piece) / pieces.size();
    RETURN_IF_FAILED(Agreed(grid, [&] { return CutSteps(partitions), Status(); }));
    isDone = false;
    while (grid.Maximum(next < pieces.size()) > 0) {
      PartitionMail mail;
      RETURN_IF_FAILED(Agreed(grid, [&] { return ReadAndPost(grid, mail); }));
      if (grid.Maximum(isTooMuch) > 0) return {};
      RETURN_IF_FAILED(mail.Exchange(grid, partitions));
      RETURN_IF_FAILED(Agreed(grid, [&] {
        return RunJobs(pool, partitions, partitions, [&](std::size_t i) {
          for (const std::span<const std::byte> rows : mail.in[i])
            AddSent(result.partitions[i].parts, i, rows);
          return Status();
        });
      }));
    }
    isDone = true;
    for (std::size_t i = 0; i < partitions; ++i) {
      if (OwnerOf(grid, i) != grid.Rank()) lines[i].count = 0;
    }
    return Agreed(grid, [&] { return NameGroups(result); });
  }

 private:
  static constexpr std::size_t kMostWaiting = std::size_t{64} << 20;  // bytes
  static constexpr std::size_t kWorthAWorker = std::size_t{64} << 10;

  struct Piece {
    WorkerLines* worker;
    Aggregates parts;              // of all steps of a line, then of the next one
    std::vector<KeptRows> kept{};  // by partition, where rows wait
    std::size_t lineCount = 0;     // that have parts
  };
  struct KeptStep {
    std::uint32_t line, step;
  };

  struct PieceInWork {
    StepPass& pass;
    Piece& piece;

    void Add(const SelectedRows& rows) {
      WorkerLines& worker = *piece.worker;
      std::uint32_t linesOfRows[SelectedRows::kMost];
      double times[SelectedRows::kMost];
      Step stepsOfRows[SelectedRows::kMost];
      worker.keys.Find(rows, linesOfRows);
      const std::size_t count = worker.keys.Size();
      if (pass.IsTooMuch(count)) return;
      if (worker.partitionOf.size() < count) worker.Grow();
      rows.Gather(pass.time.place, times);
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        stepsOfRows[i] = linesOfRows[i] == kNoGroup ? Step{kNoStep, 0} : worker.stepOf(times[i]);
        if (stepsOfRows[i].number == kNoStep) continue;
        if (stepsOfRows[i].number == kBeyondSteps) return void(pass.isTooMuch = true);
        std::uint16_t& partition = worker.partitionOf[linesOfRows[i]];
        if (partition == kNoPartition) {
          partition = static_cast<std::uint16_t>(worker.keys.PartitionOf(linesOfRows[i], pass.lines.size()));
        }
        if (!pass.time.isCut) stepsOfRows[i].part = partition;
      }
      pass.keepsRows ? Keep(rows, linesOfRows, stepsOfRows) : AddUp(rows, linesOfRows, stepsOfRows, count);
    }

   private:
    void AddUp(const SelectedRows& rows, std::uint32_t* linesOfRows, const Step* stepsOfRows,
               std::size_t count) {
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        const auto place = static_cast<std::uint32_t>(linesOfRows[i] * pass.steps + stepsOfRows[i].number);
        linesOfRows[i] = stepsOfRows[i].number == kNoStep ? kNoGroup : place;
      }
      piece.lineCount = count;
      piece.parts.Grow(count * pass.steps);
      piece.parts.Add(rows, linesOfRows);
    }

    void Keep(const SelectedRows& rows, const std::uint32_t* linesOfRows, const Step* stepsOfRows) {
      const std::size_t stride = pass.Stride();
      std::vector<char>& lost = piece.worker->lost;
      lost.resize(stride);
      char* places[SelectedRows::kMost];
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        const auto [number, part] = stepsOfRows[i];
        places[i] = number == kNoStep ? lost.data() : piece.kept[part].Add(stride);
        const KeptStep step{linesOfRows[i], number};
        std::memcpy(places[i], &step, sizeof step);
        places[i] += sizeof step;
      }
      pass.fresh.Keep(rows, places);
    }
  };

  static std::size_t CountRows(const Share& piece) {
    std::size_t count = 0;
    for (const RowRun& run : piece) count += static_cast<std::size_t>(run.end - run.begin);
    return count;
  }

  std::size_t Stride() const { return sizeof(KeptStep) + (fresh.KeptLength() + 7) / 8 * 8; }

  // Whether so many lines have too many steps. Then the pass is for nothing, whoever finds it out: nobody
  // knows of more lines than there are.
  bool IsTooMuch(std::size_t count) {
    if (count * steps > mostSteps) isTooMuch = true;
    return isTooMuch;
  }

  // Some rows from all over the table tell how many lines there are, about.
  Status ChooseWay() {
    constexpr std::size_t kSamples = 16, kMany = 2048;  // lines in these
    // How many rows of a step make it worth adding up: each list of values takes memory of its own.
    const std::size_t worthAdding = fresh.KeepsValues() ? 256 : 8;
    constexpr std::size_t kFew = 1024, kMost = std::size_t{1} << 31;
    std::size_t rowCount = 0;
    for (const Share& piece : pieces) rowCount += CountRows(piece);
    rowsOfPiece = rowCount / pieces.size();
    mostSteps = std::clamp(2 * rowCount, kFew, kMost);
    if (IsTooMuch(1)) return {};
    RowReader reader(source);
    GroupKeys keys(others);
    for (std::size_t i = 0; i < kSamples; ++i) {
      const Share& piece = pieces[i * pieces.size() / kSamples];
      keepsRows = !others.empty() && !piece.empty() && piece.front().place->block->compressed;
      if (piece.empty() || keepsRows) break;
      RETURN_IF_FAILED(reader.Open(piece.front()));
      std::uint32_t numbers[SelectedRows::kMost];
      if (const SelectedRows* const rows = reader.Next()) keys.Find(*rows, numbers);
    }
    const std::size_t count = std::max<std::size_t>(keys.Size(), 1);
    keepsRows |= count >= kMany || count * steps * worthAdding > rowsOfPiece;
    if (!keepsRows) mostSteps = rowsOfPiece;
    return {};
  }

  void CutSteps(std::size_t partitions) {
    const auto all = static_cast<std::uint32_t>(steps);
    const auto length = time.isCut ? static_cast<std::uint32_t>(time.axis->PartLength(partitions)) : all;
    for (std::uint32_t i = 0; i < partitions; ++i) {
      const std::uint32_t begin = time.isCut ? std::min(i * length, all) : 0;
      lines.push_back({GroupKeys(others), begin, std::min(length, all - begin)});
    }
  }

  // The next pieces before `end`, as many as may wait.
  Status ReadSome(std::size_t end) {
    const std::size_t first = next;
    found.clear();
    found.resize(end - first);
    waiting = 0;
    RETURN_IF_FAILED(pool.Run(std::min(end - first, pool.Size()),
                              [&](Worker& worker) { return ReadPieces(worker, first, end); }));
    next = std::min<std::size_t>(next, end);
    return {};
  }

  Status ReadPieces(Worker& worker, std::size_t first, std::size_t end) {
    RowReader& reader = readers.Of(worker, source);
    WorkerLines& mine = workers.Of(worker, others, *time.axis, std::max(lines.front().count, 1u));
    for (std::size_t i; !isTooMuch && waiting < kMostWaiting && (i = next++) < end;) {
      Piece piece{&mine, fresh.Fresh()};
      if (keepsRows) piece.kept = KeptRows::Lists(lines.size(), rowsOfPiece, Stride());
      PieceInWork inWork{*this, piece};
      RETURN_IF_FAILED(AddRows(worker, reader, pieces[i], inWork));
      std::size_t bytes = piece.lineCount * steps * fresh.BytesPerGroup();
      for (const KeptRows& rows : piece.kept) bytes += rows.Bytes();
      waiting += bytes;
      found[i - first].emplace(std::move(piece));
    }
    return {};
  }

  // The number that a line has in a partition. Each partition may be asked for by another thread.
  std::uint32_t LineIn(GroupKeys& partition, WorkerLines& worker, std::uint32_t line) {
    if (time.isCut) return partition.Take(worker.keys, line);
    std::uint32_t& number = worker.numbers[line];
    if (number != kNoGroup) return number;
    const std::size_t before = partition.Size();
    number = partition.Take(worker.keys, line);
    if (partition.Size() > before) (void)IsTooMuch(++lineCount);
    return number;
  }

  void MergeInto(Aggregates& parts, std::size_t partition, Piece& piece) {
    if (keepsRows) return AddKept(parts, partition, std::exchange(piece.kept[partition], {}), *piece.worker);
    auto& [keys, begin, count] = lines[partition];
    const std::vector<std::uint16_t>& partitionOf = piece.worker->partitionOf;
    Effort effort;
    for (std::uint32_t line = 0; line < piece.lineCount; ++line) {
      const bool isMine = time.isCut ? partitionOf[line] != kNoPartition : partitionOf[line] == partition;
      if (!isMine) continue;
      const std::uint32_t mine = LineIn(keys, *piece.worker, line) * count;
      if (isTooMuch) return;
      parts.Grow(keys.Size() * count);
      const auto theirs = static_cast<std::uint32_t>(line * steps) + begin;
      for (std::uint32_t i = 0; i < count; ++i) {
        effort.Spend(5);
        parts.Merge(mine + i, piece.parts, theirs + i);
      }
    }
  }

  void AddKept(Aggregates& parts, std::size_t partition, const KeptRows& rows, WorkerLines& worker) {
    rows.ForEach([&](const char* row, std::size_t bytes) {
      AddSteps(parts, partition, row, bytes,
               [&](std::uint32_t line) { return LineIn(lines[partition].keys, worker, line); });
    });
  }

  // The same pieces for any number of workers.
  Status ReadAndPost(Communicator& grid, PartitionMail& mail) {
    constexpr std::size_t kAtOnce = std::size_t{4} << 20;  // bytes
    const std::size_t end = std::min(next + kAtOnce / (rowsOfPiece * Stride() + 1) + 1, pieces.size());
    mail.out.resize(static_cast<std::size_t>(grid.Size()));
    while (next < end && !isTooMuch) {
      RETURN_IF_FAILED(ReadSome(end));
      Post(grid, mail);
    }
    return {};
  }
  void Post(Communicator& grid, PartitionMail& mail) {
    for (std::size_t i = 0; i < lines.size(); ++i) {
      std::size_t size = 0;
      for (const std::optional<Piece>& piece : found) size += piece ? piece->kept[i].Bytes() : 0;
      if (size == 0) continue;
      std::vector<std::byte> bytes;
      bytes.reserve(size);
      for (const std::optional<Piece>& piece : found) {
        if (!piece) continue;
        piece->kept[i].ForEach(
            [&](const char* row, std::size_t length) { Append(bytes, std::string_view(row, length)); });
      }
      mail.out[static_cast<std::size_t>(OwnerOf(grid, i))].push_back({i, std::move(bytes)});
    }
    found.clear();
  }

  void AddSent(Aggregates& parts, std::size_t partition, std::span<const std::byte> rows) {
    AddSteps(parts, partition, reinterpret_cast<const char*>(rows.data()), rows.size(), [&](std::uint32_t) {
      std::span<const std::byte> nothing;
      return lines[partition].keys.Load(nothing);
    });
  }

  template <typename NumberOfLine>
  void AddSteps(Aggregates& parts, std::size_t partition, const char* row, std::size_t bytes,
                NumberOfLine numberOf) {
    PartitionLines& its = lines[partition];
    const std::size_t stride = Stride();
    std::uint32_t places[SelectedRows::kMost];
    for (std::size_t left = bytes / stride, many; left > 0; left -= many) {
      many = std::min(left, SelectedRows::kMost);
      KeptStep step{};
      if (time.isCut) (void)numberOf(0);
      for (std::size_t i = 0; i < many; ++i) {
        std::memcpy(&step, row + i * stride, sizeof step);
        const std::uint32_t line = time.isCut ? 0 : numberOf(step.line);
        places[i] = line * its.count + step.step - its.begin;
      }
      if (isTooMuch) return;
      parts.Grow(its.keys.Size() * its.count);
      parts.AddKept(row + sizeof step, stride, {places, many});
      row += many * stride;
    }
  }

  // The groups of a partition have the same places as the steps of its lines.
  Status NameGroups(Groups<Aggregates>& result) {
    const bool isEmpty = std::ranges::all_of(lines, [](const auto& its) { return its.keys.Size() == 0; });
    if (isEmpty) return {};
    constexpr std::size_t kWorthNaming = 1024;  // steps
    const std::size_t worth = std::max<std::size_t>(lineCount, 1) * steps / kWorthNaming;
    return RunJobs(pool, lines.size(), worth, [&](std::size_t partition) {
      auto& [keys, begin, count] = lines[partition];
      std::span<const std::byte> nothing;
      if (time.isCut && keys.Size() == 0) (void)keys.Load(nothing);
      auto& [groups, parts] = result.partitions[partition];
      Effort effort;
      for (std::uint32_t line = 0; count > 0 && line < keys.Size(); ++line) {
        std::vector<std::byte> key;
        keys.Save(line, key);
        for (int i = 0; i < 2; ++i) Append(key, static_cast<double>(begin));  // as a level, and as its value
        std::span<const std::byte> rest = key;
        const std::uint32_t first = groups.Load(rest);
        for (std::uint32_t i = 1; i < count; ++i) {
          effort.Spend(20);
          (void)groups.AtStep(first, begin + i);
        }
      }
      parts.Grow(groups.Size());
      return Status();
    });
  }

  WorkerPool& pool;
  const RowSource& source;
  const KeyColumn& time;
  const std::span<const KeyColumn> others;
  const Aggregates& fresh;
  const std::size_t steps;
  const std::vector<Share> pieces;
  PerWorker<RowReader> readers;
  PerWorker<WorkerLines> workers;
  std::size_t rowsOfPiece = 0, mostSteps = 0;
  bool keepsRows = false;
  std::vector<PartitionLines> lines;
  std::vector<std::optional<Piece>> found;
  std::atomic<std::size_t> next = 0;       // piece
  std::atomic<std::size_t> waiting = 0;    // bytes
  std::atomic<std::size_t> lineCount = 0;  // unless the steps are cut
  std::atomic<bool> isTooMuch = false;
};

// Where steps have few rows each, these are less to send than the sums that each process would have of all
// steps. Collective.
bool AreRowsWorthSending(Communicator& grid, const RowSource& rows, const KeyColumn& time) {
  constexpr std::int64_t kFewRows = 16;  // of a step in a process
  if (!time.isCut || grid.Size() <= 2) return false;
  const std::int64_t all = grid.Sum(rows.file ? rows.file->LocalRows() : 0), steps = time.axis->Last() + 1;
  return steps <= std::min(2 * all, std::int64_t{1} << 31) && all < kFewRows * steps * (grid.Size() - 1);
}

// Those of this process, or those that it owns. Collective.
Status FindSteps(RequestContext& ccx, const GroupBy& groupBy, const Aggregates& fresh,
                 Groups<Aggregates>& found, bool& haveAll) {
  Communicator& grid = ccx.Grid();
  const KeyColumn& time = groupBy.keys.back();
  const std::size_t partitions = time.isCut ? CountPartsOfLine(grid, groupBy, fresh) : PartitionCount(grid);
  RowSource rows;
  std::optional<StepPass> pass;
  const Status begun = Agreed(ccx, [&] {
    found = Groups<Aggregates>(groupBy.keys, fresh, partitions);
    RETURN_IF_FAILED(FindRows(ccx, ccx.work, rows));
    pass.emplace(ccx.Workers(), rows, groupBy.keys, fresh);
    return Status();
  });
  RETURN_IF_FAILED(begun);
  const bool sends = AreRowsWorthSending(grid, rows, time);
  if (sends) RETURN_IF_FAILED(pass->Send(grid, found, haveAll));
  return Agreed(ccx, [&] {
    if (!sends) RETURN_IF_FAILED(pass->Run(found, haveAll));
    pass.reset();
    if (haveAll) return Status();
    found = Groups<Aggregates>(groupBy.keys, fresh, partitions);
    std::vector<bool> crowded(groupBy.keys.size());
    return FindGroups(ccx, ccx.work, groupBy, fresh, found, crowded);
  });
}

bool MayKeep(const GroupBy& groupBy, const Aggregates& fresh) {
  return fresh.MayKeepRows() && !groupBy.chosen && groupBy.mergeLimit == 0;
}

}  // namespace

std::size_t CountPartsOfLine(Communicator& grid, const GroupBy& groupBy, const Aggregates& fresh) {
  constexpr std::int64_t kWindows = 6;  // in a part
  const auto workers = static_cast<std::size_t>(grid.Size() - 1);
  const Axis& axis = *groupBy.keys.back().axis;
  std::size_t parts = PartitionCount(grid);
  if (workers < 2 || !MayKeep(groupBy, fresh)) return parts;
  while (parts > workers && axis.PartLength(parts) / kWindows < axis.WindowLength()) parts -= workers;
  return parts;
}

Status ScanAllSteps(RequestContext& ccx, GroupBy& groupBy, const Aggregates& fresh, GroupsAt place,
                    Groups<Aggregates>& found) {
  if (!MayKeep(groupBy, fresh)) return ScanTimelines(ccx, ccx.work, groupBy, fresh, Gaps::Fill, place, found);
  bool haveAll = false;
  RETURN_IF_FAILED(FindSteps(ccx, groupBy, fresh, found, haveAll));
  if (ccx.Grid().Size() == 1 && haveAll) {
    return groupBy.IsTooMany(found.Size()) ? ZOLT_W_GROUP_LIMIT : Status();
  }
  RETURN_IF_FAILED(MergeOverGrid(ccx, found, place));
  return FillGaps(ccx, groupBy, found);
}

// Each partition would number most of the steps for itself, which is more work than few rows are.
Status ScanStepsWithRows(RequestContext& ccx, GroupBy& groupBy, const Aggregates& fresh, GroupsAt place,
                         Groups<Aggregates>& found) {
  constexpr std::int64_t kFewRows = 1 << 15;
  RowSource rows;
  const bool isPlain = ccx.Grid().Size() == 1 && MayKeep(groupBy, fresh) && !groupBy.keys.back().isCut;
  if (isPlain) RETURN_IF_FAILED(FindRows(ccx, ccx.work, rows));
  if (!rows.file || rows.file->LocalRows() > kFewRows) return ScanGroups(ccx, groupBy, fresh, found, place);
  return Agreed(ccx, [&]() -> Status {
    found = Groups<Aggregates>(groupBy.keys, fresh, 1);
    RETURN_IF_FAILED(ccx.Workers().Run(1, [&](Worker& worker) {
      RowReader reader(rows);
      return AddRows(worker, reader, DealRows(rows, 1).front(), found.partitions.front());
    }));
    return groupBy.IsTooMany(found.Size()) ? ZOLT_W_GROUP_LIMIT : Status();
  });
}

}  // namespace zolt
