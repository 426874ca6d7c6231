// Any statistics of any columns for each group, computed as aggregate states.
//
//   const Aggregate wanted[] = {{.column = units, .aggregator = aggregator::sum},
//                               {.column = price, .aggregator = aggregator::percentile}};
//   Groups<Aggregates> groups;
//   RETURN_IF_FAILED(ScanGroups(ccx, groupBy, Aggregates(wanted), groups));
//   Use(groups.partitions[0].parts.Number(group, 1, 90));
//
// Statistics of the same column share what they need.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engines/aggregates/aggregators.h"
#include "groups/keys.h"

namespace zolt {

// A column that is aggregated, and which of its values count. Texts are compared up to the length of the
// bound.
struct AggregatedColumn {
  KeyColumn column;
  bool isText = false;  // true also for formatted numbers, whose texts are the values
  double lowest = kMissing, highest = kMissing;
  std::string lowestText{}, highestText{};
  bool keepsMissing = false;  // missing values count as distinct ones
  bool hasAnyMode = false;    // a value that occurs once is a mode, too, if none occurs more often
  bool hasExactSums = false;  // equal amounts have equal sums in any order, at least up to millions of them

  bool HasBounds() const {
    return isText ? !lowestText.empty() || !highestText.empty() : !IsMissing(lowest) || !IsMissing(highest);
  }
};

// A requested statistic of a column.
struct Aggregate {
  std::shared_ptr<const AggregatedColumn> column;  // shared by aggregates of the same column
  std::uint32_t aggregator;                        // 0: no statistic; it must not be read
  // The value that `above` and `below` compare with; if it's missing, every value matches.
  double threshold = kMissing;
  std::string thresholdText{};
  // First and last values are those of the rows with the smallest and the largest number in this column.
  // Without it all rows are equal in this, and the smallest value is taken.
  std::optional<ValueLocation> edge{};
  // If several rows have that number, takes the first or the last of them in the table, instead of the
  // smallest value.
  bool usesTableOrder = false;
};

// The aggregate states of all groups for one statistic or several. Usually of one column; otherwise each
// column has a number (`part`).
class Accumulator {
 public:
  virtual ~Accumulator() = default;
  // An accumulator for the same statistics, without groups.
  virtual std::unique_ptr<Accumulator> Fresh() const = 0;
  virtual std::size_t BytesPerGroup() const = 0;
  virtual void Grow(std::size_t groups) = 0;
  // The approximate number of rows in each group.
  virtual void Expect(std::size_t rowsOfGroup) = 0;
  // For groups that are read again and again while they grow, by a single thread.
  virtual void ExpectGrowth() {}
  virtual void Clear(std::uint32_t group) = 0;
  virtual void Add(const SelectedRows& rows, const std::uint32_t* groups) = 0;
  // Rows can be buffered until the thread that owns their groups adds them: each takes BufferedLength() bytes
  // at `offset` in its own place, and AddBuffered reads them `stride` bytes apart. Length 0: buffering isn't
  // supported.
  virtual std::size_t BufferedLength() const = 0;
  virtual void BufferRows(const SelectedRows& rows, char* const* places, std::size_t offset) const = 0;
  virtual void AddBuffered(const char* rows, std::size_t stride, std::span<const std::uint32_t> groups) = 0;
  virtual void Merge(std::uint32_t mine, const Accumulator& other, std::uint32_t theirs) = 0;
  virtual void MergeEach(const Accumulator& other, std::span<const std::uint32_t> theirs) = 0;
  virtual void Save(std::uint32_t group, std::vector<std::byte>& bytes) const = 0;
  virtual Status Merge(std::uint32_t group, std::span<const std::byte>& bytes) = 0;

  // A text is returned as its code (see TextOf), or as missing if there is none. Thread-safe for different
  // groups.
  virtual double Find(std::uint32_t group, std::size_t part, std::uint32_t aggregator, double percentage) = 0;
  virtual void FindEach(std::uint32_t first, std::uint32_t end, std::size_t part, std::uint32_t aggregator,
                        double* to, std::size_t step) {
    for (; first < end; ++first, to += step) *to = Find(first, part, aggregator, kMissing);
  }
  virtual std::string_view TextOf(double value) const = 0;
};

// The aggregate states of all groups for all requested statistics; ScanGroups fills them.
class Aggregates {
 public:
  static constexpr bool kTakesAnyOrder = true;

  explicit Aggregates(std::span<const Aggregate> wanted);

  std::size_t BytesPerGroup() const;
  void Grow(std::size_t groups);
  void Expect(std::size_t rowsOfGroup);  // the approximate number of rows
  void ExpectGrowth();                   // existing groups will be read between additions
  void Clear(std::uint32_t group);       // returns the group to its state without rows
  Aggregates Fresh() const;
  void Add(const SelectedRows& rows, const std::uint32_t* groups);
  bool MayBufferRows() const;  // false if any column has texts
  bool StoresValues() const;   // true if lists of values are stored, not only sums
  std::size_t BufferedLength() const;
  void BufferRows(const SelectedRows& rows, char* const* targets) const;
  void AddBuffered(const char* rows, std::size_t stride, std::span<const std::uint32_t> groups);
  void Merge(std::uint32_t mine, const Aggregates& other, std::uint32_t theirs);
  // Merges `other`'s group theirs[i] into group i for each i. `other` may have fewer groups.
  void MergeEach(const Aggregates& other, std::span<const std::uint32_t> theirs);
  void Save(std::uint32_t group, std::vector<std::byte>& bytes) const;
  Status Merge(std::uint32_t group, std::span<const std::byte>& bytes);
  Aggregates& operator[](std::uint32_t) { return *this; }
  const Aggregates& operator[](std::uint32_t) const { return *this; }

  // The result of statistic i of the constructor's list; `percentage` is for percentiles, including
  // quartiles. Thread-safe for different groups.
  double Number(std::uint32_t group, std::size_t i, double percentage = kMissing) {
    const Place& place = (*places)[i];
    return accumulators[place.accumulator]->Find(group, place.part, place.aggregator, percentage);
  }
  // The same for consecutive groups, written `step` numbers apart. Not for percentiles.
  void Numbers(std::uint32_t first, std::uint32_t end, std::size_t i, double* to, std::size_t step) {
    const Place& place = (*places)[i];
    accumulators[place.accumulator]->FindEach(first, end, place.part, place.aggregator, to, step);
  }
  std::string_view Text(std::uint32_t group, std::size_t i) {  // empty if there is none
    return accumulators[(*places)[i].accumulator]->TextOf(Number(group, i));
  }

 private:
  // Where the result of a requested statistic is found.
  struct Place {
    std::size_t accumulator, part;
    std::uint32_t aggregator;
  };

  Aggregates() = default;

  std::shared_ptr<const std::vector<Place>> places;  // of each requested statistic
  std::vector<std::unique_ptr<Accumulator>> accumulators;
};

}  // namespace zolt
