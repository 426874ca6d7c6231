#include "engines/recommender/rating_blocks.h"

#include <algorithm>
#include <numeric>

namespace zolt {

// Blocks have about the same number of ratings: twice the average per process. Smaller ones would require
// more passes over the ratings.
Status RatingBlocks::Cut() {
  constexpr std::size_t kWorthABlock = std::size_t{1} << 18;
  const std::uint32_t items = known.byUser.Columns();
  cuts = {0};
  if (!taskGroup.IsAlone()) {
    struct Count {
      std::size_t count = 0;
      void Merge(const Count& other) { count += other.count; }
    };
    std::vector<Count> counts(items);
    for (const std::uint32_t item : known.byUser.All().columns) ++counts[item].count;
    RETURN_IF_FAILED(taskGroup.Agree());
    taskGroup.Merge(std::span(counts));
    std::vector<std::size_t> begins{0};
    for (const Count& each : counts) begins.push_back(begins.back() + each.count);
    const std::size_t most = (static_cast<std::size_t>(taskGroup.Size()) + 1) / 2;
    const std::size_t wanted = std::clamp(begins.back() / kWorthABlock, std::size_t{1}, most);
    for (std::uint32_t cut : SplitEvenly(begins, wanted)) {
      cut = cut / LocalItems::kInARow * LocalItems::kInARow;
      if (cut > cuts.back()) cuts.push_back(cut);
    }
    std::size_t largest = begins.back() - begins[cuts.back()];
    for (std::size_t i = 1; i < cuts.size(); ++i)
      largest = std::max(largest, begins[cuts[i]] - begins[cuts[i - 1]]);
    (void)gathered.Shape({0, largest}, items);  // allocates the memory for all blocks
  }
  if (cuts.back() < items) cuts.push_back(items);
  return {};
}

Status RatingBlocks::Next() {
  byItem.emplace_back();
  if (taskGroup.IsAlone()) return known.byUser.Transpose(taskGroup.Threads(), byItem.back());
  RETURN_IF_FAILED(Gather());
  std::vector<char> areMine(known.byUser.Columns());
  for (const std::uint32_t item : mine.All()) areMine[item] = true;
  return gathered.Transpose(taskGroup.Threads(), byItem.back(), 0,
                            [&](std::uint32_t item) { return areMine[item]; });
}

Status RatingBlocks::Gather() {
  const auto ofBlock = [&](std::uint32_t row) { return known.byUser[row].Between(Begin(), End()); };
  const std::uint32_t rows = known.byUser.Rows();
  RETURN_IF_FAILED(taskGroup.Agree());
  std::vector<std::size_t> places = taskGroup.BeginsOf(rows);  // of the processes
  AreaVector<std::size_t> begins;                              // of all users
  CheckCapacity(begins, places.back() + 1);
  begins.resize(places.back() + 1);
  for (std::uint32_t row = 0; row < rows; ++row) begins[known.first + row + 1] = ofBlock(row).columns.size();
  RETURN_IF_FAILED(taskGroup.Agree());
  taskGroup.ShareRange(std::span(begins).subspan(1), places);
  std::partial_sum(begins.begin(), begins.end(), begins.begin());
  for (std::size_t& place : places) place = begins[place];
  const SparseMatrix<double>::Room room = gathered.Shape(std::move(begins), known.byUser.Columns());
  for (std::uint32_t row = 0; row < rows; ++row) room.Put(gathered.BeginOf(known.first + row), ofBlock(row));
  RETURN_IF_FAILED(taskGroup.Agree());
  taskGroup.ShareRange(room.columns, places);
  taskGroup.ShareRange(room.values, places);
  return {};
}

}  // namespace zolt
