#include "actions/trees/model_table.h"

#include <algorithm>

#include "engines/new_tables/model_rows.h"
#include "sparse/move_records.h"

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
  std::size_t width = 0;
  for (std::string& text : levels.texts) {
    row.Recode(text);
    width = std::max(width, text.size());
  }
  // Tables from text files have a column width of their own for each level.
  for (std::string& text : levels.texts) text.resize(width, ' ');
  row.Recode(node.text);
  levels.width = row.Recoded(levels.width);
  textWidth = static_cast<std::int32_t>(row.Recoded(static_cast<std::size_t>(textWidth)));
}

// Prepares a node for writing.
void Fill(const TreeDesign& design, const GrownTree& tree, TreeNode&& its, NodeRow& row) {
  TreeNode& node = row.node;
  if (its.target != node.target) row.levels = *its.target;
  node = std::move(its);
  row.parent = Text();
  if (node.parent >= 0) {
    row.parent = design.columns[static_cast<std::size_t>(tree.At(node.parent).column)].Column().name;
  }
  // Columns of text and numeric branches are always present.
  if (node.texts.empty()) {
    node.texts.assign(node.levels.size(), "N");
  } else {
    node.lower.assign(node.levels.size(), 0);
    node.upper = node.lower;
  }
}

// Reads rows of a table, whose target has the same levels in most of them.
class NodeReader {
 public:
  const NodeRow& Read(ModelRow& row, const TableForm& form) {
    read.Describe(row, form);
    if (!levels || *levels != read.levels) levels = std::make_shared<const TargetLevels>(read.levels);
    read.node.target = levels;
    return read;
  }

 private:
  NodeRow read;
  std::shared_ptr<const TargetLevels> levels;
};

TableForm FormOf(const VisibleTable& visible, bool isForest) {
  return {isForest, visible.table->columns->FindName(U"_TargetValue_") != nullptr};
}

// Sends the nodes of all processes to those that need them, by their ranks.
Status ShareNodes(RequestContext& ccx, std::span<const std::int32_t> needNodes,
                  std::vector<ForestNodes>& parts) {
  if (needNodes.size() == 1) return {};
  std::vector<std::vector<std::byte>> lists(needNodes.size());
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    std::vector<std::byte> mine;
    for (const ForestNodes& part : std::exchange(parts, {})) part.Save(mine);
    for (std::size_t i = 0; i < lists.size(); ++i) {
      if (needNodes[i]) lists[i] = mine;
    }
    return Status();
  }));
  RETURN_IF_FAILED(ExchangeLists(ccx.Grid(), lists));
  return Agreed(ccx, [&]() -> Status {
    for (std::vector<std::byte>& list : lists) {
      for (std::span<const std::byte> left = list; !left.empty();) {
        RETURN_IF_FAILED(parts.emplace_back().Load(left));
      }
      FreeMemory(list);
    }
    return {};
  });
}

Status RefuseDamaged(RequestContext& ccx, Status status) {
  return status == ZOLT_E_DTREE_DAMAGED ? RefuseModel(ccx, ccx.furtherTables.front()) : status;
}

// Returns the number of levels or intervals that lead to a node.
std::size_t CountBranches(const TreeDesign& design, const GrownTree& tree, const GrownNode& node) {
  return tree.HasRange(design, node) ? 1 : tree.LevelsOf(design, node).size();
}

// Adds what to do about a forest that is too large.
Status Explain(RequestContext& ccx, Status status) {
  if (status != ZOLT_E_MODEL_TOO_LARGE) return status;
  ccx.journal->Message(StatusLevel::Error,
                       U"The forest is too large: saving or applying it would take minutes. Train it with a "
                       U"larger --leaf, or without text columns that have many values.");
  return status;
}

}  // namespace

Status CheckForestSize(RequestContext& ccx, const TreeDesign& design, const GrownTree& tree,
                       std::int32_t trees) {
  std::size_t branches = 0;
  for (const GrownNode& node : tree.nodes) {
    branches = std::max(branches, CountBranches(design, tree, node));
  }
  const double nodes = static_cast<double>(tree.nodes.size()) * trees;
  return Explain(ccx, CheckModelSize(nodes, kBytesOfLevel * branches, Rows::Compressed));
}

Status SaveTrees(RequestContext& ccx, const TreeDesign& design, std::span<const GrownTree> trees,
                 TreeModelKind kind, TemporaryTable& newTable) {
  TableForm form{kind == TreeModelKind::Forest, design.Target().isNominal};
  std::vector<char> isUsed(design.columns.size());
  for (const GrownTree& tree : trees) {
    for (const GrownNode& node : tree.nodes) {
      form.branches = std::max(form.branches, CountBranches(design, tree, node));
      if (!node.children.empty()) isUsed[static_cast<std::size_t>(node.column)] = true;
    }
  }
  const int general = ccx.Grid().Size() - 1;
  ccx.Grid().Broadcast(form.branches, general);
  ccx.Grid().Broadcast(std::as_writable_bytes(std::span(isUsed)), general);
  ModelColumns columns{design.Target().Column().name, {}};
  for (std::size_t i = 0; i < isUsed.size(); ++i) {
    if (isUsed[i]) columns.inputs.push_back(design.columns[i].Column().name);
  }
  const std::shared_ptr<const TargetLevels> levels = LevelsOfTarget(design);
  const TreeModel outline = FinishTree(design, {}, levels);
  const auto describe = [&](std::size_t i, ModelRow& row) {
    NodeRow node{.tree = static_cast<std::int32_t>(i),
                 .target = outline.target,
                 .textWidth = static_cast<std::int32_t>(outline.textWidth)};
    for (const GrownNode& each : trees[i].nodes) {
      Fill(design, trees[i], FinishNode(design, trees[i], each, levels, form.isForest), node);
      node.Describe(row, form);
      row.Finish();
      ++node.number;
    }
  };
  const Rows rows = form.isForest && IsOurClient(ccx) ? Rows::Compressed : Rows::Plain;
  return Explain(ccx, SaveModel(ccx, trees.size(), describe, columns, rows, newTable));
}

Status LoadTree(RequestContext& ccx, TreeModel& tree, FlatForest& forest) {
  if (ccx.furtherTables.size() != 1) return ZOLT_E_INVALID_ARGUMENT;
  const VisibleTable& visible = ccx.furtherTables.front();
  const TableForm form = FormOf(visible, false);
  NodeReader reader;
  std::int64_t count = 0;
  const auto add = [&](ModelRow& row) {
    const NodeRow& read = reader.Read(row, form);
    ++count;
    if (read.number >= visible.table->file->globalRows) return;
    const auto number = static_cast<std::size_t>(read.number);
    if (number >= tree.nodes.size()) tree.nodes.resize(number + 1);
    tree.nodes[number] = read.node;
    tree.target = read.target;
    tree.textWidth = static_cast<std::size_t>(read.textWidth);
    tree.targetBins = static_cast<std::int32_t>(read.node.target->lower.size());
  };
  RETURN_IF_FAILED(LoadModel(ccx, visible, add));
  return Agreed(ccx, [&] {
    const auto isThere = [](const TreeNode& node) { return node.target != nullptr; };
    const bool isWhole = std::ssize(tree.nodes) == count && std::ranges::all_of(tree.nodes, isThere);
    return RefuseDamaged(ccx, isWhole ? AssembleTree(ccx.Threads(), tree, forest) : ZOLT_E_DTREE_DAMAGED);
  });
}

Status LoadForest(RequestContext& ccx, Forest& outline, FlatForest& forest) {
  if (ccx.furtherTables.size() != 1) return ZOLT_E_INVALID_ARGUMENT;
  const VisibleTable& visible = ccx.furtherTables.front();
  const TableForm form = FormOf(visible, true);
  struct Part {
    NodeReader reader;
    ForestNodes nodes;
  };
  PerThread<Part> read(ccx.Threads());
  const auto add = [&](PoolThread& thread, ModelRow& row) {
    Part& part = read.Of(thread);
    const NodeRow& node = part.reader.Read(row, form);
    part.nodes.Add(node.tree, node.number, node.node);
  };
  RETURN_IF_FAILED(Explain(ccx, ScanModel(ccx, visible, add)));
  std::vector<ForestNodes> parts;
  read.ForEach([&](Part& part) { parts.push_back(std::move(part.nodes)); });
  // Only processes with rows to predict need the trees. One of them describes the forest to the others.
  Communicator& grid = ccx.Grid();
  std::vector<std::int32_t> needTrees =
      GatherOverGrid(grid, std::int32_t{!ccx.visible.file->Blocks().empty()});
  if (std::ranges::count(needTrees, 1) == 0) needTrees.back() = 1;
  const auto first = static_cast<int>(std::ranges::find(needTrees, 1) - needTrees.begin());
  const bool needsTrees = needTrees[static_cast<std::size_t>(grid.Rank())] != 0;
  RETURN_IF_FAILED(ShareNodes(ccx, needTrees, parts));
  std::vector<std::byte> saved;
  const auto assemble = [&]() -> Status {
    if (needsTrees) {
      RETURN_IF_FAILED(RefuseDamaged(ccx, AssembleForest(ccx.Threads(), std::move(parts), forest)));
    }
    if (grid.Rank() == first) forest.SaveOutline(saved);
    return {};
  };
  RETURN_IF_FAILED(Agreed(ccx, assemble));
  if (grid.Size() > 1) BroadcastWhole(grid, first, saved);
  return Agreed(ccx, [&]() -> Status {
    if (!needsTrees) RETURN_IF_FAILED(forest.LoadOutline(saved));
    TreeNode root;
    root.target = forest.target;
    outline.trees = {{.nodes = {std::move(root)},
                      .target = forest.columns[forest.targetColumn].name,
                      .targetBins = static_cast<std::int32_t>(forest.target->lower.size())}};
    return {};
  });
}

}  // namespace zolt
