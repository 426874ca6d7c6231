// Converts table rows to the inputs of a network: scaled numbers, and class levels as indices.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "engines/networks/network_model.h"
#include "engines/values/level_map.h"
#include "groups/levels.h"
#include "request/columns.h"

namespace zolt {

// Checks whether all threads have enough memory to run a network and to store `lists` copies of its weights,
// since tables with networks can come from anywhere. To be called within Agreed.
Status CheckMemoryFor(RequestContext& ccx, const Network& network, double lists);
Status CheckMemoryFor(RequestContext& ccx, double nodes, double weights);  // before the network exists

// The table columns of a model's variables.
struct NetworkColumns {
  std::vector<KeyColumn> inputs{};  // in the order of the model
  std::optional<KeyColumn> target{};
  std::optional<ValueLocation> weight{};
  Replacement replacement = Replacement::None;  // of numeric inputs
  bool replacesTarget = false;
};

// A batch of rows by column: numeric inputs, numeric target and weight; then the levels of inputs and target.
// Columns are `stride` elements apart.
struct CodedNetworkRows {
  const double* numbers;
  const std::uint32_t* levels;
  std::size_t stride, count;
};

// Reads the variables of a network from table rows. Not thread-safe.
class NetworkReader {
 public:
  static constexpr std::uint32_t kUnknown = 0xFFFFFFFF;

  // The model and the columns must outlive this object.
  NetworkReader(const NetworkModel& itsModel, const NetworkColumns& itsColumns);

  static std::size_t Numbers(const NetworkModel& model, const NetworkColumns& columns);
  static std::size_t LevelColumns(const NetworkModel& model, const NetworkColumns& columns);

  // Columns are SelectedRows::kMost elements apart. Levels that the model doesn't know are kUnknown.
  void Find(const SelectedRows& rows, double* numbers, std::uint32_t* levels);

  // For a class target.
  bool IsTargetMissing(std::size_t row) const { return classes.back().known.IsMissingLevel(found[row]); }
  std::string_view TargetText(std::size_t row) const { return classes.back().known.Text(found[row]); }

 private:
  struct Class {
    Class(const NetworkVariable& variable, const KeyColumn& key);

    Levels known;
    LevelMap places;
    std::vector<std::uint32_t> placeOf{};  // model level by table level, as far as rows have had these
  };
  void FindNumbers(const SelectedRows& rows, const NetworkVariable& variable, const ValueLocation& place,
                   Replacement replacement, double* numbers) const;
  void FindLevels(const SelectedRows& rows, Class& of, std::uint32_t* levels);

  const NetworkModel& model;
  const NetworkColumns& columns;
  std::vector<Class> classes;
  std::vector<std::uint32_t> found;  // of the last class variable
};

// The input values of all nodes and the target values of all outputs. Not thread-safe.
class NetworkMatrix {
 public:
  NetworkMatrix(const NetworkModel& itsModel, bool itsHasTarget);

  void Fill(const CodedNetworkRows& rows);
  const NetworkRows& Rows() const { return inputs; }
  const double* Target(std::size_t output) const { return targets + output * targetStride; }

 private:
  static constexpr std::size_t kMost = NetworkRows::kMost;

  // Class variables with many levels are passed by level, which is faster than indicator columns.
  bool IsTakenByLevels(const NetworkVariable& input) const;

  const NetworkModel& model;
  const bool hasTarget;
  bool hasClasses = false, takesLevels = false;
  std::vector<double> ofInputs, ofOutputs;  // unless the columns can be used directly
  std::vector<double*> marks;               // positions of ones in indicator columns
  NetworkRows inputs{};
  const double* targets = nullptr;
  std::size_t targetStride = 0;
};

}  // namespace zolt
