// Regression of one column on another: a single line, or polynomials for many pairs of columns.
#include <algorithm>
#include <limits>
#include <numeric>

#include "actions/stats/client_stats.h"
#include "actions/stats/wire.h"
#include "engines/values/curves.h"
#include "request/flags.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "request/wire.h"

namespace zolt {
namespace {

struct RegressionQuery : QJPLIM_REG_CORR_PARMS {
  std::vector<const qjVar*> columns;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_REG_CORR_PARMS>(*this);
    list.NumericColumns(columns, varNameChars, varNameCount);
    list.PositiveItem("Nbest=", best);
    list.PositiveItem("Order=", order);
  }
};

OrderSelection SelectionOf(const QJPLIM_ACTION& header) {
  constexpr double kUsualGain = 0.05;
  OrderSelection selection;
  if (header.value1 > 0 && header.value1 <= 1) selection.probability = header.value1;
  if (header.flags2 & flag2::leastGain) {
    // Values above 1 are percentages.
    const double gain = header.value2 > 1 ? header.value2 / 100 : header.value2;
    selection.leastGain = gain > 0 ? gain : kUsualGain;
  }
  return selection;
}

QJPLIM_REG_CORR RecordOf(const qjVar& y, const qjVar& x, const PolynomialFit& fit) {
  constexpr std::size_t kLongestName = 32;
  QJPLIM_REG_CORR record{};
  FillField(record.yName, TextView(y.name).substr(0, kLongestName));
  FillField(record.xName, TextView(x.name).substr(0, kLongestName));
  record.meanX = fit.meanX;
  record.meanY = fit.meanY;
  record.n = fit.n;
  record.stdX = fit.stdX;
  record.stdY = fit.stdY;
  std::copy_n(fit.coefficients.begin(), fit.n > 0 ? 4 : 2, record.coefficients);
  record.residual = fit.residual;
  record.total = fit.total;
  record.rSquare = fit.rSquare;
  record.correlation = fit.correlation;
  return record;
}

Status Compute(RequestContext& ccx, Parameters<RegressionQuery>& query,
               std::vector<QJPLIM_REG_CORR>& records) {
  RETURN_IF_FAILED(query.Read());
  if (query.order == -1) query.order = 1;
  const int order = query.order == 0 ? 1 : std::min(std::abs(std::max(query.order, -3)), kHighestOrder);
  const std::vector<const qjVar*>& columns = query.columns;
  std::vector<ColumnPair> pairs;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    constexpr double kBytes = sizeof(PolynomialFit) + sizeof(QJPLIM_REG_CORR);
    return PairsOfColumns(ccx, columns.size(), ccx.header.flags & flag::firstWithOthers, kBytes, pairs);
  }));
  const OrderSelection selection = SelectionOf(ccx.header);
  std::vector<PolynomialFit> fits;
  RETURN_IF_FAILED(
      FitCurves(ccx, ccx.visible, columns, pairs, order, query.order < 0 ? &selection : nullptr, fits));
  for (std::size_t i = 0; i < pairs.size(); ++i) {
    records.push_back(RecordOf(*columns[pairs[i].y], *columns[pairs[i].x], fits[i]));
  }
  if (query.best <= 0) return {};
  const auto rank = [](const QJPLIM_REG_CORR& record) {
    return IsMissing(record.rSquare) ? 0 : -record.rSquare;
  };
  std::ranges::stable_sort(records, {}, rank);
  records.resize(std::min(records.size(), static_cast<std::size_t>(query.best)));
  return {};
}

Status FindNamed(RequestContext& ccx, TextView name, std::vector<const qjVar*>& columns) {
  if (name.empty()) return ccx.journal->Report(ZOLT_E_NAME_EMPTY);
  return FindNumericColumn(ccx, name, columns.emplace_back());
}

Status FitLine(RequestContext& ccx, QJPLIM_REGRESSION& record) {
  std::vector<const qjVar*> columns;
  RETURN_IF_FAILED(FindNamed(ccx, FieldText(ccx.header.secondColumn), columns));
  RETURN_IF_FAILED(FindNamed(ccx, FieldText(ccx.header.firstColumn), columns));
  std::vector<PolynomialFit> fits;
  RETURN_IF_FAILED(FitCurves(ccx, ccx.visible, columns, {{0, 1}}, 1, nullptr, fits));
  record = LineForClient(fits.front());
  return {};
}

}  // namespace

Status RegCorr(RequestContext& ccx) {
  Parameters<RegressionQuery> query(ccx);
  std::vector<QJPLIM_REG_CORR> records;
  const Status status = SendStatus(ccx, Compute(ccx, query, records), records);
  ccx.client.Write(std::as_bytes(std::span(records)));
  return status;
}

Status Regression(RequestContext& ccx) {
  QJPLIM_REGRESSION record{};
  const Status status = SendStatus(ccx, FitLine(ccx, record));
  ccx.client.Write(record);
  return status;
}

}  // namespace zolt
