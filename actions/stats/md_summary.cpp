// Statistics of the same columns for several groupings of the rows, each with its own clause.
#include <algorithm>

#include "actions/stats/group_summary.h"
#include "actions/stats/wire.h"
#include "host/api/missing.h"
#include "request/grants.h"
#include "request/parameters.h"
#include "request/tables.h"
#include "request/wire.h"
#include "results/groups/smallest_values.h"
#include "tables/rows_to_store.h"

namespace zolt {
namespace {

constexpr std::int32_t kMostSets = 1000;

// One of the requested groupings.
struct GroupBySet {
  QJPLIM_GROUPBY_SET record;
  Text names, formats, where;

  // Returns the text for the log.
  Text Shown() const {
    Text shown;
    AddPart(shown, U" GroupByVarNames=", names);
    AddPart(shown, U" GroupByFormatNames=", formats);
    AddPart(shown, U" WhereClause=", where);
    return shown;
  }
};

struct MDSummaryQuery : QJPLIM_MDSUMMARY_PARMS {
  std::vector<const qjVar*> columns;
  std::vector<GroupBySet> sets;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_MDSUMMARY_PARMS>(*this);
    list.NumericColumns(columns, varNameChars, varNameCount);
    if (!list.Check(setCount >= 0 && setCount <= kMostSets)) return;
    sets.resize(static_cast<std::size_t>(std::max(setCount, 1)));
    list.Together([&] {
      for (std::int32_t i = 0; i < setCount; ++i) {
        GroupBySet& set = sets[static_cast<std::size_t>(i)];
        list.Record(set.record);
        list.Elements(set.names, set.record.varNameChars);
        list.Elements(set.formats, set.record.formatNameChars);
        list.Elements(set.where, set.record.whereChars);
        list.Item("GroupBySet-" + std::to_string(i) + "=", set.Shown());
      }
    });
  }
};

struct MDSummaryResult {
  std::vector<ValueLocation> places;  // must live as long as the groups
  std::vector<GroupSummary> sets;
  TemporaryTable table;
};

// Selects the rows that match both the request's clause and that of the set.
Status ChooseRowsOf(RequestContext& ccx, const GroupBySet& set, VisibleTable& visible) {
  visible = ccx.visible;
  if (set.where.empty()) return {};
  const Status chosen = ChooseRows(ccx, visible, set.where);
  // Columns that the grant may hide have a status of their own.
  if (chosen == ZOLT_E_WHERE_UNKNOWN_VAR && HidesColumns(visible)) return ZOLT_E_WHERE_NOT_BOUND;
  RETURN_IF_FAILED(chosen);
  const Text& requested = ccx.visible.where;
  // Each clause has been compiled separately before, so that neither can change the meaning of the other.
  return requested.empty() ? Status()
                           : ChooseRows(ccx, visible, U"(" + requested + U") AND (" + set.where + U")");
}

Status ReadGroups(RequestContext& ccx, const GroupBySet& set, GroupBy& groupBy) {
  ReadLimits(ccx, groupBy);
  groupBy.options = ReadLevelOptions(ccx.header);
  groupBy.mergeLimit = 0;
  std::vector<const qjVar*> columns;
  RETURN_IF_FAILED(AddColumns(ccx, set.names, columns));
  RETURN_IF_FAILED(KeepNamed(columns, set.record.varNameCount));
  return groupBy.AddAll(ccx, ccx.visible, columns, set.formats);
}

// The keys of all sets without duplicates, with the largest width of their texts.
struct KeyColumns {
  struct Key {
    const FormattedColumn* column;
    std::size_t width;
  };
  std::vector<Key> keys;

  explicit KeyColumns(const std::vector<GroupSummary>& sets) {
    for (const GroupSummary& set : sets) {
      for (std::size_t i = 0; i < set.groupBy.keys.size(); ++i) {
        const std::size_t width = Levels(set.groupBy.keys[i]).Width();
        const FormattedColumn& column = set.groupBy.columns[i];
        const auto known =
            std::ranges::find(keys, column.column, [](const Key& key) { return key.column->column; });
        if (known == keys.end()) {
          keys.push_back({&column, width});
        } else {
          known->width = std::max(known->width, width);
        }
      }
    }
  }

  void AddTo(RowLayout& layout) const {
    NameSet names;
    for (const Key& key : keys) names.insert(key.column->column->name);
    for (const auto& [column, width] : keys) AddKeyColumn(*column, width, names, layout);
  }

  // Writes missing values for keys that the set doesn't group by.
  void Write(const GroupSummary& set, GroupPlace group, RowWriter& row) const {
    for (const Key& key : keys) {
      const auto& groupColumns = set.groupBy.columns;
      const auto found = std::ranges::find(groupColumns, key.column->column, &FormattedColumn::column);
      if (found != groupColumns.end()) {
        AddKey(set.groupBy, set.groups.Keys(group), group.number,
               static_cast<std::size_t>(found - groupColumns.begin()), row);
      } else if (key.column->column->type == qjVar::kCharacter) {
        row.Add("").Add("");
      } else {
        row.Add(kMissing).Add("");
      }
    }
  }
};

Status Tabulate(RequestContext& ccx, const std::vector<const qjVar*>& columns, MDSummaryResult& result) {
  for (GroupSummary& set : result.sets) {
    RETURN_IF_FAILED(ShareSmallestValues(ccx, set.groupBy, GroupsAt::Owners, set.groups));
  }
  const KeyColumns keys(result.sets);
  RowLayout layout;
  keys.AddTo(layout);
  const std::vector<std::string> names = AddNameColumn(ccx, columns, layout);
  AddStatistics(columns, layout);
  RETURN_IF_FAILED(AddTempTable(ccx, layout, result.table));
  return Agreed(ccx, [&]() -> Status {
    TableFile& file = *result.table.table->file;
    for (const GroupSummary& set : result.sets) {
      const std::vector<GroupPlace> order = OrderGroups(set.groups, set.groupBy.orders);
      RowWriter rows(layout);
      for (const GroupPlace group : order) {
        for (std::size_t i = 0; i < columns.size(); ++i) {
          keys.Write(set, group, rows);
          rows.Add(names[i]);
          WriteStatistics(*columns[i], set.groups[group][i], rows);
        }
      }
      const std::vector<std::byte> bytes = rows.Take();
      if (bytes.empty()) continue;
      std::shared_ptr<const FileBlock> block;
      RETURN_IF_FAILED(Store(Pack(bytes, file), file, block));
      file.ShareBlock(std::move(block));
    }
    return {};
  });
}

Status Compute(RequestContext& ccx, Parameters<MDSummaryQuery>& query, MDSummaryResult& result) {
  RETURN_IF_FAILED(query.Read());
  const bool isTable = WantsTable(ccx) && ClientLevel(ccx) >= 2;
  result.places = PlacesOf(query.columns);
  const ColumnsPerGroup<SummaryStats> fresh(result.places);
  std::vector<VisibleTable> visibleTables(query.sets.size());
  std::vector<GroupingQuery<ColumnsPerGroup<SummaryStats>>> groupings;
  result.sets.resize(query.sets.size());
  const auto prepare = [&]() -> Status {
    for (std::size_t i = 0; i < query.sets.size(); ++i) {
      GroupSummary& summary = result.sets[i];
      RETURN_IF_FAILED(ChooseRowsOf(ccx, query.sets[i], visibleTables[i]));
      RETURN_IF_FAILED(ReadGroups(ccx, query.sets[i], summary.groupBy));
      groupings.push_back({&visibleTables[i], &summary.groupBy, &summary.groups});
    }
    return {};
  };
  RETURN_IF_FAILED(Agreed(ccx, prepare));
  RETURN_IF_FAILED(ScanGroupings(ccx,
                                 std::span<const GroupingQuery<ColumnsPerGroup<SummaryStats>>>(groupings),
                                 fresh, isTable ? GroupsAt::Owners : GroupsAt::General));
  if (isTable) return Tabulate(ccx, query.columns, result);
  return Agreed(ccx, [&] {
    const auto most = static_cast<std::size_t>(std::max(ccx.header.resultLimit, 0));
    for (GroupSummary& summary : result.sets) {
      summary.order = OrderGroups(summary.groups, summary.groupBy.orders);
      if (most > 0 && summary.order.size() > most) summary.order.resize(most);
    }
    return Status();
  });
}

}  // namespace

Status MDSummary(RequestContext& ccx) {
  Parameters<MDSummaryQuery> query(ccx);
  MDSummaryResult result;
  Status status = Compute(ccx, query, result);
  if (ReplyWithTable(ccx, status, result.table)) return status;
  if (status.Failed()) result.sets.clear();
  ccx.client.Write(static_cast<std::int32_t>(result.sets.size()));
  for (const GroupSummary& set : result.sets) SendGroupRecords(ccx, query.columns, set);
  return status;
}

}  // namespace zolt
