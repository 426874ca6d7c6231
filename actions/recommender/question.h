// What clients want of a recommender.
#pragma once

#include <string>
#include <vector>

#include "actions/recommender/wire.h"
#include "engines/clusters/question.h"
#include "engines/recommender/held_out.h"
#include "request/parameters.h"

namespace zolt {

struct CreationQuestion : RecommenderCreate {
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

struct RecommendQuestion : RecommendParms {
  std::string users, other, label, labels;  // users and labels end with a NUL each

  // What only those say who want a method built.
  bool isToBuild = false;
  ClusterQuestion clusters{};
  Text clusterColumns{}, clusterFormats{};
  RecommenderRules itemRules{};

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
    Show(list);
  }

  void Show(ParameterList& list) const;  // by the action log

  bool Has(std::uint32_t flag) const { return recomFlags & flag; }
  std::string LabelOf(MethodKind kind) const;  // the usual one of its kind where none is given
  HoldOutRules HoldOut() const;
  NeighbourRules Neighbours() const;
  void KeepNeighbours(const RecommendQuestion& first);  // as they were when the method was made
  FactorRules Factors() const;
  EnsembleRules Ensemble() const { return {Has(kShares), likeThreshold}; }
  bool ClustersUsers() const { return clusterSide == kUsers || clusterSide == kRatingsOfUsers; }
};

}  // namespace zolt
