// Generates a program that predicts the response with fitted models, for any table with the same columns.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "engines/models/fitted_model.h"
#include "score_code/program_options.h"

namespace zolt {

struct ModelProgramOptions : ProgramOptions {
  bool wasSelected = false;  // effects were selected separately for each group
  bool looksUp = false;      // looks up estimates of groups and levels in a table
};

// Generates the program for the models of all groups.
class ModelProgram {
 public:
  ModelProgram(const RequestContext& request, const ModelDesign& itsDesign, const FittedModels& itsModels,
               const ModelProgramOptions& itsOptions);

  QJTable Write();
  // The table that such a program looks up: a row for each column of each group's model.
  QJTable WriteEstimates();

 private:
  // An effect in the model of a group, with its columns there.
  struct PlacedEffect {
    const ModelEffect& effect;
    std::size_t number;  // index among all effects
    std::int32_t first;  // first column, counted from 1
    const FittedModel& model;
    const ClassColumns::Effect* levels{};  // null without class variables
    const ClassColumns::Cells* cells{};    // levels that occur in the group
    const double* means{};  // means of its columns; null if missing values aren't replaced by means
  };

  std::string NameOf(const qjVar& column) const;  // name in the program
  std::string OwnName(const Text& name);
  const std::string& FormattedNameOf(const qjVar& column) const {  // variable with the formatted value
    return formattedNames.at(&column);
  }
  // Quotes the value of a group or class variable, in the encoding of the table.
  std::string Quote(std::string_view value) const;
  std::string Number(double value) const { return FormatNumber(value, options.numberWidth); }

  void AddHeader();
  void AddComputedColumns();
  void AddArrays();
  void AddVariables();
  void AddFormattedValues(const char* title, const std::vector<FormattedColumn>& columns);
  void AddResponseCheck();
  void AddMissingCheck(const FittedModel* model);
  void AddGroups();
  void AddGroup(std::size_t place);
  void EndGroup();
  void AddCondition(std::size_t place);
  const std::vector<double>* MeansOf(std::size_t place);   // column means in a group
  std::vector<PlacedEffect> EffectsOf(std::size_t place);  // those in the group's model
  bool IsIndicator(std::size_t effect) const { return effect >= design.indicators; }
  void AddEffect(const PlacedEffect& effect);
  // Uses the centres of a model; null looks them up.
  void AddProduct(std::size_t effect, const FittedModel* model);
  std::string FactorOf(std::size_t effect, std::size_t factor, const FittedModel* model) const;
  std::string CentreOf(std::int32_t variable, const FittedModel* model) const;
  bool HaveLevelsCentres() const { return design.centres && !design.centres->Along().empty(); }
  void AddCentres(const PlacedEffect& levels);
  // Generates a statement for each level, given its index.
  void AddLevels(const PlacedEffect& effect, const std::function<std::string(std::int32_t)>& statementOf);
  std::string PlacementOf(const PlacedEffect& effect, std::int32_t column) const;
  void AddLookUps();
  std::string LookUp(std::string_view column, std::int64_t term, const EffectVars& levels = {}) const;
  std::int64_t TermOfCentre(std::int32_t variable) const;
  std::size_t KeyCount() const;
  void AddPrediction();
  void AddMean(const std::string& predicted);

  const RequestContext& ccx;
  const ModelDesign& design;
  const FittedModels& fitted;
  const ModelProgramOptions options;
  std::vector<FormattedColumn> classes;  // including the response if it has levels
  std::optional<GroupKeys> groupsOfMeans;
  std::vector<Text> ownNames;
  std::map<const qjVar*, std::string> formattedNames;
  // Variables with the centres at the row's level, by index of the continuous variable.
  std::map<std::size_t, std::string> centres;
  const std::string row, beta, label;
  const std::string isBad, sum, product, index, scale;  // variables
  const std::string skip;                               // skips a row without prediction
  ProgramText text;
};

}  // namespace zolt
