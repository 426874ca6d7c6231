// What each process of a team asks, some at a time for all together: each of them answers for its own items.
//
//   Batches batches(team, questions.size(), 1000);
//   while (batches.Next()) {
//     const std::span mine = std::span(questions).subspan(batches.first, batches.size);
//     ...
//   }
#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

#include "scan/team.h"

namespace zolt {

class Batches {
 public:
  // To be called by all, once they have agreed.
  Batches(const Team& team, std::size_t mine, std::size_t itsMost)
      : rank(static_cast<std::size_t>(team.Rank())), most(itsMost), all(team.BeginsOf(mine)) {}

  // These two are the same everywhere.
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

  std::vector<std::size_t> begins{};  // where those of each process begin in the batch, then the end
  std::size_t first = 0, size = 0;    // of this process's questions

 private:
  const std::size_t rank, most;
  const std::vector<std::size_t> all;  // where those of each process begin
  std::size_t next = 0;
};

}  // namespace zolt
