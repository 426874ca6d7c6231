// Builds the methods of recommenders, and describes them.
#include "actions/recommender/methods.h"
#include "actions/recommender/steps.h"
#include "actions/recommender/tables.h"
#include "request/access.h"
#include "request/flags.h"
#include "request/wire.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

bool IsOurs(const RequestContext& ccx) { return ccx.header.flags2 & flag2::zoltClient; }

// Returns whether the client expects a key request before the build. Our own client always does. For others
// that don't, an existing method stays unchanged.
bool ExpectsQuestion(const RequestContext& ccx, const RecommendQuestion& question,
                     const SharedKeptMethod& method) {
  if (IsOurs(ccx)) return true;
  switch (question.methodKind) {
    case MethodKind::Arm: return !question.Has(question.kGoOn);
    case MethodKind::SlopeOne: return !method || question.Has(question.kGoOn);
    case MethodKind::Knn: return !method || method->question.Neighbours().byThreshold;
    default: return true;
  }
}

// Sends the key request that the client expects, and returns whether the build may replace a method. Our own
// client is always asked for permission to change the recommender, because another request could build the
// same method meanwhile.
Status AskBeforeBuild(RequestContext& ccx, const FoundRecommender& found, bool replaces, bool& mayReplace) {
  const bool asksToChange = replaces || IsOurs(ccx);
  const Status asked =
      AtClient(ccx, [&] { return asksToChange ? AskToChange(ccx, found) : AskForNothing(ccx); });
  mayReplace = asksToChange && asked.Ok();
  if (asked != ZOLT_E_NOT_AUTHORIZED) return asked;
  return replaces ? ccx.journal->Report(asked, {found.Name()}) : Status();
}

// For other clients than our own, existing factors only change if the fit continues from them, and neighbour
// methods keep their rules.
Status BuildWanted(RequestContext& ccx, const RecommendQuestion& question, const FoundRecommender& found,
                   std::vector<QJTable>& tables) {
  const MethodKind kind = question.methodKind;
  if (kind <= MethodKind::ByLabel || kind > MethodKind::Arm) return {};
  SharedKeptMethod method;
  RETURN_IF_FAILED(FindMethod(ccx, question, found, method));
  if (!method) RETURN_IF_FAILED(CheckIsFree(ccx, question, found));
  const std::string label = question.LabelOf(kind);
  const bool isOurs = IsOurs(ccx), goesOn = question.Has(question.kGoOn);
  const bool isAsked = ExpectsQuestion(ccx, question, method);
  const bool stays = method && (!isAsked || (kind == MethodKind::Svd && !goesOn && !isOurs));
  const bool replaces = !stays && kind != MethodKind::Avg && found.known->IsChangedBy(kind, label);
  bool mayReplace = false;
  if (isAsked) RETURN_IF_FAILED(AskBeforeBuild(ccx, found, replaces, mayReplace));
  if (stays) return {};
  if (!method && kind == MethodKind::Ensemble && goesOn) {
    return ccx.journal->Report(ZOLT_E_RECOM_METHOD_OUTDATED, {found.Name(), std::string_view(label)});
  }
  RecommendQuestion wanted = question;
  if (method && kind == MethodKind::Knn && !isOurs) wanted.KeepNeighbours(method->question);
  if (kind == MethodKind::Avg && !isOurs)
    wanted.holdProportion = kMissing;  // the result wouldn't be reported
  if (!goesOn) method = nullptr;       // start from scratch
  RETURN_IF_FAILED(BuildMethod(ccx, wanted, ccx.work.where, found, method, tables));
  if (kind == MethodKind::Avg && method->heldOut) tables.push_back(ModelDetail(*found.recommender, *method));
  const Replaces others = isOurs && !goesOn ? Replaces::Ensembles : Replaces::Method;
  const Status kept = KeepMethod(ccx, found, method, mayReplace ? others : Replaces::Nothing);
  if (kept == ZOLT_E_RECOM_METHOD_IN_WORK) return ccx.journal->Report(kept, {found.Name()});
  if (kept != ZOLT_E_RECOM_METHOD_KIND) return kept;
  return ccx.journal->Report(kept, {std::string_view(label), found.Name()});
}

}  // namespace

Status BuildMethod(RequestContext& ccx, Reply reply) {
  FoundRecommender found;
  RETURN_IF_FAILED(FindRecommender(ccx, found));
  RecommendQuestion expected{};
  expected.isToBuild = reply == Reply::WithTables;
  Parameters<RecommendQuestion> question(ccx, std::move(expected));
  Status status = question.Read();
  if (status.Failed()) return SendTables(ccx, status);
  if (reply == Reply::WithTables) RETURN_IF_FAILED(BindNamedTables(ccx));
  std::vector<QJTable> tables;
  // Requests that only want the status are limited to methods without result tables.
  const bool isWanted = reply == Reply::WithTables || question.methodKind == MethodKind::Avg ||
                        question.methodKind == MethodKind::SlopeOne;
  if (isWanted) status = BuildWanted(ccx, question, found, tables);
  return reply == Reply::WithTables ? SendTables(ccx, status, tables) : status;
}

Status ForgetMethod(RequestContext& ccx) {
  FoundRecommender found;
  RETURN_IF_FAILED(FindRecommender(ccx, found));
  Parameters<RecommendQuestion> question(ccx);
  const auto forget = [&]() -> Status {
    RETURN_IF_FAILED(question.Read());
    SharedKeptMethod old;
    RETURN_IF_FAILED(FindMethod(ccx, question, found, old));
    if (!old) return ReportMissing(ccx, found, question.LabelOf(question.methodKind));
    return UpdateRecommender(ccx, found, [&](KeptRecommender::Knowledge& known) {
      DropMethod(*old, known);
      return Status();
    });
  };
  return SendTables(ccx, forget());
}

Status DescribeRecommender(RequestContext& ccx) {
  FoundRecommender found;
  if (ccx.header.TableName().empty()) {
    ccx.client.Write(std::int32_t{0});
  } else {
    RETURN_IF_FAILED(FindRecommender(ccx, found));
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
    default: ccx.answered = true; return {};  // clients expect no reply
  }
}

}  // namespace zolt
