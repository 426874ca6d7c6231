// How many rows have each value of a column, as the column or the request shows its values.
#include <algorithm>
#include <cstring>

#include "actions/stats/actions.h"
#include "actions/stats/wire.h"
#include "groups/scan_groups.h"
#include "host/api/missing.h"
#include "request/parameters.h"
#include "request/reply.h"

namespace zolt {
namespace {

struct FrequencyQuestion : QJPLIM_FREQ_PARMS {
  std::vector<FormattedColumn> columns;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_FREQ_PARMS>(*this);
    list.FormattedColumns(columns, varNameChars, formatNameChars, true);
  }
};

struct Frequencies {
  QJPLIM_CLASSINFO record{};
  std::vector<double> counts;
  std::string values, texts;  // of all levels, one after the other

  void Add(double rows, std::string_view value, std::string_view text) {
    counts.push_back(rows);
    values += value;
    texts += text;
  }
};

// Levels follow each other by their texts unless the client asks for something else.
LevelOrder OrderOf(const RequestContext& ccx, const GroupBy& groupBy) {
  LevelOrder order = groupBy.orders.front();
  if (ccx.header.flags & flag::levelsByValue) return order;
  const FormattedColumn& column = groupBy.columns.front();
  const bool isPlainNumber = column.column->type == qjVar::kNumeric && column.format.raw;
  order.byValue = ccx.header.flags2 & flag2::textsByLocale && isPlainNumber;
  return order;
}

// Bins are levels whether they have rows or not, unless the client doesn't want such.
void ListBins(const RequestContext& ccx, const GroupBy& groupBy, const Groups<PartPerGroup<RowCount>>& found,
              Frequencies& frequencies) {
  const KeyColumn& key = groupBy.keys.front();
  std::vector<double> counts(static_cast<std::size_t>(key.bins->count));
  double missing = 0;
  for (const GroupPlace group : OrderGroups(found, groupBy.orders)) {
    const auto& levels = found.Keys(group).Column(0);
    const double bin = levels.Number(found.Keys(group).Level(group.number, 0));
    (IsMissing(bin) ? missing : counts[static_cast<std::size_t>(bin)]) = found[group].rows;
  }
  Levels all(key);
  const auto add = [&](double bin, double rows, double value) {
    const char* const bytes = reinterpret_cast<const char*>(&bin);
    const std::uint32_t level = all.Add(bytes, bytes);
    if (rows == 0 && ccx.header.flags & flag::withoutEmpty) return;
    frequencies.Add(rows, {reinterpret_cast<const char*>(&value), sizeof value}, all.Text(level));
  };
  const bool isDescending = ccx.header.flags & flag::levelsDescending;
  if (missing > 0 && !isDescending) add(kMissing, missing, kMissing);
  for (std::size_t i = 0; i < counts.size(); ++i) {
    const std::size_t bin = isDescending ? counts.size() - 1 - i : i;
    add(static_cast<double>(bin), counts[bin], key.bins->Anchor(static_cast<std::int64_t>(bin)));
  }
  if (missing > 0 && isDescending) add(kMissing, missing, kMissing);
}

// The limits of a request's groups are those of a column's levels.
Status GroupByLevels(RequestContext& ccx, const FormattedColumn& column, GroupBy& groupBy) {
  RETURN_IF_FAILED(ReadGroupBy(ccx, groupBy));
  groupBy.columns.clear();
  groupBy.keys.clear();
  groupBy.orders.clear();
  return groupBy.Add(ccx, column);
}

Status Count(RequestContext& ccx, const FormattedColumn& column, Frequencies& frequencies) {
  GroupBy groupBy;
  Groups<PartPerGroup<RowCount>> found;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return GroupByLevels(ccx, column, groupBy); }));
  groupBy.orders.front() = OrderOf(ccx, groupBy);
  RETURN_IF_FAILED(ScanGroups(ccx, groupBy, PartPerGroup<RowCount>(), found));
  return Agreed(ccx, [&] {
    if (groupBy.keys.front().bins) {
      ListBins(ccx, groupBy, found, frequencies);
    } else {
      for (const GroupPlace group : OrderGroups(found, groupBy.orders)) {
        const GroupKeys& keys = found.Keys(group);
        const std::uint32_t level = keys.Level(group.number, 0);
        frequencies.Add(found[group].rows, keys.Column(0).Raw(level), keys.Column(0).Text(level));
      }
    }
    const std::size_t levels = frequencies.counts.size();
    const auto& [variable, format] = column;
    QJPLIM_CLASSINFO& record = frequencies.record;
    record.nameLength = FillField(record.name, variable->name);
    record.type = variable->type == qjVar::kNumeric;
    record.valueWidth = static_cast<std::int32_t>(variable->length);
    record.textWidth =
        levels > 0 ? static_cast<std::int32_t>(frequencies.texts.size() / levels) : format.width;
    record.levels = static_cast<std::int32_t>(levels);
    return Status();
  });
}

Status CountAll(RequestContext& ccx, Parameters<FrequencyQuestion>& question, std::vector<Frequencies>& all) {
  RETURN_IF_FAILED(question.Read());
  for (const FormattedColumn& column : question.columns) {
    RETURN_IF_FAILED(Count(ccx, column, all.emplace_back()));
  }
  return {};
}

}  // namespace

Status Frequency(RequestContext& ccx) {
  Parameters<FrequencyQuestion> question(ccx);
  std::vector<Frequencies> all;
  const Status status = Answer(ccx, CountAll(ccx, question, all));
  if (status.Failed()) all.clear();
  ccx.client.Write(static_cast<std::int32_t>(all.size()));
  for (const Frequencies& frequencies : all) {
    ccx.client.Write(frequencies.record);
    ccx.client.Write(std::as_bytes(std::span(frequencies.counts)));
    ccx.client.WriteBytes(frequencies.values);
    ccx.client.WriteBytes(frequencies.texts);
  }
  return status;
}

}  // namespace zolt
