// Builds the methods of recommenders, and describes them.
#include "actions/recommender/methods.h"
#include "actions/recommender/steps.h"
#include "actions/recommender/tables.h"
#include "request/access.h"
#include "request/wire.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

// Returns whether the client expects a key request before the build. Our own client always does. For others
// that don't, an existing method stays unchanged.
bool ExpectsKeyRequest(const RequestContext& ccx, const RecommendQuery& query,
                       const SharedStoredMethod& method) {
  if (IsOurClient(ccx)) return true;
  switch (query.methodKind) {
    case MethodKind::Arm: return !query.Has(query.kGoOn);
    case MethodKind::SlopeOne: return !method || query.Has(query.kGoOn);
    case MethodKind::Knn: return !method || method->query.Neighbours().byThreshold;
    default: return true;
  }
}

// Sends the key request that the client expects, and returns whether the build may replace a method. Our own
// client is always asked for permission to change the recommender, because another request could build the
// same method meanwhile.
Status RequestKeyBeforeBuild(RequestContext& ccx, const RecommenderHandle& found, bool replaces,
                             bool& mayReplace) {
  const bool needsChangeKey = replaces || IsOurClient(ccx);
  const Status requested =
      AtClient(ccx, [&] { return needsChangeKey ? RequestChangeKey(ccx, found) : SendEmptyKeyRequest(ccx); });
  mayReplace = needsChangeKey && requested.Ok();
  if (requested != ZOLT_E_NOT_AUTHORIZED) return requested;
  return replaces ? ccx.journal->Report(requested, {found.Name()}) : Status();
}

// For other clients than our own, existing factors only change if the fit continues from them, and neighbour
// methods keep their rules.
Status BuildRequested(RequestContext& ccx, const RecommendQuery& query, const RecommenderHandle& found,
                      std::vector<QJTable>& tables) {
  const MethodKind kind = query.methodKind;
  if (kind <= MethodKind::ByLabel || kind > MethodKind::Arm) return {};
  SharedStoredMethod method;
  RETURN_IF_FAILED(FindMethod(ccx, query, found, method));
  if (!method) RETURN_IF_FAILED(CheckIsFree(ccx, query, found));
  const std::string label = query.LabelOf(kind);
  const bool isOurClient = IsOurClient(ccx), continues = query.Has(query.kGoOn);
  const bool expectsKeyRequest = ExpectsKeyRequest(ccx, query, method);
  const bool stays =
      method && (!expectsKeyRequest || (kind == MethodKind::Svd && !continues && !isOurClient));
  const bool replaces = !stays && kind != MethodKind::Avg && found.known->IsChangedBy(kind, label);
  bool mayReplace = false;
  if (expectsKeyRequest) RETURN_IF_FAILED(RequestKeyBeforeBuild(ccx, found, replaces, mayReplace));
  if (stays) return {};
  if (!method && kind == MethodKind::Ensemble && continues) {
    return ccx.journal->Report(ZOLT_E_RECOM_METHOD_OUTDATED, {found.Name(), std::string_view(label)});
  }
  RecommendQuery wanted = query;
  if (method && kind == MethodKind::Knn && !isOurClient) wanted.CopyNeighbourRules(method->query);
  // The result wouldn't be reported.
  if (kind == MethodKind::Avg && !isOurClient) wanted.holdProportion = kMissing;
  wanted.isOfChanger = mayReplace;
  if (!mayReplace) RETURN_IF_FAILED(AskIfChanger(ccx, found, wanted.isOfChanger));
  if (!continues) method = nullptr;  // start from scratch
  RETURN_IF_FAILED(BuildMethod(ccx, wanted, ccx.visible.where, found, method, tables));
  if (kind == MethodKind::Avg && method->heldOut) tables.push_back(ModelDetail(*found.recommender, *method));
  const Replaces others = isOurClient && !continues ? Replaces::Ensembles : Replaces::Method;
  const Status stored = StoreMethod(ccx, found, method, mayReplace ? others : Replaces::Nothing);
  if (stored == ZOLT_E_RECOM_METHOD_IN_WORK) return ccx.journal->Report(stored, {found.Name()});
  if (stored != ZOLT_E_RECOM_METHOD_KIND) return stored;
  return ccx.journal->Report(stored, {std::string_view(label), found.Name()});
}

}  // namespace

Status BuildMethod(RequestContext& ccx, Reply reply) {
  RecommenderHandle found;
  RETURN_IF_FAILED(FindRecommender(ccx, found));
  RecommendQuery expected{};
  expected.isToBuild = reply == Reply::WithTables;
  expected.isOfOtherClient = !IsOurClient(ccx);
  Parameters<RecommendQuery> query(ccx, std::move(expected));
  Status status = query.Read();
  if (status.Failed()) return SendTables(ccx, status);
  if (reply == Reply::WithTables) RETURN_IF_FAILED(BindNamedTables(ccx));
  std::vector<QJTable> tables;
  // Requests that only want the status are limited to methods without result tables.
  const bool isWanted = reply == Reply::WithTables || query.methodKind == MethodKind::Avg ||
                        query.methodKind == MethodKind::SlopeOne;
  if (isWanted) status = BuildRequested(ccx, query, found, tables);
  return reply == Reply::WithTables ? SendTables(ccx, status, tables) : status;
}

Status DropRequestedMethod(RequestContext& ccx) {
  RecommenderHandle found;
  RETURN_IF_FAILED(FindRecommender(ccx, found));
  Parameters<RecommendQuery> query(ccx);
  const auto forget = [&]() -> Status {
    RETURN_IF_FAILED(query.Read());
    SharedStoredMethod old;
    RETURN_IF_FAILED(FindMethod(ccx, query, found, old));
    if (!old) return ReportMissing(ccx, found, query.LabelOf(query.methodKind));
    return UpdateRecommender(ccx, found, [&](StoredRecommender::Knowledge& known) {
      DropMethod(*old, known);
      return Status();
    });
  };
  return SendTables(ccx, forget());
}

Status DescribeRecommender(RequestContext& ccx) {
  RecommenderHandle found;
  if (ccx.header.TableName().empty()) {
    ccx.client.Write(std::int32_t{0});
  } else {
    RETURN_IF_FAILED(FindRecommender(ccx, found));
  }
  Parameters<RecommendQuery> query(ccx);
  Status status = query.Read();
  std::vector<QJTable> tables;
  if (status.Ok()) {
    status = AtClient(ccx, [&] {
      if (!found.recommender) {
        const std::vector<SharedRecommender> all = RecommendersOf(ccx).All();
        if (!all.empty()) tables.push_back(RecommenderInfo(all));
      } else if (query.labels.empty()) {
        tables.push_back(RecommenderDetail(*found.recommender, !IsOurClient(ccx)));
        tables.push_back(ModelList(*found.recommender));
      } else {
        for (const std::string& label : SplitTexts(query.labels)) {
          for (const SharedStoredMethod& each : found.known->methods) {
            if (each->label != label) continue;
            tables.push_back(ModelDetail(*found.recommender, *each));
            const bool isMarked = IsOurClient(ccx) && !each->query.isOfChanger;
            if (isMarked) MarkAsForeign(*found.recommender, tables.back());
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
    case recommender::addTable: return AddToRecommender(ccx);
    case recommender::build: return BuildMethod(ccx, Reply::WithTables);
    case recommender::buildAgain: return BuildMethod(ccx, Reply::Status);
    case recommender::dropMethod: return DropRequestedMethod(ccx);
    case recommender::drop: return DropRecommender(ccx);
    case recommender::recommend: return RecommendItems(ccx);
    case recommender::createAgain: return RebuildRecommender(ccx);
    default: ccx.answered = true; return {};  // clients expect no reply
  }
}

}  // namespace zolt
