// The values of a group, for statistics that need them all. Where many are the same, each is kept once with
// its number.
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

  // All lists of one thread share a room, which outlives them.
  explicit ValueList(ListRoom& itsRoom) : room(&itsRoom) {}

  void Add(double value) {
    if (!loose.HasRoom()) Extend(room->usualList);
    loose.Add(value);
  }
  // Those that are missing are only counted among the different ones.
  void AddMissing(double value) { missing |= 1u << MissingRank(value); }
  void Merge(const ValueList& other, ValueCodes& mine, const ValueCodes& theirs);
  void Fetch() const { loose.Fetch(); }
  void Clear();
  std::size_t Size() const { return loose.Size() + counted.size(); }
  std::size_t Bytes() const { return loose.Size() * sizeof(double) + counted.size() * sizeof(Counted); }

  // The values in their order. The list has only the missing ones then.
  std::vector<Counted> TakeAll();
  std::uint32_t Missing() const { return missing; }  // a bit for each kind

  void Save(const ValueCodes& codes, std::vector<std::byte>& bytes) const;
  bool Merge(ValueCodes& codes, std::span<const std::byte>& bytes);  // false: they aren't whole

  double CountDifferent();
  // The one that comes most often, the smaller one of two. Missing where none comes twice, unless there is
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

  ListRoom* room;
  NumberChain loose;
  std::vector<Counted> counted;  // in their order
  std::size_t limit = kFew;      // of loose ones
  std::uint32_t missing = 0;
};

}  // namespace zolt
