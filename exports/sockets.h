// Whole reads and writes of sockets for other modules. Of the processes of a request one alone has the
// client's socket; the others say null.
//
// `length` is wanted before and what has been moved afterwards. All return 0, or 0xFFFFFFFF when the other
// side has closed or the time is over, or the socket's status. Nothing is written to the last but one
// argument, or to the last of those that know no grid.
#pragma once

#include <cstddef>
#include <cstdint>

#include "host/api/export.h"
#include "host/api/grid.h"
#include "host/api/sockets.h"

// Without a socket there is nothing to read: the whole grid ends.
ZOLT_EXPORT std::uint32_t safeRead(zolt::QJSocket* socket, void* buffer, std::uint64_t* length,
                                   std::uint32_t* detail);
// Without a socket nothing happens, so that all processes may make the same answer.
ZOLT_EXPORT std::uint32_t safeWrite(zolt::QJSocket* socket, const void* buffer, std::uint64_t* length,
                                    std::uint32_t* detail);

// If `flags`, those of the request's header, have 0x20, the others get what the last process has read.
// Collective then: all say the same length.
ZOLT_EXPORT std::uint32_t safeReadWithBcast(zolt::QJSocket* socket, void* buffer, std::uint64_t* length,
                                            std::uint32_t* detail, zolt::Communicator* members,
                                            std::uint32_t flags);
// The same for a client who may take so many milliseconds for each of his pauses. Who has the socket has a
// selector, too.
ZOLT_EXPORT std::uint32_t safeReadWithBcastTO(zolt::QJSocket* socket, zolt::QJSelector* selector,
                                              void* buffer, std::uint64_t* length, std::int32_t limit,
                                              std::uint32_t* detail, zolt::Communicator* members,
                                              std::uint32_t flags);

// For a client alone who may take his time like that.
ZOLT_EXPORT std::uint32_t safeReadWithTimeout(zolt::QJSocket* socket, zolt::QJSelector* selector,
                                              void* buffer, std::uint64_t* length, std::int32_t limit,
                                              std::uint32_t* detail);

// Collects small pieces of an answer. Begins with nothing in use.
struct WriteStage {
  std::int32_t used;  // bytes
  std::byte data[16384];
};
// What doesn't fit behind the others leaves after them.
ZOLT_EXPORT std::uint32_t safeWriteBuffered(WriteStage* stage, zolt::QJSocket* socket, const void* data,
                                            std::uint64_t* length, std::uint32_t* detail);
ZOLT_EXPORT std::uint32_t safeWriteFlush(WriteStage* stage, zolt::QJSocket* socket);
