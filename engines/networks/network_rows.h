// The rows of a table as a network gets them: numbers scaled, and the levels of classes by their places.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "engines/networks/network_model.h"
#include "engines/values/by_level.h"
#include "groups/levels.h"
#include "request/columns.h"

namespace zolt {

// Whether all workers have room to run a network, and to keep so many lists of its weights. Tables with
// networks come from anywhere. For a function that is Agreed.
Status CheckRoomFor(RequestContext& ccx, const Network& network, double lists);
Status CheckRoomFor(RequestContext& ccx, double nodes, double weights);  // before there is a network

// Where a table has the variables of a model.
struct NetworkColumns {
  std::vector<KeyColumn> inputs{};  // like those of the model
  std::optional<KeyColumn> target{};
  std::optional<ValuePlace> weight{};
  Replacement replacement = Replacement::None;  // of numbers among the inputs
  bool replacesTarget = false;
};

// Of some rows: the numbers among the inputs, that of the target and the weight; then the levels among the
// inputs and that of the target. Each column stands `stride` behind the one before.
struct CodedNetworkRows {
  const double* numbers;
  const std::uint32_t* levels;
  std::size_t stride, count;
};

// Serves one worker.
class NetworkReader {
 public:
  static constexpr std::uint32_t kUnknown = 0xFFFFFFFF;

  // The model and the columns must live on.
  NetworkReader(const NetworkModel& itsModel, const NetworkColumns& itsColumns);

  static std::size_t Numbers(const NetworkModel& model, const NetworkColumns& columns);
  static std::size_t LevelColumns(const NetworkModel& model, const NetworkColumns& columns);

  // Columns stand SelectedRows::kMost apart. A level that the model doesn't know is kUnknown.
  void Find(const SelectedRows& rows, double* numbers, std::uint32_t* levels);

  // Of a target which is a class.
  bool IsTargetMissing(std::size_t row) const { return classes.back().known.IsMissingLevel(found[row]); }
  std::string_view TargetText(std::size_t row) const { return classes.back().known.Text(found[row]); }

 private:
  struct Class {
    Class(const NetworkVariable& variable, const KeyColumn& key);

    Levels known;
    ByLevel places;
    std::vector<std::uint32_t> placeOf{};  // by the levels that rows have had
  };
  void FindNumbers(const SelectedRows& rows, const NetworkVariable& variable, const ValuePlace& place,
                   Replacement replacement, double* numbers) const;
  void FindLevels(const SelectedRows& rows, Class& of, std::uint32_t* levels);

  const NetworkModel& model;
  const NetworkColumns& columns;
  std::vector<Class> classes;
  std::vector<std::uint32_t> found;  // levels of the last class
};

// The inputs of all nodes and the targets of all outputs, for one worker.
class NetworkMatrix {
 public:
  NetworkMatrix(const NetworkModel& itsModel, bool itsHasTarget);

  void Fill(const CodedNetworkRows& rows);
  const NetworkRows& Rows() const { return inputs; }
  const double* Target(std::size_t output) const { return targets + output * targetStride; }

 private:
  static constexpr std::size_t kMost = NetworkRows::kMost;

  // Classes with many levels are cheaper by their levels than by columns of 0 and 1.
  bool IsTakenByLevels(const NetworkVariable& input) const;

  const NetworkModel& model;
  const bool hasTarget;
  bool hasClasses = false, takesLevels = false;
  std::vector<double> ofInputs, ofOutputs;  // if they aren't taken as they come
  std::vector<double*> marks;               // of levels
  NetworkRows inputs{};
  const double* targets = nullptr;
  std::size_t targetStride = 0;
};

}  // namespace zolt
