// The sweep operator for packed symmetric matrices, in place.
//
// Sweeping the cross-products of a linear model on the columns of its regressors results in their inverse,
// the estimates and the residual sum of squares; sweeping a pivot again reverts it. A flag per row indicates
// whether the pivot is swept: '1' means yes, any other byte no. A partly swept matrix isn't symmetric any
// more: above the diagonal, elements have the opposite sign if exactly one of row and column is swept.
//
// Pivots that are too small are skipped, and their flags aren't changed. So callers recognize collinear
// columns by the flags.
#pragma once

#include <cstdint>
#include <memory>
#include <memory_resource>
#include <vector>

#include "host/api/export.h"
#include "host/api/kernel.h"
#include "host/api/parallel.h"

// Sweeps pivot k of an n x n matrix if it exceeds the tolerance. For a negative tolerance, its absolute value
// must exceed that of the tolerance. `work` has n doubles.
ZOLT_EXPORT void qjzsweep(double* matrix, std::int32_t k, std::int32_t n, char* flags, double* work,
                          double tolerance);

namespace zolt {

// Relative to the diagonal before sweeping: columns with a smaller remainder are linearly dependent, and a
// response with a smaller remainder has no error.
inline constexpr double kSingular = 1.110223024625157e-9;
inline constexpr double kNoError = 1.110223024625157e-12;

// Parameters of a SweepObject.
struct SweepParms {
  std::int32_t n = 0;
  std::int32_t threads = 0;  // maximum number; small matrices use fewer
  double* matrix = nullptr;
  double eps = 0;                             // relative tolerance; kSingular if it isn't positive
  char* flags = nullptr;                      // n bytes; null allocates them
  std::pmr::memory_resource* pool = nullptr;  // null uses the object's own memory
  bool copyMatrix = false;                    // doesn't modify `matrix`
  const double* epsBase = nullptr;  // reference values for `eps`; null uses the diagonal of `matrix`
};

// Sweeps a matrix on many pivots, in parallel if it is large. The result is bit-identical for any number of
// threads, and regardless of whether pivots are swept one by one or together.
//
// A pivot is swept in if it exceeds the tolerance of its row, which is based on the unswept diagonal, and its
// possible rounding error; it is swept out if it is positive. Not thread-safe.
class SweepObject {
 public:
  // Sets all flags to '0'. Throws std::bad_alloc.
  explicit SweepObject(const SweepParms& sweepParms);

  // Sweeps the pivots from `first` to `end` - 1 in ascending order. Much faster than one by one, because each
  // pass over the matrix applies many pivots.
  void Sweep(std::int32_t first, std::int32_t end);

  // Continues with another matrix, with all flags set to '0'. If `newFlags` is null, reuses the present
  // array, which must be long enough if it belongs to the caller.
  void Reset(std::int32_t n, double* newMatrix, char* newFlags, bool useEpsBase);
  // Restores the flags and tolerances of the first matrix.
  void InitDFAndEps();

  std::pmr::vector<double>& RowEpsilon() { return rowEps; }
  char* Flags() { return flags; }
  double* Matrix() { return matrix; }

 private:
  bool Prepare(std::int32_t k, int earlier);
  double RoundingOf(const double* line) const;
  void UpdateRows(int pivots);

  SweepParms parms;
  std::int64_t order = 0;
  std::pmr::vector<double> matrixCopy, rowEps;
  // For each pivot of a batch: its row and column, and the factors of all rows.
  std::pmr::vector<double> lines, factors;
  std::pmr::vector<char> ownFlags;
  double* matrix = nullptr;
  char* flags = nullptr;
  std::unique_ptr<QJPuddle> puddle;
};

using SweepHandle = SweepObject;

}  // namespace zolt

// C interface for other modules. Returns null if there is too little memory, which is reported in the
// journal.
ZOLT_EXPORT zolt::SweepHandle* qjsweepInit(const zolt::SweepParms* parms, zolt::QJJournal* journal);
ZOLT_EXPORT void qjsweepTerm(zolt::SweepHandle* handle);
ZOLT_EXPORT std::int32_t qjsweep(zolt::SweepHandle* handle, std::int32_t k);  // 0
// Returns 0, or the status if there is too little memory. Any selector except null uses the tolerances of
// `epsBase`.
ZOLT_EXPORT std::uint32_t qjsweepReset(zolt::SweepHandle* handle, std::int32_t n, double* matrix, char* flags,
                                       const void* selector);
// Returns 1 if `values` is null, else 0.
ZOLT_EXPORT std::int32_t qjsweepSetRowEpsilon(zolt::SweepHandle* handle, const double* values,
                                              std::int32_t first, std::int32_t count);
ZOLT_EXPORT void qjsweepInitDFAndEps(zolt::SweepHandle* handle);
ZOLT_EXPORT char* qjsweepGetDFPtr(zolt::SweepHandle* handle);
ZOLT_EXPORT double* qjsweepGetXpXiPtr(zolt::SweepHandle* handle);
