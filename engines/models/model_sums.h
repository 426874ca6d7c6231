// Counts and cross-products of the rows of each group: all that a least squares fit or the start of a maximum
// likelihood search needs.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <memory>
#include <span>
#include <vector>

#include "engines/models/design_rows.h"
#include "engines/models/likelihood_totals.h"
#include "engines/models/reader_pool.h"
#include "numeric/likelihood/family.h"
#include "numeric/linear/least_squares.h"

namespace zolt {

// The number of observations that a row represents is its frequency, which may be fractional.
struct RowCounts {
  std::int64_t read = 0;
  std::int64_t taken = 0;  // for the fit or its validation
  std::int64_t used = 0;   // for the fit
  double observationsTaken = 0;
  double observationsUsed = 0;

  void Add(std::uint8_t flags, double frequency);
  void AddUsed(std::int64_t rows);  // for rows with a frequency of 1
  void Merge(const RowCounts& other);
};

// Constants that are subtracted from the response and the effects without class variables before they are
// multiplied, to preserve precision if they vary little.
struct Shifts {
  std::vector<double> plain;
  bool hasOrigins = false;  // in addition, each group subtracts its first row

  // The total subtracted in a group with this origin.
  Shifts With(std::span<const double> origin) const;
};

// Where the search of a maximum likelihood model starts.
struct SearchStart {
  Family family;
  // Limit for the weight of a row. A row near 0, or far above all others, could otherwise hide the others.
  double mostWeight = std::numeric_limits<double>::infinity();
};

// The products of class columns: of each column with itself, then with the columns before it, as far as they
// occur together in rows. Levels of the same class never do, so they take no memory for each other. `plain`
// columns belong to no class and come first; class columns are counted from the first one after them.
class ClassProducts {
 public:
  struct Column {
    double* own;        // with itself, followed by those with the plain columns
    double* levels;     // products with class columns
    std::size_t first;  // class column of `levels`
  };
  // Returns the products of a column, with space for the class columns from `low` to `high` - 1.
  Column Of(std::size_t column, std::size_t plain, std::size_t low, std::size_t high) {
    const std::size_t first = FirstOf(column, plain);
    if (column >= kFew || first >= few.size()) return MakeRoom(column, plain, low, high);
    return {&few[first], &few[first] + plain + 1, 0};
  }
  // The product of a class column with itself or with an earlier column, where plain ones come first.
  double Get(std::size_t column, std::size_t plain, std::size_t other) const;

  void Merge(const ClassProducts& other);
  // Updates the products after the plain columns have increased by these amounts.
  void MovePlain(std::span<const double> by);
  void Save(std::vector<std::byte>& bytes) const;
  bool Take(std::span<const std::byte>& bytes);

 private:
  // The products of this many columns are in a single array, which suffices for most groups.
  static constexpr std::size_t kFew = 64;
  static std::size_t FirstOf(std::size_t column, std::size_t plain) {
    return PackedPlace(plain + column, 0) - PackedPlace(plain, 0);
  }

  Column MakeRoom(std::size_t column, std::size_t plain, std::size_t low, std::size_t high);

  // Starts with the first column that occurs, since slopes of levels only occur together with those of their
  // own level.
  struct Products {
    std::size_t first = 0;  // class column
    std::vector<double> all{};

    void Cover(std::size_t column, std::size_t plain, std::size_t low, std::size_t high);
  };

  std::vector<double> few;
  std::vector<Products> others;
  std::size_t plainCount = 0;  // of `others`
};

// The sums of all groups: states as described in groups/grouped_states.h.
class ModelSums {
 public:
  static constexpr bool kTakesAnyOrder = true;
  static constexpr std::size_t kWorthMerging = 32;

  // The sums of one group.
  struct Group {
    RowCounts counts{};
    std::size_t plainCount = 0;  // the response and the effects without class variables, which come first
    std::span<const double> plain{};  // packed
    const ClassProducts* classes = nullptr;
    LikelihoodTotals likelihood{};
    // Subtracted from the plain columns in addition to the shifts, since groups may be far from each other.
    // Empty if groups have no origins.
    std::span<const double> origin{};

    double Product(std::size_t a, std::size_t b) const {
      const std::size_t low = std::min(a, b), high = std::max(a, b);
      if (high < plainCount) return plain[PackedPlace(high, low)];
      return classes ? classes->Get(high - plainCount, plainCount, low) : 0;
    }
  };

  // With `start`, which must outlive this object, responses and weights are those of GetPseudoData.
  ModelSums(const ModelDesign& design, const ClassColumns& columns, const Shifts& shifts,
            const SearchStart* start = nullptr);

  std::size_t BytesPerGroup() const { return bytesPerGroup; }  // upper bound
  void Grow(std::size_t count);
  ModelSums Fresh() const;
  void Add(const SelectedRows& rows, const std::uint32_t* groups);
  // Rows can be buffered until the thread that owns their group adds them; see ObservationLayout.
  std::size_t BufferedLength() const { return bufferedLength; }
  void BufferRows(const SelectedRows& rows, char* const* places) const;
  void AddBuffered(const char* rows, std::size_t length, std::span<const std::uint32_t> groups);
  void Merge(std::uint32_t mine, const ModelSums& other, std::uint32_t theirs) { Merge(mine, other[theirs]); }
  void Save(std::uint32_t group, std::vector<std::byte>& bytes) const;
  Status Merge(std::uint32_t group, std::span<const std::byte>& bytes);

  Group operator[](std::uint32_t group) const;
  // Converts the sums of a group to an object with a single group, with the means as its origin.
  ModelSums AboutMeans(const Group& group) const;

 private:
  class Reader;

  ModelSums() = default;
  void Merge(std::uint32_t mine, const Group& other);
  // Returns the origin of a group. If there is none yet, it is taken from a row; `valueOf` returns its
  // columns.
  template <typename ValueOf>
  std::span<const double> OriginOf(std::uint32_t group, ValueOf valueOf);
  void MergeAbout(std::uint32_t mine, const Group& other, std::span<const double> by);

  std::shared_ptr<ReaderPool<Reader>> readers;
  std::size_t plainCount = 0;
  std::size_t stride = 0;  // number of products of plain columns
  std::size_t bytesPerGroup = 0;
  std::size_t bufferedLength = 0;
  bool hasClasses = false;
  bool hasLikelihood = false;
  std::vector<bool> hasOrigin;  // by plain column; empty if groups have no origins

  // By group. There may be many groups.
  std::vector<RowCounts> counts;
  std::vector<double> plain;
  std::vector<ClassProducts> classes;
  std::vector<LikelihoodTotals> likelihoods;
  std::vector<double> origins;  // missing until a group has rows
};

// Chooses shifts near the means of the columns, as far as the design can compensate for them, and the weight
// limit of `start`, if there is one. The same in all processes. Collective.
Status FindShifts(RequestContext& ccx, const ModelDesign& design, const ClassColumns& columns, Shifts& shifts,
                  SearchStart* start);

}  // namespace zolt
