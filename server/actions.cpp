#include "server/actions.h"

#include <algorithm>

#include "actions/changes/actions.h"
#include "actions/derived/actions.h"
#include "actions/distributions/actions.h"
#include "actions/files/actions.h"
#include "actions/groups/actions.h"
#include "actions/models/actions.h"
#include "actions/rows/actions.h"
#include "actions/stats/actions.h"
#include "actions/tables/actions.h"
#include "actions/trees/actions.h"
#include "request/action_codes.h"
#include "server/administration.h"

namespace zolt {
namespace {

using enum Action::Admission;
using enum Action::Reply;

// For actions that end with the access check.
Status Nothing(RequestContext&) { return {}; }

Status Unknown(RequestContext&) { return ZOLT_E_TABLE_STATE_807; }

constexpr Action Asking(Action action, Status (*ask)(RequestContext& ccx)) {
  action.ask = ask;
  return action;
}

constexpr Action kActions[] = {
    {action::addTable, "AddTable", Counted, AddTable, TableUse::Upload},
    {action::dropTable, "DropTable", Counted, DropTable, TableUse::Modify},
    {action::terminate, "Terminate", Free, Terminate},
    {action::tableInfo, "TableInfo", FreeWithoutBody, TableInfo, TableUse::Look, FromGeneral},
    {action::summary, "Summary", Counted, Summary, TableUse::Read, FromGeneral, GivesTable::OfGroups},
    {action::histogram, "Histogram", Counted, Histogram, TableUse::Read, FromGeneral},
    {action::frequency, "Frequency", Counted, Frequency, TableUse::Read, FromGeneral},
    {action::regression, "Regression", Counted, Regression, TableUse::Read, FromGeneral},
    {action::correlation, "Correlation", Counted, Correlation, TableUse::Read, FromGeneral},
    {action::columnInfo, "ColumnInfo", Counted, ColumnInfo, TableUse::Read, FromGeneral},
    {action::fetchRows, "FetchRows", Counted, FetchRows, TableUse::Read},
    {action::scatterPlot, "ScatterPlot", Counted, ScatterPlot, TableUse::Read, FromGeneral},
    {action::kernelDensityEstimation, "KernelDensityEstimation", Counted, KernelDensityEstimation,
     TableUse::Read, FromGeneral},
    {action::scatterPlotMatrix, "ScatterPlotMatrix", Counted, ScatterPlotMatrix, TableUse::Read, FromGeneral},
    {action::numRows, "NumRows", Counted, NumRows, TableUse::Read, FromGeneral},
    {action::classLevels, "ClassLevels", Counted, ClassLevels, TableUse::Read, FromGeneral},
    {action::regCorr, "RegCorr", Counted, RegCorr, TableUse::Read, FromGeneral},
    {action::distinctCount, "DistinctCount", Counted, DistinctCount, TableUse::Read, FromGeneral,
     GivesTable::OfGroups},
    {action::boxPlot, "BoxPlot", Counted, BoxPlot, TableUse::Read, FromGeneral},
    {action::percentiles, "Percentiles", Counted, GetPercentiles, TableUse::Read, FromGeneral,
     GivesTable::Always},
    {action::dimensionInfo, "Dimensioninfo", Counted, Dimensioninfo, TableUse::Read, FromGeneral},
    {action::computedColumn, "ComputedColumn", Counted, ComputedColumn, TableUse::Change, FromGeneral},
    {action::removeTable, "removeTable", Counted, removeTable, TableUse::Undo},
    {action::addSortOrder, "AddSortOrder", Counted, AddSortOrder, TableUse::Read, FromGeneral},
    {action::sortOrderInfo, "SortOrderInfo", Counted, SortOrderInfo, TableUse::Read, FromGeneral},
    {action::pSpline, "PSpline", Counted, ComputePSplineFit, TableUse::Read, FromGeneral},
    {action::mdSummary, "MDSummary", Counted, MDSummary, TableUse::Read, FromGeneral, GivesTable::Always},
    {action::crossTab, "CrossTab", Counted, CrossTab, TableUse::Read, FromGeneral, GivesTable::OfGroups},
    {action::directZolt, "DirectZolt", Counted, DirectZolt, TableUse::Upload},
    {action::realScatterPlot, "RealScatterPlot", Counted, RealScatterPlot, TableUse::Read, FromGeneral},
    {action::serverInfo, "ServerInfo", FreeWithoutBody, ServerInfo, TableUse::None, FromGeneral},
    {action::saveTable, "SaveTable", Counted, SaveTable, TableUse::Read, FromGeneral},
    {action::loadCube, "LoadCube", Counted, LoadCube, TableUse::Upload, FromGeneral},
    {action::parallelCoord, "ParallelCoord", Counted, ParallelCoord, TableUse::Read, FromGeneral},
    {action::appendTable, "AppendTable", Counted, AppendTableData, TableUse::Modify, FromGeneral},
    {action::checkWritePerm, "CheckWritePerm", Counted, Nothing, TableUse::Test, FromGeneral},
    {action::topK, "TopK", Counted, TopK, TableUse::Read, FromGeneral},
    {action::partitionInfo, "PartitionInfo", Counted, PartitionInfo, TableUse::Read, FromGeneral},
    {action::distributionInfo, "DistributionInfo", Counted, DistributionInfo, TableUse::Read, FromGeneral},
    Asking({action::setParm, "SetParm", Counted, SetParm}, AskToSetParm),
    {action::partitionTable, "PartitionTable", Counted, RedistributeData, TableUse::Read, FromGeneral,
     GivesTable::Always},
    {action::deleteRows, "DELETEROWS", Counted, DeleteTheRows, TableUse::Change, FromGeneral},
    {action::deriveTable, "DeriveTable", Counted, DeriveTable, TableUse::Read, FromGeneral,
     GivesTable::Always},
    {action::promote, "Promote", Counted, Promote, TableUse::Publish, FromGeneral},
    {action::score, "Score", Counted, ScoreTable, TableUse::Read, FromGeneral, GivesTable::Always},
    {action::optimize, "Optimize", Counted, Optimize, TableUse::Read, FromGeneral},
    {action::serverVersion, "ServerVersion", Counted, ServerVersion, TableUse::None, FromGeneral},
    {action::update, "Update", Counted, UpdateTableData, TableUse::Change, FromGeneral},
    {action::fitModel, "FitModel", Counted, FitModel, TableUse::Read, FromGeneral, GivesTable::Always},
    {action::assess, "Assess", Counted, Assess, TableUse::Read, FromGeneral, GivesTable::Always},
    {action::decisionTree, "DecisionTree", Counted, DecisionTree, TableUse::Read, FromGeneral,
     GivesTable::Always},
    {action::randomForest, "RandomForest", Counted, RandomForest, TableUse::Read, FromGeneral,
     GivesTable::Always},
    {action::groupBy, "GroupBy", Counted, GroupByScores, TableUse::Read, FromGeneral, GivesTable::Always},
    Asking({action::purgeTemptables, "PurgeTemptables", Counted, PurgeTemptables}, AskToPurge),
    {action::setTableLifetime, "Settablelifetime", Counted, Settablelifetime, TableUse::Manage},
    {action::defineSchema, "DefineSchema", Counted, MakeSchema, TableUse::Read, FromGeneral,
     GivesTable::Always},
    {action::settables, "Settables", Counted, AppendTables, TableUse::Change, FromGeneral},
    {action::streamScore, "", Counted, StreamScore, TableUse::Read, FromGeneral},
    {action::fetchRowsOBY, "", Counted, FetchRows, TableUse::Read},
    {action::createTable, "", Counted, CreateTable, TableUse::Create},
    {action::exportTable, "ExportTable", Counted, ExportTable, TableUse::Read},
    {action::importTable, "ImportTable", Counted, ImportTable, TableUse::Upload},
    {action::partDistinct, "PartDistinct", Counted, PartDistinct, TableUse::Read, FromGeneral,
     GivesTable::Always},
    {action::compress, "Compress", Counted, CompressUncompress, TableUse::Read, FromAll, GivesTable::Always},
    {action::uncompress, "Uncompress", Counted, CompressUncompress, TableUse::Read, FromAll,
     GivesTable::Always},
};

}  // namespace

std::span<const Action> Actions() { return kActions; }

const Action& FindAction(std::int32_t code) {
  static constexpr Action kUnknown{0, "", Counted, Unknown};
  const auto* found = std::find_if(std::begin(kActions), std::end(kActions),
                                   [code](const Action& action) { return action.code == code; });
  return found == std::end(kActions) ? kUnknown : *found;
}

}  // namespace zolt
