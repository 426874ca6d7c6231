// Connections over a channel that carries other things before and after each of them: the road between a
// server and the program that has started it. Words come in pieces, each behind its length. A length of 0 is
// the end of what a side says; a negative one means that it doesn't listen any more either.
#pragma once

#include <memory>
#include <utility>

#include "host/api/sockets.h"

namespace zolt {

// Both ends of a connection within this process.
std::pair<std::unique_ptr<QJSocket>, std::unique_ptr<QJSocket>> MakeConnection();

// Whether the other end has been closed, not only its side.
bool HasLeft(const QJSocket& socket);

// Passes on what `party` and the one behind the channel say to each other, until both have ended. Whatever
// becomes of the party, the channel stays in step; false when the channel itself is lost.
bool Converse(QJSocket& channel, QJSocket& party);

}  // namespace zolt
