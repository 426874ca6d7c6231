/*
 * Weights terms by how strongly they point to a single level of a target column. FindLevels scans
 * the rows, gives the levels found by separate threads common numbers, and keeps the level of each
 * local text and the number of texts per level. Count needs both: it turns parsed texts into
 * triples of term, level and number of texts, and exchanges them between the processes. Weigh
 * builds a sparse matrix from the triples of the preceding Count calls and takes the largest score
 * of each term.
 */
#include "engines/texts/target_weights.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numeric>

#include "request/columns.h"

namespace zolt {
namespace {

// Finds the target's level in each row.
struct LevelsPass {
  // A level's number is at first only valid in the thread that found it, so each run of levels
  // keeps that thread's index.
  struct Chunk {
    std::size_t thread;
    std::vector<std::uint32_t> levels;
  };
  const KeyColumn* column;
  SharedKeys* keys;
  PerThread<ColumnKeys>* finders;
  ColumnKeys* finder = nullptr;
  TextKeys* known = nullptr;
  std::vector<Chunk> chunks{};

  void Begin(PoolThread& thread) {
    finder = &finders->Of(thread, *column);
    known = &keys->Of(thread);
    chunks.assign(1, {thread.Index(), {}});
  }
  void Add(const SelectedRows& rows) {
    std::uint32_t found[SelectedRows::kMost];
    finder->Find(rows, *known, found);
    chunks.back().levels.insert(chunks.back().levels.end(), found, found + rows.Size());
  }
  void Merge(LevelsPass& other) { std::ranges::move(other.chunks, std::back_inserter(chunks)); }
};

}  // namespace

Status TargetWeights::FindLevels(const qjVar& target) {
  KeyColumn column{PlaceOf(target)};
  if (column.place.isText) column.width = static_cast<std::size_t>(target.length);
  SharedKeys keys(ccx.Threads());
  PerThread<ColumnKeys> finders(ccx.Threads());
  LevelsPass pass{&column, &keys, &finders};
  RETURN_IF_FAILED(RowScan(ccx).Run(pass));
  RETURN_IF_FAILED(keys.Agree(ccx.Grid()));
  std::vector<double> counts(keys.All().Size());
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    for (const LevelsPass::Chunk& chunk : pass.chunks) {
      for (const std::uint32_t level : chunk.levels) {
        // Translates the thread's number into the common one. Missing levels are stored as well,
        // since Count takes one entry of `levels` for each text.
        levels.push_back(level == TextKeys::kNone ? level : keys.NumbersOf(chunk.thread)[level]);
        if (levels.back() != TextKeys::kNone) ++counts[levels.back()];
      }
    }
    return Status();
  }));
  AddOverGrid(ccx.Grid(), counts);
  levelCounts.assign(counts.begin(), counts.end());
  return {};
}

Status TargetWeights::Count(const ParsedTexts& texts, const Terms& terms, Counted which) {
  using TermsOfText = std::span<const ParsedTexts::Entry>;
  std::vector<Entry> mine;
  const Status status = Agreed(ccx, [&]() -> Status {
    std::vector<std::vector<TermsOfText>> byLevel(levelCounts.size());
    std::size_t next = 0;
    texts.ForEachText([&](const TermsOfText& text) {
      // Advances for texts without a level, too; otherwise the later texts would get the levels of
      // their neighbours.
      const std::uint32_t level = levels[next++];
      if (level != TextKeys::kNone) byLevel[level].push_back(text);
    });
    std::vector<std::vector<Entry>> ofLevels(byLevel.size());
    const auto count = [&](std::size_t level) {
      std::vector<std::uint32_t> all;
      for (const TermsOfText& text : byLevel[level]) {
        CheckCapacity(all, all.size() + text.size());
        for (const ParsedTexts::Entry& entry : text) {
          if (terms.IsRoot(entry.term) == (which == Counted::Roots)) all.push_back(entry.term);
        }
      }
      std::ranges::sort(all);
      for (const std::uint32_t term : all) {
        std::vector<Entry>& its = ofLevels[level];
        // After sorting, equal terms are neighbours, so a new triple starts only where the term
        // changes: 3, 3, 7 become term 3 with value 2 and term 7 with value 1.
        if (its.empty() || its.back().row != term)
          its.push_back({term, static_cast<std::uint32_t>(level), 0});
        ++its.back().value;
      }
      return Status();
    };
    RETURN_IF_FAILED(RunJobs(ccx.Threads(), byLevel.size(), byLevel.size(), count));
    for (const std::vector<Entry>& its : ofLevels) mine.insert(mine.end(), its.begin(), its.end());
    return {};
  });
  RETURN_IF_FAILED(status);
  for (int rank = 0; rank < ccx.Grid().Size(); ++rank) {
    // Appends one vector per rank and call, so the triples of forms and those of roots stay side
    // by side until Weigh reads them.
    std::vector<Entry>& its = found.emplace_back();
    if (rank == ccx.Grid().Rank()) its = std::move(mine);
    BroadcastWhole(ccx.Grid(), rank, its);
  }
  return {};
}

Status TargetWeights::Weigh(Terms& terms) {
  const auto count = static_cast<std::uint32_t>(levelCounts.size());
  return Agreed(ccx, [&]() -> Status {
    terms.weights.assign(terms.Size(), count < 2 ? 1 : 0);
    if (count < 2) return {};  // nothing to distinguish
    SparseMatrix<std::uint32_t> texts;
    RETURN_IF_FAILED(texts.Make(ccx.Threads(), found, terms.Size(), count));
    const auto all =
        static_cast<double>(std::accumulate(levelCounts.begin(), levelCounts.end(), std::uint64_t{0}));
    return texts.ForEachRow(ccx.Threads(), [&](std::uint32_t term, const SparseRow<std::uint32_t>& row) {
      const double ofTerm = std::accumulate(row.values.begin(), row.values.end(), 0.0);
      for (std::size_t i = 0; i < row.columns.size(); ++i) {
        const auto ofLevel = static_cast<double>(levelCounts[row.columns[i]]);
        // Starting from 0, the maximum drops negative scores. For 100 texts, 20 of them in the
        // level, and a term in 10 texts, 8 of them in the level, the score is log10(100 * 8 / (20
        // * 10)) = log10(4), about 0.6.
        terms.weights[term] =
            std::max(terms.weights[term], std::log10(all * row.values[i] / (ofLevel * ofTerm)));
      }
    });
  });
}

}  // namespace zolt
