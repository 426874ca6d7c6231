// Jobs that the processes of a grid do together when each has all that these need. A process does some that
// follow each other, and what it finds goes to the others.
//
//   Team team(pool, &grid);
//   return team.Do([&]() -> Status {
//     const auto find = [&](std::size_t job) { return found[job] = ..., Status(); };
//     RETURN_IF_FAILED(team.RunJobs(found.size(), found.size(), find));
//     team.Share(found.size(), std::span(found), std::identity());
//     ...
//   });
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "host/api/interruption.h"
#include "runtime/process/agree.h"
#include "scan/pieces.h"
#include "workers/pool.h"

namespace zolt {

class Team {
 public:
  // Without others this process does all jobs, and nothing below waits for anybody.
  Team(WorkerPool& workers, Communicator* processes = nullptr)
      : pool(workers), grid(processes && processes->Size() > 1 ? processes : nullptr) {}
  Team(const Team&) = delete;
  Team& operator=(const Team&) = delete;

  WorkerPool& Workers() const { return pool; }
  bool IsAlone() const { return !grid; }
  int Rank() const { return grid ? grid->Rank() : 0; }
  int Size() const { return grid ? grid->Size() : 1; }
  bool IsLast() const { return Rank() == Size() - 1; }  // this one talks to clients
  Communicator* Grid() const { return grid; }           // null without others

  // Runs a step that calls what follows. It may fail or throw anywhere in one process: the others hear of it
  // where they next agree, and leave the step with the same status.
  template <typename Step>
  Status Do(Step step) const {
    hasEnded = false;
    const Status mine = Attempt(step);
    return hasEnded ? mine : Agree(mine);
  }

  // Whoever comes here has not failed so far, and goes on if that is true of all.
  Status Agree(Status mine = {}) const {
    if (!grid) return mine;
    const Status ofAll = ReconcileStatus(*grid, mine);
    hasEnded = ofAll.Failed();
    return ofAll;
  }

  // Calls job(i) for each i below `count`, in one process each, on as many workers as are worth their while.
  template <typename Job>
  Status RunJobs(std::size_t count, std::size_t workers, Job job) const {
    const std::size_t begin = BeginOf(Rank(), count), size = BeginOf(Rank() + 1, count) - begin;
    RETURN_IF_FAILED(zolt::RunJobs(pool, size, workers, [&](std::size_t i) { return job(begin + i); }));
    return Agree();
  }
  // Where those of each process begin when so many of each lie one after the other, then the end. To be
  // called by all, as TellLittle.
  std::vector<std::size_t> BeginsOf(std::size_t mine) const {
    std::vector<std::size_t> begins{0};
    if (!grid) return begins.push_back(mine), begins;
    for (const std::size_t count : GatherOverGrid(*grid, mine)) begins.push_back(begins.back() + count);
    return begins;
  }
  // What each process has, one after the other, for all.
  template <typename List>
  Status Gather(List& records) const {
    if (!grid) return {};
    RETURN_IF_FAILED(Agree());
    const std::vector<std::size_t> begins = BeginsOf(records.size());
    List all;
    AskForRoom(all, begins.back());
    all.resize(begins.back());
    std::ranges::copy(records, all.data() + begins[static_cast<std::size_t>(Rank())]);
    records = std::move(all);
    RETURN_IF_FAILED(Agree());
    ShareFrom(std::span(records), begins);
    return {};
  }
  // What the last process has, for all.
  template <typename Container>
  Status Tell(Container& values) const {
    if (!grid) return {};
    RETURN_IF_FAILED(Agree());
    BroadcastWhole(*grid, Size() - 1, values);
    return {};
  }
  // The same for as many values as the others have room for.
  template <typename Value>
  Status TellInPlace(std::span<Value> values) const {
    if (!grid) return {};
    RETURN_IF_FAILED(Agree());
    grid->Broadcast(std::as_writable_bytes(values), Size() - 1);
    return {};
  }
  // The same for a plain value, of which all wait to hear: nobody has to agree.
  template <typename Record>
  void TellLittle(Record& record) const {
    if (grid) grid->Broadcast(record, Size() - 1);
  }
  // Part i of `out` goes to process i, into part `Rank()` of its `in`.
  Status Exchange(std::span<const Communicator::Bytes> out, std::span<const Communicator::Room> in) const {
    RETURN_IF_FAILED(Agree());
    grid->AllToAll(out, in);
    return {};
  }
  // From begins[rank] on lie the values of a process, and behind those of the last one the end.
  template <typename Value>
  void ShareFrom(std::span<Value> values, std::span<const std::size_t> begins) const {
    if (grid) ShareRanges(values, [&](int rank) { return begins[static_cast<std::size_t>(rank)]; });
  }
  // Adds numbers up where they are wanted: with the same begins, each process gets its own sums and no
  // others.
  void AddFrom(std::span<double> numbers, std::span<const std::size_t> begins) const;
  // Gives all what the jobs have found: from `placeOf(i)` on lies what job i has, up to that of the next one.
  template <typename Value, typename PlaceOf>
  void Share(std::size_t count, std::span<Value> values, PlaceOf placeOf) const {
    if (grid) ShareRanges(values, [&](int rank) { return placeOf(BeginOf(rank, count)); });
  }
  // Values whose Merge joins what the processes have found.
  template <typename Record>
  void Merge(std::span<Record> records) const {
    if (grid) MergeOverGrid(*grid, records);
  }
  // For values that are 0 but in the process that has found them.
  template <typename Value>
  void Unite(std::span<Value> values) const {
    if (grid) UniteOverGrid(*grid, std::as_writable_bytes(values));
  }
  bool AreAll(bool mine) const { return grid ? grid->Minimum(mine) == 1 : mine; }

  // As one process does it, to the last bit. What is to be merged has Numbers(), a span of as many in each.
  template <typename Part, typename Add>
  Status RunPieces(std::size_t pieces, Part& total, Add add) const {
    if (!grid) return zolt::RunPieces(pool, pieces, total, add);
    if (pieces == 1) return RunOnePiece(total, add);
    const std::size_t begin = BeginOf(Rank(), pieces), end = BeginOf(Rank() + 1, pieces);
    PartMerger<Part> merger(total, pieces);
    if (begin < end) RETURN_IF_FAILED(AddPieces(pool, begin, end, total, merger, add));
    if constexpr (requires { total.Numbers(); }) return MergePieces(pieces, merger, total);
    return Agree();
  }

  // Which of so many jobs is the first one of a process.
  std::size_t BeginOf(int rank, std::size_t count) const {
    return count * static_cast<std::size_t>(rank) / static_cast<std::size_t>(Size());
  }

 private:
  // There is nobody to merge it with.
  template <typename Part, typename Add>
  Status RunOnePiece(Part& total, Add add) const {
    const int last = Size() - 1;
    if (Rank() == last) RETURN_IF_FAILED(zolt::RunPieces(pool, 1, total, add));
    RETURN_IF_FAILED(Agree());
    if constexpr (requires { total.Numbers(); }) {
      grid->Broadcast(std::as_writable_bytes(total.Numbers()), last);
    }
    return {};
  }
  template <typename Part>
  Status MergePieces(std::size_t pieces, PartMerger<Part>& merger, Part& total) const {
    auto mine = merger.TakeRest();
    std::vector<std::uint32_t> counts(pieces);
    for (const auto& each : mine) counts[each.piece] = static_cast<std::uint32_t>(each.count);
    RETURN_IF_FAILED(Agree());
    Unite(std::span(counts));

    const Part none = total;
    PartMerger<Part> all(total, pieces);
    auto next = mine.begin();
    for (int rank = 0; rank < grid->Size(); ++rank) {
      for (std::size_t piece = BeginOf(rank, pieces); piece < BeginOf(rank + 1, pieces); ++piece) {
        if (counts[piece] == 0) continue;
        Part part = rank == Rank() ? std::move((next++)->part) : none;
        RETURN_IF_FAILED(Agree());  // there is room for it
        grid->Broadcast(std::as_writable_bytes(part.Numbers()), rank);
        all.Take(piece, std::move(part), counts[piece]);
      }
    }
    return {};
  }

  // From `beginOf(rank)` on lie the values of a process.
  template <typename Value, typename BeginOf>
  void ShareRanges(std::span<Value> values, BeginOf beginOf) const {
    const auto of = [&](int rank) {
      return std::as_writable_bytes(values.subspan(beginOf(rank), beginOf(rank + 1) - beginOf(rank)));
    };
    std::vector<Communicator::Bytes> out(static_cast<std::size_t>(grid->Size()), of(Rank()));
    std::vector<Communicator::Room> in;
    for (int rank = 0; rank < grid->Size(); ++rank) in.push_back(of(rank));
    const auto mine = static_cast<std::size_t>(Rank());
    out[mine] = in[mine] = {};  // it lies there already
    grid->AllToAll(out, in);
  }

  WorkerPool& pool;
  Communicator* const grid;
  mutable bool hasEnded = false;  // for all
};

}  // namespace zolt
