// Recommends items to users. All processes take part. If the client names the users, these and their results
// are in the process that talks to the client. Users of a table are distributed evenly over the processes
// with rows, with their results.
#include <map>

#include "actions/recommender/learn.h"
#include "actions/recommender/methods.h"
#include "actions/recommender/steps.h"
#include "actions/recommender/tables.h"
#include "engines/new_tables/recode.h"
#include "engines/new_tables/repartition.h"
#include "engines/new_tables/written_table.h"
#include "engines/rules/frequent_itemsets.h"
#include "request/access.h"
#include "request/grants.h"
#include "runtime/text/strings.h"
#include "sparse/move_records.h"

namespace zolt {
namespace {

// The recommended items of each user.
struct Recommendations {
  SharedStoredMethod method;
  SharedDescriptions described;  // of the items; null: only their names are known
  Text key;                      // the column of their names that our own client gets for all items
  bool areOfTable = false;
  std::vector<std::string> users;                    // of this process
  std::vector<std::vector<BestItems::Entry>> items;  // by user

  const Ratings& Source() const { return *method->method->ratings; }
  // Unknown users may have longer names than all others.
  std::size_t UserWidth() const {
    std::size_t width = Source().userNames.width;
    for (const std::string& user : users) width = std::max(width, user.size());
    return width;
  }
  // Calls add(user, item, rank, rating) for the recommendations to users in the range.
  template <typename Add>
  void ForEach(std::size_t begin, std::size_t end, Add add) const {
    for (std::size_t user = begin; user < end; ++user) {
      double rank = 0;
      for (const BestItems::Entry& each : items[user])
        add(users[user], Source().items[each.item].text, ++rank, each.rating);
    }
  }
};

// Builds the method if it doesn't exist. This uses all ratings, because the request's clause refers to items.
// Some methods need parameters that the request doesn't contain.
Status ProvideMethod(RequestContext& ccx, const RecommendQuery& query, const RecommenderHandle& found,
                     SharedStoredMethod& method) {
  RETURN_IF_FAILED(FindMethod(ccx, query, found, method));
  if (method) return {};
  const bool needsMore = query.methodKind == MethodKind::Cluster || query.methodKind == MethodKind::Arm;
  if (needsMore) return ReportMissing(ccx, found, query.LabelOf(query.methodKind));
  RETURN_IF_FAILED(CheckIsFree(ccx, query, found));
  RecommendQuery wanted = query;
  RETURN_IF_FAILED(AskIfChanger(ccx, found, wanted.isOfChanger));
  std::vector<QJTable> tables;
  RETURN_IF_FAILED(BuildMethod(ccx, wanted, {}, found, method, tables));
  // Fails without permission, or if another request has been faster. The method can be used anyway.
  (void)StoreMethod(ccx, found, method, Replaces::Nothing);
  return {};
}

// Reads the names of all users in a table.
Status ReadUsers(RequestContext& ccx, std::string_view table, const RecommenderHandle& found,
                 Recommendations& wanted) {
  std::string name(table);
  CanonicalizeTableName(name, ccx.instance.transcoder.Id());
  VisibleTable visible;
  RETURN_IF_FAILED(BindNamedTable(ccx, name, visible));
  ccx.client.Write(std::int32_t{0});
  RETURN_IF_FAILED(RecodeTable(ccx, *found.known->Encoding(), visible));
  const Text& column = found.recommender->columns.user;
  Descriptions all;
  RETURN_IF_FAILED(all.Read(ccx, visible, column, Descriptions::None, Descriptions::Everywhere));
  // Numbers are right-aligned in columns whose width depends on how the table was made.
  const NameForm form = all.Form(), expected = wanted.Source().userNames;
  const bool arePlainNumbers =
      IsOurClient(ccx) && form.areNumbers && expected.areNumbers && !form.haveFormat && !expected.haveFormat;
  RETURN_IF_FAILED(AtClient(ccx, [&] {
    if (arePlainNumbers || form.IsLike(expected)) return Status();
    return ccx.journal->Report(ZOLT_E_VAR_NOT_FOUND, {TextView(column), TextView(visible.table->wideName)});
  }));
  wanted.areOfTable = true;
  const TaskGroup taskGroup(ccx.Threads(), &ccx.Grid());
  return taskGroup.Do([&]() -> Status {
    RETURN_IF_FAILED(DistributeNames(taskGroup, std::move(all).TakeNames(), wanted.users));
    for (std::string& user : wanted.users) {
      if (arePlainNumbers) user = wanted.Source().NameOf(TrimBlanks(user));
    }
    return {};
  });
}

// Each name follows its length. A length of 0 ends the list.
Status ReadUserNames(RequestContext& ccx, std::size_t longest, std::vector<std::string>& users) {
  constexpr Milliseconds kMaxWait{3000};
  for (;;) {
    std::int32_t length;
    if (!ccx.client.WaitForInput(kMaxWait)) return ZOLT_E_CLIENT_IO;
    RETURN_IF_FAILED(ccx.client.Read(length));
    if (length == 0) return {};
    if (length < 0 || std::cmp_greater(length, longest)) return ZOLT_E_CLIENT_IO;
    CheckCapacity(users, users.size() + 1);
    if (!ccx.client.WaitForInput(kMaxWait)) return ZOLT_E_CLIENT_IO;
    RETURN_IF_FAILED(ccx.client.Read(users.emplace_back(), length));
  }
}

Status FindItems(RequestContext& ccx, const RecommendQuery& query, std::vector<char> isWanted,
                 Recommendations& found) {
  if (query.nRecommend < 0) return ZOLT_E_INVALID_OPTION;
  const std::size_t most = query.nRecommend == 0 ? 10 : static_cast<std::size_t>(query.nRecommend);
  SharedMethod method = found.method->method;
  if (found.method->kind == MethodKind::Arm && query.Has(query.kBasketsByName)) {
    method = ByNamesOfItems(method);
  }
  const TaskGroup taskGroup(ccx.Threads(), &ccx.Grid());
  return taskGroup.Do([&]() -> Status {
    std::vector<std::uint32_t> numbers;
    std::vector<std::string> named;
    for (std::size_t i = 0; !found.areOfTable && i < found.users.size(); ++i)
      named.push_back(found.Source().NameOf(found.users[i]));
    RETURN_IF_FAILED(found.Source().FindUsers(taskGroup, found.areOfTable ? found.users : named, numbers));
    RETURN_IF_FAILED(taskGroup.Broadcast(isWanted));
    return Recommend(taskGroup, *method, numbers, most, isWanted, found.items, query.MissingPredictions());
  });
}

Status FindRecommendations(RequestContext& ccx, const RecommendQuery& query,
                           const RecommenderHandle& recommender, Recommendations& found) {
  if (!recommender.known->Find(SourceTable::Ratings)) {
    return ccx.journal->Report(ZOLT_E_RECOM_NO_RATINGS, {recommender.Name()});
  }
  RETURN_IF_FAILED(ProvideMethod(ccx, query, recommender, found.method));
  found.described = recommender.known->items;
  if (IsOurClient(ccx)) found.key = recommender.recommender->columns.item;
  const std::string_view table = FieldText(query.userTableName);
  if (!table.empty()) RETURN_IF_FAILED(ReadUsers(ccx, table, recommender, found));
  const Status usersRead = AtClient(ccx, [&]() -> Status {
    RETURN_IF_FAILED(SendEmptyKeyRequest(ccx));
    if (!table.empty()) return {};
    if (query.users.empty()) return ReadUserNames(ccx, found.Source().userNames.width, found.users);
    found.users = SplitTexts(query.users);
    if (std::cmp_less(query.nUsers, found.users.size())) {
      found.users.resize(static_cast<std::size_t>(std::max(query.nUsers, 0)));
    }
    return {};
  });
  RETURN_IF_FAILED(usersRead);
  const bool isChosen = !ccx.visible.where.empty() || HidesRows(ccx.visible);
  TextKeys chosen;
  if (isChosen) RETURN_IF_FAILED(ChooseItems(ccx, recommender, chosen));
  std::vector<char> isWanted;
  for (std::uint32_t i = 0; isChosen && i < found.Source().ItemCount(); ++i) {
    isWanted.push_back(chosen.Find(found.Source().items[i]) != TextKeys::kNone);
  }
  return FindItems(ccx, query, std::move(isWanted), found);
}

// Adds the columns that the table of items has for an item.
template <typename Row>
void AddDescription(const Recommendations& found, std::string_view item, Row& row) {
  const char* const its = found.described->Find(item);
  for (const qjVar& column : *found.described->Table()->columns) {
    const std::string_view name = !its && IsSameName(column.name, found.key) ? item : std::string_view();
    if (column.type != qjVar::kNumeric) {
      row.Add(its ? std::string_view(its + column.offset, static_cast<std::size_t>(column.length)) : name);
      continue;
    }
    double value = TextToNumber(name).value_or(kMissing);
    if (its) std::memcpy(&value, its + column.offset, sizeof value);
    row.Add(value);
  }
}

void AddDescribingColumns(const Recommendations& found, RowLayout& layout) {
  for (qjVar column : *found.described->Table()->columns) {
    if (column.type != qjVar::kNumeric && IsSameName(column.name, found.key)) {
      const auto width = static_cast<std::int64_t>(found.Source().itemNames.width);
      column.length = column.formatWidth = std::max(column.length, width);
    }
    layout.AddRawVar(column);
  }
}

QJTable RecommendationTable(const RecommenderHandle& recommender, const Recommendations& found) {
  QJTable table(U"Recommendation", *found.Source().encoding);
  std::vector<cDesc> columns = {{U"Recommender", CellType::Character},
                                {U"User", CellType::Character},
                                {.name = U"Item", .type = CellType::Character, .isWanted = !found.described},
                                {U"Rank"},
                                {U"Rating"}};
  if (found.described) {
    for (const qjVar& column : *found.described->Table()->columns) {
      const bool isNumber = column.type == qjVar::kNumeric;
      columns.push_back({column.name, isNumber ? CellType::Numeric : CellType::Character});
    }
  }
  table.AddColumns(columns);
  table.BeginRowsWith({Text(recommender.Name())});
  const auto add = [&](std::string_view user, std::string_view item, double rank, double rating) {
    table.Add(user);
    table.Add(item);
    table.Add(rank);
    table.Add(rating);
    if (found.described) AddDescription(found, item, table);
    table.EndRow();
  };
  found.ForEach(0, found.users.size(), add);
  return table;
}

// Gathers the recommendations for the users of a table in the process that talks to the client, ordered by
// name. Collective.
Status GatherRecommendations(RequestContext& ccx, Recommendations& found) {
  if (!found.areOfTable || ccx.Grid().Size() == 1) return {};
  struct Sizes {
    std::size_t name, items;
  };
  std::vector<Sizes> sizes;
  std::vector<char> names;
  std::vector<BestItems::Entry> entries;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    for (std::size_t i = 0; i < found.users.size(); ++i) {
      sizes.push_back({found.users[i].size(), found.items[i].size()});
      names.insert(names.end(), found.users[i].begin(), found.users[i].end());
      entries.insert(entries.end(), found.items[i].begin(), found.items[i].end());
    }
    found.users.clear();
    found.items.clear();
    return Status();
  }));
  RETURN_IF_FAILED(MoveToLast(ccx.Grid(), sizes));
  RETURN_IF_FAILED(MoveToLast(ccx.Grid(), names));
  RETURN_IF_FAILED(MoveToLast(ccx.Grid(), entries));
  return Agreed(ccx, [&] {
    std::map<std::string, std::vector<BestItems::Entry>> byName;
    const char* name = names.data();
    const BestItems::Entry* entry = entries.data();
    for (const Sizes& its : sizes) {
      byName[std::string(name, its.name)].assign(entry, entry + its.items);
      name += its.name;
      entry += its.items;
    }
    for (auto& [user, items] : byName) {
      found.users.push_back(user);
      found.items.push_back(std::move(items));
    }
    return Status();
  });
}

// Stores the recommendations in a temporary table with a partition for each user. Processes write those for
// their own users of a table. Collective.
Status StoreRecommendations(RequestContext& ccx, const RecommenderHandle& recommender, Recommendations& found,
                            TemporaryTable& newTable) {
  constexpr std::size_t kChunks = 64;
  if (found.described && found.areOfTable) RETURN_IF_FAILED(Descriptions::Share(ccx, found.described));
  RowLayout layout;
  layout.AddChrVar(U"Recommender", std::ssize(recommender.recommender->identity.name));
  // Our own client gets numbers, which are sorted and joined like those in the ratings.
  const auto areNumbers = [isOurs = IsOurClient(ccx)](const NameForm& form) {
    return isOurs && form.areNumbers && !form.haveFormat;
  };
  const auto addColumn = [&](TextView name, const NameForm& form, std::int64_t width) {
    areNumbers(form) ? layout.AddNumVar(name) : layout.AddChrVar(name, width);
  };
  const auto addName = [&](RowWriter& row, std::string_view name, const NameForm& form) {
    areNumbers(form) ? row.Add(TextToNumber(name).value_or(kMissing)) : row.Add(name);
  };
  const NameForm &userNames = found.Source().userNames, &itemNames = found.Source().itemNames;
  addColumn(U"User", userNames, ccx.Grid().Maximum(static_cast<std::int64_t>(found.UserWidth())));
  if (!found.described) addColumn(U"Item", itemNames, static_cast<std::int64_t>(itemNames.width));
  layout.AddNumVar(U"Rank");
  layout.AddNumVar(U"Rating");
  if (found.described) AddDescribingColumns(found, layout);
  const auto write = [&](std::size_t begin, std::size_t end, auto next) {
    found.ForEach(begin, end, [&](std::string_view user, std::string_view item, double rank, double rating) {
      RowWriter& row = next();
      row.Add(recommender.recommender->identity.name);
      addName(row, user, userNames);
      if (!found.described) addName(row, item, itemNames);
      row.Add(rank).Add(rating);
      if (found.described) AddDescription(found, item, row);
    });
  };
  const std::size_t users = found.users.size();
  const Text partitionBy = Text(U"User") + U'\0';
  if (found.areOfTable) {
    std::int64_t count = 0;
    const auto writeChunk = [&](std::size_t chunk, RowWriter* row) {
      std::int64_t rows = 0;
      write(users * chunk / kChunks, users * (chunk + 1) / kChunks,
            [&]() -> RowWriter& { return ++rows, *row; });
      return rows;
    };
    RETURN_IF_FAILED(
        WriteTableChunks(ccx, &layout, Chunks::OfEachProcess, kChunks, writeChunk, count, newTable));
    newTable.table->partitionBy = partitionBy;
    RETURN_IF_FAILED(RepartitionTable(ccx, *newTable.table));
  } else {
    const auto writeAll = [&](WrittenRows& rows) {
      write(0, users, [&]() -> RowWriter& { return rows.Next(); });
    };
    RETURN_IF_FAILED(MakeWrittenTable(ccx, layout, partitionBy, writeAll, newTable));
  }
  const ServerTable& source = *recommender.known->Find(SourceTable::Ratings)->visible.table;
  newTable.table->encoding = source.encoding;
  newTable.table->formatCatalogs = source.formatCatalogs;
  return {};
}

}  // namespace

Status RecommendItems(RequestContext& ccx) {
  RecommenderHandle recommender;
  RETURN_IF_FAILED(FindRecommender(ccx, recommender));
  RecommendQuery expected{};
  expected.isOfOtherClient = !IsOurClient(ccx);
  Parameters<RecommendQuery> query(ccx, std::move(expected));
  Status status = query.Read();
  Recommendations found;
  std::vector<TemporaryTable> stored;
  std::vector<QJTable> tables;
  if (status.Ok()) status = FindRecommendations(ccx, query, recommender, found);
  const bool isStored = WantsTable(ccx);
  if (status.Ok()) {
    status = isStored ? StoreRecommendations(ccx, recommender, found, stored.emplace_back())
                      : GatherRecommendations(ccx, found);
  }
  if (status.Ok()) {
    status = AtClient(ccx, [&] {
      tables.push_back(isStored ? RecommendationDetail(*recommender.recommender, stored[0].table->name)
                                : RecommendationTable(recommender, found));
      return Status();
    });
  }
  return SendTables(ccx, status, tables, query.Has(query.kRowsSeparately), stored);
}

}  // namespace zolt
