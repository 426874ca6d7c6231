// Complete reads and writes of sockets for other modules. Only one process of a request has the client's
// socket; the other processes pass null.
//
// `length` is the requested length, and afterwards the transferred one. All functions return 0, the status of
// the socket, or 0xFFFFFFFF if the peer has closed the connection or the time limit is over. `detail` isn't
// used.
#pragma once

#include <cstddef>
#include <cstdint>

#include "host/api/export.h"
#include "host/api/grid.h"
#include "host/api/sockets.h"

// Without a socket there is nothing to read, so the whole grid is aborted.
ZOLT_EXPORT std::uint32_t safeRead(zolt::QJSocket* socket, void* buffer, std::uint64_t* length,
                                   std::uint32_t* detail);
// Without a socket nothing is written, so that all processes can execute the same code.
ZOLT_EXPORT std::uint32_t safeWrite(zolt::QJSocket* socket, const void* buffer, std::uint64_t* length,
                                    std::uint32_t* detail);

// If `flags` of the request's header contain 0x20, the other processes receive the data that the last one has
// read. Then the call is collective, with the same length in all processes.
ZOLT_EXPORT std::uint32_t safeReadWithBcast(zolt::QJSocket* socket, void* buffer, std::uint64_t* length,
                                            std::uint32_t* detail, zolt::Communicator* members,
                                            std::uint32_t flags);
// The same with a time limit in milliseconds for each wait. The process with the socket also passes a
// selector.
ZOLT_EXPORT std::uint32_t safeReadWithBcastTO(zolt::QJSocket* socket, zolt::QJSelector* selector,
                                              void* buffer, std::uint64_t* length, std::int32_t limit,
                                              std::uint32_t* detail, zolt::Communicator* members,
                                              std::uint32_t flags);

// Reads in a single process with such a time limit.
ZOLT_EXPORT std::uint32_t safeReadWithTimeout(zolt::QJSocket* socket, zolt::QJSelector* selector,
                                              void* buffer, std::uint64_t* length, std::int32_t limit,
                                              std::uint32_t* detail);

// Buffer for small writes. Initially `used` must be 0.
struct WriteStage {
  std::int32_t used;  // bytes
  std::byte data[16384];
};
// Flushes the buffer first if there isn't enough space.
ZOLT_EXPORT std::uint32_t safeWriteBuffered(WriteStage* stage, zolt::QJSocket* socket, const void* data,
                                            std::uint64_t* length, std::uint32_t* detail);
ZOLT_EXPORT std::uint32_t safeWriteFlush(WriteStage* stage, zolt::QJSocket* socket);
