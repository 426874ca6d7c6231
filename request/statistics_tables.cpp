/*
 * Builds tables of memory figures, to which each process contributes rows about itself.
 * LayOutStatistics fixes the columns; MakeRows then fills a RowWriter through AddProcess or
 * AddTable, which must add their values in exactly the order of those columns. The columns about
 * the read replica come last and are left out, in layout and rows alike, if the role is Soloist.
 * The processes of the request have to build such a table together, because the replica's sizes
 * are broadcast before rows are made.
 */
#include "request/statistics_tables.h"

#include <malloc.h>
#include <unistd.h>

#include <fstream>
#include <initializer_list>
#include <map>
#include <string>
#include <vector>

#include "host/api/missing.h"
#include "request/replicas.h"
#include "tables/columns/computed.h"

namespace zolt {
namespace {

// Memory of a process in bytes.
struct ProcessMemory {
  double all = 0;
  double resident = 0;
};

// Returns 0 for a process that has ended.
ProcessMemory ReadProcessMemory(const std::string& process = "self") {
  // The statm file counts pages, so 1000 pages of 4096 bytes become 4096000. If it can't be
  // opened, the extraction fails and both fields keep their initial 0.
  ProcessMemory pages;
  std::ifstream("/proc/" + process + "/statm") >> pages.all >> pages.resident;
  const auto pageSize = static_cast<double>(sysconf(_SC_PAGESIZE));
  return {pages.all * pageSize, pages.resident * pageSize};
}

// Rows that are mapped from the file from which they were loaded, and use no memory of their own.
std::size_t MappedBytes(const TableFile& file) {
  std::size_t bytes = 0;
  for (const TableFile::Place& place : file.Blocks()) {
    if (place.block->stored.IsMapped()) bytes += place.block->stored.size();
  }
  return bytes;
}

// Memory of rows, column copies and computed values.
double AllocatedBytes(const ServerTable& table) {
  const auto values = table.computed ? table.computed->CachedValues() : nullptr;
  // StoredBytes includes mapped rows, so they are taken off first: 100 MB stored with 60 MB mapped
  // leaves 40 MB, to which column copies and cached values are added.
  std::size_t bytes = table.file->StoredBytes() - MappedBytes(*table.file);
  for (const TableFile::Place& place : table.file->Blocks()) bytes += place.block->columns.Bytes();
  bytes += table.file->columns.Bytes();
  return static_cast<double>(bytes + (values ? values->StoredBytes() : 0));
}

// Size of each table in the read replica beside this process. Collective.
std::map<std::string, double> BytesInReplica(RequestContext& ccx) {
  std::vector<ReadReplicas::CopySize> all;
  if (ccx.instance.TalksToClients()) all = ccx.instance.Data<ReadReplicas>().CopySizes();
  // The last process fills the list, the others pass an empty one to receive it. A Soloist comes
  // through here as well, although it adds no replica columns afterwards.
  BroadcastWhole(ccx.Grid(), ccx.Grid().Size() - 1, all);
  std::map<std::string, double> own;
  for (const ReadReplicas::CopySize& copied : all) {
    if (copied.rank == ccx.Grid().Rank()) {
      own.emplace(FieldText(copied.table), static_cast<double>(copied.bytes));
    }
  }
  return own;
}

void AddProcess(RequestContext& ccx, const std::map<std::string, double>& copies, RowWriter& rows) {
  double ofTables = 0;
  // Temporary tables count here but get no row from MakeRows in the other table, so this sum can
  // exceed the total of those rows.
  for (const SharedTable& table : TablesOf(ccx).list.All()) ofTables += AllocatedBytes(*table);
  const ProcessMemory memory = ReadProcessMemory();
  // In these figures, uordblks is heap memory in use and hblkhd is what malloc has mapped
  // separately. The bytes of tables are added on top of both.
  const auto heap = mallinfo2();
  rows.Add(ccx.instance.grid.ProcessorName())
      .Add(memory.all)
      .Add(memory.resident)
      .Add(static_cast<double>(heap.uordblks + heap.hblkhd) + ofTables)
      .Add(ofTables);
  if (ccx.instance.role == Role::Soloist) return;
  double copiedBytes = 0;
  for (const auto& [name, bytes] : copies) copiedBytes += bytes;
  const ProcessMemory replica =
      ReadProcessMemory(std::to_string(ccx.instance.Data<ReadReplicas>().replicaProcess));
  rows.Add(copiedBytes).Add(replica.all).Add(replica.resident);
}

void AddTable(RequestContext& ccx, const SharedTable& table, const std::map<std::string, double>& copies,
              RowWriter& rows) {
  const TableFile& file = *table->file;
  const auto stored = static_cast<double>(file.StoredBytes());
  // The uncompressed size is calculated, not measured: 1000 local rows of 80 bytes give 80000. A
  // table that isn't compressed has a missing CompressedSize, not 0.
  rows.Add(ccx.instance.grid.ProcessorName())
      .Add(table->name)
      .Add(stored)
      .Add(static_cast<double>(file.LocalRows()) * static_cast<double>(file.RowLength()))
      .Add(file.IsCompressed() ? stored : kMissing)
      .Add(AllocatedBytes(*table))
      .Add(static_cast<double>(file.LocalRows()))
      .Add(static_cast<double>(table.use_count() - 2))  // without the references of the list and of this one
      .Add(static_cast<double>(file.RowLength()))
      .Add(table->computed ? static_cast<double>(table->computed->RowLength()) : 0.0)
      .Add(static_cast<double>(MappedBytes(file)));
  if (ccx.instance.role == Role::Soloist) return;
  const auto copied = copies.find(table->name);
  rows.Add(copied == copies.end() ? 0.0 : copied->second);
}

std::vector<std::byte> MakeRows(RequestContext& ccx, std::string_view name, const RowLayout& layout) {
  RowWriter rows(layout);
  const std::map<std::string, double> copies = BytesInReplica(ccx);
  if (name == kMemoryStatistics) {
    AddProcess(ccx, copies, rows);
  } else {
    for (const SharedTable& table : TablesOf(ccx).list.All()) {
      if (!table->isTemporary) AddTable(ccx, table, copies, rows);
    }
  }
  return rows.Take();
}

}  // namespace

RowLayout LayOutStatistics(const InstanceState& instance, std::string_view name) {
  constexpr std::int64_t kHostWidth = 64;
  constexpr std::int64_t kNameWidth = 256;
  const auto addNumbers = [](RowLayout& layout, std::initializer_list<TextView> names) {
    for (const TextView column : names) layout.AddNumVar(column);
  };
  RowLayout layout;
  layout.AddChrVar(U"Hostname", kHostWidth);
  if (name == kMemoryStatistics) {
    addNumbers(layout, {U"VirtualMemory", U"ResidentMemory", U"AllocatedMemory", U"TableAllocatedMemory"});
  } else {
    layout.AddChrVar(U"Tablename", kNameWidth);
    addNumbers(layout,
               {U"InMemorySize", U"UncompressedSize", U"CompressedSize", U"TableAllocatedMemory",
                U"NumberRecords", U"UseCount", U"RecordLength", U"ComputedColLength", U"InMemoryMappedSize"});
  }
  // A row has 5 or 11 values up to here, and 8 or 12 with the replica's. AddProcess and AddTable
  // test the same role, so the three places must change together.
  if (instance.role == Role::Soloist) return layout;
  layout.AddNumVar(U"ChildSMPTableMemory");
  if (name == kMemoryStatistics) addNumbers(layout, {U"ChildSMPVirtualMemory", U"ChildSMPResidentMemory"});
  return layout;
}

SharedTable MakeStatisticsTable(RequestContext& ccx, std::string_view name) {
  const RowLayout layout = LayOutStatistics(ccx.instance, name);
  auto table = std::make_shared<ServerTable>(NewTable(ccx.instance, name));
  table->isTemporary = true;
  table->columns = layout.Columns();
  table->file = std::make_shared<TableFile>(layout.RowLength(), TablesOf(ccx).Limit());
  (void)table->file->AddBufToFile(MakeRows(ccx, name, layout));  // no rows if there is no memory for them
  // Runs even if adding the rows has failed, so that the file is finished in that case, too.
  FinishFile(ccx, *table->file);
  return table;
}

}  // namespace zolt
