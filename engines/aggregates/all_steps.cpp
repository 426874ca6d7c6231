#include "engines/aggregates/all_steps.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <optional>

#include "engines/aggregates/step_finder.h"

namespace zolt {
namespace {

constexpr std::uint32_t kNoStep = kNoGroup;

// What a worker knows of the lines that it has met.
struct WorkerLines {
  WorkerLines(std::span<const KeyColumn> columns, const Axis& axis) : keys(columns), stepOf(axis) {}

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
    while (!isTooMuch && lines.size() < result.partitions.size()) lines.emplace_back(others);
    while (next < pieces.size() && !isTooMuch) {
      RETURN_IF_FAILED(ReadSome());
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
      std::uint32_t stepsOfRows[SelectedRows::kMost];
      worker.keys.Find(rows, linesOfRows);
      const std::size_t count = worker.keys.Size();
      if (pass.IsTooMuch(count)) return;
      if (worker.partitionOf.size() < count) worker.Grow();
      rows.Gather(pass.time.place, times);
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        const double step = linesOfRows[i] == kNoGroup ? kMissing : worker.stepOf(times[i]);
        if (step < 0 || step >= static_cast<double>(pass.steps)) return void(pass.isTooMuch = true);
        stepsOfRows[i] = IsMissing(step) ? kNoStep : static_cast<std::uint32_t>(step);
        if (stepsOfRows[i] == kNoStep) continue;
        std::uint16_t& partition = worker.partitionOf[linesOfRows[i]];
        if (partition == kNoPartition) {
          partition = static_cast<std::uint16_t>(worker.keys.PartitionOf(linesOfRows[i], pass.lines.size()));
        }
      }
      pass.keepsRows ? Keep(rows, linesOfRows, stepsOfRows) : AddUp(rows, linesOfRows, stepsOfRows, count);
    }

   private:
    void AddUp(const SelectedRows& rows, std::uint32_t* linesOfRows, const std::uint32_t* stepsOfRows,
               std::size_t count) {
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        linesOfRows[i] = stepsOfRows[i] == kNoStep ? kNoGroup : pass.PlaceOf(linesOfRows[i], stepsOfRows[i]);
      }
      piece.lineCount = count;
      piece.parts.Grow(count * pass.steps);
      piece.parts.Add(rows, linesOfRows);
    }

    void Keep(const SelectedRows& rows, const std::uint32_t* linesOfRows, const std::uint32_t* stepsOfRows) {
      const std::size_t stride = pass.Stride();
      std::vector<char>& lost = piece.worker->lost;
      lost.resize(stride);
      const std::uint16_t* const partitionOf = piece.worker->partitionOf.data();
      char* places[SelectedRows::kMost];
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        const KeptStep step{linesOfRows[i], stepsOfRows[i]};
        places[i] = step.step == kNoStep ? lost.data() : piece.kept[partitionOf[step.line]].Add(stride);
        std::memcpy(places[i], &step, sizeof step);
        places[i] += sizeof step;
      }
      pass.fresh.Keep(rows, places);
    }
  };

  std::uint32_t PlaceOf(std::uint32_t line, std::uint32_t step) const {
    return static_cast<std::uint32_t>(line * steps + step);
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
    for (const Share& piece : pieces) rowCount += RowsIn(piece);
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

  // The next pieces, as many as may wait.
  Status ReadSome() {
    const std::size_t first = next, end = pieces.size();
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
    WorkerLines& mine = workers.Of(worker, others, *time.axis);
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
    std::uint32_t& number = worker.numbers[line];
    if (number != kNoGroup) return number;
    const std::size_t before = partition.Size();
    number = partition.Take(worker.keys, line);
    if (partition.Size() > before) (void)IsTooMuch(++lineCount);
    return number;
  }

  void MergeInto(Aggregates& parts, std::size_t partition, Piece& piece) {
    GroupKeys& keys = lines[partition];
    WorkerLines& worker = *piece.worker;
    if (keepsRows) {
      return std::exchange(piece.kept[partition], {}).ForEach([&](const char* rows, std::size_t bytes) {
        AddKept(parts, keys, worker, rows, bytes);
      });
    }
    Effort effort;
    for (std::uint32_t line = 0; line < piece.lineCount; ++line) {
      if (worker.partitionOf[line] != partition) continue;
      const std::uint32_t mine = PlaceOf(LineIn(keys, worker, line), 0), theirs = PlaceOf(line, 0);
      if (isTooMuch) return;
      parts.Grow(keys.Size() * steps);
      for (std::uint32_t i = 0; i < steps; ++i) {
        effort.Spend(5);
        parts.Merge(mine + i, piece.parts, theirs + i);
      }
    }
  }

  void AddKept(Aggregates& parts, GroupKeys& keys, WorkerLines& worker, const char* row, std::size_t bytes) {
    const std::size_t stride = Stride();
    std::uint32_t places[SelectedRows::kMost];
    for (std::size_t left = bytes / stride, many; left > 0; left -= many) {
      many = std::min(left, SelectedRows::kMost);
      KeptStep step{};
      for (std::size_t i = 0; i < many; ++i) {
        std::memcpy(&step, row + i * stride, sizeof step);
        places[i] = PlaceOf(LineIn(keys, worker, step.line), step.step);
      }
      if (isTooMuch) return;
      parts.Grow(keys.Size() * steps);
      parts.AddKept(row + sizeof step, stride, {places, many});
      row += many * stride;
    }
  }

  // The groups of a partition have the same places as the steps of its lines.
  Status NameGroups(Groups<Aggregates>& result) {
    constexpr std::size_t kWorthNaming = 1024;  // steps
    return RunJobs(pool, lines.size(), lineCount * steps / kWorthNaming, [&](std::size_t partition) {
      const GroupKeys& keys = lines[partition];
      auto& [groups, parts] = result.partitions[partition];
      Effort effort;
      for (std::uint32_t line = 0; line < keys.Size(); ++line) {
        std::vector<std::byte> key;
        keys.Save(line, key);
        for (int i = 0; i < 2; ++i) Append(key, 0.0);  // the first step as a level, and as its value
        std::span<const std::byte> rest = key;
        const std::uint32_t first = groups.Load(rest);
        for (std::uint32_t step = 1; step < steps; ++step) {
          effort.Spend(20);
          (void)groups.AtStep(first, step);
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
  std::vector<GroupKeys> lines;  // by partition
  std::vector<std::optional<Piece>> found;
  std::atomic<std::size_t> next = 0;       // piece
  std::atomic<std::size_t> waiting = 0;    // bytes
  std::atomic<std::size_t> lineCount = 0;  // in all partitions
  std::atomic<bool> isTooMuch = false;
};

// Those of this process.
Status FindSteps(RequestContext& ccx, const GroupBy& groupBy, const Aggregates& fresh,
                 Groups<Aggregates>& found, bool& haveAll) {
  const std::size_t partitions = PartitionCount(ccx.Grid());
  RowSource rows;
  RETURN_IF_FAILED(FindRows(ccx, ccx.work, rows));
  found = Groups<Aggregates>(groupBy.keys, fresh, partitions);
  RETURN_IF_FAILED(StepPass(ccx.Workers(), rows, groupBy.keys, fresh).Run(found, haveAll));
  if (haveAll) return {};
  found = Groups<Aggregates>(groupBy.keys, fresh, partitions);
  std::vector<bool> crowded(groupBy.keys.size());
  return FindGroups(ccx, ccx.work, groupBy, fresh, found, crowded);
}

}  // namespace

bool MayKeepSteps(const GroupBy& groupBy, const Aggregates& fresh) {
  return fresh.MayKeepRows() && !groupBy.chosen && groupBy.mergeLimit == 0;
}

Status ScanAllSteps(RequestContext& ccx, GroupBy& groupBy, const Aggregates& fresh, GroupsAt place,
                    Groups<Aggregates>& found) {
  if (!MayKeepSteps(groupBy, fresh))
    return ScanTimelines(ccx, ccx.work, groupBy, fresh, Gaps::Fill, place, found);
  bool haveAll = false;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return FindSteps(ccx, groupBy, fresh, found, haveAll); }));
  if (ccx.Grid().Size() == 1 && haveAll) {
    return groupBy.IsTooMany(found.Size()) ? ZOLT_W_GROUP_LIMIT : Status();
  }
  RETURN_IF_FAILED(MergeOverGrid(ccx, found, place));
  return FillGaps(ccx, groupBy, found);
}

}  // namespace zolt
