// Builds the methods of recommenders, and tells about them.
#include "actions/recommender/actions.h"

#include "actions/recommender/learn.h"
#include "actions/recommender/methods.h"
#include "actions/recommender/steps.h"
#include "actions/recommender/tables.h"
#include "request/access.h"

namespace zolt {
namespace {

Status ReportMissing(RequestContext& ccx, const FoundRecommender& found, std::string_view label) {
  return ccx.journal->Report(ZOLT_E_RECOM_METHOD_NOT_FOUND, {label, found.Name()});
}

// A method on its way from a question to the client, who is the only one to see it.
class MethodBuild {
 public:
  MethodBuild(RequestContext& request, const RecommendQuestion& asked, const FoundRecommender& found)
      : ccx(request), question(asked), recommender(*found.recommender), now(*found.known) {}

  // From some of the ratings, or from all of them.
  Status Run(const RatingRows* chosen, KeptMethod& made, std::vector<QJTable>& tables) {
    const RatingRows& all = chosen ? *chosen : now.ratings->rows;
    RatingRows rest;
    const HoldOutRules holdOut = question.HoldOut();
    if (holdOut.proportion != 0 && !std::isnan(holdOut.proportion) && now.ratings->users.Size() > 1) {
      made.heldOut.emplace().rules = holdOut;
      RETURN_IF_FAILED(made.heldOut->Draw(all));
      RETURN_IF_FAILED(all.Without(ccx.Workers(), made.heldOut->ratings, rest));
    }
    const RatingRows& known = made.heldOut ? rest : all;
    RETURN_IF_FAILED(Learn(known, made.method, tables));
    return made.heldOut ? made.heldOut->Judge(ccx.Workers(), *made.method, known) : Status();
  }

 private:
  Status Learn(const RatingRows& known, SharedMethod& made, std::vector<QJTable>& tables) {
    WorkerPool& pool = ccx.Workers();
    switch (question.methodKind) {
      case MethodKind::Avg: return made = MeanMethod(now.ratings), Status();
      case MethodKind::SlopeOne: return BuildSlopeOne(pool, now.ratings, known, made);
      case MethodKind::Knn: {
        const NeighbourRules rules = question.Neighbours();
        if (rules.measure < rules.kCosine || rules.measure > rules.kAdjustedCosine || rules.most < 1) {
          return ZOLT_E_INVALID_ARGUMENT;
        }
        return BuildNeighbours(pool, now.ratings, known, rules, made);
      }
      case MethodKind::Svd: {
        const FactorRules rules = question.Factors();
        const bool isKnown = question.svdTechnique <= question.kSearch || rules.isAlternating;
        if (!isKnown || rules.loss > rules.kDivergence) return ZOLT_E_INVALID_ARGUMENT;
        FactorHistory history;
        RETURN_IF_FAILED(BuildFactors(pool, now.ratings, known, rules, history, made));
        if (question.Has(question.kDetails)) tables = FitTables(recommender, history, rules);
        return {};
      }
      default: return QJ_E_NOT_SUPPORTED;
    }
  }

  RequestContext& ccx;
  const RecommendQuestion& question;
  const KeptRecommender& recommender;
  const KeptRecommender::Knowledge& now;
};

// Whether a method stays as it is when it is asked for again. Clients rely on it: they aren't asked for their
// rights to its tables then.
bool IsBuiltForGood(const RecommendQuestion& question, const SharedKeptMethod& method) {
  if (!method) return false;
  if (method->kind == MethodKind::SlopeOne) return !question.Has(question.kAnew);
  return method->kind == MethodKind::Knn && !method->question.Neighbours().byThreshold;
}

Status BuildWanted(RequestContext& ccx, const RecommendQuestion& question, const FoundRecommender& found,
                   std::vector<QJTable>& tables) {
  const bool isWanted = question.methodKind > MethodKind::ByLabel && question.methodKind <= MethodKind::Arm;
  if (!isWanted) return {};
  SharedKeptMethod method;
  RETURN_IF_FAILED(FindMethod(ccx, question, found, method));
  if (IsBuiltForGood(question, method)) return {};
  RETURN_IF_FAILED(AtClient(ccx, [&] { return AskForNothing(ccx); }));
  if (method && method->kind == MethodKind::Svd && !question.Has(question.kAnew)) return {};
  RecommendQuestion wanted = question;
  if (method && method->kind == MethodKind::Knn) wanted.KeepNeighbours(method->question);
  RETURN_IF_FAILED(BuildMethod(ccx, wanted, ccx.work.where, found, method, tables));
  return KeepMethod(ccx, found, method);
}

}  // namespace

Status FindMethod(RequestContext& ccx, const RecommendQuestion& question, const FoundRecommender& found,
                  SharedKeptMethod& method) {
  if (question.methodKind == MethodKind::Avg) return {};  // nothing but the ratings
  if (question.methodKind == MethodKind::ByLabel && question.label.empty()) return ZOLT_E_INVALID_OPTION;
  if (question.methodKind < MethodKind::ByLabel || question.methodKind > MethodKind::Arm) {
    return ZOLT_E_INVALID_OPTION;
  }
  const std::string label = question.LabelOf(question.methodKind);
  const std::vector<SharedKeptMethod>& all = found.known->methods;
  const auto place = std::ranges::find(all, label, &KeptMethod::label);
  if (place != all.end()) method = *place;
  if (question.methodKind == MethodKind::ByLabel) return method ? Status() : ReportMissing(ccx, found, label);
  if (!method || method->kind == question.methodKind) return {};
  return ccx.journal->Report(ZOLT_E_RECOM_METHOD_KIND, {std::string_view(label), found.Name()});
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
  RETURN_IF_FAILED(AtClient(ccx, [&] {
    return MethodBuild(ccx, question, found).Run(where.empty() ? nullptr : &chosen, *made, tables);
  }));
  built = made;
  return {};
}

Status KeepMethod(RequestContext& ccx, const FoundRecommender& found, const SharedKeptMethod& built) {
  if (built->kind == MethodKind::Avg) return {};
  return UpdateRecommender(ccx, found, [&](KeptRecommender::Knowledge& known) {
    std::erase_if(known.methods, [&](const SharedKeptMethod& old) { return old->label == built->label; });
    known.methods.push_back(built);
  });
}

Status BuildMethod(RequestContext& ccx, Reply reply) {
  FoundRecommender found;
  RETURN_IF_FAILED(FindRecommender(ccx, Right::Use, found));
  Parameters<RecommendQuestion> question(ccx);
  Status status = question.Read();
  if (status.Failed()) return SendTables(ccx, status);
  if (reply == Reply::WithTables) RETURN_IF_FAILED(BindNamedTables(ccx));
  std::vector<QJTable> tables;
  // Who wants the status alone means one of the methods that nothing is told about.
  const bool isWanted = reply == Reply::WithTables || question.methodKind == MethodKind::Avg ||
                        question.methodKind == MethodKind::SlopeOne;
  if (isWanted) status = BuildWanted(ccx, question, found, tables);
  return reply == Reply::WithTables ? SendTables(ccx, status, tables) : status;
}

Status ForgetMethod(RequestContext& ccx) {
  FoundRecommender found;
  RETURN_IF_FAILED(FindRecommender(ccx, Right::Change, found));
  Parameters<RecommendQuestion> question(ccx);
  const auto forget = [&]() -> Status {
    RETURN_IF_FAILED(question.Read());
    SharedKeptMethod old;
    RETURN_IF_FAILED(FindMethod(ccx, question, found, old));
    if (!old) return ReportMissing(ccx, found, question.LabelOf(question.methodKind));
    return UpdateRecommender(ccx, found,
                             [&](KeptRecommender::Knowledge& known) { std::erase(known.methods, old); });
  };
  return SendTables(ccx, forget());
}

Status DescribeRecommender(RequestContext& ccx) {
  FoundRecommender found;
  if (ccx.header.TableName().empty()) {
    ccx.client.Write(std::int32_t{0});
  } else {
    RETURN_IF_FAILED(FindRecommender(ccx, Right::Look, found));
  }
  Parameters<RecommendQuestion> question(ccx);
  Status status = question.Read();
  std::vector<QJTable> tables;
  if (status.Ok()) {
    status = AtClient(ccx, [&] {
      if (!found.recommender) {
        const std::vector<SharedRecommender> all = RecommendersOf(ccx).All();
        if (!all.empty()) tables.push_back(RecommenderInfo(all));
      } else if (question.labels.empty()) {
        tables.push_back(RecommenderDetail(*found.recommender));
        tables.push_back(ModelList(*found.recommender));
      } else {
        for (const std::string& label : SplitTexts(question.labels)) {
          for (const SharedKeptMethod& each : found.known->methods) {
            if (each->label == label) tables.push_back(ModelDetail(*found.recommender, *each));
          }
        }
      }
      return Status();
    });
  }
  return SendTables(ccx, status, tables);
}

Status Recommender(RequestContext& ccx) {
  switch (ccx.header.subAction) {
    case recommender::tell: return DescribeRecommender(ccx);
    case recommender::create: return CreateRecommender(ccx);
    case recommender::addTable: return TeachRecommender(ccx);
    case recommender::build: return BuildMethod(ccx, Reply::WithTables);
    case recommender::buildAgain: return BuildMethod(ccx, Reply::Status);
    case recommender::dropMethod: return ForgetMethod(ccx);
    case recommender::drop: return ForgetRecommender(ccx);
    case recommender::recommend: return RecommendItems(ccx);
    case recommender::createAgain: return RenewRecommender(ccx);
    default: ccx.answered = true; return {};  // clients expect no word
  }
}

}  // namespace zolt
