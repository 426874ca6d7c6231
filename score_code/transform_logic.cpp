#include "score_code/transform_logic.h"

#include <set>

namespace zolt {
namespace {

// The programs below contain the numeric codes of methods, and 1 for equal-width bins or 2 for bins with cut
// points.
static_assert(kNoPhase == 99 && int(Imputation::Value) == 3);
static_assert(int(OutlierTreatment::Trim) == 1 && int(OutlierTreatment::Winsor) == 2);
static_assert(int(FunctionType::Center) == 1 && int(FunctionType::Standardize) == 2 &&
              int(FunctionType::Range) == 3);
static_assert(int(FunctionType::Power) == 4 && int(FunctionType::Log) == 7 &&
              int(FunctionType::BoxCox) == 14);

// The statements of a function type.
std::string_view LinesOf(FunctionType type) {
  switch (type) {
    case FunctionType::Center: return "_numval_  = _numval_ - _tnn_functuniqueargs_{_functargct_ + 1};";
    case FunctionType::Standardize:
      return R"(
_numval_ = _numval_ - _tnn_functuniqueargs_{_functargct_ + 1};
_numval_ = _numval_ / _tnn_functuniqueargs_{_functargct_ + 2};)";
    case FunctionType::Range:
      return R"(
_min_ = _tnn_functuniqueargs_{_functargct_ + 1};
_max_ = _tnn_functuniqueargs_{_functargct_ + 2};
_usermin_ = _tnn_functuniqueargs_{_functargct_ + 3};
_usermax_ = _tnn_functuniqueargs_{_functargct_ + 4};
_numval_ = ((_usermax_ - _usermin_)/(_max_ - _min_))*(_numval_ - _min_);
_numval_ = _numval_ + _usermin_;)";
    case FunctionType::Power: return "_numval_ = _numval_ ** _tnn_functcomargs_{_functcomargct_};";
    case FunctionType::Exp: return "_numval_ = exp(_numval_);";
    case FunctionType::Sqrt: return "_numval_ = sqrt(_numval_);";
    case FunctionType::Log:
      return R"(
_numval_ = log(_numval_);
if (_tnn_functcomargs_{_functcomargct_} ne -1) then
   _numval_  = _numval_ / log(_tnn_functcomargs_{_functcomargct_});)";
    case FunctionType::Inverse: return "_numval_ = 1.0/_numval_;";
    case FunctionType::ArcSin: return "_numval_ = arsin(sqrt(_numval_));";
    case FunctionType::Sinh: return "_numval_ = sinh(_numval_);";
    case FunctionType::Cosh: return "_numval_ = cosh(_numval_);";
    case FunctionType::Tanh: return "_numval_ = tanh(_numval_);";
    case FunctionType::Abs: return "_numval_ = abs(_numval_);";
    case FunctionType::BoxCox:
      return R"(
_lambda_ = _tnn_functcomargs_{_functcomargct_};
if (abs(_lambda_) > 0) then
   _numval_ = (_numval_ ** _lambda_ - 1)/_lambda_;
else _numval_ = log(_numval_);)";
    default: return {};
  }
}

// Generates the statements that transform one value: imputation, outlier treatment, function and binning.
class LogicWriter {
 public:
  LogicWriter(const TransformPlan& itsPlan, bool areBoundsExact, ProgramLines& itsText)
      : plan(itsPlan), hasAllDigits(areBoundsExact), text(itsText) {}

  void Write();

 private:
  void AddImputation();
  void AddOutlierTreatment();
  void AddFunction();
  void AddBinning();
  void AddCutSearch();

  const TransformPlan& plan;
  const bool hasAllDigits;
  const bool imputesValue = plan.Any(&Transformation::ImputesValue);
  const bool imputesOther = plan.Any(&Transformation::ImputesOther);
  const bool hasOutliers = plan.Any(&Transformation::HasOutliers);
  const bool hasFunctions = plan.Any(&Transformation::HasFunction);
  const bool hasOwn = plan.Any(ArgumentsOfColumn), hasCommon = plan.Any(HasCommonArgument);
  const bool hasEqual = plan.Any(HasEqualBins), hasCuts = plan.Any(HasCutPoints);
  const bool hasBins = hasEqual || hasCuts;
  ProgramLines& text;
};

void LogicWriter::Write() {
  const auto addIf = [&](bool isWanted, std::string_view lines) {
    if (isWanted) text.AddLines(lines);
  };
  if (text.Layout().hasComments) {
    text.Add();
    text.AddComment("---------Iterate and score----------------");
    text.Add();
    text.AddComment("---------Count variables----------------");
  }
  text.AddLines("_ct_ = 0;");
  addIf(imputesValue, "_impbyvalct_ = 0;");
  addIf(imputesOther, "_impct_ = 0;");
  addIf(hasOutliers, "_outtreatct_ = 0;\n_outct_ = 0;");
  addIf(hasFunctions, "_functct_ = 0;");
  addIf(hasCommon, "_functcomct_ = 0;\n_functprevcomind_ = 0;\n_functcomargct_ = 0;");
  addIf(hasOwn, "_functargct_ = 0;");
  addIf(hasEqual, "_nbinsregct_ = 0;\n_binsreglbubct_ = 0;");
  addIf(hasCuts, "_nbinsirregct_ = 0;\n_binsirreglbubct_ = 0;");
  text.Add();
  text.AddLines("do _i_ = 1 to _tnn_ntrans_;");
  addIf(imputesValue, "   if _tnn_imputetype_{_i_} = 3 then _impbyvalct_ + 1;");
  addIf(hasOutliers, "   if _tnn_outlierdef_{_i_} ne 99 then _outtreatct_ + 1;");
  addIf(hasFunctions, "   if _tnn_functtype_{_i_} ne 99 then _functct_ + 1;");
  addIf(hasCommon, R"(
   if _tnn_functtype_{_i_} in (4 7 14) then
      do;
         _functcomct_ + 1;
         if _functcomct_ = 1 then _functcomargct_ = 1;
         else _functcomargct_ = _functcomargct_ + _tnn_functnargs_{_functprevcomind_};
         _functprevcomind_ = _functct_;
      end;)");
  addIf(hasEqual, "   if _tnn_binttype_{_i_} = 1 then _nbinsregct_ + 1;");
  text.AddLines("   do _j_ = 1 to _tnn_ntransvars_{_i_};");
  text.Add();
  addIf(imputesOther, R"(
      if (_tnn_imputetype_{_i_} ~= 99) & (_tnn_imputetype_{_i_} ~= 3) then
         _impct_ + 1;)");
  addIf(hasCuts, "      if _tnn_binttype_{_i_} = 2 then _nbinsirregct_ + 1;");
  text.AddLines(R"(
      _ct_ + 1;
      _numval_ = _vnn_names_{_tv_nn_indices_{_ct_}};)");
  text.Indent(2);
  if (imputesValue || imputesOther) AddImputation();
  if (hasOutliers) AddOutlierTreatment();
  if (hasFunctions) AddFunction();
  if (hasBins) AddBinning();
  text.Indent(-2);
  addIf(hasBins, "      _tnn_done_:");
  text.AddLines(hasBins ? "         _tnn_vnames_{_ct_} = _numval_;" : "      _tnn_vnames_{_ct_} = _numval_;");
  text.AddLines("   end;\nend;");
}

void LogicWriter::AddImputation() {
  text.Add();
  text.AddComment("-------Apply Imputation phase--------------");
  text.AddLines(R"(
if missing(_numval_) then
   do;
      if _tnn_imputetype_{_i_} = 99 then
         goto _impute_done_;)");
  if (imputesValue) {
    text.AddLines(R"(
      else if _tnn_imputetype_{_i_} = 3 then
         _numval_ = _tnn_imputebyvals_{_impbyvalct_};)");
  }
  if (imputesOther) text.AddLines("      else _numval_ = _tnn_imputeuniquevals_{_impct_};");
  text.AddLines(R"(
   end;
_impute_done_:;)");
}

void LogicWriter::AddOutlierTreatment() {
  text.Add();
  text.AddComment("-------Apply the outlier treatment phase-------");
  text.AddLines(R"(
if _tnn_outlierdef_{_i_} ne 99 then
   do;
      _outct_ + 1;
      _index_ = 2*_outct_ - 1;
      _lbnd_ = _tnn_outlierbnds_{_index_};
      _ubnd_ = _tnn_outlierbnds_{_index_ + 1};
      if missing(_numval_) then goto _outlier_done_;)");
  text.AddLines("      else if (missing(_lbnd_) | missing(_ubnd_)) then \n         goto _outlier_done_;");
  // A tolerance is needed only if the bounds are rounded: among small numbers it would hide all outliers.
  text.AddLines(hasAllDigits ? "      else if ((_numval_ < _lbnd_) | (_numval_ > _ubnd_)) then" : R"(
      else if ((_numval_ < (_lbnd_ - _fuzcmp_)) |
               (_numval_ > (_ubnd_ + _fuzcmp_) )) then)");
  text.AddLines(R"(
         do;
            if _tnn_outliertreat_{_outtreatct_} = 1 then
               do;
                  _numval_ = .;
                  goto _outlier_done_;
               end;
            else if _tnn_outliertreat_{_outtreatct_} = 2 then
               do;
                  if _numval_ < _lbnd_ then _numval_ = _lbnd_;
                  else _numval_ = _ubnd_;
               end;
         end;
   end;
_outlier_done_:;)");
}

void LogicWriter::AddFunction() {
  text.Add();
  text.AddLines("if missing(_numval_) then goto _funct_done_;");
  text.AddComment("-------Apply the functional transform phase-------");
  text.AddLines(R"(
if _tnn_functtype_{_i_} ne 99 then
   do;
      select(_tnn_functtype_{_i_});)");
  std::set<FunctionType> written;
  for (const Transformation& t : plan.transformations) {
    if (!t.IsActive() || !t.HasFunction() || !written.insert(t.function).second) continue;
    text.AddLines("         when(" + std::to_string(static_cast<int>(t.function)) + ")\n            do;");
    text.Indent(5);
    text.AddLines(LinesOf(t.function));
    text.Indent(-5);
    text.AddLines("            end;");
  }
  text.AddLines(R"(
         otherwise;
      end;
   end;)");
  text.AddLines(!hasOwn ? "_funct_done_:;" : R"(
_funct_done_:
   if _tnn_functtype_{_i_} = 1 then _functargct_ + 1;
   else if _tnn_functtype_{_i_} = 2 then _functargct_ + 2;
   else if _tnn_functtype_{_i_} = 3 then _functargct_ + 4;)");
}

void LogicWriter::AddBinning() {
  const std::string ifCuts = std::string(hasEqual ? "else " : "") + "if _tnn_binttype_{_i_} = 2 then";
  text.Add();
  text.AddComment("-------Apply the binning (discretization) phase-------");
  text.AddLines("if _tnn_binttype_{_i_} ne 0 then\n   do;");
  text.Indent(2);
  if (hasEqual) {
    text.AddLines(R"(
if _tnn_binttype_{_i_} = 1 then
   do;
      _lb_ = _tnn_binsreglbub_{_binsreglbubct_ + 1};
      _ub_ = _tnn_binsreglbub_{_binsreglbubct_ + 2};
      _binsreglbubct_ + 2;
   end;)");
  }
  if (hasCuts) {
    text.AddLines(ifCuts);
    text.AddLines(R"(
   do;
      _nbins_ = _tnn_nbinsirreg_{_nbinsirregct_};
      _lb_ = _tnn_binsirregcutmaps_{_binsirreglbubct_ + 1};
      _ub_ = _tnn_binsirregcutmaps_{_binsirreglbubct_ + 2*_nbins_ + 1};
      _binsirreglbubct_ + 2*(_nbins_ + 1);
   end;)");
  }
  text.AddLines(plan.hasOpenBins ? "if (missing(_numval_) | missing(_lb_)) then" : R"(
if (missing(_numval_) | (_numval_ < (_lb_ - _fuzcmp_)) |
           (_numval_ > (_ub_ + _fuzcmp_))) then)");
  text.AddLines(R"(
   do;
      if _binmissing_ = 1 then _numval_ = 0;
      else _numval_ = .;
      goto _tnn_done_;
   end;)");
  if (plan.hasOpenBins) text.AddLines("_numval_ = min(max(_numval_, _lb_), _ub_);");
  if (hasEqual) {
    // The small constants are kNegligible and kRoundingOfEnds, or those of EdgeTolerance, so that values on
    // an edge, and very narrow ranges, are binned as in the server.
    const std::string place = plan.hasOpenBins
                                  ? R"(_nbins_*(_numval_ - _lb_)/(_ub_ - _lb_) +
         min(max(4.440892098500626E-16*_nbins_*
                 max(abs(_lb_), abs(_ub_))/(_ub_ - _lb_), 9E-11), 0.05))"
                                  : "(_nbins_*(_numval_ - _lb_))/(_ub_ - _lb_) + 2.220446049250313E-12";
    text.AddLines(R"(
if _tnn_binttype_{_i_} = 1 then
   do;
      _nbins_ = _tnn_nbinsreg_{_nbinsregct_};
      _numval_ = int()" +
                  place + R"() + 1;
      if _numval_ < 1 | (_ub_ - _lb_) <= 8.881784197001252E-16 * max(abs(_lb_), abs(_ub_)) then
         _numval_ = 1;
      else if _numval_ >= _nbins_ then _numval_ = _nbins_;
   end;)");
  }
  if (hasCuts) {
    text.AddLines(ifCuts + "\n   do;");
    text.Indent(2);
    AddCutSearch();
    text.Indent(-2);
    text.AddLines("   end;");
  }
  text.Indent(-2);
  text.AddLines("   end;");
}

void LogicWriter::AddCutSearch() {
  text.AddLines(R"(
_nbins_ = _tnn_nbinsirreg_{_nbinsirregct_};
_binsirreglbubct_ = _binsirreglbubct_ - 2*(_nbins_ + 1);)");
  text.AddComment("---implements binary search for irregular bin cutpts--");
  text.AddLines(R"(
_binsirreglbubct_ + 1;
_high_ = _nbins_ - 1;
_low_ = 1;
_khigh_ = _binsirreglbubct_ + 2*_high_;
_klow_ = _binsirreglbubct_ + 2*_low_;
if (_numval_ >= (_tnn_binsirregcutmaps_{_khigh_} - _fuzcmp_)) then
   _binindex_ = _high_ + 1;
else if (_numval_ < (_tnn_binsirregcutmaps_{_klow_} -  _fuzcmp_)) then
   _binindex_ = _low_;
else
   do;
      do while(_high_ > (_low_ + 1));
         _mid_ = int((_low_ + _high_)/2);
         _k_ = _binsirreglbubct_ + 2*(_mid_ - 1);)");
  text.AddLines("         if (_numval_ < (_tnn_binsirregcutmaps_{_k_} -  _fuzcmp_)) then ");
  text.AddLines(R"(
            _high_ = _mid_;
         else _low_ = _mid_;
      end;
      _khigh_ = _binsirreglbubct_ + 2*_high_;
      _klow_ = _binsirreglbubct_ + 2*_low_;
      if (_numval_ >= (_tnn_binsirregcutmaps_{_khigh_} -  _fuzcmp_)) then
         _binindex_ = _high_ + 1;
      else if ((_numval_ >= (_tnn_binsirregcutmaps_{_klow_} - _fuzcmp_)) &
              (_numval_ < (_tnn_binsirregcutmaps_{_khigh_} - _fuzcmp_))) then
         _binindex_ = _high_;
      else _binindex_ = _low_;
   end;
_mapi_ = _binsirreglbubct_ + 2*(_binindex_ - 1) + 1;
_numval_ = _tnn_binsirregcutmaps_{_mapi_};
_binsirreglbubct_ + 2*(_nbins_ + 1) - 1;)");
}

}  // namespace

void AddTransformLogic(const TransformPlan& plan, bool hasAllDigits, ProgramLines& text) {
  LogicWriter(plan, hasAllDigits, text).Write();
}

}  // namespace zolt
