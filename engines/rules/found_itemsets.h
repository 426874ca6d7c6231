// What is found in baskets, and the tables that tell of it.
#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <vector>

#include "engines/rules/question.h"
#include "host/api/results.h"
#include "request/temporary.h"

namespace zolt {

// How many there are, how many items the largest one has, and the table that lists them if the client wants
// it.
struct Listed {
  std::int64_t count = 0;
  std::uint32_t largest = 0;
};

enum ListTable { kItemsets, kRules, kSequences, kScored, kKeptTables };

struct ArmAnswer {
  Listed itemsets, rules, sequences;
  std::vector<TemporaryTable> kept{kKeptTables};
};

// The frequent sets of a request and those among them that it wants to see.
class FoundItemsets {
 public:
  FoundItemsets(const ArmQuestion& itsQuestion, const Baskets& itsBaskets)
      : question(itsQuestion), baskets(itsBaskets) {}

  // Collective, like those below.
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
  double least = 1, below = kMissing;  // of the counts that are reported
};

// Items or transactions in the columns of a new table.
class KeyWriter {
 public:
  KeyWriter(const KeyedColumn& itsColumn, const SharedKeys& itsKeys) : its(itsColumn), keys(itsKeys.All()) {}

  void AddColumn(RowLayout& layout) const;
  // product1, product2 and so on: as many characters as the last number needs are free behind the name.
  void AddColumn(RowLayout& layout, std::size_t number, std::size_t last) const;

  void Write(std::uint32_t key, RowWriter& row) const;
  void WriteNone(RowWriter& row) const;
  // As wide as any, so that texts of several can be taken apart again.
  std::size_t Width() const { return its.Width(); }
  void Append(std::uint32_t key, std::string& text) const;

 private:
  void AddColumn(RowLayout& layout, const qjVar& column) const;

  const KeyedColumn& its;
  const TextKeys& keys;
};

// Some of the sets or sequences of one size, which a worker lists.
struct SizedPiece {
  std::uint32_t size, begin, end;
};
// `count` tells how many there are of a size.
std::vector<SizedPiece> CutBySize(std::uint32_t smallest, std::uint32_t largest,
                                  const std::function<std::size_t(std::uint32_t size)>& count);
// Of what all workers tell.
void KeepLargest(std::atomic<std::uint32_t>& largest, std::uint32_t next);

// Makes the rows of a table in pieces, by all workers of all processes: each process keeps what it has made.
// Pieces that are the same for all stand in their order.
// Without a table they are only counted. `write` returns how many rows a piece has. Collective.
enum class Pieces { SameForAll, OfEachProcess };
using PieceWriter = std::function<std::int64_t(std::size_t piece, RowWriter* rows)>;
Status ListPieces(RequestContext& ccx, const RowLayout* layout, Pieces whose, std::size_t pieces,
                  const PieceWriter& write, std::int64_t& count, TemporaryTable& made);

}  // namespace zolt
