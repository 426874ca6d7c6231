// Codes of the actions that clients can request: QJPLIM_ACTION::action. They are implemented in the folders
// of actions/.
#pragma once

#include <cstdint>

namespace zolt::action {

inline constexpr std::int32_t addTable = 2;
inline constexpr std::int32_t addQJZUDTable = 3;
inline constexpr std::int32_t dropTable = 4;
inline constexpr std::int32_t loadTable = 5;
inline constexpr std::int32_t terminate = 6;
inline constexpr std::int32_t tableInfo = 7;
inline constexpr std::int32_t summary = 8;
inline constexpr std::int32_t histogram = 9;
inline constexpr std::int32_t frequency = 10;
inline constexpr std::int32_t regression = 11;
inline constexpr std::int32_t correlation = 12;
inline constexpr std::int32_t columnInfo = 13;
inline constexpr std::int32_t scatterPlot = 14;
inline constexpr std::int32_t kernelDensityEstimation = 15;
inline constexpr std::int32_t fetchRows = 16;
inline constexpr std::int32_t scatterPlotMatrix = 17;
inline constexpr std::int32_t numRows = 18;
inline constexpr std::int32_t classLevels = 19;
inline constexpr std::int32_t regCorr = 20;
inline constexpr std::int32_t distinctCount = 22;
inline constexpr std::int32_t addDimension = 23;
inline constexpr std::int32_t dimensionInfo = 24;
inline constexpr std::int32_t mdQuery = 25;
inline constexpr std::int32_t computedColumn = 26;
inline constexpr std::int32_t removeTable = 27;
inline constexpr std::int32_t boxPlot = 28;
inline constexpr std::int32_t percentiles = 29;
inline constexpr std::int32_t pSpline = 30;
inline constexpr std::int32_t addSortOrder = 31;
inline constexpr std::int32_t sortOrderInfo = 32;
inline constexpr std::int32_t crossTab = 33;
inline constexpr std::int32_t directZolt = 34;
inline constexpr std::int32_t realScatterPlot = 35;
inline constexpr std::int32_t logistic = 36;
inline constexpr std::int32_t serverInfo = 37;
inline constexpr std::int32_t parallelCoord = 38;
inline constexpr std::int32_t appendTable = 39;
inline constexpr std::int32_t saveTable = 40;
inline constexpr std::int32_t checkWritePerm = 41;
inline constexpr std::int32_t mdSummary = 42;
inline constexpr std::int32_t partitionInfo = 43;
inline constexpr std::int32_t distributionInfo = 44;
inline constexpr std::int32_t decisionTree = 47;
inline constexpr std::int32_t executeExternal = 48;
inline constexpr std::int32_t setParm = 49;
inline constexpr std::int32_t cluster = 50;
inline constexpr std::int32_t topK = 51;
inline constexpr std::int32_t partitionTable = 52;
inline constexpr std::int32_t deleteRows = 53;
inline constexpr std::int32_t deriveTable = 54;
inline constexpr std::int32_t promote = 55;
inline constexpr std::int32_t score = 56;
inline constexpr std::int32_t optimize = 57;
inline constexpr std::int32_t loadCube = 58;
inline constexpr std::int32_t recommender = 59;
inline constexpr std::int32_t serverVersion = 60;
inline constexpr std::int32_t update = 61;
inline constexpr std::int32_t fitModel = 62;
inline constexpr std::int32_t forecast = 64;
inline constexpr std::int32_t groupBy = 65;
inline constexpr std::int32_t purgeTemptables = 66;
inline constexpr std::int32_t setTableLifetime = 67;
inline constexpr std::int32_t defineSchema = 68;
inline constexpr std::int32_t settables = 69;
inline constexpr std::int32_t exportTable = 70;
inline constexpr std::int32_t importTable = 71;
inline constexpr std::int32_t randomForest = 72;
inline constexpr std::int32_t streamScore = 73;
inline constexpr std::int32_t txtParse = 74;
inline constexpr std::int32_t assess = 75;
inline constexpr std::int32_t fetchRowsOBY = 76;
inline constexpr std::int32_t createTable = 77;
inline constexpr std::int32_t arm = 78;
inline constexpr std::int32_t partDistinct = 79;
inline constexpr std::int32_t compress = 80;
inline constexpr std::int32_t uncompress = 81;
inline constexpr std::int32_t aggregate = 82;
inline constexpr std::int32_t hypergroup = 83;
inline constexpr std::int32_t graph = 84;
inline constexpr std::int32_t hypGrpWhere = 85;
inline constexpr std::int32_t neural = 93;
inline constexpr std::int32_t transform = 94;
inline constexpr std::int32_t addRankTempTable = 95;
inline constexpr std::int32_t pullTable = 96;
inline constexpr std::int32_t tableSize = 97;

}  // namespace zolt::action
