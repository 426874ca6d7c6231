#include "engines/texts/text_space.h"

#include <algorithm>
#include <cmath>

#include "engines/search/shared_search.h"
#include "numeric/linear/factors.h"
#include "runtime/process/agree.h"

namespace zolt {
namespace {

// How many dimensions to find, and how many of these to keep: 0 while that depends on their values.
struct Dimensions {
  std::size_t found, kept;
};

Status CheckSVDParms(const SpaceRules& rules, std::uint64_t texts, std::uint64_t terms, Dimensions& chosen) {
  constexpr std::uint64_t kFewest = 25, kSpare = 6, kMostByChoice = 1000;
  const std::uint64_t least = std::min(texts, terms);
  if (least < kFewest) return ZOLT_E_TEXTPARSE_TOO_FEW;
  const std::uint64_t most = least - kSpare;
  if (rules.dimensions > 0) {
    const auto wanted = static_cast<std::size_t>(rules.dimensions);
    chosen = {wanted, wanted};
    return wanted > most ? ZOLT_E_TEXTPARSE_DIMENSIONS : Status();
  }
  const auto wanted = static_cast<std::uint64_t>(std::max(rules.mostDimensions, 0));
  if (wanted == 0 || wanted > most) {
    chosen.found = chosen.kept = std::min(most, kMostByChoice);
  } else {
    chosen = {wanted, 0};
  }
  return {};
}

// The dimensions before the one with which the squares of the values pass their part.
std::size_t ChooseCount(const std::vector<double>& values, std::int32_t resolution) {
  if (resolution == 2) return values.size();
  const double part = resolution == 0 ? 0.67 : 0.83;
  double all = 0, sum = 0;
  for (const double value : values) all += value * value;
  std::size_t count = 0;
  while (count < values.size() && (sum += values[count] * values[count]) <= part * all) ++count;
  return std::min(std::max<std::size_t>(count, 2), values.size());
}

Loop LoopOf(RequestContext& ccx) {
  return [&ccx](std::size_t count, const std::function<void(std::size_t)>& job) {
    return RunJobs(ccx.Workers(), count, count, [&](std::size_t i) { return job(i), Status(); });
  };
}

void KeepFirst(std::size_t count, TextSpace& space) {
  KeepColumns(count, space.dimensions, space.loadings);
  space.loadings.shrink_to_fit();  // they were searched among more
  space.values.resize(count);
  space.dimensions = count;
}

// A vector may point either way: turns the columns for which `isBackwards(column, reference)` says so, where
// the reference is the last number that is better than those before it.
template <typename IsBetter, typename IsBackwards>
void TurnColumns(TextSpace& space, IsBetter isBetter, IsBackwards isBackwards) {
  const std::size_t count = space.dimensions;
  std::vector<double> references(count);
  for (std::size_t i = 0; i < space.loadings.size(); ++i) {
    double& reference = references[i % count];
    if (isBetter(space.loadings[i], reference)) reference = space.loadings[i];
  }
  for (std::size_t i = 0; i < space.loadings.size(); ++i) {
    if (isBackwards(i % count, references[i % count])) space.loadings[i] = 0 - space.loadings[i];
  }
}

// The products that the search for singular values asks for: each process adds up what its texts give.
class CellProducts {
 public:
  CellProducts(RequestContext& request, const TextCells& itsCells) : ccx(request), cells(itsCells) {}

  Status Prepare() {
    return Agreed(ccx, [&] { return cells.counts.Transpose(ccx.Workers(), byTerm); });
  }

  Status AddUp(std::span<const double> asked) {
    const std::size_t terms = cells.weights.size(), width = asked.size() / terms;
    const Status status = Agreed(ccx, [&]() -> Status {
      const auto amount = [amounts = cells.amounts.data()](std::uint16_t count) { return amounts[count]; };
      const auto weigh = [&](std::span<const double> from) {
        for (std::size_t term = 0, i = 0; term < terms; ++term) {
          for (const std::size_t end = i + width; i < end; ++i) product[i] = from[i] * cells.weights[term];
        }
      };
      AskForRoom(product, asked.size());
      product.resize(asked.size());
      AskForRoom(ofTexts, cells.counts.Rows() * width);
      ofTexts.resize(cells.counts.Rows() * width);
      weigh(asked);
      RETURN_IF_FAILED(cells.counts.Multiply(ccx.Workers(), product.data(), width, ofTexts.data(), amount));
      RETURN_IF_FAILED(byTerm.Multiply(ccx.Workers(), ofTexts.data(), width, product.data(), amount));
      weigh(product);
      return {};
    });
    RETURN_IF_FAILED(status);
    AddOverGrid(ccx.Grid(), product);
    return {};
  }

  std::vector<double> product;

 private:
  RequestContext& ccx;
  const TextCells& cells;
  SparseMatrix<std::uint16_t> byTerm;
  std::vector<double> ofTexts;
};

Status Decompose(RequestContext& ccx, const TextCells& cells, std::size_t count, double tolerance,
                 SingularValues& found) {
  CellProducts cellProducts(ccx, cells);
  RETURN_IF_FAILED(cellProducts.Prepare());
  SharedSearch search(ccx, [&](std::span<const double> asked) { return cellProducts.AddUp(asked); });
  return search.Run([&] {
    const std::size_t terms = cells.weights.size();
    const auto multiply = [&](const double* x, std::size_t width, double* y) -> Status {
      RETURN_IF_FAILED(search.Ask({x, terms * width}));
      std::ranges::copy(cellProducts.product, y);
      return {};
    };
    return FindSingularValues({terms, count, tolerance, multiply, LoopOf(ccx)}, found);
  });
}

}  // namespace

Status FindTextSpace(RequestContext& ccx, const TextCells& cells, const SpaceRules& rules, TextSpace& space) {
  std::int64_t texts = 0;  // that have terms
  for (std::uint32_t text = 0; text < cells.counts.Rows(); ++text)
    texts += !cells.counts[text].columns.empty();
  texts = ccx.Grid().Sum(texts);
  Dimensions chosen;
  RETURN_IF_FAILED(CheckSVDParms(rules, static_cast<std::uint64_t>(texts), cells.weights.size(), chosen));
  SingularValues found;
  RETURN_IF_FAILED(Decompose(ccx, cells, chosen.found, rules.tolerance, found));

  const Status status = Agreed(ccx, [&]() -> Status {
    if (!ccx.instance.TalksToClients()) return {};
    constexpr double kNothing = 1e-8;
    space = {chosen.found, std::move(found.values), std::move(found.vectors)};
    KeepFirst(chosen.kept > 0 ? chosen.kept : ChooseCount(space.values, rules.resolution), space);
    for (double& loading : space.loadings) {
      if (std::abs(loading) < kNothing) loading = 0;
    }
    TurnColumns(
        space, [](double, double reference) { return reference == 0; },
        [](std::size_t column, double reference) { return column % 2 == 0 ? reference < 0 : reference > 0; });
    if (!rules.isRotated) return {};
    RETURN_IF_FAILED(RotateByVarimax(space.loadings, space.dimensions, LoopOf(ccx)));
    TurnColumns(
        space, [](double loading, double reference) { return std::abs(loading) > std::abs(reference); },
        [](std::size_t, double reference) { return reference < 0; });
    return {};
  });
  RETURN_IF_FAILED(status);
  const int general = ccx.Grid().Size() - 1;
  ccx.Grid().Broadcast(space.dimensions, general);
  BroadcastWhole(ccx.Grid(), general, space.values);
  BroadcastWhole(ccx.Grid(), general, space.loadings);
  return {};
}

}  // namespace zolt
