// Passes over numeric columns in groups that all processes know from an earlier pass. What one column has in
// one group is a series; they are numbered column by column, group by group.
//
//   struct Largest {
//     std::vector<double> values;  // one a series
//     void Add(std::size_t series, double value) { values[series] = std::max(values[series], value); }
//     void Merge(const Largest& other);
//   };
//
//   SeriesScan scan(ccx, ccx.work, groups, columns);
//   RETURN_IF_FAILED(scan.Run(largest));
//
// Where series are many, a Fetch(series) may bring what Add is going to need closer. Each worker has one
// copy, as it was at first, whatever rows it gets: so this is for what doesn't depend on the order of the
// values. Missing ones are left out.
#pragma once

#include <functional>
#include <span>
#include <utility>
#include <vector>

#include "groups/keys.h"
#include "scan/scan.h"

namespace zolt {

// What becomes of the values of a column before anybody sees them. Called by many workers at once.
using ChangeValues = std::function<void(std::size_t column, std::span<double> values)>;

// Serves one worker.
class SeriesReader {
 public:
  SeriesReader(const GroupKeys& known, std::span<const ValuePlace> itsColumns, const ChangeValues& itsChange)
      : groups(known), groupCount(known.Size()), columns(itsColumns), change(itsChange) {}

  template <typename Found>
  void Read(const SelectedRows& rows, Found& found) {
    std::uint32_t group[SelectedRows::kMost];
    double values[SelectedRows::kMost];
    groups.Find(rows, group);  // those that aren't known come behind the others
    for (std::size_t column = 0; column < columns.size(); ++column) {
      rows.Gather(columns[column], values);
      if (change) change(column, {values, rows.Size()});
      if constexpr (requires { found.Fetch(column); }) {
        for (std::size_t i = 0; i < rows.Size(); ++i) {
          if (group[i] < groupCount) found.Fetch(group[i] * columns.size() + column);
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
  const std::span<const ValuePlace> columns;
  const ChangeValues& change;
};

class SeriesScan {
 public:
  // The groups and the columns are the caller's.
  SeriesScan(RequestContext& request, const Work& work, const GroupKeys& known,
             std::span<const ValuePlace> itsColumns, ChangeValues itsChange = {})
      : ccx(request), groups(known), columns(itsColumns), change(std::move(itsChange)), rows(request, work) {}

  // Each process gets what is in its own rows.
  template <typename Found>
  Status Run(Found& found) {
    PerWorker<Found> parts(ccx.Workers());
    Pass<Found> pass{*this, parts, found};
    return rows.Run(pass);
  }

 private:
  template <typename Found>
  struct Pass {
    SeriesScan& scan;
    PerWorker<Found>& parts;
    Found& found;  // fresh until the end
    SeriesReader* reader = nullptr;
    Found* part = nullptr;

    void Begin(Worker& worker) {
      reader = &scan.readers.Of(worker, scan.groups, scan.columns, scan.change);
      part = &parts.Of(worker, std::as_const(found));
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
  const std::span<const ValuePlace> columns;
  const ChangeValues change;
  RowScan rows;
  PerWorker<SeriesReader> readers{ccx.Workers()};
};

}  // namespace zolt
