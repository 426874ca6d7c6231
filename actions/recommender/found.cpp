#include "actions/recommender/found.h"

#include "request/protection.h"
#include "request/signature.h"
#include "request/table_keys.h"
#include "request/tables.h"
#include "results/answer.h"
#include "results/send.h"
#include "runtime/process/clock.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

const ProtectionEntry& RightTo(const RequestContext& ccx, const KeptRecommender& recommender, Right right) {
  static const ProtectionEntry open;
  return right == Right::Look ? open : RightTo(ccx, recommender.identity, right == Right::Use ? 0 : 1);
}

// The grant of a signed request has been verified for the name in its header. Any other name needs one, too,
// and the client answers the question whatever it says.
Status ProveRight(RequestContext& ccx, std::string_view name, const ProtectionEntry& right) {
  if (!(ccx.header.flags & flag::isSigned)) return AskForKey(ccx, right);
  const Status asked = AskForKey(ccx, {});
  if (asked.Failed() && asked != ZOLT_E_NOT_AUTHORIZED) return asked;
  if (name.data() == ccx.header.TableName().data()) return {};
  std::shared_ptr<const Grant> grant;
  const bool isGranted = VerifySignature(ccx, ccx.body.signature, ccx.header.action, name, grant).Ok();
  return isGranted ? Status() : ZOLT_E_NOT_AUTHORIZED;
}

}  // namespace

Status FindRecommender(RequestContext& ccx, std::string_view name, Right right, FoundRecommender& found) {
  std::string known(name);
  SettleTableName(known, ccx.instance.transcoder.Id());
  {
    const GridLock lock = RecommendersOf(ccx).Lock(ccx.Grid());
    found.recommender = RecommendersOf(ccx).Find(known);
    if (found.recommender) found.known = found.recommender->Now();
  }
  if (!found.recommender) return ccx.journal->Report(ZOLT_E_RECOM_NOT_FOUND, {name});
  RETURN_IF_FAILED(AtClient(ccx, [&] {
    const Status proved = ProveRight(ccx, name, RightTo(ccx, *found.recommender, right));
    return proved != ZOLT_E_NOT_AUTHORIZED ? proved : ccx.journal->Report(proved, {found.Name()});
  }));
  ccx.client.Trust(TablesOf(ccx).Limit());
  ccx.client.Write(std::int32_t{0});
  return {};
}

Status UpdateRecommender(RequestContext& ccx, const FoundRecommender& found,
                         const std::function<void(KeptRecommender::Knowledge& known)>& change) {
  const GridLock lock = RecommendersOf(ccx).Lock(ccx.Grid());
  if (!RecommendersOf(ccx).Has(found.recommender)) {
    return ccx.journal->Report(ZOLT_E_RECOM_NOT_FOUND, {found.Name()});
  }
  found.recommender->Update([&](KeptRecommender::Knowledge& known) {
    change(known);
    known.modified = qjzdttme();
  });
  return {};
}

Status AskForNothing(RequestContext& ccx) {
  const Status status = AskForKey(ccx, {});
  if (status.Failed() && status != ZOLT_E_NOT_AUTHORIZED) return status;
  ccx.client.Write(std::int32_t{0});
  return {};
}

Status SendTables(RequestContext& ccx, Status status, std::span<const QJTable> tables, bool rowsSeparately,
                  std::span<TemporaryTable> kept) {
  return SendAnswer(ccx, status, kept, AfterFailure::Zero,
                    [&] { SendQJTabs(ccx, tables, {.withNames = true, .rowsSeparately = rowsSeparately}); });
}

}  // namespace zolt
