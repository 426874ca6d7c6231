// What the server and a process beside it that runs modules say to each other, in the byte order of the
// machine.
//
// The server starts the process and tells it on its standard input what it needs; the process answers with
// the port at which it listens. On each connection between the two whoever has opened it sends the secret
// first. A request has a main connection, on which the server lets the process begin, run a thread and end;
// for each thread the process opens one more to the server. While it works on an order, it asks for rows and
// the like.
//
// A module may be a program that says all this itself, for one request. It is told the port of the server,
// and opens the main connection, too.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "modules/zolt_module.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

using ProcessSecret = std::array<std::byte, 16>;

// On the standard input. Orders to a running process are 8 bytes, as are its answers.
struct StartMessage {
  std::int32_t length = 4 * 1 + 16;
  std::int32_t version = 9;
  std::int32_t lastProcess = 0;  // of those that are started together: each server process has its own
  std::int32_t isAlone = 1;
};
static_assert(sizeof(StartMessage) == 16);
// What a program gets in its place, with the secret behind it.
struct InvitationMessage {
  std::int32_t length = 4 * 1 + 16;
  std::int32_t version = 8;
  std::int32_t lastProcess = 0;
  std::int32_t port = 0;
};
static_assert(sizeof(InvitationMessage) == 16);
enum class ProcessOrder : std::int64_t { Stop = 0, TellAlive = 1 };

struct MessageHead {
  std::int32_t length;  // bytes, with the head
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
inline constexpr std::int32_t answer = 1000;  // is added to the code of a question or an order
inline constexpr std::int32_t failure = 10000;
}  // namespace message

// A number that the server gives to one of its objects. 0 is none.
using Handle = std::uint64_t;

// What it counts follows: the name and the code of the module, then the texts for table, format catalogue and
// argument, the columns, and their names and formats.
struct InitProcess {
  MessageHead head{sizeof(InitProcess), message::initProcess};
  std::int32_t argumentChars = 0;
  std::int32_t columnCount = 0;
  std::int32_t columnTextBytes = 0;
  std::int32_t workerCount = 0;
  Handle request = 0;
  std::int64_t rowBytes = 0;        // of the values that are stored in rows
  std::int64_t computedValues = 0;  // behind them, of 8 bytes each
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
inline constexpr std::size_t kInitOfProgram = 320;  // bytes that programs get of it, and no module
static_assert(offsetof(InitProcess, locale) == 48 && offsetof(InitProcess, tableEncoding) == 296);

struct RunThread {
  MessageHead head{sizeof(RunThread), message::runThread};
  std::int32_t flags = 0;
  std::int32_t threadIndex = 0;
  Handle thread = 0;
  std::int32_t threadCount = 0;
  std::int32_t reserved = 0;
};
static_assert(sizeof(RunThread) == 32);
inline constexpr std::size_t kRunOfProgram = 24;

// A text follows, which says what is wrong, then the columns of the new table, their names and formats.
struct InitReply {
  MessageHead head{sizeof(InitReply), message::initProcess + message::answer};
  std::int32_t columnCount = 0;
  std::int32_t columnTextBytes = 0;
  std::int32_t recordLength = 0;
  std::int32_t batchSize = 0;  // bytes of rows that the process wants at once
  std::int64_t reserved = 0;
  std::int64_t textChars = 0;
};
static_assert(sizeof(InitReply) == 40);

// These have texts, too.
struct RunReply {
  MessageHead head{sizeof(RunReply), message::runThread + message::answer};
  std::int32_t reserved = 0;
  std::uint32_t status = 0;
  std::int64_t textChars = 0;
};
static_assert(sizeof(RunReply) == 24);

struct TermReply {
  MessageHead head{sizeof(TermReply), message::termProcess + message::answer};
  std::uint32_t status = 0;
  std::int32_t reserved = 0;
  std::int64_t textChars = 0;
};
static_assert(sizeof(TermReply) == 24);

struct FailureReply {
  MessageHead head{sizeof(FailureReply), message::failure};
  std::uint32_t status = 0;
  std::int32_t reserved[3] = {};
  std::int32_t textChars = 0;
  std::int32_t reserved2 = 0;
};
static_assert(sizeof(FailureReply) == 32);

// What the process asks for. Data may follow.
struct Question {
  MessageHead head{};
  Handle of = 0;
  Handle older = 0;  // a record of the wanted kind that is needed no more
};
static_assert(sizeof(Question) == 24);

struct ShortAnswer {
  MessageHead head{};
  std::uint32_t status = 0;
};
static_assert(sizeof(ShortAnswer) == 12);

struct LongAnswer {
  MessageHead head{};
  std::uint32_t status = 0;
  std::int32_t reserved = 0;
  Handle record = 0;
};
static_assert(sizeof(LongAnswer) == 24);

// The rows follow: the values that are stored, each in whole words, then all that are computed.
struct RowsAnswer {
  MessageHead head{sizeof(RowsAnswer), message::getNextRows + message::answer};
  std::uint32_t status = 0;
  std::int32_t reserved = 0;
  Handle row = 0;  // none after the last rows
  std::int32_t count = 0;
  std::int32_t reserved2 = 0;
};
static_assert(sizeof(RowsAnswer) == 32);

}  // namespace zolt
#pragma GCC diagnostic pop
