#include "request/statistics_tables.h"

#include <malloc.h>
#include <unistd.h>

#include <fstream>
#include <initializer_list>
#include <vector>

#include "host/api/missing.h"
#include "tables/columns/computed.h"

namespace zolt {
namespace {

struct ProcessMemory {
  double all = 0;
  double resident = 0;
};

ProcessMemory ReadProcessMemory() {
  ProcessMemory pages;
  std::ifstream("/proc/self/statm") >> pages.all >> pages.resident;
  const auto pageSize = static_cast<double>(sysconf(_SC_PAGESIZE));
  return {pages.all * pageSize, pages.resident * pageSize};
}

// Rows that take no memory, as they have stayed in the file from which they were loaded.
std::size_t MappedBytes(const TableFile& file) {
  std::size_t bytes = 0;
  for (const TableFile::Place& place : file.Blocks()) {
    if (place.block->stored.IsInFile()) bytes += place.block->stored.size();
  }
  return bytes;
}

// Rows, columns beside them, and the values of computed ones.
double AllocatedBytes(const ServerTable& table) {
  const auto values = table.computed ? table.computed->Latest() : nullptr;
  std::size_t bytes = table.file->StoredBytes() - MappedBytes(*table.file);
  for (const TableFile::Place& place : table.file->Blocks()) bytes += place.block->columns.Bytes();
  return static_cast<double>(bytes + (values ? values->StoredBytes() : 0));
}

void AddProcess(RequestContext& ccx, RowWriter& rows) {
  double ofTables = 0;
  for (const SharedTable& table : TablesOf(ccx).list.All()) ofTables += AllocatedBytes(*table);
  const ProcessMemory memory = ReadProcessMemory();
  const auto heap = mallinfo2();
  rows.Add(ccx.instance.grid.ProcessorName())
      .Add(memory.all)
      .Add(memory.resident)
      .Add(static_cast<double>(heap.uordblks + heap.hblkhd) + ofTables)
      .Add(ofTables);
}

void AddTable(RequestContext& ccx, const SharedTable& table, RowWriter& rows) {
  const TableFile& file = *table->file;
  const auto stored = static_cast<double>(file.StoredBytes());
  rows.Add(ccx.instance.grid.ProcessorName())
      .Add(table->name)
      .Add(stored)
      .Add(static_cast<double>(file.LocalRows()) * static_cast<double>(file.RowLength()))
      .Add(file.IsCompressed() ? stored : kMissing)
      .Add(AllocatedBytes(*table))
      .Add(static_cast<double>(file.LocalRows()))
      .Add(static_cast<double>(table.use_count() - 2))  // without the list and this one
      .Add(static_cast<double>(file.RowLength()))
      .Add(table->computed ? static_cast<double>(table->computed->RowLength()) : 0.0)
      .Add(static_cast<double>(MappedBytes(file)));
}

std::vector<std::byte> MakeRows(RequestContext& ccx, std::string_view name, const RowLayout& layout) {
  RowWriter rows(layout);
  if (name == kMemoryStatistics) {
    AddProcess(ccx, rows);
  } else {
    for (const SharedTable& table : TablesOf(ccx).list.All()) {
      if (!table->isTemporary) AddTable(ccx, table, rows);
    }
  }
  return rows.Take();
}

}  // namespace

RowLayout LayOutStatistics(std::string_view name) {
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
  return layout;
}

SharedTable MakeStatisticsTable(RequestContext& ccx, std::string_view name) {
  const RowLayout layout = LayOutStatistics(name);
  auto table = std::make_shared<ServerTable>(NewTable(ccx.instance, name));
  table->isTemporary = true;
  table->columns = layout.Columns();
  table->file = std::make_shared<TableFile>(layout.RowLength(), TablesOf(ccx).Limit());
  (void)table->file->AddBufToFile(MakeRows(ccx, name, layout));  // none when there is no memory for them
  FinishFile(ccx, *table->file);
  return table;
}

}  // namespace zolt
