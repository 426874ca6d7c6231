// Recreates recommenders from changed or reloaded tables.
#include "actions/recommender/learn.h"
#include "actions/recommender/methods.h"
#include "actions/recommender/steps.h"
#include "host/api/files.h"
#include "request/access.h"
#include "request/client_identity.h"
#include "request/reply.h"
#include "request/source_keys.h"
#include "request/table_keys.h"
#include "request/tables.h"
#include "results/send.h"
#include "runtime/process/clock.h"

namespace zolt {
namespace {

// Returns whether the table's permissions haven't been restricted since the recommender learned from it. The
// result is the same in all processes.
bool IsOpenAsBefore(RequestContext& ccx, const SourceTable& before, const ServerTable& table) {
  bool isOpen = false;
  if (ccx.instance.TalksToClients()) {
    const SharedPublishedKeys& keys = KeysToRead(table);
    isOpen = !keys || keys == before.keys || UsersWithKey(keys).AreAll();
  }
  ccx.Grid().Broadcast(isOpen, ccx.Grid().Size() - 1);
  return isOpen;
}

// Updates the tables of a recommender. For tables that no longer exist, the known rows are kept. Collective.
Status FindChanges(RequestContext& ccx, std::vector<SourceTable>& tables, bool& isAnyChanged) {
  for (SourceTable& table : tables) {
    VisibleTable now;
    if (FindTable(ccx, table.visible.table->name, now.table).Failed()) continue;
    if (now.table == table.source.lock()) continue;
    // Another table may have its name by now.
    const bool isSame = now.table->identity == table.visible.table->identity;
    if (isSame && IsOpenAsBefore(ccx, table, *now.table)) {
      now.file = now.table->file;
    } else {
      RETURN_IF_FAILED(CheckReadAccess(ccx, now, RequiredProof::KeyIfAny));
    }
    if (isSame) now.grant = table.visible.grant;
    table.source = now.table;
    table.visible = std::move(now);
    isAnyChanged = true;
  }
  return {};
}

SharedRecommender Describe(const RequestContext& ccx, const StoredRecommender& old) {
  const auto made = std::make_shared<StoredRecommender>();
  made->identity = NewTable(ccx.instance, old.identity.name);
  made->label = old.label;
  made->columns = old.columns;
  made->where = old.where;
  made->formatCatalog = old.formatCatalog;
  made->clientWord = old.clientWord;
  return made;
}

// For our own client, a renewed recommender keeps its owner and keys, so that colleagues can renew it, too.
// Other clients get new keys and become the owner.
Status SetKeys(RequestContext& ccx, const StoredRecommender& old, StoredRecommender& made) {
  if (!IsOurClient(ccx)) return MakeKeys(ccx, made.identity);
  made.identity.keys = old.identity.keys;
  made.identity.owner = old.identity.owner;
  return {};
}

// Colleagues may have loaded tables again that the owner can't read.
Status CheckOwnerMayUse(RequestContext& ccx, const StoredRecommender& made) {
  const SharedPublishedKeys& keys = made.identity.keys;
  const bool isOwner = UsersWithKey(keys).Owner() == NameOrNumber(SeemingUser(ccx));
  return isOwner ? Status() : CheckOwner(ccx, made.identity.wideName, keys, made.Now()->sources);
}

// Members are built before ensembles.
Status BuildAll(RequestContext& ccx, const std::vector<SharedStoredMethod>& methods,
                const SharedRecommender& made) {
  constexpr MethodKind kOrder[] = {MethodKind::Knn, MethodKind::Cluster,  MethodKind::SlopeOne,
                                   MethodKind::Svd, MethodKind::Ensemble, MethodKind::Arm};
  for (const MethodKind kind : kOrder) {
    for (const SharedStoredMethod& old : methods) {
      if (old->kind != kind) continue;
      SharedStoredMethod built;
      std::vector<QJTable> tables;
      RETURN_IF_FAILED(BuildMethod(ccx, old->query, old->where, {made, made->Now()}, built, tables));
      made->Update([&](StoredRecommender::Knowledge& known) { known.methods.push_back(built); });
    }
  }
  return {};
}

// Returns null if no table has changed. For our own client, methods are also rebuilt if ratings were added.
Status Renew(RequestContext& ccx, const RecommenderHandle& old, SharedRecommender& made) {
  std::vector<SourceTable> tables = old.known->tables;
  const auto isOutdated = [&](const SharedStoredMethod& each) {
    return each->method->ratings != old.known->ratings;
  };
  bool isAnyChanged = IsOurClient(ccx) && std::ranges::any_of(old.known->methods, isOutdated);
  RETURN_IF_FAILED(FindChanges(ccx, tables, isAnyChanged));
  if (!isAnyChanged) return {};
  SharedRecommender next;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    next = Describe(ccx, *old.recommender);
    return SetKeys(ccx, *old.recommender, *next);
  }));
  StoredRecommender::Knowledge known;
  known.modified = qjzdttme();
  for (SourceTable& table : tables) RETURN_IF_FAILED(LearnTable(ccx, *next, std::move(table), known));
  next->Update([&](StoredRecommender::Knowledge& its) { its = std::move(known); });
  RETURN_IF_FAILED(AtClient(ccx, [&] { return CheckOwnerMayUse(ccx, *next); }));
  RETURN_IF_FAILED(BuildAll(ccx, old.known->methods, next));
  made = std::move(next);
  return {};
}

// Sends the client's value and the keys, those of the old recommender if it stays. Our own client needs none.
Status SendKeys(RequestContext& ccx, StoredRecommender& old, StoredRecommender* made) {
  ccx.client.Write(std::int32_t{0});
  SendQJTabs(ccx, {}, {.withNames = true});
  ccx.client.Write(old.clientWord);
  const bool needsKeys = !IsOurClient(ccx);
  if (made && needsKeys) return HandOverKeys(ccx, made->identity);
  // Other clients store all keys. They can neither read nor replace the owner's file of the third one.
  if (needsKeys) (void)RemovePath(KeyOf(old.identity.keys, TableRight::Execute).name);
  WriteKeys(ccx.client, needsKeys ? old.identity : ServerTable());
  return ccx.client.ReadConsent(ZOLT_E_KEY_FILES);
}

// Returns an error if another request has dropped or changed the old one meanwhile.
Status Replace(RequestContext& ccx, const RecommenderHandle& old, const SharedRecommender& made) {
  const GridLock lock = RecommendersOf(ccx).Lock(ccx.Grid());
  const auto tableOf = [](const SourceTable& each) { return each.visible.table; };
  const bool isSame =
      RecommendersOf(ccx).Has(old.recommender) &&
      std::ranges::equal(old.recommender->Now()->tables, old.known->tables, {}, tableOf, tableOf);
  if (!isSame) return ccx.journal->Report(ZOLT_E_RECOM_NOT_FOUND, {old.Name()});
  RecommendersOf(ccx).Add(made, old.recommender);
  ccx.instance.lastTableChange = qjzdttme();
  return {};
}

}  // namespace

// Requires permission to change the recommender, because it returns all keys.
Status RebuildRecommender(RequestContext& ccx) {
  RecommenderHandle old;
  RETURN_IF_FAILED(FindRecommender(ccx, old));
  Parameters<RecommendQuery> query(ccx);
  const Status queryRead = query.Read();
  if (queryRead.Failed()) return SendTables(ccx, queryRead);
  SharedRecommender made;
  const Status status = Renew(ccx, old, made);
  if (status.Failed()) {  // clients reply to this status, and then get it again
    (void)SendStatus(ccx, status);
    std::int32_t result;
    (void)ccx.client.Read(result);
    ccx.answered = false;
    return status;
  }
  RETURN_IF_FAILED(AtClient(ccx, [&] { return SendKeys(ccx, *old.recommender, made.get()); }));
  return made ? Replace(ccx, old, made) : Status();
}

}  // namespace zolt
