// Who has rated what, compiled once: users and items are small numbers, and their ratings stand in rows by
// both. Methods read nothing else.
//
//   Ratings ratings;
//   RETURN_IF_FAILED(ratings.Read(ccx, work, {U"user", U"item", U"rate"}));
//   const auto [items, values] = ratings.rows.byUser[ratings.FindUser("17")];
//
// All processes read their rows; the ratings lie where the client is talked to.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <functional>
#include <limits>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "groups/sparse_matrix.h"
#include "groups/text_keys.h"
#include "host/api/missing.h"
#include "request/request.h"

namespace zolt {

using Rating = SparseEntry<double>;  // user, item and value
inline std::pair<std::uint32_t, std::uint32_t> CellOf(const Rating& rating) {
  return {rating.row, rating.column};
}

// A missing rating says only that its user knows the item. Who has rated an item more than once has as many
// entries there, the best one first.
struct RatingRows {
  SparseMatrix<double> byUser, byItem;
  SparseMatrix<double> heldOut;  // by user: what is kept back to judge methods by

  // Rows may come in any order, and from any process.
  Status OrderRepeated(WorkerPool& pool);
  Status MakeByItem(WorkerPool& pool);
  // The others. `some` are in the order of users and items; all ratings of such a pair are left out.
  Status Without(WorkerPool& pool, std::span<const Rating> some, RatingRows& left) const;
  // The same with other values.
  Status Mapped(WorkerPool& pool, const std::function<double(const Rating&)>& value, RatingRows& made) const;
};

struct RatingMean {
  double count = 0, mean = kMissing;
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
  // Those of two tables.
  Status Join(WorkerPool& pool, const Ratings& first, const Ratings& second);

  // The same users and items with only some of their ratings.
  Status Choose(WorkerPool& pool, RatingRows some, Ratings& made) const;

  // Some of these ratings that were read apart, by the numbers that their users and items have here.
  Status Find(WorkerPool& pool, const Ratings& some, RatingRows& found) const;

  // TextKeys::kNone for one whom nobody knows.
  std::uint32_t FindUser(std::string_view name) const;
  std::uint32_t ItemCount() const { return items.Size(); }
  // The nearest rating that anybody could give.
  double Within(double predicted) const { return std::clamp(predicted, least, most); }

  TextKeys users, items;
  NameForm userNames, itemNames;
  const Transcoder* encoding = nullptr;  // of the texts
  RatingRows rows;
  std::vector<RatingMean> ofUsers, ofItems;
  RatingMean ofAll;
  double least = -std::numeric_limits<double>::infinity(), most = -least;  // of all, where there are any
  double largest = 0;                                                      // whatever their signs

 private:
  Status Describe(WorkerPool& pool);
};

}  // namespace zolt
