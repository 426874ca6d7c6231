// Converts rows to points with a coordinate for each column: numbers unchanged, texts as the indices of their
// levels, and both standardized on request. Alternatively texts are documents, whose terms have coordinates
// after those of the numbers.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "engines/clusters/document_terms.h"
#include "engines/clusters/sparse_points.h"
#include "groups/list_levels.h"
#include "request/columns.h"
#include "scan/dense_scan.h"

namespace zolt {

// The columns that the coordinates are read from.
class PointColumns {
 public:
  struct Column {
    FormattedColumn source;
    ValueLocation place;
    LevelList levels;  // of a text column
    double mean = 0, deviation = 1;

    double Standardize(double value) const { return (value - mean) / deviation; }
    double Restore(double coordinate) const { return coordinate * deviation + mean; }
  };

  // With `documents`, text columns are documents. Collective.
  Status Find(RequestContext& ccx, const VisibleTable& visible, std::span<const FormattedColumn> wanted,
              const TermRules* documents = nullptr);
  // Gives the columns the mean 0 and the standard deviation 1. Collective.
  Status Standardize(RequestContext& ccx, const VisibleTable& visible);

  // The columns with a coordinate of their own, which come first.
  const std::vector<Column>& Columns() const { return columns; }
  const std::shared_ptr<const DocumentTerms>& Terms() const { return terms; }
  std::size_t Dimension() const { return columns.size() + (terms ? terms->Size() : 0); }

 private:
  friend class PointReader;

  std::vector<Column> columns;
  std::shared_ptr<const DocumentTerms> terms;
  std::vector<ValueLocation> documents;  // text columns without a coordinate of their own
};

// Reads the points of rows. Not thread-safe.
class PointReader {
 public:
  explicit PointReader(const PointColumns& itsColumns);

  // Reads the coordinates of columns, SelectedRows::kMost apart. A row with a missing value or a missing
  // document is no point.
  void Read(const SelectedRows& rows, double* points, bool* arePoints);
  // The same, followed by the coordinates of the terms.
  void ReadAll(const SelectedRows& rows, double* points, bool* arePoints);
  void ReadAll(const SelectedRows& rows, SparseRows& points, bool* arePoints);
  bool HasTerms() const { return terms.has_value(); }

 private:
  const PointColumns& columns;
  std::vector<std::optional<GroupKeys>> levels;
  std::optional<DocumentReader> terms;
};

// For dense scans of the points. `columns` must outlive the result.
DenseColumns DensePoints(const PointColumns& columns);

}  // namespace zolt
