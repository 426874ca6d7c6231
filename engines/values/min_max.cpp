/*
 * Scans the visible rows once for all columns together, gathering each numeric column of a batch
 * into one reused buffer to update its statistics. FindEnds runs such a scan for a single column,
 * only if an end is missing.
 */
#include "engines/values/min_max.h"

#include <utility>

#include "host/api/missing.h"
#include "request/columns.h"
#include "scan/column_wise.h"
#include "scan/scan.h"

namespace zolt {
namespace {

// A pass that computes the statistics of each column.
struct Ranges : ColumnWise<SummaryStats> {
  void Add(const SelectedRows& rows) {
    double values[SelectedRows::kMost];
    for (std::size_t i = 0; i < columns.size(); ++i) {
      if (columns[i].isText) {
        // Counts the rows of the batch without reading them, so empty texts count too.
        results[i].n += static_cast<double>(rows.Size());
        continue;
      }
      rows.Gather(columns[i], values);
      results[i].Add({values, rows.Size()});
    }
  }
};

}  // namespace

Status GetMinMax(RequestContext& ccx, const VisibleTable& visible, const std::vector<const qjVar*>& columns,
                 std::vector<SummaryStats>& ranges) {
  const std::vector<ValueLocation> places = PlacesOf(columns);
  Ranges total{{places, std::vector<SummaryStats>(places.size())}};
  RETURN_IF_FAILED(RowScan(ccx, visible).Run(total));
  ranges = std::move(total.results);
  return {};
}

Status FindEnds(RequestContext& ccx, const VisibleTable& visible, const qjVar& column, double& lowest,
                double& highest) {
  // Returning here skips a collective scan, so all processes must agree on which ends are missing.
  if (!IsMissing(lowest) && !IsMissing(highest)) return {};
  std::vector<SummaryStats> ranges;
  RETURN_IF_FAILED(GetMinMax(ccx, visible, {&column}, ranges));
  if (ranges[0].n == 0) return {};
  // A given end is kept: 0 and missing become 0 and 9 for values from 3 to 9.
  if (IsMissing(lowest)) lowest = ranges[0].min;
  if (IsMissing(highest)) highest = ranges[0].max;
  return {};
}

}  // namespace zolt
