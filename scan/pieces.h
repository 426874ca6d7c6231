// Work on pieces of the rows whose results don't depend on who does which of them. Who has no more takes from
// others: work stealing.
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
  PieceDealer(std::size_t begin, std::size_t end, std::size_t workers) : piles(workers) {
    for (std::size_t i = 0; i < workers; ++i) {
      piles[i].next = begin + (end - begin) * i / workers;
      piles[i].end = begin + (end - begin) * (i + 1) / workers;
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
  // Some pieces that have been merged, from the first one on.
  struct Merged {
    std::size_t piece, count;
    Part part;
  };

  PartMerger(Part& itsTotal, std::size_t pieces)
      : total(itsTotal), parts(pieces), counts(pieces), isMerging(pieces) {}

  void Take(std::size_t piece, Part part, std::size_t count = 1) {
    parts[piece].emplace(std::move(part));
    for (std::size_t distance = count; distance < parts.size(); distance *= 2) {
      const std::size_t left = piece & ~(2 * distance - 1), right = left + distance;
      if (right < parts.size()) {
        counts[piece] = distance;
        // Whoever comes first leaves the work to the other one.
        if (!isMerging[right].exchange(true, std::memory_order_acq_rel)) return;
        parts[left]->Merge(*parts[right]);
        parts[right].reset();
      }
      piece = left;
    }
    total.Merge(*parts.front());  // nobody copies it any more
  }

  // What still waits for pieces that others have, in their order.
  std::vector<Merged> TakeRest() {
    std::vector<Merged> rest;
    for (std::size_t i = 0; i < parts.size(); ++i) {
      if (parts[i]) rest.push_back({i, counts[i], *std::move(parts[i])});
    }
    return rest;
  }

 private:
  Part& total;
  std::vector<std::optional<Part>> parts;
  std::vector<std::size_t> counts;           // of the pieces in the parts that wait
  std::vector<std::atomic<bool>> isMerging;  // by the part that goes
};

// Calls `add(worker, piece, part)` for the pieces from `begin` to `end`, with a copy of `total`, and lets
// them be merged.
template <typename Part, typename Add>
Status AddPieces(WorkerPool& pool, std::size_t begin, std::size_t end, const Part& total,
                 PartMerger<Part>& merger, Add add) {
  const std::size_t workers = std::min(end - begin, pool.Size());
  PieceDealer dealer(begin, end, workers);
  return pool.Run(workers, [&](Worker& worker) -> Status {
    while (const std::optional<std::size_t> piece = dealer.Next(worker.Index())) {
      Part part = total;  // here, where compilers know that nobody else sees it
      if constexpr (requires { part.Begin(worker); }) part.Begin(worker);
      RETURN_IF_FAILED(add(worker, *piece, part));
      if (worker.MustStop()) return {};
      merger.Take(*piece, std::move(part));
    }
    return {};
  });
}

// The same for all pieces, which are merged into `total` afterwards. After a failure it has no meaning.
template <typename Part, typename Add>
Status RunPieces(WorkerPool& pool, std::size_t pieces, Part& total, Add add) {
  PartMerger<Part> merger(total, pieces);
  return AddPieces(pool, 0, pieces, total, merger, add);
}

}  // namespace zolt
