#include "engines/new_tables/group_table.h"

#include <algorithm>
#include <cstring>

#include "host/api/missing.h"

namespace zolt {
namespace {

constexpr std::size_t kMostRowBytes = std::size_t{1} << 20;  // bytes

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
  for (const FormattedColumn& each : groupBy.columns) layout.AddRawVar(*each.column, each.format);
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
  for (std::size_t i = 0; i < groupBy.columns.size(); ++i) {
    (partitionBy += (*layout.Columns())[i].name) += U'\0';
  }
  const auto deal = [&](RowDealer& dealer) {
    RowsByGroup rows(*this, dealer);
    write(rows);
    rows.Deal();
    return rows.status;
  };
  return MakeDealtTable(ccx, layout, partitionBy, deal, made);
}

}  // namespace zolt
