#include "engines/recommender/ratings.h"

#include <algorithm>

#include "groups/group_by.h"
#include "groups/key_pairs.h"
#include "runtime/text/strings.h"
#include "tables/table.h"

namespace zolt {
namespace {

constexpr auto kKeepBoth = [](double&, const double&) { return false; };

void CopyKeys(const TextKeys& from, TextKeys& to) {
  for (std::uint32_t i = 0; i < from.Size(); ++i) to.FindOrAdd(from[i]);
}

// All keys of both, in their order.
TextKeys Unite(const TextKeys& a, const TextKeys& b) {
  TextKeys all;
  for (std::uint32_t i = 0, k = 0; i < a.Size() || k < b.Size();) {
    const bool isFirst = k == b.Size() || (i < a.Size() && a[i] < b[k]);
    all.FindOrAdd(isFirst ? a[i++] : b[k++]);
  }
  return all;
}

std::vector<std::uint32_t> FindNumbers(const TextKeys& keys, const TextKeys& all) {
  std::vector<std::uint32_t> numbers(keys.Size());
  for (std::uint32_t i = 0; i < keys.Size(); ++i) numbers[i] = all.Find(keys[i]);
  return numbers;
}

RatingMean MeanOf(std::span<const double> ratings) {
  RatingMean mean;
  double sum = 0;
  for (const double rating : ratings) {
    if (std::isnan(rating)) continue;
    sum += rating;
    ++mean.count;
  }
  if (mean.count > 0) mean.mean = sum / mean.count;
  return mean;
}

// Takes the entries apart, piece by piece; `add(entry, list)` keeps those that are wanted.
template <typename Add>
Status Collect(WorkerPool& pool, const SparseMatrix<double>& byUser, std::vector<std::vector<Rating>>& lists,
               Add add) {
  constexpr std::uint64_t kPieces = 64;
  lists.resize(kPieces);
  return RunJobs(pool, kPieces, byUser.Entries() / 4096 + 1, [&](std::size_t piece) {
    const auto first = static_cast<std::uint32_t>(byUser.Rows() * piece / kPieces);
    const auto end = static_cast<std::uint32_t>(byUser.Rows() * (piece + 1) / kPieces);
    std::vector<Rating>& list = lists[piece];
    for (std::uint32_t user = first; user < end; ++user) {
      const auto [items, values] = byUser[user];
      AskForRoom(list, list.size() + items.size());
      for (std::size_t i = 0; i < items.size(); ++i) add(Rating{user, items[i], values[i]}, list);
    }
    return Status();
  });
}

// Puts the ratings of a table to others, by other numbers of users and items.
Status Collect(WorkerPool& pool, const Ratings& from, const TextKeys& users, const TextKeys& items,
               std::vector<std::vector<Rating>>& lists) {
  const std::vector<std::uint32_t> ofUsers = FindNumbers(from.users, users);
  const std::vector<std::uint32_t> ofItems = FindNumbers(from.items, items);
  return Collect(pool, from.rows.byUser, lists, [&](const Rating& rating, std::vector<Rating>& list) {
    list.push_back({ofUsers[rating.row], ofItems[rating.column], rating.value});
  });
}

}  // namespace

Status RatingRows::OrderRepeated(WorkerPool& pool) {
  struct Repeated {
    bool areSome = false;
    void Add(std::uint32_t, const SparseRow<double>& row) {
      areSome |= std::ranges::adjacent_find(row.columns) != row.columns.end();
    }
    void Merge(const Repeated& other) { areSome |= other.areSome; }
  } repeated;
  RETURN_IF_FAILED(byUser.Run(pool, repeated));
  if (!repeated.areSome) return {};
  const auto valueOf = [](const Rating& rating) {
    return std::isnan(rating.value) ? -std::numeric_limits<double>::infinity() : rating.value;
  };
  std::vector<std::vector<Rating>> lists;
  RETURN_IF_FAILED(Collect(pool, byUser, lists, [&](const Rating& rating, std::vector<Rating>& list) {
    list.push_back(rating);
    for (std::size_t i = list.size() - 1; i > 0; --i) {
      const bool isWorse = CellOf(list[i - 1]) == CellOf(list[i]) && valueOf(list[i - 1]) < valueOf(list[i]);
      if (!isWorse) break;
      std::swap(list[i - 1], list[i]);
    }
  }));
  SparseMatrix<double> ordered;
  RETURN_IF_FAILED(ordered.Make(pool, lists, byUser.Rows(), byUser.Columns(), kKeepBoth));
  byUser = std::move(ordered);
  return {};
}

Status RatingRows::MakeByItem(WorkerPool& pool) {
  std::vector<std::vector<Rating>> lists;
  RETURN_IF_FAILED(Collect(pool, byUser, lists, [](const Rating& rating, std::vector<Rating>& list) {
    list.push_back({rating.column, rating.row, rating.value});
  }));
  return byItem.Make(pool, lists, byUser.Columns(), byUser.Rows(), kKeepBoth);
}

Status RatingRows::Without(WorkerPool& pool, std::span<const Rating> some, RatingRows& left) const {
  std::vector<std::vector<Rating>> lists;
  RETURN_IF_FAILED(Collect(pool, byUser, lists, [&](const Rating& rating, std::vector<Rating>& list) {
    if (!std::ranges::binary_search(some, CellOf(rating), {}, CellOf)) list.push_back(rating);
  }));
  RETURN_IF_FAILED(left.byUser.Make(pool, lists, byUser.Rows(), byUser.Columns(), kKeepBoth));
  const std::vector<Rating> others(some.begin(), some.end());
  RETURN_IF_FAILED(left.heldOut.Make(pool, {&others, 1}, byUser.Rows(), byUser.Columns(), kKeepBoth));
  return left.MakeByItem(pool);
}

Status RatingRows::Mapped(WorkerPool& pool, const std::function<double(const Rating&)>& value,
                          RatingRows& made) const {
  std::vector<std::vector<Rating>> lists;
  RETURN_IF_FAILED(Collect(pool, byUser, lists, [&](const Rating& rating, std::vector<Rating>& list) {
    list.push_back({rating.row, rating.column, value(rating)});
  }));
  RETURN_IF_FAILED(made.byUser.Make(pool, lists, byUser.Rows(), byUser.Columns(), kKeepBoth));
  return made.MakeByItem(pool);
}

Status Ratings::Read(RequestContext& ccx, const Work& work, const RatingColumns& names) {
  GroupBy keys;
  const qjVar *user = nullptr, *item = nullptr, *rating = nullptr;
  const Status status = Agreed(ccx, [&]() -> Status {
    RETURN_IF_FAILED(FindColumn(ccx, work, names.user, user));
    RETURN_IF_FAILED(FindColumn(ccx, work, names.item, item));
    RETURN_IF_FAILED(FindNumericColumn(ccx, work, names.rating, rating));
    keys.options.keepsMissing = true;
    for (const FormattedColumn& column : FormatColumns({user, item}, {}, true)) {
      RETURN_IF_FAILED(keys.AddTexts(ccx, work, column));
    }
    return {};
  });
  RETURN_IF_FAILED(status);
  userNames = {keys.keys[0].width, user->type == qjVar::kNumeric};
  itemNames = {keys.keys[1].width, item->type == qjVar::kNumeric};
  encoding = work.table->encoding;
  KeyPairs<double> pairs(ccx.Workers());
  const PairColumns places{keys.keys[0], keys.keys[1], PlaceOf(*rating)};
  RETURN_IF_FAILED(pairs.Read(ccx, work, places, GroupsAt::General, kKeepBoth));
  return Agreed(ccx, [&]() -> Status {
    if (!ccx.instance.TalksToClients()) return {};
    CopyKeys(pairs.rows->All(), users);
    CopyKeys(pairs.columns->All(), items);
    rows.byUser = std::move(pairs.matrix);
    RETURN_IF_FAILED(rows.OrderRepeated(ccx.Workers()));
    RETURN_IF_FAILED(rows.MakeByItem(ccx.Workers()));
    return Describe(ccx.Workers());
  });
}

Status Ratings::Join(WorkerPool& pool, const Ratings& first, const Ratings& second) {
  users = Unite(first.users, second.users);
  items = Unite(first.items, second.items);
  userNames = {std::max(first.userNames.width, second.userNames.width), first.userNames.areNumbers};
  itemNames = {std::max(first.itemNames.width, second.itemNames.width), first.itemNames.areNumbers};
  encoding = first.encoding;
  std::vector<std::vector<Rating>> lists;
  for (const Ratings* const each : {&first, &second}) {
    RETURN_IF_FAILED(Collect(pool, *each, users, items, lists));
  }
  RETURN_IF_FAILED(rows.byUser.Make(pool, lists, users.Size(), items.Size(), kKeepBoth));
  RETURN_IF_FAILED(rows.OrderRepeated(pool));
  RETURN_IF_FAILED(rows.MakeByItem(pool));
  return Describe(pool);
}

Status Ratings::Choose(WorkerPool& pool, RatingRows some, Ratings& made) const {
  made.users = users;
  made.items = items;
  made.userNames = userNames;
  made.itemNames = itemNames;
  made.encoding = encoding;
  made.rows = std::move(some);
  return made.Describe(pool);
}

Status Ratings::Find(WorkerPool& pool, const Ratings& some, RatingRows& found) const {
  std::vector<std::vector<Rating>> lists;
  RETURN_IF_FAILED(Collect(pool, some, users, items, lists));
  RETURN_IF_FAILED(found.byUser.Make(pool, lists, users.Size(), items.Size(), kKeepBoth));
  return found.MakeByItem(pool);
}

Status Ratings::Describe(WorkerPool& pool) {
  ofUsers.resize(users.Size());
  ofItems.resize(items.Size());
  RETURN_IF_FAILED(rows.byUser.ForEachRow(
      pool, [&](std::uint32_t user, const SparseRow<double>& row) { ofUsers[user] = MeanOf(row.values); }));
  RETURN_IF_FAILED(rows.byItem.ForEachRow(
      pool, [&](std::uint32_t item, const SparseRow<double>& row) { ofItems[item] = MeanOf(row.values); }));
  struct Range {
    double least = std::numeric_limits<double>::infinity(), most = -least;
    void Add(std::uint32_t, const SparseRow<double>& row) {
      for (const double rating : row.values) {  // no missing one
        least = std::min(least, rating);
        most = std::max(most, rating);
      }
    }
    void Merge(const Range& other) {
      least = std::min(least, other.least);
      most = std::max(most, other.most);
    }
  } range;
  RETURN_IF_FAILED(rows.byUser.Run(pool, range));
  if (range.least <= range.most) {
    least = range.least;
    most = range.most;
    largest = std::max(std::abs(least), std::abs(most));
  }
  double sum = 0;
  for (const RatingMean& user : ofUsers) {
    if (user.count == 0) continue;
    ofAll.count += user.count;
    sum += user.count * user.mean;
  }
  ofAll.mean = ofAll.count > 0 ? sum / ofAll.count : 0;
  return {};
}

std::uint32_t Ratings::FindUser(std::string_view name) const {
  std::string key(TrimRight(name));
  const auto [width, areNumbers] = userNames;
  if (key.size() > width) return TextKeys::kNone;  // and not the one whose name is its beginning
  if (areNumbers) key.insert(0, width - key.size(), ' ');
  return users.Find({key});
}

}  // namespace zolt
