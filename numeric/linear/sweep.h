// The sweep operator on packed symmetric matrices, in place.
//
// Sweeping the cross-products of a linear model on the columns of its regressors leaves their inverse, the
// estimates and the residual sum of squares; sweeping a pivot again undoes it. One byte a row tells which
// pivots are swept: '1', any other byte means no. The stored triangle is that of a matrix that isn't
// symmetric any more: above the diagonal the sign is the opposite one where exactly one of row and column is
// swept.
//
// A pivot that is too small stays as it is, flag included: that is how collinear columns are found. Callers
// read the flags.
#pragma once

#include <cstdint>
#include <memory>
#include <memory_resource>
#include <vector>

#include "host/api/export.h"
#include "host/api/kernel.h"
#include "host/api/parallel.h"

// Sweeps pivot k of an n x n matrix, when it is above the tolerance. With a negative tolerance only its size
// must be larger than that of the tolerance. `work` takes n doubles.
ZOLT_EXPORT void qjzsweep(double* matrix, std::int32_t k, std::int32_t n, char* flags, double* work,
                          double tolerance);

namespace zolt {

// Relative to the diagonal before a sweep: columns with less left depend on others, and a response with less
// left has no error.
inline constexpr double kSingular = 1.110223024625157e-9;
inline constexpr double kNoError = 1.110223024625157e-12;

struct SweepParms {
  std::int32_t n = 0;
  std::int32_t threads = 0;  // offered; small matrices don't take them
  double* matrix = nullptr;
  double eps = 0;                             // relative tolerance; kSingular when it isn't positive
  char* flags = nullptr;                      // n bytes, or null for some of the object's own
  std::pmr::memory_resource* pool = nullptr;  // or null for memory of the object's own
  bool copyMatrix = false;                    // leaves `matrix` alone
  const double* epsBase = nullptr;  // what `eps` is relative to, or null for the diagonal of `matrix`
};

// Sweeps one matrix on many pivots, with threads when it is large. The result doesn't depend on their number,
// to the last bit, nor on whether pivots are swept one by one or together.
//
// A pivot is swept in when it is above the tolerance of its row, which comes from the unswept diagonal, and
// above what rounding may have left, and out when it is positive. One thread at a time uses the object.
class SweepObject {
 public:
  // All flags become '0'. Throws std::bad_alloc.
  explicit SweepObject(const SweepParms& sweepParms);

  // Sweeps the pivots from `first` to `end` - 1 in ascending order. Far faster than one by one, because the
  // matrix passes through the processor once for many pivots.
  void Sweep(std::int32_t first, std::int32_t end);

  // Goes on with another matrix, all flags '0'. Without `newFlags` the present ones are kept, which must be
  // long enough when they are the caller's.
  void Reset(std::int32_t n, double* newMatrix, char* newFlags, bool useEpsBase);
  // Back to the flags and tolerances of the first matrix.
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
  // Of each pivot that is swept together with others: its row and column, and the factors of all rows.
  std::pmr::vector<double> lines, factors;
  std::pmr::vector<char> ownFlags;
  double* matrix = nullptr;
  char* flags = nullptr;
  std::unique_ptr<QJPuddle> puddle;
};

using SweepHandle = SweepObject;

}  // namespace zolt

// The object for other modules. Null when memory fails, which is then journaled.
ZOLT_EXPORT zolt::SweepHandle* qjsweepInit(const zolt::SweepParms* parms, zolt::QJJournal* journal);
ZOLT_EXPORT void qjsweepTerm(zolt::SweepHandle* handle);
ZOLT_EXPORT std::int32_t qjsweep(zolt::SweepHandle* handle, std::int32_t k);  // 0
// 0, or the status when memory fails. Any selector but null takes the tolerances from `epsBase`.
ZOLT_EXPORT std::uint32_t qjsweepReset(zolt::SweepHandle* handle, std::int32_t n, double* matrix, char* flags,
                                       const void* selector);
// 1 without values, else 0.
ZOLT_EXPORT std::int32_t qjsweepSetRowEpsilon(zolt::SweepHandle* handle, const double* values,
                                              std::int32_t first, std::int32_t count);
ZOLT_EXPORT void qjsweepInitDFAndEps(zolt::SweepHandle* handle);
ZOLT_EXPORT char* qjsweepGetDFPtr(zolt::SweepHandle* handle);
ZOLT_EXPORT double* qjsweepGetXpXiPtr(zolt::SweepHandle* handle);
