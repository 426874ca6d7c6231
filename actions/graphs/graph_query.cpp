#include "actions/graphs/graph_query.h"

#include <algorithm>
#include <cmath>

namespace zolt {
namespace {

LayoutOptions::Algorithm AlgorithmOf(std::int32_t layout) {
  return layout == GraphNumbers::kSprings    ? LayoutOptions::Springs
         : layout == GraphNumbers::kAllPairs ? LayoutOptions::AllPairs
                                             : LayoutOptions::Distances;
}

Status ReadLayout(RequestContext& ccx, const GraphFlags& flags, const GraphNumbers& numbers,
                  const GraphSizes& sizes, GraphQuery& graphQuery) {
  constexpr double kUsualRest = 0.01, kLeastFarAway = 0.5;
  constexpr double kMostExtent = 1e290;  // limits the sum of all coordinates
  const bool isFlat = !flags.threeD;
  LayoutOptions& layout = graphQuery.layout;
  layout.algorithm = AlgorithmOf(numbers.layout);
  layout.isFlat = isFlat;
  layout.mostRounds = numbers.niters;
  layout.rest = sizes.c > 0 ? std::min(sizes.c, 1.0) : kUsualRest;
  layout.farAway = sizes.faraway > kLeastFarAway ? sizes.faraway : kLeastFarAway;
  graphQuery.margin = sizes.margin;
  graphQuery.angles = {isFlat, flags.radians != 0, flags.topLeft != 0};

  const std::pair<const char*, double> extents[] = {
      {"width", sizes.width}, {"length", sizes.length}, {"height", sizes.height}};
  for (std::size_t i = 0; i < (isFlat ? 2 : 3); ++i) {
    const auto& [name, extent] = extents[i];
    layout.extents[i] = extent - 2 * sizes.margin;
    const auto isPossible = [](double its) { return its > 0 && its <= kMostExtent; };
    if (!isPossible(extent)) return ccx.journal->Report(ZOLT_E_PARAMETER_VALUE, {extent, name});
    if (!isPossible(layout.extents[i])) {
      return ccx.journal->Report(ZOLT_E_PARAMETER_VALUE, {sizes.margin, "margin"});
    }
  }
  if (layout.algorithm != layout.Distances || !flags.scaleCoords) return {};
  constexpr double kExtent = 100;  // independent of the requested extents
  graphQuery.fixedExtent = kExtent;
  const bool isThere = kExtent > 2 * sizes.margin;
  return isThere ? Status() : ccx.journal->Report(ZOLT_E_PARAMETER_VALUE, {sizes.margin, "margin"});
}

}  // namespace

void CompleteCommunityOptions(const GraphNumbers& numbers, GraphFlags& flags) {
  if (numbers.layout == GraphNumbers::kDistances) flags.community = 0;
  if (flags.commLayouts || flags.commCentrality) flags.community = 1;
}

Status ReadGraphQuery(RequestContext& ccx, const GraphFlags& flags, const GraphNumbers& numbers,
                      const GraphSizes& sizes, GraphQuery& graphQuery) {
  const bool isSprings = numbers.layout == GraphNumbers::kSprings,
             isAllPairs = numbers.layout == GraphNumbers::kAllPairs,
             isSeparated =
                 numbers.separator == GraphNumbers::kVertices || numbers.separator == GraphNumbers::kEdges;
  graphQuery.places = numbers.niters > 0 && !flags.noCoord;
  graphQuery.centrality = flags.centrality;
  graphQuery.communityPlaces = flags.commLayouts;
  graphQuery.communityCentrality = flags.commCentrality;
  graphQuery.communities = flags.community;
  graphQuery.colors = !flags.noColor && flags.graphPartition && (isSprings || (isAllPairs && isSeparated));
  graphQuery.border = numbers.separator == GraphNumbers::kVertices ? Border::OfVertices : Border::None;
  graphQuery.mostColors = sizes.maxNodes;
  graphQuery.colorStructure = graphQuery.colors && isSprings && numbers.structural & GraphNumbers::kColors;
  graphQuery.communityStructure =
      graphQuery.communities && isSprings && numbers.structural & GraphNumbers::kCommunities;
  graphQuery.community = {.algorithm = numbers.commalg,
                          .mostRounds = numbers.commiters,
                          .most = numbers.commmax,
                          .keepsOwn = flags.commPrecedence != 0,
                          .countsEdges = IsOurClient(ccx) && numbers.commalg == CommunityOptions::Modularity};
  graphQuery.keepsUnconnected = IsOurClient(ccx);
  graphQuery.numbersAllCommunities = IsOurClient(ccx) &&
                                     numbers.flags & GraphNumbers::kNumberAllCommunities &&
                                     !graphQuery.communityStructure;
  if (graphQuery.communities && (numbers.commalg < 0 || numbers.commalg > CommunityOptions::Modularity)) {
    return ccx.journal->Report(ZOLT_E_BAD_PARM_VALUE, {std::int64_t{numbers.commalg}, "commalg"});
  }
  const bool hasLayouts = graphQuery.places || graphQuery.communityPlaces || graphQuery.colorStructure ||
                          graphQuery.communityStructure;
  return hasLayouts ? ReadLayout(ccx, flags, numbers, sizes, graphQuery) : Status();
}

}  // namespace zolt
