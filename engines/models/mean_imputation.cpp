/*
 * Sums each design column over the rows in the fit, separately by group, and turns the sums into
 * the weighted means that later stand in for missing numbers. FindMeans scans the rows once with
 * pooled readers, divides the merged sums, broadcasts the result and then attaches it to the
 * design. Effects without class variables have the first column numbers and class columns follow,
 * in the sums as well as in the means.
 */
#include "engines/models/mean_imputation.h"

#include <algorithm>

#include "engines/models/design_rows.h"
#include "engines/models/reader_pool.h"
#include "groups/scan_groups.h"
#include "groups/serialization.h"
#include "host/api/missing.h"
#include "scan/merge_objects.h"

namespace zolt {
namespace {

// Weighted sums of the columns of one group. Columns are added when rows use them.
struct WeightedSums {
  struct Sum {
    double sum = 0;
    // Differs between columns of one group, since a row with a missing number adds nothing to that
    // column.
    double weight = 0;
  };
  std::vector<Sum> columns;

  void Add(std::size_t column, double value, double weight) {
    if (column >= columns.size()) columns.resize(column + 1);
    columns[column].sum += value * weight;
    columns[column].weight += weight;
  }
  void Merge(const WeightedSums& other) {
    columns.resize(std::max(columns.size(), other.columns.size()));
    for (std::size_t i = 0; i < other.columns.size(); ++i) {
      columns[i].sum += other.columns[i].sum;
      columns[i].weight += other.columns[i].weight;
    }
  }
  void Save(std::vector<std::byte>& bytes) const { Append(bytes, columns); }
  Status Merge(std::span<const std::byte> bytes) {
    WeightedSums other;
    if (!TakeValue(bytes, other.columns)) return ZOLT_E_INVALID_OPTION;
    Merge(other);
    return {};
  }
};

class SumsOfColumns : public StatePerGroup<WeightedSums> {
 public:
  using Readers = std::shared_ptr<ReaderPool<DesignRows>>;

  explicit SumsOfColumns(Readers itsReaders = {}) : readers(std::move(itsReaders)) {}

  SumsOfColumns Fresh() const { return SumsOfColumns(readers); }
  void Add(const SelectedRows& rows, const std::uint32_t* groups) {
    readers->WithReader([&](DesignRows& design) {
      design.Read(rows);
      for (std::size_t row = 0; row < design.Size(); ++row) {
        // Rows with any flag, validation rows among them, stay out of the means.
        if (groups[row] != kNoGroup && design.values.flags[row] == 0) Add(design, row, (*this)[groups[row]]);
      }
    });
  }

 private:
  static void Add(const DesignRows& design, std::size_t row, WeightedSums& sums) {
    const double weight = design.values.weight[row] * design.values.frequency[row];
    const std::size_t plain = design.Plain().size();
    for (std::size_t i = 0; i < plain; ++i) {
      const double value = design.Plain()[i][row];
      if (!IsMissing(value)) sums.Add(i, value, weight);
    }
    for (std::size_t i = 0; i < design.Classes().size(); ++i) {
      const double value = design.Classes()[i][row];
      // With 2 plain columns, a value at class place 3 goes to column 5. Rows of other levels
      // don't add to it, so this becomes a mean within the level.
      if (!IsMissing(value)) sums.Add(plain + design.ClassPlaces()[i][row], value, weight);
    }
  }

  Readers readers;
};

}  // namespace

ColumnMeans::ColumnMeans(const ModelDesign& design) : groups(design.groups.keys) {}

void ColumnMeans::Save(std::vector<std::byte>& bytes) const {
  for (std::uint32_t group = 0; group < values.size(); ++group) {
    groups.Save(group, bytes);
    Append(bytes, values[group]);
  }
}

Status ColumnMeans::Merge(std::span<const std::byte> bytes) {
  while (!bytes.empty()) {
    // Keys and means are appended in step, so this has to start from an object without groups.
    if (groups.Load(bytes) == kNoGroup || !TakeValue(bytes, values.emplace_back()))
      return ZOLT_E_INVALID_OPTION;
  }
  return {};
}

Status FindMeans(RequestContext& ccx, ModelDesign& design, const ClassColumns& columns) {
  const auto readers =
      std::make_shared<ReaderPool<DesignRows>>([&] { return std::make_unique<DesignRows>(design, columns); });
  Groups<SumsOfColumns> sums;
  RETURN_IF_FAILED(
      ScanGroups(ccx, design.rows, design.groups, SumsOfColumns(readers), sums, GroupsAt::General));
  const auto means = std::make_shared<ColumnMeans>(design);
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    for (const GroupPlace group : OrderGroups(sums, design.groups.orders)) {
      (void)means->groups.Take(sums.Keys(group), group.number);
      std::vector<double>& itsMeans = means->values.emplace_back();
      // A column without weight gets 0 instead of a division by zero. The list ends at the last
      // column that rows of the group used.
      for (const auto& [sum, weight] : sums[group].columns) itsMeans.push_back(weight > 0 ? sum / weight : 0);
    }
    return Status();
  }));
  RETURN_IF_FAILED(BroadcastObject(ccx.Grid(), *means));
  // Set only after the scan, which has to see missing numbers as missing.
  design.means = means;
  return {};
}

}  // namespace zolt
