// Creates a table with results for each row that a request sees, together with columns of these rows:
//
//   ScoredTable scored(ccx);
//   for (const qjVar* column : query.carried) scored.Carry(*column);
//   scored.layout.AddNumVar(U"_Cluster_");
//   return scored.Make([&](PoolThread&) { return ClusterFinder(clusters); }, made);
//
// Each thread has its own scorer. It gets a batch of rows, and then writes the results for each: usually one
// row of the new table, but it can be several or none.
//
//   struct ClusterFinder {
//     void Read(const SelectedRows& rows);
//     void Write(std::size_t row, ScoredRows& to) { to.Begin(row).Add(clusterOf[row]); }
//   };
//
// An optional Begin(const BlockRowRange& rows) is called for each row chunk. Chunks are always the same.
#pragma once

#include <cstddef>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include "engines/new_tables/copy.h"
#include "request/temporary.h"
#include "tables/columns/row_layout.h"
#include "tables/columns/row_map.h"

namespace zolt {

// Writes the rows of a ScoredTable. Not thread-safe.
class ScoredRows {
 public:
  // Scorers fill the columns that aren't copied.
  ScoredRows(const RowLayout& layout, std::vector<RowMap::Move> moves);

  void Open(const SelectedRows& from, NewRows& to) { rows = &from, made = &to; }
  Status Outcome() const { return status; }
  // For rows that can't be scored.
  void Fail(Status reason) { KeepFirst(status, reason); }

  // Starts an output row with the copied values of this input row.
  ScoredRows& Begin(std::size_t row);
  // Adds the values of the other columns, in order. Texts are truncated or padded with blanks; numbers that
  // aren't added are missing.
  ScoredRows& Add(double value);
  ScoredRows& Add(std::string_view text);

 private:
  struct Field {
    std::size_t offset, length;
  };

  const RowMap map;
  std::vector<Field> fields;
  std::vector<std::byte> nowhere;  // dummy target if there is no memory for a row
  const SelectedRows* rows = nullptr;
  NewRows* made = nullptr;
  std::byte* target = nullptr;
  std::size_t next = 0;
  Status status;
};

class ScoredTable {
 public:
  explicit ScoredTable(RequestContext& request) : ScoredTable(request, request.visible) {}
  // For the rows of another table.
  ScoredTable(RequestContext& request, const VisibleTable& itsVisible) : ccx(request), visible(itsVisible) {}

  // Copies a column, unless that is done already. Returns false if the request may not use the column.
  bool Carry(const qjVar& column);
  // Copies the columns by which the rows are partitioned and ordered. The new table is partitioned and
  // ordered likewise, if the request may use all of them.
  void CopyPartitionColumns();

  RowLayout layout;  // the copied columns and those that scorers fill

  // Collective.
  template <typename NewScorer>
  Status Make(NewScorer newScorer, TemporaryTable& made, RowYield yield = RowYield::Any) const {
    using Scorer = decltype(newScorer(std::declval<PoolThread&>()));
    RETURN_IF_FAILED(Begin(made));
    const auto newMaker = [&](PoolThread& thread) {
      return std::make_unique<Maker<Scorer>>(newScorer(thread), ScoredRows(layout, moves));
    };
    return MakeRows(ccx, visible, *made.table, newMaker, RowDependency::None, yield);
  }

 private:
  template <typename Scorer>
  class Maker final : public RowMaker {
   public:
    Maker(Scorer itsScorer, ScoredRows itsRows) : scorer(std::move(itsScorer)), to(std::move(itsRows)) {}

    Status Begin(const RowSource&, const RowChunk& chunk) override {
      if constexpr (requires { scorer.Begin(chunk.front()); }) scorer.Begin(chunk.front());
      return {};
    }
    Status Make(const SelectedRows& rows, NewRows& made) override {
      scorer.Read(rows);
      to.Open(rows, made);
      for (std::size_t i = 0; i < rows.Size(); ++i) scorer.Write(i, to);
      return to.Outcome();
    }

   private:
    Scorer scorer;
    ScoredRows to;
  };

  Status Begin(TemporaryTable& made) const;

  RequestContext& ccx;
  const VisibleTable& visible;
  std::vector<RowMap::Move> moves;
  bool isPartitioned = false;
};

}  // namespace zolt
