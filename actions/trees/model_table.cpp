#include "actions/trees/model_table.h"

#include <algorithm>

#include "engines/new_tables/model_rows.h"

namespace zolt {
namespace {

// Properties that all nodes of a table share.
struct TableForm {
  bool isForest = false;
  bool hasTexts = false;  // predicts texts
  std::size_t branches = 0;
};

// The row of a node.
struct NodeRow {
  std::int32_t tree = 0, number = 0;
  Text target{}, parent{};
  std::int32_t textWidth = 1;
  TargetLevels levels{};
  TreeNode node{};

  void Describe(ModelRow& row, const TableForm& form);
};

// Clients rely on the order of the columns.
void NodeRow::Describe(ModelRow& row, const TableForm& form) {
  std::int32_t isNumeric = node.isNumeric, kind = node.isNominal ? 1 : 2;
  row.Value(U"_Target_", target);
  const std::size_t classes = row.Count(U"_NumClassLevel_", node.shares.size());
  row.List(U"_CI", node.shares, classes);
  row.Value(U"_VarType_", isNumeric);
  row.Value(U"_DTreeVarType_", kind);
  row.Value(U"_TargetLevel_", node.predicted);
  row.Note(U"_VarID_", node.column);
  const std::size_t children = row.Count(U"_NumChild_", node.children.size());
  const bool hasPlace = !form.isForest && node.IsLeaf() && !row.IsRead();  // at least one column for children
  if (hasPlace) node.children = {-1};
  row.List(U"_ID", node.children, children);
  if (hasPlace) node.children.clear();
  const std::size_t most = row.Count(U"_MaxNumBranches_", form.branches);
  const std::size_t branches = row.Count(U"_NumBranches_", node.levels.size());
  row.Check(branches <= most);
  row.List(U"_BL", node.levels, branches);
  std::vector<std::int32_t> lengths;
  for (const std::string& text : node.texts) lengths.push_back(std::max(static_cast<int>(text.size()), 1));
  row.List(U"_NameL", lengths, branches);
  row.List(U"_Val", node.texts, branches);
  row.List(U"_Lower", node.lower, branches);
  row.List(U"_Upper", node.upper, branches);
  row.Value(U"_Mean_", node.mean);
  row.Value(U"_Std_", node.deviation);
  row.Value(U"_NMiss_", node.missingRows);
  row.Value(U"_MaxLevelNameL_", textWidth, 1);
  row.Check(std::ranges::all_of(lengths, [&](std::int32_t length) { return length <= textWidth; }));
  if (form.hasTexts) {
    levels.width = row.Count(U"_TargetFmtNameL_", levels.width);
    row.List(U"_TargetVal", levels.texts, classes);
  } else {
    row.List(U"_TargetL", levels.lower, classes);
    row.List(U"_TargetU", levels.upper, classes);
  }
  row.Value(U"_NodeID_", number);
  row.Value(U"_TreeLevel_", node.level);
  row.Value(U"_Parent_", node.parent, -1);
  row.Note(U"_ParentName_", parent);
  row.Note(U"_NodeType_", std::string(node.Type()));
  row.Value(U"_NodeName_", node.name);
  row.Value(U"_Gain_", node.gain);
  row.Value(U"_NumObs_", node.rows);
  row.Check(!(node.gain < 0 || node.rows < 0));  // also accepts missing values
  if (form.hasTexts) {
    row.Value(U"_TargetValue_", node.text);
  } else {
    row.Value(classes == 1 ? U"_TargetMean_" : U"_TargetLowerbd_", node.low);
    row.Value(classes == 1 ? U"_TargetStd_" : U"_TargetUpperbd_", node.high);
  }
  if (form.isForest) row.Value(U"_TreeID_", tree);
  if (!row.IsRead()) return;
  node.isNumeric = isNumeric == 1;
  node.isNominal = kind == 1;
  for (std::size_t i = 0; i < node.texts.size() && i < lengths.size(); ++i) {
    node.texts[i].resize(std::min(node.texts[i].size(), static_cast<std::size_t>(lengths[i])));
    row.Recode(node.texts[i]);
  }
  for (std::string& text : levels.texts) row.Recode(text);
  row.Recode(node.text);
  levels.width = row.Recoded(levels.width);
  textWidth = static_cast<std::int32_t>(row.Recoded(static_cast<std::size_t>(textWidth)));
}

// Converts the nodes of a forest to rows, one after the other.
class NodeRows {
 public:
  explicit NodeRows(const Forest& itsForest) : forest(itsForest) {
    for (std::int32_t tree = 0; std::cmp_less(tree, forest.trees.size()); ++tree) {
      for (std::int32_t node = 0; std::cmp_less(node, TreeAt(tree).nodes.size()); ++node) {
        places.push_back({tree, node});
      }
    }
  }

  std::size_t Size() const { return places.size(); }

  NodeRow& Find(std::size_t i) {
    std::tie(row.tree, row.number) = places[i];
    const TreeModel& tree = TreeAt(row.tree);
    row.target = tree.target;
    row.textWidth = static_cast<std::int32_t>(tree.textWidth);
    row.node = tree.At(row.number);
    TreeNode& node = row.node;
    row.parent = node.parent < 0 ? Text() : tree.At(node.parent).name;
    if (levels != node.target) row.levels = *(levels = node.target);
    // Columns of text and numeric branches are always present.
    if (node.texts.empty()) {
      node.texts.assign(node.levels.size(), "N");
    } else {
      node.lower.assign(node.levels.size(), 0);
      node.upper = node.lower;
    }
    return row;
  }

 private:
  const TreeModel& TreeAt(std::int32_t tree) const { return forest.trees[static_cast<std::size_t>(tree)]; }

  const Forest& forest;
  std::vector<std::pair<std::int32_t, std::int32_t>> places;  // trees and their nodes
  std::shared_ptr<const TargetLevels> levels;                 // current levels of `row`
  NodeRow row;
};

// Reconstructs trees from their nodes. Returns false if a node is missing or duplicate.
bool Assemble(std::vector<NodeRow>& nodes, Forest& forest) {
  std::ranges::sort(nodes, {}, [](const NodeRow& node) { return std::pair(node.tree, node.number); });
  for (NodeRow& node : nodes) {
    if (node.number == 0) forest.trees.emplace_back();
    if (forest.trees.empty() || std::cmp_not_equal(node.tree, forest.trees.size() - 1)) return false;
    TreeModel& tree = forest.trees.back();
    if (std::cmp_not_equal(node.number, tree.nodes.size())) return false;
    tree.target = std::move(node.target);
    tree.textWidth = static_cast<std::size_t>(node.textWidth);
    tree.nodes.push_back(std::move(node.node));
    tree.targetBins = static_cast<std::int32_t>(tree.nodes.back().target->lower.size());
  }
  for (TreeModel& tree : forest.trees) {
    for (TreeNode& node : tree.nodes) {
      if (node.parent < 0 || std::cmp_greater_equal(node.parent, tree.nodes.size())) continue;
      if (tree.At(node.parent).isNominal) {
        node.lower = node.upper = {};
      } else {
        node.texts = {};
      }
    }
  }
  return true;
}

}  // namespace

Status SaveTrees(RequestContext& ccx, const Forest& forest, TreeModelKind kind, TemporaryTable& newTable) {
  TableForm form{kind == TreeModelKind::Forest, forest.HasClasses()};
  for (const TreeModel& tree : forest.trees) {
    for (const TreeNode& node : tree.nodes) form.branches = std::max(form.branches, node.levels.size());
  }
  NodeRows nodes(forest);
  const auto describe = [&](std::size_t i, ModelRow& row) { nodes.Find(i).Describe(row, form); };
  return SaveModel(ccx, nodes.Size(), describe, forest.First().target, newTable);
}

Status LoadTrees(RequestContext& ccx, TreeModelKind kind, Forest& forest) {
  if (ccx.furtherTables.size() != 1) return ZOLT_E_INVALID_ARGUMENT;
  const VisibleTable& visible = ccx.furtherTables.front();
  const TableForm form{kind == TreeModelKind::Forest,
                       visible.table->columns->FindName(U"_TargetValue_") != nullptr};
  std::vector<NodeRow> nodes;
  std::shared_ptr<const TargetLevels> levels;
  RETURN_IF_FAILED(LoadModel(ccx, visible, [&](ModelRow& row) {
    NodeRow& loaded = nodes.emplace_back();
    loaded.Describe(row, form);
    if (!levels || *levels != loaded.levels) {
      levels = std::make_shared<const TargetLevels>(std::move(loaded.levels));
    }
    loaded.levels = {};
    loaded.node.target = levels;
  }));
  return Agreed(ccx, [&] {
    const bool isWhole = !nodes.empty() && Assemble(nodes, forest) && CheckTrees(forest.trees).Ok();
    return isWhole ? Status() : RefuseModel(ccx, visible);
  });
}

}  // namespace zolt
