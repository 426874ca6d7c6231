#include "engines/clusters/point_columns.h"

#include <algorithm>
#include <cmath>

#include "host/api/missing.h"
#include "scan/missing_value_filter.h"

namespace zolt {

Status PointColumns::Find(RequestContext& ccx, const VisibleTable& visible,
                          std::span<const FormattedColumn> wanted, const TermRules* rules) {
  for (const FormattedColumn& column : wanted) {
    const ValueLocation place = PlaceOf(*column.column);
    if (rules && place.isText) {
      documents.push_back(place);
      continue;
    }
    LevelList levels;
    if (place.isText) {
      GroupBy groupBy;
      RETURN_IF_FAILED(Agreed(ccx, [&] { return groupBy.AddTexts(ccx, visible, column); }));
      RETURN_IF_FAILED(ListLevels(ccx, visible, groupBy, levels));
    }
    columns.push_back({column, place, std::move(levels)});
  }
  return documents.empty() ? Status() : DocumentTerms::Find(ccx, visible, documents, *rules, terms);
}

PointReader::PointReader(const PointColumns& itsColumns) : columns(itsColumns) {
  for (const PointColumns::Column& column : columns.columns) {
    column.levels ? levels.emplace_back(*column.levels) : levels.emplace_back();
  }
  if (columns.terms) terms.emplace(columns.terms);
}

void PointReader::Read(const SelectedRows& rows, double* points, bool* arePoints) {
  std::fill_n(arePoints, rows.Size(), true);
  for (std::size_t column = 0; column < levels.size(); ++column, points += SelectedRows::kMost) {
    if (levels[column]) {
      std::uint32_t found[SelectedRows::kMost];
      levels[column]->Find(rows, found);
      std::transform(found, found + rows.Size(), points,
                     [](std::uint32_t level) { return level == kNoGroup ? kMissing : level; });
    } else {
      rows.Gather(columns.columns[column].place, points);
    }
    for (std::size_t i = 0; i < rows.Size(); ++i) arePoints[i] &= !std::isnan(points[i]);
  }
  for (const ValueLocation& document : columns.documents) {
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      arePoints[i] &= HasValue(document, rows.Row(i), document.isComputed ? rows.Computed(i) : nullptr);
    }
  }
}

void PointReader::ReadAll(const SelectedRows& rows, double* points, bool* arePoints) {
  Read(rows, points, arePoints);
  if (!terms) return;
  double* const weights = points + levels.size() * SelectedRows::kMost;
  std::fill_n(weights, columns.terms->Size() * SelectedRows::kMost, 0.0);
  for (std::size_t i = 0; i < rows.Size(); ++i) {
    for (const auto& [term, weight] : terms->Read(rows, i)) weights[term * SelectedRows::kMost + i] = weight;
  }
}

void PointReader::ReadAll(const SelectedRows& rows, SparseRows& points, bool* arePoints) {
  std::vector<double> numbers(levels.size() * SelectedRows::kMost);
  Read(rows, numbers.data(), arePoints);
  points.Clear();
  for (std::size_t i = 0; i < rows.Size(); ++i, points.EndPoint()) {
    if (!arePoints[i]) continue;
    for (std::uint32_t column = 0; column < levels.size(); ++column) {
      points.Add(column, numbers[column * SelectedRows::kMost + i]);
    }
    if (!terms) continue;
    for (const auto& [term, weight] : terms->Read(rows, i)) {
      points.Add(static_cast<std::uint32_t>(levels.size()) + term, weight);
    }
  }
}

DenseColumns DensePoints(const PointColumns& columns) {
  const auto read = [reader = PointReader(columns)](const SelectedRows& rows, double* points,
                                                    std::uint32_t*) mutable {
    bool arePoints[SelectedRows::kMost];
    reader.ReadAll(rows, points, arePoints);
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      if (!arePoints[i]) points[i] = kMissing;
    }
  };
  return {.numbers = {}, .onlyComplete = true, .further = {.numbers = columns.Dimension(), .find = read}};
}

}  // namespace zolt
