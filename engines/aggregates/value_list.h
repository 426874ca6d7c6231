// All values of a group, for statistics that need them. If many are equal, distinct values are stored with
// their counts.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "engines/aggregates/number_chain.h"
#include "engines/aggregates/value_codes.h"
#include "numeric/statistics/summary_stats.h"

namespace zolt {

class ValueList {
 public:
  struct Counted {
    double value, count;
  };

  // All lists of a thread allocate from the same ListArena, which must outlive them.
  explicit ValueList(ListArena& itsRoom) : room(&itsRoom) {}

  void Add(double value) {
    if (!loose.HasRoom()) Extend(room->usualList);
    loose.Add(value);
  }
  // Missing values only count as distinct ones.
  void AddMissing(double value) { missing |= 1u << MissingRank(value); }
  void Merge(const ValueList& other, ValueCodes& mine, const ValueCodes& theirs);
  void Prefetch() const { loose.Prefetch(); }
  void Clear();
  std::size_t Size() const { return loose.Size() + counted.size(); }
  std::size_t Bytes() const { return loose.Size() * sizeof(double) + counted.size() * sizeof(Counted); }

  // Removes and returns the values in ascending order. Only the missing ones remain.
  std::vector<Counted> TakeAll();
  std::uint32_t Missing() const { return missing; }  // a bit for each kind

  void Save(const ValueCodes& codes, std::vector<std::byte>& bytes) const;
  // Returns false if the bytes are incomplete.
  bool Merge(ValueCodes& codes, std::span<const std::byte>& bytes);

  double CountDifferent();
  // The most frequent value, or the smallest of several. Missing if no value occurs twice, unless there is
  // only one or `always` is set.
  double Mode(const ValueCodes& codes, bool always);
  double Percentile(double percentage);
  SummaryStats Sums() const;

 private:
  static constexpr std::size_t kFew = 4096;

  void Extend(std::size_t coming);
  void Fold();
  void CountAll();
  void Add(std::span<const Counted> sorted);

  ListArena* room;
  NumberChain loose;
  std::vector<Counted> counted;  // sorted by value
  std::size_t limit = kFew;      // number of loose values before Fold
  std::uint32_t missing = 0;
};

}  // namespace zolt
