// The protocol between the server and a separate process that runs modules, in the byte order of the machine.
//
// The server starts the process and sends a StartMessage to its standard input; the process replies with the
// port at which it listens. On each connection the end that opened it first sends the secret. A request has a
// main connection, on which the server sends initProcess, runThread and termProcess; for each thread the
// process opens another connection to the server. While it runs the module, the process requests rows and
// other data.
//
// A module can also be a program that implements this protocol for a single request. It gets the port of the
// server and opens the main connection, too.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "modules/zolt_module.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

// Random bytes by which the server and the process recognize each other.
using ProcessSecret = std::array<std::byte, 16>;

// Sent to the standard input of the process, followed by the secret.
struct StartMessage {
  std::int32_t length = 4 * 1 + 16;
  std::int32_t version = 9;
  // Number of processes started together, minus 1; each server process starts its own.
  std::int32_t lastProcess = 0;
  std::int32_t isAlone = 1;
};
static_assert(sizeof(StartMessage) == 16);
// Sent to a program instead of StartMessage, followed by the secret.
struct ProgramStartMessage {
  std::int32_t length = 4 * 1 + 16;
  std::int32_t version = 8;
  std::int32_t lastProcess = 0;
  std::int32_t port = 0;
};
static_assert(sizeof(ProgramStartMessage) == 16);
// Sent to the standard input of a running process. Its reply has 8 bytes, too.
enum class ProcessOrder : std::int64_t { Stop = 0, TellAlive = 1 };

struct MessageHeader {
  std::int32_t length;  // bytes, including the header
  std::int32_t code;
};

namespace message {
inline constexpr std::int32_t initProcess = 100;
inline constexpr std::int32_t runThread = 101;
inline constexpr std::int32_t termProcess = 102;
inline constexpr std::int32_t logErrorMessage = 200;
inline constexpr std::int32_t addBufToFile = 201;
inline constexpr std::int32_t getPartitionIterator = 202;
inline constexpr std::int32_t getNextPartition = 203;
inline constexpr std::int32_t getRawRowIterator = 204;
inline constexpr std::int32_t getRowIterator = 205;
inline constexpr std::int32_t getRowLocation = 206;
inline constexpr std::int32_t seek = 207;
inline constexpr std::int32_t getNextRows = 208;
inline constexpr std::int32_t releasePartitionIterator = 209;
inline constexpr std::int32_t releasePartition = 210;
inline constexpr std::int32_t releaseRowIterator = 211;
inline constexpr std::int32_t releaseRow = 212;
inline constexpr std::int32_t releaseRowLocation = 213;
inline constexpr std::int32_t result = 1000;  // added to the code of a request or an order
inline constexpr std::int32_t failure = 10000;
}  // namespace message

// Identifies an object of the server; 0 is none.
using Handle = std::uint64_t;

// Followed by what it counts: name and code of the module, the texts for table, format catalogue and
// argument, the columns, then their names and formats.
struct InitProcess {
  MessageHeader head{sizeof(InitProcess), message::initProcess};
  std::int32_t argumentChars = 0;
  std::int32_t columnCount = 0;
  std::int32_t columnTextBytes = 0;
  std::int32_t workerCount = 0;  // processes with rows; 0 without a grid
  Handle request = 0;
  std::int64_t rowBytes = 0;        // of the values stored in rows
  std::int64_t computedValues = 0;  // after the stored ones, 8 bytes each
  char32_t locale[60] = {};
  std::int64_t reserved2 = 0;
  std::int32_t tableEncoding = 0;
  std::int32_t sessionEncoding = 0;
  std::int32_t processRole = 0;
  std::int32_t rank = 0;
  std::int32_t catalogChars = 0;
  std::int32_t tableNameChars = 0;
  std::int32_t port = 0;  // for the connections of threads
  std::int32_t moduleChars = 0;
  std::int64_t moduleBytes = 0;
};
static_assert(sizeof(InitProcess) == 336);
// Length of the shorter record for programs, which get no module.
inline constexpr std::size_t kInitOfProgram = 320;
static_assert(offsetof(InitProcess, locale) == 48 && offsetof(InitProcess, tableEncoding) == 296);

// Runs the module in one thread.
struct RunThread {
  MessageHeader head{sizeof(RunThread), message::runThread};
  std::int32_t flags = 0;
  std::int32_t threadIndex = 0;
  Handle thread = 0;
  std::int32_t threadCount = 0;
  std::int32_t reserved = 0;
};
static_assert(sizeof(RunThread) == 32);
inline constexpr std::size_t kRunOfProgram = 24;

// Followed by an error message, then the columns of the output table, their names and formats.
struct InitReply {
  MessageHeader head{sizeof(InitReply), message::initProcess + message::result};
  std::int32_t columnCount = 0;
  std::int32_t columnTextBytes = 0;
  std::int32_t recordLength = 0;
  std::int32_t batchSize = 0;  // preferred number of bytes of rows per message
  std::int64_t reserved = 0;
  std::int64_t textChars = 0;
};
static_assert(sizeof(InitReply) == 40);

// The following replies also end with an error message.
struct RunReply {
  MessageHeader head{sizeof(RunReply), message::runThread + message::result};
  std::int32_t reserved = 0;
  std::uint32_t status = 0;
  std::int64_t textChars = 0;
};
static_assert(sizeof(RunReply) == 24);

struct TermReply {
  MessageHeader head{sizeof(TermReply), message::termProcess + message::result};
  std::uint32_t status = 0;
  std::int32_t reserved = 0;
  std::int64_t textChars = 0;
};
static_assert(sizeof(TermReply) == 24);

struct FailureReply {
  MessageHeader head{sizeof(FailureReply), message::failure};
  std::uint32_t status = 0;
  std::int32_t reserved[3] = {};
  std::int32_t textChars = 0;
  std::int32_t reserved2 = 0;
};
static_assert(sizeof(FailureReply) == 32);

// A request of the module process. Data may follow.
struct ModuleRequest {
  MessageHeader head{};
  Handle of = 0;
  Handle older = 0;  // a record of the same kind that can be reused
};
static_assert(sizeof(ModuleRequest) == 24);

// The reply to such a request, unless it returns a record or rows.
struct ModuleReply {
  MessageHeader head{};
  std::uint32_t status = 0;
};
static_assert(sizeof(ModuleReply) == 12);

struct HandleReply {
  MessageHeader head{};
  std::uint32_t status = 0;
  std::int32_t reserved = 0;
  Handle record = 0;
};
static_assert(sizeof(HandleReply) == 24);

// Followed by the rows: the stored values, each in whole words, then all computed values.
struct RowsReply {
  MessageHeader head{sizeof(RowsReply), message::getNextRows + message::result};
  std::uint32_t status = 0;
  std::int32_t reserved = 0;
  Handle row = 0;  // 0 after the last rows
  std::int32_t count = 0;
  std::int32_t reserved2 = 0;
};
static_assert(sizeof(RowsReply) == 32);

}  // namespace zolt
#pragma GCC diagnostic pop
