#include "actions/recommender/learn.h"

#include <algorithm>
#include <iterator>

#include "engines/new_tables/recode.h"
#include "request/columns.h"
#include "request/flags.h"
#include "request/grants.h"
#include "request/source_keys.h"
#include "request/wire.h"

namespace zolt {
namespace {

constexpr bool kIsStored = true;  // recommenders keep their clauses, which other clients use, too

// Returns the columns that both lists permit. An empty list permits all.
NameSet Intersect(const NameSet& first, const NameSet& second) {
  if (first.empty() || second.empty()) return first.empty() ? second : first;
  NameSet both;
  std::ranges::copy_if(first, std::inserter(both, both.end()),
                       [&](const Text& name) { return second.contains(name); });
  return both.empty() ? NameSet{Text()} : both;
}

// Returns a clause for the rows that match both.
Text Intersect(const Text& first, const Text& second) {
  if (first.empty() || second.empty()) return first + second;
  return U"(" + first + U") AND (" + second + U")";
}

Status CheckForm(RequestContext& ccx, const SourceTable& table, TextView column, const NameForm& form,
                 const NameForm& expected) {
  if (form.IsLike(expected)) return {};
  return ccx.journal->Report(ZOLT_E_VAR_NOT_FOUND, {column, TextView(table.visible.table->wideName)});
}

// For our own client, items and users without a description only lack one.
bool NeedDescriptions(const RequestContext& ccx) { return !IsOurClient(ccx); }

// Only the process that talks to clients has the complete list of items.
Status CheckItems(RequestContext& ccx, const Ratings& rated, const SharedDescriptions& all) {
  if (!all || !NeedDescriptions(ccx)) return {};
  return AtClient(ccx, [&]() -> Status {
    for (std::uint32_t i = 0; i < rated.items.Size(); ++i) {
      if (all->Names().Find(rated.items[i]) == TextKeys::kNone) return ZOLT_E_RECOM_RATED_NOT_FOUND;
    }
    return {};
  });
}

// Each process has the names of its own rows.
Status CheckUsers(RequestContext& ccx, const Ratings& rated, const StoredRecommender::Knowledge& known) {
  if (!known.users || !NeedDescriptions(ccx)) return {};
  const TaskGroup taskGroup(ccx.Threads(), &ccx.Grid());
  std::uint32_t count = 0;
  RETURN_IF_FAILED(
      taskGroup.Do([&] { return CountTogether(taskGroup, rated.users, known.users->Names(), count); }));
  return count == known.userCount ? Status() : ZOLT_E_RECOM_RATED_NOT_FOUND;
}

Status ReadRatings(RequestContext& ccx, const RatingColumns& columns, const SourceTable& table,
                   SharedRatings& ratings) {
  auto ratingsOfTable = std::make_shared<Ratings>();
  RETURN_IF_FAILED(ratingsOfTable->Read(ccx, table.visible, columns));
  if (ratings) {
    RETURN_IF_FAILED(CheckForm(ccx, table, columns.user, ratingsOfTable->userNames, ratings->userNames));
    RETURN_IF_FAILED(CheckForm(ccx, table, columns.item, ratingsOfTable->itemNames, ratings->itemNames));
    const auto both = std::make_shared<Ratings>();
    const TaskGroup taskGroup(ccx.Threads(), &ccx.Grid());
    RETURN_IF_FAILED(taskGroup.Do([&] { return both->Join(taskGroup, *ratings, *ratingsOfTable); }));
    ratingsOfTable = both;
  }
  ratings = std::move(ratingsOfTable);
  return {};
}

Status LearnRatings(RequestContext& ccx, const StoredRecommender& recommender, const SourceTable& table,
                    bool isNew, StoredRecommender::Knowledge& known) {
  if (!isNew) {
    known.ratings = nullptr;
    for (const SourceTable& other : known.tables) {
      if (other.content != table.content) continue;
      RETURN_IF_FAILED(ReadRatings(ccx, recommender.columns, other, known.ratings));
    }
  }
  RETURN_IF_FAILED(ReadRatings(ccx, recommender.columns, table, known.ratings));
  RETURN_IF_FAILED(CheckItems(ccx, *known.ratings, known.items));
  return CheckUsers(ccx, *known.ratings, known);
}

Status LearnNames(RequestContext& ccx, const StoredRecommender& recommender, const SourceTable& table,
                  StoredRecommender::Knowledge& known) {
  const bool isOfItems = table.content == SourceTable::Items;
  const Text& column = isOfItems ? recommender.columns.item : recommender.columns.user;
  const auto names = std::make_shared<Descriptions>();
  if (isOfItems) {
    RETURN_IF_FAILED(names->Read(ccx, table.visible, column, Descriptions::All));
  } else {
    RETURN_IF_FAILED(names->Read(ccx, table.visible, column, Descriptions::None, Descriptions::Everywhere));
    const TaskGroup taskGroup(ccx.Threads(), &ccx.Grid());
    RETURN_IF_FAILED(
        taskGroup.Do([&] { return CountTogether(taskGroup, names->Names(), {}, known.userCount); }));
  }
  (isOfItems ? known.items : known.users) = names;
  if (!known.ratings) return {};
  const Ratings& rated = *known.ratings;
  RETURN_IF_FAILED(
      CheckForm(ccx, table, column, names->Form(), isOfItems ? rated.itemNames : rated.userNames));
  return isOfItems ? CheckItems(ccx, rated, names) : CheckUsers(ccx, rated, known);
}

}  // namespace

NameSet VisibleSourceColumns(const RequestContext& ccx, const RatingColumns& columns,
                             SourceTable::Content content) {
  if (!(ccx.header.flags & flag::isSigned) || content == SourceTable::Items) return {};
  if (content == SourceTable::Users) return {columns.user};
  return {columns.user, columns.item, columns.rating};
}

Status FilterKnownRows(RequestContext& ccx, const Text& where, const NameSet& columns,
                       VisibleTable& visible) {
  const std::shared_ptr<const Grant> known = visible.grant;
  Grant grant = ccx.visible.grant ? *ccx.visible.grant : Grant();
  grant.rowFilter = Intersect(Intersect(known ? known->rowFilter : Text(), visible.where), grant.rowFilter);
  if (known) grant.columns = Intersect(known->columns, grant.columns);
  grant.columns = Intersect(columns, grant.columns);
  visible.grant = std::make_shared<const Grant>(std::move(grant));
  RETURN_IF_FAILED(Agreed(ccx, [&] { return ChooseRows(ccx, visible, where, kIsStored); }));
  visible.grant = known;
  return {};
}

Status LearnTable(RequestContext& ccx, const StoredRecommender& recommender, SourceTable table,
                  StoredRecommender::Knowledge& known) {
  const bool isOfRatings = table.content == SourceTable::Ratings;
  VisibleTable& visible = table.visible;
  if (const SharedPublishedKeys& keys = KeysToRead(*visible.table); keys && ccx.instance.TalksToClients()) {
    table.keys = UsersWithKey(keys).AreAll() ? nullptr : keys;
  }
  if (known.Encoding()) RETURN_IF_FAILED(RecodeTable(ccx, *known.Encoding(), visible));
  // Without keys, whose files belong to the table itself.
  const auto described = std::make_shared<ServerTable>(*visible.table);
  described->keys = described->sources = nullptr;
  if (!recommender.formatCatalog.empty()) {
    std::vector<Text>& catalogs = described->formatCatalogs;
    // Appended to the table's catalogs, so that formats in a row filter keep their meaning.
    catalogs.insert(HidesRows(visible) ? catalogs.end() : catalogs.begin(), recommender.formatCatalog);
  }
  visible.table = described;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    const Text where = isOfRatings ? Intersect(recommender.where, table.where) : table.where;
    return ChooseRows(ccx, visible, where, kIsStored);
  }));
  const auto isReplaced = [&](const SourceTable& other) {
    return other.content == table.content && (!isOfRatings || other.visible.table->name == described->name);
  };
  const bool isNew = std::erase_if(known.tables, isReplaced) == 0;
  RETURN_IF_FAILED(isOfRatings ? LearnRatings(ccx, recommender, table, isNew, known)
                               : LearnNames(ccx, recommender, table, known));
  known.tables.push_back(std::move(table));
  known.sources = nullptr;
  for (const SourceTable& each : known.tables) {
    if (each.keys) known.sources = StricterKeys(ccx, known.sources, each.keys);
  }
  return {};
}

Status ReadRatingsAgain(RequestContext& ccx, const RecommenderHandle& found, const Text& where,
                        const RatingColumns& columns, SharedRatings& some) {
  const NameSet seen = VisibleSourceColumns(ccx, found.recommender->columns);
  some = nullptr;
  for (SourceTable table : found.known->tables) {
    if (table.content != SourceTable::Ratings) continue;
    RETURN_IF_FAILED(FilterKnownRows(ccx, where, seen, table.visible));
    RETURN_IF_FAILED(ReadRatings(ccx, columns, table, some));
  }
  return {};
}

Status ChooseRatings(RequestContext& ccx, const RecommenderHandle& found, const Text& where,
                     RatingRows& chosen) {
  SharedRatings some;
  RETURN_IF_FAILED(ReadRatingsAgain(ccx, found, where, found.recommender->columns, some));
  const TaskGroup taskGroup(ccx.Threads(), &ccx.Grid());
  return taskGroup.Do([&] { return found.known->ratings->Find(taskGroup, *some, chosen); });
}

Status ChooseItems(RequestContext& ccx, const RecommenderHandle& found, TextKeys& chosen) {
  const Text& item = found.recommender->columns.item;
  const bool hasTable = found.known->Find(SourceTable::Items);
  for (SourceTable table : found.known->tables) {
    if (table.content != (hasTable ? SourceTable::Items : SourceTable::Ratings)) continue;
    RETURN_IF_FAILED(
        FilterKnownRows(ccx, ccx.visible.where, hasTable ? NameSet() : NameSet{item}, table.visible));
    Descriptions names;
    RETURN_IF_FAILED(names.Read(ccx, table.visible, item, Descriptions::None));
    for (std::uint32_t i = 0; i < names.Names().Size(); ++i) chosen.FindOrAdd(names.Names()[i]);
  }
  return {};
}

}  // namespace zolt
