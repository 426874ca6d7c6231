// One connection, one request, one answer.
#pragma once

#include <functional>
#include <memory>

#include "request/request.h"
#include "server/admission.h"
#include "server/lines.h"

namespace zolt {

// Guests are the clients who come another way than through the port. They hear last how the request has
// ended.
void Serve(InstanceState& instance, Admission& admission, std::shared_ptr<QJSocket> socket, bool isGuest);

// Takes part in a request whose client the General talks to.
void Follow(InstanceState& instance, ClientLink& client, const Call& call,
            std::shared_ptr<Communicator> members);

// A request that nobody waits for.
void ServeItself(InstanceState& instance, const QJPLIM_ACTION& header);

// Runs a request and answers for it, whatever happens in there: a failure, an exception or a fault.
Status Perform(RequestContext& ccx, const std::function<Status()>& request);

// Whether the request of the calling thread is still worth its work: 0, or ZOLT_E_CLIENT_IO when its client
// has gone. 0 on threads that serve none.
std::uint32_t checkSocketCallback();

// For a client that gets no thread.
void Refuse(InstanceState& instance, std::shared_ptr<QJSocket> socket);

}  // namespace zolt
