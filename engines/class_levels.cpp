#include "engines/class_levels.h"

#include <algorithm>

#include "request/tables.h"

namespace zolt {
namespace {

Status CountLevels(RequestContext& ccx, const qjVar& column, std::shared_ptr<const CountedLevels>& levels) {
  GroupBy groupBy;
  Groups<PartPerGroup<RowCount>> found;
  const FormattedColumn asItIs = FormatColumns({&column}, {}, true).front();
  RETURN_IF_FAILED(Agreed(ccx, [&] { return groupBy.Add(ccx, asItIs); }));
  groupBy.keys.front().keepsMissing = true;
  RETURN_IF_FAILED(ScanGroups(ccx, groupBy, PartPerGroup<RowCount>(), found));
  return Agreed(ccx, [&] {
    const auto counted = std::make_shared<CountedLevels>();
    levels = counted;
    return CollectLevels(found, {}, TablesOf(ccx).Limit(), *counted);
  });
}

// Null when other rows are asked about than those that were counted.
std::shared_ptr<const CountedLevels> FindKept(const Work& work, const qjVar& column) {
  const KeptLevels* const kept = work.table->levels.get();
  if (!kept || work.clause || kept->file.lock() != work.file) return nullptr;
  const std::vector<const qjVar*> columns = ColumnsWithLevels(WholeTable(work.table));
  const auto place = std::ranges::find(columns, column.tag, &qjVar::tag) - columns.begin();
  return kept->columns[static_cast<std::size_t>(place)];
}

}  // namespace

Status CollectLevels(const Groups<PartPerGroup<RowCount>>& found, const LevelOrder& order,
                     const MemoryLimit& limit, CountedLevels& levels) {
  const std::size_t count = found.Size();
  if (count == 0) return {};
  const Levels& any = found.partitions.front().keys.Column(0);
  RETURN_IF_FAILED(
      limit.CheckMemLimit(static_cast<double>(count * (sizeof(double) + any.RawLength() + any.Width()))));
  levels.rows.reserve(count);
  levels.values.reserve(count * any.RawLength());
  levels.texts.reserve(count * any.Width());
  for (const GroupPlace group : OrderGroups(found, {{order}})) {
    const Levels& all = found.Keys(group).Column(0);
    levels.Add(found[group].rows, all.Raw(group.number), all.Text(group.number));
  }
  if (levels.texts == levels.values) levels.texts = {};
  return {};
}

Status KeepLevels(RequestContext& ccx, const std::shared_ptr<ServerTable>& table) {
  if (!HasLevels(*table)) return {};
  ccx.work = WholeTable(table);
  const auto kept = std::make_shared<KeptLevels>();
  kept->file = table->file;
  for (const qjVar* const column : ColumnsWithLevels(ccx.work)) {
    RETURN_IF_FAILED(CountLevels(ccx, *column, kept->columns.emplace_back()));
  }
  table->levels = kept;
  return {};
}

Status FindLevels(RequestContext& ccx, const qjVar& column, std::shared_ptr<const CountedLevels>& levels) {
  levels = FindKept(ccx.work, column);
  const bool isKept = ccx.Grid().Maximum(levels == nullptr) == 0;
  return isKept ? Status() : CountLevels(ccx, column, levels);
}

}  // namespace zolt
