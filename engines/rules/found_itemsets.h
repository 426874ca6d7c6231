// Frequent itemsets and association rules of a request, and the tables that list them.
#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <vector>

#include "engines/rules/question.h"
#include "host/api/results.h"
#include "request/temporary.h"

namespace zolt {

// Number of results and size of the largest one.
struct Listed {
  std::int64_t count = 0;
  std::uint32_t largest = 0;
};

enum ListTable { kItemsets, kRules, kSequences, kScored, kKeptTables };

struct ArmAnswer {
  Listed itemsets, rules, sequences;
  std::vector<TemporaryTable> kept{kKeptTables};
};

// The frequent itemsets of a request, and the filters that select those to report.
class FoundItemsets {
 public:
  FoundItemsets(const ArmQuestion& itsQuestion, const Baskets& itsBaskets)
      : question(itsQuestion), baskets(itsBaskets) {}

  // This and the functions below are collective.
  Status Find(RequestContext& ccx);
  Status List(RequestContext& ccx, ArmAnswer& answer) const;
  Status ListRules(RequestContext& ccx, ArmAnswer& answer) const;

  bool IsReported(Itemset set) const;

  Itemsets sets;

 private:
  std::uint32_t LargestReported() const;
  bool HasWantedItem(Itemset set) const;

  const ArmQuestion& question;
  const Baskets& baskets;
  double least = 1, below = kMissing;  // bounds for the counts that are reported
};

// Writes items or transactions into columns of a new table.
class KeyWriter {
 public:
  KeyWriter(const KeyedColumn& itsColumn, const SharedKeys& itsKeys) : its(itsColumn), keys(itsKeys.All()) {}

  void AddColumn(RowLayout& layout) const;
  // Adds a column with a numbered name: product1, product2 and so on. Names are truncated to leave space for
  // as many digits as `last` has.
  void AddColumn(RowLayout& layout, std::size_t number, std::size_t last) const;

  void Write(std::uint32_t key, RowWriter& row) const;
  void WriteNone(RowWriter& row) const;
  // Fixed width, so that a concatenation of texts can be split again.
  std::size_t Width() const { return its.Width(); }
  void Append(std::uint32_t key, std::string& text) const;

 private:
  void AddColumn(RowLayout& layout, const qjVar& column) const;

  const KeyedColumn& its;
  const TextKeys& keys;
};

// Some of the sets or sequences of one size, which one thread lists.
struct SizedPiece {
  std::uint32_t size, begin, end;
};
// `count` returns the number of sets of a size.
std::vector<SizedPiece> CutBySize(std::uint32_t smallest, std::uint32_t largest,
                                  const std::function<std::size_t(std::uint32_t size)>& count);
// Atomically sets `largest` to the maximum of both.
void KeepLargest(std::atomic<std::uint32_t>& largest, std::uint32_t next);

// Creates the rows of a table in chunks, on all threads of all processes. Each process stores the rows that
// it has created. If the chunks are the same for all processes, the table has them in their order. Without a
// layout, rows are only counted. `write` returns the number of rows of a chunk. Collective.
enum class Pieces { SameForAll, OfEachProcess };
using PieceWriter = std::function<std::int64_t(std::size_t piece, RowWriter* rows)>;
Status ListPieces(RequestContext& ccx, const RowLayout* layout, Pieces whose, std::size_t pieces,
                  const PieceWriter& write, std::int64_t& count, TemporaryTable& made);

}  // namespace zolt
