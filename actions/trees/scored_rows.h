// Scores rows with decision trees and random forests.
#pragma once

#include <optional>
#include <vector>

#include "actions/trees/tree_query.h"
#include "engines/new_tables/scored_table.h"
#include "engines/trees/scoring_forest.h"

namespace zolt {

// The treatment of a row.
enum class RowUse {
  Scored,
  TargetKept,  // unchanged: it has a target, and the client only requests missing ones
  Excluded,    // a column to copy has a missing value, and the client excludes these
};

// Trees and the columns to which a request applies them.
struct Scoring {
  const TreeQuery& query;
  const Forest& forest;
  const FlatForest& flatForest;
  std::vector<const qjVar*> carried{};  // columns to copy into the table
  std::vector<ValueLocation> places{};  // of these columns
  std::optional<ScoringForest> scoringForest{};
  // For our own client, the table has a column for the probability of each class, numbered by its position in
  // the first node.
  bool hasProbabilityColumns = false;
  // Also for our own client: if nodes split by a class column, a last column is 1 for rows with a level that
  // the model doesn't know, but needed. They follow the largest branch.
  bool notesUnknown = false;

  RowUse UseOf(const SelectedRows& rows, std::size_t i, bool hasTarget) const;
  // Whether some rows may be excluded from the table.
  RowYield Yield() const {
    return query.Has(QJPLIM_DTREE_PARMS::kSkipMissing) ? RowYield::Any : RowYield::AtLeastOne;
  }

  // Finds the columns of the trees and those to copy in the request's table. Collective.
  Status Prepare(RequestContext& ccx, const TreeDesign& design);
};

// Rows that a thread has read, with the leaves of those to be scored.
struct RowsToScore {
  explicit RowsToScore(const Scoring& itsScoring) : scoring(itsScoring), leafFinder(*scoring.scoringForest) {}

  void Read(const SelectedRows& rows);

  const Scoring& scoring;
  LeafFinder leafFinder;
  std::vector<RowUse> uses;  // by row
};

void AddColumnsForOurClient(const Scoring& scoring, TextView probability, RowLayout& layout);

// Writes predictions, or existing targets, into a table. `WriteRow` writes the result of one row, as one or
// several rows of the table.
template <typename WriteRow>
struct TreeScorer {
  const Scoring& scoring;
  WriteRow writeRow;
  RowsToScore rows{scoring};

  void Read(const SelectedRows& some) { rows.Read(some); }
  void Write(std::size_t i, ScoredRows& to) {
    const RowUse use = rows.uses[i];
    if (use != RowUse::Excluded) writeRow(rows.leafFinder, i, use == RowUse::TargetKept, to);
  }
};

// The node where a row ends, and whether the prediction is correct.
struct ScoredRow {
  enum Fit : std::int32_t {
    kRight = 0,
    kWrong = 1,
    kUnfounded = -1,  // wrong, and the node had no training rows
    kUnknown = -3,    // not a leaf, or no target to compare with
    kMean = -4,       // regression trees: neither right nor wrong
  };

  std::int32_t node;
  std::int32_t fit;
};

// Accuracy of the predictions of a tree.
struct TreeScore {
  double scored = 0, evaluated = 0;
  double sum = 0;                 // number of correct rows, or sum of squared errors
  std::vector<ScoredRow> rows{};  // in the process that talks to the client, if requested

  double Error(bool hasMeans) const;
};

// Scores rows with one tree. Collective.
Status ScoreWithTree(RequestContext& ccx, const Scoring& scoring, bool keepsRows, TreeScore& score);
// Creates a table of the rows with their predictions. Collective.
Status MakeTreeTable(RequestContext& ccx, const Scoring& scoring, TemporaryTable& newTable);

// Numbers of rows by the outcome of their predictions.
struct ForestScore {
  double read = 0;
  double known = 0;      // scored rows with a target
  double predicted = 0;  // scored rows, and those with an existing target
  double filled = 0;     // rows whose missing target was predicted
  double wrong = 0;
};
Status ScoreWithForest(RequestContext& ccx, const Scoring& scoring, ForestScore& score);
Status MakeForestTable(RequestContext& ccx, const Scoring& scoring, TemporaryTable& newTable);

}  // namespace zolt
