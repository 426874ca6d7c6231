// A sparse matrix of ratings by user and item, which are numbered. Recommender methods read nothing else.
//
//   Ratings ratings;
//   RETURN_IF_FAILED(ratings.Read(ccx, visible, {U"user", U"item", U"rate"}));
//   const auto [items, values] = ratings.rows[user];
//
// Each process, including the coordinator, has consecutive users with all their data. All processes have all
// items.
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

#include "groups/text_keys.h"
#include "host/api/missing.h"
#include "numeric/statistics/compensated_sum.h"
#include "request/request.h"
#include "scan/task_group.h"
#include "sparse/shared_keys.h"
#include "sparse/sparse_matrix.h"

namespace zolt {

using Rating = SparseEntry<double>;  // user, item and value
inline std::pair<std::uint32_t, std::uint32_t> CellOf(const Rating& rating) {
  return {rating.row, rating.column};
}

// A missing rating means that the user only knows the item. If a user has rated an item more than once, there
// are several entries, the best one first.
struct RatingRows {
  std::uint32_t first = 0;  // number of the first user in this process
  SparseMatrix<double> byUser;
  SparseMatrix<double> heldOut;  // excluded from training, to assess methods

  bool Has(std::uint32_t user) const { return user >= first && user - first < byUser.Rows(); }
  SparseRow<double> operator[](std::uint32_t user) const { return byUser[user - first]; }

  // Sorts repeated ratings, since rows may arrive in any order from any process.
  Status OrderRepeated(ThreadPool& pool);
  // Returns the other ratings. `some` must be sorted by user and item; all ratings of such a pair are
  // excluded.
  Status Without(ThreadPool& pool, std::span<const Rating> some, RatingRows& left) const;
  // Returns the matrix with transformed values.
  Status Mapped(ThreadPool& pool, const std::function<double(const Rating&)>& value, RatingRows& made) const;
  // The same for all users, restricted to this process's items. Must be called within a step of the task
  // group.
  Status MappedByItem(const TaskGroup& taskGroup, const DistributedNumbers& users,
                      const std::function<double(const Rating&)>& value, SparseMatrix<double>& made) const;
};

// The items that a process predicts, ascending. Strips of kInARow items are assigned in turn, so that each
// process gets some of the popular ones.
class LocalItems {
 public:
  static constexpr std::uint32_t kInARow = 8;

  LocalItems(const TaskGroup& taskGroup, std::uint32_t items)
      : rank(static_cast<std::uint32_t>(taskGroup.Rank())),
        size(static_cast<std::uint32_t>(taskGroup.Size())) {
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
  std::size_t StripCount() const { return (all.size() + kInARow - 1) / kInARow; }

 private:
  const std::uint32_t rank, size;
  std::vector<std::uint32_t> all;
};

struct RatingMean {
  double count = 0, mean = kMissing;

  RatingMean() = default;
  explicit RatingMean(const CompensatedSum& of)
      : count(of.count), mean(of.count > 0 ? of.Total() / of.count : kMissing) {}

  // The mean with ten more ratings of the usual value, so that few ratings don't make an extreme mean.
  double ShrunkTowards(double usual) const { return usual + (mean - usual) * Weight(); }
  double Weight() const { return count / (count + 10); }
};

struct RatingColumns {
  Text user, item, rating;
};

// The form of user or item names: texts of any length, or right-aligned numbers.
struct NameForm {
  std::size_t width = 0;
  bool areNumbers = false;
  bool haveFormat = false;  // numbers such as dates

  // Whether equal names are comparable in both.
  bool IsLike(const NameForm& other) const {
    return areNumbers == other.areNumbers && (!areNumbers || width == other.width);
  }
};

struct Ratings {
  // Collective.
  Status Read(RequestContext& ccx, const VisibleTable& visible, const RatingColumns& names);

  // The following functions are steps of a task group. Joins the ratings of two tables.
  Status Join(const TaskGroup& taskGroup, const Ratings& first, const Ratings& second);
  // Returns the same users and items with a part of the ratings.
  Status Choose(const TaskGroup& taskGroup, RatingRows some, Ratings& made) const;
  // Converts ratings that were read separately to the user and item numbers used here.
  Status Find(const TaskGroup& taskGroup, const Ratings& some, RatingRows& found) const;
  // Finds the numbers of the users that this process asks for; TextKeys::kNone if a user is unknown.
  Status FindUsers(const TaskGroup& taskGroup, std::span<const std::string> names,
                   std::vector<std::uint32_t>& numbers) const;

  // Converts a user name given by a client to its stored form.
  std::string NameOf(std::string_view said) const;
  std::uint32_t UserCount() const { return numbers.Total(); }
  std::uint32_t ItemCount() const { return items.Size(); }
  // For a user of this process.
  double MeanOf(std::uint32_t user) const { return ofUsers[user - numbers.First()].mean; }

  TextKeys users;  // of this process
  DistributedNumbers numbers;
  TextKeys items;
  NameForm userNames, itemNames;
  const Transcoder* encoding = nullptr;  // of the texts
  RatingRows rows;
  AreaVector<RatingMean> ofUsers, ofItems;  // of this process's users and of all items
  RatingMean ofAll;
  double usualMean = 0;  // of an item: a median, so that neither a wrong rating nor a single item matters
  double count = 0;      // including missing ones
  double distinct = 0;   // the same without repeated ones
  double largest = 0;    // largest absolute value
  double rootMeanSquare = 0;  // without missing ones

 private:
  Status Describe(const TaskGroup& taskGroup);
  std::size_t OwnerOf(std::string_view name) const;
  std::uint32_t NumberOf(std::string_view name) const;  // of a user of this process

  // First user name and rank of each process that has users.
  std::vector<std::pair<std::string, std::size_t>> firstUsers;
};

// Lists ratings by user and item. `first` is the number of the first row.
std::vector<Rating> ListRatings(const SparseMatrix<double>& byUser, std::uint32_t first);

// Distributes the distinct names of all processes evenly over those that have rows, in ascending order. Must
// be called within a step of the task group.
Status DistributeNames(const TaskGroup& taskGroup, TextKeys names, std::vector<std::string>& own);

// Returns the number of distinct users in both lists, which are distributed. Must be called within a step of
// the task group.
Status CountTogether(const TaskGroup& taskGroup, const TextKeys& some, const TextKeys& others,
                     std::uint32_t& count);

}  // namespace zolt
