// Creates recommenders, adds tables to them, and drops them.
#include "actions/recommender/steps.h"

#include "actions/recommender/learn.h"
#include "request/access.h"
#include "request/authentication.h"
#include "request/body.h"
#include "request/source_keys.h"
#include "request/table_keys.h"
#include "request/tables.h"
#include "runtime/process/clock.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

SharedRecommender Describe(RequestContext& ccx, const CreationQuery& query) {
  std::string name = query.name;
  CanonicalizeTableName(name, ccx.instance.transcoder.Id());
  const auto made = std::make_shared<StoredRecommender>();
  made->identity = NewTable(ccx.instance, name);
  made->identity.keys = std::make_shared<const PublishedKeys>();
  made->label = query.label;
  const auto nameOr = [](TextView given, TextView defaultName) {
    return Text(given.empty() ? defaultName : given);
  };
  made->columns = {nameOr(FieldText(query.userColumnName), U"user"),
                   nameOr(FieldText(query.itemColumnName), U"item"),
                   nameOr(FieldText(query.ratingColumnName), U"rate")};
  made->where = ccx.visible.where;
  made->formatCatalog = ccx.body.formatCatalog;
  made->clientWord = query.clientWord;
  made->Update([&](StoredRecommender::Knowledge& known) { known.modified = made->identity.created; });
  return made;
}

Status CheckIsNew(RequestContext& ccx, const StoredRecommender& made) {
  const std::string_view name = made.identity.name;
  if (name.empty()) return ccx.journal->Report(ZOLT_E_RECOM_NOT_FOUND, {name});
  return RecommendersOf(ccx).Find(name) ? ccx.journal->Report(ZOLT_E_RECOM_EXISTS, {name}) : Status();
}

Status SetKeys(RequestContext& ccx, StoredRecommender& made) {
  RETURN_IF_FAILED(CheckIsNew(ccx, made));
  RETURN_IF_FAILED(ChallengeByAllProcesses(ccx, ccx.instance.protection[InstanceState::kAddTables],
                                           ZOLT_E_PERMISSION_VALUE));
  RETURN_IF_FAILED(MakeKeys(ccx, made.identity));
  ccx.client.Write(std::int32_t{0});
  return HandOverKeys(ccx, made.identity);
}

SourceTable::Content ContentOf(const CreationQuery& query) {
  if (query.itemColumnName[0] != 0) return SourceTable::Items;
  return query.userColumnName[0] != 0 ? SourceTable::Users : SourceTable::Ratings;
}

// Checks access to the table that the header names.
Status CheckTableAccess(RequestContext& ccx) {
  if (ccx.isPreauthenticated)
    RETURN_IF_FAILED(AtClient(ccx, [&] { return ProveRight(ccx, TableUse::Read); }));
  return CheckAccess(ccx, TableUse::Read, TableResult::Never);
}

Status ReportRace(RequestContext& ccx, const RecommenderHandle& found) {
  ccx.journal->Message(StatusLevel::Error, U"Another request has just changed recommender " +
                                               Text(found.Name()) + U". Try again.");
  return ZOLT_E_TABLE_IN_CHANGE;
}

}  // namespace

Status CreateRecommender(RequestContext& ccx) {
  ccx.client.Write(std::int32_t{0});
  Parameters<CreationQuery> query(ccx);
  RETURN_IF_FAILED(query.Read());
  SharedRecommender made;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return made = Describe(ccx, query), Status(); }));
  RETURN_IF_FAILED(AtClient(ccx, [&] { return SetKeys(ccx, *made); }));
  const GridLock lock = RecommendersOf(ccx).Lock(ccx.Grid());
  RETURN_IF_FAILED(CheckIsNew(ccx, *made));  // another request may have created it meanwhile
  RecommendersOf(ccx).Add(made);
  ccx.instance.lastTableChange = qjzdttme();
  return {};
}

Status AddToRecommender(RequestContext& ccx) {
  ccx.client.Write(std::int32_t{0});
  Parameters<CreationQuery> query(ccx);
  RETURN_IF_FAILED(query.Read());
  RETURN_IF_FAILED(CheckTableAccess(ccx));
  const SourceTable::Content content = ContentOf(query);
  RecommenderHandle found;
  RETURN_IF_FAILED(FindRecommender(ccx, query.name, content, found));
  std::optional<TableChangeLock> changing;  // serializes requests that add tables
  {
    const ClientLink::ClientWait clientWait(ccx.client);
    changing.emplace(found.recommender->identity.identity, ccx.Grid());
  }
  StoredRecommender::Knowledge next = *found.recommender->Now();
  // The client has only proved the permission that was required when the recommender was found.
  if (next.IsChangedBy(content) && !found.known->IsChangedBy(content)) return ReportRace(ccx, found);
  SourceTable table{content, ccx.visible.table, ccx.visible, ccx.visible.where};
  RETURN_IF_FAILED(LearnTable(ccx, *found.recommender, std::move(table), next));
  RETURN_IF_FAILED(AtClient(
      ccx, [&] { return CheckOwner(ccx, found.Name(), found.recommender->identity.keys, next.sources); }));
  return UpdateRecommender(ccx, found, [&](StoredRecommender::Knowledge& known) {
    next.methods = known.methods;  // other requests may have added some
    known = std::move(next);
    return Status();
  });
}

Status DropRecommender(RequestContext& ccx) {
  RecommenderHandle old;
  RETURN_IF_FAILED(FindRecommender(ccx, old));
  const GridLock lock = RecommendersOf(ccx).Lock(ccx.Grid());
  RecommendersOf(ccx).Remove(old.recommender);
  ccx.instance.lastTableChange = qjzdttme();
  return {};
}

}  // namespace zolt
