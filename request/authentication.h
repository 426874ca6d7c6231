// Authentication by keys: the server sends the name of the key file for a right, and the client replies with
// the key that it has read there.
#pragma once

#include "request/request.h"
#include "runtime/process/keys.h"

namespace zolt {

// Whether the client reads the server's key files. One on another machine, or connected through a tunnel, can
// only have copies.
bool SeesKeyFiles(const RequestContext& ccx);

// Challenges the client for a key. Fails with ZOLT_E_NOT_AUTHORIZED if it is wrong.
Status AskForKey(RequestContext& ccx, const ProtectionEntry& entry);
// The same for our own client at any time before its reply, in the process that talks to it only.
Status AskForFurtherKey(RequestContext& ccx, const ProtectionEntry& entry);

// Whether the client has proved this key.
bool HasProved(RequestContext& ccx, const ProtectionEntry& entry);
// Whether the key that the client has proved is also valid for the current state of the table: in the
// meantime another request may have added rows that fewer users may read.
Status CheckProvedKey(RequestContext& ccx, const ProtectionEntry& entry, TextView name);

// The entry itself, or an empty one for a signed request, which needs no key: most actions send it no file
// name.
const ProtectionEntry& KeyUnlessSigned(const RequestContext& ccx, const ProtectionEntry& entry);

// Challenges the client for a right to the server. Only the General does so; the caller makes the processes
// agree. A signed request has proved its right already. Other failures are journaled, with the text `words`
// if given.
Status Challenge(RequestContext& ccx, const ProtectionEntry& entry, Status refusal, TextView words = {});
// The same in all processes that are connected to the client.
Status ChallengeByAllProcesses(RequestContext& ccx, const ProtectionEntry& entry, Status refusal,
                               TextView words = {});

}  // namespace zolt
