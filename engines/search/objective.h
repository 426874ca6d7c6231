// Adds up what a program says of rows, and how that changes with its parameters.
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

class ObjectiveRows {
 public:
  // The program must outlive this.
  ObjectiveRows(RequestContext& request, const ObjectiveProgram& itsProgram);

  // Which rows count: those of the request, or of one of its partitions. Collective, as the following are.
  Status Find(const Work& work);

  struct Sums {
    std::int64_t rows = 0;  // for which the program has a value
    ConstrainedSearch::Values of{kMissing, {}, {}};
  };
  // At each of some points. Without derivatives the program has none, or nobody wants them. Where the program
  // fails there is no value.
  Status AddUp(std::span<const std::vector<double>> points, bool withDerivatives, std::vector<Sums>& sums);

 private:
  // The program on one thread.
  struct Runner {
    Runner(RequestContext& ccx, const ObjectiveProgram& its);

    std::unique_ptr<QJJournal> journal;
    std::unique_ptr<RowProgram> program;
    double* isFirst;  // in its partition; null when the program doesn't ask
    double* isLast;
    std::vector<double> results;  // of each row
  };
  struct Pass;

  Sums Unpack(std::span<const double> results, bool withDerivatives) const;

  RequestContext& ccx;
  const ObjectiveProgram& program;
  const bool isPlain;
  PerWorker<Runner> runners;
  std::optional<RowScan> scan;
  std::vector<std::int64_t> firstRows, lastRows;  // of partitions
};

}  // namespace zolt
