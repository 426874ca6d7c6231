// How clients prove their rights: the server names the item store of a right, the client answers with the key
// that it has found there.
#pragma once

#include "request/request.h"
#include "runtime/process/keys.h"

namespace zolt {

// Fails with ZOLT_E_NOT_AUTHORIZED for a wrong key.
Status AskForKey(RequestContext& ccx, const ProtectionEntry& entry);

// Whether the key that the client has shown is good for what has been found since. Others may have added rows
// that fewer people may read.
Status CheckShownKey(RequestContext& ccx, const ProtectionEntry& entry, TextView name);

// The entry itself, or none for a signed request: most actions tell it no name, as its grant is enough.
const ProtectionEntry& AskedOf(const RequestContext& ccx, const ProtectionEntry& entry);

// For the rights to the server, about which the General asks alone; the caller agrees. A signed request has
// proved them already; the others' failure is journaled, in these words if there are some.
Status Challenge(RequestContext& ccx, const ProtectionEntry& entry, Status refusal, TextView words = {});
// The same by all processes to which the client is connected.
Status ChallengeAtAll(RequestContext& ccx, const ProtectionEntry& entry, Status refusal, TextView words = {});

}  // namespace zolt
