// Connection to the Hadoop file system. Each process that needs it starts a helper program of the Hadoop
// installation for a single task and exchanges messages over its standard input and output:
//
//     command, 4 | parameters, with a status of the helper between the steps | results
//
// Integers are little-endian; a text is preceded by its length in bytes.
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

// The connection to one helper, or to the data node service.
class HadoopChannel {
 public:
  enum class Command : std::int32_t {
    CreateTable = 1,
    FindBlocks = 2,
    DeleteParts = 3,
    DescribeFile = 5,
    DescribeTable = 6,
    JoinParts = 9,
    LinkFiles = 17,  // this and OpenFiles are commands of the data node service
    DescribeHelper = 18,
    OpenFiles = 19,
    CreateText = 20,
  };

  // Starts the helper for this process. The coordinator gets the one of the name node.
  static Status Open(RequestContext& ccx, std::unique_ptr<HadoopChannel>& channel);
  // Connects to the data node service on this machine, which uses the same protocol. Returns null if there is
  // none.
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

  void Flush();  // before waiting for another connection

  // Returns 0 or an empty text on failure, which also invalidates the channel.
  template <typename Number>
  requires std::is_integral_v<Number> Number Read() {
    Number number = 0;
    Read(std::as_writable_bytes(std::span(&number, 1)));
    return number;
  }
  // Fails for texts longer than `most` bytes.
  std::string ReadText(std::int32_t most);
  void Read(std::span<std::byte> target);

  // Reads the status of the last step; 0 means success. Otherwise the helper's message is added to the
  // journal of the request, unless it is to be dropped.
  enum class MessageUse { Journal, Drop };
  std::int32_t ReadStatus(MessageUse use = MessageUse::Journal);

  uid_t User() const { return PeerUser(stream); }  // the user under whom the helper or service runs

  // Whether all transfers have succeeded.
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
  std::vector<std::byte> writeBuffer;
  bool isLost = false;
};

}  // namespace zolt
