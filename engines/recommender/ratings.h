// Who has rated what, compiled once: users and items are small numbers, and their ratings stand in rows by
// both. Methods read nothing else.
//
//   Ratings ratings;
//   RETURN_IF_FAILED(ratings.Read(ccx, work, {U"user", U"item", U"rate"}));
//   const auto [items, values] = ratings.rows[user];
//
// Each process, also the one without rows, has the ratings of its users, whose numbers follow each other, and
// all else that is known of them. All know all items.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <functional>
#include <limits>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "groups/shared_keys.h"
#include "groups/sparse_matrix.h"
#include "groups/text_keys.h"
#include "host/api/missing.h"
#include "request/request.h"
#include "scan/team.h"

namespace zolt {

using Rating = SparseEntry<double>;  // user, item and value
inline std::pair<std::uint32_t, std::uint32_t> CellOf(const Rating& rating) {
  return {rating.row, rating.column};
}

// A missing rating says only that its user knows the item. Who has rated an item more than once has as many
// entries there, the best one first.
struct RatingRows {
  std::uint32_t first = 0;  // the number of the first user here
  SparseMatrix<double> byUser;
  SparseMatrix<double> heldOut;  // what is kept back to judge methods by

  bool Has(std::uint32_t user) const { return user >= first && user - first < byUser.Rows(); }
  SparseRow<double> operator[](std::uint32_t user) const { return byUser[user - first]; }

  // Rows may come in any order, and from any process.
  Status OrderRepeated(WorkerPool& pool);
  // The others. `some` are in the order of users and items; all ratings of such a pair are left out.
  Status Without(WorkerPool& pool, std::span<const Rating> some, RatingRows& left) const;
  // The same with other values.
  Status Mapped(WorkerPool& pool, const std::function<double(const Rating&)>& value, RatingRows& made) const;
  // The same of all users, as far as it is about this process's items. Within a step of the team.
  Status MappedByItem(const Team& team, const DealtNumbers& users,
                      const std::function<double(const Rating&)>& value, SparseMatrix<double>& made) const;
};

// The items for which a process speaks, ascending. They are dealt in turn, some in a row at a time, so that
// each process has its part of the popular ones.
class OwnItems {
 public:
  static constexpr std::uint32_t kInARow = 8;

  OwnItems(const Team& team, std::uint32_t items)
      : rank(static_cast<std::uint32_t>(team.Rank())), size(static_cast<std::uint32_t>(team.Size())) {
    for (std::uint32_t item = 0; item < items; ++item) {
      if (Has(item)) all.push_back(item);
    }
  }

  bool AreAll() const { return size == 1; }
  static std::uint32_t OwnerOf(std::uint32_t item, std::uint32_t size) { return item / kInARow % size; }
  bool Has(std::uint32_t item) const { return OwnerOf(item, size) == rank; }
  std::size_t PlaceOf(std::uint32_t item) const { return item / kInARow / size * kInARow + item % kInARow; }
  std::span<const std::uint32_t> All() const { return all; }
  std::size_t Size() const { return all.size(); }
  std::size_t Rows() const { return (all.size() + kInARow - 1) / kInARow; }

 private:
  const std::uint32_t rank, size;
  std::vector<std::uint32_t> all;
};

// Adds numbers up so that their order doesn't matter: what each step rounds off is kept as well.
struct RatingSum {
  double count = 0, sum = 0, rest = 0;

  void Add(double number) {
    const double next = sum + number, added = next - sum;
    rest += (sum - (next - added)) + (number - added);
    sum = next;
  }
  void Merge(const RatingSum& other) {
    Add(other.sum);
    rest += other.rest;
    count += other.count;
  }
  double Total() const { return sum + rest; }
};

struct RatingMean {
  double count = 0, mean = kMissing;

  RatingMean() = default;
  explicit RatingMean(const RatingSum& of)
      : count(of.count), mean(of.count > 0 ? of.Total() / of.count : kMissing) {}
};

struct RatingColumns {
  Text user, item, rating;
};

// How users or items are named: by texts, however long those of a table may be, or by numbers, which stand at
// the right.
struct NameForm {
  std::size_t width = 0;
  bool areNumbers = false;

  // Whether the same name is the same in both.
  bool IsLike(const NameForm& other) const {
    return areNumbers == other.areNumbers && (!areNumbers || width == other.width);
  }
};

struct Ratings {
  // Collective.
  Status Read(RequestContext& ccx, const Work& work, const RatingColumns& names);

  // What follows are steps of a team. Those of two tables:
  Status Join(const Team& team, const Ratings& first, const Ratings& second);
  // The same users and items with only some of their ratings.
  Status Choose(const Team& team, RatingRows some, Ratings& made) const;
  // Some of these ratings that were read apart, by the numbers that their users and items have here.
  Status Find(const Team& team, const Ratings& some, RatingRows& found) const;
  // Of those for whom this process asks; TextKeys::kNone for those whom nobody knows.
  Status FindUsers(const Team& team, std::span<const std::string> names,
                   std::vector<std::uint32_t>& numbers) const;

  // How a user whom a client names is called here.
  std::string NameOf(std::string_view said) const;
  std::uint32_t UserCount() const { return numbers.Total(); }
  std::uint32_t ItemCount() const { return items.Size(); }
  // Of a user of this process.
  double MeanOf(std::uint32_t user) const { return ofUsers[user - numbers.First()].mean; }

  TextKeys users;  // of this process
  DealtNumbers numbers;
  TextKeys items;
  NameForm userNames, itemNames;
  const Transcoder* encoding = nullptr;  // of the texts
  RatingRows rows;
  AreaVector<RatingMean> ofUsers, ofItems;  // of this process's users and of all items
  RatingMean ofAll;
  double count = 0;    // with those that are missing
  double largest = 0;  // whatever their signs

 private:
  Status Describe(const Team& team);
  std::size_t OwnerOf(std::string_view name) const;
  std::uint32_t NumberOf(std::string_view name) const;  // of a user of this process

  std::vector<std::pair<std::string, std::size_t>>
      firstUsers;  // of the processes that have any, and which these are
};

// The ratings of users from `first` on, by user and item.
std::vector<Rating> ListRatings(const SparseMatrix<double>& byUser, std::uint32_t first);

// Names of which each process has some. Those that hold rows get as many as the others, each once, in their
// order. Within a step of the team.
Status DealNames(const Team& team, TextKeys names, std::vector<std::string>& own);

// How many users there are in both lists, of which each process has some. Within a step of the team.
Status CountTogether(const Team& team, const TextKeys& some, const TextKeys& others, std::uint32_t& count);

}  // namespace zolt
