// The tables that tell of fitted models: one set for all groups of a request, and one for each of them.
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

// In the order in which clients expect them.
inline constexpr std::uint32_t kOfRequest[] = {modelInfo, classLevels};
inline constexpr std::uint32_t kOfGroup[] = {responseProfile,    iterHistory, convergenceStatus, dimensions,
                                             fitStatistics,      globalTests, overallAnova,      modelAnova,
                                             parameterEstimates, tests3};
}  // namespace model_table

// What else the tables tell, and how.
struct ModelReport {
  Text modelName;
  std::int32_t distribution = 0;
  std::int32_t link = 0;
  double alpha = 0.05;
  std::optional<double> stayLevel;  // when effects were selected
  std::int32_t levelLimit = 0;      // a variable with as many levels doesn't list them
  bool hasLimits = false;           // of confidence
  bool hasNormalTests = false;      // instead of t and F tests
  bool hasVarianceInflation = false;
  bool hasErrors = true;        // of estimates
  bool onlySelected = false;    // effects that were dropped have no rows
  bool isByPartition = false;   // each group is one
  bool hasCommonNames = false;  // columns of different tables that hold the same have one name
  std::int32_t technique = 0;   // of the search for the best likelihood
  SearchLimits limits{};
};

class ModelTables {
 public:
  ModelTables(const RequestContext& request, const ModelDesign& itsDesign, const FittedModels& itsModels,
              ModelReport itsReport);

  // One of the tables of the request.
  std::optional<QJTable> Make(std::uint32_t kind) const;
  // One of the tables of a group. Nothing when there is nothing to show.
  std::optional<QJTable> Make(std::uint32_t kind, std::size_t model) const;
  // The values of the group, as wide as its columns and each ended by a NUL.
  std::string Key(std::size_t model) const { return design.groups.keys.empty() ? "" : models.Key(model); }

 private:
  // The levels of a variable of a class effect.
  struct VariableLevels {
    std::vector<std::string> texts;  // by their numbers
    std::size_t width = 0;           // characters of the longest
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
  QJTable ConvergenceStatus(const FittedModel& model) const;
  QJTable GlobalTests(const FittedModel& model) const;
  QJTable FitStatistics(const FittedModel& model) const;
  void AddValidation(const FittedModel& model, QJTable& table) const;
  void AddLikelihoodStatistics(const FittedModel& model, QJTable& table) const;
  QJTable OverallAnova(const FittedModel& model) const;
  std::optional<QJTable> ModelAnova(const FittedModel& model) const;
  std::optional<QJTable> Tests3(const FittedModel& model) const;
  std::optional<QJTable> ParameterEstimates(const FittedModel& model) const;
  void AddEstimates(const FittedModel& model, QJTable& table) const;
  // `fit` is that of the columns as they were asked for.
  void AddEstimate(const FittedModel& model, const LinearFit& fit, std::int32_t column, std::size_t effect,
                   std::string_view label, QJTable& table) const;

  const RequestContext& ccx;
  const ModelDesign& design;
  const FittedModels& models;
  const ModelReport report;
  std::vector<std::vector<VariableLevels>> levels;  // of the class effects
};

}  // namespace zolt
