#include "request/authentication.h"

#include <algorithm>
#include <iterator>
#include <span>
#include <vector>

#include "host/api/files.h"
#include "request/flags.h"
#include "request/request_state.h"
#include "request/wire.h"
#include "runtime/process/users.h"

namespace zolt {
namespace {

bool HasCopies(const RequestContext& ccx) { return IsOurClient(ccx) && ccx.header.keyAccess != 0; }

// Clients on other machines, or connected through a tunnel, can't read the files of new keys but may have
// copies of the server's own key files. Returns those of these keys whose files can only be read by users who
// can also read the file of `entry`.
std::vector<ProtectionEntry> FindKnownKeys(const RequestContext& ccx, const ProtectionEntry& entry) {
  // The grid of this replica knows all keys, wherever it is.
  const bool isReplica = ccx.instance.options.parent.port != 0;
  if (isReplica || SeesKeyFiles(ccx) || entry.name.empty() || !ccx.instance.TalksToClients()) return {};
  const std::span<const ProtectionEntry> ours = ccx.instance.protection;
  if (std::ranges::find(ours, entry.key, &ProtectionEntry::key) != ours.end()) return {};
  const Readers readers(ToSystemPath(entry.name));
  const auto isReadableByAll = [&](const ProtectionEntry& known) {
    return readers.Include(Readers(ToSystemPath(known.name)));
  };
  std::vector<ProtectionEntry> known;
  std::ranges::copy_if(ours, std::back_inserter(known), isReadableByAll);
  return known;
}

// Clients with copies may nevertheless run on this machine, or have newer copies: they get both names.
Text NameFor(const RequestContext& ccx, const ProtectionEntry& entry,
             const std::vector<ProtectionEntry>& known) {
  constexpr std::size_t kLongest = 1023;  // limit of the clients
  if (known.empty()) return entry.name;
  const Text& first = known.front().name;
  const Text both = entry.name + U'\0' + first;
  return HasCopies(ccx) && both.size() <= kLongest ? both : first;
}

}  // namespace

bool SeesKeyFiles(const RequestContext& ccx) { return !ccx.client.IsRemote() && !HasCopies(ccx); }

// Only the process that talks to clients has keys; the other processes accept any reply, and the caller makes
// all processes agree on the status.
Status AskForKey(RequestContext& ccx, const ProtectionEntry& entry) {
  ccx.client.Write(std::int32_t{0});
  const std::vector<ProtectionEntry> known = FindKnownKeys(ccx, entry);
  const Text name = NameFor(ccx, entry, known);
  ccx.client.Write(static_cast<std::int32_t>(name.size()));
  ccx.client.WriteText(name);
  // The client must read this before it can reply; a failure shows up in the next read.
  (void)ccx.client.Flush();
  std::uint64_t answer;
  RETURN_IF_FAILED(ccx.client.Read(answer));
  const bool knowsKeys = ccx.instance.TalksToClients();
  // A client with a single key file sends its key, whatever the name.
  const bool isRight = answer == entry.key || std::ranges::count(known, answer, &ProtectionEntry::key) > 0;
  if (!isRight && knowsKeys) return ZOLT_E_NOT_AUTHORIZED;
  MutableStateOf(ccx).provedKeys.push_back(entry.key);
  return {};
}

Status AskForFurtherKey(RequestContext& ccx, const ProtectionEntry& entry) {
  const ClientLink::LocalReads alone(ccx.client);
  ccx.client.Write(ZOLT_E_TABLE_RIGHT_WANTED.Code());  // the client expects a challenge after this status
  return AskForKey(ccx, entry);
}

bool HasProved(RequestContext& ccx, const ProtectionEntry& entry) {
  return std::ranges::count(MutableStateOf(ccx).provedKeys, entry.key) > 0;
}

Status CheckProvedKey(RequestContext& ccx, const ProtectionEntry& entry, TextView name) {
  const bool isAnyProved = !MutableStateOf(ccx).provedKeys.empty();
  if (ccx.header.flags & flag::isSigned || !isAnyProved || HasProved(ccx, entry)) return {};
  ccx.journal->Message(StatusLevel::Error,
                       U"The access permissions of " + Text(name) + U" have just changed. Try again.");
  return ZOLT_E_TABLE_IN_CHANGE;
}

const ProtectionEntry& KeyUnlessSigned(const RequestContext& ccx, const ProtectionEntry& entry) {
  static const ProtectionEntry open;
  return ccx.header.flags & flag::isSigned ? open : entry;
}

Status ChallengeByAllProcesses(RequestContext& ccx, const ProtectionEntry& entry, Status refusal,
                               TextView words) {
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
  const ClientLink::LocalReads alone(ccx.client);
  return ChallengeByAllProcesses(ccx, entry, refusal, words);
}

}  // namespace zolt
