/*
 * Translates the flags, numbers and sizes of a graph request into the GraphWishes that the engine
 * takes, and journals values that can't be used. SettleCommunities changes the flags themselves,
 * while ReadGraphWishes takes them as they are, so settling has to come first where it is wanted.
 * Dimensions are read and checked only if some layout is wanted. After a failure the wishes may be
 * partly filled.
 */
#include "actions/graphs/wishes.h"

#include <algorithm>
#include <cmath>

namespace zolt {
namespace {

// Any number other than those of springs and all pairs means distances, so an unknown layout is
// not refused.
LayoutOptions::Way WayOf(std::int32_t layout) {
  return layout == GraphNumbers::kSprings    ? LayoutOptions::Springs
         : layout == GraphNumbers::kAllPairs ? LayoutOptions::AllPairs
                                             : LayoutOptions::Distances;
}

Status ReadLayout(RequestContext& ccx, const GraphFlags& flags, const GraphNumbers& numbers,
                  const GraphSizes& sizes, GraphWishes& wishes) {
  constexpr double kUsualRest = 0.01, kLeastFarAway = 0.5;
  constexpr double kMostExtent = 1e290;  // limits the sum of all coordinates
  const bool isFlat = !flags.threeD;
  LayoutOptions& layout = wishes.layout;
  layout.way = WayOf(numbers.layout);
  layout.isFlat = isFlat;
  layout.mostRounds = numbers.niters;
  // The comparisons also catch NaN: it is not above 0, so the usual rest applies, and the same
  // form below turns it into the least distance. A c of 5 becomes 1.
  layout.rest = sizes.c > 0 ? std::min(sizes.c, 1.0) : kUsualRest;
  layout.farAway = sizes.faraway > kLeastFarAway ? sizes.faraway : kLeastFarAway;
  wishes.margin = sizes.margin;
  wishes.angles = {isFlat, flags.radians != 0, flags.topLeft != 0};

  const std::pair<const char*, double> extents[] = {
      {"width", sizes.width}, {"length", sizes.length}, {"height", sizes.height}};
  // A flat layout neither checks nor sets the height.
  for (std::size_t i = 0; i < (isFlat ? 2 : 3); ++i) {
    const auto& [name, extent] = extents[i];
    // The margin is taken off both sides: a width of 100 with a margin of 10 leaves 80. The extent
    // is tested before the remainder, so that the journal names the parameter at fault.
    layout.extents[i] = extent - 2 * sizes.margin;
    const auto isPossible = [](double its) { return its > 0 && its <= kMostExtent; };
    if (!isPossible(extent)) return ccx.journal->Report(ZOLT_E_PARAMETER_VALUE, {extent, name});
    if (!isPossible(layout.extents[i])) {
      return ccx.journal->Report(ZOLT_E_PARAMETER_VALUE, {sizes.margin, "margin"});
    }
  }
  // Scaled distances use a fixed extent of 100, so the margin must be below 50 here, even if the
  // requested extents have room for more.
  if (layout.way != layout.Distances || !flags.scaleCoords) return {};
  constexpr double kExtent = 100;  // independent of the requested extents
  wishes.fixedExtent = kExtent;
  const bool isThere = kExtent > 2 * sizes.margin;
  return isThere ? Status() : ccx.journal->Report(ZOLT_E_PARAMETER_VALUE, {sizes.margin, "margin"});
}

}  // namespace

void SettleCommunities(const GraphNumbers& numbers, GraphFlags& flags) {
  // The order matters: layouts or centrality of communities need the communities, so they turn
  // them on again even for distances.
  if (numbers.layout == GraphNumbers::kDistances) flags.community = 0;
  if (flags.commLayouts || flags.commCentrality) flags.community = 1;
}

Status ReadGraphWishes(RequestContext& ccx, const GraphFlags& flags, const GraphNumbers& numbers,
                       const GraphSizes& sizes, GraphWishes& wishes) {
  const bool isSprings = numbers.layout == GraphNumbers::kSprings,
             isAllPairs = numbers.layout == GraphNumbers::kAllPairs,
             isSeparated =
                 numbers.separator == GraphNumbers::kVertices || numbers.separator == GraphNumbers::kEdges;
  wishes.places = numbers.niters > 0 && !flags.noCoord;
  wishes.centrality = flags.centrality;
  wishes.communityPlaces = flags.commLayouts;
  wishes.communityCentrality = flags.commCentrality;
  wishes.communities = flags.community;
  // Springs can have colors with any separator, all pairs only with one of the two known ones, and
  // distances never.
  wishes.colors = !flags.noColor && flags.graphPartition && (isSprings || (isAllPairs && isSeparated));
  wishes.border = numbers.separator == GraphNumbers::kVertices ? Border::OfVertices : Border::None;
  wishes.mostColors = sizes.maxNodes;
  wishes.colorStructure = wishes.colors && isSprings && numbers.structural & GraphNumbers::kColors;
  wishes.communityStructure =
      wishes.communities && isSprings && numbers.structural & GraphNumbers::kCommunities;
  wishes.community = {.way = numbers.commalg,
                      .mostRounds = numbers.commiters,
                      .most = numbers.commmax,
                      .keepsOwn = flags.commPrecedence != 0};
  // The algorithm is checked only if communities are wanted; otherwise a number out of range goes
  // unnoticed.
  if (wishes.communities && (numbers.commalg < 0 || numbers.commalg > CommunityOptions::ByColorOnThreads)) {
    return ccx.journal->Report(ZOLT_E_BAD_PARM_VALUE, {std::int64_t{numbers.commalg}, "commalg"});
  }
  const bool hasLayouts =
      wishes.places || wishes.communityPlaces || wishes.colorStructure || wishes.communityStructure;
  return hasLayouts ? ReadLayout(ccx, flags, numbers, sizes, wishes) : Status();
}

}  // namespace zolt
