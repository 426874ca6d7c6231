// Result tables of fitted models: one set for the whole request and one for each group.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engines/models/fitted_model.h"
#include "host/api/results.h"
#include "results/convergence.h"
#include "results/layout.h"

namespace zolt {

namespace model_table {
inline constexpr std::uint32_t modelInfo = 0x1;
inline constexpr std::uint32_t classLevels = 0x2;
inline constexpr std::uint32_t responseProfile = 0x4;
inline constexpr std::uint32_t dimensions = 0x8;
inline constexpr std::uint32_t fitStatistics = 0x10;
inline constexpr std::uint32_t overallAnova = 0x20;
inline constexpr std::uint32_t parameterEstimates = 0x40;
inline constexpr std::uint32_t tests3 = 0x80;
inline constexpr std::uint32_t convergenceStatus = 0x100;
inline constexpr std::uint32_t iterHistory = 0x400;
inline constexpr std::uint32_t modelAnova = 0x1000;
inline constexpr std::uint32_t globalTests = 0x2000;

// In the order that clients expect.
inline constexpr std::uint32_t kOfRequest[] = {modelInfo, classLevels};
inline constexpr std::uint32_t kOfGroup[] = {responseProfile,    iterHistory, convergenceStatus, dimensions,
                                             fitStatistics,      globalTests, overallAnova,      modelAnova,
                                             parameterEstimates, tests3};
}  // namespace model_table

// Report options and further contents of the tables.
struct ModelReport {
  Text modelName;
  std::int32_t distribution = 0;
  std::int32_t link = 0;
  double alpha = 0.05;
  std::optional<double> stayLevel;  // set if effects were selected
  std::int32_t levelLimit = 0;      // variables with at least this many levels don't list them
  bool hasLimits = false;           // confidence limits
  bool hasNormalTests = false;      // instead of t and F tests
  bool hasVarianceInflation = false;
  bool hasErrors = true;        // standard errors of estimates
  bool onlySelected = false;    // omits effects that were removed from the model
  bool isByPartition = false;   // each group is a partition
  bool hasCommonNames = false;  // columns with the same contents have the same name in all tables
  std::int32_t technique = 0;   // optimization technique for the likelihood
  SearchLimits limits{};
};

// Creates the result tables of a request that fits models.
class ModelTables {
 public:
  ModelTables(const RequestContext& request, const ModelDesign& itsDesign, const FittedModels& itsModels,
              ModelReport itsReport);

  // Creates one of the tables of the request.
  std::optional<QJTable> Make(std::uint32_t kind) const;
  // Creates one of the tables of a group, if it has any contents.
  std::optional<QJTable> Make(std::uint32_t kind, std::size_t model) const;
  // The values of the group, each padded to the width of its column and terminated by NUL.
  std::string Key(std::size_t model) const { return design.groups.keys.empty() ? "" : models.Key(model); }

 private:
  // The levels of a variable of a class effect.
  struct VariableLevels {
    std::vector<std::string> texts;  // by level number
    std::size_t width = 0;           // of the longest text in characters
  };

  std::size_t CountCharacters(std::string_view text) const;
  QJTable Begin(TextView name, const FittedModel& model) const;
  std::size_t PlaceOf(const FittedModel& model) const {
    return static_cast<std::size_t>(&model - models.models.data());
  }
  TextView Name(TextView own, TextView common) const { return report.hasCommonNames ? common : own; }
  bool IsReported(std::size_t effect, const FittedModel& model) const {
    return !report.onlySelected || model.isIn[effect];
  }
  std::vector<std::size_t> TestedEffects(const FittedModel& model) const;
  std::string LevelText(std::size_t classEffect, const FittedModel& model, std::int32_t place) const;

  QJTable ModelInfo() const;
  std::optional<QJTable> ClassLevels() const;
  QJTable Dimensions(const FittedModel& model) const;
  std::optional<QJTable> ResponseProfile(const FittedModel& model) const;
  QJTable IterHistory(const FittedModel& model) const;
  Text CertainRows(const FittedModel& model) const;
  QJTable ConvergenceStatus(const FittedModel& model) const;
  QJTable GlobalTests(const FittedModel& model) const;
  QJTable FitStatistics(const FittedModel& model) const;
  void AddValidation(const FittedModel& model, QJTable& table) const;
  bool LacksError(const FittedModel& model) const;
  void NoteLackOfError(const FittedModel& model, QJTable& table) const;
  void NoteUntested(const FittedModel& model, std::size_t effect, QJTable& table) const;
  void AddLikelihoodStatistics(const FittedModel& model, QJTable& table) const;
  QJTable OverallAnova(const FittedModel& model) const;
  std::optional<QJTable> ModelAnova(const FittedModel& model) const;
  std::optional<QJTable> Tests3(const FittedModel& model) const;
  std::optional<QJTable> ParameterEstimates(const FittedModel& model) const;
  void AddEstimates(const FittedModel& model, QJTable& table) const;
  // `fit` is the fit for the original columns.
  void AddEstimate(const FittedModel& model, const LinearFit& fit, std::int32_t column, std::size_t effect,
                   std::string_view label, QJTable& table) const;

  const RequestContext& ccx;
  const ModelDesign& design;
  const FittedModels& models;
  const ModelReport report;
  std::vector<std::vector<VariableLevels>> levels;  // by class effect
};

}  // namespace zolt
