// Launches a server for this program only and connects to it over a Unix socket, without a port. Its address
// can be used for all requests:
//
//   const LaunchedServer server({"/usr/bin/mpiexec", "-n", "4", "zoltserver"});
//   server.Channel().SendCommand(launch::threads, std::int32_t{2});
//   LoadCsv(server.Address(), "sales.csv", "SALES");
//
// The server ends when this object is destroyed, or when the program ends for any other reason.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "client/connection.h"
#include "client/launch.h"
#include "host/api/folder.h"
#include "host/api/kernel.h"
#include "host/api/programs.h"

namespace zolt {

// The connection between a program and the server that it has launched. Thread-safe.
class LaunchChannel {
 public:
  explicit LaunchChannel(Descriptor toServer);

  // Sends a command. Texts are preceded by their lengths.
  template <typename... Arguments>
  void SendCommand(std::int32_t code, const Arguments&... arguments) {
    const std::lock_guard guard(lock);
    Write(code);
    (Write(arguments), ...);
  }
  // Sends a command and returns its reply.
  template <typename Reply = std::int32_t, typename... Arguments>
  Reply Ask(std::int32_t code, const Arguments&... arguments) {
    const std::lock_guard guard(lock);
    SendCommand(code, arguments...);
    return Read<Reply>();
  }
  // Returns the records that follow their number.
  template <typename Record>
  std::vector<Record> AskList(std::int32_t code) {
    const std::lock_guard guard(lock);
    SendCommand(code);
    return ReadList<Record>();
  }
  std::vector<JournalLine> AskMessages();  // new messages since the last call
  void Start();                            // throws if the server can't start

  // Opens a connection for one request. Its reply is followed by the final status of the request.
  std::unique_ptr<QJSocket> Connect();

 private:
  void Write(std::span<const std::byte> bytes);
  template <WireRecord Value>
  void Write(const Value& value) {
    Write(std::as_bytes(std::span(&value, 1)));
  }
  template <typename Character>
  void Write(std::basic_string_view<Character> text) {
    Write(static_cast<std::int32_t>(text.size()));
    Write(std::as_bytes(std::span(text)));
  }
  void Read(std::span<std::byte> bytes);
  template <typename Value>
  Value Read() {
    Value value;
    Read(std::as_writable_bytes(std::span(&value, 1)));
    return value;
  }
  template <typename Record>
  std::vector<Record> ReadList();

  std::recursive_mutex lock;  // keeps each command together with its reply
  const Descriptor socket;
  const std::unique_ptr<QJSocket> channel;  // reads from and writes to `socket`
};

// A server process, or a grid of them, which ends with this object.
class LaunchedServer {
 public:
  explicit LaunchedServer(std::vector<std::string> commandLine);

  LaunchChannel& Channel() const { return *channel; }
  ServerAddress Address() const { return {.channel = channel.get()}; }
  // Lets the server listen on a port and continue after this program has ended. Returns the port.
  std::uint16_t LetServe();

 private:
  std::unique_ptr<QJProgram> program;
  std::unique_ptr<LaunchChannel> channel;  // is destroyed first, which ends the server
};

template <typename Record>
std::vector<Record> LaunchChannel::ReadList() {
  const auto count = Read<std::int32_t>();  // or a status, which is negative
  if (count < 0) throw RequestFailed({.status = Status(static_cast<std::uint32_t>(count)), .message = {}});
  std::vector<Record> records(static_cast<std::size_t>(count));
  Read(std::as_writable_bytes(std::span(records)));
  return records;
}

}  // namespace zolt
