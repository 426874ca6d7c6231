// Clusters the rows of any table: by k-means, by distance or by density (DBSCAN).
//
//   ClusterQuery query;
//   query.columns = FormatColumns(columns, {}, true);
//   query.clusterFlag = query.kMembers;
//   RETURN_IF_FAILED(query.Complete());
//   ClusterResult result;
//   RETURN_IF_FAILED(FindClusters(ccx, visible, query, result));
#pragma once

#include <cstdint>
#include <vector>

#include "engines/clusters/cluster_description.h"
#include "engines/clusters/members.h"

namespace zolt {

class TimingObject;

// The result of all methods.
struct ClusterResult {
  PointColumns columns;
  std::vector<ClusterDescription> clusters;  // only on the coordinator
  std::int32_t iterations = 0;               // of k-means
  // For density-based clustering: number of points that represent all rows, and of the groups that they were
  // chosen from.
  std::int64_t representatives = 0, groups = 0;
  ClusterLevels levels;
  TemporaryTable members;  // not created if there are no clusters
};

// Reports the durations of its phases to `timing`. Collective.
Status FindClusters(RequestContext& ccx, const VisibleTable& visible, const ClusterQuery& query,
                    ClusterResult& result, TimingObject* timing = nullptr);

}  // namespace zolt
