// Whatever a client sends as a table, the server takes it whole or refuses it.
#include <sys/socket.h>

#include <array>
#include <cstdlib>
#include <cstring>

#include "actions/tables/wire.h"
#include "client/connection.h"
#include "runtime/varlist/blob.h"
#include "server/serve.h"
#include "tables/columns/row_layout.h"
#include "threads/tables.h"

namespace {

using namespace zolt;

struct Process {
  Process() {
    instance.log = [](const RequestContext&, Status status, double) {
      for (const Status fault : {ZOLT_E_EXCEPTION, ZOLT_E_EXCEPTION_1, ZOLT_E_EXCEPTION_2, ZOLT_E_EXCEPTION_3,
                                 ZOLT_E_EXCEPTION_6}) {
        if (status == fault) std::abort();
      }
    };
  }

  std::unique_ptr<QJHandle> host = CreateHostHandle();
  std::unique_ptr<QJGrid> grid = CreateLocalGrid();
  InstanceState instance{*host, *grid, Role::Soloist, {.memoryPercent = 100}};
  StatusBlock figures;
  Admission admission{instance.maxConcurrent, figures};
};

// Reads every value of every row, as an action would.
void ReadAll(const ServerTable& table) {
  BlockReader reader;
  unsigned sum = 0;
  for (const TableFile::Place& place : table.file->Blocks()) {
    const std::byte* const rows = reader.ResolveView(*place.block);
    if (!rows) std::abort();
    for (std::int64_t row = 0; row < place.block->rows; ++row) {
      const std::byte* const at = rows + static_cast<std::size_t>(row) * table.file->RowLength();
      for (const qjVar& column : *table.columns) {
        for (std::int64_t i = 0; i < column.length; ++i)
          sum += std::to_integer<unsigned>(at[column.offset + i]);
      }
    }
  }
  asm volatile("" : : "r"(sum));
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static Process process;
  if (size < 1) return 0;
  QJPLIM_ACTION header = MakeHeader(2, "T");
  if (data[0] & 1) header.flags2 |= upload::acknowledge;

  int ends[2];
  if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0) std::abort();
  QJSocket client(ends[0]);
  (void)client.WriteAll(std::as_bytes(std::span(&header, 1)));
  (void)client.WriteAll(std::as_bytes(std::span(&ProtectionEntry::kNoKey, 1)));  // the right to add tables
  (void)client.WriteAll(std::array<std::byte, 4>{});                             // the keys have been kept
  if (data[0] & 2) {  // a sound list of columns, which inputs seldom hold
    RowLayout layout;
    layout.AddNumVar(U"x");
    layout.AddChrVar(U"s", 3);
    const auto list = zqjvCreateBlobFromVarList(*layout.Columns());
    const auto length = static_cast<std::int64_t>(list.size());
    (void)client.WriteAll(std::as_bytes(std::span(&length, 1)));
    (void)client.WriteAll(list);
  }
  (void)client.WriteAll(std::as_bytes(std::span(data, size).subspan(1)));
  (void)client.WriteAll(std::array<std::byte, 2048>{});  // completes what the input only begins
  (void)client.ShutdownWrite();
  Serve(process.instance, process.admission, std::make_shared<QJSocket>(ends[1]));

  TableList& tables = process.instance.Kept<LoadedTables>().list;
  for (const SharedTable& table : tables.All()) {
    ReadAll(*table);
    (void)tables.Remove(*table);
  }
  TableList::Reservation name;
  if (tables.Reserve("T", name).Failed()) std::abort();
  return 0;
}
