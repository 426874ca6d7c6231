// Serves connections: each has one request and gets one reply.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "request/request.h"
#include "server/admission.h"

namespace zolt {

struct CaptainCommand;

// Serves a client. A local client hasn't connected through the port; after the reply it gets the status of
// the request.
void Serve(InstanceState& instance, Admission& admission, std::shared_ptr<QJSocket> socket,
           bool isLocalClient);

// In a read replica: serves a client that the grid has forwarded after reading its request. `received` is
// what the client has sent so far. The client receives nothing until `onAccepted` is called, when the request
// may use its table.
Status ServeForwarded(InstanceState& instance, Admission& admission, std::vector<std::byte> received,
                      const std::function<void(ClientLink& client)>& onAccepted);

// Takes part in a request whose client is connected to the General.
void ServeInCaptain(InstanceState& instance, ClientLink& client, const CaptainCommand& call,
                    std::shared_ptr<Communicator> members);

// Runs an internal request of the server, without a client.
void ServeInternal(InstanceState& instance, const QJPLIM_ACTION& header);

// Runs a request and replies to its client in any case, also after an exception or a processor fault.
Status RunAndReply(RequestContext& ccx, const std::function<Status()>& request);

// Whether the client still waits for the request of the calling thread: 0, or ZOLT_E_CLIENT_IO if it has
// gone. 0 on threads without a request.
std::uint32_t checkSocketCallback();

// Replies to a client for which there is no thread, or no place among `mostClients` connections.
void Refuse(InstanceState& instance, std::shared_ptr<QJSocket> socket, int mostClients = 0);

}  // namespace zolt
