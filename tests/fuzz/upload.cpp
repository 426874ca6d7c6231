// Uploads arbitrary tables, which the server must accept completely or refuse.
#include <cstdlib>

#include "actions/tables/wire.h"
#include "client/connection.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/tables.h"
#include "request/wire.h"
#include "runtime/varlist/blob.h"
#include "tables/columns/row_layout.h"
#include "tests/fuzz/served.h"

namespace {

using namespace zolt;

// Reads every value of every row, as an action would.
void ReadAll(const ServerTable& table) {
  BlockReader reader;
  unsigned sum = 0;
  for (const TableFile::Place& place : table.file->Blocks()) {
    const std::byte* const rows = reader.ResolveView(*place.block);
    if (!rows) std::abort();
    for (std::int64_t row = 0; row < place.block->rows; ++row) {
      // Rows lie one after another, and column offsets count from the start of a row. With a row
      // length of 11, row 2 starts at byte 22.
      const std::byte* const at = rows + static_cast<std::size_t>(row) * table.file->RowLength();
      for (const qjVar& column : *table.columns) {
        for (std::int64_t i = 0; i < column.length; ++i)
          sum += std::to_integer<unsigned>(at[column.offset + i]);
      }
    }
  }
  // The empty assembler statement takes sum as input, so that the compiler can't drop the reads.
  asm volatile("" : : "r"(sum));
}

// Returns a valid list of columns, preceded by its length, which random inputs rarely contain.
std::vector<std::byte> MakeColumnList() {
  RowLayout layout;
  layout.AddNumVar(U"x");
  layout.AddChrVar(U"s", 3);
  const auto blob = zqjvCreateBlobFromVarList(*layout.Columns());
  // The length goes first, as the eight bytes of a 64-bit integer in the machine's byte order.
  const auto length = static_cast<std::int64_t>(blob.size());
  const auto prefix = std::as_bytes(std::span(&length, 1));
  std::vector<std::byte> list(prefix.begin(), prefix.end());
  list.insert(list.end(), blob.begin(), blob.end());
  return list;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  // The server lives on from input to input, so each run must leave it without tables.
  static FuzzedServer server;
  static const std::vector<std::byte> columnList = MakeColumnList();
  if (size < 1) return 0;
  QJPLIM_ACTION header = MakeHeader(action::addTable, "T");
  // The first byte holds options and isn't sent: bit 0 sets the acknowledge flag and bit 1 puts
  // the valid column list before the rest of the input. With 3 both apply, with 0 the input has to
  // bring its own list.
  if (data[0] & 1) header.flags2 |= upload::acknowledge;

  const std::array<std::byte, 4> keysAreStored{};
  server.Answer({std::as_bytes(std::span(&header, 1)),
                 std::as_bytes(std::span(&ProtectionEntry::kNoKey, 1)),  // the right to add tables
                 keysAreStored, std::span(columnList).first(data[0] & 2 ? columnList.size() : 0),
                 std::as_bytes(std::span(data, size).subspan(1))});

  TableList& tables = server.instance.Data<LoadedTables>().list;
  for (const SharedTable& table : tables.All()) {
    ReadAll(*table);
    (void)tables.Remove(*table);
  }
  TableList::Reservation name;
  // The name must be free again, also after a refused upload, or the next input would meet what
  // this one left behind.
  if (tables.Reserve("T", name).Failed()) std::abort();
  return 0;
}
