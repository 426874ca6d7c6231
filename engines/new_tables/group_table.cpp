#include "engines/new_tables/group_table.h"

#include <algorithm>
#include <cstring>

#include "host/api/missing.h"
#include "runtime/varlist/blob.h"
#include "scan/merge_objects.h"

namespace zolt {
namespace {

constexpr std::size_t kMostRowBytes = std::size_t{1} << 20;  // bytes

// The columns of a table on their way to other processes.
struct SharedLayout {
  RowLayout& layout;

  void Save(std::vector<std::byte>& bytes) const { bytes = zqjvCreateBlobFromVarList(*layout.Columns()); }
  Status Merge(std::span<const std::byte> bytes) {
    const std::optional<qjVarList> columns = zqjvCreateVarListFromBlob(bytes);
    if (!columns) return ZOLT_E_INVALID_OPTION;
    layout = {};
    for (const qjVar& column : *columns) layout.AddVar(column);
    return {};
  }
};

}  // namespace

RowsByGroup::RowsByGroup(const GroupTable& itsTable, RowDealer& itsDealer)
    : table(itsTable), dealer(itsDealer), fresh(table.layout.RowLength()) {
  for (const qjVar& column : *table.layout.Columns()) {
    const auto field = fresh.begin() + column.offset;
    if (column.type == qjVar::kNumeric) {
      std::memcpy(&*field, &kMissing, sizeof kMissing);
    } else {
      std::fill_n(field, column.length, std::byte{' '});
    }
  }
}

std::byte* RowsByGroup::Add(std::uint32_t group, std::size_t count) {
  if (rows.size() >= kMostRowBytes) Deal();
  const std::size_t before = rows.size();
  for (std::size_t i = 0; i < count; ++i) {
    rows.insert(rows.end(), fresh.begin(), fresh.end());
    table.WriteGroup(group, rows.data() + rows.size() - fresh.size());
  }
  return rows.data() + before;
}

void RowsByGroup::Deal() {
  if (status.Ok() && !rows.empty()) status = dealer.Add(rows);
  rows.clear();
}

GroupTable::GroupTable(const GroupBy& itsGroupBy, const GroupKeys& itsGroups)
    : groupBy(itsGroupBy), groups(itsGroups) {
  for (const FormattedColumn& each : groupBy.columns) {
    qjVar column = *each.column;
    column.measure = column.role = 0;
    layout.AddRawVar(column, each.format);
  }
}

void GroupTable::WriteGroup(std::uint32_t group, std::byte* row) const {
  auto column = layout.Columns()->begin();
  for (std::size_t i = 0; i < groupBy.keys.size(); ++i, ++column) {
    const std::string_view value = groups.Column(i).Raw(groups.Level(group, i));
    std::memcpy(row + column->offset, value.data(),
                std::min(value.size(), static_cast<std::size_t>(column->length)));
  }
}

Status GroupTable::Make(RequestContext& ccx, const std::function<void(RowsByGroup&)>& write,
                        TemporaryTable& made) {
  RETURN_IF_FAILED(ShareLayout(ccx, layout));
  Text partitionBy;
  for (const FormattedColumn& column : groupBy.columns) (partitionBy += column.column->name) += U'\0';
  const auto deal = [&](RowDealer& dealer) {
    RowsByGroup rows(*this, dealer);
    write(rows);
    rows.Deal();
    return rows.status;
  };
  return MakeDealtTable(ccx, layout, partitionBy, deal, made);
}

Status ShareLayout(RequestContext& ccx, RowLayout& layout) {
  SharedLayout shared{layout};
  return ShareObject(ccx.Grid(), shared);
}

Status MakeDealtTable(RequestContext& ccx, const RowLayout& layout, TextView partitionBy,
                      const std::function<Status(RowDealer&)>& write, TemporaryTable& made) {
  RETURN_IF_FAILED(AddTempTable(ccx, layout, made));
  ServerTable& table = *made.table;
  table.partitionBy = partitionBy;
  if (!partitionBy.empty()) {
    RETURN_IF_FAILED(Agreed(ccx, [&] { return PartitionKey(table).Check(ccx.journal.get()); }));
  }
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    if (!ccx.instance.TalksToClients()) return TakeDealtRows(ccx.Grid(), *table.file);
    RowDealer dealer(ccx.Grid(), table, {}, RowDealer::Order::Kept);
    return Attempt([&] { return write(dealer); });
  }));
  return partitionBy.empty() ? Status() : Agreed(ccx, [&] { return PartitionTable(ccx, table, false); });
}

}  // namespace zolt
