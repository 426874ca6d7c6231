#include "engines/new_tables/group_table.h"

#include <algorithm>
#include <cstring>

#include "host/api/missing.h"

namespace zolt {
namespace {

constexpr std::size_t kBufferSize = std::size_t{1} << 20;  // bytes

}  // namespace

RowsByGroup::RowsByGroup(const GroupTable& itsTable, Consumer consumer)
    : table(itsTable), consume(std::move(consumer)), emptyRow(table.layout.RowLength()) {
  for (const qjVar& column : *table.layout.Columns()) {
    const auto field = emptyRow.begin() + column.offset;
    if (column.type == qjVar::kNumeric) {
      std::memcpy(&*field, &kMissing, sizeof kMissing);
    } else {
      std::fill_n(field, column.length, std::byte{' '});
    }
  }
}

std::byte* RowsByGroup::Add(std::uint32_t group, std::size_t count) {
  if (rows.size() >= kBufferSize) Flush();
  const std::size_t before = rows.size();
  for (std::size_t i = 0; i < count; ++i) {
    rows.insert(rows.end(), emptyRow.begin(), emptyRow.end());
    table.WriteGroup(group, rows.data() + rows.size() - emptyRow.size());
  }
  return rows.data() + before;
}

void RowsByGroup::Flush() {
  if (status.Ok() && !rows.empty()) status = consume(rows);
  rows.clear();
}

GroupTable::GroupTable(const GroupBy& itsGroupBy, const GroupKeys& itsGroups)
    : groupBy(itsGroupBy), groups(itsGroups), periodStarts(groupBy.keys.size()) {
  for (const FormattedColumn& each : groupBy.columns) layout.AddRawVar(*each.column, each.format);
}

void GroupTable::FindPeriodStarts(const RequestContext& ccx) {
  if (!IsOurClient(ccx)) return;
  for (std::size_t i = 0; i < periodStarts.size(); ++i) {
    periodStarts[i] = PeriodStart(groupBy.keys[i], groupBy.columns[i], false);
  }
}

void GroupTable::WriteGroup(std::uint32_t group, std::byte* row) const {
  auto column = layout.Columns()->begin();
  for (std::size_t i = 0; i < groupBy.keys.size(); ++i, ++column) {
    const std::string_view value = groups.Column(i).Raw(groups.Level(group, i));
    std::memcpy(row + column->offset, value.data(),
                std::min(value.size(), static_cast<std::size_t>(column->length)));
    periodStarts[i].Replace(row + column->offset, layout.RowLength(), 1);
  }
}

Status GroupTable::Make(RequestContext& ccx, const std::function<void(RowsByGroup&)>& write,
                        TemporaryTable& newTable) {
  FindPeriodStarts(ccx);
  RETURN_IF_FAILED(ShareLayout(ccx, layout));
  // By partition, or to the first worker process.
  const bool isDistributed = ccx.Grid().Size() > 1;
  const auto distribute = [&](RowDistributor& distributor) {
    return Write(write, [&](std::span<const std::byte> rows) { return distributor.Add(rows); });
  };
  return MakeDistributedTable(ccx, layout, PartitionBy(isDistributed ? 0 : groups.Size()), distribute,
                              newTable);
}

Status GroupTable::MakeByOwners(RequestContext& ccx, const std::function<void(RowsByGroup&)>& write,
                                TemporaryTable& newTable) {
  FindPeriodStarts(ccx);
  RETURN_IF_FAILED(AddTempTable(ccx, layout, newTable));
  ServerTable& table = *newTable.table;
  table.partitionBy = PartitionBy(ccx.Grid().Sum(groups.Size()));
  return Agreed(ccx, [&] {
    RETURN_IF_FAILED(
        Write(write, [&](std::span<const std::byte> rows) { return table.file->AddBufToFile(rows); }));
    return table.partitionBy.empty() ? Status() : PartitionTable(ccx, table, false);
  });
}

Status GroupTable::Write(const std::function<void(RowsByGroup&)>& write,
                         RowsByGroup::Consumer consume) const {
  RowsByGroup rows(*this, std::move(consume));
  write(rows);
  rows.Flush();
  return rows.status;
}

Text GroupTable::PartitionBy(std::int64_t count) const {
  Text names;
  for (std::size_t i = 0; i < groupBy.columns.size() && count <= kMostPartitions; ++i) {
    (names += (*layout.Columns())[i].name) += U'\0';
  }
  return names;
}

}  // namespace zolt
