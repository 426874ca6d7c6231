#include "actions/recommender/methods.h"

#include <algorithm>

#include "actions/recommender/clusters_and_rules.h"
#include "actions/recommender/learn.h"
#include "actions/recommender/tables.h"
#include "host/api/messages.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

// Builds a method, which stays private to the request until it is added to the recommender.
class MethodBuild {
 public:
  MethodBuild(RequestContext& request, const RecommenderHandle& itsRecommender, StoredMethod& itsMethod,
              std::vector<QJTable>& itsTables)
      : ccx(request),
        found(itsRecommender),
        now(*found.known),
        query(itsMethod.query),
        newMethod(itsMethod),
        tables(itsTables) {}

  // Collects the input that all processes need. Collective.
  Status Prepare(const StoredMethod* previous) {
    if (newMethod.kind == MethodKind::Ensemble) {
      RETURN_IF_FAILED(ChooseMembers(previous));
      return FindTrainingRatings();
    }
    if (previous) return newMethod.tables = previous->tables, Status();
    switch (newMethod.kind) {
      case MethodKind::Cluster: return ClusterSimilar(ccx, found, query, newMethod.where, foundClusters);
      case MethodKind::Arm: return MineItemsets(ccx, found, query, newMethod.where, mined);
      default: return {};
    }
  }

  // Builds the method from the chosen ratings, or from all. Collective.
  Status Run(const RatingRows* chosen) {
    return taskGroup.Do([&] { return Build(chosen); });
  }

  // Publishes its tables. Collective.
  Status Finish() {
    const Text ofClusters = FromAscii(GetMessageText(ZOLT_T_RECOMINFO_9B2));
    if (query.Has(query.kClusterTable))
      RETURN_IF_FAILED(PublishTable(ccx, found, ofClusters, foundClusters.members, newMethod));
    RETURN_IF_FAILED(PublishTable(ccx, found, U"Frequent Itemset Table", mined.sets, newMethod));
    return PublishTable(ccx, found, U"Rule Table", mined.rules, newMethod);
  }

 private:
  static constexpr MethodKind kMemberKinds[] = {MethodKind::Knn, MethodKind::SlopeOne, MethodKind::Svd,
                                                MethodKind::Cluster};

  Status Build(const RatingRows* chosen) {
    const RatingRows& all = chosen ? *chosen : now.ratings->rows;
    RatingRows rest;
    const HoldOutRules holdOut = query.HoldOut();
    const bool predictsRatings = newMethod.kind != MethodKind::Arm;
    if (predictsRatings && holdOut.proportion != 0 && !std::isnan(holdOut.proportion) &&
        now.ratings->UserCount() > 1) {
      newMethod.heldOut.emplace().rules = holdOut;
      RETURN_IF_FAILED(newMethod.heldOut->Draw(taskGroup, all));
      RETURN_IF_FAILED(all.Without(ccx.Threads(), newMethod.heldOut->ratings, rest));
    }
    const RatingRows& known = newMethod.heldOut ? rest : all;
    RETURN_IF_FAILED(Learn(known));
    return newMethod.heldOut
               ? newMethod.heldOut->Judge(taskGroup, evaluated ? *evaluated : *newMethod.method, known)
               : Status();
  }

  Status Learn(const RatingRows& known) {
    switch (newMethod.kind) {
      case MethodKind::Avg: return LearnMeans();
      case MethodKind::SlopeOne: return BuildSlopeOne(taskGroup, now.ratings, known, newMethod.method);
      case MethodKind::Knn: {
        const NeighbourRules rules = query.Neighbours();
        if (rules.measure < rules.kCosine || rules.measure > rules.kAdjustedCosine) {
          return ZOLT_E_INVALID_ARGUMENT;
        }
        return BuildNeighbours(taskGroup, now.ratings, known, rules, newMethod.method);
      }
      case MethodKind::Svd: return LearnFactors(known);
      case MethodKind::Ensemble: return LearnWeights(known);
      case MethodKind::Cluster: return LearnClusters(known);
      case MethodKind::Arm:
        newMethod.method = newMethod.method ? WithConfidence(newMethod.method, query.itemRules.minConfidence)
                                            : RuleMethod(now.ratings, std::move(mined.known));
        return {};
      default: return ZOLT_E_INVALID_OPTION;
    }
  }

  // Held-out ratings are predicted from means without them, because a user's own mean includes them.
  Status LearnMeans() {
    newMethod.method = MeanMethod(now.ratings);
    if (!newMethod.heldOut) return {};
    RatingRows remaining;
    RETURN_IF_FAILED(now.ratings->rows.Without(ccx.Threads(), newMethod.heldOut->ratings, remaining));
    const auto rest = std::make_shared<Ratings>();
    RETURN_IF_FAILED(now.ratings->Choose(taskGroup, std::move(remaining), *rest));
    evaluated = MeanMethod(rest);
    return {};
  }

  Status LearnFactors(const RatingRows& known) {
    const FactorRules rules = query.Factors();
    const bool isKnown = query.svdTechnique <= query.kSearch || rules.isAlternating;
    if (!isKnown || rules.loss > rules.kDivergence) return ZOLT_E_INVALID_ARGUMENT;
    FitHistory history;
    const Status status = BuildFactors(taskGroup, now.ratings, known, rules, history, newMethod.method);
    if (status == ZOLT_E_RECOM_METHOD_OUTDATED) return ReportOutdated(newMethod.label);
    RETURN_IF_FAILED(status);
    if (query.Has(query.kDetails)) {
      tables = FactorTables(*found.recommender, history, rules, newMethod.heldOut.has_value());
    }
    return {};
  }

  Status LearnClusters(const RatingRows& known) {
    const NeighbourRules rules = query.Neighbours();
    if (newMethod.method) return newMethod.method = WithRules(newMethod.method, rules), Status();
    RETURN_IF_FAILED(BuildClusters(taskGroup, now.ratings, known, std::move(foundClusters.alike), rules,
                                   newMethod.method));
    if (query.Has(query.kDetails)) tables.push_back(ClusterTable(*found.recommender, foundClusters.clusters));
    return {};
  }

  Status LearnWeights(const RatingRows& known) {
    std::vector<EnsembleMember> members;
    for (std::size_t i = 0; i < newMethod.members.size(); ++i) {
      const StoredMethod& each = *newMethod.members[i];
      if (each.method->ratings != now.ratings) return ReportOutdated(each.label);
      members.push_back({each.method, each.WhereOfRatings().empty() ? nullptr : &trainingRatings[i]});
    }
    newMethod.weights.resize(members.size(), 1 / static_cast<double>(members.size()));
    FitHistory history;
    RETURN_IF_FAILED(BuildEnsemble(taskGroup, now.ratings, known, members, query.Ensemble(),
                                   newMethod.weights, history, newMethod.method, evaluated));
    if (query.Has(query.kDetails)) tables = EnsembleTables(*found.recommender, history, newMethod);
    return {};
  }

  // Chooses the requested members, those of an ensemble that is fitted again, or all methods that can be
  // members. For our own client, methods of users who can't change the recommender must be requested.
  Status ChooseMembers(const StoredMethod* previous) {
    if (previous) {
      newMethod.query.labels = previous->query.labels;
      newMethod.members = previous->members;
      newMethod.weights = previous->weights;
      for (const SharedStoredMethod& each : newMethod.members) {
        if (std::ranges::find(now.methods, each) == now.methods.end()) return ReportOutdated(newMethod.label);
      }
    } else if (query.labels.empty()) {
      newMethod.query.combinesAll |= !IsOurClient(ccx);
      for (const MethodKind kind : kMemberKinds) {
        std::ranges::copy_if(
            now.methods, std::back_inserter(newMethod.members), [&](const SharedStoredMethod& each) {
              return each->kind == kind && (each->query.isOfChanger || newMethod.query.combinesAll);
            });
      }
    }
    for (const std::string& label : SplitTexts(previous ? "" : query.labels)) {
      const auto isIt = [&](const SharedStoredMethod& each) {
        return each->label == label && std::ranges::find(kMemberKinds, each->kind) != std::end(kMemberKinds);
      };
      const auto place = std::ranges::find_if(now.methods, isIt);
      if (place == now.methods.end()) return ReportMissing(ccx, found, label);
      newMethod.members.push_back(*place);
    }
    if (newMethod.members.empty()) return ReportNoMembers();
    const auto count = [&](bool ofUsers) {
      return std::ranges::count_if(newMethod.members, [=](const SharedStoredMethod& each) {
        return each->kind == MethodKind::Cluster && each->query.ClustersUsers() == ofUsers;
      });
    };
    return count(true) > 0 && count(false) > 0 ? ZOLT_E_RECOM_ENSEMBLE_MIXED : Status();
  }

  Status ReportNoMembers() {
    if (IsOurClient(ccx) && !now.methods.empty()) {
      ccx.journal->Message(StatusLevel::Error, U"No method to combine was built by a user who can change " +
                                                   Text(found.Name()) + U".");
    }
    return ZOLT_E_RECOM_ENSEMBLE_EMPTY;
  }

  // Selects the ratings from which members have been built, unless these were all. Collective.
  Status FindTrainingRatings() {
    trainingRatings.resize(newMethod.members.size());
    for (std::size_t i = 0; i < trainingRatings.size(); ++i) {
      const Text where = newMethod.members[i]->WhereOfRatings();
      if (!where.empty()) RETURN_IF_FAILED(ChooseRatings(ccx, found, where, trainingRatings[i]));
    }
    return {};
  }

  Status ReportOutdated(const std::string& label) {
    return ccx.journal->Report(ZOLT_E_RECOM_METHOD_OUTDATED, {found.Name(), std::string_view(label)});
  }

  RequestContext& ccx;
  const TaskGroup taskGroup{ccx.Threads(), &ccx.Grid()};
  const RecommenderHandle& found;
  const StoredRecommender::Knowledge& now;
  const RecommendQuery& query;
  StoredMethod& newMethod;
  std::vector<QJTable>& tables;
  FoundClusters foundClusters;
  MinedItemsets mined;
  std::vector<RatingRows> trainingRatings;  // of each member
  SharedMethod evaluated;                   // instead of a new method that knows held-out ratings
};

}  // namespace

Status ReportMissing(RequestContext& ccx, const RecommenderHandle& found, std::string_view label) {
  return ccx.journal->Report(ZOLT_E_RECOM_METHOD_NOT_FOUND, {label, found.Name()});
}

Status FindMethod(RequestContext& ccx, const RecommendQuery& query, const RecommenderHandle& found,
                  SharedStoredMethod& method) {
  if (query.methodKind == MethodKind::Avg) return {};  // only needs the ratings
  if (query.methodKind == MethodKind::ByLabel && query.label.empty()) return ZOLT_E_INVALID_OPTION;
  if (query.methodKind < MethodKind::ByLabel || query.methodKind > MethodKind::Arm) {
    return ZOLT_E_INVALID_OPTION;
  }
  const std::string label = query.LabelOf(query.methodKind);
  const bool isAnyKind = query.methodKind == MethodKind::ByLabel;
  for (const SharedStoredMethod& each : found.known->methods) {
    if (each->label != label || !(isAnyKind || each->kind == query.methodKind)) continue;
    return method = each, Status();
  }
  return isAnyKind ? ReportMissing(ccx, found, label) : Status();
}

Status CheckIsFree(RequestContext& ccx, const RecommendQuery& query, const RecommenderHandle& found) {
  if (query.methodKind == MethodKind::Avg) return {};  // has no name
  const std::string label = query.LabelOf(query.methodKind);
  const bool isFree = std::ranges::none_of(found.known->methods, [&](const SharedStoredMethod& each) {
    return each->HasNameOf(query.methodKind, label);
  });
  return isFree ? Status()
                : ccx.journal->Report(ZOLT_E_RECOM_METHOD_KIND, {std::string_view(label), found.Name()});
}

Status BuildMethod(RequestContext& ccx, const RecommendQuery& query, const Text& where,
                   const RecommenderHandle& found, SharedStoredMethod& built, std::vector<QJTable>& tables) {
  if (!found.known->Find(SourceTable::Ratings)) {
    return ccx.journal->Report(ZOLT_E_RECOM_NO_RATINGS, {found.Name()});
  }
  const auto newMethod = std::make_shared<StoredMethod>(
      StoredMethod{query.methodKind, query.LabelOf(query.methodKind), {}, {}, query, where});
  newMethod->query.users.clear();
  newMethod->query.recomFlags &= ~query.kGoOn;
  if (built) newMethod->method = built->method;
  if (built && query.methodKind == MethodKind::Cluster) {  // the clusters stay, also when they are renewed
    newMethod->where = built->where;
    newMethod->query.clusterSide = built->query.clusterSide;
  }
  const Text ofRatings = newMethod->WhereOfRatings();
  RatingRows chosen;
  if (!ofRatings.empty()) RETURN_IF_FAILED(ChooseRatings(ccx, found, ofRatings, chosen));
  MethodBuild build(ccx, found, *newMethod, tables);
  RETURN_IF_FAILED(build.Prepare(built.get()));
  RETURN_IF_FAILED(build.Run(ofRatings.empty() ? nullptr : &chosen));
  RETURN_IF_FAILED(build.Finish());
  built = newMethod;
  return {};
}

Status StoreMethod(RequestContext& ccx, const RecommenderHandle& found, const SharedStoredMethod& built,
                   Replaces replaces) {
  if (built->kind == MethodKind::Avg) return {};
  return UpdateRecommender(ccx, found, [&](StoredRecommender::Knowledge& known) -> Status {
    const auto other = std::ranges::find_if(known.methods, [&](const SharedStoredMethod& each) {
      return each->HasNameOf(built->kind, built->label);
    });
    if (other != known.methods.end() && (*other)->kind != built->kind) return ZOLT_E_RECOM_METHOD_KIND;
    if (replaces == Replaces::Nothing && known.IsChangedBy(built->kind, built->label)) {
      return ZOLT_E_RECOM_METHOD_IN_WORK;
    }
    if (other != known.methods.end()) {
      replaces == Replaces::Ensembles ? DropMethod(*built, known) : (void)known.methods.erase(other);
    }
    known.methods.push_back(built);
    std::stable_partition(known.methods.begin(), known.methods.end(),
                          [](const SharedStoredMethod& each) { return each->kind != MethodKind::Arm; });
    return {};
  });
}

void DropMethod(const StoredMethod& old, StoredRecommender::Knowledge& known) {
  const auto isIt = [&](const SharedStoredMethod& each) { return each->HasNameOf(old.kind, old.label); };
  std::erase_if(known.methods, [&](const SharedStoredMethod& each) {
    return isIt(each) || std::ranges::any_of(each->members, isIt);
  });
}

}  // namespace zolt
