// One connection, one request, one answer.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "request/request.h"
#include "server/admission.h"

namespace zolt {

struct Call;

// Guests are the clients who come another way than through the port. They hear last how the request has
// ended.
void Serve(InstanceState& instance, Admission& admission, std::shared_ptr<QJSocket> socket, bool isGuest);

// A client whom the grid of this child has heard and let pass, when that is what he has said. He hears
// nothing until he is welcomed: when the request may use its table.
Status ServeVisitor(InstanceState& instance, Admission& admission, std::vector<std::byte> said,
                    const std::function<void(ClientLink& client)>& welcome);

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
