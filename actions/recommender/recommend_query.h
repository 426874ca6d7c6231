// Parameters of recommender requests.
#pragma once

#include <string>
#include <vector>

#include "actions/recommender/wire.h"
#include "engines/clusters/cluster_query.h"
#include "engines/recommender/held_out.h"
#include "request/parameters.h"

namespace zolt {

// Parameters of requests that create a recommender or add a table.
struct CreationQuery : RecommenderCreate {
  std::string name, label;

  void Describe(ParameterList& list) {
    list.Record<RecommenderCreate>(*this);
    if (!list.Check(recNameLength >= 0 && recNameLength <= 64 && recLabelLength >= 0 &&
                    recLabelLength <= 128)) {
      return;
    }
    name.assign(recName, static_cast<std::size_t>(recNameLength));
    label.assign(recLabel, static_cast<std::size_t>(recLabelLength));
    list.Item("recName=", name);
    list.Item("recLabel=", label);
    list.Item("itemColumnName=", itemColumnName);
    list.Item("userColumnName=", userColumnName);
    list.Item("ratingColumnName=", ratingColumnName);
    list.Item("creationFlags=", creationFlags);
  }
};

// Parameters of requests to an existing recommender.
struct RecommendQuery : RecommendParms {
  std::string users, other, label, labels;  // users and labels are terminated by NULs

  // Only sent by requests that build a method.
  bool isToBuild = false;
  ClusterQuery clusters{};
  Text clusterColumns{}, clusterFormats{};
  RecommenderRules itemRules{};
  // Not sent: whether the client may change the recommender.
  bool isOfChanger = false;
  // Not sent: whether an ensemble also combines methods of clients that may not.
  bool combinesAll = false;

  bool isOfOtherClient = false;  // than our own

  void Describe(ParameterList& list) {
    list.Record<RecommendParms>(*this);
    list.Elements(users, userListLength);
    list.Elements(other, text1Length);
    list.Elements(label, methodLabelLength);
    list.Elements(labels, memberLabelsLength);
    if (isToBuild && methodKind == MethodKind::Cluster) {
      clusters.Describe(list, clusterColumns, clusterFormats);
    }
    if (isToBuild && methodKind == MethodKind::Arm) list.Record(itemRules);
    Log(list);
  }

  void Log(ParameterList& list) const;  // for the request log

  bool Has(std::uint32_t flag) const { return recomFlags & flag; }
  std::string LabelOf(MethodKind kind) const;  // the default label of this kind if there is none
  HoldOutRules HoldOut() const;
  NeighbourRules Neighbours() const;
  void CopyNeighbourRules(const RecommendQuery& first);
  FactorRules Factors() const;
  EnsembleRules Ensemble() const { return {Has(kNormalizedWeights), likeThreshold, MissingPredictions()}; }
  Fallback MissingPredictions() const {
    return isOfOtherClient ? Fallback::ForOtherClients : Fallback::Means;
  }
  bool ClustersUsers() const { return clusterSide == kUsers || clusterSide == kRatingsOfUsers; }
};

}  // namespace zolt
