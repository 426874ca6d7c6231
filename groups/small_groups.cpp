#include "groups/small_groups.h"

#include <algorithm>
#include <array>

#include "runtime/process/agree.h"
#include "scan/scan.h"

namespace zolt {
namespace {

// Estimates from a sample of the rows how many belong to the largest group.
struct Sample {
  const RowSource& rows;
  const GroupBy& groupBy;
  double read = 0, seen = 0, ofLargest = 0;  // in rows

  // Adjacent rows often belong to the same group, so the sample is taken from many locations.
  Status Take() {
    constexpr std::size_t kPlaces = 256;
    constexpr std::int64_t kRowsThere = 16;
    GroupKeys keys(groupBy.keys);
    RowReader reader(rows);
    std::vector<std::uint32_t> counts;
    for (const RowChunk& range : DivideRowsEvenly(rows, kPlaces)) {
      if (range.empty()) continue;
      BlockRowRange run = range.front();
      run.end = std::min(run.end, run.begin + kRowsThere);
      read += static_cast<double>(run.end - run.begin);
      RETURN_IF_FAILED(reader.Open(run));
      while (const SelectedRows* const some = reader.Next()) {
        std::uint32_t groups[SelectedRows::kMost];
        keys.Find(*some, groups);
        counts.resize(keys.Size());
        for (std::size_t i = 0; i < some->Size(); ++i) {
          if (groups[i] == kNoGroup) continue;
          ++seen;
          ++counts[groups[i]];
        }
      }
    }
    if (!counts.empty()) ofLargest = std::ranges::max(counts);
    return {};
  }
};

}  // namespace

Status AreSmallGroups(RequestContext& ccx, const VisibleTable& visible, const GroupBy& groupBy,
                      bool& areSmall) {
  constexpr double kSmallPart = 1.0 / 64;
  areSmall = false;
  if (groupBy.keys.empty()) return {};
  std::array<double, 2> counts{};  // estimated number of visible rows, and of those in the largest group
  const Status status = Attempt([&] {
    RowSource rows;
    RETURN_IF_FAILED(OpenVisibleRows(ccx, visible, rows));
    if (!rows.file || rows.file->LocalRows() == 0) return Status();
    return ccx.Threads().Run(1, [&](PoolThread&) {
      Sample sample{rows, groupBy};
      RETURN_IF_FAILED(sample.Take());
      // Number of rows that a sampled row represents.
      const double each = static_cast<double>(rows.file->LocalRows()) / sample.read;
      counts = {sample.seen * each, sample.ofLargest * each};
      return Status();
    });
  });
  RETURN_IF_FAILED(ReportAgreed(ccx, status, AddOverGrid(ccx.Grid(), status, counts)));
  areSmall = counts[0] > 0 && counts[1] <= kSmallPart * counts[0];
  return {};
}

}  // namespace zolt
