#include "numeric/linear/eigenvalues.h"

#include <cblas.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>

#include "host/api/interruption.h"
#include "runtime/process/unused_capacity.h"

// LAPACK functions, which are column-major, while matrices here are row-major.
extern "C" void dsyevd_(const char* job, const char* triangle, const int* n, double* a, const int* lda,
                        double* w, double* work, const int* workSize, int* integers, const int* integerCount,
                        int* info);
extern "C" void dgesdd_(const char* job, const int* m, const int* n, double* a, const int* lda, double* s,
                        double* u, const int* ldu, double* vt, const int* ldvt, double* work,
                        const int* workSize, int* integers, int* info);

namespace zolt {
namespace {

constexpr std::size_t kRowsPerChunk = 2048;

// The root of an eigenvalue. Rounding errors of the largest eigenvalue make zero eigenvalues look nonzero.
double RootOf(double value, double largest) { return value > 1e-14 * largest ? std::sqrt(value) : 0; }

int Int(std::size_t number) { return static_cast<int>(number); }

// C (m x n) = scale C + factor op(A) B, where `inner` is the common dimension and op(A) is A' if `transpose`
// is set.
void Multiply(bool transpose, std::size_t m, std::size_t n, std::size_t inner, double factor, const double* a,
              std::size_t lda, const double* b, std::size_t ldb, double scale, double* c, std::size_t ldc) {
  cblas_dgemm(CblasRowMajor, transpose ? CblasTrans : CblasNoTrans, CblasNoTrans, Int(m), Int(n), Int(inner),
              factor, a, Int(lda), b, Int(ldb), scale, c, Int(ldc));
}

// Some adjacent columns of a matrix.
struct Columns {
  double* first;
  std::size_t stride, count;
};

// Operations on long columns, processed in chunks of rows.
class LongColumns {
 public:
  LongColumns(std::size_t itsRows, const Loop& itsLoop)
      : rows(itsRows), chunks((rows + kRowsPerChunk - 1) / kRowsPerChunk), loop(itsLoop) {}

  template <typename Use>
  Status ForEachChunk(Use use) const {
    return loop(chunks, [&](std::size_t chunk) {
      const std::size_t begin = chunk * kRowsPerChunk;
      use(chunk, begin, std::min(kRowsPerChunk, rows - begin));
    });
  }

  // a'b, summed up in the order of the chunks.
  Status Product(const Columns& a, const Columns& b, std::vector<double>& product) const {
    const std::size_t size = a.count * b.count;
    std::vector<double> parts(chunks * size);
    RETURN_IF_FAILED(ForEachChunk([&](std::size_t chunk, std::size_t begin, std::size_t many) {
      Multiply(true, a.count, b.count, many, 1, a.first + begin * a.stride, a.stride,
               b.first + begin * b.stride, b.stride, 0, &parts[chunk * size], b.count);
    }));
    product.assign(size, 0);
    for (std::size_t chunk = 0; chunk < chunks; ++chunk) {
      for (std::size_t i = 0; i < size; ++i) product[i] += parts[chunk * size + i];
    }
    return {};
  }

  // b -= a factors
  Status Subtract(const Columns& a, const std::vector<double>& factors, const Columns& b) const {
    return ForEachChunk([&](std::size_t, std::size_t begin, std::size_t many) {
      Multiply(false, many, b.count, a.count, -1, a.first + begin * a.stride, a.stride, factors.data(),
               b.count, 1, b.first + begin * b.stride, b.stride);
    });
  }

  // Replaces the columns by their product with `factors`, which must not have more columns.
  Status Combine(const Columns& a, const std::vector<double>& factors, std::size_t count) const {
    return ForEachChunk([&](std::size_t, std::size_t begin, std::size_t many) {
      std::vector<double> made(many * count);
      double* const first = a.first + begin * a.stride;
      Multiply(false, many, count, a.count, 1, first, a.stride, factors.data(), count, 0, made.data(), count);
      for (std::size_t i = 0; i < many; ++i) {
        std::copy_n(&made[i * count], count, first + i * a.stride);
      }
    });
  }

  const std::size_t rows, chunks;

 private:
  const Loop& loop;
};

// Block Lanczos method: finds the eigenvalues of XX' in a Krylov subspace that grows by a block of columns at
// a time. When the basis is full, it restarts with the best vectors in it.
class BlockLanczos {
 public:
  explicit BlockLanczos(const SingularProblem& its)
      : problem(its),
        most(MostOf(problem, width)),
        operations(problem.rows, problem.loop),
        projected(most * most) {
    // In the end the result is stored in addition to the basis, and temporarily also a transposed copy.
    CheckInterruption(problem.rows * (most + 2 * width + 2 * problem.count) * sizeof(double));
    basis.resize(problem.rows * most);
    block.resize(problem.rows * width);
    made.resize(block.size());
  }

  Status Run(SingularValues& found) {
    constexpr int kMostRounds = 100;
    std::generate(block.begin(), block.end(), [&] { return Draw(); });
    std::vector<double> coupling;
    RETURN_IF_FAILED(Normalize(coupling));
    for (int round = 0; round < kMostRounds; ++round) {
      while (size + width <= most) RETURN_IF_FAILED(Enlarge(coupling));
      RETURN_IF_FAILED(Solve());
      if (HasConverged(coupling, Tolerance(round))) return TakeResult(found);
      RETURN_IF_FAILED(Restart());
    }
    return ZOLT_E_TEXTPARSE_DECOMPOSITION;
  }

 private:
  // The basis has space for more vectors than requested, which improve convergence, but not more than the
  // rank allows. The first block may be orthogonal to the requested vectors, and the last one may contain
  // them only partly.
  static std::size_t MostOf(const SingularProblem& problem, std::size_t width) {
    const std::size_t count = problem.count;
    const std::size_t all = std::min(std::max(problem.most, count), problem.rows) + 2 * width;
    return std::min({count + std::max(count / 2, 12 * width), problem.rows, all});
  }

  double Draw() { return std::uniform_real_distribution<double>(-1, 1)(random); }
  Columns Basis() { return {basis.data(), most, size}; }
  Columns Block() { return {block.data(), width, width}; }

  // Orthonormalizes the columns of the block; `factor` is the inverse transformation. Columns of negligible
  // length are replaced by random ones, whose factor is 0.
  Status Normalize(std::vector<double>& factor) {
    std::vector<double> lengths, axes;  // squares of the lengths
    RETURN_IF_FAILED(operations.Product(Block(), Block(), axes));
    if (!FindEigenvalues(axes, lengths)) return ZOLT_E_TEXTPARSE_DECOMPOSITION;
    constexpr double kHardly = 1e-14;
    const double least = std::max(lengths[0] * kHardly, largest * largest * 1e-24);
    std::vector<double> inverse(width * width);
    factor.assign(width * width, 0);
    std::vector<std::size_t> missing;
    for (std::size_t i = 0; i < width; ++i) {
      const double length = std::sqrt(std::max(lengths[i], 0.0));
      if (!(lengths[i] > least)) {
        missing.push_back(i);
        continue;
      }
      for (std::size_t j = 0; j < width; ++j) {
        inverse[j * width + i] = axes[i * width + j] / length;
        factor[i * width + j] = axes[i * width + j] * length;
      }
    }
    RETURN_IF_FAILED(operations.Combine(Block(), inverse, width));
    isWhole = missing.empty();
    shortest = lengths.back();
    for (const std::size_t column : missing) {
      for (std::size_t row = 0; row < problem.rows; ++row) block[row * width + column] = Draw();
    }
    return {};
  }

  // Orthogonalizes the block against the basis; `parts` contains the removed coefficients.
  Status Orthogonalize(std::vector<double>& parts) {
    RETURN_IF_FAILED(operations.Product(Basis(), Block(), parts));
    return operations.Subtract(Basis(), parts, Block());
  }

  // Adds the block to the basis. The next block is its product, orthogonalized against the basis.
  Status Enlarge(std::vector<double>& coupling) {
    const std::size_t before = size;
    RETURN_IF_FAILED(operations.ForEachChunk([&](std::size_t, std::size_t begin, std::size_t many) {
      for (std::size_t row = begin; row < begin + many; ++row) {
        std::copy_n(&block[row * width], width, &basis[row * most + before]);
      }
    }));
    size += width;
    RETURN_IF_FAILED(problem.multiply(block.data(), width, made.data()));
    block.swap(made);
    std::vector<double> parts;
    RETURN_IF_FAILED(Orthogonalize(parts));
    for (std::size_t i = 0; i < size; ++i) {
      for (std::size_t j = 0; j < width; ++j) {
        const double part = parts[i * width + j];
        projected[i * most + before + j] = projected[(before + j) * most + i] = part;
        if (i == before + j) largest = std::max(largest, part);
      }
    }
    return FindNext(coupling);
  }

  Status FindNext(std::vector<double>& coupling) {
    RETURN_IF_FAILED(Normalize(coupling));
    // Short columns may still have components in the basis after normalization; random ones do.
    constexpr double kShort = 1e-8;
    const bool isShort = shortest < largest * largest * kShort;
    for (int times = !isWhole ? 2 : isShort ? 1 : 0; times > 0; --times) {
      std::vector<double> factor, both(width * width);
      RETURN_IF_FAILED(Orthogonalize(factor));
      RETURN_IF_FAILED(Normalize(factor));
      Multiply(false, width, width, width, 1, factor.data(), width, coupling.data(), width, 0, both.data(),
               width);
      coupling = std::move(both);
    }
    return {};
  }

  Status Solve() {
    vectors.resize(size * size);
    for (std::size_t i = 0; i < size; ++i) std::copy_n(&projected[i * most], size, &vectors[i * size]);
    return FindEigenvalues(vectors, values) ? Status() : ZOLT_E_TEXTPARSE_DECOMPOSITION;
  }

  // Vectors with nearly equal values can't be separated, and this matters less the longer it takes. Data
  // without structure needs some rounds, but not the maximum.
  double Tolerance(int round) const {
    constexpr int kSureRounds = 2;
    return problem.tolerance * std::pow(10, std::max(round - kSureRounds, 0));
  }

  // The block is the residual of the products outside of the subspace.
  bool HasConverged(const std::vector<double>& coupling, double tolerance) const {
    for (std::size_t i = 0; i < problem.count; ++i) {
      double distance = 0;
      const double* const last = &vectors[i * size + size - width];
      for (std::size_t j = 0; j < width; ++j) {
        const double part = cblas_ddot(Int(width), &coupling[j * width], 1, last, 1);
        distance += part * part;
      }
      if (std::sqrt(distance) > tolerance * std::max(values[i], 1e-9 * values[0])) return false;
    }
    return true;
  }

  // Restarts the basis with its best vectors.
  Status KeepBest(std::size_t count) {
    std::vector<double> factors(size * count);
    for (std::size_t i = 0; i < size; ++i) {
      for (std::size_t j = 0; j < count; ++j) factors[i * count + j] = vectors[j * size + i];
    }
    RETURN_IF_FAILED(operations.Combine(Basis(), factors, count));
    size = count;
    return {};
  }

  Status Restart() {
    const std::size_t count = std::min(problem.count + (most - problem.count) / 3, size - width);
    RETURN_IF_FAILED(KeepBest(count));
    std::ranges::fill(projected, 0);
    for (std::size_t i = 0; i < count; ++i) projected[i * most + i] = values[i];
    return {};
  }

  Status TakeResult(SingularValues& found) {
    RETURN_IF_FAILED(KeepBest(problem.count));
    found.values.clear();
    for (std::size_t i = 0; i < problem.count; ++i) found.values.push_back(RootOf(values[i], values[0]));
    KeepColumns(problem.count, most, basis);
    found.vectors = std::move(basis);
    return {};
  }

  const SingularProblem& problem;
  const std::size_t width = 8;  // of a block
  const std::size_t most;       // maximum number of columns of the basis
  const LongColumns operations;
  std::mt19937_64 random;
  std::vector<double> basis;
  std::size_t size = 0;  // current number of columns of the basis
  std::vector<double> block, made;
  std::vector<double> projected;  // XX' projected onto the basis
  std::vector<double> values, vectors;
  double largest = 0, shortest = 0;
  bool isWhole = true;  // whether the block contains no random columns
};

// For few rows: computes XX' explicitly.
Status SolveWhole(const SingularProblem& problem, SingularValues& found) {
  const std::size_t n = problem.rows;
  constexpr std::size_t kAtOnce = 16;  // columns per product, which needs additional memory for each
  CheckInterruption(n * n * 4 * sizeof(double));
  std::vector<double> whole(n * n), unit, product, values;
  for (std::size_t begin = 0; begin < n; begin += kAtOnce) {
    const std::size_t width = std::min(kAtOnce, n - begin);
    unit.assign(n * width, 0);
    product.resize(n * width);
    for (std::size_t i = 0; i < width; ++i) unit[(begin + i) * width + i] = 1;
    RETURN_IF_FAILED(problem.multiply(unit.data(), width, product.data()));
    for (std::size_t row = 0; row < n; ++row) {
      std::copy_n(&product[row * width], width, &whole[row * n + begin]);
    }
  }
  if (!FindEigenvalues(whole, values)) return ZOLT_E_TEXTPARSE_DECOMPOSITION;
  found.vectors.resize(n * problem.count);
  for (std::size_t i = 0; i < problem.count; ++i) {
    found.values.push_back(RootOf(values[i], values[0]));
    for (std::size_t row = 0; row < n; ++row) found.vectors[row * problem.count + i] = whole[i * n + row];
  }
  return {};
}

// The orthogonal matrix nearest to a given one: u v' of its singular value decomposition u s v'.
bool FindNearestRotation(std::vector<double>& matrix, std::size_t count) {
  const int n = Int(count);
  int info = 0, workSize = -1;
  double needed = 0;
  std::vector<double> sizes(count), u(matrix.size()), v(matrix.size());
  std::vector<int> integers(8 * count);
  const auto solve = [&](double* work) {
    dgesdd_("A", &n, &n, matrix.data(), &n, sizes.data(), u.data(), &n, v.data(), &n, work, &workSize,
            integers.data(), &info);
  };
  solve(&needed);
  workSize = static_cast<int>(needed);
  std::vector<double> work(static_cast<std::size_t>(workSize));
  solve(work.data());
  // BLAS is column-major, so it multiplies the transposed matrices.
  cblas_dgemm(CblasColMajor, CblasNoTrans, CblasNoTrans, n, n, n, 1, u.data(), n, v.data(), n, 0,
              matrix.data(), n);
  return info == 0;
}

// Varimax rotation by gradient steps. Each step includes a part of the previous one (momentum), which reduces
// their number considerably.
class Varimax {
 public:
  Varimax(std::vector<double>& itsColumns, std::size_t itsCount, const Loop& loop)
      : columns(itsColumns),
        count(itsCount),
        rows(columns.size() / count, loop),
        lengths(rows.rows),
        rotation(count * count) {
    for (std::size_t i = 0; i < count; ++i) rotation[i * count + i] = 1;
  }

  Status Run() {
    constexpr int kMostSteps = 1000;
    constexpr double kGain = 1e-10;
    RETURN_IF_FAILED(Scale());
    const Columns all{columns.data(), count, count};
    RETURN_IF_FAILED(rows.Product(all, all, products));
    double before = 0;
    int swing = 0;  // steps since the last restart
    std::vector<double> slopes, last;
    for (int step = 0; step < kMostSteps; ++step) {
      CheckInterruption();
      RETURN_IF_FAILED(FindSlopes(slopes));
      const double now = cblas_ddot(Int(slopes.size()), slopes.data(), 1, rotation.data(), 1);
      if (now < before * (1 + kGain)) {
        if (swing == 1) break;
        swing = 0;  // the momentum was too large
      }
      before = now;
      rotation = slopes;
      const double part = swing / (swing + 3.0);
      for (std::size_t i = 0; swing > 0 && i < rotation.size(); ++i)
        rotation[i] += part * (slopes[i] - last[i]);
      if (!FindNearestRotation(rotation, count)) return ZOLT_E_TEXTPARSE_DECOMPOSITION;
      last.swap(slopes);
      ++swing;
    }
    return {};
  }

  Status Apply() {
    return rows.ForEachChunk([&](std::size_t, std::size_t begin, std::size_t many) {
      const std::vector<double> rotated = Rotate(begin, many);
      for (std::size_t i = 0; i < rotated.size(); ++i) {
        columns[begin * count + i] = rotated[i] * lengths[begin + i / count];
      }
    });
  }

 private:
  // Normalizes the rows, so that all have the same weight (Kaiser normalization).
  Status Scale() {
    return rows.ForEachChunk([&](std::size_t, std::size_t begin, std::size_t many) {
      for (std::size_t row = begin; row < begin + many; ++row) {
        double* const first = &columns[row * count];
        lengths[row] = cblas_dnrm2(Int(count), first, 1);
        if (lengths[row] > 0) cblas_dscal(Int(count), 1 / lengths[row], first, 1);
      }
    });
  }

  std::vector<double> Rotate(std::size_t begin, std::size_t many) const {
    std::vector<double> rotated(many * count);
    Multiply(false, many, count, count, 1, &columns[begin * count], count, rotation.data(), count, 0,
             rotated.data(), count);
    return rotated;
  }

  // x'(z^3 - z s / n), where z are the rotated columns x and s the sums of squares of z.
  Status FindSlopes(std::vector<double>& slopes) const {
    const std::size_t size = count * count + count;  // per chunk: x'z^3 and s
    std::vector<double> parts(rows.chunks * size), sums(size);
    RETURN_IF_FAILED(rows.ForEachChunk([&](std::size_t chunk, std::size_t begin, std::size_t many) {
      double* const part = &parts[chunk * size];
      std::vector<double> rotated = Rotate(begin, many);
      for (std::size_t row = 0; row < rotated.size(); row += count) {
        for (std::size_t i = 0; i < count; ++i) {
          const double value = rotated[row + i], square = value * value;
          part[count * count + i] += square;
          rotated[row + i] = square * value;
        }
      }
      Multiply(true, count, count, many, 1, &columns[begin * count], count, rotated.data(), count, 0, part,
               count);
    }));
    for (std::size_t i = 0; i < parts.size(); ++i) sums[i % size] += parts[i];
    slopes.resize(count * count);
    Multiply(false, count, count, count, 1, products.data(), count, rotation.data(), count, 0, slopes.data(),
             count);
    for (std::size_t i = 0; i < slopes.size(); ++i) {
      slopes[i] = sums[i] - slopes[i] * sums[count * count + i % count] / static_cast<double>(rows.rows);
    }
    return {};
  }

  std::vector<double>& columns;
  const std::size_t count;
  const LongColumns rows;
  std::vector<double> lengths;  // original lengths of the rows
  std::vector<double> rotation, products;
};

}  // namespace

void KeepColumns(std::size_t count, std::size_t of, std::vector<double>& matrix) {
  const std::size_t rows = matrix.size() / of;
  for (std::size_t row = 0; row < rows; ++row) std::copy_n(&matrix[row * of], count, &matrix[row * count]);
  matrix.resize(rows * count);
  ReleaseUnusedCapacity(matrix);
}

Status RunSequentially(std::size_t count, const std::function<void(std::size_t)>& job) {
  for (std::size_t i = 0; i < count; ++i) job(i);
  return {};
}

bool FindEigenvalues(std::vector<double>& matrix, std::vector<double>& values) {
  const auto n = static_cast<int>(std::sqrt(static_cast<double>(matrix.size())) + 0.5);
  if (std::ranges::any_of(matrix, [](double value) { return !std::isfinite(value); })) return false;
  values.resize(static_cast<std::size_t>(n));
  if (n == 0) return true;
  int info = 0, workSize = -1, integerCount = -1, integer = 0;
  double needed = 0;
  dsyevd_("V", "U", &n, matrix.data(), &n, values.data(), &needed, &workSize, &integer, &integerCount, &info);
  workSize = static_cast<int>(needed), integerCount = integer;
  std::vector<double> work(static_cast<std::size_t>(workSize));
  std::vector<int> integers(static_cast<std::size_t>(integerCount));
  dsyevd_("V", "U", &n, matrix.data(), &n, values.data(), work.data(), &workSize, integers.data(),
          &integerCount, &info);
  std::ranges::reverse(values);
  const std::size_t size = values.size();
  for (std::size_t i = 0; i < size / 2; ++i) {
    std::swap_ranges(&matrix[i * size], &matrix[i * size] + size, &matrix[(size - 1 - i) * size]);
  }
  return info == 0;
}

Status FindSingularValues(const SingularProblem& problem, SingularValues& found) {
  constexpr std::size_t kFew = 300;
  found = {};
  if (problem.rows <= std::max(kFew, 3 * problem.count)) return SolveWhole(problem, found);
  return BlockLanczos(problem).Run(found);
}

Status RotateByVarimax(std::vector<double>& columns, std::size_t count, const Loop& loop) {
  if (count < 2 || columns.empty()) return {};
  Varimax varimax(columns, count, loop);
  RETURN_IF_FAILED(varimax.Run());
  return varimax.Apply();
}

}  // namespace zolt
