#include "actions/tables/statistics_tables.h"

#include <malloc.h>
#include <unistd.h>

#include <fstream>
#include <vector>

#include "host/api/missing.h"
#include "tables/columns/computed.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

constexpr std::int64_t kHostWidth = 64;
constexpr std::int64_t kNameWidth = 256;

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

// Rows and the values of computed columns.
double AllocatedBytes(const ServerTable& table) {
  const auto values = table.computed ? table.computed->Latest() : nullptr;
  return static_cast<double>(table.file->StoredBytes() + (values ? values->StoredBytes() : 0));
}

std::vector<std::byte> MemoryRow(RequestContext& ccx, const RowLayout& layout) {
  double ofTables = 0;
  for (const SharedTable& table : TablesOf(ccx).list.All()) ofTables += AllocatedBytes(*table);
  const ProcessMemory memory = ReadProcessMemory();
  const auto heap = mallinfo2();
  return RowWriter(layout)
      .Add(ccx.instance.grid.ProcessorName())
      .Add(memory.all)
      .Add(memory.resident)
      .Add(static_cast<double>(heap.uordblks + heap.hblkhd) + ofTables)
      .Add(ofTables)
      .Take();
}

std::vector<std::byte> TableRow(RequestContext& ccx, const RowLayout& layout, const SharedTable& table) {
  const TableFile& file = *table->file;
  const auto stored = static_cast<double>(file.StoredBytes());
  return RowWriter(layout)
      .Add(ccx.instance.grid.ProcessorName())
      .Add(table->name)
      .Add(stored)
      .Add(static_cast<double>(file.LocalRows()) * static_cast<double>(file.RowLength()))
      .Add(file.IsCompressed() ? stored : kMissing)
      .Add(AllocatedBytes(*table))
      .Add(static_cast<double>(file.LocalRows()))
      .Add(static_cast<double>(table.use_count() - 2))  // without the list and this one
      .Add(static_cast<double>(file.RowLength()))
      .Add(table->computed ? static_cast<double>(table->computed->RowLength()) : 0.0)
      .Add(0.0)  // mapped files
      .Take();
}

RowLayout Layout(bool ofTables) {
  RowLayout layout;
  layout.AddChrVar(U"Hostname", kHostWidth);
  if (!ofTables) {
    for (const TextView name :
         {U"VirtualMemory", U"ResidentMemory", U"AllocatedMemory", U"TableAllocatedMemory"}) {
      layout.AddNumVar(name);
    }
    return layout;
  }
  layout.AddChrVar(U"Tablename", kNameWidth);
  for (const TextView name :
       {U"InMemorySize", U"UncompressedSize", U"CompressedSize", U"TableAllocatedMemory", U"NumberRecords",
        U"UseCount", U"RecordLength", U"ComputedColLength", U"InMemoryMappedSize"}) {
    layout.AddNumVar(name);
  }
  return layout;
}

Status Fill(RequestContext& ccx, const RowLayout& layout, bool ofTables, TableFile& file) {
  if (!ofTables) return file.AddBufToFile(MemoryRow(ccx, layout));
  for (const SharedTable& table : TablesOf(ccx).list.All()) {
    if (!table->isTemporary) RETURN_IF_FAILED(file.AddBufToFile(TableRow(ccx, layout, table)));
  }
  return {};
}

}  // namespace

SharedTable MakeStatisticsTable(RequestContext& ccx, std::string_view name) {
  const bool ofTables = name == kTableStatistics;
  if (!ofTables && name != kMemoryStatistics) return nullptr;
  const RowLayout layout = Layout(ofTables);
  auto table = std::make_shared<ServerTable>(NewTable(ccx.instance, name));
  table->isTemporary = true;
  table->columns = layout.Columns();
  table->file = std::make_shared<TableFile>(layout.RowLength(), TablesOf(ccx).Limit());
  (void)Fill(ccx, layout, ofTables, *table->file);  // rows that there is no memory for are left out
  FinishFile(ccx, *table->file);
  return table;
}

}  // namespace zolt
