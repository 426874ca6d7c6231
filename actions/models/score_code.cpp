#include "actions/models/score_code.h"

#include <algorithm>
#include <cctype>
#include <limits>

#include "host/api/formats.h"
#include "numeric/likelihood/family.h"
#include "request/temporary.h"
#include "score_code/model_program.h"
#include "score_code/program_parts.h"
#include "tables/table.h"

namespace zolt {
namespace {

ProgramLayout LayoutOfStatements(const QJPLIM_CODEGEN_PARMS& wanted) {
  ProgramLayout layout = LayoutOf(wanted);
  if (!(wanted.flags & wanted.kOnlyStatements)) layout.hasRowPerLine = true;
  layout.rowLength = layout.lineLength;
  return layout;
}

// Returns whether the text consists of letters, digits, "_" and the given mark, so that it needs no quotes.
bool AreWords(TextView text, QJChar mark) {
  return std::ranges::all_of(text, [=](QJChar each) {
    return each == mark || each == U'_' || (each < 128 && std::isalnum(static_cast<int>(each)));
  });
}

std::string TagInProgram(TextView tag) { return AreWords(tag, U'.') ? ToUtf8(tag) : QuoteInProgram(tag); }

std::string EffectInProgram(const ModelEffect& effect) {
  if (AreWords(effect.name, U'*')) return ToUtf8(effect.name);
  std::string variables;
  for (const EffectVars* const vars : {&effect.contVars, &effect.classVars}) {
    for (const qjVar* const variable : *vars) {
      (variables += variables.empty() ? "" : "*") += NameInProgram(variable->name);
    }
  }
  return variables;
}

// By code. An empty word means a default of the model.
constexpr const char* kDistributionWords[] = {
    "",          "normal",      "poisson", "",           "binary",  "gamma", "invgauss", "negbin",
    "geometric", "exponential", "beta",    "genpoisson", "betabin", "t",     "weibull",  "fnormal"};
constexpr const char* kLinkWords[] = {"",        "identity", "logit", "probit",    "log",
                                      "cloglog", "loglog",   "recip", "powminus2", "power"};

// Options of a statement, wrapped into lines.
class OptionList {
 public:
  explicit OptionList(ProgramText& itsProgram) : program(itsProgram) {}

  void Add(std::string_view option) {
    constexpr std::size_t kLongest = 512;
    if (line.size() + option.size() > kLongest) End();
    line += option;
  }
  void AddVariable(std::string_view word, const qjVar* variable) {
    if (variable) Add(std::string(word) + NameInProgram(variable->name) + ' ');
  }
  void End() {
    if (!line.empty()) program.Add(line);
    line.clear();
  }

 private:
  ProgramText& program;
  std::string line;
};

class StatementWriter {
 public:
  StatementWriter(const RequestContext& request, const FitQuery& itsQuery, const ModelDesign& itsDesign,
                  const FittedModels& itsModels)
      : ccx(request),
        query(itsQuery),
        design(itsDesign),
        fitted(itsModels),
        program(LayoutOfStatements(query.scoreCode)) {}

  QJTable Write() {
    const TextView name = ccx.visible.table->wideName;
    const std::size_t dot = name.rfind(U'.');
    const bool hasTag = dot != name.npos && dot > 0;
    program.AddComment("----------------------------------------------");
    program.AddComment("PROC VORPEL code for FitModel action generated");
    program.AddComment("by ULB ZOLT Analytic Server.                  ");
    program.AddComment("----------------------------------------------");
    program.Add("libname zolt tremvok host=" + ccx.instance.hosts.back() +
                " port=" + std::to_string(ccx.instance.port) +
                (hasTag ? " tag=" + TagInProgram(name.substr(0, dot)) : "") + ';');
    program.Add("proc vorpel;");
    program.Indent(1);
    program.Add("table zolt." + NameInProgram(hasTag ? name.substr(dot + 1) : name) + ';');
    AddModel();
    program.Indent(-1);
    program.Add("run;");
    return program.Finish(U"VorpelCode");
  }

 private:
  bool IsGrouped() const { return !design.groups.columns.empty(); }
  std::string Number(double value) const { return FormatNumber(value, NumberWidthOf(query.scoreCode)); }

  void AddModel() {
    const std::string response = NameInProgram(design.response->name);
    if (design.IsLinear()) {
      program.Add("glm " + response);
    } else if (design.kind == ModelKind::Generalized) {
      program.Add("genmodel " + response);
    } else {
      program.Add("logistic " + response + (design.trials ? '/' + NameInProgram(design.trials->name) : ""));
    }
    AddNames("(", query.classVariables);
    bool hasEffects = false;
    for (std::size_t i = 0; i < design.indicators; ++i) {
      const ModelEffect& effect = *design.effects.Effects()[i];
      const bool isWanted = IsGrouped() || fitted.models.front().isIn[i];
      if (!isWanted || effect.contVars.size() + effect.classVars.size() == 0) continue;
      program.Add((hasEffects ? "" : "= ") + EffectInProgram(effect));
      hasEffects = true;
    }
    OptionList options(program);
    options.Add(hasEffects ? "/ " : " = / ");
    if (IsGrouped()) AddGroups(options);
    AddOptions(options);
    options.Add(";");
    options.End();
  }

  void AddNames(std::string_view begin, const std::vector<Text>& names) {
    program.Indent(2);
    for (std::size_t i = 0; i < names.size(); ++i) {
      program.Add((i == 0 ? std::string(begin) : "") + NameInProgram(names[i]) +
                  (i + 1 == names.size() ? ")" : ""));
    }
    program.Indent(-2);
  }

  void AddGroups(OptionList& options) {
    const bool isSelected = query.Has(query.kSelect);
    if (isSelected) {
      options.Add((query.Has(query.kShowSelected) ? "showsel slstay=" : "varsel slstay=") +
                  Number(query.stayLevel) + ' ');
    }
    const std::vector<FormattedColumn>& columns = design.groups.columns;
    if (columns.size() == 1) return options.AddVariable("groupby = ", columns[0].column);
    options.Add("groupby=( ");
    options.End();
    std::vector<Text> names;
    for (const FormattedColumn& column : columns) names.push_back(column.column->name);
    AddNames("", names);
  }

  void AddOptions(OptionList& options) {
    const auto addIf = [&](bool isWanted, std::string_view option) {
      if (isWanted) options.Add(option);
    };
    addIf(WantsTable(ccx), "temptable ");
    addIf(query.Has(query.kNoIntercept), "noint ");
    addIf(query.Has(query.kChiSquareTests), "chisq ");
    addIf(query.Has(query.kLimits), "ci alpha=" + Number(query.alpha) + ' ');
    addIf(query.Has(query.kUseMissing), "informative ");
    addIf(!query.Has(query.kUseMissing) && KeepsMissing(ccx), "includemiss ");
    addIf(query.Has(query.kCopyAllColumns), "allidvars ");
    addIf(query.Has(query.kInKeyOrder), "keyorder ");
    const std::int32_t levels = query.classLevelTableLevels;
    addIf(levels < std::numeric_limits<std::int32_t>::max(), "noclprint=" + std::to_string(levels) + ' ');
    options.AddVariable("freq=", design.frequency);
    options.AddVariable("offset=", design.offset);
    options.AddVariable("weight=", design.weight);
    options.AddVariable("role=", design.validation.role);
    addIf(!design.validation.role && design.validation.IsOn(),
          "valprop=" + Number(design.validation.fraction) +
              " seed=" + std::to_string(design.validation.seed) + ' ');
    if (design.IsLinear()) return;
    const Family& family = fitted.family;
    const std::string distribution = kDistributionWords[family.kind], link = kLinkWords[family.link.kind];
    addIf(design.kind == ModelKind::Generalized && !distribution.empty(),
          "dist=" + distribution + (family.kind == Family::kT ? '(' + Number(family.tDF) + ')' : "") + ' ');
    addIf(!link.empty(), "link=" + link +
                             (family.link.kind == Link::kPower ? '(' + Number(family.link.power) + ')' : "") +
                             ' ');
  }

  const RequestContext& ccx;
  const FitQuery& query;
  const ModelDesign& design;
  const FittedModels& fitted;
  ProgramText program;
};

ModelProgramOptions OptionsOfProgram(const RequestContext& ccx, const FitQuery& query,
                                     const ModelDesign& design, const FittedModels& fitted) {
  return {ReadProgramOptions(ccx, query.scoreCode), query.Has(query.kSelect),
          LooksUpEstimates(query, design, fitted)};
}

}  // namespace

QJTable WriteProgram(const RequestContext& ccx, const FitQuery& query, const ModelDesign& design,
                     const FittedModels& fitted) {
  return ModelProgram(ccx, design, fitted, OptionsOfProgram(ccx, query, design, fitted)).Write();
}

bool LooksUpEstimates(const FitQuery& query, const ModelDesign& design, const FittedModels& fitted) {
  // With more, clearing and multiplying them for each row takes longer than a lookup.
  constexpr std::int32_t kManyLevels = 100;
  if (!(query.scoreCode.flags & QJPLIM_CODEGEN_PARMS::kLookUp)) return false;
  return !design.groups.columns.empty() ||
         (fitted.columns.MostColumns() > kManyLevels && !fitted.models.empty() && fitted.models[0].isFound);
}

QJTable WriteEstimates(const RequestContext& ccx, const FitQuery& query, const ModelDesign& design,
                       const FittedModels& fitted) {
  return ModelProgram(ccx, design, fitted, OptionsOfProgram(ccx, query, design, fitted)).WriteEstimates();
}

QJTable WriteStatements(const RequestContext& ccx, const FitQuery& query, const ModelDesign& design,
                        const FittedModels& fitted) {
  return StatementWriter(ccx, query, design, fitted).Write();
}

}  // namespace zolt
