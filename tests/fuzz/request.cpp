// Whatever a client sends, the server answers and is there for the next one.
#include <sys/socket.h>

#include <array>
#include <cstdlib>
#include <cstring>

#include "server/serve.h"
#include "threads/request.h"

namespace {

using namespace zolt;

struct Process {
  Process() {
    instance.log = [](const RequestContext&, Status status, double) {
      // A fault became a status: for a fuzzer it is still one.
      for (const Status fault : {ZOLT_E_EXCEPTION, ZOLT_E_EXCEPTION_1, ZOLT_E_EXCEPTION_2, ZOLT_E_EXCEPTION_3,
                                 ZOLT_E_EXCEPTION_6}) {
        if (status == fault) std::abort();
      }
    };
  }

  std::unique_ptr<QJHandle> host = CreateHostHandle();
  std::unique_ptr<QJGrid> grid = CreateLocalGrid();
  InstanceState instance{*host, *grid, Role::Soloist, {}};
  StatusBlock figures;
  Admission admission{instance.maxConcurrent, figures};
};

// The fields that announce what follows. Fuzzing all of the header would spend most inputs on the others.
struct Announcement {
  std::int32_t action;
  std::uint32_t flags[2];  // what both have: with fewer flags an input gets further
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
  static Process process;
  process.instance.end = {};  // the last input may have stopped the server
  Announcement announced;
  if (size < sizeof announced) return 0;
  std::memcpy(&announced, data, sizeof announced);
  const QJPLIM_ACTION header = MakeHeader(announced);

  int ends[2];
  if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0) std::abort();
  QJSocket client(ends[0]);
  (void)client.WriteAll(std::as_bytes(std::span(&header, 1)));
  (void)client.WriteAll(std::as_bytes(std::span(data, size).subspan(sizeof announced)));
  (void)client.WriteAll(std::array<std::byte, 2048>{});  // completes records that the input only begins
  (void)client.ShutdownWrite();
  Serve(process.instance, process.admission, std::make_shared<QJSocket>(ends[1]));
  return 0;
}
