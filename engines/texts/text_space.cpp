/*
 * Reduces the matrix of texts and terms to a few dimensions by a singular value decomposition
 * across processes. FindTextSpace checks the limits and lets Decompose find singular values and
 * vectors, for which each process multiplies with its own texts and the products are added up. One
 * process then cuts the result to the chosen number of dimensions, settles the signs and, if
 * requested, rotates the loadings. Finally the space is broadcast, so all processes must take part
 * in the call.
 */
#include "engines/texts/text_space.h"

#include <algorithm>
#include <cmath>

#include "engines/optimizer/shared_search.h"
#include "numeric/linear/eigenvalues.h"
#include "runtime/process/agree.h"

namespace zolt {
namespace {

// Number of dimensions to compute and to return. `returned` is 0 if it depends on the singular values.
struct Dimensions {
  std::size_t found, returned;
};

// A fixed number of dimensions must fit, or the call fails; a maximum that is missing or too large
// is replaced instead. With 500 texts and 3000 terms at most 494 are possible: a maximum of 100
// computes 100 and leaves the choice to ChooseCount, whereas 600 computes and returns 494.
Status CheckSVDParms(const TextSpaceOptions& rules, std::uint64_t texts, std::uint64_t terms,
                     Dimensions& chosen) {
  constexpr std::uint64_t kFewest = 25, kSpare = 6, kMostByChoice = 1000;
  const std::uint64_t least = std::min(texts, terms);
  if (least < kFewest) return ZOLT_E_TEXTPARSE_TOO_FEW;
  // Can't wrap around, because smaller inputs have been rejected above.
  const std::uint64_t most = least - kSpare;
  if (rules.dimensions > 0) {
    const auto wanted = static_cast<std::size_t>(rules.dimensions);
    chosen = {wanted, wanted};
    return wanted > most ? ZOLT_E_TEXTPARSE_DIMENSIONS : Status();
  }
  const auto wanted = static_cast<std::uint64_t>(std::max(rules.mostDimensions, 0));
  if (wanted == 0 || wanted > most) {
    chosen.found = chosen.returned = std::min(most, kMostByChoice);
  } else {
    chosen = {wanted, 0};
  }
  return {};
}

// Returns the number of dimensions before the one whose cumulated squared singular values exceed the share.
std::size_t ChooseCount(const std::vector<double>& values, std::int32_t resolution) {
  if (resolution == 2) return values.size();
  const double part = resolution == 0 ? 0.67 : 0.83;
  double all = 0, sum = 0;
  for (const double value : values) all += value * value;
  std::size_t count = 0;
  while (count < values.size() && (sum += values[count] * values[count]) <= part * all) ++count;
  return std::min(std::max<std::size_t>(count, 2), values.size());
}

// The loop refers to the request context, which must outlive it.
Loop LoopOf(RequestContext& ccx) {
  return [&ccx](std::size_t count, const std::function<void(std::size_t)>& job) {
    return RunJobs(ccx.Threads(), count, count, [&](std::size_t i) { return job(i), Status(); });
  };
}

void Truncate(std::size_t count, TextSpace& space) {
  // Needs the old number of columns, so `dimensions` is only changed afterwards.
  KeepColumns(count, space.dimensions, space.loadings);
  space.values.resize(count);
  space.dimensions = count;
}

// Normalizes the signs of singular vectors. Inverts the columns for which `isInverted(column, reference)` is
// true, where the reference is the last number in the column that is better than those before it.
template <typename IsBetter, typename IsBackwards>
void NormalizeSigns(TextSpace& space, IsBetter isBetter, IsBackwards isInverted) {
  const std::size_t count = space.dimensions;
  std::vector<double> references(count);
  for (std::size_t i = 0; i < space.loadings.size(); ++i) {
    // The loadings are stored by rows, one number per dimension, so the remainder is the column.
    double& reference = references[i % count];
    if (isBetter(space.loadings[i], reference)) reference = space.loadings[i];
  }
  for (std::size_t i = 0; i < space.loadings.size(); ++i) {
    // Subtracting from 0 keeps zeros positive, where a plain minus would yield -0.0.
    if (isInverted(i % count, references[i % count])) space.loadings[i] = 0 - space.loadings[i];
  }
}

Status Decompose(RequestContext& ccx, const TermMatrix& cells, std::size_t texts, std::size_t count,
                 double tolerance, SingularValues& found) {
  // Each process sums the products of its texts. The process that runs the search provides the buffer for the
  // sums.
  double* sums = nullptr;
  std::vector<double> others;
  // Computes XX'x for the texts of all processes: as each text belongs to one process, the sum of
  // the local products is the product with the whole matrix.
  const auto addUp = [&](std::span<const double> requested) -> Status {
    double* product = sums;
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      if (!product) {
        CheckCapacity(others, requested.size());
        others.resize(requested.size());
        product = others.data();
      }
      return cells.Multiply(ccx.Threads(), requested.data(), requested.size() / cells.Terms(), product);
    }));
    AddOverGrid(ccx.Grid(), {product, requested.size()});
    return {};
  };
  SharedSearch search(ccx, addUp);
  return search.Run([&] {
    const auto multiply = [&](const double* x, std::size_t width, double* y) {
      // Must be set before Evaluate, so that the sums land directly in the solver's buffer rather
      // than in `others`.
      sums = y;
      return search.Evaluate({x, cells.Terms() * width});
    };
    return FindSingularValues({cells.Terms(), count, tolerance, multiply, LoopOf(ccx), texts}, found);
  });
}

}  // namespace

Status FindTextSpace(RequestContext& ccx, const TermMatrix& cells, const TextSpaceOptions& rules,
                     TextSpace& space) {
  // Texts without terms don't count, so they can't raise the limit on dimensions.
  const auto texts =
      static_cast<std::uint64_t>(ccx.Grid().Sum(static_cast<std::int64_t>(cells.TextsWithTerms())));
  Dimensions chosen;
  RETURN_IF_FAILED(CheckSVDParms(rules, texts, cells.Terms(), chosen));
  SingularValues found;
  RETURN_IF_FAILED(Decompose(ccx, cells, texts, chosen.found, rules.tolerance, found));

  const Status status = Agreed(ccx, [&]() -> Status {
    if (!ccx.instance.TalksToClients()) return {};
    constexpr double kNothing = 1e-8;
    space = {chosen.found, std::move(found.values), std::move(found.vectors)};
    Truncate(chosen.returned > 0 ? chosen.returned : ChooseCount(space.values, rules.resolution), space);
    // Rounding noise must become 0 first, since the sign of a column depends on its first loading
    // that isn't 0.
    for (double& loading : space.loadings) {
      if (std::abs(loading) < kNothing) loading = 0;
    }
    // Makes the first nonzero loading positive in columns 0, 2, ... and negative in the others: 0,
    // 0.3, -0.5 in column 1 become 0, -0.3, 0.5.
    NormalizeSigns(
        space, [](double, double reference) { return reference == 0; },
        [](std::size_t column, double reference) { return column % 2 == 0 ? reference < 0 : reference > 0; });
    if (!rules.isRotated) return {};
    RETURN_IF_FAILED(RotateByVarimax(space.loadings, space.dimensions, LoopOf(ccx)));
    // Rotation mixes the columns, so the signs are settled again, now making the loading with the
    // largest magnitude positive.
    NormalizeSigns(
        space, [](double loading, double reference) { return std::abs(loading) > std::abs(reference); },
        [](std::size_t, double reference) { return reference < 0; });
    return {};
  });
  RETURN_IF_FAILED(status);
  // The broadcast starts from the last rank, so this has to be the process that filled `space`
  // above.
  const int coordinator = ccx.Grid().Size() - 1;
  ccx.Grid().Broadcast(space.dimensions, coordinator);
  BroadcastWhole(ccx.Grid(), coordinator, space.values);
  BroadcastWhole(ccx.Grid(), coordinator, space.loadings);
  return {};
}

}  // namespace zolt
