// The road between a program and the server that it has started. All that clients may ask goes this way, too,
// without ports, one request after the other:
//
//   const LaunchedServer server({"/usr/bin/mpiexec", "-n", "4", "zoltserver"});
//   server.Road().Tell(launch::threads, std::int32_t{2});
//   LoadCsv(server.Address(), "sales.csv", "SALES");
//
// The server ends with this object, or when the program ends in any other way.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "client/connection.h"
#include "client/launch.h"
#include "host/api/kernel.h"
#include "host/api/programs.h"

namespace zolt {

class MailRoad {
 public:
  explicit MailRoad(std::unique_ptr<QJSocket> toServer) : channel(std::move(toServer)) {}
  ~MailRoad();
  MailRoad(const MailRoad&) = delete;
  MailRoad& operator=(const MailRoad&) = delete;

  // Texts go behind their lengths, other words as they are.
  template <typename... Words>
  void Tell(std::int32_t code, const Words&... words) {
    Begin();
    Write(code);
    (Write(words), ...);
  }
  template <typename Answer = std::int32_t, typename... Words>
  Answer Ask(std::int32_t code, const Words&... words) {
    Tell(code, words...);
    return Read<Answer>();
  }
  // Records behind their number.
  template <typename Record>
  std::vector<Record> AskList(std::int32_t code) {
    Tell(code);
    return ReadList<Record>();
  }
  template <typename Record>
  std::vector<Record> ReadList();          // that follow another answer
  std::vector<JournalLine> AskMessages();  // that nobody has asked for yet

  // A connection for one request; the one before it must be closed.
  std::unique_ptr<QJSocket> Connect();
  // How the latest request ended, once its connection is closed.
  Status LastStatus();

 private:
  void Begin();  // when the channel is free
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

  const std::unique_ptr<QJSocket> channel;
  std::unique_ptr<QJSocket> party;  // on whose behalf the request speaks
  Status last;
  std::jthread request;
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
