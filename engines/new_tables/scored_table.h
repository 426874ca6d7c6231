// A new table of what an engine says of the rows that a request sees, beside columns of these rows:
//
//   ScoredTable scored(ccx);
//   for (const qjVar* column : question.carried) scored.Carry(*column);
//   scored.layout.AddNumVar(U"_Cluster_");
//   return scored.Make([&](Worker&) { return ClusterFinder(clusters); }, made);
//
// Each worker has a scorer of its own. It is shown some rows at a time, and then says what it has to say of
// each: usually in one row of the new table, but it may be several or none.
//
//   struct ClusterFinder {
//     void Read(const SelectedRows& rows);
//     void Write(std::size_t row, ScoredRows& to) { to.Begin(row).Add(clusterOf[row]); }
//   };
//
// With Begin(const RowRun& rows) it hears of each piece of the rows, which are always the same ones.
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

// Writes rows for one worker.
class ScoredRows {
 public:
  // Scorers fill the columns that no value is carried to.
  ScoredRows(const RowLayout& layout, std::vector<RowMap::Move> moves);

  void Open(const SelectedRows& from, NewRows& to) { rows = &from, made = &to; }
  Status Outcome() const { return status; }
  // For a row that can't be scored.
  void Fail(Status reason) { KeepFirst(status, reason); }

  // Begins a row with the carried values of this one.
  ScoredRows& Begin(std::size_t row);
  // The values of the other columns, in their order. Texts are cut or padded with blanks; numbers that don't
  // come are missing.
  ScoredRows& Add(double value);
  ScoredRows& Add(std::string_view text);

 private:
  struct Field {
    std::size_t offset, length;
  };

  const RowMap map;
  std::vector<Field> fields;
  std::vector<std::byte> nowhere;  // for rows that find no room
  const SelectedRows* rows = nullptr;
  NewRows* made = nullptr;
  std::byte* target = nullptr;
  std::size_t next = 0;
  Status status;
};

class ScoredTable {
 public:
  explicit ScoredTable(RequestContext& request) : ScoredTable(request, request.work) {}
  // Of the rows of another table.
  ScoredTable(RequestContext& request, const Work& itsWork) : ccx(request), work(itsWork) {}

  // Nothing happens to a column that is there already. False for one that the request may not use.
  bool Carry(const qjVar& column);
  // Carries the columns by which the rows are partitioned and ordered, and so the new table is, too, if the
  // request may use all of them.
  void CarryPartitions();

  RowLayout layout;  // of the carried columns and of those that scorers fill

  // Collective.
  template <typename NewScorer>
  Status Make(NewScorer newScorer, TemporaryTable& made) const {
    using Scorer = decltype(newScorer(std::declval<Worker&>()));
    RETURN_IF_FAILED(Begin(made));
    return MakeRows(ccx, work, *made.table, [&](Worker& worker) {
      return std::make_unique<Maker<Scorer>>(newScorer(worker), ScoredRows(layout, moves));
    });
  }

 private:
  template <typename Scorer>
  class Maker final : public RowMaker {
   public:
    Maker(Scorer itsScorer, ScoredRows itsRows) : scorer(std::move(itsScorer)), to(std::move(itsRows)) {}

    Status Begin(const RowSource&, const Share& share) override {
      if constexpr (requires { scorer.Begin(share.front()); }) scorer.Begin(share.front());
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
  const Work& work;
  std::vector<RowMap::Move> moves;
  bool isPartitioned = false;
};

}  // namespace zolt
