// The road between a program and the server that it has started. All that clients may ask goes this way, too,
// without a port:
//
//   const LaunchedServer server({"/usr/bin/mpiexec", "-n", "4", "zoltserver"});
//   server.Road().SendMail(launch::threads, std::int32_t{2});
//   LoadCsv(server.Address(), "sales.csv", "SALES");
//
// The server ends with this object, or when the program ends in any other way.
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

// From any thread.
class MailRoad {
 public:
  explicit MailRoad(Descriptor toServer);

  // Texts go behind their lengths, other words as they are.
  template <typename... Words>
  void SendMail(std::int32_t code, const Words&... words) {
    const std::lock_guard guard(lock);
    Write(code);
    (Write(words), ...);
  }
  template <typename Answer = std::int32_t, typename... Words>
  Answer Ask(std::int32_t code, const Words&... words) {
    const std::lock_guard guard(lock);
    SendMail(code, words...);
    return Read<Answer>();
  }
  // Records behind their number.
  template <typename Record>
  std::vector<Record> AskList(std::int32_t code) {
    const std::lock_guard guard(lock);
    SendMail(code);
    return ReadList<Record>();
  }
  std::vector<JournalLine> AskMessages();  // that nobody has asked for yet
  void Start();                            // throws what keeps the server from it

  // A connection for one request, whose answer is followed by the status with which it has ended.
  std::unique_ptr<QJSocket> Connect();

 private:
  void Write(std::span<const std::byte> words);
  template <WireRecord Word>
  void Write(const Word& word) {
    Write(std::as_bytes(std::span(&word, 1)));
  }
  template <typename Character>
  void Write(std::basic_string_view<Character> text) {
    Write(static_cast<std::int32_t>(text.size()));
    Write(std::as_bytes(std::span(text)));
  }
  void Read(std::span<std::byte> words);
  template <typename Word>
  Word Read() {
    Word word;
    Read(std::as_writable_bytes(std::span(&word, 1)));
    return word;
  }
  template <typename Record>
  std::vector<Record> ReadList();

  std::recursive_mutex lock;  // so that nobody speaks before another one has his answer
  const Descriptor line;
  const std::unique_ptr<QJSocket> channel;  // the same
};

class LaunchedServer {
 public:
  // The first word is the file of a program.
  explicit LaunchedServer(std::vector<std::string> words);

  MailRoad& Road() const { return *road; }
  ServerAddress Address() const { return {.road = road.get()}; }
  // From now on the server has clients at a port, which this returns, and outlives this program.
  std::uint16_t LetServe();

 private:
  std::unique_ptr<QJProgram> program;
  std::unique_ptr<MailRoad> road;  // goes first: then the program ends
};

template <typename Record>
std::vector<Record> MailRoad::ReadList() {
  const auto count = Read<std::int32_t>();  // or a status, which is negative
  if (count < 0) throw RequestFailed({.status = Status(static_cast<std::uint32_t>(count)), .message = {}});
  std::vector<Record> list(static_cast<std::size_t>(count));
  Read(std::as_writable_bytes(std::span(list)));
  return list;
}

}  // namespace zolt
