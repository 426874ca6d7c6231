// Recommends items to users. All processes take part. If the client names the users, these and their results
// are in the process that talks to the client. Users of a table are distributed evenly over the processes
// with rows, with their results.
#include <map>

#include "actions/recommender/learn.h"
#include "actions/recommender/methods.h"
#include "actions/recommender/steps.h"
#include "actions/recommender/tables.h"
#include "engines/new_tables/dealt_table.h"
#include "engines/new_tables/recode.h"
#include "engines/new_tables/spread.h"
#include "engines/rules/found_itemsets.h"
#include "groups/move_records.h"
#include "request/access.h"
#include "request/grants.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

struct Recommendations {
  SharedKeptMethod method;
  SharedDescriptions described;  // of the items; null: only their names are known
  bool areOfTable = false;
  std::vector<std::string> users;                    // of this process
  std::vector<std::vector<BestItems::Entry>> items;  // by user

  const Ratings& Of() const { return *method->method->ratings; }
  // Unknown users may have longer names than all others.
  std::size_t UserWidth() const {
    std::size_t width = Of().userNames.width;
    for (const std::string& user : users) width = std::max(width, user.size());
    return width;
  }
  // Calls add(user, item, rank, rating) for the recommendations to users in the range.
  template <typename Add>
  void ForEach(std::size_t begin, std::size_t end, Add add) const {
    for (std::size_t user = begin; user < end; ++user) {
      double rank = 0;
      for (const auto& [item, rating] : items[user]) add(users[user], Of().items[item].text, ++rank, rating);
    }
  }
};

// Builds the method if it doesn't exist. This uses all ratings, because the request's clause refers to items.
// Some methods need parameters that the request doesn't contain.
Status ProvideMethod(RequestContext& ccx, const RecommendQuestion& question, const FoundRecommender& found,
                     SharedKeptMethod& method) {
  RETURN_IF_FAILED(FindMethod(ccx, question, found, method));
  if (method) return {};
  const bool needsMore = question.methodKind == MethodKind::Cluster || question.methodKind == MethodKind::Arm;
  if (needsMore) return ReportMissing(ccx, found, question.LabelOf(question.methodKind));
  RETURN_IF_FAILED(CheckIsFree(ccx, question, found));
  std::vector<QJTable> tables;
  RETURN_IF_FAILED(BuildMethod(ccx, question, {}, found, method, tables));
  // Fails without permission, or if another request has been faster. The method can be used anyway.
  (void)KeepMethod(ccx, found, method, Replaces::Nothing);
  return {};
}

// Reads the names of all users in a table.
Status ReadUsers(RequestContext& ccx, std::string_view table, const FoundRecommender& found,
                 Recommendations& wanted) {
  std::string name(table);
  SettleTableName(name, ccx.instance.transcoder.Id());
  Work work;
  RETURN_IF_FAILED(BindNamedTable(ccx, name, work));
  ccx.client.Write(std::int32_t{0});
  RETURN_IF_FAILED(RecodeTable(ccx, *found.known->Encoding(), work));
  const Text& column = found.recommender->columns.user;
  Descriptions all;
  RETURN_IF_FAILED(all.Read(ccx, work, column, Descriptions::None, Descriptions::Everywhere));
  RETURN_IF_FAILED(AtClient(ccx, [&] {
    if (all.Form().IsLike(wanted.Of().userNames)) return Status();
    return ccx.journal->Report(ZOLT_E_VAR_NOT_FOUND, {TextView(column), TextView(work.table->wideName)});
  }));
  wanted.areOfTable = true;
  const Team team(ccx.Workers(), &ccx.Grid());
  return team.Do([&] { return DealNames(team, std::move(all).TakeNames(), wanted.users); });
}

// Each name follows its length. A length of 0 ends the list.
Status HearUsers(RequestContext& ccx, std::size_t longest, std::vector<std::string>& users) {
  constexpr Milliseconds kPatience{3000};
  for (;;) {
    std::int32_t length;
    if (!ccx.client.WaitForWords(kPatience)) return ZOLT_E_CLIENT_IO;
    RETURN_IF_FAILED(ccx.client.Read(length));
    if (length == 0) return {};
    if (length < 0 || std::cmp_greater(length, longest)) return ZOLT_E_CLIENT_IO;
    AskForRoom(users, users.size() + 1);
    if (!ccx.client.WaitForWords(kPatience)) return ZOLT_E_CLIENT_IO;
    RETURN_IF_FAILED(ccx.client.Read(users.emplace_back(), length));
  }
}

Status FindItems(RequestContext& ccx, const RecommendQuestion& question, std::vector<char> isWanted,
                 Recommendations& found) {
  if (question.nRecommend < 0) return ZOLT_E_INVALID_OPTION;
  const std::size_t most = question.nRecommend == 0 ? 10 : static_cast<std::size_t>(question.nRecommend);
  SharedMethod method = found.method->method;
  if (found.method->kind == MethodKind::Arm && question.Has(question.kBasketsByName)) {
    method = ByNamesOfItems(method);
  }
  const Team team(ccx.Workers(), &ccx.Grid());
  return team.Do([&]() -> Status {
    std::vector<std::uint32_t> numbers;
    std::vector<std::string> named;
    for (std::size_t i = 0; !found.areOfTable && i < found.users.size(); ++i)
      named.push_back(found.Of().NameOf(found.users[i]));
    RETURN_IF_FAILED(found.Of().FindUsers(team, found.areOfTable ? found.users : named, numbers));
    RETURN_IF_FAILED(team.Tell(isWanted));
    return Recommend(team, *method, numbers, most, isWanted, found.items);
  });
}

Status FindRecommendations(RequestContext& ccx, const RecommendQuestion& question,
                           const FoundRecommender& recommender, Recommendations& found) {
  if (!recommender.known->Find(KeptTable::Ratings)) {
    return ccx.journal->Report(ZOLT_E_RECOM_NO_RATINGS, {recommender.Name()});
  }
  RETURN_IF_FAILED(ProvideMethod(ccx, question, recommender, found.method));
  found.described = recommender.known->items;
  const std::string_view table = FieldText(question.userTableName);
  if (!table.empty()) RETURN_IF_FAILED(ReadUsers(ccx, table, recommender, found));
  const Status heard = AtClient(ccx, [&]() -> Status {
    RETURN_IF_FAILED(AskForNothing(ccx));
    if (!table.empty()) return {};
    if (question.users.empty()) return HearUsers(ccx, found.Of().userNames.width, found.users);
    found.users = SplitTexts(question.users);
    if (std::cmp_less(question.nUsers, found.users.size())) {
      found.users.resize(static_cast<std::size_t>(std::max(question.nUsers, 0)));
    }
    return {};
  });
  RETURN_IF_FAILED(heard);
  const bool isChosen = !ccx.work.where.empty() || HidesRows(ccx.work);
  TextKeys chosen;
  if (isChosen) RETURN_IF_FAILED(ChooseItems(ccx, recommender, chosen));
  std::vector<char> isWanted;
  for (std::uint32_t i = 0; isChosen && i < found.Of().ItemCount(); ++i) {
    isWanted.push_back(chosen.Find(found.Of().items[i]) != TextKeys::kNone);
  }
  return FindItems(ccx, question, std::move(isWanted), found);
}

// Adds the columns that the table of items has for an item.
template <typename Row>
void AddDescription(const Recommendations& found, std::string_view item, Row& row) {
  const char* const its = found.described->Find(item);
  for (const qjVar& column : *found.described->Table()->columns) {
    if (column.type != qjVar::kNumeric) {
      row.Add(std::string_view(its ? its + column.offset : "",
                               its ? static_cast<std::size_t>(column.length) : 0));
      continue;
    }
    double value = kMissing;
    if (its) std::memcpy(&value, its + column.offset, sizeof value);
    row.Add(value);
  }
}

void AddDescribingColumns(const Recommendations& found, RowLayout& layout) {
  for (const qjVar& column : *found.described->Table()->columns) layout.AddRawVar(column);
}

QJTable RecommendationTable(const FoundRecommender& recommender, const Recommendations& found) {
  QJTable table(U"Recommendation", *found.Of().encoding);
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
Status KeepRecommendations(RequestContext& ccx, const FoundRecommender& recommender, Recommendations& found,
                           TemporaryTable& made) {
  constexpr std::size_t kPieces = 64;
  if (found.described && found.areOfTable) RETURN_IF_FAILED(Descriptions::Share(ccx, found.described));
  RowLayout layout;
  layout.AddChrVar(U"Recommender", std::ssize(recommender.recommender->identity.name));
  layout.AddChrVar(U"User", ccx.Grid().Maximum(static_cast<std::int64_t>(found.UserWidth())));
  if (!found.described) layout.AddChrVar(U"Item", static_cast<std::int64_t>(found.Of().itemNames.width));
  layout.AddNumVar(U"Rank");
  layout.AddNumVar(U"Rating");
  if (found.described) AddDescribingColumns(found, layout);
  const auto write = [&](std::size_t begin, std::size_t end, auto next) {
    found.ForEach(begin, end, [&](std::string_view user, std::string_view item, double rank, double rating) {
      RowWriter& row = next();
      row.Add(recommender.recommender->identity.name).Add(user);
      if (!found.described) row.Add(item);
      row.Add(rank).Add(rating);
      if (found.described) AddDescription(found, item, row);
    });
  };
  const std::size_t users = found.users.size();
  const Text partitionBy = Text(U"User") + U'\0';
  if (found.areOfTable) {
    std::int64_t count = 0;
    const auto writePiece = [&](std::size_t piece, RowWriter* row) {
      std::int64_t rows = 0;
      write(users * piece / kPieces, users * (piece + 1) / kPieces,
            [&]() -> RowWriter& { return ++rows, *row; });
      return rows;
    };
    RETURN_IF_FAILED(ListPieces(ccx, &layout, Pieces::OfEachProcess, kPieces, writePiece, count, made));
    made.table->partitionBy = partitionBy;
    RETURN_IF_FAILED(SpreadPartitions(ccx, *made.table));
  } else {
    const auto writeAll = [&](WrittenRows& rows) {
      write(0, users, [&]() -> RowWriter& { return rows.Next(); });
    };
    RETURN_IF_FAILED(MakeWrittenTable(ccx, layout, partitionBy, writeAll, made));
  }
  const ServerTable& source = *recommender.known->Find(KeptTable::Ratings)->work.table;
  made.table->encoding = source.encoding;
  made.table->formatCatalogs = source.formatCatalogs;
  return {};
}

}  // namespace

Status RecommendItems(RequestContext& ccx) {
  FoundRecommender recommender;
  RETURN_IF_FAILED(FindRecommender(ccx, recommender));
  Parameters<RecommendQuestion> question(ccx);
  Status status = question.Read();
  Recommendations found;
  std::vector<TemporaryTable> kept;
  std::vector<QJTable> tables;
  if (status.Ok()) status = FindRecommendations(ccx, question, recommender, found);
  const bool isKept = WantsTable(ccx);
  if (status.Ok()) {
    status = isKept ? KeepRecommendations(ccx, recommender, found, kept.emplace_back())
                    : GatherRecommendations(ccx, found);
  }
  if (status.Ok()) {
    status = AtClient(ccx, [&] {
      tables.push_back(isKept ? RecommendationDetail(*recommender.recommender, kept[0].table->name)
                              : RecommendationTable(recommender, found));
      return Status();
    });
  }
  return SendTables(ccx, status, tables, question.Has(question.kRowsSeparately), kept);
}

}  // namespace zolt
