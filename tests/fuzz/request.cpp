// Sends arbitrary requests. The server must reply and remain available for the next one.
#include <cstring>

#include "request/wire.h"
#include "tests/fuzz/served.h"

namespace {

using namespace zolt;

// The header fields that announce further data. Fuzzing the whole header would waste most inputs on the other
// fields.
struct Announcement {
  std::int32_t action;
  std::uint32_t flags[2];  // combined by "and", since requests with fewer flags get further
  std::uint32_t flags2[2];
  std::int32_t groupLength;
  std::int32_t secondListLength;
  std::int32_t whereLength;
  std::int32_t formatCatalogLength;
};

QJPLIM_ACTION MakeHeader(const Announcement& announced) {
  QJPLIM_ACTION header{};
  header.action = announced.action;
  header.flags = announced.flags[0] & announced.flags[1];
  header.flags2 = announced.flags2[0] & announced.flags2[1];
  header.groupLength = announced.groupLength;
  header.secondListLength = announced.secondListLength;
  header.whereLength = announced.whereLength;
  header.formatCatalogLength = announced.formatCatalogLength;
  return header;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static FuzzedServer server;
  Announcement announced;
  if (size < sizeof announced) return 0;
  std::memcpy(&announced, data, sizeof announced);
  const QJPLIM_ACTION header = MakeHeader(announced);
  server.Answer(
      {std::as_bytes(std::span(&header, 1)), std::as_bytes(std::span(data, size).subspan(sizeof announced))});
  return 0;
}
