// Any statistics of any columns for each group, as parts of groups.
//
//   const Aggregate wanted[] = {{.column = units, .aggregator = aggregator::sum},
//                               {.column = price, .aggregator = aggregator::percentile}};
//   Groups<Aggregates> groups;
//   RETURN_IF_FAILED(ScanGroups(ccx, groupBy, Aggregates(wanted), groups));
//   Use(groups.partitions[0].parts.Number(group, 1, 90));
//
// What several of them need of a column is kept once.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engines/aggregates/aggregators.h"
#include "groups/keys.h"

namespace zolt {

// The values of a column that count for a statistic. Texts are compared as long as both are.
struct AggregatedColumn {
  KeyColumn column;
  bool isText = false;  // or numbers that are formatted: their texts are the values
  double lowest = kMissing, highest = kMissing;
  std::string lowestText{}, highestText{};
  bool keepsMissing = false;  // among the different values
  bool hasAnyMode = false;    // even one that comes only once, where no value comes more often

  bool HasBounds() const {
    return isText ? !lowestText.empty() || !highestText.empty() : !IsMissing(lowest) || !IsMissing(highest);
  }
};

struct Aggregate {
  std::shared_ptr<const AggregatedColumn> column;  // the same one for what has it in common
  std::uint32_t aggregator;                        // 0: nothing is kept, and nobody asks for it
  // What `above` and `below` compare values with; without it they take all.
  double threshold = kMissing;
  std::string thresholdText{};
  // The first and the last values are those of rows with the smallest and the largest number here. Without it
  // all rows are at the same edge, where the smallest value counts.
  std::optional<ValuePlace> edge{};
};

// What is kept for all groups: usually of one column, else it has a part for each.
class Accumulator {
 public:
  virtual ~Accumulator() = default;
  virtual std::unique_ptr<Accumulator> Fresh() const = 0;
  virtual std::size_t BytesPerGroup() const = 0;
  virtual void Grow(std::size_t groups) = 0;
  virtual void Expect(std::size_t rowsOfGroup) = 0;
  // Groups that are there will be asked again and again while they grow. Only one thread uses them.
  virtual void ExpectGrowth() {}
  virtual void Clear(std::uint32_t group) = 0;
  virtual void Add(const SelectedRows& rows, const std::uint32_t* groups) = 0;
  // Rows can wait for those who have their groups: as so many bytes each, behind an offset in places of their
  // own, and `stride` bytes apart when they are added. 0 bytes: they can't.
  virtual std::size_t KeptLength() const = 0;
  virtual void Keep(const SelectedRows& rows, char* const* places, std::size_t offset) const = 0;
  virtual void AddKept(const char* rows, std::size_t stride, std::span<const std::uint32_t> groups) = 0;
  virtual void Merge(std::uint32_t mine, const Accumulator& other, std::uint32_t theirs) = 0;
  virtual void MergeEach(const Accumulator& other, std::span<const std::uint32_t> theirs) = 0;
  virtual void Save(std::uint32_t group, std::vector<std::byte>& bytes) const = 0;
  virtual Status Merge(std::uint32_t group, std::span<const std::byte>& bytes) = 0;

  // The value of a text is its place among the texts; it is missing when there is none. Several threads may
  // ask, each for other groups.
  virtual double Find(std::uint32_t group, std::size_t part, std::uint32_t aggregator, double percentage) = 0;
  virtual void FindEach(std::uint32_t first, std::uint32_t end, std::size_t part, std::uint32_t aggregator,
                        double* to, std::size_t step) {
    for (; first < end; ++first, to += step) *to = Find(first, part, aggregator, kMissing);
  }
  virtual std::string_view TextOf(double value) const = 0;
};

class Aggregates {
 public:
  static constexpr bool kTakesAnyOrder = true;

  explicit Aggregates(std::span<const Aggregate> wanted);

  std::size_t BytesPerGroup() const;
  void Grow(std::size_t groups);
  void Expect(std::size_t rowsOfGroup);  // about so many will come
  void ExpectGrowth();                   // of the groups that are there, between one answer and the next
  void Clear(std::uint32_t group);       // as it was without rows
  Aggregates Fresh() const;
  void Add(const SelectedRows& rows, const std::uint32_t* groups);
  bool MayKeepRows() const;  // where there are no texts
  bool KeepsValues() const;  // and not only sums of them
  std::size_t KeptLength() const;
  void Keep(const SelectedRows& rows, char* const* targets) const;
  void AddKept(const char* rows, std::size_t stride, std::span<const std::uint32_t> groups);
  void Merge(std::uint32_t mine, const Aggregates& other, std::uint32_t theirs);
  // The same for one group after the other, from the first on. The other one needn't have grown that far.
  void MergeEach(const Aggregates& other, std::span<const std::uint32_t> theirs);
  void Save(std::uint32_t group, std::vector<std::byte>& bytes) const;
  Status Merge(std::uint32_t group, std::span<const std::byte>& bytes);
  Aggregates& operator[](std::uint32_t) { return *this; }
  const Aggregates& operator[](std::uint32_t) const { return *this; }

  // What was wanted in place i; quartiles are percentiles, too. Several threads may ask, each for other
  // groups.
  double Number(std::uint32_t group, std::size_t i, double percentage = kMissing) {
    const Place& place = (*places)[i];
    return kept[place.accumulator]->Find(group, place.part, place.aggregator, percentage);
  }
  // The same of groups that follow each other, but no percentiles. The numbers are `step` apart.
  void Numbers(std::uint32_t first, std::uint32_t end, std::size_t i, double* to, std::size_t step) {
    const Place& place = (*places)[i];
    kept[place.accumulator]->FindEach(first, end, place.part, place.aggregator, to, step);
  }
  std::string_view Text(std::uint32_t group, std::size_t i) {  // empty: none
    return kept[(*places)[i].accumulator]->TextOf(Number(group, i));
  }

 private:
  struct Place {
    std::size_t accumulator, part;
    std::uint32_t aggregator;
  };

  Aggregates() = default;

  std::shared_ptr<const std::vector<Place>> places;  // of what is wanted
  std::vector<std::unique_ptr<Accumulator>> kept;
};

}  // namespace zolt
