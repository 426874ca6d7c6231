#include "engines/recommender/rating_blocks.h"

#include <algorithm>

namespace zolt {

// Each block has about as many ratings as the others.
Status RatingBlocks::Cut() {
  constexpr std::size_t kWorthABlock = std::size_t{1} << 18;
  const std::uint32_t items = known.byUser.Columns();
  cuts = {0};
  if (!team.IsAlone()) {
    struct Count {
      std::size_t count = 0;
      void Merge(const Count& other) { count += other.count; }
    };
    std::vector<Count> counts(items);
    for (const std::uint32_t item : known.byUser.All().columns) ++counts[item].count;
    RETURN_IF_FAILED(team.Agree());
    team.Merge(std::span(counts));
    std::vector<std::size_t> begins{0};
    for (const Count& each : counts) begins.push_back(begins.back() + each.count);
    const std::size_t wanted =
        std::clamp(begins.back() / kWorthABlock, std::size_t{1}, static_cast<std::size_t>(team.Size()));
    for (std::uint32_t cut : CutEvenly(begins, wanted)) {
      cut = cut / OwnItems::kInARow * OwnItems::kInARow;
      if (cut > cuts.back()) cuts.push_back(cut);
    }
  }
  if (cuts.back() < items) cuts.push_back(items);
  return {};
}

Status RatingBlocks::Next() {
  byUser = {};
  byItem.emplace_back();
  RETURN_IF_FAILED(byUser.GatherItems(team, known, Begin(), End()));
  return byUser.Turn(team.Workers(), mine, byItem.back());
}

}  // namespace zolt
