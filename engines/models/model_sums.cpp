#include "engines/models/model_sums.h"

#include <algorithm>

#include "groups/bytes.h"
#include "host/api/missing.h"
#include "numeric/linear/cross_products.h"
#include "numeric/linear/vectors.h"
#include "runtime/process/agree.h"
#include "scan/computed.h"
#include "scan/scan.h"

namespace zolt {
namespace {

constexpr std::int64_t kMostObservations = std::int64_t{1} << 53;

std::int64_t Observations(double frequency) {
  return frequency >= 0x1p53 ? kMostObservations : frequency > 0 ? static_cast<std::int64_t>(frequency) : 0;
}

void Enlarge(std::vector<double>& packed, std::int64_t rows) {
  const auto size = static_cast<std::size_t>(PackedRow(rows));
  if (packed.size() < size) packed.resize(size);
}

}  // namespace

void RowCounts::Add(std::uint8_t flags, double frequency) {
  const bool isValidation = flags & row_flag::validation;
  if (isValidation && flags & row_flag::noLevel) return;
  ++read;
  if (flags & ~row_flag::validation) return;
  const std::int64_t observations = Observations(frequency);
  ++taken;
  observationsTaken = std::min(observationsTaken + observations, kMostObservations);
  if (isValidation) return;
  ++used;
  observationsUsed = std::min(observationsUsed + observations, kMostObservations);
}

void RowCounts::Merge(const RowCounts& other) {
  read += other.read;
  taken += other.taken;
  used += other.used;
  observationsTaken = std::min(observationsTaken + other.observationsTaken, kMostObservations);
  observationsUsed = std::min(observationsUsed + other.observationsUsed, kMostObservations);
}

// Reads rows for one thread and adds them to groups.
class ModelSums::Reader {
 public:
  Reader(const ModelDesign& design, const ClassColumns& classColumns, const std::vector<double>& itsShifts,
         int process)
      : shifts(itsShifts),
        plain(shifts.size()),
        rows(design, classColumns, process),
        products(static_cast<std::int32_t>(SelectedRows::kMost)),
        columns(plain),
        classes(classColumns.Effects().size()),
        places(classes.size()),
        line(plain) {}

  void Add(const SelectedRows& some, const std::uint32_t* groupOf, std::vector<Group>& groups);

 private:
  std::size_t TakeRows(const std::uint32_t* groupOf, std::vector<Group>& groups);
  void AddClasses(Group& group, std::size_t row);

  const std::vector<double> shifts;
  const std::size_t plain;
  DesignRows rows;
  ColumnProducts products;
  // Of the rows that are in the fit.
  std::vector<DesignRows::Column> columns, classes;
  std::vector<DesignRows::Places> places;
  DesignRows::Column weights;
  std::array<std::uint32_t, SelectedRows::kMost> groupOfRow;
  std::vector<double> line;
};

ModelSums::ModelSums(const ModelDesign& design, const ClassColumns& columns, std::vector<double> shifts,
                     int process)
    : plain(shifts.size()) {
  readers = std::make_shared<IdleReaders<Reader>>([&design, &columns, its = std::move(shifts), process] {
    return std::make_unique<Reader>(design, columns, its, process);
  });
}

std::size_t ModelSums::PlainProducts() const {
  return static_cast<std::size_t>(PackedRow(static_cast<std::int64_t>(plain)));
}

void ModelSums::Grow(std::size_t count) {
  const std::size_t before = groups.size();
  groups.resize(count);
  for (std::size_t i = before; i < count; ++i) groups[i].products.resize(PlainProducts());
}

void ModelSums::Add(const SelectedRows& rows, const std::uint32_t* itsGroups) {
  readers->Lend([&](Reader& reader) { reader.Add(rows, itsGroups, groups); });
}

void ModelSums::Reader::Add(const SelectedRows& some, const std::uint32_t* groupOf,
                            std::vector<Group>& sums) {
  rows.Read(some);
  const std::size_t count = TakeRows(groupOf, sums);
  if (count == 0) return;
  const auto begin = groupOfRow.begin(), end = begin + static_cast<std::ptrdiff_t>(count);
  const bool isOneGroup = std::all_of(begin, end, [&](std::uint32_t group) { return group == *begin; });
  if (isOneGroup) {
    products.Add(columns.front().data(), static_cast<std::int32_t>(plain), static_cast<std::int32_t>(count),
                 weights.data(), sums[*begin].products.data());
    if (classes.empty()) return;
  }
  for (std::size_t row = 0; row < count; ++row) {
    Group& group = sums[groupOfRow[row]];
    for (std::size_t i = 0; i < plain; ++i) line[i] = columns[i][row];
    if (!isOneGroup) {
      zscp(line.data(), static_cast<std::int32_t>(plain), group.products.data(), weights[row]);
    }
    AddClasses(group, row);
  }
}

// Counts all rows and moves those that are in the fit together.
std::size_t ModelSums::Reader::TakeRows(const std::uint32_t* groupOf, std::vector<Group>& sums) {
  const RowValues& values = rows.values;
  std::array<std::uint16_t, SelectedRows::kMost> taken;
  std::size_t count = 0;
  for (std::uint16_t i = 0; i < rows.Size(); ++i) {
    if (groupOf[i] == kNoGroup) continue;
    sums[groupOf[i]].counts.Add(values.flags[i], values.frequency[i]);
    taken[count] = i;
    groupOfRow[count] = groupOf[i];
    count += values.flags[i] == 0;
  }
  const auto move = [&](const auto& from, auto& to, double shift) {
    for (std::size_t i = 0; i < count; ++i) to[i] = from[taken[i]] - shift;
  };
  for (std::size_t i = 0; i < count; ++i) {
    const std::size_t row = taken[i];
    columns[0][i] = values.response[row] - values.offset[row] - shifts[0];
    weights[i] = values.weight[row] * values.frequency[row];
  }
  for (std::size_t i = 1; i < plain; ++i) move(rows.Plain()[i - 1], columns[i], shifts[i]);
  for (std::size_t i = 0; i < classes.size(); ++i) {
    move(rows.Classes()[i], classes[i], 0);
    for (std::size_t k = 0; k < count; ++k) places[i][k] = rows.ClassPlaces()[i][taken[k]];
  }
  return count;
}

void ModelSums::Reader::AddClasses(Group& group, std::size_t row) {
  for (std::size_t i = 0; i < classes.size(); ++i) {
    const auto place = static_cast<std::int64_t>(plain + places[i][row]);
    const double value = classes[i][row], factor = value * weights[row];
    Enlarge(group.products, place + 1);
    double* const target = group.products.data() + PackedRow(place);
    hzvxay11(factor, target, line.data(), static_cast<std::int64_t>(plain));
    // Columns of later effects follow those of earlier ones.
    for (std::size_t k = 0; k <= i; ++k) target[plain + places[k][row]] += factor * classes[k][row];
  }
}

void ModelSums::Merge(Group& mine, const Group& other) const {
  mine.counts.Merge(other.counts);
  if (mine.products.size() < other.products.size()) mine.products.resize(other.products.size());
  zvxy111(mine.products.data(), mine.products.data(), other.products.data(), std::ssize(other.products));
}

void ModelSums::Merge(std::uint32_t mine, const ModelSums& other, std::uint32_t theirs) {
  Merge(groups[mine], other.groups[theirs]);
}

void ModelSums::Save(std::uint32_t group, std::vector<std::byte>& bytes) const {
  Append(bytes, groups[group].counts);
  Append(bytes, groups[group].products);
}

Status ModelSums::Merge(std::uint32_t group, std::span<const std::byte>& bytes) {
  Group other;
  if (!TakeValue(bytes, other.counts) || !TakeValue(bytes, other.products)) return ZOLT_E_INVALID_OPTION;
  Merge(groups[group], other);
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
  std::vector<Mean> means{rows.Plain().size() + 1};

  void Add(const SelectedRows& some) {
    rows.Read(some);
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      if (rows.values.flags[i] != 0) continue;
      means[0].Merge({rows.values.response[i] - rows.values.offset[i], 1});
      for (std::size_t k = 1; k < means.size(); ++k) {
        const double value = rows.Plain()[k - 1][i];
        if (!IsMissing(value)) means[k].Merge({value, 1});
      }
    }
  }
};

Status ReadFirstRows(RequestContext& ccx, FirstRows& first) {
  constexpr std::int64_t kEnough = 4096;
  RowSource rows;
  RETURN_IF_FAILED(FindRows(ccx, rows));
  if (!rows.file || rows.file->Blocks().empty()) return {};
  const TableFile::Place& place = rows.file->Blocks().front();
  const Share share{{&place, 0, std::min(place.block->rows, kEnough)}};
  return ccx.Workers().Run(1, [&](Worker& worker) -> Status {
    RowReader reader(rows);
    return AddRows(worker, reader, share, first);
  });
}

}  // namespace

Status FindShifts(RequestContext& ccx, const ModelDesign& design, const ClassColumns& columns,
                  std::vector<double>& shifts) {
  FirstRows first{{design, columns, ccx.Grid().Rank()}};
  shifts.assign(first.means.size(), 0);
  if (!design.hasIntercept) return {};
  RETURN_IF_FAILED(Agreed(ccx, [&] { return ReadFirstRows(ccx, first); }));
  MergeOverGrid(ccx.Grid(), std::span(first.means));
  for (std::size_t i = 0; i < shifts.size(); ++i) {
    const auto& [sum, count] = first.means[i];
    const bool isIntercept = i == 1;
    if (!isIntercept && count > 0 && std::isfinite(sum)) shifts[i] = sum / count;
  }
  return {};
}

}  // namespace zolt
