#include "engines/recommender/ratings.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <numeric>

#include "groups/group_by.h"
#include "groups/serialization.h"
#include "runtime/process/memory_cache.h"
#include "runtime/text/strings.h"
#include "sparse/key_pairs.h"
#include "sparse/move_records.h"
#include "tables/table.h"

namespace zolt {
namespace {

constexpr auto kKeepBoth = [](double&, const double&) { return false; };

// Merges two sorted lists of keys.
TextKeys Combine(const TextKeys& a, const TextKeys& b) {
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

// Serializes names.
void AppendName(std::vector<std::byte>& message, std::string_view name) {
  CheckCapacity(message, message.size() + sizeof(std::uint32_t) + name.size());
  Append(message, static_cast<std::uint32_t>(name.size()));
  Append(message, name);
}
template <typename Use>
void ForNames(std::span<const std::byte> message, Use use) {
  for (std::uint32_t length; TakeValue(message, length) && length <= message.size();) {
    use(std::string_view(reinterpret_cast<const char*>(TakeBytes(message, length).data()), length));
  }
}

// Some users of this process, optionally with their ratings.
struct UserBatch {
  const TextKeys* names;
  const SparseMatrix<double>* rows = nullptr;
};

// Numbers the users of two distributed lists together.
struct UnitedUsers {
  TextKeys users;  // of this process
  DistributedNumbers distributed;
  std::array<std::vector<std::uint32_t>, 2> numbers;  // of the users in each list

  Status Find(const TaskGroup& taskGroup, const std::array<UserBatch, 2>& lists) {
    if (taskGroup.IsAlone()) {
      users = Combine(*lists[0].names, *lists[1].names);
      distributed = {{users.Size()}, 0};
      for (std::size_t i = 0; i < lists.size(); ++i) numbers[i] = FindNumbers(*lists[i].names, users);
      return {};
    }
    SharedKeys keys(taskGroup.Threads());
    AreaVector<std::uint32_t> ratings;  // number of ratings by user
    RETURN_IF_FAILED(taskGroup.Threads().Run(1, [&](PoolThread& thread) {
      PackedKeys& all = keys.ListOf(thread);
      for (std::size_t i = 0; i < lists.size(); ++i) {
        const auto [names, rows] = lists[i];
        for (std::uint32_t user = 0; user < names->Size(); ++user) {
          numbers[i].push_back(all.Add((*names)[user]));
          ratings.push_back(rows ? static_cast<std::uint32_t>((*rows)[user].columns.size()) : 0);
        }
      }
      return Status();
    }));
    RETURN_IF_FAILED(taskGroup.Agree());
    RETURN_IF_FAILED(keys.Distribute(*taskGroup.Grid(), {&ratings, 1}, KeyOwners::All));
    for (std::vector<std::uint32_t>& its : numbers) {
      for (std::uint32_t& number : its) number = keys.NumbersOf(0)[number];
    }
    users = keys.TakeAll();
    distributed = keys.Distributed();
    return {};
  }
};

// Appends the ratings of a table with new user and item numbers.
Status Collect(ThreadPool& pool, const Ratings& from, std::span<const std::uint32_t> ofUsers,
               const TextKeys& allItems, std::vector<std::vector<Rating>>& lists) {
  const std::vector<std::uint32_t> ofItems = FindNumbers(from.items, allItems);
  const SparseMatrix<double>& byUser = from.rows.byUser;
  const std::vector<std::uint32_t> cuts = byUser.Cut();
  const std::size_t before = lists.size(), chunks = cuts.size() - 1;
  lists.resize(before + chunks);
  return RunJobs(pool, chunks, chunks, [&](std::size_t chunk) {
    std::vector<Rating>& list = lists[before + chunk];
    const std::size_t count = byUser.BeginOf(cuts[chunk + 1]) - byUser.BeginOf(cuts[chunk]);
    CheckInterruption(count * sizeof(Rating));
    list.reserve(count);
    for (std::uint32_t user = cuts[chunk]; user < cuts[chunk + 1]; ++user) {
      const auto [items, values] = byUser[user];
      for (std::size_t i = 0; i < items.size(); ++i)
        list.push_back({ofUsers[user], ofItems[items[i]], values[i]});
    }
    return Status();
  });
}

// Returns the weighted median of the items' means.
double FindUsualMean(std::span<const RatingMean> ofItems) {
  std::vector<RatingMean> ascending;
  std::ranges::copy_if(ofItems, std::back_inserter(ascending),
                       [](const RatingMean& its) { return !std::isnan(its.mean); });
  std::ranges::sort(ascending, {}, &RatingMean::mean);
  double all = 0, some = 0;
  for (const RatingMean& its : ascending) all += its.Weight();
  for (const RatingMean& its : ascending) {
    if (2 * (some += its.Weight()) >= all) return its.mean;
  }
  return 0;
}

// Sends ratings to the processes of their users.
Status Distribute(const TaskGroup& taskGroup, const DistributedNumbers& users, std::uint32_t items,
                  const std::vector<std::vector<Rating>>& lists, RatingRows& made) {
  made.first = users.First();
  const std::uint32_t count = users.ends[users.own] - made.first;
  if (taskGroup.IsAlone()) return made.byUser.Make(taskGroup.Threads(), lists, count, items, kKeepBoth);
  RETURN_IF_FAILED(taskGroup.Agree());
  const auto forEachRating = [&](auto see) {
    for (const std::vector<Rating>& list : lists) {
      for (const Rating& rating : list) see(rating.row, 1);
    }
  };
  EntriesInRanges<double> ratings(count);
  RETURN_IF_FAILED(SortAtOwners(*taskGroup.Grid(), lists, users, forEachRating, made.first, ratings));
  return Agreed(*taskGroup.Grid(),
                [&] { return made.byUser.Make(taskGroup.Threads(), ratings, items, kKeepBoth); });
}

// Sends ratings to the processes of their items, in batches of users. Users are ordered by process, so what a
// process sends is contiguous in the result.
class RatingsByItem {
 public:
  RatingsByItem(const TaskGroup& itsTaskGroup, const RatingRows& itsRows)
      : taskGroup(itsTaskGroup), rows(itsRows) {
    for (std::uint32_t item = 0; item < byUser.Columns(); ++item) {
      owners.push_back(LocalItems::OwnerOf(item, static_cast<std::uint32_t>(size)));
    }
  }

  Status Collect(const DistributedNumbers& users, const std::function<double(const Rating&)>& value,
                 SparseMatrix<double>& made) {
    RETURN_IF_FAILED(MakeRoom(users, made));
    for (std::size_t turn = 0; turn < kTurns; ++turn) {
      SortByProcess(FirstOf(turn, byUser.Rows()), FirstOf(turn + 1, byUser.Rows()), value);
      std::vector<Communicator::Bytes> out(2 * size);
      std::vector<Communicator::Room> in(2 * size);
      for (std::size_t i = 0; i < size; ++i) {
        const std::uint32_t first = i == 0 ? 0 : users.ends[i - 1], count = users.ends[i] - first;
        const std::size_t begin = made.BeginOf(first + FirstOf(turn, count));
        const std::size_t length = made.BeginOf(first + FirstOf(turn + 1, count)) - begin;
        out[i] = std::as_bytes(std::span(outgoing[i].items));
        out[size + i] = std::as_bytes(std::span(outgoing[i].values));
        in[i] = std::as_writable_bytes(room.columns.subspan(begin, length));
        in[size + i] = std::as_writable_bytes(room.values.subspan(begin, length));
      }
      RETURN_IF_FAILED(taskGroup.Exchange(out, in));
    }
    return {};
  }

 private:
  static constexpr std::size_t kTurns = 16;
  // The ratings that are sent to one process.
  struct OutgoingRatings {
    std::vector<std::uint32_t> items;
    std::vector<double> values;
  };

  static std::uint32_t FirstOf(std::size_t turn, std::uint32_t users) {
    return static_cast<std::uint32_t>(users * turn / kTurns);
  }

  Status MakeRoom(const DistributedNumbers& users, SparseMatrix<double>& made) {
    CheckInterruption(std::size_t{byUser.Rows()} * size * sizeof(std::uint32_t));
    std::vector<std::vector<std::uint32_t>> lengths(size, std::vector<std::uint32_t>(byUser.Rows()));
    for (std::uint32_t row = 0; row < byUser.Rows(); ++row) {
      for (const std::uint32_t item : byUser[row].columns) ++lengths[owners[item]][row];
    }
    RETURN_IF_FAILED(taskGroup.Agree());
    RETURN_IF_FAILED(ExchangeLists(*taskGroup.Grid(), lengths));
    AreaVector<std::size_t> begins{0};
    ReserveMemory(begins, std::size_t{users.Total()} + 1);
    for (const std::vector<std::uint32_t>& its : lengths) {
      for (const std::uint32_t length : its) begins.push_back(begins.back() + length);
    }
    room = made.Shape(std::move(begins), byUser.Columns());
    return {};
  }

  void SortByProcess(std::uint32_t begin, std::uint32_t end,
                     const std::function<double(const Rating&)>& value) {
    CheckInterruption((byUser.BeginOf(end) - byUser.BeginOf(begin)) * sizeof(Rating));
    for (OutgoingRatings& its : outgoing) its.items.clear(), its.values.clear();
    for (std::uint32_t row = begin; row < end; ++row) {
      const auto [items, values] = byUser[row];
      for (std::size_t i = 0; i < items.size(); ++i) {
        OutgoingRatings& its = outgoing[owners[items[i]]];
        its.items.push_back(items[i]);
        its.values.push_back(value({rows.first + row, items[i], values[i]}));
      }
    }
  }

  const TaskGroup& taskGroup;
  const RatingRows& rows;
  const SparseMatrix<double>& byUser = rows.byUser;
  const std::size_t size = static_cast<std::size_t>(taskGroup.Size());
  std::vector<std::uint32_t> owners;  // by item
  std::vector<OutgoingRatings> outgoing = std::vector<OutgoingRatings>(size);
  SparseMatrix<double>::Room room;
};

}  // namespace

Status RatingRows::OrderRepeated(ThreadPool& pool) {
  constexpr std::size_t kFar = 16;
  const auto isBetter = [](double a, double b) { return std::isnan(b) ? !std::isnan(a) : a > b; };
  return byUser.ChangeEachRow(pool, [&](std::uint32_t, std::span<const std::uint32_t> items,
                                        std::span<double> values) {
    for (std::size_t i = 1; i < items.size(); ++i) {
      std::size_t place = i;
      for (; place > 0 && items[place - 1] == items[i] && isBetter(values[place], values[place - 1]); --place)
        std::swap(values[place], values[place - 1]);
      if (i - place < kFar) continue;
      // Sorts all ratings of the item at once, since there are many.
      const auto begin = std::ranges::lower_bound(items, items[i]) - items.begin();
      const auto end = std::ranges::upper_bound(items, items[i]) - items.begin();
      std::stable_sort(values.begin() + begin, values.begin() + end, isBetter);
      i = static_cast<std::size_t>(end) - 1;
    }
  });
}

std::vector<Rating> ListRatings(const SparseMatrix<double>& byUser, std::uint32_t first) {
  std::vector<Rating> all;
  ReserveMemory(all, byUser.Entries());
  for (std::uint32_t row = 0; row < byUser.Rows(); ++row) {
    const auto [items, values] = byUser[row];
    for (std::size_t i = 0; i < items.size(); ++i) all.push_back({first + row, items[i], values[i]});
  }
  return all;
}

Status RatingRows::Without(ThreadPool& pool, std::span<const Rating> some, RatingRows& left) const {
  const auto end = first + byUser.Rows();
  const auto forEachLeft = [&](std::uint32_t user, const SparseRow<double>& row, auto use) {
    auto next = std::ranges::lower_bound(some, first + user, {}, &Rating::row);
    for (std::size_t i = 0; i < row.columns.size(); ++i) {
      const std::pair cell{first + user, row.columns[i]};
      while (next != some.end() && CellOf(*next) < cell) ++next;
      if (next == some.end() || CellOf(*next) != cell) use(row.columns[i], row.values[i]);
    }
  };
  AreaVector<std::size_t> begins(std::size_t{byUser.Rows()} + 1);
  RETURN_IF_FAILED(byUser.ForEachRow(pool, [&](std::uint32_t user, const SparseRow<double>& row) {
    forEachLeft(user, row, [&](std::uint32_t, double) { ++begins[user + 1]; });
  }));
  std::partial_sum(begins.begin(), begins.end(), begins.begin());
  const SparseMatrix<double>::Room room = left.byUser.Shape(std::move(begins), byUser.Columns());
  RETURN_IF_FAILED(byUser.ForEachRow(pool, [&](std::uint32_t user, const SparseRow<double>& row) {
    std::size_t place = left.byUser.BeginOf(user);
    forEachLeft(user, row, [&](std::uint32_t item, double value) { room.Put(place++, item, value); });
  }));
  std::vector<Rating> others;
  for (const auto& [user, item, value] : some) {
    if (user >= first && user < end) others.push_back({user - first, item, value});
  }
  left.first = first;
  return left.heldOut.Make(pool, {&others, 1}, byUser.Rows(), byUser.Columns(), kKeepBoth);
}

Status RatingRows::Mapped(ThreadPool& pool, const std::function<double(const Rating&)>& value,
                          RatingRows& made) const {
  made.first = first;
  byUser.Copy(made.byUser);
  return made.byUser.ChangeEachRow(
      pool, [&](std::uint32_t user, std::span<const std::uint32_t> items, std::span<double> values) {
        for (std::size_t i = 0; i < items.size(); ++i) values[i] = value({first + user, items[i], values[i]});
      });
}

Status RatingRows::MappedByItem(const TaskGroup& taskGroup, const DistributedNumbers& users,
                                const std::function<double(const Rating&)>& value,
                                SparseMatrix<double>& made) const {
  if (taskGroup.IsAlone()) {
    RatingRows mapped;
    RETURN_IF_FAILED(Mapped(taskGroup.Threads(), value, mapped));
    return made = std::move(mapped.byUser), Status();
  }
  return RatingsByItem(taskGroup, *this).Collect(users, value, made);
}

Status Ratings::Read(RequestContext& ccx, const VisibleTable& visible, const RatingColumns& names) {
  constexpr std::size_t kMany = std::size_t{1} << 20;
  GroupBy keys;
  const qjVar *user = nullptr, *item = nullptr, *rating = nullptr;
  const Status status = Agreed(ccx, [&]() -> Status {
    RETURN_IF_FAILED(FindColumn(ccx, visible, names.user, user));
    RETURN_IF_FAILED(FindColumn(ccx, visible, names.item, item));
    RETURN_IF_FAILED(FindNumericColumn(ccx, visible, names.rating, rating));
    keys.options.keepsMissing = true;
    for (const FormattedColumn& column : FormatColumns({user, item}, {}, true)) {
      RETURN_IF_FAILED(keys.AddTexts(ccx, visible, column));
    }
    return {};
  });
  RETURN_IF_FAILED(status);
  userNames = {keys.keys[0].width, user->type == qjVar::kNumeric, keys.keys[0].format != nullptr};
  itemNames = {keys.keys[1].width, item->type == qjVar::kNumeric, keys.keys[1].format != nullptr};
  encoding = visible.table->encoding;
  KeyPairs<double> pairs(ccx.Threads());
  const PairColumns places{.row = keys.keys[0],
                           .column = keys.keys[1],
                           .value = PlaceOf(*rating),
                           .distributeRows = true,
                           .owners = KeyOwners::All};
  RETURN_IF_FAILED(pairs.Read(ccx, visible, places, GroupsAt::Owners, kKeepBoth));
  const TaskGroup taskGroup(ccx.Threads(), &ccx.Grid());
  return taskGroup.Do([&]() -> Status {
    users = pairs.rows->TakeAll();
    items = pairs.columns->TakeAll();
    numbers = pairs.rows->Distributed();
    rows.first = numbers.First();
    rows.byUser = std::move(pairs.matrix);
    if (rows.byUser.Entries() >= kMany) {  // that memory isn't suitable for the lists of methods
      ReleaseCachedMemory();
      ReleaseMemoryOfThread();
    }
    RETURN_IF_FAILED(rows.OrderRepeated(ccx.Threads()));
    return Describe(taskGroup);
  });
}

Status Ratings::Join(const TaskGroup& taskGroup, const Ratings& first, const Ratings& second) {
  UnitedUsers both;
  RETURN_IF_FAILED(
      both.Find(taskGroup, {{{&first.users, &first.rows.byUser}, {&second.users, &second.rows.byUser}}}));
  users = std::move(both.users);
  numbers = both.distributed;
  items = Combine(first.items, second.items);
  userNames = first.userNames, itemNames = first.itemNames;
  userNames.width = std::max(userNames.width, second.userNames.width);
  itemNames.width = std::max(itemNames.width, second.itemNames.width);
  encoding = first.encoding;
  std::vector<std::vector<Rating>> lists;
  RETURN_IF_FAILED(Collect(taskGroup.Threads(), first, both.numbers[0], items, lists));
  RETURN_IF_FAILED(Collect(taskGroup.Threads(), second, both.numbers[1], items, lists));
  RETURN_IF_FAILED(Distribute(taskGroup, numbers, items.Size(), lists, rows));
  RETURN_IF_FAILED(rows.OrderRepeated(taskGroup.Threads()));
  return Describe(taskGroup);
}

Status Ratings::Choose(const TaskGroup& taskGroup, RatingRows some, Ratings& made) const {
  made.users = users;
  made.numbers = numbers;
  made.items = items;
  made.userNames = userNames;
  made.itemNames = itemNames;
  made.encoding = encoding;
  made.rows = std::move(some);
  return made.Describe(taskGroup);
}

Status Ratings::Find(const TaskGroup& taskGroup, const Ratings& some, RatingRows& found) const {
  UnitedUsers both;
  RETURN_IF_FAILED(both.Find(taskGroup, {{{&users, &rows.byUser}, {&some.users}}}));
  // Some users are unknown here.
  if (both.distributed.Total() != UserCount()) return ZOLT_E_RECOM_METHOD_OUTDATED;
  std::vector<std::vector<Rating>> lists;
  RETURN_IF_FAILED(Collect(taskGroup.Threads(), some, both.numbers[1], items, lists));
  return Distribute(taskGroup, numbers, items.Size(), lists, found);
}

Status Ratings::Describe(const TaskGroup& taskGroup) {
  // Computes the mean rating of each user, and sums the ratings of each item.
  struct Sums {
    PerThread<std::vector<CompensatedSum>>* all;
    AreaVector<RatingMean>* ofUsers;
    std::uint32_t items;
    std::vector<CompensatedSum>* ofItems = nullptr;

    void Begin(PoolThread& thread) {
      ofItems = &all->Of(thread);
      ofItems->resize(items);
    }
    void Add(std::uint32_t user, const SparseRow<double>& row) {
      CompensatedSum ofUser;
      for (std::size_t i = 0; i < row.columns.size(); ++i) {
        if (std::isnan(row.values[i])) continue;
        for (CompensatedSum* const sum : {&ofUser, &(*ofItems)[row.columns[i]]}) {
          sum->Add(row.values[i]);
          ++sum->count;
        }
      }
      (*ofUsers)[user] = RatingMean(ofUser);
    }
    void Merge(const Sums&) {}
  };
  // The number of ratings, also without repeated ones, the largest absolute rating and the sum of squares.
  struct RatingStats {
    double largest = 0, count = 0, distinct = 0;
    CompensatedSum squares;
    void Add(std::uint32_t, const SparseRow<double>& row) {
      count += static_cast<double>(row.values.size());
      for (std::size_t i = 0; i < row.columns.size(); ++i) {
        distinct += i == 0 || row.columns[i] != row.columns[i - 1];
      }
      for (const double rating : row.values) {
        if (std::isnan(rating)) continue;
        largest = std::max(largest, std::abs(rating));
        squares.Add(rating * rating);
      }
    }
    void Merge(const RatingStats& other) {
      largest = std::max(largest, other.largest);
      count += other.count;
      distinct += other.distinct;
      squares.Merge(other.squares);
    }
  } stats;
  PerThread<std::vector<CompensatedSum>> found(taskGroup.Threads());
  Sums sums{&found, &ofUsers, items.Size()};
  ofUsers.resize(users.Size());
  RETURN_IF_FAILED(rows.byUser.Run(taskGroup.Threads(), sums));
  RETURN_IF_FAILED(rows.byUser.Run(taskGroup.Threads(), stats));
  std::vector<CompensatedSum> sumsOfItems(items.Size());
  found.ForEach([&](const std::vector<CompensatedSum>& some) {
    for (std::size_t i = 0; i < some.size(); ++i) sumsOfItems[i].Merge(some[i]);
  });
  RETURN_IF_FAILED(taskGroup.Agree());
  taskGroup.Merge(std::span(sumsOfItems));
  taskGroup.Merge(std::span(&stats, 1));
  count = stats.count;
  distinct = stats.distinct;
  largest = stats.largest;
  CompensatedSum sum;
  for (const CompensatedSum& item : sumsOfItems) {
    ofItems.emplace_back(item);
    sum.Merge(item);
  }
  ofAll = RatingMean(sum);
  if (ofAll.count == 0) ofAll.mean = 0;
  usualMean = FindUsualMean(ofItems);
  rootMeanSquare = std::sqrt(stats.squares.Total() / std::max(ofAll.count, 1.0));
  if (taskGroup.IsAlone()) return {};
  const std::string_view name = users.Size() > 0 ? users[0].text : std::string_view();
  const std::vector<char> mine(name.begin(), name.end());
  RETURN_IF_FAILED(taskGroup.Agree());
  const std::vector<std::vector<char>> all = GatherLists(*taskGroup.Grid(), mine);
  for (std::size_t i = 0; i < all.size(); ++i) {
    if (numbers.ends[i] > (i == 0 ? 0 : numbers.ends[i - 1]))
      firstUsers.emplace_back(std::string(all[i].begin(), all[i].end()), i);
  }
  return {};
}

// Names that are too long match no user, not even one whose name is their prefix.
std::string Ratings::NameOf(std::string_view given) const {
  const std::string_view name = TrimRight(given);
  const bool isShort = userNames.areNumbers && name.size() < userNames.width;
  return std::string(isShort ? userNames.width - name.size() : 0, ' ').append(name);
}

// Each process has the names from its first user on; the first process also has all before these.
std::size_t Ratings::OwnerOf(std::string_view name) const {
  if (firstUsers.empty()) return 0;
  const auto isReached = [&](const auto& first) { return !(TextKey{name} < TextKey{first.first}); };
  return std::prev(std::partition_point(firstUsers.begin() + 1, firstUsers.end(), isReached))->second;
}

std::uint32_t Ratings::NumberOf(std::string_view name) const {
  const std::uint32_t user = users.Find({name});
  return user == TextKeys::kNone ? user : numbers.First() + user;
}

Status Ratings::FindUsers(const TaskGroup& taskGroup, std::span<const std::string> names,
                          std::vector<std::uint32_t>& found) const {
  found.clear();
  if (taskGroup.IsAlone()) {
    for (const std::string& name : names) found.push_back(NumberOf(name));
    return {};
  }
  const auto size = static_cast<std::size_t>(taskGroup.Size());
  std::vector<std::vector<std::byte>> queries(size);
  for (const std::string& name : names) {
    AppendName(queries[found.emplace_back(OwnerOf(name))], name);
  }
  RETURN_IF_FAILED(taskGroup.Agree());
  RETURN_IF_FAILED(ExchangeLists(*taskGroup.Grid(), queries));
  std::vector<std::vector<std::uint32_t>> results(size);
  for (std::size_t i = 0; i < size; ++i) {
    ForNames(queries[i], [&](std::string_view name) { results[i].push_back(NumberOf(name)); });
  }
  RETURN_IF_FAILED(taskGroup.Agree());
  RETURN_IF_FAILED(ExchangeLists(*taskGroup.Grid(), results));
  std::vector<std::size_t> next(size);
  for (std::uint32_t& user : found) user = results[user].at(next[user]++);  // contains the owner until now
  return {};
}

Status DistributeNames(const TaskGroup& taskGroup, TextKeys names, std::vector<std::string>& own) {
  if (!taskGroup.IsAlone()) {
    SharedKeys keys(taskGroup.Threads());
    RETURN_IF_FAILED(taskGroup.Threads().Run(
        1, [&](PoolThread& thread) { return keys.Of(thread) = std::move(names), Status(); }));
    RETURN_IF_FAILED(taskGroup.Agree());
    RETURN_IF_FAILED(keys.Distribute(*taskGroup.Grid()));
    names = keys.TakeAll();
  }
  own.clear();
  ReserveMemory(own, names.Size());
  for (std::uint32_t i = 0; i < names.Size(); ++i) own.emplace_back(names[i].text);
  std::ranges::sort(own);
  return {};
}

// Equal names are sent to the same process, chosen by hash.
Status CountTogether(const TaskGroup& taskGroup, const TextKeys& some, const TextKeys& others,
                     std::uint32_t& count) {
  const auto size = static_cast<std::size_t>(taskGroup.Size());
  std::vector<std::vector<std::byte>> messages(size);
  Effort effort;
  for (const TextKeys* const names : {&some, &others}) {
    for (std::uint32_t i = 0; i < names->Size(); ++i, effort.Spend(5)) {
      AppendName(messages[(HashOfKey((*names)[i].text, 0) >> 32) * size >> 32], (*names)[i].text);
    }
  }
  RETURN_IF_FAILED(taskGroup.Agree());
  if (!taskGroup.IsAlone()) RETURN_IF_FAILED(ExchangeLists(*taskGroup.Grid(), messages));
  TextKeys all;
  for (const std::vector<std::byte>& message : messages) {
    ForNames(message, [&](std::string_view name) { all.FindOrAdd({name}), effort.Spend(10); });
  }
  RETURN_IF_FAILED(taskGroup.Agree());
  const std::size_t total = taskGroup.BeginsOf(all.Size()).back();
  count = static_cast<std::uint32_t>(total);
  return total < TextKeys::kNone ? Status() : ZOLT_E_NO_MEMORY;
}

}  // namespace zolt
