// What trees say about the rows that a request sees.
#pragma once

#include <optional>
#include <vector>

#include "actions/trees/tree_question.h"
#include "engines/new_tables/scored_table.h"
#include "engines/trees/tree_walks.h"

namespace zolt {

// What becomes of a row.
enum class RowPart {
  Scored,
  Kept,     // as it is: the client asks for missing targets alone, and it has one
  LeftOut,  // it lacks a value to be carried into a table, where missing values are unwanted
};

struct Scoring {
  const TreeQuestion& question;
  const Forest& forest;
  std::vector<const qjVar*> carried{};  // into a table
  std::vector<ValuePlace> places{};     // of these
  std::optional<TreeWalks> walks{};
  // For our own client classes have columns for their shares, named by their places in the first node.
  bool hasShareColumns = false;

  // Of a row among those that `walker` has read.
  RowPart PartOf(const SelectedRows& rows, std::size_t i, const TreeWalker& walker) const;

  // Finds the columns of the trees, and those that are carried, in the request's table. Collective.
  Status Prepare(RequestContext& ccx, const TreeDesign& design);
};

void AddShareColumns(const Scoring& scoring, TextView name, RowLayout& layout);

// Writes what trees say about rows, or the targets that these keep, into a table. `Say` does that for one
// row, in which it may begin one or several of the table.
template <typename Say>
struct TreeScorer {
  const Scoring& scoring;
  Say say;
  TreeWalker walker{*scoring.walks};
  const SelectedRows* rows = nullptr;

  void Read(const SelectedRows& some) { walker.Read(*(rows = &some)); }
  void Write(std::size_t i, ScoredRows& to) {
    const RowPart part = scoring.PartOf(*rows, i, walker);
    if (part != RowPart::LeftOut) say(walker, i, part == RowPart::Kept, to);
  }
};

// Rows by the node where they end, and how well it fits them.
struct ScoredRow {
  enum Fit : std::int32_t {
    kRight = 0,
    kWrong = 1,
    kUnfounded = -1,  // wrong, and no row was there when the tree grew
    kOpen = -3,       // no leaf, or no target to compare with
    kMean = -4,       // there is no right or wrong
  };

  std::int32_t node;
  std::int32_t fit;
};

struct TreeScore {
  double scored = 0, judged = 0;
  double sum = 0;                 // of the rows that are right, or of the squares of the errors
  std::vector<ScoredRow> rows{};  // where the client is talked to, if they are wanted

  double Error(bool hasMeans) const;
};

// With one tree. Collective.
Status ScoreWithTree(RequestContext& ccx, const Scoring& scoring, bool keepsRows, TreeScore& score);
// The same rows with what the tree says of each, as a table. Collective.
Status MakeTreeTable(RequestContext& ccx, const Scoring& scoring, TemporaryTable& made);

struct ForestScore {
  double read = 0;
  double known = 0;     // rows with a target that were judged
  double answered = 0;  // or had their target already
  double filled = 0;    // rows without a target that got an answer
  double wrong = 0;
};
Status ScoreWithForest(RequestContext& ccx, const Scoring& scoring, ForestScore& score);
Status MakeForestTable(RequestContext& ccx, const Scoring& scoring, TemporaryTable& made);

}  // namespace zolt
