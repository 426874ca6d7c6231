// The way to the Hadoop file system. Each process that needs it starts a helper program of the installation
// for the time of one task, and speaks with it over its standard input and output:
//
//   command, 4 | what the command takes, with a status of the helper between its steps | what it gives
//
// Integers are little-endian; a text follows its length in bytes.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "host/api/descriptors.h"
#include "host/api/programs.h"
#include "request/request.h"

namespace zolt {

class HadoopChannel {
 public:
  enum class Command : std::int32_t {
    CreateTable = 1,
    FindBlocks = 2,
    DeleteParts = 3,
    DescribeFile = 5,
    DescribeTable = 6,
    JoinParts = 9,
    LinkFiles = 17,  // this and OpenFiles are for the service of a data node
    DescribeHelper = 18,
    OpenFiles = 19,
    CreateText = 20,
  };

  // Starts the helper for this process. The one of the name node is that of the General.
  static Status Open(RequestContext& ccx, std::unique_ptr<HadoopChannel>& channel);
  // To the service of the data node on this machine, which speaks in the same way. Null when there is none.
  static std::unique_ptr<HadoopChannel> OpenService(RequestContext& ccx, std::int32_t port);

  void Begin(Command command) {
    Write(command);
    Write(std::int32_t{4});
  }
  void Write(std::span<const std::byte> data);
  template <typename Number>
  requires std::is_integral_v<Number> || std::is_enum_v<Number>
  void Write(Number number) { Write(std::as_bytes(std::span(&number, 1))); }
  void WriteText(std::string_view text);

  void Flush();  // before somebody else is waited for

  // What doesn't come is 0 or empty, and the channel is lost.
  template <typename Number>
  requires std::is_integral_v<Number> Number Read() {
    Number number = 0;
    Read(std::as_writable_bytes(std::span(&number, 1)));
    return number;
  }
  // Not longer than `most` bytes.
  std::string ReadText(std::int32_t most);
  void Read(std::span<std::byte> target);

  // How the last step went: 0 when it went well. Otherwise the request's journal gets the helper's words,
  // unless nobody wants them.
  enum class Words { Journal, Drop };
  std::int32_t ReadStatus(Words words = Words::Journal);

  uid_t User() const { return UserBehind(stream); }  // for whom the helper or service runs

  // Whether all of it has come and gone.
  Status State() const { return isLost ? ZOLT_E_CLIENT_IO : Status(); }

 private:
  HadoopChannel(RequestContext& request, std::unique_ptr<QJProgram> started)
      : ccx(request), helper(std::move(started)), stream(helper->Stream()) {}
  HadoopChannel(RequestContext& request, std::unique_ptr<QJSocket> connection)
      : ccx(request), service(std::move(connection)), stream(*service) {}

  template <typename Move>
  void Transfer(std::size_t bytes, Move move);

  RequestContext& ccx;
  const std::unique_ptr<QJProgram> helper;
  const std::unique_ptr<QJSocket> service;
  QJSocket& stream;
  std::vector<std::byte> stage;  // to be written
  bool isLost = false;
};

}  // namespace zolt
