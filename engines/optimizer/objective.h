// Evaluates an objective function: sums the results of a program over all rows, with derivatives by its
// parameters.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "host/api/missing.h"
#include "numeric/optimize/constrained.h"
#include "request/formulas.h"
#include "scan/scan.h"

namespace zolt {

// The rows over which the objective function is summed.
class ObjectiveRows {
 public:
  // `itsProgram` must outlive this object.
  ObjectiveRows(RequestContext& request, const ObjectiveProgram& itsProgram);

  // Selects the rows: those of the request or of one of its partitions. Collective, like the following
  // functions.
  Status Find(const VisibleTable& visible);

  struct Sums {
    std::int64_t rows = 0;  // number of rows for which the program has a value
    ConstrainedSearch::Values of{kMissing, {}, {}};
  };
  // Evaluates the sums at several points. Derivatives are empty if they aren't requested or the program has
  // none. The value is missing where the program fails.
  Status AddUp(std::span<const std::vector<double>> points, bool withDerivatives, std::vector<Sums>& sums);

 private:
  // The program instance of a thread.
  struct Runner {
    Runner(RequestContext& ccx, const ObjectiveProgram& its);

    std::unique_ptr<QJJournal> journal;
    std::unique_ptr<RowProgram> program;
    double* isFirst;  // `__first_in_partition`; null if the program doesn't use it
    double* isLast;
    std::vector<double> results;  // of each row
  };
  // The state of one thread while it evaluates several points.
  struct Pass;

  Sums Unpack(std::span<const double> results, bool withDerivatives) const;

  RequestContext& ccx;
  const ObjectiveProgram& program;
  const bool isPlain;
  PerThread<Runner> runners;
  std::optional<RowScan> scan;
  std::vector<std::int64_t> firstRows, lastRows;  // of partitions
};

}  // namespace zolt
