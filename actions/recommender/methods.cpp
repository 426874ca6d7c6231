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
  MethodBuild(RequestContext& request, const FoundRecommender& itsRecommender, KeptMethod& itsMethod,
              std::vector<QJTable>& itsTables)
      : ccx(request),
        found(itsRecommender),
        now(*found.known),
        question(itsMethod.question),
        made(itsMethod),
        tables(itsTables) {}

  // Collects the input that all processes need. Collective.
  Status Prepare(const KeptMethod* former) {
    if (made.kind == MethodKind::Ensemble) {
      RETURN_IF_FAILED(ChooseMembers(former));
      return FindTaught();
    }
    if (former) return made.tables = former->tables, Status();
    switch (made.kind) {
      case MethodKind::Cluster: return FindAlike(ccx, found, question, groups);
      case MethodKind::Arm: return MineItemsets(ccx, found, question, made.where, mined);
      default: return {};
    }
  }

  // Builds the method from the chosen ratings, or from all. Collective.
  Status Run(const RatingRows* chosen) {
    return team.Do([&] { return Build(chosen); });
  }

  // Publishes its tables. Collective.
  Status Finish() {
    const Text ofClusters = FromAscii(GetMessageText(ZOLT_T_RECOMINFO_9B2));
    if (question.Has(question.kClusterTable))
      RETURN_IF_FAILED(Lend(ccx, found, ofClusters, groups.members, made));
    RETURN_IF_FAILED(Lend(ccx, found, U"Frequent Itemset Table", mined.sets, made));
    return Lend(ccx, found, U"Rule Table", mined.rules, made);
  }

 private:
  static constexpr MethodKind kMemberKinds[] = {MethodKind::Knn, MethodKind::SlopeOne, MethodKind::Svd,
                                                MethodKind::Cluster};

  Status Build(const RatingRows* chosen) {
    const RatingRows& all = chosen ? *chosen : now.ratings->rows;
    RatingRows rest;
    const HoldOutRules holdOut = question.HoldOut();
    const bool tellsRatings = made.kind != MethodKind::Arm;
    if (tellsRatings && holdOut.proportion != 0 && !std::isnan(holdOut.proportion) &&
        now.ratings->UserCount() > 1) {
      made.heldOut.emplace().rules = holdOut;
      RETURN_IF_FAILED(made.heldOut->Draw(team, all));
      RETURN_IF_FAILED(all.Without(ccx.Workers(), made.heldOut->ratings, rest));
    }
    const RatingRows& known = made.heldOut ? rest : all;
    RETURN_IF_FAILED(Learn(known));
    return made.heldOut ? made.heldOut->Judge(team, judged ? *judged : *made.method, known) : Status();
  }

  Status Learn(const RatingRows& known) {
    switch (made.kind) {
      case MethodKind::Avg: return LearnMeans();
      case MethodKind::SlopeOne: return BuildSlopeOne(team, now.ratings, known, made.method);
      case MethodKind::Knn: {
        const NeighbourRules rules = question.Neighbours();
        if (rules.measure < rules.kCosine || rules.measure > rules.kAdjustedCosine) {
          return ZOLT_E_INVALID_ARGUMENT;
        }
        return BuildNeighbours(team, now.ratings, known, rules, made.method);
      }
      case MethodKind::Svd: return LearnFactors(known);
      case MethodKind::Ensemble: return LearnWeights(known);
      case MethodKind::Cluster: return LearnClusters(known);
      case MethodKind::Arm:
        made.method = made.method ? WithConfidence(made.method, question.itemRules.minConfidence)
                                  : RuleMethod(now.ratings, std::move(mined.known));
        return {};
      default: return ZOLT_E_INVALID_OPTION;
    }
  }

  // Held-out ratings are predicted from means without them, because a user's own mean includes them.
  Status LearnMeans() {
    made.method = MeanMethod(now.ratings);
    if (!made.heldOut) return {};
    RatingRows left;
    RETURN_IF_FAILED(now.ratings->rows.Without(ccx.Workers(), made.heldOut->ratings, left));
    const auto rest = std::make_shared<Ratings>();
    RETURN_IF_FAILED(now.ratings->Choose(team, std::move(left), *rest));
    judged = MeanMethod(rest);
    return {};
  }

  Status LearnFactors(const RatingRows& known) {
    const FactorRules rules = question.Factors();
    const bool isKnown = question.svdTechnique <= question.kSearch || rules.isAlternating;
    if (!isKnown || rules.loss > rules.kDivergence) return ZOLT_E_INVALID_ARGUMENT;
    FitHistory history;
    const Status status = BuildFactors(team, now.ratings, known, rules, history, made.method);
    if (status == ZOLT_E_RECOM_METHOD_OUTDATED) return ReportOutdated(made.label);
    RETURN_IF_FAILED(status);
    if (question.Has(question.kDetails)) {
      tables = FactorTables(*found.recommender, history, rules, made.heldOut.has_value());
    }
    return {};
  }

  Status LearnClusters(const RatingRows& known) {
    const NeighbourRules rules = question.Neighbours();
    if (made.method) return made.method = WithRules(made.method, rules), Status();
    RETURN_IF_FAILED(BuildClusters(team, now.ratings, known, std::move(groups.alike), rules, made.method));
    if (question.Has(question.kDetails)) tables.push_back(ClusterTable(*found.recommender, groups.clusters));
    return {};
  }

  Status LearnWeights(const RatingRows& known) {
    std::vector<EnsembleMember> members;
    for (std::size_t i = 0; i < made.members.size(); ++i) {
      const KeptMethod& each = *made.members[i];
      if (each.method->ratings != now.ratings) return ReportOutdated(each.label);
      members.push_back({each.method, each.where.empty() ? nullptr : &taught[i]});
    }
    made.weights.resize(members.size(), 1 / static_cast<double>(members.size()));
    FitHistory history;
    RETURN_IF_FAILED(BuildEnsemble(team, now.ratings, known, members, question.Ensemble(), made.weights,
                                   history, made.method, judged));
    if (question.Has(question.kDetails)) tables = EnsembleTables(*found.recommender, history, made);
    return {};
  }

  // Chooses the requested members, those of an ensemble that is fitted again, or all methods that can be
  // members.
  Status ChooseMembers(const KeptMethod* former) {
    if (former) {
      made.question.labels = former->question.labels;
      made.members = former->members;
      made.weights = former->weights;
      for (const SharedKeptMethod& each : made.members) {
        if (std::ranges::find(now.methods, each) == now.methods.end()) return ReportOutdated(made.label);
      }
    } else if (question.labels.empty()) {
      for (const MethodKind kind : kMemberKinds) {
        std::ranges::copy_if(now.methods, std::back_inserter(made.members),
                             [&](const SharedKeptMethod& each) { return each->kind == kind; });
      }
    }
    for (const std::string& label : SplitTexts(former ? "" : question.labels)) {
      const auto isIt = [&](const SharedKeptMethod& each) {
        return each->label == label && std::ranges::find(kMemberKinds, each->kind) != std::end(kMemberKinds);
      };
      const auto place = std::ranges::find_if(now.methods, isIt);
      if (place == now.methods.end()) return ReportMissing(ccx, found, label);
      made.members.push_back(*place);
    }
    if (made.members.empty()) return ZOLT_E_RECOM_ENSEMBLE_EMPTY;
    const auto count = [&](bool ofUsers) {
      return std::ranges::count_if(made.members, [=](const SharedKeptMethod& each) {
        return each->kind == MethodKind::Cluster && each->question.ClustersUsers() == ofUsers;
      });
    };
    return count(true) > 0 && count(false) > 0 ? ZOLT_E_RECOM_ENSEMBLE_MIXED : Status();
  }

  // Selects the ratings from which members have been built, if these were only some. Collective.
  Status FindTaught() {
    taught.resize(made.members.size());
    for (std::size_t i = 0; i < taught.size(); ++i) {
      const Text& where = made.members[i]->where;
      if (!where.empty()) RETURN_IF_FAILED(ChooseRatings(ccx, found, where, taught[i]));
    }
    return {};
  }

  Status ReportOutdated(const std::string& label) {
    return ccx.journal->Report(ZOLT_E_RECOM_METHOD_OUTDATED, {found.Name(), std::string_view(label)});
  }

  RequestContext& ccx;
  const Team team{ccx.Workers(), &ccx.Grid()};
  const FoundRecommender& found;
  const KeptRecommender::Knowledge& now;
  const RecommendQuestion& question;
  KeptMethod& made;
  std::vector<QJTable>& tables;
  FoundAlike groups;
  MinedItemsets mined;
  std::vector<RatingRows> taught;  // ratings that members have learned from
  SharedMethod judged;             // evaluated instead of a method that knows held-out ratings
};

}  // namespace

Status ReportMissing(RequestContext& ccx, const FoundRecommender& found, std::string_view label) {
  return ccx.journal->Report(ZOLT_E_RECOM_METHOD_NOT_FOUND, {label, found.Name()});
}

Status FindMethod(RequestContext& ccx, const RecommendQuestion& question, const FoundRecommender& found,
                  SharedKeptMethod& method) {
  if (question.methodKind == MethodKind::Avg) return {};  // only needs the ratings
  if (question.methodKind == MethodKind::ByLabel && question.label.empty()) return ZOLT_E_INVALID_OPTION;
  if (question.methodKind < MethodKind::ByLabel || question.methodKind > MethodKind::Arm) {
    return ZOLT_E_INVALID_OPTION;
  }
  const std::string label = question.LabelOf(question.methodKind);
  const bool isAnyKind = question.methodKind == MethodKind::ByLabel;
  for (const SharedKeptMethod& each : found.known->methods) {
    if (each->label != label || !(isAnyKind || each->kind == question.methodKind)) continue;
    return method = each, Status();
  }
  return isAnyKind ? ReportMissing(ccx, found, label) : Status();
}

Status CheckIsFree(RequestContext& ccx, const RecommendQuestion& question, const FoundRecommender& found) {
  if (question.methodKind == MethodKind::Avg) return {};  // has no name
  const std::string label = question.LabelOf(question.methodKind);
  const bool isFree = std::ranges::none_of(found.known->methods, [&](const SharedKeptMethod& each) {
    return each->HasNameOf(question.methodKind, label);
  });
  return isFree ? Status()
                : ccx.journal->Report(ZOLT_E_RECOM_METHOD_KIND, {std::string_view(label), found.Name()});
}

Status BuildMethod(RequestContext& ccx, const RecommendQuestion& question, const Text& where,
                   const FoundRecommender& found, SharedKeptMethod& built, std::vector<QJTable>& tables) {
  if (!found.known->Find(KeptTable::Ratings)) {
    return ccx.journal->Report(ZOLT_E_RECOM_NO_RATINGS, {found.Name()});
  }
  RatingRows chosen;
  if (!where.empty()) RETURN_IF_FAILED(ChooseRatings(ccx, found, where, chosen));
  const auto made = std::make_shared<KeptMethod>(
      KeptMethod{question.methodKind, question.LabelOf(question.methodKind), {}, {}, question, where});
  made->question.users.clear();
  made->question.recomFlags &= ~question.kGoOn;
  if (built) made->method = built->method;
  MethodBuild build(ccx, found, *made, tables);
  RETURN_IF_FAILED(build.Prepare(built.get()));
  RETURN_IF_FAILED(build.Run(where.empty() ? nullptr : &chosen));
  RETURN_IF_FAILED(build.Finish());
  built = made;
  return {};
}

Status KeepMethod(RequestContext& ccx, const FoundRecommender& found, const SharedKeptMethod& built,
                  Replaces replaces) {
  if (built->kind == MethodKind::Avg) return {};
  return UpdateRecommender(ccx, found, [&](KeptRecommender::Knowledge& known) -> Status {
    const auto other = std::ranges::find_if(known.methods, [&](const SharedKeptMethod& each) {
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
                          [](const SharedKeptMethod& each) { return each->kind != MethodKind::Arm; });
    return {};
  });
}

void DropMethod(const KeptMethod& old, KeptRecommender::Knowledge& known) {
  const auto isIt = [&](const SharedKeptMethod& each) { return each->HasNameOf(old.kind, old.label); };
  std::erase_if(known.methods, [&](const SharedKeptMethod& each) {
    return isIt(each) || std::ranges::any_of(each->members, isIt);
  });
}

}  // namespace zolt
