#include "actions/recommender/find_recommender.h"

#include "request/authentication.h"
#include "request/client_identity.h"
#include "request/flags.h"
#include "request/grants.h"
#include "request/request_state.h"
#include "request/signature.h"
#include "request/source_keys.h"
#include "request/table_keys.h"
#include "request/tables.h"
#include "results/send.h"
#include "results/table_reply.h"
#include "runtime/process/clock.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

// The keys of the recommender that requests need, by subAction. Renewing a recommender returns all keys.
constexpr int kNoKey = -1, kUseKey = 0, kChangeKey = 1;
constexpr std::pair<std::int32_t, int> kKeys[] = {
    {recommender::tell, kNoKey},           {recommender::build, kUseKey},
    {recommender::buildAgain, kUseKey},    {recommender::recommend, kUseKey},
    {recommender::dropMethod, kChangeKey}, {recommender::drop, kChangeKey},
    {recommender::createAgain, kChangeKey}};

const int* FindKey(std::int32_t wanted) {  // null for requests whose headers name no recommender
  const auto found = std::ranges::find(kKeys, wanted, &std::pair<std::int32_t, int>::first);
  return found == std::end(kKeys) ? nullptr : &found->second;
}

// The grant of a signed request has been verified for the name in its header only. Any other name needs a
// grant, too; the client's reply to the key request doesn't matter then.
Status RequestRight(RequestContext& ccx, std::string_view name, int key, const ProtectionEntry& right) {
  if (!(ccx.header.flags & flag::isSigned)) return AskForKey(ccx, right);
  const Status requested = AskForKey(ccx, {});
  if (requested.Failed() && requested != ZOLT_E_NOT_AUTHORIZED) return requested;
  // Temporary permissions must not yield permanent keys, and users with restricted access can't drop
  // anything.
  const bool getsKeys = ccx.header.subAction == recommender::createAgain;
  if (getsKeys || (key == kChangeKey && HidesSome(ccx.visible))) return ZOLT_E_NOT_AUTHORIZED;
  if (name.data() == ccx.header.TableName().data()) return {};
  std::shared_ptr<const Grant> grant;
  const bool isGranted = VerifySignature(ccx, ccx.body.signature, ccx.header.action, name, grant).Ok();
  return isGranted ? Status() : ZOLT_E_NOT_AUTHORIZED;
}

const ProtectionEntry& RightTo(const StoredRecommender& recommender,
                               const StoredRecommender::Knowledge& known, int key) {
  return KeyTo(static_cast<TableRight>(key), recommender.identity.keys, known.sources);
}

Status ProveRight(RequestContext& ccx, std::string_view name, const StoredRecommender& recommender, int key) {
  const ServerTable& identity = recommender.identity;
  if (key == kNoKey) return RequestRight(ccx, name, key, {});
  const StoredRecommender::SharedKnowledge known = recommender.Now();
  const Status status = RequestRight(ccx, name, key, RightTo(recommender, *known, key));
  if (status == ZOLT_E_NOT_AUTHORIZED) return ccx.journal->Report(status, {TextView(identity.wideName)});
  return status;
}

// Identical in all processes.
Status SignalReady(RequestContext& ccx, int key) {
  if (key != kNoKey) ccx.client.SetAuthenticated(TablesOf(ccx).Limit());
  ccx.client.Write(std::int32_t{0});
  return {};
}

// Finds the same recommender in all processes.
Status Find(RequestContext& ccx, std::string_view name, RecommenderHandle& found) {
  std::string known(name);
  CanonicalizeTableName(known, ccx.instance.transcoder.Id());
  const GridLock lock = RecommendersOf(ccx).Lock(ccx.Grid());
  found.recommender = RecommendersOf(ccx).Find(known);
  if (!found.recommender) return ccx.journal->Report(ZOLT_E_RECOM_NOT_FOUND, {name});
  found.known = found.recommender->Now();
  ccx.sources.push_back(KeysTo(TableRight::Read, found.recommender->identity.keys, found.known->sources));
  return {};
}

}  // namespace

Status ProveRightToRecommender(RequestContext& ccx) {
  const std::string_view name = ccx.header.TableName();
  const int* const key = FindKey(ccx.header.subAction);
  if (!key || (*key == kNoKey && name.empty())) return {};
  const SharedRecommender found = RecommendersOf(ccx).Find(name);
  if (!found) return ccx.journal->Report(ZOLT_E_RECOM_NOT_FOUND, {name});
  RETURN_IF_FAILED(ProveRight(ccx, name, *found, *key));
  if (*key != kNoKey) ccx.client.SetAuthenticated(TablesOf(ccx).Limit());
  MutableStateOf(ccx).visible.table = SharedTable(found, &found->identity);  // to recognize it later
  return {};
}

Status FindRecommender(RequestContext& ccx, RecommenderHandle& found) {
  const std::string_view name = ccx.header.TableName();
  const int key = *FindKey(ccx.header.subAction);
  const SharedTable provedTable = std::exchange(MutableStateOf(ccx).visible.table, nullptr);
  RETURN_IF_FAILED(Find(ccx, name, found));
  RETURN_IF_FAILED(AtClient(ccx, [&] {
    if (!ccx.isPreauthenticated) return ProveRight(ccx, name, *found.recommender, key);
    const ServerTable& identity = found.recommender->identity;
    if (provedTable.get() != &identity) return ccx.journal->Report(ZOLT_E_RECOM_NOT_FOUND, {name});
    if (key == kNoKey) return Status();
    return CheckProvedKey(ccx, RightTo(*found.recommender, *found.known, key), identity.wideName);
  }));
  return SignalReady(ccx, key);
}

Status FindRecommender(RequestContext& ccx, std::string_view name, SourceTable::Content content,
                       RecommenderHandle& found) {
  RETURN_IF_FAILED(Find(ccx, name, found));
  const int key = found.known->IsChangedBy(content) ? kChangeKey : kUseKey;
  RETURN_IF_FAILED(AtClient(ccx, [&] { return ProveRight(ccx, name, *found.recommender, key); }));
  return SignalReady(ccx, key);
}

Status UpdateRecommender(RequestContext& ccx, const RecommenderHandle& found,
                         const std::function<Status(StoredRecommender::Knowledge& known)>& change) {
  const GridLock lock = RecommendersOf(ccx).Lock(ccx.Grid());
  if (!RecommendersOf(ccx).Has(found.recommender)) {
    return ccx.journal->Report(ZOLT_E_RECOM_NOT_FOUND, {found.Name()});
  }
  Status status;
  found.recommender->Update([&](StoredRecommender::Knowledge& known) {
    status = change(known);
    if (status.Ok()) known.modified = qjzdttme();
  });
  return status;
}

Status SendEmptyKeyRequest(RequestContext& ccx) {
  const Status status = AskForKey(ccx, {});
  if (status.Failed() && status != ZOLT_E_NOT_AUTHORIZED) return status;
  ccx.client.Write(std::int32_t{0});
  return {};
}

// The client is told that there are no further key requests, whatever its reply, and later gets the status of
// the request.
Status RequestChangeKey(RequestContext& ccx, const RecommenderHandle& found) {
  const ProtectionEntry& right = RightTo(*found.recommender, *found.recommender->Now(), kChangeKey);
  const Status status = RequestRight(ccx, ccx.header.TableName(), kChangeKey, right);
  if (status.Ok() || status == ZOLT_E_NOT_AUTHORIZED) ccx.client.Write(std::int32_t{0});
  return status;
}

Status AskIfChanger(RequestContext& ccx, const RecommenderHandle& found, bool& isOfChanger) {
  const auto check = [&] {
    // The connection doesn't show who the client is: it may be a tunnel, which other users can use, too. But
    // only our own client can be asked for a further key at any time.
    if (IsOurClient(ccx) && !(ccx.header.flags & flag::isSigned)) {
      return AskForFurtherKey(ccx, RightTo(*found.recommender, *found.known, kChangeKey));
    }
    const SharedPublishedKeys& keys =
        KeysTo(TableRight::Change, found.recommender->identity.keys, found.known->sources);
    return UsersWithKey(keys, TableRight::Change).IncludeUser(SeemingUser(ccx)) ? Status()
                                                                                : ZOLT_E_NOT_AUTHORIZED;
  };
  const Status status = AtClient(ccx, check);
  isOfChanger = status.Ok();
  return status == ZOLT_E_NOT_AUTHORIZED ? Status() : status;
}

Status SendTables(RequestContext& ccx, Status status, std::span<const QJTable> tables, bool rowsSeparately,
                  std::span<TemporaryTable> stored) {
  return SendTableReply(ccx, status, stored, AfterFailure::Zero, [&] {
    SendQJTabs(ccx, tables, {.withNames = true, .rowsSeparately = rowsSeparately});
  });
}

}  // namespace zolt
