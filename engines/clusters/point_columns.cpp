/*
 * Turns rows into points, stored coordinate by coordinate with SelectedRows::kMost places for
 * each. PointColumns::Find must come first and decides which columns become coordinates and which
 * are documents; Standardize may follow and scans the rows twice. PointReaders refer to these
 * columns instead of copying them, so a new mean or deviation takes effect in existing readers.
 * Read gives the coordinates of columns, and both ReadAll methods build on it to add the terms.
 */
#include "engines/clusters/point_columns.h"

#include <algorithm>
#include <cmath>

#include "host/api/missing.h"
#include "numeric/statistics/compensated_sum.h"
#include "scan/missing_value_filter.h"
#include "scan/scan.h"

namespace zolt {
namespace {

// Sums up the coordinates of each column, or their squares.
struct CoordinateSums {
  const PointColumns& columns;
  const bool areSquares;
  PerThread<PointReader>& readers;
  // Terms have no sums, as they aren't standardized.
  std::vector<CompensatedSum> sums = std::vector<CompensatedSum>(columns.Columns().size());
  PointReader* reader = nullptr;

  void Begin(PoolThread& thread) { reader = &readers.Of(thread, columns); }
  void Add(const SelectedRows& rows) {
    std::vector<double> points(sums.size() * SelectedRows::kMost);
    bool arePoints[SelectedRows::kMost];
    reader->Read(rows, points.data(), arePoints);
    for (std::size_t column = 0; column < sums.size(); ++column) {
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        const double coordinate = points[column * SelectedRows::kMost + i];
        // A row with any missing value counts for no column, so means and deviations describe just
        // the rows that become points.
        if (!arePoints[i]) continue;
        sums[column].Add(areSquares ? coordinate * coordinate : coordinate);
        ++sums[column].count;
      }
    }
  }
  void Merge(const CoordinateSums& other) {
    for (std::size_t column = 0; column < sums.size(); ++column) sums[column].Merge(other.sums[column]);
  }
  Status MergeOver(Communicator& grid, Status mine) { return MergeOverGrid(grid, mine, std::span(sums)); }
};

}  // namespace

Status PointColumns::Find(RequestContext& ccx, const VisibleTable& visible,
                          std::span<const FormattedColumn> wanted, const TermRules* rules) {
  for (const FormattedColumn& column : wanted) {
    const ValueLocation place = PlaceOf(*column.column);
    // Documents take no coordinate of their own. If a document stands between two numbers, these
    // have the coordinates 0 and 1.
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

Status PointColumns::Standardize(RequestContext& ccx, const VisibleTable& visible) {
  constexpr double kRounding = 1e-12;  // relative deviation of a constant column
  PerThread<PointReader> readers(ccx.Threads());
  // The first pass finds the means. Readers subtract them in the second one, which sums up squares.
  for (const bool areCentred : {false, true}) {
    CoordinateSums found{*this, areCentred, readers};
    RETURN_IF_FAILED(RowScan(ccx, visible).Run(found));
    // Without points the counts are 0, and the mean 0 and deviation 1 remain, which leave values
    // unchanged.
    for (std::size_t i = 0; i < columns.size() && found.sums[i].count > 0; ++i) {
      Column& column = columns[i];
      // In the second pass this is the variance, divided by the number of points. Values 2, 4 and
      // 6 have the mean 4 and the squares 4, 0 and 4, hence the deviation sqrt(8 / 3), about 1.63.
      const double mean = found.sums[i].Total() / found.sums[i].count;
      if (!areCentred) {
        column.mean = mean;
      } else if (std::sqrt(mean) > kRounding * std::abs(column.mean)) {
        // A constant column keeps the deviation 1. Dividing by 0 or by a mere rounding error would
        // produce useless or huge coordinates.
        column.deviation = std::sqrt(mean);
      }
    }
  }
  return {};
}

PointReader::PointReader(const PointColumns& itsColumns) : columns(itsColumns) {
  for (const PointColumns::Column& column : columns.columns) {
    // Columns of numbers get an empty entry, so that indices match those of the columns.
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
      // Level indices are used as numbers from here on and are standardized like them.
      std::transform(found, found + rows.Size(), points,
                     [](std::uint32_t level) { return level == kNoGroup ? kMissing : level; });
    } else {
      rows.Gather(columns.columns[column].place, points);
    }
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      arePoints[i] &= !std::isnan(points[i]);
      points[i] = columns.columns[column].Standardize(points[i]);
    }
  }
  for (const ValueLocation& document : columns.documents) {
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      // Documents only decide here whether the row is a point. Their contents are read through
      // `terms`.
      arePoints[i] &= HasValue(document, rows.Row(i), document.isComputed ? rows.Computed(i) : nullptr);
    }
  }
}

void PointReader::ReadAll(const SelectedRows& rows, double* points, bool* arePoints) {
  Read(rows, points, arePoints);
  if (!terms) return;
  double* const weights = points + levels.size() * SelectedRows::kMost;
  // Just the terms that occur in a row are returned below, so all other weights must be 0
  // beforehand.
  std::fill_n(weights, columns.terms->Size() * SelectedRows::kMost, 0.0);
  for (std::size_t i = 0; i < rows.Size(); ++i) {
    // With two columns, the weight of term 3 in row 5 is at (2 + 3) * SelectedRows::kMost + 5.
    for (const auto& [term, weight] : terms->Read(rows, i)) weights[term * SelectedRows::kMost + i] = weight;
  }
}

void PointReader::ReadAll(const SelectedRows& rows, SparseRows& points, bool* arePoints) {
  std::vector<double> numbers(levels.size() * SelectedRows::kMost);
  Read(rows, numbers.data(), arePoints);
  points.Clear();
  // EndPoint is in the loop header so that it also runs after `continue`. A row that is no point
  // thus leaves an empty one, and later points keep the index of their row.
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
  // The function owns its reader, which changes while reading; hence `mutable`. Each copy of the
  // function has a reader of its own.
  const auto read = [reader = PointReader(columns)](const SelectedRows& rows, double* points,
                                                    std::uint32_t*) mutable {
    bool arePoints[SelectedRows::kMost];
    reader.ReadAll(rows, points, arePoints);
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      // One missing coordinate is enough to exclude the row, since only complete rows are wanted.
      // This matters for a missing document, which leaves no gap in the numbers.
      if (!arePoints[i]) points[i] = kMissing;
    }
  };
  return {.numbers = {}, .onlyComplete = true, .further = {.numbers = columns.Dimension(), .find = read}};
}

}  // namespace zolt
