#include "engines/models/model_sums.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <functional>
#include <numeric>
#include <optional>
#include <string_view>

#include "groups/bytes.h"
#include "host/api/missing.h"
#include "numeric/linear/cross_products.h"
#include "numeric/linear/vectors.h"
#include "runtime/process/agree.h"
#include "scan/computed.h"
#include "scan/scan.h"

namespace zolt {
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

Observation ObservationOf(const RowValues& values, std::size_t row) {
  return {values.response[row], values.trials[row], values.weight[row], values.offset[row]};
}

}  // namespace

// What the start of a search takes from an observation.
struct StartTerms {
  StartTerms(const Family& family, const Observation& its)
      : isPossible(CheckResponseValue(family.kind, its.response).Ok()),
        constant(isPossible ? LikelihoodConstant(family, its) : 0) {
    if (!isPossible || !GetPseudoData(family, its, working)) working = {0, 0};
    working.weight *= its.weight;
  }

  bool isPossible;
  double constant;
  WorkingResponse working{0, 0};  // weighs nothing where a search can't start from
};

// Responses of few values come again and again.
class KnownStarts {
 public:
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

// Reads rows for one thread and adds them to groups.
class ModelSums::Reader {
 public:
  Reader(const ModelDesign& design, const ClassColumns& classColumns, const Shifts& itsShifts,
         const SearchStart* itsStart)
      : shifts(itsShifts),
        start(itsStart),
        plain(shifts.plain.size()),
        countsRows(!design.frequency),
        rows(design, classColumns),
        columns(plain),
        classes(classColumns.Effects().size()),
        places(classes.size()),
        line(plain) {}

  void Add(const SelectedRows& some, const std::uint32_t* groupOf, ModelSums& sums);

 private:
  void TakeRows(const std::uint32_t* groupOf, ModelSums& sums);
  void MoveRows();
  void FindStart(ModelSums& sums);
  void AddClasses(std::vector<double>& target, std::size_t row);

  const Shifts shifts;
  const SearchStart* const start;
  const std::size_t plain;
  const bool countsRows;  // each of them is one observation
  DesignRows rows;
  ColumnProducts products;
  // Of the rows that are in the fit.
  std::size_t count = 0;
  std::array<std::uint16_t, SelectedRows::kMost> taken;
  std::array<std::uint32_t, SelectedRows::kMost> groupOfRow;
  std::vector<DesignRows::Numbers> columns, classes;
  std::vector<DesignRows::Places> places;
  DesignRows::Numbers weights;
  std::vector<double> line;
  KnownStarts known;
};

ModelSums::ModelSums(const ModelDesign& design, const ClassColumns& columns, const Shifts& shifts,
                     const SearchStart* start)
    : hasClasses(!columns.Effects().empty()), hasLikelihood(start != nullptr) {
  const std::int64_t count = std::ssize(shifts.plain);
  stride = static_cast<std::size_t>(PackedRow(count));
  const std::int64_t most = count + columns.MostColumns();
  bytesPerGroup = sizeof(RowCounts) + static_cast<std::size_t>(PackedRow(most)) * sizeof(double);
  readers = std::make_shared<IdleReaders<Reader>>([&design, &columns, shifts, start] {
    return std::make_unique<Reader>(design, columns, shifts, start);
  });
}

ModelSums ModelSums::Fresh() const {
  ModelSums fresh;
  fresh.readers = readers;
  fresh.stride = stride;
  fresh.bytesPerGroup = bytesPerGroup;
  fresh.hasClasses = hasClasses;
  fresh.hasLikelihood = hasLikelihood;
  return fresh;
}

void ModelSums::Grow(std::size_t count) {
  counts.resize(count);
  plain.resize(count * stride);
  if (hasClasses) classes.resize(count);
  if (hasLikelihood) likelihoods.resize(count);
}

void ModelSums::Add(const SelectedRows& rows, const std::uint32_t* groups) {
  readers->Lend([&](Reader& reader) { reader.Add(rows, groups, *this); });
}

void ModelSums::Reader::Add(const SelectedRows& some, const std::uint32_t* groupOf, ModelSums& sums) {
  rows.Read(some);
  TakeRows(groupOf, sums);
  if (count == 0) return;
  MoveRows();
  if (start) FindStart(sums);
  const auto productsOf = [&](std::size_t row) { return &sums.plain[groupOfRow[row] * sums.stride]; };
  const auto length = static_cast<std::int32_t>(plain);
  const bool isOneGroup = std::all_of(groupOfRow.begin(), groupOfRow.begin() + count,
                                      [&](std::uint32_t group) { return group == groupOfRow[0]; });
  if (isOneGroup) {
    products.Add(columns.front().data(), SelectedRows::kMost, plain, count, weights.data(), productsOf(0));
    if (classes.empty()) return;
  }
  for (std::size_t row = 0; row < count; ++row) {
    for (std::size_t i = 0; i < plain; ++i) line[i] = columns[i][row];
    if (!isOneGroup) zscp(line.data(), length, productsOf(row), weights[row]);
    if (!classes.empty()) AddClasses(sums.classes[groupOfRow[row]], row);
  }
}

// Counts all rows and chooses those that are in the fit.
void ModelSums::Reader::TakeRows(const std::uint32_t* groupOf, ModelSums& sums) {
  const RowValues& values = rows.values;
  const std::size_t size = rows.Size();
  const auto isFirst = [&](std::uint32_t group) { return group == groupOf[0]; };
  const bool areAllUsed = std::all_of(values.flags.begin(), values.flags.begin() + size, std::logical_not());
  count = 0;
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
    taken[count] = i;
    groupOfRow[count] = groupOf[i];
    count += values.flags[i] == 0;
  }
}

// Moves the values of these rows together.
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
    move(rows.Classes()[i], classes[i], shifts.classes[i]);
    for (std::size_t k = 0; k < count; ++k) places[i][k] = rows.ClassPlaces()[i][taken[k]];
  }
}

void ModelSums::Reader::FindStart(ModelSums& sums) {
  const RowValues& values = rows.values;
  for (std::size_t i = 0; i < count; ++i) {
    const std::size_t row = taken[i];
    const Observation its = ObservationOf(values, row);
    const double frequency = values.frequency[row], weight = its.weight * frequency;
    LikelihoodTotals& totals = sums.likelihoods[groupOfRow[i]];
    const StartTerms& terms = known.Of(start->family, its);
    if (!terms.isPossible) ++totals.impossible;
    columns[0][i] = terms.working.response;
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

void ModelSums::Reader::AddClasses(std::vector<double>& target, std::size_t row) {
  const std::int64_t before = PackedRow(static_cast<std::int64_t>(plain));
  for (std::size_t i = 0; i < classes.size(); ++i) {
    const auto place = static_cast<std::int64_t>(plain + places[i][row]);
    const auto begin = static_cast<std::size_t>(PackedRow(place) - before),
               end = begin + static_cast<std::size_t>(place) + 1;
    if (target.size() < end) target.resize(end);
    double* const sums = target.data() + begin;
    const double factor = classes[i][row] * weights[row];
    for (std::size_t k = 0; k < plain; ++k) sums[k] += factor * line[k];
    // Columns of later effects follow those of earlier ones.
    for (std::size_t k = 0; k <= i; ++k) sums[plain + places[k][row]] += factor * classes[k][row];
  }
}

ModelSums::Group ModelSums::operator[](std::uint32_t group) const {
  Group found{counts[group], {plain.data() + group * stride, stride}, {}};
  if (hasClasses) found.classes = classes[group];
  if (hasLikelihood) found.likelihood = likelihoods[group];
  return found;
}

void ModelSums::Merge(std::uint32_t mine, const Group& other) {
  counts[mine].Merge(other.counts);
  const auto add = [](double* to, std::span<const double> products) {
    zvxy111(to, to, products.data(), std::ssize(products));
  };
  add(&plain[mine * stride], other.plain);
  if (hasLikelihood) likelihoods[mine].Merge(other.likelihood);
  if (!hasClasses) return;
  std::vector<double>& its = classes[mine];
  if (its.size() < other.classes.size()) its.resize(other.classes.size());
  add(its.data(), other.classes);
}

void ModelSums::Save(std::uint32_t group, std::vector<std::byte>& bytes) const {
  const Group its = (*this)[group];
  Append(bytes, its.counts);
  Append(bytes, its.likelihood);
  for (const std::span<const double> products : {its.plain, its.classes}) {
    Append(bytes, std::uint64_t{products.size()});
    Append(bytes, std::string_view(reinterpret_cast<const char*>(products.data()), products.size_bytes()));
  }
}

Status ModelSums::Merge(std::uint32_t group, std::span<const std::byte>& bytes) {
  RowCounts itsCounts;
  LikelihoodTotals itsLikelihood;
  std::vector<double> itsPlain, itsClasses;
  if (!TakeValue(bytes, itsCounts) || !TakeValue(bytes, itsLikelihood) || !TakeValue(bytes, itsPlain) ||
      !TakeValue(bytes, itsClasses) || itsPlain.size() != stride) {
    return ZOLT_E_INVALID_OPTION;
  }
  Merge(group, {itsCounts, itsPlain, itsClasses, itsLikelihood});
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

struct FirstRows {
  DesignRows rows;
  const SearchStart* start;
  KnownStarts known{};
  Mean logWeight{};
  std::vector<Mean> means{1 + rows.Plain().size() + rows.Classes().size()};  // the response comes first

  void Add(const SelectedRows& some) {
    rows.Read(some);
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      if (rows.values.flags[i] != 0) continue;
      const double frequency = rows.values.frequency[i];
      const double weight =
          frequency * (start ? known.Of(start->family, ObservationOf(rows.values, i)).working.weight
                             : rows.values.weight[i]);
      if (!(weight > 0)) continue;
      logWeight.Merge({std::log(weight), 1});
      auto mean = means.begin();
      const auto add = [&](double value) { (mean++)->Merge({value * weight, weight}); };
      add(rows.values.response[i] - rows.values.offset[i]);
      for (const DesignRows::Numbers& column : rows.Plain()) add(column[i]);
      for (const DesignRows::Numbers& column : rows.Classes()) add(column[i]);
    }
  }
};

Status ReadFirstRows(RequestContext& ccx, const Work& work, FirstRows& first) {
  constexpr std::int64_t kEnough = 4096;
  RowSource rows;
  RETURN_IF_FAILED(FindRows(ccx, work, rows));
  if (!rows.file || rows.file->Blocks().empty()) return {};
  const TableFile::Place& place = rows.file->Blocks().front();
  const Share share{{&place, 0, std::min(place.block->rows, kEnough)}};
  return ccx.Workers().Run(1, [&](Worker& worker) -> Status {
    RowReader reader(rows);
    return AddRows(worker, reader, share, first);
  });
}

}  // namespace

Status FindShifts(RequestContext& ccx, const ModelDesign& design, const ClassColumns& columns, Shifts& shifts,
                  SearchStart* start) {
  constexpr double kMuch = 1000;  // beside what a row usually weighs
  FirstRows first{{design, columns}, start};
  RETURN_IF_FAILED(Agreed(ccx, [&] { return ReadFirstRows(ccx, design.rows, first); }));
  MergeOverGrid(ccx.Grid(), std::span(first.means));
  if (start) {
    MergeOverGrid(ccx.Grid(), std::span(&first.logWeight, 1));
    const auto& [sum, count] = first.logWeight;
    if (count > 0) start->mostWeight = kMuch * std::exp(sum / count);
  }
  const auto meanIf = [&](bool isWanted, std::size_t place) {
    const auto& [sum, count] = first.means[place];
    return isWanted && count > 0 && std::isfinite(sum) ? sum / count : 0;
  };
  shifts.plain = {meanIf(design.hasIntercept, 0)};
  const std::size_t plain = 1 + first.rows.Plain().size();
  for (std::size_t i = 0; i < design.effects.Effects().size(); ++i) {
    const bool hasClasses = !design.effects.Effects()[i]->classVars.empty();
    std::vector<double>& its = hasClasses ? shifts.classes : shifts.plain;
    its.push_back(meanIf(design.BaseOf(i) >= 0, hasClasses ? plain + its.size() : its.size()));
  }
  return {};
}

}  // namespace zolt
