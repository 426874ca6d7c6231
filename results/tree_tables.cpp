/*
 * Reports decision trees and forests as tables: split statistics by node, importance of variables,
 * a summary of a forest and one row per tree. The functions are independent of each other and only
 * read what training left behind. Statistics, importances and split columns refer to variables by
 * their index in the columns of the design, so these lists must keep the same order. A target,
 * where it has a place in them, is skipped rather than removed.
 */
#include "results/tree_tables.h"

#include <algorithm>
#include <utility>

#include "results/layout.h"
#include "runtime/util/number_order.h"
#include "tables/table.h"

namespace zolt {

QJTable DTreeVarStatInfo(const RequestContext& ccx, const TreeDesign& design, const GrownTree& tree) {
  QJTable table = MakeQJTab(ccx, U"DTreeVarStatInfo", RowOrigin());
  table.AddColumns({{U"NodeID"}, {U"Variable", CellType::Character}});
  // Regression has a single measure per split and classification has six, so the same test has to
  // choose the columns here and the cells below.
  if (design.isRegression) {
    table.AddColumns({{U"Gain"}});
  } else {
    table.AddColumns(
        {{U"ChiSq"}, {U"G2"}, {U"PValueChiSq"}, {U"PValueG2"}, {U"LogWorthChiSq"}, {U"LogWorthG2"}});
  }
  // NodeID is the position in tree.statistics and starts at 0, unlike the numbers of trees in
  // TreeInfo.
  for (std::size_t node = 0; node < tree.statistics.size(); ++node) {
    const std::vector<SplitStats>& statistics = tree.statistics[node];
    for (std::size_t i = 0; i < statistics.size(); ++i) {
      if (i == design.target) continue;
      const TextView name = design.columns[i].Column().name;
      const SplitStats& found = statistics[i];
      if (design.isRegression) {
        table.AddRow(node, name, found.gain);
      } else {
        table.AddRow(node, name, found.chiSq, found.g2, found.pValueChiSq, found.pValueG2,
                     found.logWorthChiSq, found.logWorthG2);
      }
    }
  }
  return table;
}

QJTable VarImpInfo(const RequestContext& ccx, TextView name, const TreeDesign& design,
                   const Importance& found) {
  QJTable table = MakeQJTab(ccx, name, RowOrigin());
  table.AddColumns({{U"VarName", CellType::Character}, {U"Importance"}, {U"Std"}});
  std::vector<std::int32_t> order = IndexVec(found.means);
  // Reverses the whole order from IndexVec, so variables with equal means change places too.
  std::ranges::reverse(order);
  for (const std::int32_t each : order) {
    const auto i = static_cast<std::size_t>(each);
    if (i == design.target) continue;
    table.AddRow(TextView(design.columns[i].Column().name), found.means[i], found.deviations[i]);
  }
  return table;
}

QJTable ForestInfo(const RequestContext& ccx, const ForestReport& report) {
  // The names are bound by position, not by name: a member added to or moved within ForestReport
  // must be followed here.
  const auto& [design, rules, forest, seed, trees, fraction, errors] = report;
  // The smallest and largest elements are dereferenced below, so the report must have at least one
  // tree.
  std::vector<double> levels, nodes;
  for (const GrownTree& tree : trees) {
    levels.push_back(tree.Levels());
    nodes.push_back(static_cast<double>(tree.nodes.size()));
  }
  QJTable table = MakeQJTab(ccx, U"ForestInfo", RowOrigin());
  table.AddColumns({{U"Descr", CellType::Character}, {U"Value"}});
  table.AddRow(ZOLT_T_FORESTTAB_96E, rules.split.mostBranches);
  table.AddRow(ZOLT_T_FORESTTAB_96F, rules.mostLevels);
  table.AddRow(ZOLT_T_FORESTTAB_970, design.inputBins);
  table.AddRow(ZOLT_T_FORESTTAB_971, trees.size());
  table.AddRow(ZOLT_T_FORESTTAB_974, design.columns.size());
  table.AddRow(ZOLT_T_FORESTTAB_975, forest.columnsPerNode);
  table.AddRow(ZOLT_T_MODELTAB_950, seed);
  table.AddRow(ZOLT_T_FORESTTAB_972, fraction);
  table.AddRow(ZOLT_T_FORESTTAB_977, *std::ranges::min_element(levels));
  table.AddRow(ZOLT_T_FORESTTAB_978, *std::ranges::max_element(levels));
  table.AddRow(ZOLT_T_FORESTTAB_979, *std::ranges::min_element(nodes));
  table.AddRow(ZOLT_T_FORESTTAB_97A, *std::ranges::max_element(nodes));
  // The last error is the one that covers the whole forest; without recorded errors the row stays,
  // with a missing value.
  table.AddRow(design.isRegression ? ZOLT_T_FORESTTAB_9C0 : ZOLT_T_FORESTTAB_983,
               errors.empty() ? kMissing : errors.back());
  return table;
}

QJTable TreeInfo(const RequestContext& ccx, const ForestReport& report) {
  QJTable table = MakeQJTab(ccx, U"TreeInfo", RowOrigin());
  table.AddColumns({{U"Tree"},
                    {U"Variables", CellType::Character},
                    {U"NObs"},
                    {U"NDistObs"},
                    {U"Nodes"},
                    {U"NumLeaves"},
                    {U"Levels"},
                    {U"MCR"}});
  // The same condition adds the cell at the end of each row. If there are errors, there must be
  // one for each tree.
  if (!report.errors.empty()) table.AddColumns({{U"CumOOBErr"}});
  for (std::size_t i = 0; i < report.trees.size(); ++i) {
    const auto& nodes = report.trees[i].nodes;
    std::vector<std::int32_t> columns;
    double leaves = 0, errors = 0;
    for (const GrownNode& node : nodes) {
      if (node.children.empty()) {
        ++leaves;
        // Weights each leaf by its rows. Leaves of 30 rows with rate 0.1 and 70 rows with rate 0.2
        // add up to 3 + 14 = 17, which over 100 rows at the root gives 0.17.
        errors += node.rows * node.ErrorRate();
      } else if (std::ranges::find(columns, node.column) == columns.end()) {
        // Columns are listed in the order of their first split, and once columnsPerNode of them
        // are kept, further ones are dropped. The comparison uses cmp_less because a plain one
        // could convert a negative number to a huge unsigned one.
        if (std::cmp_less(columns.size(), report.forest.columnsPerNode)) columns.push_back(node.column);
      }
    }
    constexpr std::size_t kLongest = 144;
    const Transcoder& encoding = *ccx.visible.table->encoding;
    std::string names;
    for (const std::int32_t column : columns) {
      if (!names.empty()) names += ' ';
      names += encoding.Encode(report.design.columns[static_cast<std::size_t>(column)].Column().name);
    }
    const GrownNode& root = nodes.front();
    // A root without rows is itself a leaf, yet the tree is shown with 0 leaves, and its error is
    // missing instead of 0 / 0.
    const bool isEmpty = root.rows == 0;
    table.Add(i + 1);
    table.Add(encoding.Cut(names, kLongest));
    for (const double number :
         {root.rows, report.trees[i].distinctRows, static_cast<double>(nodes.size()), isEmpty ? 0 : leaves,
          static_cast<double>(report.trees[i].Levels()), isEmpty ? kMissing : errors / root.rows}) {
      table.Add(number);
    }
    if (!report.errors.empty()) table.Add(report.errors[i]);
    table.EndRow();
  }
  return table;
}

}  // namespace zolt
