#include "actions/recommender/clusters_and_rules.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "actions/recommender/learn.h"
#include "engines/clusters/find_clusters.h"
#include "engines/rules/frequent_itemsets.h"
#include "runtime/text/strings.h"
#include "sparse/move_records.h"

namespace zolt {
namespace {

constexpr TextView kClusterColumn = U"_ClusterID_";

// Uses all columns if the client names none.
Status FindColumns(RequestContext& ccx, const VisibleTable& visible, const Text& key,
                   const RecommendQuery& query, ClusterQuery& clusters) {
  std::vector<const qjVar*> columns;
  RETURN_IF_FAILED(AddColumns(ccx, visible, query.clusterColumns, columns));
  if (query.clusterColumns.empty()) {
    for (const qjVar* const each : AllColumns(visible)) {
      if (!IsSameName(each->name, key)) columns.push_back(each);
    }
  }
  if (columns.empty()) return ccx.journal->Report(ZOLT_E_VAR_NAME_MISSING, {});
  clusters.columns = FormatColumns(columns, query.clusterFormats, true);
  clusters.carried = {key};
  clusters.clusterFlag |= clusters.kMembers | clusters.kCopyColumns;
  clusters.clusterFlag &= ~std::uint32_t{clusters.kScoreCode};
  return clusters.Complete();
}

// Returns the numbers that the ratings have for the names of this process's members.
Status NumberMembers(const TaskGroup& taskGroup, const Ratings& rated, const TextKeys& members, bool ofUsers,
                     std::vector<std::uint32_t>& numbers) {
  std::vector<std::string> names;
  for (std::uint32_t i = 0; i < members.Size(); ++i) {
    ofUsers ? names.push_back(rated.NameOf(members[i].text))
            : numbers.push_back(rated.items.Find({members[i].text}));
  }
  return ofUsers ? rated.FindUsers(taskGroup, names, numbers) : Status();
}

// Returns the clustered columns in the order of the member table, where they follow the name: numbers, which
// it has only once, then texts.
std::vector<const PointColumns::Column*> ColumnsOfMembers(const PointColumns& clustered, const Text& key) {
  std::vector<const PointColumns::Column*> columns;
  for (const PointColumns::Column& each : clustered.Columns()) {
    const Text& name = each.source.column->name;
    const auto isIt = [&](const PointColumns::Column* other) { return other->source.column->name == name; };
    if (!each.levels && name != key && std::ranges::none_of(columns, isIt)) columns.push_back(&each);
  }
  for (const PointColumns::Column& each : clustered.Columns()) {
    if (each.levels) columns.push_back(&each);
  }
  return columns;
}

// Sends the coordinates of members to the processes that need them. Each process has read some rows, which
// contain the name, the coordinates and the cluster number. In the sent rows, the member's number replaces
// its name, and the row's position in the table is appended, because only the first row of each member
// counts.
Status DistributePoints(const TaskGroup& taskGroup, const Ratings& rated, const Descriptions& members,
                        const PointColumns& clustered, SimilarityClusters& alike) {
  const std::vector<const PointColumns::Column*> columns = ColumnsOfMembers(clustered, alike.column);
  std::vector<std::uint32_t> numbers;
  RETURN_IF_FAILED(NumberMembers(taskGroup, rated, members.Names(), alike.ofUsers, numbers));
  std::vector<std::int32_t> offsets;
  for (const qjVar& column : *members.Table()->columns) offsets.push_back(column.offset);
  const std::size_t width = offsets.size() + 1, size = static_cast<std::size_t>(taskGroup.Size()),
                    users = rated.UserCount();
  std::vector<std::vector<double>> rows(alike.ofUsers ? size : 1);
  for (std::uint32_t i = 0; i < numbers.size(); ++i) {
    if (numbers[i] == TextKeys::kNone) continue;
    std::vector<double>& its = rows[alike.ofUsers ? ((numbers[i] + std::size_t{1}) * size - 1) / users : 0];
    CheckCapacity(its, its.size() + width);
    its.push_back(numbers[i]);
    for (std::size_t k = 1; k < offsets.size(); ++k) {
      double& value = its.emplace_back();
      std::memcpy(&value, members.Row(i) + offsets[k], sizeof value);
      if (k <= columns.size()) value = columns[k - 1]->Standardize(value);
    }
    its.push_back(static_cast<double>(members.PlaceOf(i)));
  }
  RETURN_IF_FAILED(taskGroup.Agree());
  if (!taskGroup.IsAlone())
    RETURN_IF_FAILED(alike.ofUsers ? ExchangeLists(*taskGroup.Grid(), rows) : taskGroup.Gather(rows[0]));
  taskGroup.BroadcastPlain(alike.count);
  alike.dimension = width - 3;
  alike.first = alike.ofUsers ? taskGroup.BeginOf(taskGroup.Rank(), users) : 0;
  alike.clusters.assign(
      alike.ofUsers ? taskGroup.BeginOf(taskGroup.Rank() + 1, users) - alike.first : rated.ItemCount(), -1);
  CheckCapacity(alike.points, alike.clusters.size() * alike.dimension);
  alike.points.assign(alike.clusters.size() * alike.dimension, kMissing);
  std::vector<double> firstRows(alike.clusters.size(), std::numeric_limits<double>::infinity());
  for (const std::vector<double>& received : rows) {
    for (const double* row = received.data(); row != received.data() + received.size(); row += width) {
      const std::size_t place = static_cast<std::size_t>(row[0]) - alike.first;
      if (row[width - 1] >= firstRows[place]) continue;
      firstRows[place] = row[width - 1];
      alike.clusters[place] = row[width - 2] >= 0 ? static_cast<std::int32_t>(row[width - 2]) : -1;
      std::copy_n(row + 1, alike.dimension, alike.points.data() + place * alike.dimension);
    }
  }
  return {};
}

// Joins the items of several tables into a temporary one. Its rows are distributed arbitrarily, so it is only
// suitable for a scan.
Status JoinTables(RequestContext& ccx, const RatingColumns& names, const Ratings& all, TemporaryTable& made) {
  constexpr std::uint64_t kChunks = 64;
  RowLayout layout;
  layout.AddChrVar(names.user, static_cast<std::int64_t>(all.userNames.width));
  layout.AddChrVar(names.item, static_cast<std::int64_t>(all.itemNames.width));
  const std::uint64_t users = all.users.Size();
  const auto write = [&](std::size_t chunk, RowWriter* rows) {
    std::int64_t count = 0;
    for (auto user = static_cast<std::uint32_t>(users * chunk / kChunks);
         user < users * (chunk + 1) / kChunks; ++user) {
      for (const std::uint32_t item : all.rows.byUser[user].columns) {
        rows->Add(all.users[user].text).Add(all.items[item].text);
        ++count;
      }
    }
    return count;
  };
  std::int64_t count = 0;
  return WriteTableChunks(ccx, &layout, Chunks::OfEachProcess, kChunks, write, count, made);
}

// Fills in the recommender's defaults. Returns an error for values that have a different meaning in the rules
// action.
Status Normalize(const RecommenderRules& wanted, const RatingColumns& names, RuleQuery& query) {
  constexpr std::uint32_t kKnown = RuleQuery::kFractions | RuleQuery::kItemsetTable | RuleQuery::kRuleTable |
                                   RuleQuery::kSkipMissing | RuleQuery::kRules | RuleQuery::kFittingSupport;
  query.clientLevel = 4;
  query.flags = wanted.flags & kKnown;
  const bool areShares = query.Has(query.kFractions);
  query.minNumItems = 1;
  query.maxNumItems = wanted.maxItems == 0 ? 1 : wanted.maxItems;
  query.minSupport = !IsMissing(wanted.minSupport) ? wanted.minSupport : areShares ? 0.05 : 1;
  query.ruleMinConf = IsMissing(wanted.minConfidence) ? 0.5 : wanted.minConfidence;
  for (double* const unused : {&query.maxSupport, &query.ruleMaxConf, &query.minScore, &query.maxScore,
                               &query.ruleMinScore, &query.ruleMaxScore}) {
    *unused = kMissing;
  }
  query.nBatchNodes = wanted.batchNodes;
  const bool isValid = query.maxNumItems > 0 && query.minSupport > 0 &&
                       !(areShares && query.minSupport > 1) && query.ruleMinConf > 0 &&
                       wanted.batchNodes >= 0;
  if (!isValid) return ZOLT_E_INVALID_ARGUMENT;
  const auto fill = [](QJChar(&field)[36], TextView text) {
    std::ranges::copy(text.substr(0, std::size(field) - 1), field);
  };
  const TextView transaction = FieldText(wanted.transactionColumn);
  fill(query.itemName, names.item);
  fill(query.tranName, transaction.empty() ? TextView(names.user) : transaction);
  return {};
}

}  // namespace

Status ClusterSimilar(RequestContext& ccx, const RecommenderHandle& found, const RecommendQuery& query,
                      const Text& where, FoundClusters& made) {
  const bool ofUsers = query.ClustersUsers();
  const Text& key = ofUsers ? found.recommender->columns.user : found.recommender->columns.item;
  const SourceTable* table = nullptr;
  switch (query.clusterSide) {
    case RecommendParms::kItems: table = found.known->Find(SourceTable::Items); break;
    case RecommendParms::kUsers: table = found.known->Find(SourceTable::Users); break;
    case RecommendParms::kRatingsOfUsers:
    case RecommendParms::kRatingsOfItems: table = found.known->Find(SourceTable::Ratings); break;
    default: return ZOLT_E_INVALID_OPTION;
  }
  if (!table)
    return ccx.journal->Report(ofUsers ? ZOLT_E_RECOM_NO_USERS : ZOLT_E_RECOM_NO_ITEMS, {found.Name()});
  VisibleTable visible = table->visible;
  if (!where.empty()) {
    const NameSet seen = VisibleSourceColumns(ccx, found.recommender->columns, table->content);
    RETURN_IF_FAILED(FilterKnownRows(ccx, where, seen, visible));
  }
  ClusterQuery clusters = query.clusters;
  clusters.standardizesColumns = !query.isOfOtherClient;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return FindColumns(ccx, visible, key, query, clusters); }));
  ClusterResult result;
  RETURN_IF_FAILED(FindClusters(ccx, visible, clusters, result));
  RETURN_IF_FAILED(AtClient(ccx, [&] {
    const bool areSeveral = result.clusters.size() > 1 && result.members.table;
    return areSeveral ? Status() : ccx.journal->Report(ZOLT_E_RECOM_ONE_CLUSTER, {found.Name()});
  }));
  Descriptions members;
  RETURN_IF_FAILED(
      members.Read(ccx, WholeTable(result.members.table), key, Descriptions::All, Descriptions::Everywhere));
  made.alike = {.column = key,
                .ofUsers = ofUsers,
                .byDensity = clusters.method == clusters.kDensity,
                .count = result.clusters.size(),
                .distance = clusters.Kind()};
  const TaskGroup taskGroup(ccx.Threads(), &ccx.Grid());
  RETURN_IF_FAILED(taskGroup.Do([&] {
    return DistributePoints(taskGroup, *found.known->ratings, members, result.columns, made.alike);
  }));
  made.clusters = std::move(result.clusters);
  made.members = std::move(result.members);
  if (!query.Has(query.kClusterTable)) return {};
  made.members.table->partitionBy = Text(kClusterColumn) + U'\0';
  return PartitionTable(ccx, *made.members.table, false);
}

// Checks the column that identifies baskets: all tables of ratings must have it, and the request must have
// access to it.
Status CheckBaskets(RequestContext& ccx, const std::vector<SourceTable>& tables, const NameSet& seen,
                    TextView column) {
  if (!seen.empty() && !seen.contains(Text(column))) {
    return ccx.journal->Report(ZOLT_E_VAR_NOT_GRANTED, {column, TextView(tables[0].visible.table->wideName)});
  }
  for (const SourceTable& table : tables) {
    const auto isIt = [&](const qjVar* each) { return IsSameName(each->name, column); };
    if (table.content == SourceTable::Ratings && std::ranges::none_of(AllColumns(table.visible), isIt)) {
      return ccx.journal->Report(ZOLT_E_VAR_NAME_MISSING, {});
    }
  }
  return {};
}

Status MineItemsets(RequestContext& ccx, const RecommenderHandle& found, const RecommendQuery& query,
                    const Text& where, MinedItemsets& made) {
  RuleQuery mining{};
  RatingColumns names = found.recommender->columns;
  RETURN_IF_FAILED(Normalize(query.itemRules, names, mining));
  const std::vector<SourceTable>& tables = found.known->tables;
  const NameSet seen = VisibleSourceColumns(ccx, found.recommender->columns);
  const TextView column = FieldText(query.itemRules.transactionColumn);
  if (!column.empty()) {
    names.user = column;
    RETURN_IF_FAILED(Agreed(ccx, [&] { return CheckBaskets(ccx, tables, seen, column); }));
  }
  VisibleTable visible = found.known->Find(SourceTable::Ratings)->visible;
  TemporaryTable together;
  if (std::ranges::count(tables, SourceTable::Ratings, &SourceTable::content) > 1) {
    SharedRatings all = found.known->ratings;
    if (!where.empty() || !column.empty()) RETURN_IF_FAILED(ReadRatingsAgain(ccx, found, where, names, all));
    RETURN_IF_FAILED(JoinTables(ccx, names, *all, together));
    visible = WholeTable(together.table);
  } else {
    if (!where.empty()) RETURN_IF_FAILED(FilterKnownRows(ccx, where, seen, visible));
  }
  RowSource rows;
  const Status checked = Agreed(ccx, [&] {
    RETURN_IF_FAILED(mining.Normalize(ccx, visible));
    return OpenVisibleRows(ccx, visible, rows);
  });
  RETURN_IF_FAILED(checked);
  Baskets baskets(ccx.Threads());
  RETURN_IF_FAILED(baskets.Read(ccx.Grid(), rows, mining.columns));
  ResultLimit limit(ccx);
  FrequentItemsets frequent(mining, baskets, limit);
  RuleResult reply;
  RETURN_IF_FAILED(frequent.Find(ccx));
  RETURN_IF_FAILED(frequent.List(ccx, reply));
  if (mining.Has(mining.kRules)) RETURN_IF_FAILED(frequent.ListRules(ccx, reply));
  made.sets = std::move(reply.stored[kItemsets]);
  made.rules = std::move(reply.stored[kRules]);
  return Agreed(ccx, [&] {
    made.known = {.countsWith = baskets.countsWith,
                  .baskets = baskets.count,
                  .itemsets = static_cast<double>(reply.itemsets.count),
                  .rules = static_cast<double>(reply.rules.count),
                  .leastConfidence = query.itemRules.minConfidence};
    made.known.sets = std::move(frequent.sets);
    const TextKeys& all = baskets.items->All();
    for (std::uint32_t i = 0; i < all.Size(); ++i) {
      made.known.items.push_back(found.known->ratings->items.Find({all[i].text}));
    }
    return Status();
  });
}

Status PublishTable(RequestContext& ccx, const RecommenderHandle& found, TextView label, TemporaryTable& made,
                    StoredMethod& method) {
  if (!made.table) return {};
  made.table->keys = found.recommender->identity.keys;
  FinishFile(ccx, *made.table->file);
  PublishTable(ccx, std::move(made.name), made.table);
  return Agreed(ccx, [&] {
    method.tables.push_back(std::make_shared<PublishedTable>(TablesOf(ccx).list, Text(label), made.table));
    return Status();
  });
}

}  // namespace zolt
