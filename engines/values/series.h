// Passes over numeric columns by group, for groups that all processes know from an earlier pass. The values
// of a column in a group are a series; series are numbered by group, then by column.
//
//   struct Largest {
//     std::vector<double> values;  // one a series
//     void Add(std::size_t series, double value) { values[series] = std::max(values[series], value); }
//     void Merge(const Largest& other);
//   };
//
//   SeriesScan scan(ccx, ccx.visible, groups, columns);
//   RETURN_IF_FAILED(scan.Run(largest));
//
// An optional Prefetch(series) may prefetch what Add will need. Each thread has a single copy of the
// accumulator for all its rows, so results mustn't depend on the order of values. Missing values are skipped.
#pragma once

#include <functional>
#include <span>
#include <utility>
#include <vector>

#include "groups/keys.h"
#include "scan/scan.h"

namespace zolt {

// Transforms the values of a column before they are used. Must be thread-safe.
using ChangeValues = std::function<void(std::size_t column, std::span<double> values)>;

// Passes the values of a batch of rows to an accumulator, series by series. Not thread-safe.
class SeriesReader {
 public:
  SeriesReader(const GroupKeys& known, std::span<const ValueLocation> itsColumns,
               const ChangeValues& itsChange)
      : groups(known), groupCount(known.Size()), columns(itsColumns), change(itsChange) {}

  template <typename Found>
  void Read(const SelectedRows& rows, Found& found) {
    std::uint32_t group[SelectedRows::kMost];
    double values[SelectedRows::kMost];
    groups.Find(rows, group);  // unknown groups have numbers from groupCount on
    for (std::size_t column = 0; column < columns.size(); ++column) {
      rows.Gather(columns[column], values);
      if (change) change(column, {values, rows.Size()});
      if constexpr (requires { found.Prefetch(column); }) {
        for (std::size_t i = 0; i < rows.Size(); ++i) {
          if (group[i] < groupCount) found.Prefetch(group[i] * columns.size() + column);
        }
      }
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        if (IsMissing(values[i]) || group[i] >= groupCount) continue;
        found.Add(group[i] * columns.size() + column, values[i]);
      }
    }
  }

 private:
  GroupKeys groups;
  const std::size_t groupCount;
  const std::span<const ValueLocation> columns;
  const ChangeValues& change;
};

// Runs passes over the visible rows of a table.
class SeriesScan {
 public:
  // The groups and the columns must outlive this object.
  SeriesScan(RequestContext& request, const VisibleTable& visible, const GroupKeys& known,
             std::span<const ValueLocation> itsColumns, ChangeValues itsChange = {})
      : ccx(request),
        groups(known),
        columns(itsColumns),
        change(std::move(itsChange)),
        rows(request, visible) {}

  // Approximate size of the groups, of which each thread has a copy.
  std::size_t BytesPerThread() const {
    constexpr std::size_t kIndex = 64;  // of hash tables, for each entry
    const std::size_t keys = groups.ColumnCount();
    std::size_t bytes = keys > 1 ? groups.Size() * (kIndex + keys * sizeof(std::uint32_t)) : 0;
    for (std::size_t i = 0; i < keys; ++i) {
      const Levels& levels = groups.Column(i);
      bytes += levels.Size() * (kIndex + levels.Width() + levels.Key().RawLength());
    }
    return bytes;
  }

  // Returns the result for the rows of this process.
  template <typename Found>
  Status Run(Found& found) {
    PerThread<Found> parts(ccx.Threads());
    Pass<Found> pass{*this, parts, found};
    return rows.Run(pass);
  }

 private:
  // The accumulator of a row scan; each thread has a copy.
  template <typename Found>
  struct Pass {
    SeriesScan& scan;
    PerThread<Found>& parts;
    Found& found;  // initial state until the end
    SeriesReader* reader = nullptr;
    Found* part = nullptr;

    void Begin(PoolThread& thread) {
      reader = &scan.readers.Of(thread, scan.groups, scan.columns, scan.change);
      part = &parts.Of(thread, std::as_const(found));
    }
    void Add(const SelectedRows& batch) { reader->Read(batch, *part); }
    void Merge(const Pass&) {}
    Status MergeOver(Communicator& grid, Status mine) {
      KeepFirst(mine, Attempt([&] {
                  parts.ForEach([&](const Found& each) { found.Merge(each); });
                  return Status();
                }));
      return ReconcileStatus(grid, mine);
    }
  };

  RequestContext& ccx;
  const GroupKeys& groups;
  const std::span<const ValueLocation> columns;
  const ChangeValues change;
  RowScan rows;
  PerThread<SeriesReader> readers{ccx.Threads()};
};

}  // namespace zolt
