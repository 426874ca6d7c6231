/*
 * Sets up the grouping of a request, either from the key columns that it specifies or from a table
 * whose rows are groups. In the second case, the table is checked and its criteria are read first;
 * then its groups are scanned, the best are selected, and their keys are converted to the encoding
 * of the request's table and broadcast. An error in the first step returns before the scan starts.
 */
#include "groups/group_selection.h"

#include <algorithm>

#include "groups/selected_group_rows.h"
#include "request/body.h"
#include "scan/merge_objects.h"
#include "tables/table.h"

namespace zolt {
namespace {

// The value columns of a table of groups; each is followed by its text column.
struct ListedColumns {
  std::vector<const qjVar*> keys;
  const qjVar* score = nullptr;
};

// Visits every second column, since the ones between are text columns. With A, its text, _Score_
// and its text, A becomes a key and _Score_ the score. A column with that name that isn't numeric
// counts as a key. The pointers refer to the table's own columns, so they are valid only as long
// as these are.
ListedColumns ColumnsOfGroups(const ServerTable& table) {
  ListedColumns columns;
  for (std::size_t i = 0; i < table.columns->size(); i += 2) {
    const qjVar& column = (*table.columns)[i];
    const bool isScore = column.name == kScoreColumn && column.type == qjVar::kNumeric;
    isScore ? void(columns.score = &column) : columns.keys.push_back(&column);
  }
  return columns;
}

// Only the first further table is considered.
Status FindTable(RequestContext& ccx) {
  const std::string_view name = ccx.body.groups->tableName;
  if (ccx.furtherTables.empty()) return ccx.journal->Report(ZOLT_E_TABLE_NOT_FOUND, {name});
  if (ccx.furtherTables.front().table->isOfGroups) return {};
  return ccx.journal->Report(ZOLT_E_NOT_A_GROUP_TABLE, {name});
}

// An empty text means no bound.
Status ReadKeyBound(std::string_view texts, const GroupBy& groupBy, std::vector<std::string>& key) {
  if (texts.empty()) return {};
  for (const KeyColumn& column : groupBy.keys) {
    const std::size_t end = texts.find('\0');
    // Each key column needs its own terminator, even the last one. On failure, `key` keeps the
    // columns read so far.
    if (end == std::string_view::npos) return ZOLT_E_INVALID_OPTION;
    // Longer texts are cut to the column's width, so the subtraction below can't wrap around.
    std::string text(texts.substr(0, std::min(end, column.width)));
    // Pads to the full width: for width 4, "12" becomes "12  " in a text column, but "  12" in
    // others.
    text.insert(column.place.isText ? text.size() : 0, column.width - text.size(), ' ');
    key.push_back(std::move(text));
    texts.remove_prefix(end + 1);
  }
  return {};
}

// Adds the same columns of the request's table with the formats that they have in the table of groups. They
// count as explicitly specified by the client, so that groups are sorted in the same way.
Status GroupByColumns(RequestContext& ccx, const std::vector<FormattedColumn>& listed, GroupBy& groupBy) {
  for (const auto& [column, format] : listed) {
    const qjVar* mine;
    RETURN_IF_FAILED(FindColumn(ccx, column->name, mine));
    FormatRecord named = format;
    named.raw =
        format.name == U"BEST" && (format.w == 0 || format.w == 12 || DigitsOf(format.d) == Digits::Decimal);
    named.isOwn = false;
    RETURN_IF_FAILED(groupBy.Add(ccx, ccx.visible, {mine, named}));
  }
  return {};
}

// Works with two groupings: `listed` describes the keys in the table of groups and drives the
// scan, while `groupBy` receives the equivalent columns of the request's table.
Status LoadGroupByTable(RequestContext& ccx, const LevelOptions& options, GroupBy& groupBy) {
  GroupBy listed;
  groupBy.options = listed.options = options;
  listed.options.showsDecimals = false;  // the groups are exactly the listed ones
  TopGroupsQuery wanted;
  ScoreRule rule;
  const auto read = [&]() -> Status {
    RETURN_IF_FAILED(FindTable(ccx));
    const VisibleTable& table = ccx.furtherTables.front();
    for (const qjVar& column : *table.table->columns) RETURN_IF_FAILED(CheckVarWithSig(ccx, table, column));
    const ListedColumns columns = ColumnsOfGroups(*table.table);
    groupBy.collator = TextOrder(ccx);
    listed.collator = TextOrder(ccx);
    for (const FormattedColumn& column : FormatColumns(columns.keys, {}, true)) {
      RETURN_IF_FAILED(listed.AddTexts(ccx, table, column));
    }
    // Without a score column, the rule keeps its default.
    if (columns.score) rule = {.value = PlaceOf(*columns.score), .kind = ScoreRule::ByStatistic};
    const auto& [requests, lowerKey, upperKey, name] = *ccx.body.groups;
    RETURN_IF_FAILED(ReadGroupCriteria(
        {requests.lowerScore, requests.upperScore, lowerKey, upperKey, requests.flags, requests.limit},
        listed, wanted));
    return GroupByColumns(ccx, listed.columns, groupBy);
  };
  RETURN_IF_FAILED(Agreed(ccx, read));
  Groups<ScorePerGroup> groups;
  TopGroups best(listed, rule);
  RETURN_IF_FAILED(
      ScanGroups(ccx, ccx.furtherTables.front(), listed, ScorePerGroup(rule), groups, GroupsAt::Owners));
  RETURN_IF_FAILED(SelectTopGroups(ccx, listed, rule, wanted, groups, best));

  std::vector<std::size_t> widths;
  const Transcoder &from = *ccx.furtherTables.front().table->encoding, &to = *ccx.visible.table->encoding;
  // The same key may need another number of bytes in the target encoding, so the widths are
  // computed anew, in key order.
  for (const KeyColumn& key : listed.keys) widths.push_back(to.RoomFor(key.width, from));
  const auto chosen = std::make_shared<SelectedGroups>(widths);
  // The criteria set a limit for only one of the two lists.
  for (const auto* const list : {&best.top, &best.bottom}) {
    for (const std::uint32_t group : *list) chosen->Add(best.found.keys, group, from, to);
  }
  groupBy.chosen = chosen;
  // Must follow GroupByColumns, which adds the keys counted here.
  groupBy.givenKeys = groupBy.keys.size();
  ReadLimits(ccx, groupBy);
  return BroadcastObject(ccx.Grid(), *chosen);
}

}  // namespace

Status ReadGroupCriteria(const GroupCriteria& requests, const GroupBy& groupBy, TopGroupsQuery& wanted) {
  // A limit of 10 with kLargestScores sets `top` to 10 and leaves `bottom` as it was. Zero or a
  // negative limit means the largest 32-bit number.
  const auto has = [&](std::uint32_t flag) { return (requests.flags & flag) != 0; };
  (has(GroupBySpec::kLargestScores) ? wanted.top : wanted.bottom) = static_cast<std::size_t>(
      requests.limit > 0 ? requests.limit : std::numeric_limits<std::int32_t>::max());
  ScoreBounds& bounds = wanted.bounds;
  bounds.lowest = requests.lowerScore;
  bounds.highest = requests.upperScore;
  bounds.withLowest = has(GroupBySpec::kWithLowerScore);
  bounds.withHighest = has(GroupBySpec::kWithUpperScore);
  bounds.withLowestKey = has(GroupBySpec::kWithLowerKey);
  bounds.withHighestKey = has(GroupBySpec::kWithUpperKey);
  // Key texts are parsed whatever the flags say, so a malformed one fails even if its bound isn't
  // requested.
  RETURN_IF_FAILED(ReadKeyBound(requests.lowerKey, groupBy, bounds.lowestKey));
  return ReadKeyBound(requests.upperKey, groupBy, bounds.highestKey);
}

Status SetupGroupBy(RequestContext& ccx, const LevelOptions& options, GroupBy& groupBy) {
  if (SelectsGroups(ccx)) return LoadGroupByTable(ccx, options, groupBy);
  return Agreed(ccx, [&] { return ReadGroupBy(ccx, options, groupBy); });
}

}  // namespace zolt
