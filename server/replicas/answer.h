// Forwards queries to read replicas.
#pragma once

#include <cstddef>
#include <optional>
#include <vector>

#include "request/request.h"

namespace zolt {

// The connection of a client. A replica may use it, too.
struct ClientSocket {
  const QJSocket& socket;
  bool isOver = false;  // the replica has sent the whole reply, and the client sends nothing more
};

// Lets a replica answer the request, whose client has sent its parameters and proved its right to the table.
// Returns nothing if the grid has to answer: the request isn't suitable for replicas, or no replica with the
// table responds. If a replica has ended after reading parameters from the client, `readAhead` contains them.
std::optional<Status> AnswerByReplica(RequestContext& ccx, const QJPLIM_ACTION& header,
                                      ClientSocket& connection, std::vector<std::byte>& readAhead);

}  // namespace zolt
