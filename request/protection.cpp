#include "request/protection.h"

#include "request/flags.h"
#include "request/terms.h"
#include "request/wire.h"

namespace zolt {

// Only the process that talks to clients has keys; the others follow its verdict, which the caller agrees.
Status AskForKey(RequestContext& ccx, const ProtectionEntry& entry) {
  ccx.client.Write(std::int32_t{0});
  ccx.client.Write(static_cast<std::int32_t>(entry.name.size()));
  ccx.client.WriteText(entry.name);
  (void)ccx.client.Flush();  // who has to look for the key hasn't answered yet
  std::uint64_t answer;
  RETURN_IF_FAILED(ccx.client.Read(answer));
  const bool knowsKeys = ccx.instance.TalksToClients();
  if (answer != entry.key && knowsKeys) return ZOLT_E_NOT_AUTHORIZED;
  TermsOf(ccx).shownKey = entry.key;
  return {};
}

Status CheckShownKey(RequestContext& ccx, const ProtectionEntry& entry, TextView name) {
  const std::optional<std::uint64_t> shown = TermsOf(ccx).shownKey;
  if (ccx.header.flags & flag::isSigned || !shown || shown == entry.key) return {};
  ccx.journal->Message(StatusLevel::Error,
                       U"Fewer people may use " + Text(name) + U" since a moment ago. Please ask again.");
  return ZOLT_E_TABLE_IN_CHANGE;
}

const ProtectionEntry& AskedOf(const RequestContext& ccx, const ProtectionEntry& entry) {
  static const ProtectionEntry open;
  return ccx.header.flags & flag::isSigned ? open : entry;
}

Status ChallengeAtAll(RequestContext& ccx, const ProtectionEntry& entry, Status refusal, TextView words) {
  if (ccx.hasServerRight) return {};
  const Status status = AskForKey(ccx, entry);
  if (status != ZOLT_E_NOT_AUTHORIZED) return status;
  if (ccx.header.flags & flag::isSigned) return {};
  if (words.empty()) return ccx.journal->Report(refusal);
  ccx.journal->Message(StatusLevel::Error, words);
  return refusal;
}

Status Challenge(RequestContext& ccx, const ProtectionEntry& entry, Status refusal, TextView words) {
  if (!ccx.instance.TalksToClients() || ccx.hasServerRight) return {};
  const ClientLink::Alone alone(ccx.client);
  return ChallengeAtAll(ccx, entry, refusal, words);
}

}  // namespace zolt
