// The cluster of each row, written as a table or counted for each level of columns.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <vector>

#include "engines/clusters/centres.h"
#include "engines/clusters/cluster_query.h"
#include "engines/clusters/point_columns.h"
#include "request/temporary.h"

namespace zolt {

// Finds the clusters of rows. Thread-safe.
class MemberFinder {
 public:
  static constexpr std::int32_t kNoCluster = -1;
  static constexpr std::int32_t kLeftOut = -2;  // the row isn't considered at all

  virtual ~MemberFinder() = default;
  virtual void Find(const SelectedRows& rows, PointReader& reader, std::int32_t* clusters) const = 0;
  virtual bool LeavesOutRows() const { return false; }
};

// Assigns rows to the nearest centre.
class NearestMembers final : public MemberFinder {
 public:
  explicit NearestMembers(const Centres& centres);
  void Find(const SelectedRows& rows, PointReader& reader, std::int32_t* clusters) const override;

 private:
  NearestCentre nearest;
  const std::size_t dimension;
};

// Looks the cluster up by the number of the row within the process.
class ListedMembers final : public MemberFinder {
 public:
  explicit ListedMembers(std::vector<std::int32_t> itsClusters) : all(std::move(itsClusters)) {}
  void Find(const SelectedRows& rows, PointReader& reader, std::int32_t* clusters) const override;
  bool LeavesOutRows() const override { return std::ranges::count(all, kLeftOut) > 0; }

 private:
  const std::vector<std::int32_t> all;
};

// The clusters of all rows, as they are reported to the client.
struct Membership {
  const PointColumns& columns;
  const MemberFinder& finder;
  const Centres& centres;  // of the clusters from `first` on
  Distance kind;           // for distances from the centres
  std::int32_t first = 0;
  // The first cluster of each process, if each process numbers its own clusters from 0.
  std::vector<std::int32_t> firstOfProcess{};
};
// Creates the table of rows and their clusters. Collective.
Status MakeMemberTable(RequestContext& ccx, const VisibleTable& visible, const ClusterQuery& query,
                       const Membership& membership, TemporaryTable& newTable);

// The number of rows of each cluster with each level of some columns.
struct ClusterLevels {
  std::vector<FormattedColumn> columns;
  std::vector<LevelList> levels;  // of the columns
  std::vector<double> rows;       // for each cluster, those of all levels; only on the coordinator

  std::size_t Count() const;  // total number of levels
};
// Collective.
Status CountLevels(RequestContext& ccx, const VisibleTable& visible, const std::vector<Text>& names,
                   const Membership& membership, std::size_t clusters, ClusterLevels& counted);

}  // namespace zolt
