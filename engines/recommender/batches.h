// Processes the queries of all processes of a task group in common batches, since each process answers for
// its own items only.
//
//   Batches batches(taskGroup, queries.size(), 1000);
//   while (batches.Next()) {
//     const std::span mine = std::span(queries).subspan(batches.first, batches.size);
//     ...
//   }
#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

#include "scan/task_group.h"

namespace zolt {

// Divides distributed queries into batches that all processes work on at the same time.
class Batches {
 public:
  // To be called by all processes, after they have agreed on a status.
  Batches(const TaskGroup& taskGroup, std::size_t mine, std::size_t itsMost)
      : rank(static_cast<std::size_t>(taskGroup.Rank())), most(itsMost), all(taskGroup.BeginsOf(mine)) {}

  // The same in all processes.
  std::size_t Total() const { return all.back(); }
  bool Next() {
    if (next == all.back()) return false;
    const std::size_t before = next;
    next = std::min(before + most, all.back());
    begins.clear();
    for (const std::size_t begin : all) begins.push_back(std::clamp(begin, before, next) - before);
    size = begins[rank + 1] - begins[rank];
    first = size > 0 ? before + begins[rank] - all[rank] : 0;
    return true;
  }

  std::vector<std::size_t> begins{};  // of each process's queries in the batch, then the end
  std::size_t first = 0, size = 0;    // of this process's queries

 private:
  const std::size_t rank, most;
  const std::vector<std::size_t> all;  // of the queries of each process
  std::size_t next = 0;
};

}  // namespace zolt
