/*
 * Accumulates, for each group of rows, counts and weighted products of the response, the numeric
 * columns and the class columns, and with a search start also likelihood totals. A pooled Reader
 * turns rows, or records that BufferRows wrote earlier, into columns of the rows in the fit, and
 * AddTaken adds their products. Values are taken relative to common shifts, which FindShifts picks
 * from the first rows, and optionally to an origin for each group, so that large values lose fewer
 * digits. Groups have to exist through Grow before rows are added. Partial sums may have different
 * origins, which Merge reconciles.
 */
#include "engines/models/model_sums.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <functional>
#include <numeric>
#include <optional>
#include <string_view>

#include "engines/models/observation_layout.h"
#include "groups/serialization.h"
#include "host/api/missing.h"
#include "numeric/linear/cross_products.h"
#include "numeric/linear/vectors.h"
#include "runtime/process/agree.h"
#include "scan/scan.h"
#include "scan/visible_rows.h"

namespace zolt {
// A row with a flag other than validation counts as read only, a validation row also as taken, and
// a row without flags also as used. A validation row with frequency 3 adds 1 to read and taken, 3
// to observationsTaken and nothing to the used counts.
void RowCounts::Add(std::uint8_t flags, double frequency) {
  ++read;
  if (flags & ~row_flag::validation) return;
  const double observations = frequency > 0 ? frequency : 0;
  ++taken;
  observationsTaken += observations;
  if (flags & row_flag::validation) return;
  ++used;
  observationsUsed += observations;
}

// Returns the total that was subtracted from the columns of a group. A group without rows in the
// fit has a missing origin and gets the shifts alone.
Shifts Shifts::With(std::span<const double> origin) const {
  Shifts all{plain};
  if (!origin.empty() && !IsMissing(origin[0]))
    std::ranges::transform(plain, origin, all.plain.begin(), std::plus());
  return all;
}

void RowCounts::AddUsed(std::int64_t rows) {
  const auto observations = static_cast<double>(rows);
  Merge({rows, rows, rows, observations, observations});
}

void RowCounts::Merge(const RowCounts& other) {
  read += other.read;
  taken += other.taken;
  used += other.used;
  observationsTaken += other.observationsTaken;
  observationsUsed += other.observationsUsed;
}

namespace {

constexpr std::size_t kInterceptColumn = 1;  // follows the response, if the model has an intercept

void AddUp(std::span<const double> products, double* to) {
  zvxy111(to, to, products.data(), std::ssize(products));
}
void AddUp(const std::vector<double>& products, std::vector<double>& to) {
  if (to.size() < products.size()) to.resize(products.size());
  AddUp(products, to.data());
}

}  // namespace

// If a column occurs with many others, its range grows in few steps, since each one moves the products. Later
// columns aren't in the range, so there is room up to `column`.
void ClassProducts::Products::Cover(std::size_t column, std::size_t plain, std::size_t low,
                                    std::size_t high) {
  constexpr std::size_t kSpare = 3;  // relative to the present range
  // The own square and the products with the plain columns have fixed places in front. Only the
  // range of earlier class columns after them varies.
  const std::size_t begin = plain + 1;
  if (all.empty()) {
    all.resize(begin + high - low);
    first = low;
    return;
  }
  const std::size_t end = std::max(high, first + all.size() - begin);
  const auto makeRoom = [&](std::size_t from) {
    if (const std::size_t count = end - from; all.capacity() < begin + count)
      all.reserve(begin + std::min((1 + kSpare) * count, column - from));
  };
  // If [102, 104) is covered and low is 100, from becomes 100 - 3 * 4 = 88, so 14 zeros go in
  // front and the next lower columns need no move. The inner min keeps from at 0 or above.
  if (low < first) {
    const std::size_t from = low - std::min(low, kSpare * (end - low));
    makeRoom(from);
    all.insert(all.begin() + static_cast<std::ptrdiff_t>(begin), first - from, 0);
    first = from;
  }
  makeRoom(first);
  all.resize(begin + end - first);
}

// Returns where to add the products of a class column: its square and the plain products, then the
// earlier class columns from the returned first on. The pointers hold only until the next call,
// which may resize the vectors.
ClassProducts::Column ClassProducts::MakeRoom(std::size_t column, std::size_t plain, std::size_t low,
                                              std::size_t high) {
  // The first kFew columns lie packed in one vector with room for all earlier columns. Later ones
  // store only a range that covers those they occurred with.
  if (column < kFew) {
    const std::size_t end = FirstOf(column + 1, plain);
    if (few.size() < end) few.resize(end);
    double* const its = few.data() + FirstOf(column, plain);
    return {its, its + plain + 1, 0};
  }
  plainCount = plain;
  if (others.size() <= column - kFew) others.resize(column - kFew + 1);
  Products& its = others[column - kFew];
  its.Cover(column, plain, low, high);
  return {its.all.data(), its.all.data() + plain + 1, its.first};
}

double ClassProducts::Get(std::size_t column, std::size_t plain, std::size_t other) const {
  // With plain = 3 and column = 5, other = 8 is the column itself and has place 0, other = 1 has
  // place 2, and other = 6, which is class column 3, has place 7.
  const std::size_t place = other == plain + column ? 0 : other + 1;
  if (column < kFew) {
    const std::size_t first = FirstOf(column, plain);
    return first < few.size() ? few[first + place] : 0;
  }
  if (column - kFew >= others.size()) return 0;
  const auto& [first, all] = others[column - kFew];
  if (place <= plain) return place < all.size() ? all[place] : 0;
  // The stored range begins at class column first. With plain = 3 and first = 10, class column 12
  // has place 16 and lies at all[6].
  return place >= plain + 1 + first && place - first < all.size() ? all[place - first] : 0;
}

void ClassProducts::Merge(const ClassProducts& other) {
  AddUp(other.few, few);
  if (others.size() < other.others.size()) others.resize(other.others.size());
  plainCount = std::max(plainCount, other.plainCount);
  for (std::size_t i = 0; i < other.others.size(); ++i) {
    const auto& [first, all] = other.others[i];
    if (all.empty()) continue;
    const std::size_t begin = plainCount + 1, count = all.size() - begin;
    Products& its = others[i];
    its.Cover(kFew + i, plainCount, first, first + count);
    // The ranges can start at different columns, so the fixed entries and the range are added
    // separately. Cover has made sure that first - its.first isn't negative.
    AddUp(std::span(all).first(begin), its.all.data());
    AddUp(std::span(all).subspan(begin), its.all.data() + begin + first - its.first);
  }
}

// If a plain column x increases by d, its product with a class column c grows by d times the
// weighted sum of c, which is the product of c with the intercept. Squares and products between
// class columns don't change. The amount for the intercept must be 0, since its product is read
// again for the columns after it.
void ClassProducts::MovePlain(std::span<const double> by) {
  const auto move = [&](double* products) {
    for (std::size_t i = 0; i < by.size(); ++i) products[i + 1] += by[i] * products[kInterceptColumn + 1];
  };
  for (std::size_t i = 0; FirstOf(i + 1, by.size()) <= few.size(); ++i) {
    move(few.data() + FirstOf(i, by.size()));
  }
  for (Products& products : others) {
    if (!products.all.empty()) move(products.all.data());
  }
}

void ClassProducts::Save(std::vector<std::byte>& bytes) const {
  Append(bytes, few);
  Append(bytes, std::uint64_t{plainCount});
  Append(bytes, std::uint64_t{others.size()});
  for (const auto& [first, all] : others) Append(bytes, std::uint64_t{first}), Append(bytes, all);
}

bool ClassProducts::Take(std::span<const std::byte>& bytes) {
  std::uint64_t plain, count;
  // Each saved column takes more than one byte, so a count above the bytes left is damaged and is
  // refused before resize can ask for that much memory.
  if (!TakeValue(bytes, few) || !TakeValue(bytes, plain) || !TakeValue(bytes, count) || count > bytes.size())
    return false;
  plainCount = plain;
  others.resize(count);
  return std::ranges::all_of(others, [&](Products& products) {
    std::uint64_t first = 0;
    // Columns that aren't empty need their plainCount + 1 fixed entries, since Merge subtracts
    // these from the size.
    const bool isWhole = TakeValue(bytes, first) && TakeValue(bytes, products.all) &&
                         (products.all.empty() || products.all.size() > plainCount);
    products.first = first;
    return isWhole;
  });
}

// The terms that the start of a search needs of an observation.
struct StartTerms {
  StartTerms(const Family& family, const Observation& its)
      : isPossible(CheckResponseValue(family.kind, its.response).Ok()),
        constant(isPossible ? LikelihoodConstant(family, its) : 0) {
    if (!isPossible || !GetPseudoData(family, its, working)) working = {0, 0};
    working.weight *= its.weight;
  }

  bool isPossible;
  double constant;
  WorkingResponse working{0, 0};  // without weight if the search can't start from this observation
};

// Caches the terms, since binary responses repeat the same observations.
class CachedStartTerms {
 public:
  // Zero and nonzero responses have a slot each, so alternating 0 and 1 with equal weights hits
  // every time after the first two. Bytes are compared, so -0 after 0 is merely computed anew. The
  // family isn't compared, so one cache must serve one family. The reference lasts until the next
  // call.
  const StartTerms& Of(const Family& family, const Observation& its) {
    std::optional<Known>& known = all[its.response != 0];
    if (!known || std::memcmp(&known->of, &its, sizeof its) != 0) known.emplace(Known{its, {family, its}});
    return known->terms;
  }

 private:
  struct Known {
    Observation of;
    StartTerms terms;
  };
  std::array<std::optional<Known>, 2> all;
};

// Reads rows and adds them to groups. Not thread-safe.
class ModelSums::Reader {
 public:
  Reader(const ModelDesign& design, const ClassColumns& classColumns, const Shifts& itsShifts,
         const SearchStart* itsStart)
      : shifts(itsShifts),
        start(itsStart),
        plain(shifts.plain.size()),
        countsRows(!design.frequency),
        layout(design, classColumns),
        rows(design, classColumns),
        columns(plain),
        classes(classColumns.Effects().size()),
        places(classes.size()),
        line(plain) {}

  void Add(const SelectedRows& some, const std::uint32_t* groupOf, ModelSums& sums);
  void BufferRows(const SelectedRows& some, char* const* to);
  void AddBuffered(const char* buffered, std::size_t stride, std::span<const std::uint32_t> groups,
                   ModelSums& sums);

 private:
  void TakeRows(const std::uint32_t* groupOf, ModelSums& sums);
  void MoveRows();
  template <typename Observe>
  void FindStart(ModelSums& sums, Observe observe);
  void AddTaken(ModelSums& sums);
  void TakeOrigins(ModelSums& sums);
  void AddClass(std::size_t effect, ModelSums& sums);

  const Shifts shifts;
  const SearchStart* const start;
  const std::size_t plain;
  const bool countsRows;  // each row is one observation
  const ObservationLayout layout;
  DesignRows rows;
  ColumnProducts products;
  // For the rows that are in the fit.
  std::size_t count = 0;
  std::array<std::uint16_t, SelectedRows::kMost> taken;
  std::array<std::uint32_t, SelectedRows::kMost> groupOfRow;
  std::vector<DesignRows::Numbers> columns, classes;
  std::vector<DesignRows::Places> places;
  DesignRows::Numbers weights;
  std::vector<double> line;
  CachedStartTerms known;
};

// Readers are made later and refer to `design`, `columns` and `*start`, so these must outlive the
// sums and all that come from Fresh.
ModelSums::ModelSums(const ModelDesign& design, const ClassColumns& columns, const Shifts& shifts,
                     const SearchStart* start)
    : hasClasses(!columns.Effects().empty()), hasLikelihood(start != nullptr) {
  plainCount = shifts.plain.size();
  // Packed lower triangle with its diagonal: 3 columns need 6 numbers.
  stride = PackedPlace(plainCount, 0);
  const auto most = static_cast<std::size_t>(columns.MostColumns());
  const std::vector<bool> mayShift = columns.MayShift(design);
  // If the response may not shift, no column gets an origin and hasOrigin stays empty, which other
  // methods test.
  if (shifts.hasOrigins && mayShift[0]) {
    hasOrigin = mayShift;
    hasOrigin[0] = !start;  // the model doesn't explain the response itself
  }
  const std::size_t before = plainCount + (columns.Effects().size() > 1 ? most / 2 : 0);
  bytesPerGroup = sizeof(RowCounts) + (stride + hasOrigin.size()) * sizeof(double) +
                  most * (sizeof(std::vector<double>) + (before + 1) * sizeof(double));
  bufferedLength = ObservationLayout(design, columns).width * sizeof(double);
  readers = std::make_shared<ReaderPool<Reader>>([&design, &columns, shifts, start] {
    return std::make_unique<Reader>(design, columns, shifts, start);
  });
}

ModelSums ModelSums::Fresh() const {
  ModelSums fresh;
  fresh.bufferedLength = bufferedLength;
  fresh.readers = readers;
  fresh.plainCount = plainCount;
  fresh.stride = stride;
  fresh.bytesPerGroup = bytesPerGroup;
  fresh.hasClasses = hasClasses;
  fresh.hasLikelihood = hasLikelihood;
  fresh.hasOrigin = hasOrigin;
  return fresh;
}

void ModelSums::Grow(std::size_t count) {
  counts.resize(count);
  plain.resize(count * stride);
  if (hasClasses) classes.resize(count);
  if (hasLikelihood) likelihoods.resize(count);
  // New groups get a missing origin, the mark that OriginOf tests before it sets one. Existing
  // origins stay.
  origins.resize(count * hasOrigin.size(), kMissing);
}

void ModelSums::Add(const SelectedRows& rows, const std::uint32_t* groups) {
  readers->WithReader([&](Reader& reader) { reader.Add(rows, groups, *this); });
}

void ModelSums::BufferRows(const SelectedRows& rows, char* const* places) const {
  readers->WithReader([&](Reader& reader) { reader.BufferRows(rows, places); });
}

void ModelSums::AddBuffered(const char* rows, std::size_t length, std::span<const std::uint32_t> groups) {
  readers->WithReader([&](Reader& reader) { reader.AddBuffered(rows, length, groups, *this); });
}

void ModelSums::Reader::Add(const SelectedRows& some, const std::uint32_t* groupOf, ModelSums& sums) {
  rows.Read(some);
  rows.Shift();
  TakeRows(groupOf, sums);
  if (count == 0) return;
  MoveRows();
  // Has to follow MoveRows, since it replaces the response column and the weights that were stored
  // there.
  if (start) {
    FindStart(sums, [this](std::size_t i) {
      const std::size_t row = taken[i];
      return std::pair(rows.values.Observed(row), rows.values.frequency[row]);
    });
  }
  AddTaken(sums);
}

void ModelSums::Reader::AddTaken(ModelSums& sums) {
  // Origins come off first, since all products, those of class columns too, are relative to them.
  if (!sums.hasOrigin.empty()) TakeOrigins(sums);
  const auto productsOf = [&](std::size_t row) { return &sums.plain[groupOfRow[row] * sums.stride]; };
  const auto length = static_cast<std::int32_t>(plain);
  const bool isOneGroup = std::all_of(groupOfRow.begin(), groupOfRow.begin() + count,
                                      [&](std::uint32_t group) { return group == groupOfRow[0]; });
  // The block routine reads the columns as one array, kMost numbers apart, and adds to a single
  // triangle, so it needs rows of one group. Mixed rows are gathered across the columns and added
  // one at a time.
  if (isOneGroup) {
    products.Add(columns.front().data(), SelectedRows::kMost, plain, count, weights.data(), productsOf(0));
  }
  for (std::size_t row = 0; row < count && !isOneGroup; ++row) {
    for (std::size_t i = 0; i < plain; ++i) line[i] = columns[i][row];
    zscp(line.data(), length, productsOf(row), weights[row]);
  }
  for (std::size_t i = 0; i < classes.size(); ++i) AddClass(i, sums);
}

// Counts all rows and selects those that are in the fit.
void ModelSums::Reader::TakeRows(const std::uint32_t* groupOf, ModelSums& sums) {
  const RowValues& values = rows.values;
  const std::size_t size = rows.Size();
  const auto isFirst = [&](std::uint32_t group) { return group == groupOf[0]; };
  const bool areAllUsed = std::all_of(values.flags.begin(), values.flags.begin() + size, std::logical_not());
  count = 0;
  // With a frequency column, the number of rows isn't the number of observations, so this shortcut
  // is closed then.
  if (countsRows && areAllUsed && size > 0 && groupOf[0] != kNoGroup &&
      std::all_of(groupOf, groupOf + size, isFirst)) {
    sums.counts[groupOf[0]].AddUsed(static_cast<std::int64_t>(size));
    std::iota(taken.begin(), taken.begin() + size, std::uint16_t{0});
    std::copy_n(groupOf, size, groupOfRow.begin());
    count = size;
    return;
  }
  for (std::uint16_t i = 0; i < size; ++i) {
    if (groupOf[i] == kNoGroup) continue;
    sums.counts[groupOf[i]].Add(values.flags[i], values.frequency[i]);
    // Written for each row that has a group, but count moves on only if the row has no flags, so
    // the next row overwrites an unused entry.
    taken[count] = i;
    groupOfRow[count] = groupOf[i];
    count += values.flags[i] == 0;
  }
}

// Copies the values of the selected rows to consecutive positions.
void ModelSums::Reader::MoveRows() {
  const RowValues& values = rows.values;
  const bool areAll = count == rows.Size();
  const auto move = [&](const auto& from, auto& to, double shift) {
    if (areAll) {
      for (std::size_t i = 0; i < count; ++i) to[i] = from[i] - shift;
    } else {
      for (std::size_t i = 0; i < count; ++i) to[i] = from[taken[i]] - shift;
    }
  };
  for (std::size_t i = 0; i < count; ++i) {
    const std::size_t row = taken[i];
    columns[0][i] = values.response[row] - values.offset[row] - shifts.plain[0];
    weights[i] = values.weight[row] * values.frequency[row];
  }
  for (std::size_t i = 1; i < shifts.plain.size(); ++i) {
    move(rows.Plain()[i - 1], columns[i], shifts.plain[i]);
  }
  for (std::size_t i = 0; i < classes.size(); ++i) {
    // A shift would make the zeros at other levels nonzero, and each row would then touch all
    // class columns.
    move(rows.Classes()[i], classes[i], 0);
    for (std::size_t k = 0; k < count; ++k) places[i][k] = rows.ClassPlaces()[i][taken[k]];
  }
}

// Computes the terms for the start of a search. `observe(i)` returns an observation and its frequency.
template <typename Observe>
void ModelSums::Reader::FindStart(ModelSums& sums, Observe observe) {
  for (std::size_t i = 0; i < count; ++i) {
    const auto [its, frequency] = observe(i);
    const double weight = its.weight * frequency;
    LikelihoodTotals& totals = sums.likelihoods[groupOfRow[i]];
    const StartTerms& terms = known.Of(start->family, its);
    if (!terms.isPossible) ++totals.impossible;
    columns[0][i] = terms.working.response;
    // The terms already contain the weight of the observation. With mostWeight = 250, a term of 40
    // and a frequency of 10 give 250 rather than 400.
    weights[i] = std::min(terms.working.weight * frequency, start->mostWeight);
    totals.Merge({.constant = terms.constant * frequency,
                  .weights = weight,
                  .responses = its.response * weight,
                  .events = its.response * frequency,
                  .trials = its.trials * frequency,
                  .weightedEvents = its.response * weight,
                  .weightedTrials = its.trials * weight});
  }
}

// Writes a record for each row, also for those with flags, and counts nothing: AddBuffered does
// that when it reads the records.
void ModelSums::Reader::BufferRows(const SelectedRows& some, char* const* to) {
  rows.Read(some);
  rows.Shift();
  const RowValues& values = rows.values;
  const auto put = [&](std::size_t place, auto valueOf) {
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      const double value = valueOf(i);
      std::memcpy(to[i] + place * sizeof value, &value, sizeof value);
    }
  };
  const auto putIf = [&](std::size_t place, const DesignRows::Numbers& column) {
    if (place != ObservationLayout::kNone) put(place, [&](std::size_t i) { return column[i]; });
  };
  // The response goes in before offset and shift come off, because FindStart needs the observation
  // itself. AddBuffered subtracts both.
  put(layout.response,
      [&](std::size_t i) { return BufferedObservation::ResponseOf(values.response[i], values.flags[i]); });
  putIf(layout.weight, values.weight);
  putIf(layout.frequency, values.frequency);
  putIf(layout.trials, values.trials);
  putIf(layout.offset, values.offset);
  // Unlike the response, these columns are stored with the shift taken off, so AddBuffered must
  // not subtract it again. The ones of an intercept aren't stored, so k starts at 1 then.
  for (std::size_t k = layout.hasOnes; k < layout.plainCount; ++k) {
    put(layout.BufferedPlace(layout.plain + k),
        [&](std::size_t i) { return rows.Plain()[k][i] - shifts.plain[k + 1]; });
  }
  for (std::size_t k = 0; k < layout.classCount; ++k) {
    put(layout.BufferedPlace(layout.classes + k), [&](std::size_t i) { return rows.Classes()[k][i]; });
    put(layout.classPlaces + k, [&](std::size_t i) { return rows.ClassPlaces()[k][i]; });
  }
}

// `stride` is the number of bytes from one record to the next. Each record needs a real group,
// since there is no test for kNoGroup and the number is used as an index.
void ModelSums::Reader::AddBuffered(const char* buffered, std::size_t stride,
                                    std::span<const std::uint32_t> groups, ModelSums& sums) {
  while (!groups.empty()) {
    const std::size_t many = std::min(groups.size(), SelectedRows::kMost);
    count = 0;
    for (std::uint16_t i = 0; i < many; ++i) {
      const BufferedObservation its(layout, buffered + i * stride);
      sums.counts[groups[i]].Add(its.Flags(), its.Frequency());
      if (its.Flags() != 0) continue;
      const Observation observed = its.Observed();
      columns[0][count] = observed.response - observed.offset - shifts.plain[0];
      weights[count] = observed.weight * its.Frequency();
      for (std::size_t k = 0; k < layout.plainCount; ++k) columns[k + 1][count] = its[layout.plain + k];
      for (std::size_t k = 0; k < layout.classCount; ++k) {
        classes[k][count] = its[layout.classes + k];
        places[k][count] = its.ClassPlace(k);
      }
      taken[count] = i;
      groupOfRow[count++] = groups[i];
    }
    if (start) {
      FindStart(sums, [&](std::size_t i) {
        // Positions in taken count from the start of the current batch, so `buffered` may move on
        // only after this.
        const BufferedObservation its(layout, buffered + taken[i] * stride);
        return std::pair(its.Observed(), its.Frequency());
      });
    }
    if (count > 0) AddTaken(sums);
    buffered += many * stride;
    groups = groups.subspan(many);
  }
}

// Sets the origin of a group at first use and returns it unchanged from then on, since the
// products already added refer to it.
template <typename ValueOf>
std::span<const double> ModelSums::OriginOf(std::uint32_t group, ValueOf valueOf) {
  const std::span origin = std::span(origins).subspan(group * plainCount, plainCount);
  if (IsMissing(origin[0])) {
    for (std::size_t i = 0; i < plainCount; ++i) {
      const double value = valueOf(i);
      // An origin that isn't finite would spoil all later differences, so 0 takes its place. As
      // origin[0] isn't missing afterwards, this runs once for each group.
      origin[i] = hasOrigin[i] && std::isfinite(value) ? value : 0;
    }
  }
  return origin;
}

// The first row of a group becomes its origin and has differences of 0. If a column starts with
// 2001, a later 2003 enters the products as 2, with a square of 4 rather than 4012009.
void ModelSums::Reader::TakeOrigins(ModelSums& sums) {
  for (std::size_t row = 0; row < count; ++row) {
    const std::span<const double> origin =
        sums.OriginOf(groupOfRow[row], [&](std::size_t column) { return columns[column][row]; });
    for (std::size_t i = 0; i < plain; ++i) columns[i][row] -= origin[i];
  }
}

// Columns of later effects have higher numbers.
void ModelSums::Reader::AddClass(std::size_t effect, ModelSums& sums) {
  const DesignRows::Numbers* const values = columns.data();
  for (std::size_t row = 0; row < count; ++row) {
    // Places increase with the effect, so the first and the last earlier effect bound the range.
    // With places 2, 7 and 11, effect 2 adds to column 11 and needs [2, 8). Effect 0 has no
    // earlier columns.
    const std::size_t low = effect > 0 ? places[0][row] : 0,
                      high = effect > 0 ? places[effect - 1][row] + std::size_t{1} : 0;
    const auto [own, levels, first] = sums.classes[groupOfRow[row]].Of(places[effect][row], plain, low, high);
    const double factor = classes[effect][row] * weights[row];
    own[0] += factor * classes[effect][row];
    for (std::size_t k = 0; k < plain; ++k) own[k + 1] += factor * values[k][row];
    // Each pair of class columns is stored once, with the later one.
    for (std::size_t k = 0; k < effect; ++k) levels[places[k][row] - first] += factor * classes[k][row];
  }
}

// The result refers to the vectors of these sums, so it must not be used after Grow.
ModelSums::Group ModelSums::operator[](std::uint32_t group) const {
  Group found{counts[group], plainCount, {plain.data() + group * stride, stride}, {}};
  if (hasClasses) found.classes = &classes[group];
  if (hasLikelihood) found.likelihood = likelihoods[group];
  if (!hasOrigin.empty()) found.origin = std::span(origins).subspan(group * plainCount, plainCount);
  return found;
}

// Returns the sums of one group with its weighted means as origin. Deviations 0, 2 and 4 from 2001
// with weight 1 add up to 6, so the origin moves to 2003 and the sum of squares falls from 20 to
// 8. Without an origin the result is a plain copy.
ModelSums ModelSums::AboutMeans(const Group& group) const {
  ModelSums moved = Fresh();
  moved.Grow(1);
  if (!group.origin.empty() && !IsMissing(group.origin[0])) {
    const double weight = group.Product(kInterceptColumn, kInterceptColumn);
    // With a total weight of 0 the quotient isn't finite, and OriginOf stores 0 instead.
    moved.OriginOf(
        0, [&](std::size_t i) { return group.origin[i] + group.Product(i, kInterceptColumn) / weight; });
  }
  moved.Merge(0, group);
  return moved;
}

void ModelSums::Merge(std::uint32_t mine, const Group& other) {
  counts[mine].Merge(other.counts);
  if (hasLikelihood) likelihoods[mine].Merge(other.likelihood);
  // A group without an origin yet takes over the other one, and `by` is then all zero. If the
  // other origin is missing, no row was added there, and its zero products can be added as they
  // are.
  if (!other.origin.empty() && !IsMissing(other.origin[0])) {
    const std::span<const double> origin =
        OriginOf(mine, [&](std::size_t column) { return other.origin[column]; });
    std::vector<double> by(plainCount);
    std::ranges::transform(other.origin, origin, by.begin(), std::minus());
    return MergeAbout(mine, other, by);
  }
  AddUp(other.plain, &plain[mine * stride]);
  if (other.classes) classes[mine].Merge(*other.classes);
}

// Merges products after the columns have increased by the amounts in `by`.
void ModelSums::MergeAbout(std::uint32_t mine, const Group& other, std::span<const double> by) {
  const double weight = other.Product(kInterceptColumn, kInterceptColumn);
  double* next = &plain[mine * stride];
  for (std::size_t a = 0; a < plainCount; ++a) {
    const double sum = other.Product(a, kInterceptColumn);
    for (std::size_t b = 0; b <= a; ++b) {
      *next++ += other.Product(a, b) + by[a] * other.Product(b, kInterceptColumn) + by[b] * sum +
                 by[a] * by[b] * weight;
    }
  }
  if (!other.classes) return;
  ClassProducts moved = *other.classes;
  moved.MovePlain(by);
  classes[mine].Merge(moved);
}

void ModelSums::Save(std::uint32_t group, std::vector<std::byte>& bytes) const {
  const Group its = (*this)[group];
  Append(bytes, its.counts);
  Append(bytes, its.likelihood);
  Append(bytes, std::vector<double>(its.plain.begin(), its.plain.end()));
  Append(bytes, std::vector<double>(its.origin.begin(), its.origin.end()));
  if (hasClasses) its.classes->Save(bytes);
}

Status ModelSums::Merge(std::uint32_t group, std::span<const std::byte>& bytes) {
  RowCounts itsCounts;
  LikelihoodTotals itsLikelihood;
  std::vector<double> itsPlain, itsOrigin;
  ClassProducts itsClasses;
  // All parts are read and checked before the first one is added, so damaged bytes leave the group
  // unchanged.
  if (!TakeValue(bytes, itsCounts) || !TakeValue(bytes, itsLikelihood) || !TakeValue(bytes, itsPlain) ||
      !TakeValue(bytes, itsOrigin) || itsPlain.size() != stride || itsOrigin.size() != hasOrigin.size() ||
      (hasClasses && !itsClasses.Take(bytes))) {
    return ZOLT_E_INVALID_OPTION;
  }
  Merge(group,
        {itsCounts, plainCount, itsPlain, hasClasses ? &itsClasses : nullptr, itsLikelihood, itsOrigin});
  return {};
}

namespace {

struct Mean {
  double sum = 0;
  double count = 0;

  void Merge(const Mean& other) {
    sum += other.sum;
    count += other.count;
  }
};

// Weighted means of the response and the numeric columns over the first rows of a table, from which shifts
// are chosen.
struct FirstRows {
  DesignRows rows;
  const SearchStart* start;
  CachedStartTerms known{};
  Mean logWeight{};
  std::vector<Mean> means{1 + rows.Plain().size()};  // the response comes first

  void Add(const SelectedRows& some) {
    rows.Read(some);
    rows.Shift();
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      if (rows.values.flags[i] != 0) continue;
      const double frequency = rows.values.frequency[i];
      // With a start, this is the weight the search would begin with, so the shifts and mostWeight
      // suit the products that FindStart prepares.
      const double weight =
          frequency *
          (start ? known.Of(start->family, rows.values.Observed(i)).working.weight : rows.values.weight[i]);
      // Also drops NaN. The logarithm needs a positive weight.
      if (!(weight > 0)) continue;
      logWeight.Merge({std::log(weight), 1});
      auto mean = means.begin();
      const auto add = [&](double value) { (mean++)->Merge({value * weight, weight}); };
      add(rows.values.response[i] - rows.values.offset[i]);
      for (const DesignRows::Numbers& column : rows.Plain()) add(column[i]);
    }
  }
};

// The first rows may be in many small blocks.
Status ReadFirstRows(RequestContext& ccx, const VisibleTable& visible, FirstRows& first) {
  std::int64_t wanted = 4096;
  RowSource rows;
  RETURN_IF_FAILED(OpenVisibleRows(ccx, visible, rows));
  // Without a file the sums and counts stay 0, which adds nothing to the merge over the grid.
  if (!rows.file) return {};
  RowChunk chunk;
  for (const TableFile::Place& place : rows.file->Blocks()) {
    if (wanted == 0) break;
    // Blocks of 3000 and 2000 rows give ranges of 3000 and 1096 rows. Each range starts at 0, so
    // its end is the number of rows taken.
    chunk.push_back({&place, 0, std::min(place.block->rows, wanted)});
    wanted -= chunk.back().end;
  }
  return ccx.Threads().Run(1, [&](PoolThread& thread) -> Status {
    RowReader reader(rows);
    return AddRows(thread, reader, chunk, first);
  });
}

}  // namespace

Status FindShifts(RequestContext& ccx, const ModelDesign& design, const ClassColumns& columns, Shifts& shifts,
                  SearchStart* start) {
  constexpr double kMuch = 1000;  // relative to the geometric mean of the weights
  FirstRows first{{design, columns}, start};
  RETURN_IF_FAILED(Agreed(ccx, [&] { return ReadFirstRows(ccx, design.rows, first); }));
  // Sums and counts are merged rather than finished means, so that all nodes get the same shifts.
  // Products relative to different shifts couldn't simply be added.
  MergeOverGrid(ccx.Grid(), std::span(first.means));
  if (start) {
    MergeOverGrid(ccx.Grid(), std::span(&first.logWeight, 1));
    const auto& [sum, count] = first.logWeight;
    // Weights of 0.01 and 1 have the geometric mean 0.1, so the limit becomes 100. If no row has
    // weight, mostWeight stays as it was.
    if (count > 0) start->mostWeight = kMuch * std::exp(sum / count);
  }
  shifts.plain.clear();
  for (const bool mayShift : columns.MayShift(design)) {
    // The number of shifts stored so far is the number of the current column. A column without
    // weight or with a sum that isn't finite gets a shift of 0.
    const auto& [sum, count] = first.means[shifts.plain.size()];
    shifts.plain.push_back(mayShift && count > 0 && std::isfinite(sum) ? sum / count : 0);
  }
  return {};
}

}  // namespace zolt
