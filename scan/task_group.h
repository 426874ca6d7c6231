// Distributes independent jobs over the processes of a grid, all of which have the input data. Each process
// runs a contiguous range of the jobs and shares its results with the other processes.
//
//   std::vector<double> errors(candidates.size());
//   TaskGroup tasks(pool, &grid);
//   return tasks.Do([&]() -> Status {
//     const auto validate = [&](std::size_t i) { return CrossValidate(candidates[i], errors[i]); };
//     RETURN_IF_FAILED(tasks.RunJobs(errors.size(), pool.Size(), validate));
//     tasks.ShareResults(errors.size(), std::span(errors), std::identity());
//     return Fit(candidates[IndexOfSmallest(errors)], model);  // the same in all processes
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
#include "scan/chunks.h"
#include "threads/pool.h"

namespace zolt {

class TaskGroup {
 public:
  // Without a grid of several processes this process runs all jobs and no call communicates.
  TaskGroup(ThreadPool& threads, Communicator* processes = nullptr)
      : pool(threads), grid(processes && processes->Size() > 1 ? processes : nullptr) {}
  TaskGroup(const TaskGroup&) = delete;
  TaskGroup& operator=(const TaskGroup&) = delete;

  ThreadPool& Threads() const { return pool; }
  bool IsAlone() const { return !grid; }
  int Rank() const { return grid ? grid->Rank() : 0; }
  int Size() const { return grid ? grid->Size() : 1; }
  bool IsLast() const { return Rank() == Size() - 1; }  // the coordinator, which communicates with clients
  Communicator* Grid() const { return grid; }           // null for a single process

  // Runs a step that calls the functions below. If it fails or throws in one process, the other processes
  // detect this at their next call of Agree and leave the step with the same status.
  template <typename Step>
  Status Do(Step step) const {
    hasEnded = false;
    const Status mine = Attempt(step);
    return hasEnded ? mine : Agree(mine);
  }

  // Returns the status of the first process that failed. All processes must call it.
  Status Agree(Status mine = {}) const {
    if (!grid) return mine;
    const Status ofAll = ReconcileStatus(*grid, mine);
    hasEnded = ofAll.Failed();
    return ofAll;
  }

  // Calls job(i) for each i below `count` in one of the processes, on up to `threads` threads each.
  template <typename Job>
  Status RunJobs(std::size_t count, std::size_t threads, Job job) const {
    const std::size_t begin = BeginOf(Rank(), count), size = BeginOf(Rank() + 1, count) - begin;
    RETURN_IF_FAILED(zolt::RunJobs(pool, size, threads, [&](std::size_t i) { return job(begin + i); }));
    return Agree();
  }
  // Offsets of each process's records if the records of all are concatenated, followed by the total. `mine`
  // is the number of this process's records. Collective, and like BroadcastPlain without a check of the
  // status.
  std::vector<std::size_t> BeginsOf(std::size_t mine) const {
    std::vector<std::size_t> begins{0};
    if (!grid) return begins.push_back(mine), begins;
    for (const std::size_t count : GatherOverGrid(*grid, mine)) begins.push_back(begins.back() + count);
    return begins;
  }
  // Concatenates the records of all processes, for all processes.
  template <typename List>
  Status Gather(List& records) const {
    if (!grid) return {};
    RETURN_IF_FAILED(Agree());
    const std::vector<std::size_t> begins = BeginsOf(records.size());
    List all;
    CheckCapacity(all, begins.back());
    all.resize(begins.back());
    std::ranges::copy(records, all.data() + begins[static_cast<std::size_t>(Rank())]);
    records = std::move(all);
    RETURN_IF_FAILED(Agree());
    ShareRange(std::span(records), begins);
    return {};
  }
  // Broadcasts the values of the last process.
  template <typename Container>
  Status Broadcast(Container& values) const {
    if (!grid) return {};
    RETURN_IF_FAILED(Agree());
    BroadcastWhole(*grid, Size() - 1, values);
    return {};
  }
  // The same if all processes have the same number of values.
  template <typename Value>
  Status BroadcastInPlace(std::span<Value> values) const {
    if (!grid) return {};
    RETURN_IF_FAILED(Agree());
    grid->Broadcast(std::as_writable_bytes(values), Size() - 1);
    return {};
  }
  // Broadcasts a plain value from the last process without a check of the status.
  template <typename Record>
  void BroadcastPlain(Record& record) const {
    if (grid) grid->Broadcast(record, Size() - 1);
  }
  // All-to-all exchange: element i of `out` is sent to process i, which receives it in element `Rank()` of
  // its `in`.
  Status Exchange(std::span<const Communicator::Bytes> out, std::span<const Communicator::Room> in) const {
    RETURN_IF_FAILED(Agree());
    grid->AllToAll(out, in);
    return {};
  }
  // Shares the values of each process, which begin at begins[rank]; the last element is the end.
  template <typename Value>
  void ShareRange(std::span<Value> values, std::span<const std::size_t> begins) const {
    if (grid) ShareRanges(values, [&](int rank) { return begins[static_cast<std::size_t>(rank)]; });
  }
  // Reduce-scatter: sums up the numbers of all processes; each process gets only the sums from begins[rank]
  // on.
  void ReduceScatter(std::span<double> numbers, std::span<const std::size_t> begins) const;
  // Shares the results of all jobs: those of job i begin at `placeOf(i)` and end where those of the next job
  // begin.
  template <typename Value, typename PlaceOf>
  void ShareResults(std::size_t count, std::span<Value> values, PlaceOf placeOf) const {
    if (grid) ShareRanges(values, [&](int rank) { return placeOf(BeginOf(rank, count)); });
  }
  // Merges the records of all processes element by element, with their Merge.
  template <typename Record>
  void Merge(std::span<Record> records) const {
    if (grid) MergeOverGrid(*grid, records);
  }
  // Combines values that are 0 in all processes except the one that has computed them.
  template <typename Value>
  void Combine(std::span<Value> values) const {
    if (grid) CombineOverGrid(*grid, std::as_writable_bytes(values));
  }
  bool AreAll(bool mine) const { return grid ? grid->Minimum(mine) == 1 : mine; }

  // Processes row chunks like the function of this name, each chunk in one of the processes. The result is
  // bit-identical to that of a single process. States to be merged over processes have Numbers(), a span of
  // the same length in each.
  template <typename State, typename Add>
  Status RunChunks(std::size_t chunks, State& total, Add add) const {
    if (!grid) return zolt::RunChunks(pool, chunks, total, add);
    if (chunks == 1) return RunOneChunk(total, add);
    const std::size_t begin = BeginOf(Rank(), chunks), end = BeginOf(Rank() + 1, chunks);
    StateMerger<State> merger(total, chunks);
    if (begin < end) RETURN_IF_FAILED(AddChunks(pool, begin, end, total, merger, add));
    if constexpr (requires { total.Numbers(); }) return MergeChunks(chunks, merger, total);
    return Agree();
  }

  // The first of `count` jobs that a process runs.
  std::size_t BeginOf(int rank, std::size_t count) const {
    return count * static_cast<std::size_t>(rank) / static_cast<std::size_t>(Size());
  }

 private:
  // A single chunk needs no merging.
  template <typename State, typename Add>
  Status RunOneChunk(State& total, Add add) const {
    const int last = Size() - 1;
    if (Rank() == last) RETURN_IF_FAILED(zolt::RunChunks(pool, 1, total, add));
    RETURN_IF_FAILED(Agree());
    if constexpr (requires { total.Numbers(); }) {
      grid->Broadcast(std::as_writable_bytes(total.Numbers()), last);
    }
    return {};
  }
  template <typename State>
  Status MergeChunks(std::size_t chunks, StateMerger<State>& merger, State& total) const {
    auto mine = merger.TakeUnmerged();
    std::vector<std::uint32_t> counts(chunks);
    for (const auto& each : mine) counts[each.chunk] = static_cast<std::uint32_t>(each.count);
    RETURN_IF_FAILED(Agree());
    Combine(std::span(counts));

    const State none = total;
    StateMerger<State> all(total, chunks);
    auto next = mine.begin();
    for (int rank = 0; rank < grid->Size(); ++rank) {
      for (std::size_t chunk = BeginOf(rank, chunks); chunk < BeginOf(rank + 1, chunks); ++chunk) {
        if (counts[chunk] == 0) continue;
        State part = rank == Rank() ? std::move((next++)->part) : none;
        RETURN_IF_FAILED(Agree());  // the allocation has succeeded everywhere
        grid->Broadcast(std::as_writable_bytes(part.Numbers()), rank);
        all.Take(chunk, std::move(part), counts[chunk]);
      }
    }
    return {};
  }

  // Shares the values of each process, which begin at `beginOf(rank)`.
  template <typename Value, typename BeginOf>
  void ShareRanges(std::span<Value> values, BeginOf beginOf) const {
    const auto of = [&](int rank) {
      return std::as_writable_bytes(values.subspan(beginOf(rank), beginOf(rank + 1) - beginOf(rank)));
    };
    std::vector<Communicator::Bytes> out(static_cast<std::size_t>(grid->Size()), of(Rank()));
    std::vector<Communicator::Room> in;
    for (int rank = 0; rank < grid->Size(); ++rank) in.push_back(of(rank));
    const auto mine = static_cast<std::size_t>(Rank());
    out[mine] = in[mine] = {};  // the process has its own values already
    grid->AllToAll(out, in);
  }

  ThreadPool& pool;
  Communicator* const grid;
  mutable bool hasEnded = false;  // whether the step has failed in some process
};

}  // namespace zolt
