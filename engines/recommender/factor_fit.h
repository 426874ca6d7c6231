// Matrix factorization: finds factors of users and items from ratings that are distributed over processes.
// Each process has the factors of all items and those of consecutive users; the factors of other users are
// exchanged in blocks.
#pragma once

#include <cmath>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "engines/recommender/recommender_method.h"
#include "sparse/distributed_matrix.h"

namespace zolt {

// An array that is distributed over the processes.
struct DistributedFactors {
  std::vector<std::size_t> begins;  // first element of each process, then the end
  std::span<double> own;

  // Copies elements to an array that is distributed differently. This function and the next one are steps of
  // the task group.
  Status CopyTo(const TaskGroup& taskGroup, const DistributedFactors& to) const;
  // Copies the elements from `begin` on to all processes.
  Status CopyToAll(const TaskGroup& taskGroup, std::size_t begin, std::span<double> some) const;
};

// Converts row indices to element indices, for rows of `width` elements after `before` others.
std::vector<std::size_t> ToElementIndices(std::vector<std::size_t> rows, std::size_t width,
                                          std::size_t before = 0);

// Sums of prediction errors.
struct FitErrors {
  double count = 0, loss = 0, squares = 0, absolutes = 0, penalties = 0;

  void Add(double error) {
    ++count;
    squares += error * error;
    absolutes += std::abs(error);
  }
  void Merge(const FitErrors& other);
  FitHistory::Errors Means() const;
};

// A matrix factorization in progress. All functions are steps of the task group.
struct FactorFit {
  const TaskGroup& taskGroup;
  const FactorRules& rules;
  const std::uint32_t width;
  FitHistory& history;
  DistributedMatrix<double> byUser{}, byItem{}, heldOut{};
  std::vector<double> ofUsers{}, ofItems{};  // of the users whose ratings this process has, and of all items
  SparseMatrix<double> transposed{};         // ratings by item, if there is a single process

  Status Distribute(const RatingRows& known, std::uint32_t users);
  DistributedFactors Users() { return {ToElementIndices(byUser.Begins(), width), ofUsers}; }
  double* OfUser(std::uint32_t user) { return &ofUsers[(user - byUser.First()) * std::size_t{width}]; }

  // Calls use(item, ratings, factors, first) for this process's items from `begin` to `end`, once for each
  // block of users. `factors` starts with those of user `first`.
  using UseRatings = std::function<void(std::uint32_t item, const SparseRow<double>& ratings,
                                        const double* factors, std::uint32_t first)>;
  Status ForOwnItems(std::uint32_t begin, std::uint32_t end, const UseRatings& use);

  // Calls use(rating, factors) for the ratings of a row that aren't missing. `others` starts with the factors
  // of `first`.
  template <typename Visit>
  void ForEach(const SparseRow<double>& row, const double* others, std::uint32_t first, Visit use) const {
    constexpr std::size_t kAhead = 8, kLine = 8;  // ratings, and numbers per cache line
    const std::size_t length = width;
    for (std::size_t i = 0; i < row.columns.size(); ++i) {
      const std::size_t later = row.columns[std::min(i + kAhead, row.columns.size() - 1)] - first;
      for (std::size_t f = 0; f < length; f += kLine) __builtin_prefetch(others + later * length + f);
      if (!std::isnan(row.values[i])) use(row.values[i], others + (row.columns[i] - first) * length);
    }
  }
  // Calls add(number, row, errors) for all rows in parallel, and returns the sums in all processes.
  template <typename Visit>
  Status SumErrors(const DistributedMatrix<double>& rows, FitErrors& errors, Visit add) const {
    struct ErrorSums {
      const Visit& add;
      FitErrors errors{};
      void Add(std::uint32_t number, const SparseRow<double>& row) { add(number, row, errors); }
      void Merge(const ErrorSums& other) { errors.Merge(other.errors); }
      std::span<FitErrors> Numbers() { return {&errors, 1}; }
    } all{add};
    RETURN_IF_FAILED(rows.Run(taskGroup, all));
    errors = all.errors;
    return {};
  }
};

// Alternating least squares: finds the best factors of the users for those of the items, then vice versa, and
// so on.
Status AlternateLeastSquares(FactorFit& fit);
// Minimizes the loss over all factors with L-BFGS.
Status MinimizeLoss(FactorFit& fit);

}  // namespace zolt
