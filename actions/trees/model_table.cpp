#include "actions/trees/model_table.h"

#include <algorithm>
#include <cstring>

#include "request/columns.h"
#include "scan/row_reader.h"

namespace zolt {
namespace {

// How many columns of each kind the nodes need.
struct ModelLayout {
  std::size_t targetLevels = 0, children = 0, branchValues = 0;
  std::size_t branchText = 0, predictedText = 0;
  std::size_t target = 1, split = 1, parent = 1, type = 1;  // widths of names
  bool isForest = false;

  bool HasTexts() const { return predictedText > 0; }
};

ModelLayout Measure(const Forest& forest, Kept kind, const Transcoder& encoding) {
  ModelLayout layout{.children = kind == Kept::Tree, .isForest = kind == Kept::Forest};
  const auto grow = [](std::size_t& width, std::size_t size) { width = std::max(width, size); };
  for (const TreeModel& tree : forest.trees) {
    grow(layout.target, encoding.Encode(tree.target).size());
    for (const TreeNode& node : tree.nodes) {
      layout.targetLevels = node.shares.size();
      grow(layout.children, node.children.size());
      grow(layout.branchValues, node.levels.size());
      grow(layout.predictedText, node.text.size());
      grow(layout.type, node.Type().size());
      const std::size_t name = encoding.Encode(node.name).size();
      grow(layout.split, name);
      if (!node.IsLeaf()) grow(layout.parent, name);
      grow(layout.branchText, node.levels.empty() ? 0 : 1);  // of an interval: "N"
      for (const std::string& text : node.texts) grow(layout.branchText, text.size());
    }
  }
  return layout;
}

// What a column is: a number, or a text of some width.
struct ModelColumn {
  TextView name;
  std::size_t count = 0;  // numbered columns of that name; 0: one without a number
  std::size_t width = 0;
  bool isNumbered = false;
};

// In the order of the table, which readers of old tables rely on.
std::vector<ModelColumn> ColumnsOf(const ModelLayout& of) {
  const std::size_t levels = of.targetLevels, values = of.branchValues;
  std::vector<ModelColumn> columns{{U"_Target_", 0, of.target},
                                   {U"_NumClassLevel_"},
                                   {U"_CI", levels, 0, true},
                                   {U"_VarType_"},
                                   {U"_DTreeVarType_"},
                                   {U"_TargetLevel_"},
                                   {U"_VarID_"},
                                   {U"_NumChild_"},
                                   {U"_ID", of.children, 0, true},
                                   {U"_MaxNumBranches_"},
                                   {U"_NumBranches_"},
                                   {U"_BL", values, 0, true},
                                   {U"_NameL", values, 0, true},
                                   {U"_Val", values, of.branchText, true},
                                   {U"_Lower", values, 0, true},
                                   {U"_Upper", values, 0, true},
                                   {U"_Mean_"},
                                   {U"_Std_"},
                                   {U"_NMiss_"},
                                   {U"_MaxLevelNameL_"}};
  const auto add = [&](std::initializer_list<ModelColumn> more) { columns.insert(columns.end(), more); };
  if (of.HasTexts()) {
    add({{U"_TargetFmtNameL_"}, {U"_TargetVal", levels, of.predictedText, true}});
  } else {
    add({{U"_TargetL", levels, 0, true}, {U"_TargetU", levels, 0, true}});
  }
  add({{U"_NodeID_"},
       {U"_TreeLevel_"},
       {U"_Parent_"},
       {U"_ParentName_", 0, of.parent},
       {U"_NodeType_", 0, of.type},
       {U"_NodeName_", 0, of.split},
       {U"_Gain_"},
       {U"_NumObs_"}});
  if (of.HasTexts()) {
    add({{U"_TargetValue_", 0, of.predictedText}});
  } else if (levels == 1) {
    add({{U"_TargetMean_"}, {U"_TargetStd_"}});
  } else {
    add({{U"_TargetLowerbd_"}, {U"_TargetUpperbd_"}});
  }
  if (of.isForest) add({{U"_TreeID_"}});
  return columns;
}

Text Numbered(TextView name, std::size_t number) {
  return Text(name) + FromAscii(std::to_string(number)) + U'_';
}

RowLayout LayOut(const ModelLayout& of) {
  RowLayout layout;
  const auto add = [&](TextView name, std::size_t width) {
    width > 0 ? layout.AddChrVar(name, static_cast<std::int64_t>(width)) : layout.AddNumVar(name);
  };
  for (const ModelColumn& column : ColumnsOf(of)) {
    if (!column.isNumbered) add(column.name, column.width);
    for (std::size_t i = 0; i < column.count; ++i) add(Numbered(column.name, i), column.width);
  }
  return layout;
}

class NodeWriter {
 public:
  NodeWriter(const ModelLayout& itsLayout, const RowLayout& columns, const Transcoder& itsEncoding)
      : of(itsLayout), encoding(itsEncoding), row(columns) {}

  void Add(const TreeModel& tree, std::size_t number, std::size_t treeNumber) {
    const TreeNode& node = tree.nodes[number];
    Put(encoding.Encode(tree.target)).Put(node.shares.size());
    List(node.shares, of.targetLevels);
    Put(node.isNumeric).Put(node.isNominal ? 1 : 2).Put(node.predicted).Put(node.column);
    Put(node.children.size());
    List(node.children, of.children, -1.0);
    Put(of.branchValues).Put(node.levels.size());
    List(node.levels, of.branchValues, -1.0);
    std::vector<double> lengths;
    std::vector<std::string> texts = node.texts;
    texts.resize(node.levels.size(), "N");
    for (const std::string& text : texts)
      lengths.push_back(static_cast<double>(std::max(text.size(), std::size_t{1})));
    List(lengths, of.branchValues, -1.0);
    List(texts, of.branchValues, std::string());
    const std::vector<double> none(node.levels.size());
    List(node.texts.empty() ? node.lower : none, of.branchValues);
    List(node.texts.empty() ? node.upper : none, of.branchValues);
    Put(node.mean).Put(node.deviation).Put(node.missingRows).Put(tree.textWidth);
    if (of.HasTexts()) {
      Put(node.target->width);
      List(node.target->texts, of.targetLevels, std::string());
    } else {
      List(node.target->lower, of.targetLevels);
      List(node.target->upper, of.targetLevels);
    }
    const TreeNode* const parent =
        node.parent < 0 ? nullptr : &tree.nodes[static_cast<std::size_t>(node.parent)];
    Put(number).Put(node.level).Put(node.parent);
    Put(parent ? encoding.Encode(parent->name) : "").Put(std::string(node.Type()));
    Put(encoding.Encode(node.name)).Put(node.gain).Put(node.rows);
    of.HasTexts() ? Put(node.text) : Put(node.low).Put(node.high);
    if (of.isForest) Put(treeNumber);
  }
  std::vector<std::byte> Take() { return row.Take(); }

 private:
  NodeWriter& Put(const std::string& text) { return row.Add(std::string_view(text)), *this; }
  template <typename Value>
  requires std::is_arithmetic_v<Value> NodeWriter& Put(Value value) {
    return row.Add(static_cast<double>(value)), *this;
  }
  template <typename Element, typename Other = double>
  void List(const std::vector<Element>& elements, std::size_t count, const Other& otherwise = kMissing) {
    for (std::size_t i = 0; i < count; ++i) i < elements.size() ? Put(elements[i]) : Put(otherwise);
  }

  const ModelLayout& of;
  const Transcoder& encoding;
  RowWriter row;
};

}  // namespace

Status SaveTrees(RequestContext& ccx, const Forest& forest, Kept kind, TemporaryTable& made) {
  const Transcoder& encoding = *ccx.work.table->encoding;
  const ModelLayout sizes = Measure(forest, kind, encoding);
  const RowLayout layout = LayOut(sizes);
  RETURN_IF_FAILED(AddTempTable(ccx, layout, made));
  return Agreed(ccx, [&]() -> Status {
    constexpr std::size_t kRowsOfABlock = 4096;
    const auto holders = static_cast<std::size_t>(std::max(ccx.Grid().Size() - 1, 1)),
               mine = static_cast<std::size_t>(ccx.Grid().Rank());
    if (mine == holders) return {};
    NodeWriter writer(sizes, layout, encoding);
    std::size_t next = 0, waiting = 0;
    for (std::size_t tree = 0; tree < forest.trees.size(); ++tree) {
      for (std::size_t node = 0; node < forest.trees[tree].nodes.size(); ++node) {
        if (next++ % holders != mine) continue;
        writer.Add(forest.trees[tree], node, tree);
        if (++waiting < kRowsOfABlock) continue;
        RETURN_IF_FAILED(made.table->file->AddBufToFile(writer.Take()));
        waiting = 0;
      }
    }
    return waiting > 0 ? made.table->file->AddBufToFile(writer.Take()) : Status();
  });
}

namespace {

// One row of such a table.
class NodeReader {
 public:
  static constexpr std::int32_t kMostNodes = 0x7FFFFFFE;

  explicit NodeReader(const qjVarList& itsColumns, const Transcoder& itsEncoding)
      : columns(itsColumns), encoding(itsEncoding) {}

  void Read(const char* itsRow) {
    row = itsRow;
    isWhole = true;
  }
  bool IsWhole() const { return isWhole; }

  double Number(TextView name) {
    const qjVar* const column = Find(name, true);
    double value = kMissing;
    if (column) std::memcpy(&value, row + column->offset, sizeof value);
    return value;
  }
  // A missing one may stand for any.
  double NumberNotBelow0(TextView name) {
    const double value = Number(name);
    isWhole &= !(value < 0);
    return value;
  }
  std::int32_t Integer(TextView name, std::int32_t least = 0, std::int32_t most = kMostNodes) {
    const double value = Number(name);
    const bool fits = value >= least && value <= most;
    isWhole &= fits;
    return fits ? static_cast<std::int32_t>(value) : 0;
  }
  std::string Bytes(TextView name) {
    const qjVar* const column = Find(name, false);
    return column ? std::string(row + column->offset, static_cast<std::size_t>(column->length)) : "";
  }
  Text Name(TextView name) { return encoding.Decode(TrimRight(Bytes(name))); }

  template <typename Read>
  auto List(TextView name, std::int32_t count, Read read) {
    std::vector<decltype(read(name))> values;
    for (std::int32_t i = 0; i < count && isWhole; ++i) {
      values.push_back(read(Numbered(name, static_cast<std::size_t>(i))));
    }
    return values;
  }
  std::vector<double> Numbers(TextView name, std::int32_t count) {
    return List(name, count, [this](TextView each) { return Number(each); });
  }
  std::vector<std::int32_t> Integers(TextView name, std::int32_t count, std::int32_t most = kMostNodes) {
    return List(name, count, [=, this](TextView each) { return Integer(each, 0, most); });
  }

 private:
  const qjVar* Find(TextView name, bool isNumeric) {
    const qjVar* const column = columns.FindName(name);
    const bool fits =
        column && (column->type == qjVar::kNumeric) == isNumeric && !PlaceOf(*column).isComputed;
    isWhole &= fits;
    return fits ? column : nullptr;
  }

  const qjVarList& columns;
  const Transcoder& encoding;
  const char* row = nullptr;
  bool isWhole = true;
};

struct LoadedNode {
  std::int32_t tree = 0, number = 0;
  TreeNode node{};
  Text target{};
  std::int32_t textWidth = 1;
};

LoadedNode LoadNode(NodeReader& row, bool hasTexts, Kept kind, std::shared_ptr<const TargetLevels>& known) {
  LoadedNode loaded;
  TreeNode& node = loaded.node;
  if (kind == Kept::Forest) loaded.tree = row.Integer(U"_TreeID_");
  loaded.number = row.Integer(U"_NodeID_");
  loaded.target = row.Name(U"_Target_");
  loaded.textWidth = row.Integer(U"_MaxLevelNameL_", 1);
  const std::int32_t levels = row.Integer(U"_NumClassLevel_", 1),
                     values = row.Integer(U"_NumBranches_", 0, row.Integer(U"_MaxNumBranches_"));
  node.level = row.Integer(U"_TreeLevel_");
  node.parent = row.Integer(U"_Parent_", -1);
  node.children = row.Integers(U"_ID", row.Integer(U"_NumChild_"));
  node.name = row.Name(U"_NodeName_");
  node.isNominal = row.Integer(U"_DTreeVarType_") == 1;
  node.isNumeric = row.Integer(U"_VarType_") == 1;
  node.shares = row.Numbers(U"_CI", levels);
  node.predicted = row.Integer(U"_TargetLevel_");
  node.levels = row.Integers(U"_BL", values);
  node.lower = row.Numbers(U"_Lower", values);
  node.upper = row.Numbers(U"_Upper", values);
  node.mean = row.Number(U"_Mean_");
  node.deviation = row.Number(U"_Std_");
  node.missingRows = row.Number(U"_NMiss_");
  node.gain = row.NumberNotBelow0(U"_Gain_");
  node.rows = row.NumberNotBelow0(U"_NumObs_");
  const std::vector<std::int32_t> lengths = row.Integers(U"_NameL", values, loaded.textWidth);
  node.texts = row.List(U"_Val", values, [&](TextView name) { return row.Bytes(name); });
  for (std::size_t i = 0; i < node.texts.size() && i < lengths.size(); ++i) {
    node.texts[i].resize(std::min(node.texts[i].size(), static_cast<std::size_t>(lengths[i])));
  }
  TargetLevels target;
  if (hasTexts) {
    node.text = row.Bytes(U"_TargetValue_");
    target.width = static_cast<std::size_t>(row.Integer(U"_TargetFmtNameL_"));
    target.texts = row.List(U"_TargetVal", levels, [&](TextView name) { return row.Bytes(name); });
  } else {
    target.lower = row.Numbers(U"_TargetL", levels);
    target.upper = row.Numbers(U"_TargetU", levels);
    node.low = row.Number(levels == 1 ? U"_TargetMean_" : U"_TargetLowerbd_");
    node.high = row.Number(levels == 1 ? U"_TargetStd_" : U"_TargetUpperbd_");
  }
  if (!known || *known != target) known = std::make_shared<const TargetLevels>(std::move(target));
  node.target = known;
  return loaded;
}

Status ReadRows(RequestContext& ccx, const Work& work, std::vector<char>& rows) {
  RowSource source;
  RETURN_IF_FAILED(FindRows(ccx, work, source));
  if (!source.file) return {};
  const std::size_t length = source.file->RowLength();
  const double bytes = static_cast<double>(source.file->globalRows) * static_cast<double>(length);
  RETURN_IF_FAILED(source.file->Limit().CheckMemLimit(8 * bytes));  // nodes take more than their rows
  RowReader reader(source);
  for (const Share& share : CutRows(source)) {
    for (const RowRun& run : share) {
      RETURN_IF_FAILED(reader.Open(run));
      while (const SelectedRows* batch = reader.Next()) {
        const std::size_t before = rows.size();
        rows.resize(before + batch->Size() * length);
        batch->Copy(reinterpret_cast<std::byte*>(rows.data() + before));
      }
    }
  }
  return {};
}

// All rows of a table, in all processes.
Status ShareRows(RequestContext& ccx, const Work& work, std::vector<char>& rows) {
  std::vector<char> mine;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return ReadRows(ccx, work, mine); }));
  for (int rank = 0; rank < ccx.Grid().Size(); ++rank) {
    std::vector<char> part = rank == ccx.Grid().Rank() ? mine : std::vector<char>();
    BroadcastWhole(ccx.Grid(), rank, part);
    rows.insert(rows.end(), part.begin(), part.end());
  }
  return {};
}

// Puts each node into its place. False when there is one too many or too few.
bool Assemble(std::vector<LoadedNode>& nodes, Forest& forest) {
  std::ranges::sort(nodes, {}, [](const LoadedNode& node) { return std::pair(node.tree, node.number); });
  for (LoadedNode& node : nodes) {
    if (node.number == 0) forest.trees.emplace_back();
    if (forest.trees.empty() || std::cmp_not_equal(node.tree + 1, forest.trees.size())) return false;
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
      if (tree.nodes[static_cast<std::size_t>(node.parent)].isNominal) {
        node.lower = node.upper = {};
      } else {
        node.texts = {};
      }
    }
  }
  return true;
}

}  // namespace

Status LoadTrees(RequestContext& ccx, Kept kind, Forest& forest) {
  if (ccx.furtherTables.size() != 1) return ZOLT_E_INVALID_ARGUMENT;
  const Work& work = ccx.furtherTables.front();
  const ServerTable& table = *work.table;
  const auto refuse = [&] {
    return ccx.journal->Report(ZOLT_E_MODEL_TABLE_LAYOUT,
                               {TextView(table.wideName), TextView(ccx.work.table->wideName)});
  };
  for (const TextView name : {U"_MaxLevelNameL_", U"_NumChild_", U"_NodeID_"}) {
    if (!table.columns->FindName(name)) return refuse();
  }
  std::vector<char> rows;
  RETURN_IF_FAILED(ShareRows(ccx, work, rows));
  return Agreed(ccx, [&]() -> Status {
    NodeReader reader(*table.columns, *table.encoding);
    std::vector<LoadedNode> nodes;
    std::shared_ptr<const TargetLevels> known;
    const bool hasTexts = table.columns->FindName(U"_TargetValue_") != nullptr;
    for (std::size_t i = 0; i < rows.size(); i += table.file->RowLength()) {
      reader.Read(&rows[i]);
      nodes.push_back(LoadNode(reader, hasTexts, kind, known));
      if (!reader.IsWhole()) return refuse();
    }
    if (nodes.empty() || !Assemble(nodes, forest) || CheckTrees(forest.trees).Failed()) return refuse();
    return {};
  });
}

}  // namespace zolt
