// Frequent itemsets and association rules of a request, and the tables that list them.
#pragma once

#include <atomic>
#include <functional>
#include <limits>
#include <optional>
#include <string>
#include <vector>

#include "engines/rules/rule_query.h"
#include "host/api/results.h"
#include "request/temporary.h"

namespace zolt {

// Number of results and size of the largest one.
struct ResultSize {
  std::int64_t count = 0;
  std::uint32_t largest = 0;
};

// Limits the results of a search, so that it fails before they fill the memory.
class ResultLimit {
 public:
  // `mostPatterns` limits the number of frequent sets and sequences, `mostBytes` the size of a result table.
  // Both are also limited by this share of the memory that the server has left. By default only results that
  // certainly need more are refused. Collective.
  explicit ResultLimit(RequestContext& ccx, double share = 1, double mostPatterns = kNoLimit,
                       double mostBytes = kNoLimit);

  double Patterns() const { return patterns; }
  double Rows(const RowLayout& layout) const { return bytes / static_cast<double>(layout.RowLength()); }

  // Set if there are very many results: a minimum support with far fewer, or 0 if there is none.
  std::optional<double> higherSupport;
  // If set, a search fails and higherSupport is 0 if it finds only items that nearly all baskets have.
  bool needsRarerItems = false;
  // Whether the caller searches for three items at most if a search for more sets higherSupport to 0.
  bool maySearchSmaller = false;

 private:
  static constexpr double kNoLimit = std::numeric_limits<double>::infinity();

  double patterns, bytes;
};

// Whether nearly all baskets have an item.
bool IsCommon(const Baskets& baskets, std::uint32_t item);

// Writes the rows of a chunk of a table, or only counts them if `rows` is null. Returns their number.
using TableChunkWriter = std::function<std::int64_t(std::size_t chunk, RowWriter* rows)>;

enum ListTable { kItemsets, kRules, kSequences, kScored, kListTableCount };

struct RuleResult {
  ResultSize itemsets, rules, sequences;
  std::vector<TemporaryTable> stored{kListTableCount};
};

// The frequent itemsets of a request, and the filters that select those to report.
class FrequentItemsets {
 public:
  // All references must outlive this object.
  FrequentItemsets(const RuleQuery& itsQuery, const Baskets& itsBaskets, ResultLimit& itsLimit)
      : query(itsQuery), baskets(itsBaskets), limit(itsLimit) {}

  // This and the functions below are collective.
  Status Find(RequestContext& ccx);
  Status List(RequestContext& ccx, RuleResult& result) const;
  Status ListRules(RequestContext& ccx, RuleResult& result) const;

  bool IsReported(Itemset set) const;

  Itemsets sets;

 private:
  bool HasOnlyCommonItems() const;
  std::uint32_t LargestReported() const;
  bool HasWantedItem(Itemset set) const;
  Status CheckRules(RequestContext& ccx, std::size_t chunks, const TableChunkWriter& write,
                    const RowLayout& layout) const;

  const RuleQuery& query;
  const Baskets& baskets;
  ResultLimit& limit;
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
struct SizeChunk {
  std::uint32_t size, begin, end;
};
// `count` returns the number of sets of a size.
std::vector<SizeChunk> SplitBySize(std::uint32_t smallest, std::uint32_t largest,
                                   const std::function<std::size_t(std::uint32_t size)>& count);
// Atomically sets `largest` to the maximum of both.
void UpdateMaximum(std::atomic<std::uint32_t>& largest, std::uint32_t next);

// Whether each process passes the same chunks, or its own.
enum class Chunks { SameForAll, OfEachProcess };

// Creates the rows of a table in chunks, on all threads of all processes. Each process stores the rows that
// it has created. If the chunks are the same for all processes, the table has them in their order. Without a
// layout, rows are only counted. Collective.
Status WriteTableChunks(RequestContext& ccx, const RowLayout* layout, Chunks whose, std::size_t chunks,
                        const TableChunkWriter& write, std::int64_t& count, TemporaryTable& newTable);

}  // namespace zolt
