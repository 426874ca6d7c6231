// Which cluster each row belongs to, as a table and to count what the clusters have.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engines/clusters/centres.h"
#include "engines/clusters/point_columns.h"
#include "engines/clusters/question.h"
#include "request/temporary.h"

namespace zolt {

// Serves all workers.
class MemberFinder {
 public:
  static constexpr std::int32_t kNoCluster = -1;
  static constexpr std::int32_t kLeftOut = -2;  // the row is no member of anything

  virtual ~MemberFinder() = default;
  virtual void Find(const SelectedRows& rows, PointReader& reader, std::int32_t* clusters) const = 0;
};

// By the nearest of some centres.
class NearestMembers final : public MemberFinder {
 public:
  explicit NearestMembers(const Centres& centres);
  void Find(const SelectedRows& rows, PointReader& reader, std::int32_t* clusters) const override;

 private:
  NearestCentre nearest;
  const std::size_t dimension;
};

// By what is known of each row of the process.
class ListedMembers final : public MemberFinder {
 public:
  explicit ListedMembers(std::vector<std::int32_t> itsClusters) : all(std::move(itsClusters)) {}
  void Find(const SelectedRows& rows, PointReader& reader, std::int32_t* clusters) const override;

 private:
  const std::vector<std::int32_t> all;
};

struct Membership {
  const PointColumns& columns;
  const MemberFinder& finder;
  const Centres& centres;  // of the clusters from `first` on
  Distance kind;           // of distances from them
  std::int32_t first = 0;
  // The first cluster of each process, where each numbers its own ones from 0 on.
  std::vector<std::int32_t> firstOfProcess{};
};
// Collective.
Status MakeMemberTable(RequestContext& ccx, const Work& work, const ClusterQuestion& question,
                       const Membership& membership, TemporaryTable& made);

// How many rows of each cluster have the levels of some columns.
struct ClusterLevels {
  std::vector<FormattedColumn> columns;
  std::vector<LevelList> levels;  // of these
  std::vector<double> rows;       // cluster by cluster, those of all levels; where the client is talked to

  std::size_t Count() const;  // of the levels
};
// Collective.
Status CountLevels(RequestContext& ccx, const Work& work, const std::vector<Text>& names,
                   const Membership& membership, std::size_t clusters, ClusterLevels& counted);

}  // namespace zolt
