// Diagnostics of a regression model by row: prediction, residuals, confidence limits, leverage and influence.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "engines/models/predictions.h"

namespace zolt {

struct ScoreStatistic {
  TextView column;
  std::uint32_t flag;  // by which clients request it
};
inline constexpr std::array<ScoreStatistic, 24> kScoreStatistics{{
    {U"_PRED_", 0x1},         {U"_RESID_", 0x2},         {U"_STUDENT_", 0x4},     {U"_RSTUDENT_", 0x8},
    {U"_STDP_", 0x10},        {U"_STDI_", 0x20},         {U"_STDR_", 0x40},       {U"_ILINK_", 0x80},
    {U"_LCLM_", 0x100},       {U"_UCLM_", 0x200},        {U"_LCL_", 0x400},       {U"_UCL_", 0x800},
    {U"_LEVERAGE_", 0x1000},  {U"_PRESS_", 0x2000},      {U"_COOKD_", 0x4000},    {U"_DFFITS_", 0x8000},
    {U"_COVRATIO_", 0x10000}, {U"_LIKEDIST_", 0x20000},  {U"_PEARSON_", 0x40000}, {U"_DEVRESID_", 0x80000},
    {U"_DIFDEV_", 0x100000},  {U"_DIFCHISQ_", 0x200000}, {U"_CBAR_", 0x400000},   {U"_STDRESCHI_", 0x800000},
}};

// Computes the diagnostics of rows. Not thread-safe.
class RowScores {
 public:
  using Values = std::array<double, kScoreStatistics.size()>;  // missing if undefined

  // `itsWanted` has the flags of the requested statistics; others may be missing. For our own client, rows
  // without an offset have no statistics, and _ILINK_ is the mean also if the model predicts another
  // parameter.
  RowScores(const ModelDesign& design, const FittedModels& itsModels, std::uint32_t itsWanted,
            double itsAlpha, bool isOurClient);

  void Read(const SelectedRows& rows) { predictions.Read(rows); }
  Values Of(std::size_t row);

 private:
  double Quantile(std::size_t model);  // of Student's t, for confidence limits
  void ScoreLinear(std::size_t row, Values& scores);
  void ScoreLogistic(std::size_t row, Values& scores);
  void ScoreGeneralized(std::size_t row, Values& scores);
  Observation ObservationOf(std::size_t row) const;  // its response is a proportion of the trials

  const ModelKind kind;
  const FittedModels& fitted;
  const std::uint32_t wanted;
  const double alpha;
  const bool forOurClient;
  Predictions predictions;
  std::vector<double> quantiles;  // by model, once they are known
};

}  // namespace zolt
