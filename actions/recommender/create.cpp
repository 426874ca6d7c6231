// Creates recommenders, adds tables to them, and drops them.
#include "actions/recommender/steps.h"

#include "actions/recommender/learn.h"
#include "request/access.h"
#include "request/body.h"
#include "request/protection.h"
#include "request/sources.h"
#include "request/table_keys.h"
#include "request/tables.h"
#include "runtime/process/clock.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

SharedRecommender Describe(RequestContext& ccx, const CreationQuestion& question) {
  std::string name = question.name;
  SettleTableName(name, ccx.instance.transcoder.Id());
  const auto made = std::make_shared<KeptRecommender>();
  made->identity = NewTable(ccx.instance, name);
  made->identity.keys = std::make_shared<const PublishedKeys>();
  made->label = question.label;
  const auto nameOr = [](TextView given, TextView usual) { return Text(given.empty() ? usual : given); };
  made->columns = {nameOr(FieldText(question.userColumnName), U"user"),
                   nameOr(FieldText(question.itemColumnName), U"item"),
                   nameOr(FieldText(question.ratingColumnName), U"rate")};
  made->where = ccx.work.where;
  made->formatCatalog = ccx.body.formatCatalog;
  made->clientWord = question.clientWord;
  made->Update([&](KeptRecommender::Knowledge& known) { known.modified = made->identity.created; });
  return made;
}

Status CheckIsNew(RequestContext& ccx, const KeptRecommender& made) {
  const std::string_view name = made.identity.name;
  if (name.empty()) return ccx.journal->Report(ZOLT_E_RECOM_NOT_FOUND, {name});
  return RecommendersOf(ccx).Find(name) ? ccx.journal->Report(ZOLT_E_RECOM_EXISTS, {name}) : Status();
}

Status Permit(RequestContext& ccx, KeptRecommender& made) {
  RETURN_IF_FAILED(CheckIsNew(ccx, made));
  RETURN_IF_FAILED(
      ChallengeAtAll(ccx, ccx.instance.protection[InstanceState::kAddTables], ZOLT_E_PERMISSION_VALUE));
  RETURN_IF_FAILED(MakeKeys(ccx, made.identity));
  ccx.client.Write(std::int32_t{0});
  return HandOverKeys(ccx, made.identity);
}

KeptTable::Content ContentOf(const CreationQuestion& question) {
  if (question.itemColumnName[0] != 0) return KeptTable::Items;
  return question.userColumnName[0] != 0 ? KeptTable::Users : KeptTable::Ratings;
}

// Checks access to the table that the header names.
Status SeeTable(RequestContext& ccx) {
  if (ccx.isHeard) RETURN_IF_FAILED(AtClient(ccx, [&] { return ProveRight(ccx, TableUse::Read); }));
  return CheckAccess(ccx, TableUse::Read, GivesTable::Never);
}

Status ReportRace(RequestContext& ccx, const FoundRecommender& found) {
  ccx.journal->Message(StatusLevel::Error, U"Another request has just added a table to recommender " +
                                               Text(found.Name()) + U". Please ask again.");
  return ZOLT_E_TABLE_IN_CHANGE;
}

}  // namespace

Status CreateRecommender(RequestContext& ccx) {
  ccx.client.Write(std::int32_t{0});
  Parameters<CreationQuestion> question(ccx);
  RETURN_IF_FAILED(question.Read());
  SharedRecommender made;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return made = Describe(ccx, question), Status(); }));
  RETURN_IF_FAILED(AtClient(ccx, [&] { return Permit(ccx, *made); }));
  const GridLock lock = RecommendersOf(ccx).Lock(ccx.Grid());
  RETURN_IF_FAILED(CheckIsNew(ccx, *made));  // another request may have created it meanwhile
  RecommendersOf(ccx).Add(made);
  ccx.instance.lastTableChange = qjzdttme();
  return {};
}

Status TeachRecommender(RequestContext& ccx) {
  ccx.client.Write(std::int32_t{0});
  Parameters<CreationQuestion> question(ccx);
  RETURN_IF_FAILED(question.Read());
  RETURN_IF_FAILED(SeeTable(ccx));
  const KeptTable::Content content = ContentOf(question);
  FoundRecommender found;
  RETURN_IF_FAILED(FindRecommender(ccx, question.name, content, found));
  std::optional<HeldTable> changing;  // serializes requests that add tables
  {
    const ClientLink::Silence silence(ccx.client);
    changing.emplace(found.recommender->identity.life, ccx.Grid());
  }
  KeptRecommender::Knowledge next = *found.recommender->Now();
  // The client has only proved the permission that was required when the recommender was found.
  if (next.IsChangedBy(content) && !found.known->IsChangedBy(content)) return ReportRace(ccx, found);
  KeptTable table{content, ccx.work.table, ccx.work, ccx.work.where};
  RETURN_IF_FAILED(LearnTable(ccx, *found.recommender, std::move(table), next));
  RETURN_IF_FAILED(AtClient(
      ccx, [&] { return CheckOwner(ccx, found.Name(), found.recommender->identity.keys, next.sources); }));
  return UpdateRecommender(ccx, found, [&](KeptRecommender::Knowledge& known) {
    next.methods = known.methods;  // other requests may have added some
    known = std::move(next);
    return Status();
  });
}

Status ForgetRecommender(RequestContext& ccx) {
  FoundRecommender old;
  RETURN_IF_FAILED(FindRecommender(ccx, old));
  const GridLock lock = RecommendersOf(ccx).Lock(ccx.Grid());
  RecommendersOf(ccx).Remove(old.recommender);
  ccx.instance.lastTableChange = qjzdttme();
  return {};
}

}  // namespace zolt
