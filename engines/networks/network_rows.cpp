/*
 * Turns selected table rows into the input and target matrices of a network, one block of at most
 * kMost rows at a time. NetworkReader::Find writes scaled numbers and level numbers column by
 * column, and NetworkMatrix::Fill expands these into a column for each node. Both go through the
 * variables in the order of the model, with the target after the inputs, so a change of order in
 * one must be repeated in the other. CheckMemoryFor estimates the memory before it is needed.
 */
#include "engines/networks/network_rows.h"

#include <algorithm>
#include <utility>

#include "numeric/networks/layers.h"
#include "request/tables.h"

namespace zolt {
namespace {

constexpr std::size_t kMost = SelectedRows::kMost;
// The reader's buffer has the size of a block of selected rows, while the memory estimate uses
// that of NetworkRows.
static_assert(kMost == NetworkRows::kMost);

std::size_t CountClasses(const NetworkModel& model) {
  return static_cast<std::size_t>(std::ranges::count(model.inputs, true, &NetworkVariable::isClass));
}

}  // namespace

// The argument lists is the number of arrays with one element per weight. Networks without loops
// are counted by the places of their layers, which need not equal the number of connections.
Status CheckMemoryFor(RequestContext& ccx, const Network& network, double lists) {
  const double weights = network.hasLoops ? static_cast<double>(network.connections.size())
                                          : LayeredNetwork::CountPlaces(network);
  return CheckMemoryFor(ccx, static_cast<double>(network.nodes.size()), lists * weights);
}

// Allows 5 numbers per node for each row of a block, and computes in double so that huge networks
// do not overflow before the check.
Status CheckMemoryFor(RequestContext& ccx, double nodes, double weights) {
  constexpr double kPerNode = 5 * NetworkRows::kMost;
  return CheckForResults(ccx, sizeof(double) * (kPerNode * nodes + weights));
}

// Each level is registered with its position in the variable, which is also the offset of its node
// from the variable's first one.
NetworkReader::Class::Class(const NetworkVariable& variable, const KeyColumn& key)
    : known(key), places(key.place.isText) {
  for (std::size_t i = 0; i < variable.levels.size(); ++i) {
    places.Add(variable.levels[i], static_cast<std::int32_t>(i));
  }
}

NetworkReader::NetworkReader(const NetworkModel& itsModel, const NetworkColumns& itsColumns)
    : model(itsModel), columns(itsColumns), found(kMost) {
  for (std::size_t i = 0; i < model.inputs.size(); ++i) {
    if (model.inputs[i].isClass) classes.emplace_back(model.inputs[i], columns.inputs[i]);
  }
  // The target has to come last: Find takes the classes one after another and expects it behind
  // those of the inputs.
  if (columns.target && model.target.isClass) classes.emplace_back(model.target, *columns.target);
}

// The buffer for numbers in Find needs this many columns of kMost elements. With 5 inputs, 2 of
// them classes, a numeric target and a weight, there are 3 + 1 + 1 = 5, and LevelColumns gives 2.
std::size_t NetworkReader::Numbers(const NetworkModel& model, const NetworkColumns& columns) {
  return model.inputs.size() - CountClasses(model) + (columns.target && !model.target.isClass) +
         columns.weight.has_value();
}

std::size_t NetworkReader::LevelColumns(const NetworkModel& model, const NetworkColumns& columns) {
  return CountClasses(model) + (columns.target && model.target.isClass);
}

void NetworkReader::Find(const SelectedRows& rows, double* numbers, std::uint32_t* levels) {
  std::size_t next = 0;
  for (std::size_t i = 0; i < model.inputs.size(); ++i) {
    const NetworkVariable& variable = model.inputs[i];
    if (variable.isClass) {
      FindLevels(rows, classes[next++], levels);
      levels += kMost;
      continue;
    }
    FindNumbers(rows, variable, columns.inputs[i].place, columns.replacement, numbers);
    const auto [shift, factor] = variable.ScaleFor(model.scaling);
    // Replacements are already in place and get scaled too: with a mean of 50 and a deviation of
    // 10, a missing number replaced by the mean becomes 0, and 70 becomes 2. The target below is
    // not scaled.
    for (std::size_t row = 0; row < rows.Size(); ++row) numbers[row] = (numbers[row] - shift) * factor;
    numbers += kMost;
  }
  if (columns.target && model.target.isClass) {
    FindLevels(rows, classes[next], levels);
  } else if (columns.target) {
    const Replacement replacement = columns.replacesTarget ? columns.replacement : Replacement::None;
    FindNumbers(rows, model.target, columns.target->place, replacement, numbers);
    numbers += kMost;
  }
  if (!columns.weight) return;
  rows.Gather(*columns.weight, numbers);
  // A row with a missing weight gets weight 0, whatever replacement the inputs use.
  std::replace_if(numbers, numbers + rows.Size(), IsMissing, 0);
}

void NetworkReader::FindNumbers(const SelectedRows& rows, const NetworkVariable& variable,
                                const ValueLocation& place, Replacement replacement, double* numbers) const {
  rows.Gather(place, numbers);
  if (replacement == Replacement::None) return;
  std::replace_if(numbers, numbers + rows.Size(), IsMissing, variable.ReplacementValue(replacement));
}

void NetworkReader::FindLevels(const SelectedRows& rows, Class& of, std::uint32_t* levels) {
  of.known.Find(rows, found.data());
  for (std::size_t row = 0; row < rows.Size(); ++row) {
    const std::uint32_t level = found[row];
    // The list placeOf grows with the key's numbering and is kept between blocks, so each text is
    // looked up once and not for every row. A result of -1 is stored as the largest unsigned
    // number.
    while (of.placeOf.size() <= level) {
      const auto next = static_cast<std::uint32_t>(of.placeOf.size());
      of.placeOf.push_back(static_cast<std::uint32_t>(of.places.Find(of.known.Text(next), {}, -1)));
    }
    levels[row] = of.placeOf[level];
  }
}

NetworkMatrix::NetworkMatrix(const NetworkModel& itsModel, bool itsHasTarget)
    : model(itsModel), hasTarget(itsHasTarget), hasClasses(CountClasses(model) > 0) {
  const Network& network = model.network;
  const auto isRadial = [](const NetworkNode& node) { return node.combination == Combination::Radial; };
  // Level numbers can replace columns only if nothing needs the full matrix. An autoencoder does,
  // because Fill uses its inputs as targets.
  takesLevels = !network.hasLoops && model.kind != NetworkTarget::Inputs &&
                std::ranges::none_of(network.nodes, isRadial);
  std::size_t columns = 0;
  for (const NetworkVariable& input : model.inputs) columns += IsTakenByLevels(input) ? 0 : input.Nodes();
  if (hasClasses) ofInputs.resize(columns * kMost);
  if (hasTarget && model.kind == NetworkTarget::Class) ofOutputs.resize(model.network.outputs * kMost);
}

// Large class variables are passed on as one level number per row: 1000 levels would otherwise
// need 1000 columns of mostly zeros. A variable with exactly 32 levels still gets columns.
bool NetworkMatrix::IsTakenByLevels(const NetworkVariable& input) const {
  constexpr std::size_t kMany = 32;
  return takesLevels && input.isClass && input.Nodes() > kMany;
}

// The results partly point into the given rows, whose buffers must therefore outlive their use.
void NetworkMatrix::Fill(const CodedNetworkRows& rows) {
  // Resets only the elements that the last call set to 1, instead of the whole matrix. The marks
  // point into ofInputs and ofOutputs, so these must not be resized after the constructor.
  for (double* const mark : marks) *mark = 0;
  marks.clear();
  const double* numbers = rows.numbers;
  const std::uint32_t* levels = rows.levels;
  const auto markLevels = [&](double* matrix) {
    for (std::size_t row = 0; row < rows.count; ++row) {
      // A row with an unknown level keeps 0 in all columns of the variable.
      if (levels[row] == NetworkReader::kUnknown) continue;
      // Columns are kMost apart: level 2 in row 5 is element 2 * kMost + 5.
      marks.push_back(matrix + levels[row] * kMost + row);
      *marks.back() = 1;
    }
    levels += rows.stride;
  };
  inputs.count = rows.count;
  if (hasClasses) {
    inputs.inputs = ofInputs.data();
    inputs.stride = kMost;
    inputs.levels.clear();
    std::size_t node = 0;
    double* target = ofInputs.data();
    for (const NetworkVariable& variable : model.inputs) {
      // The node number advances for variables taken by levels as well, but the matrix pointer
      // does not, since they have no columns there.
      const std::size_t first = std::exchange(node, node + variable.Nodes());
      if (IsTakenByLevels(variable)) {
        inputs.levels.push_back({first, variable.Nodes(), levels});
        levels += rows.stride;
        continue;
      }
      if (variable.isClass) {
        markLevels(target);
      } else {
        std::copy_n(numbers, rows.count, target);
        numbers += rows.stride;
      }
      target += variable.Nodes() * kMost;
    }
  } else {
    // Without classes each input is one column already, so the reader's numbers are used without a
    // copy.
    inputs.inputs = numbers;
    inputs.stride = rows.stride;
    numbers += model.inputs.size() * rows.stride;
  }
  if (model.kind == NetworkTarget::Inputs) {
    targets = inputs.inputs;
    targetStride = inputs.stride;
  } else if (!ofOutputs.empty()) {
    // By now levels has passed all class inputs and is at the column of the target.
    markLevels(ofOutputs.data());
    targets = ofOutputs.data();
    targetStride = kMost;
  } else {
    // Both branches above have moved numbers past the inputs, to the numeric target if the rows
    // have one.
    targets = numbers;
    targetStride = rows.stride;
  }
}

}  // namespace zolt
