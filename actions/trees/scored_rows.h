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
  Kept,     // unchanged: it has a target, and the client only requests missing ones
  LeftOut,  // a column to copy has a missing value, and the client excludes these
};

struct Scoring {
  const TreeQuery& query;
  const Forest& forest;
  std::vector<const qjVar*> carried{};  // columns to copy into the table
  std::vector<ValueLocation> places{};  // of these columns
  std::optional<ScoringForest> walks{};
  // For our own client, the table has a column for the probability of each class, numbered by its position in
  // the first node.
  bool hasProbabilityColumns = false;

  // `i` is an index in the rows that `walker` has read.
  RowUse PartOf(const SelectedRows& rows, std::size_t i, const LeafFinder& walker) const;

  // Finds the columns of the trees and those to copy in the request's table. Collective.
  Status Prepare(RequestContext& ccx, const TreeDesign& design);
};

void AddProbabilityColumns(const Scoring& scoring, TextView name, RowLayout& layout);

// Writes predictions, or existing targets, into a table. `Say` writes the result of one row, as one or
// several rows of the table.
template <typename Say>
struct TreeScorer {
  const Scoring& scoring;
  Say say;
  LeafFinder walker{*scoring.walks};
  const SelectedRows* rows = nullptr;

  void Read(const SelectedRows& some) { walker.Read(*(rows = &some)); }
  void Write(std::size_t i, ScoredRows& to) {
    const RowUse part = scoring.PartOf(*rows, i, walker);
    if (part != RowUse::LeftOut) say(walker, i, part == RowUse::Kept, to);
  }
};

// The node where a row ends, and whether the prediction is correct.
struct ScoredRow {
  enum Fit : std::int32_t {
    kRight = 0,
    kWrong = 1,
    kUnfounded = -1,  // wrong, and the node had no training rows
    kOpen = -3,       // not a leaf, or no target to compare with
    kMean = -4,       // regression trees: neither right nor wrong
  };

  std::int32_t node;
  std::int32_t fit;
};

struct TreeScore {
  double scored = 0, judged = 0;
  double sum = 0;                 // number of correct rows, or sum of squared errors
  std::vector<ScoredRow> rows{};  // in the process that talks to the client, if requested

  double Error(bool hasMeans) const;
};

// Scores rows with one tree. Collective.
Status ScoreWithTree(RequestContext& ccx, const Scoring& scoring, bool keepsRows, TreeScore& score);
// Creates a table of the rows with their predictions. Collective.
Status MakeTreeTable(RequestContext& ccx, const Scoring& scoring, TemporaryTable& newTable);

struct ForestScore {
  double read = 0;
  double known = 0;     // scored rows with a target
  double answered = 0;  // scored rows, and those with an existing target
  double filled = 0;    // rows whose missing target was predicted
  double wrong = 0;
};
Status ScoreWithForest(RequestContext& ccx, const Scoring& scoring, ForestScore& score);
Status MakeForestTable(RequestContext& ccx, const Scoring& scoring, TemporaryTable& newTable);

}  // namespace zolt
