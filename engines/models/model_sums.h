// Counts and cross-products of the rows of each group: all that a least-squares fit needs of them, or the
// start of a search for the largest likelihood.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <memory>
#include <span>
#include <vector>

#include "engines/models/design_rows.h"
#include "engines/models/idle_readers.h"
#include "engines/models/likelihood_totals.h"
#include "numeric/likelihood/family.h"
#include "numeric/linear/least_squares.h"

namespace zolt {

// A row stands for as many observations as its frequency says, which may be a part of one.
struct RowCounts {
  std::int64_t read = 0;
  std::int64_t taken = 0;  // for the fit or its validation
  std::int64_t used = 0;   // for the fit
  double observationsTaken = 0;
  double observationsUsed = 0;

  void Add(std::uint8_t flags, double frequency);
  void AddUsed(std::int64_t rows);  // which are an observation each
  void Merge(const RowCounts& other);
};

// What is taken off the response and the effects without class variables before they are multiplied, so that
// little is lost where they vary little.
struct Shifts {
  std::vector<double> plain;
  bool hasOrigins = false;  // each group takes off more, whatever its first row has

  // All that was taken off in a group that has this origin.
  Shifts With(std::span<const double> origin) const;
};

struct SearchStart {
  Family family;
  // Of a row: near 0, or far above all others, one would hide what these have to say.
  double mostWeight = std::numeric_limits<double>::infinity();
};

// Of each class column the product with itself, then those with the columns before it, as far as rows of the
// table have met both. Levels of one class never meet: where they are many, they take no room for each other.
// `plain` columns are of no class and come first; class columns are counted from the first one behind them.
class ClassProducts {
 public:
  struct Column {
    double* own;        // then those with the plain columns
    double* levels;     // those with class columns
    std::size_t first;  // of these
  };
  // With room for the class columns from `low` to `high` - 1.
  Column Of(std::size_t column, std::size_t plain, std::size_t low, std::size_t high) {
    const std::size_t first = FirstOf(column, plain);
    if (column >= kFew || first >= few.size()) return MakeRoom(column, plain, low, high);
    return {&few[first], &few[first] + plain + 1, 0};
  }
  // With itself or a column before it, plain ones first.
  double Get(std::size_t column, std::size_t plain, std::size_t other) const;

  void Merge(const ClassProducts& other);
  // From now on the columns of no class are larger by so much each.
  void MovePlain(std::span<const double> by);
  void Save(std::vector<std::byte>& bytes) const;
  bool Take(std::span<const std::byte>& bytes);

 private:
  static constexpr std::size_t kFew = 64;  // columns, as most groups have, whose products stand in one piece
  static std::size_t FirstOf(std::size_t column, std::size_t plain) {
    return PackedPlace(plain + column, 0) - PackedPlace(plain, 0);
  }

  Column MakeRoom(std::size_t column, std::size_t plain, std::size_t low, std::size_t high);

  // Slopes of levels only meet those of their own level, so that products begin with the first one.
  struct Products {
    std::size_t first = 0;  // class column
    std::vector<double> all{};

    void Cover(std::size_t plain, std::size_t low, std::size_t high);
  };

  std::vector<double> few;
  std::vector<Products> others;
  std::size_t plainCount = 0;  // of the others
};

// What groups have, as parts.h describes it.
class ModelSums {
 public:
  static constexpr bool kTakesAnyOrder = true;
  static constexpr std::size_t kWorthMerging = 32;

  struct Group {
    RowCounts counts{};
    std::size_t plainCount = 0;  // the response and the effects without class variables, which come first
    std::span<const double> plain{};  // packed
    const ClassProducts* classes = nullptr;
    LikelihoodTotals likelihood{};
    // What is taken off the first columns beside the shifts, if anything is, so that groups may lie far from
    // each other.
    std::span<const double> origin{};

    double Product(std::size_t a, std::size_t b) const {
      const std::size_t low = std::min(a, b), high = std::max(a, b);
      if (high < plainCount) return plain[PackedPlace(high, low)];
      return classes ? classes->Get(high - plainCount, plainCount, low) : 0;
    }
  };

  // With a `start`, which stays the caller's, responses and weights are those of GetPseudoData.
  ModelSums(const ModelDesign& design, const ClassColumns& columns, const Shifts& shifts,
            const SearchStart* start = nullptr);

  std::size_t BytesPerGroup() const { return bytesPerGroup; }  // at most
  void Grow(std::size_t count);
  ModelSums Fresh() const;
  void Add(const SelectedRows& rows, const std::uint32_t* groups);
  // Rows that wait for those who have their groups, as ObservationLayout has them.
  std::size_t KeptLength() const { return keptLength; }
  void Keep(const SelectedRows& rows, char* const* places) const;
  void AddKept(const char* rows, std::size_t length, std::span<const std::uint32_t> groups);
  void Merge(std::uint32_t mine, const ModelSums& other, std::uint32_t theirs) { Merge(mine, other[theirs]); }
  void Save(std::uint32_t group, std::vector<std::byte>& bytes) const;
  Status Merge(std::uint32_t group, std::span<const std::byte>& bytes);

  Group operator[](std::uint32_t group) const;
  // The sums of a group as the only one, with its means as its origin.
  ModelSums AboutMeans(const Group& group) const;

 private:
  class Reader;

  ModelSums() = default;
  void Merge(std::uint32_t mine, const Group& other);
  // Takes it from the first row of the group; `valueOf` tells what that has in a column.
  template <typename ValueOf>
  std::span<const double> OriginOf(std::uint32_t group, ValueOf valueOf);
  void MergeAbout(std::uint32_t mine, const Group& other, std::span<const double> by);

  std::shared_ptr<IdleReaders<Reader>> readers;
  std::size_t plainCount = 0;
  std::size_t stride = 0;  // products of the plain columns
  std::size_t bytesPerGroup = 0;
  std::size_t keptLength = 0;
  bool hasClasses = false;
  bool hasLikelihood = false;
  std::vector<bool> hasOrigin;  // of the plain columns, if groups have origins

  // By the groups, which may be many.
  std::vector<RowCounts> counts;
  std::vector<double> plain;
  std::vector<ClassProducts> classes;
  std::vector<LikelihoodTotals> likelihoods;
  std::vector<double> origins;  // missing before a group has rows
};

// About the means of the columns, as far as the design can make up for them, and the largest weight for the
// `start`, if there is one. The same in all processes. Collective.
Status FindShifts(RequestContext& ccx, const ModelDesign& design, const ClassColumns& columns, Shifts& shifts,
                  SearchStart* start);

}  // namespace zolt
