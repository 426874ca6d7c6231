// Finds clusters among the rows of any table: around centres, by distance or by density.
//
//   ClusterQuestion question;
//   question.columns = FormatColumns(columns, {}, true);
//   question.clusterFlag = question.kMembers;
//   RETURN_IF_FAILED(question.Complete());
//   ClusterResult result;
//   RETURN_IF_FAILED(FindClusters(ccx, work, question, result));
#pragma once

#include <cstdint>
#include <vector>

#include "engines/clusters/found_cluster.h"
#include "engines/clusters/members.h"

namespace zolt {

class TimingObject;

struct ClusterResult {
  PointColumns columns;
  std::vector<FoundCluster> clusters;  // where the client is talked to
  std::int32_t iterations = 0;         // around centres
  // By density: points that stand for all rows, and the groups that these were chosen from.
  std::int64_t representatives = 0, groups = 0;
  ClusterLevels levels;
  TemporaryTable members;  // without clusters there is none
};

// Collective. Tells `timing` how long its phases take.
Status FindClusters(RequestContext& ccx, const Work& work, const ClusterQuestion& question,
                    ClusterResult& result, TimingObject* timing = nullptr);

}  // namespace zolt
