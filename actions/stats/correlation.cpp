// How each two of some columns go together, over the rows that have both.
#include <algorithm>
#include <cmath>

#include "actions/stats/actions.h"
#include "actions/stats/wire.h"
#include "host/api/missing.h"
#include "numeric/statistics/pair_sums.h"
#include "numeric/statistics/summary_stats.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "scan/column_wise.h"
#include "scan/scan.h"

namespace zolt {
namespace {

struct CorrelationQuestion : QJPLIM_CORR_PARMS {
  std::vector<const qjVar*> columns;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_CORR_PARMS>(*this);
    list.NumericColumns(columns, varNameChars, varNameCount);
  }
};

struct Products {
  std::span<const WhereColumn> columns;  // the caller's, like the means
  std::span<const double> means;
  PairSums sums;

  void Add(const SelectedRows& rows) {
    std::vector<double> values(columns.size() * SelectedRows::kMost);
    for (std::size_t i = 0; i < columns.size(); ++i) {
      double* const mine = values.data() + i * SelectedRows::kMost;
      rows.Gather(columns[i], mine);
      for (std::size_t row = 0; row < rows.Size(); ++row) mine[row] -= means[i];
    }
    sums.Add(values.data(), SelectedRows::kMost, rows.Size());
  }
  void Merge(const Products& other) { sums.Merge(other.sums); }
  void MergeOver(Communicator& grid) { AddOverGrid(grid, sums.Numbers()); }
};

// Of a column that is constant but for its roundings there is no correlation.
double Correlate(const PairSums::Pair& pair, double meanX, double meanY) {
  constexpr double kRounding = 1e-14;  // of a value, and of a correlation
  const double n = pair.n;
  if (n < 2) return kMissing;
  const auto deviation = [n](double squares, double sum, double mean) {
    const double rootOfSquares = std::sqrt(std::max(squares - sum * sum / n, 0.0));
    return rootOfSquares > std::sqrt(n) * std::abs(mean + sum / n) * kRounding ? rootOfSquares : 0;
  };
  const double x = deviation(pair.xx, pair.x, meanX), y = deviation(pair.yy, pair.y, meanY);
  if (x == 0 || y == 0) return kMissing;
  const double correlation = (pair.xy - pair.x * pair.y / n) / x / y;
  return std::abs(correlation) < kRounding ? 0 : correlation;
}

Status Compute(RequestContext& ccx, Parameters<CorrelationQuestion>& question,
               std::vector<double>& correlations) {
  RETURN_IF_FAILED(question.Read());
  const std::vector<WhereColumn> places = PlacesOf(question.columns);
  ColumnWise<SummaryStats> stats{places, std::vector<SummaryStats>(places.size())};
  RETURN_IF_FAILED(ScanRows(ccx, stats));
  std::vector<double> means;
  for (const SummaryStats& column : stats.results) means.push_back(column.n > 0 ? column.sum / column.n : 0);

  Products products{places, means, PairSums(places.size())};
  RETURN_IF_FAILED(ScanRows(ccx, products));
  for (std::size_t x = 0; x < places.size(); ++x) {
    for (std::size_t y = 0; y <= x; ++y) {
      correlations.push_back(Correlate(products.sums.Of(x, y), means[x], means[y]));
    }
  }
  return {};
}

}  // namespace

Status Correlation(RequestContext& ccx) {
  Parameters<CorrelationQuestion> question(ccx);
  std::vector<double> correlations;
  const Status status = Answer(ccx, Compute(ccx, question, correlations));
  QJPLIM_CORR head{};
  if (status.Ok()) head.columns = static_cast<std::int32_t>(question.columns.size());
  ccx.client.Write(head);
  if (status.Ok()) ccx.client.Write(std::as_bytes(std::span(correlations)));
  return status;
}

}  // namespace zolt
