// Records of the graph actions in the wire format.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

// Options for the measures. Both records below contain them.
struct GraphFlags {
  char scaleCoords = 0, noPendants = 0, graphPartition = 0, noColor = 0, noCoord = 0, community = 0,
       commPrecedence = 0, commLayouts = 0, commCentrality = 0, centrality = 0, radians = 0, topLeft = 0,
       threeD = 0;
};
static_assert(sizeof(GraphFlags) == 13);

// Methods and integer limits for measures of graphs, and the layout of their result.
struct GraphNumbers {
  enum Layout : std::int32_t { kDistances = 0, kAllPairs = 2, kSprings = 4 };
  enum Separator : std::int32_t { kVertices = 1, kEdges = 2 };
  enum Structural : std::int32_t { kColors = 1, kCommunities = 2 };  // can be combined
  enum RowTable : std::int32_t { kNever = 0, kAlways = 1, kForSeveral = 2 };
  enum Flag : std::int32_t {
    kWide = 0x1,  // names are in UTF-32, and the result doesn't contain the number of tables
    // Number communities over all components, instead of from 0 on in each. Only our own client sets it.
    kNumberAllCommunities = 0x2,
  };

  std::int32_t niters = 1000;
  std::int32_t closeIters = 3;  // unused, like noPendants and highDegree
  std::int32_t layout = kSprings;
  std::int32_t separator = 0;
  std::int32_t structural = 0;
  std::int32_t commiters = 10;
  std::int32_t commmax = 0;
  std::int32_t commalg = 4;
  std::int32_t createTempLast = kAlways;
  std::int32_t flags = 0;
};
static_assert(sizeof(GraphNumbers) == 40);

// Dimensions and tolerances for the layout of graphs.
struct GraphSizes {
  std::int64_t maxNodes = 4;  // number of colors
  double width = 100;
  double length = 100;
  double height = 100;
  double margin = 10;
  double highDegree = 0.75;
  double c = 0.01;     // a layout ends when its steps are shorter
  double faraway = 1;  // distance from which vertices are approximated by groups
};
static_assert(sizeof(GraphSizes) == 64);

// Followed by the names of the columns and of formats.
struct QJPLIM_GRAPH_PARMS {
  enum Column { kSource, kTarget, kFirstAttribute, kSupply = 5, kDemand, kColumns };

  std::int32_t counts[kColumns] = {};  // 0: no such column
  std::int32_t formatCount = 0;
  Slot names[kColumns];
  Slot formatNames;
  std::int32_t nameLengths[kColumns] = {};  // in characters, including the NUL
  std::int32_t formatNamesLength = 0;
  char reserved1[8] = {};
  double reserved2[6] = {};
  std::int32_t reserved3[2] = {};
  char reserved4[404] = {};
  char graphOutput = 1;
  char reserved5[4] = {};
  char redistribute = 0;
  GraphFlags options = {};
  char reserved6 = 0;
  GraphNumbers numbers;
  GraphSizes sizes;
};
static_assert(sizeof(QJPLIM_GRAPH_PARMS) == 720);
static_assert(offsetof(QJPLIM_GRAPH_PARMS, graphOutput) == 596);
static_assert(offsetof(QJPLIM_GRAPH_PARMS, options) == 602);
static_assert(offsetof(QJPLIM_GRAPH_PARMS, numbers) == 616);
static_assert(offsetof(QJPLIM_GRAPH_PARMS, sizes) == 656);

// Requests hypergroups: the connected components of a graph whose edges are the rows, each of which links the
// values of several columns. Followed by names, whose order depends on the flags.
struct QJPLIM_HYPGRP_PARMS {
  Slot varNames;
  std::int32_t varNameCount = 0;
  std::int32_t varNamesLength = 0;  // characters
  Slot varNamesText;
  std::int32_t varNamesTextLength = 0;  // bytes
  std::int32_t reserved1 = 0;
  Slot formatNames;
  std::int32_t formatCount = 0;
  std::int32_t formatNamesLength = 0;  // characters
  Slot tempTableVarNames;
  std::int32_t tempTableVarCount = 0;
  std::int32_t tempTableVarNamesLength = 0;  // characters
  std::int32_t namespaceCount = 0;
  std::int32_t reserved2 = 0;
  Slot reserved3;
  std::int32_t reserved4 = 0;
  GraphFlags options = {};
  char reserved5[3] = {};
  GraphNumbers numbers;
  std::int32_t reserved6 = 0;
  GraphSizes sizes;
};
static_assert(sizeof(QJPLIM_HYPGRP_PARMS) == 208);
static_assert(offsetof(QJPLIM_HYPGRP_PARMS, options) == 84);
static_assert(offsetof(QJPLIM_HYPGRP_PARMS, numbers) == 100);
static_assert(offsetof(QJPLIM_HYPGRP_PARMS, sizes) == 144);

// Requests the values of the first column in the selected rows; the second one only has to exist. Followed by
// both names.
struct QJPLIM_HYPGRPWHERE_PARMS {
  char reserved[200] = {};
  Slot names[2];
  std::int32_t firstVarNameLength = 0;  // characters
  std::int32_t secondVarNameLength = 0;
};
static_assert(sizeof(QJPLIM_HYPGRPWHERE_PARMS) == 224);

// The tables of a result, by position.
enum class GraphTable : std::uint8_t {
  Rows,
  Vertices,
  Pairs = 3,
  Journal,
  ColorNodes,
  ColorEdges,
  CommunityNodes,
  CommunityEdges,
  Count
};

}  // namespace zolt
#pragma GCC diagnostic pop
