#include "actions/trees/node_records.h"

#include <limits>

#include "actions/trees/wire.h"

namespace zolt {
namespace {

std::int32_t Count(double rows) {
  constexpr double kMost = std::numeric_limits<std::int32_t>::max();
  return static_cast<std::int32_t>(rows < kMost ? rows : kMost);
}
template <typename Container>
std::int32_t Length(const Container& elements) {
  return static_cast<std::int32_t>(elements.size());
}

// The lists of a record, in the order in which they follow it.
struct NodeLists {
  std::vector<std::int32_t> children{}, levels{}, textLengths{};
  std::vector<double> shares{}, lower{}, upper{};
  std::string texts{}, predicted{}, targetTexts{};
  std::vector<double> targetLower{}, targetUpper{};

  // Calls visit(list, length) for each, with the length in the record.
  template <typename Visit>
  void ForEach(const QJPLIM_DTREE_SUMMARY& record, Visit visit) {
    const std::int64_t values = record.branchValues;
    visit(children, std::int64_t{record.children});
    visit(levels, values);
    visit(textLengths, values);
    visit(shares, std::int64_t{record.targetLevels});
    visit(lower, values);
    visit(upper, values);
    visit(texts, values * record.textWidth);
    visit(predicted, std::int64_t{record.predictedTextLength});
    visit(targetTexts, std::int64_t{record.targetTextsLength});
    visit(targetLower, std::int64_t{record.targetBins});
    visit(targetUpper, std::int64_t{record.targetBins});
  }
};

// Creates the texts of a branch, padded to `width` unless they are packed. For intervals, the placeholder
// "N".
std::string SlotsOf(const TreeNode& node, std::size_t width, bool packsTexts,
                    std::vector<std::int32_t>& lengths) {
  std::string slots;
  for (std::size_t i = 0; i < node.levels.size(); ++i) {
    const std::string_view text =
        i < node.texts.size() ? std::string_view(node.texts[i]).substr(0, width) : "N";
    lengths.push_back(std::max(Length(text), 1));
    const std::size_t end =
        packsTexts ? slots.size() + static_cast<std::size_t>(lengths.back()) : (i + 1) * width;
    slots.append(text).resize(end);
  }
  return slots;
}

// Reads the branch from the parent: texts or intervals.
Status TakeBranch(const QJPLIM_DTREE_SUMMARY& record, bool hasTexts, NodeLists& lists, TreeNode& node) {
  node.levels = std::move(lists.levels);
  if (!hasTexts) {
    node.lower = std::move(lists.lower);
    node.upper = std::move(lists.upper);
    return {};
  }
  const auto width = static_cast<std::size_t>(record.textWidth);
  for (std::size_t value = 0; value < node.levels.size(); ++value) {
    const std::int32_t length = lists.textLengths[value];
    if (length < 0 || length > record.textWidth) return ZOLT_E_DTREE_DAMAGED;
    node.texts.push_back(lists.texts.substr(value * width, static_cast<std::size_t>(length)));
  }
  return {};
}

TargetLevels TakeTarget(const QJPLIM_DTREE_SUMMARY& record, NodeLists& lists) {
  TargetLevels target{.width = static_cast<std::size_t>(record.targetTextWidth),
                      .lower = std::move(lists.targetLower),
                      .upper = std::move(lists.targetUpper)};
  for (std::size_t begin = 0; target.width > 0 && begin < lists.targetTexts.size(); begin += target.width) {
    target.texts.push_back(lists.targetTexts.substr(begin, target.width));
  }
  return target;
}

// `number` is the number of the node, and `count` that of all nodes.
Status ReadNode(RequestContext& ccx, std::int32_t number, std::int32_t count, TreeModel& tree) {
  QJPLIM_DTREE_SUMMARY record;
  RETURN_IF_FAILED(ccx.client.Read(record));
  const bool isValid = record.branchValues >= 0 && record.textWidth > 0 && record.targetTextWidth >= 0 &&
                       record.nodeID == number && record.nodeCount == count;
  if (!isValid) return ZOLT_E_DTREE_DAMAGED;
  NodeLists lists;
  Status status;
  lists.ForEach(record, [&](auto& list, std::int64_t length) {
    if (status.Ok()) status = ccx.client.Read(list, length);
  });
  RETURN_IF_FAILED(status);

  tree.target = FieldText(record.targetName);
  tree.textWidth = static_cast<std::size_t>(record.textWidth);
  TreeNode& node = tree.nodes.emplace_back();
  node.level = record.level;
  node.parent = record.parentID;
  node.children = std::move(lists.children);
  node.name = FieldText(record.splitName);
  node.isNominal = record.splitKind == 1;
  node.isNumeric = record.splitColumnType == 1;
  node.rows = record.rows;
  node.gain = record.gain;
  node.mean = record.mean;
  node.deviation = record.deviation;
  node.worth = record.worth;
  node.missingRows = record.missingTargets;
  node.shares = std::move(lists.shares);
  node.predicted = record.predictedLevel;
  node.text = std::move(lists.predicted);
  node.low = record.predictedLow;
  node.high = record.predictedHigh;
  const bool isBranch = node.parent >= 0 && node.parent < number;
  const bool hasTexts = isBranch && tree.At(node.parent).isNominal;
  RETURN_IF_FAILED(TakeBranch(record, hasTexts, lists, node));
  TargetLevels target = TakeTarget(record, lists);
  const bool isSame = number > 0 && *tree.nodes.front().target == target;
  node.target = isSame ? tree.nodes.front().target : std::make_shared<const TargetLevels>(std::move(target));
  return {};
}

}  // namespace

void SendDTreeNodes(RequestContext& ccx, const TreeModel& tree, bool packsTexts) {
  ccx.client.Write(Length(tree.nodes));
  for (std::size_t i = 0; i < tree.nodes.size(); ++i) {
    const TreeNode& node = tree.nodes[i];
    NodeLists lists{.children = node.children,
                    .levels = node.levels,
                    .shares = node.shares,
                    .lower = node.lower,
                    .upper = node.upper,
                    .predicted = node.text,
                    .targetLower = node.target->lower,
                    .targetUpper = node.target->upper};
    lists.lower.resize(node.levels.size());
    lists.upper.resize(node.levels.size());
    lists.texts = SlotsOf(node, tree.textWidth, packsTexts, lists.textLengths);
    for (const std::string& text : node.target->texts) lists.targetTexts += text;

    QJPLIM_DTREE_SUMMARY record{};
    record.nodeCount = Length(tree.nodes);
    record.treeDepth = tree.Levels();
    record.level = node.level;
    record.nodeID = static_cast<std::int32_t>(i);
    record.splitVariable = node.column;
    record.splitKind = node.isNominal ? 1 : 2;
    record.splitColumnType = node.isNumeric;
    record.splitNameLength = FillField(record.splitName, node.name);
    record.nodeTypeLength = FillField(record.nodeType, FromAscii(node.Type()));
    record.children = Length(node.children);
    record.rows = Count(node.rows);
    record.gain = node.gain;
    record.targetLevels = Length(node.shares);
    record.targetNameLength = FillField(record.targetName, tree.target);
    record.predictedLevel = node.predicted;
    record.predictedTextLength = Length(node.text);
    record.parentID = node.parent;
    if (node.parent >= 0) {
      const TreeNode& parent = tree.At(node.parent);
      record.parentNameLength = FillField(record.parentName, parent.name);
    }
    record.branchValues = Length(node.levels);
    record.mean = node.mean;
    record.deviation = node.deviation;
    record.predictedLow = node.low;
    record.predictedHigh = node.high;
    record.textWidth = packsTexts ? 0 : static_cast<std::int32_t>(tree.textWidth);
    record.targetTextWidth = static_cast<std::int32_t>(node.target->width);
    record.targetTextsLength = Length(lists.targetTexts);
    record.targetBins = Length(node.target->lower);
    record.missingTargets = Count(node.missingRows);
    record.worth = node.worth;
    ccx.client.Write(record);
    lists.ForEach(record,
                  [&](const auto& list, std::int64_t) { ccx.client.Write(std::as_bytes(std::span(list))); });
  }
}

Status ReadDTreeNodes(RequestContext& ccx, std::int32_t count, TreeModel& tree) {
  if (count < 1) return ZOLT_E_INVALID_ARGUMENT;
  for (std::int32_t i = 0; i < count; ++i) RETURN_IF_FAILED(ReadNode(ccx, i, count, tree));
  tree.targetBins = static_cast<std::int32_t>(tree.nodes.front().target->lower.size());
  return {};
}

}  // namespace zolt
