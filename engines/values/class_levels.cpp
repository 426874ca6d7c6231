#include "engines/values/class_levels.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "host/api/missing.h"
#include "request/tables.h"

namespace zolt {
namespace {

// Counts the rows of each level of a column. Collective.
Status CountLevels(RequestContext& ccx, const VisibleTable& visible, const qjVar& column,
                   std::shared_ptr<const CountedLevels>& levels) {
  GroupBy groupBy;
  Groups<StatePerGroup<RowCount>> found;
  const FormattedColumn asItIs = FormatColumns({&column}, {}, true).front();
  RETURN_IF_FAILED(Agreed(ccx, [&] { return groupBy.Add(ccx, visible, asItIs); }));
  groupBy.keys.front().keepsMissing = true;
  groupBy.DropTrailingBlanks();
  RETURN_IF_FAILED(ScanGroups(ccx, visible, groupBy, StatePerGroup<RowCount>(), found, GroupsAt::General));
  return Agreed(ccx, [&] {
    const auto counted = std::make_shared<CountedLevels>();
    levels = counted;
    return CollectLevels(found, {}, TablesOf(ccx).Limit(), *counted);
  });
}

// Returns null if the stored levels belong to other rows.
std::shared_ptr<const CountedLevels> FindStored(const VisibleTable& visible, const qjVar& column) {
  const StoredLevels* const stored = visible.table->levels.get();
  if (!stored || visible.clause || stored->file.lock() != visible.file) return nullptr;
  const std::vector<const qjVar*> columns = ColumnsWithLevels(WholeTable(visible.table));
  const auto place = std::ranges::find(columns, column.tag, &qjVar::tag) - columns.begin();
  return stored->columns[static_cast<std::size_t>(place)];
}

}  // namespace

std::string CountedLevels::Pad(const std::string& all, std::size_t level, std::size_t width) const {
  if (ends.empty()) return all.substr(level * width, width);
  std::string text(Trimmed(level));
  text.resize(width, ' ');
  return text;
}

std::string_view CountedLevels::Trimmed(std::size_t level) const {
  const std::size_t width = values.size() / rows.size();
  if (ends.empty()) return TrimRight(std::string_view(values).substr(level * width, width));
  const std::size_t begin = level == 0 ? 0 : ends[level - 1];
  return std::string_view(values).substr(begin, ends[level] - begin);
}

Status CollectLevels(const Groups<StatePerGroup<RowCount>>& found, const LevelOrder& order,
                     const MemoryLimit& limit, CountedLevels& levels) {
  const std::size_t count = found.Size();
  if (count == 0) return {};
  const Levels& any = found.partitions.front().keys.Column(0);
  if (any.Key().KeepsLengths()) {
    for (const GroupPlace group : OrderGroups(found, {{order}})) {
      levels.AddLong(found[group].rows, found.Text(group, 0));
    }
    return {};
  }
  RETURN_IF_FAILED(limit.CheckTemporaryMemory(
      static_cast<double>(count * (sizeof(double) + any.RawLength() + any.Width()))));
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

Status StoreLevels(RequestContext& ccx, const std::shared_ptr<ServerTable>& table) {
  if (!HasLevels(*table)) return {};
  const VisibleTable visible = WholeTable(table);
  const auto stored = std::make_shared<StoredLevels>();
  stored->file = table->file;
  for (const qjVar* const column : ColumnsWithLevels(visible)) {
    RETURN_IF_FAILED(CountLevels(ccx, visible, *column, stored->columns.emplace_back()));
  }
  table->levels = stored;
  return {};
}

bool HasStoredLevels(const FormattedColumn& column) {
  const auto& [variable, format] = column;
  return variable->measure == 1 && format.name == variable->format && format.w == variable->formatW &&
         format.d == variable->formatD;
}

std::shared_ptr<const CountedLevels> FindStoredValues(RequestContext& ccx, const VisibleTable& visible,
                                                      const FormattedColumn& column) {
  if (!HasStoredLevels(column)) return nullptr;
  const std::shared_ptr<const CountedLevels> levels = FindStored(visible, *column.column);
  const bool areValues = levels && levels->texts.empty();
  return ccx.Grid().Minimum(areValues) != 0 ? levels : nullptr;
}

Status FindLevels(RequestContext& ccx, const VisibleTable& visible, const qjVar& column,
                  std::shared_ptr<const CountedLevels>& levels) {
  levels = FindStored(visible, column);
  const bool areStored = ccx.Grid().Maximum(levels == nullptr) == 0;
  return areStored ? Status() : CountLevels(ccx, visible, column, levels);
}

Status ChooseAllRows(RequestContext& ccx, const VisibleTable& visible, VisibleTable& all) {
  all = visible;
  all.file = all.table->file;
  return ChooseRows(ccx, all, {});
}

namespace {

// The order in which clients number levels: by text, or by value for numbers without a format.
std::vector<std::size_t> NumberLevels(const qjVar& column, const CountedLevels& levels) {
  constexpr std::int32_t kWithoutFormat = 0x80;
  std::vector<std::size_t> order(levels.rows.size());
  std::iota(order.begin(), order.end(), std::size_t{0});
  const bool isPlainNumber =
      column.type == qjVar::kNumeric && (column.format.empty() || column.attrC & kWithoutFormat);
  if (!isPlainNumber) return order;
  const auto valueOf = [&](std::size_t level) {
    double value;
    std::memcpy(&value, &levels.values[level * sizeof value], sizeof value);
    return value;
  };
  std::ranges::sort(
      order, [](double a, double b) { return CompareNumbers(a, b) < 0; }, valueOf);
  return order;
}

}  // namespace

Status ListClassLevels(RequestContext& ccx, const VisibleTable& visible, const FormattedColumn& column,
                       bool keepsMissing, LevelList& levels) {
  VisibleTable all;
  GroupBy groupBy;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    const Status status = ChooseAllRows(ccx, visible, all);
    return status.Ok() ? groupBy.Add(ccx, all, column) : status;
  }));
  KeyColumn& key = groupBy.keys.front();
  key.keepsMissing = keepsMissing;
  std::shared_ptr<const CountedLevels> counted;
  RETURN_IF_FAILED(FindLevels(ccx, all, *column.column, counted));
  std::vector<std::byte> saved;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    const Levels none(key);
    for (const std::size_t i : NumberLevels(*column.column, *counted)) {
      Append(saved, std::string_view(counted->Text(i, none.Width())).substr(0, none.IdentityLength()));
      Append(saved, counted->Value(i, none.RawLength()));
    }
    return Status();
  }));
  return ShareLevels(ccx, {&key, 1}, saved, levels);
}

}  // namespace zolt
