// Rows as points, with a coordinate for each column. Numbers are as they are. Texts are the places of their
// levels, from 0 on, among those that rows have; or they are documents, whose terms have coordinates behind
// those of the numbers.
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

class PointColumns {
 public:
  struct Column {
    FormattedColumn source;
    ValuePlace place;
    LevelList levels;  // of a text
  };

  // With `documents` texts are such. Collective.
  Status Find(RequestContext& ccx, const Work& work, std::span<const FormattedColumn> wanted,
              const TermRules* documents = nullptr);

  // Those that have a coordinate each, the first ones.
  const std::vector<Column>& Columns() const { return columns; }
  const std::shared_ptr<const DocumentTerms>& Terms() const { return terms; }
  std::size_t Dimension() const { return columns.size() + (terms ? terms->Size() : 0); }

 private:
  friend class PointReader;

  std::vector<Column> columns;
  std::shared_ptr<const DocumentTerms> terms;
  std::vector<ValuePlace> documents;  // texts that have no coordinate of their own
};

// Serves one worker.
class PointReader {
 public:
  explicit PointReader(const PointColumns& itsColumns);

  // The coordinates of columns, SelectedRows::kMost apart; missing ones are missing values. A row that misses
  // one is no point, and neither is one that misses a document.
  void Read(const SelectedRows& rows, double* points, bool* arePoints);
  // The same with those of the terms.
  void ReadAll(const SelectedRows& rows, double* points, bool* arePoints);
  void ReadAll(const SelectedRows& rows, SparseRows& points, bool* arePoints);
  bool HasTerms() const { return terms.has_value(); }

 private:
  const PointColumns& columns;
  std::vector<std::optional<GroupKeys>> levels;
  std::optional<DocumentReader> terms;
};

// For scans of the points. `columns` must stay.
DenseColumns DensePoints(const PointColumns& columns);

}  // namespace zolt
