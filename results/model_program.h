// Fitted models as a program that predicts the response in the rows of any table with the same columns.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "engines/models/fitted_model.h"
#include "results/program_options.h"

namespace zolt {

struct ModelProgramOptions : ProgramOptions {
  bool wasSelected = false;  // so that each group has effects of its own
  bool looksUp = false;      // estimates of groups and levels, in a table
};

class ModelProgram {
 public:
  ModelProgram(const RequestContext& request, const ModelDesign& itsDesign, const FittedModels& itsModels,
               const ModelProgramOptions& itsOptions);

  QJTable Write();
  // What such a program looks up: a row for each column of each group's model.
  QJTable WriteEstimates();

 private:
  // An effect in the model of a group.
  struct Placed {
    const ModelEffect& effect;
    std::size_t number;  // among all effects
    std::int32_t first;  // column, counted from 1
    const FittedModel& model;
    const ClassColumns::Effect* levels{};  // of an effect with class variables
    const ClassColumns::Cells* cells{};    // that the group has
    const double* means{};                 // of its columns; null when missing numbers have none
  };

  std::string NameOf(const qjVar& column) const;  // as the program reads it
  std::string OwnName(const Text& name);
  const std::string& WorkNameOf(const qjVar& column) const {  // of its formatted value
    return workNames.at(&column);
  }
  std::string Quote(std::string_view value) const;  // of a group or a class, as the table has it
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
  const std::vector<double>* MeansOf(std::size_t place);  // the columns' in a group
  std::vector<Placed> EffectsOf(std::size_t place);       // those that are in its model
  bool IsIndicator(std::size_t effect) const { return effect >= design.indicators; }
  void AddEffect(const Placed& effect);
  // With the centres of a model. Without one they are looked up.
  void AddProduct(std::size_t effect, const FittedModel* model);
  std::string FactorOf(std::size_t effect, std::size_t factor, const FittedModel* model) const;
  std::string CentreOf(std::int32_t variable, const FittedModel* model) const;
  bool HaveLevelsCentres() const { return design.centres && !design.centres->Along().empty(); }
  void AddCentres(const Placed& levels);
  // What is done for each level, by its place.
  void AddLevels(const Placed& effect, const std::function<std::string(std::int32_t)>& statementOf);
  std::string PlacementOf(const Placed& effect, std::int32_t column) const;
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
  std::vector<FormattedColumn> classes;  // and the response, if it has levels
  std::optional<GroupKeys> groupsOfMeans;
  std::vector<Text> ownNames;
  std::map<const qjVar*, std::string> workNames;
  std::map<std::size_t, std::string>
      centres;  // variables for those of a row's level, by the numbers in products
  const std::string row, beta, label;
  const std::string isBad, sum, product, index, scale;  // variables
  const std::string skip;                               // leaves a row without prediction
  ProgramText text;
};

}  // namespace zolt
