// Work on pieces of the rows whose results don't depend on who does which of them.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <optional>
#include <utility>
#include <vector>

#include "workers/pool.h"

namespace zolt {

// Deals pieces to the workers of a pass. Everyone begins with the same ones each time, which its processor
// may still know, and helps the others when those are done.
class PieceDealer {
 public:
  PieceDealer(std::size_t pieces, std::size_t workers) : piles(workers) {
    for (std::size_t i = 0; i < workers; ++i) {
      piles[i].next = pieces * i / workers;
      piles[i].end = pieces * (i + 1) / workers;
    }
  }

  std::optional<std::size_t> Next(std::size_t worker) {
    for (std::size_t i = 0; i < piles.size(); ++i) {
      Pile& pile = piles[(worker + i) % piles.size()];
      if (pile.next.load(std::memory_order_relaxed) >= pile.end) continue;
      const std::size_t piece = pile.next++;
      if (piece < pile.end) return piece;
    }
    return {};
  }

 private:
  struct alignas(64) Pile {  // a cache line of its own
    std::atomic<std::size_t> next = 0;
    std::size_t end = 0;
  };
  std::vector<Pile> piles;
};

// Merges what was found in each piece with its neighbours as soon as these are there. Who merges with whom
// depends on the number of pieces alone, and so does every rounding.
template <typename Part>
class PartMerger {
 public:
  PartMerger(Part& itsTotal, std::size_t pieces) : total(itsTotal), parts(pieces), isMerging(pieces) {}

  void Take(std::size_t piece, Part part) {
    parts[piece].emplace(std::move(part));
    for (std::size_t distance = 1; distance < parts.size(); distance *= 2) {
      const std::size_t left = piece & ~(2 * distance - 1), right = left + distance;
      if (right < parts.size()) {
        // Whoever comes first leaves the work to the other one.
        if (!isMerging[right].exchange(true, std::memory_order_acq_rel)) return;
        parts[left]->Merge(*parts[right]);
        parts[right].reset();
      }
      piece = left;
    }
    total.Merge(*parts.front());  // nobody copies it any more
  }

 private:
  Part& total;
  std::vector<std::optional<Part>> parts;
  std::vector<std::atomic<bool>> isMerging;  // by the part that goes
};

// Calls `add(worker, piece, part)` for each piece, with a copy of `total` that is merged into it afterwards.
// After a failure `total` has no meaning.
template <typename Part, typename Add>
Status RunPieces(WorkerPool& pool, std::size_t pieces, Part& total, Add add) {
  const std::size_t workers = std::min(pieces, pool.Size());
  PieceDealer dealer(pieces, workers);
  PartMerger<Part> merger(total, pieces);
  return pool.Run(workers, [&](Worker& worker) -> Status {
    while (const std::optional<std::size_t> piece = dealer.Next(worker.Index())) {
      Part part = std::as_const(total);  // here, where compilers know that nobody else sees it
      if constexpr (requires { part.Begin(worker); }) part.Begin(worker);
      RETURN_IF_FAILED(add(worker, *piece, part));
      if (worker.MustStop()) return {};
      merger.Take(*piece, std::move(part));
    }
    return {};
  });
}

}  // namespace zolt
