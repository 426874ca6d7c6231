// The program keeps what was found in arrays, transformation by transformation and column by column, and goes
// through them with running counters: one text of loops serves any number of columns.
#include "results/transform_program.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <set>

#include "host/api/formats.h"
#include "request/columns.h"
#include "results/program_parts.h"
#include "results/program_text.h"
#include "runtime/process/clock.h"

namespace zolt {
namespace {

ProgramLayout LayoutOf(const CodeGenOptions& options) {
  constexpr std::int32_t kComments = 0x2, kRowPerLine = 0x4;
  const bool isUsual = options.lineSize < 100 || options.lineSize > 256;
  return {.lineLength = isUsual ? std::size_t{100} : static_cast<std::size_t>(options.lineSize),
          .hasComments = (options.flags & kComments) != 0,
          .hasRowPerLine = (options.flags & kRowPerLine) != 0};
}

// Widths outside 1 to 32 become 20, and small ones are raised to 12: 0 gives 20, 5 gives 12, 24
// stays 24. From 24 on, HasAllDigits holds and outliers are found without a tolerance.
int WidthOf(const CodeGenOptions& options) {
  const bool isUsual = options.formatWidth < 1 || options.formatWidth > 32;
  return isUsual ? 20 : std::max(options.formatWidth, 12);
}

// Where arguments are those of a transformation, of each column, or none.
bool HasCommonArgument(FunctionType type) {
  return type == FunctionType::Power || type == FunctionType::Log || type == FunctionType::BoxCox;
}
int ArgumentsOfColumn(FunctionType type) {
  return type == FunctionType::Center        ? 1
         : type == FunctionType::Standardize ? 2
         : type == FunctionType::Range       ? 4
                                             : 0;
}
// The program finds these numbers in _tnn_binttype_: 0 for no bins, 1 for equal bins, 2 for cut
// points. They must agree with the conditions that AddLogic and AddBinning write.
int BinType(const Transformation& t) { return !t.HasBins() ? 0 : t.binning == Binning::Bucket ? 1 : 2; }

// Lines of a program for one kind of function, without their indentation.
std::vector<std::string_view> LinesOf(FunctionType type) {
  // A leading `>` isn't part of the program: AddFunction takes it off and indents the line one
  // level more. Arguments of a column are read at _functargct_ + 1 and so on without changing the
  // counter, because AddFunction moves it once the column is done.
  switch (type) {
    case FunctionType::Center: return {"_numval_  = _numval_ - _tnn_functuniqueargs_{_functargct_ + 1};"};
    case FunctionType::Standardize:
      return {"_numval_ = _numval_ - _tnn_functuniqueargs_{_functargct_ + 1};",
              "_numval_ = _numval_ / _tnn_functuniqueargs_{_functargct_ + 2};"};
    case FunctionType::Range:
      // Maps _min_ to _max_ onto _usermin_ to _usermax_: with 10 to 20 onto 0 to 1, the value 15
      // becomes (1 - 0) / (20 - 10) * (15 - 10) + 0 = 0.5.
      return {"_min_ = _tnn_functuniqueargs_{_functargct_ + 1};",
              "_max_ = _tnn_functuniqueargs_{_functargct_ + 2};",
              "_usermin_ = _tnn_functuniqueargs_{_functargct_ + 3};",
              "_usermax_ = _tnn_functuniqueargs_{_functargct_ + 4};",
              "_numval_ = ((_usermax_ - _usermin_)/(_max_ - _min_))*(_numval_ - _min_);",
              "_numval_ = _numval_ + _usermin_;"};
    case FunctionType::Power: return {"_numval_ = _numval_ ** _tnn_functcomargs_{_functcomargct_};"};
    case FunctionType::Exp: return {"_numval_ = exp(_numval_);"};
    case FunctionType::Sqrt: return {"_numval_ = sqrt(_numval_);"};
    case FunctionType::Log:
      // An argument of -1 leaves the natural logarithm as it is. Otherwise the result is divided
      // by the logarithm of the base, so 8 with base 2 gives 3.
      return {"_numval_ = log(_numval_);", "if (_tnn_functcomargs_{_functcomargct_} ne -1) then",
              ">_numval_  = _numval_ / log(_tnn_functcomargs_{_functcomargct_});"};
    case FunctionType::Inverse: return {"_numval_ = 1.0/_numval_;"};
    case FunctionType::ArcSin: return {"_numval_ = arsin(sqrt(_numval_));"};
    case FunctionType::Sinh: return {"_numval_ = sinh(_numval_);"};
    case FunctionType::Cosh: return {"_numval_ = cosh(_numval_);"};
    case FunctionType::Tanh: return {"_numval_ = tanh(_numval_);"};
    case FunctionType::Abs: return {"_numval_ = abs(_numval_);"};
    case FunctionType::BoxCox:
      return {"_lambda_ = _tnn_functcomargs_{_functcomargct_};", "if (abs(_lambda_) > 0) then",
              ">_numval_ = (_numval_ ** _lambda_ - 1)/_lambda_;", "else _numval_ = log(_numval_);"};
    default: return {};
  }
}

// Writes one program in two parts that must fit together: arrays with parameters, then nested
// loops over transformations and their columns. Many arrays have elements only for the
// transformations or columns that need them, so the loops can't index those by _i_ or _ct_ and
// keep separate counters. Whoever changes which elements an array gets must also change where its
// counter is increased. An object serves one call of Write, because `dropped` keeps growing.
class Writer {
 public:
  // `layout` must stay declared before `text`, which is created from it.
  Writer(const RequestContext& request, const TransformPlan& itsPlan, const CodeGenOptions& options)
      : ccx(request), plan(itsPlan), layout(LayoutOf(options)), width(WidthOf(options)), text(layout) {
    // These are pointers into the plan, which has to outlive the Writer. Inactive transformations
    // get no elements in the arrays and no turn in the loops.
    for (const Transformation& t : plan.transformations) {
      if (t.IsActive()) active.push_back(&t);
    }
    for (std::size_t i = 0; i < plan.variables.size(); ++i) {
      const auto isInput = [&](const TransformedColumn& column) { return column.variable == i; };
      if (std::ranges::any_of(plan.columns, isInput)) inputs.push_back(i);
    }
    for (const qjVar& column : ColumnsOf(ccx.work)) Take(column.name);
    for (const TransformedColumn& column : plan.columns) Take(column.result);
  }

  // The order matters: arrays are declared before the loops that use them, and AddDrop comes last
  // because Line collects the names to drop while the rest is written.
  QJTable Write(bool binsMissing) {
    AddHeader();
    AddColumns();
    text.Add();
    // Line would rename or drop a result whose name looks like one of the program's own, so these
    // lines go directly to `text`.
    for (const TransformedColumn& column : plan.columns) text.Add(NameInProgram(column.result) + " = .;");
    if (Any(&Transformation::HasBins)) {
      text.Add();
      Line(0, binsMissing ? "_binmissing_ = 1;" : "_binmissing_ = 0;");
    }
    AddImputations();
    AddOutliers();
    AddFunctions();
    AddBins();
    AddLogic();
    text.Add();
    AddDrop();
    return text.Finish(U"CodeGen");
  }

 private:
  using Items = std::vector<std::string>;

  template <typename Condition>
  bool Any(Condition condition) const {
    return std::ranges::any_of(active, [&](const Transformation* t) { return std::invoke(condition, *t); });
  }
  static bool Imputes(const Transformation& t) { return t.imputation != Imputation::None; }
  static bool ImputesValue(const Transformation& t) { return t.imputation == Imputation::Value; }
  static bool ImputesOther(const Transformation& t) { return Imputes(t) && !ImputesValue(t); }
  static bool HasOutliers(const Transformation& t) { return t.bounds != OutlierBounds::None; }
  static bool HasFunction(const Transformation& t) { return t.function != FunctionType::None; }

  std::string Number(double value) const { return FormatNumber(value, width); }
  bool HasAllDigits() const { return width >= 24; }

  // Ends of what is let through. Digits that are lost must not shut out the values at the ends.
  void AddEnds(double low, double high, Items& items) const {
    items.push_back(Beyond(low, -1));
    items.push_back(Beyond(high, 1));
  }
  // Writes an end so that the number read back doesn't lie inside it. The step starts as the
  // rounding error and doubles until that holds. If numbers had only three digits, 1.2344 would be
  // written as 1.23. As an upper end, 1.2344 + 0.0044 = 1.2388 is tried and gives 1.24, which is
  // far enough; as a lower end, 1.23 will do.
  std::string Beyond(double end, double direction) const {
    std::string nearest = Number(end);
    const std::optional<double> written = TextToNumber(nearest);
    if (!std::isfinite(end) || !written) return nearest;
    for (double step = std::abs(end - *written); std::isfinite(end + step * direction); step *= 2) {
      std::string number = Number(end + step * direction);
      if ((TextToNumber(number).value_or(end) - end) * direction >= 0) return number;
    }
    return nearest;
  }

  // The program's own names are in lower case with an underscore at both ends, so other names
  // can't clash with them. Lower case here makes the search in Own independent of how a column is
  // spelled.
  void Take(const Text& columnName) {
    std::string name = ToUtf8(columnName);
    for (char& each : name) each = static_cast<char>(each >= 'A' && each <= 'Z' ? each + 'a' - 'A' : each);
    if (name.starts_with('_') && name.ends_with('_')) taken.push_back(std::move(name));
  }

  // An element for each transformation, or for each of its columns, for which there is one.
  template <typename Add>
  Items OfTransformations(Add add) const {
    Items items;
    for (const Transformation* const t : active) add(*t, items);
    return items;
  }
  template <typename Add>
  Items OfColumns(Add add) const {
    Items items;
    for (const TransformedColumn& column : plan.columns) add(column, *column.transformation, items);
    return items;
  }

  // With other names in the place of those that columns have.
  std::string Own(std::string_view line) const {
    // If a column is called _ct_, the program's _ct_ becomes _ct_own_. Whole names are compared: a
    // column _done_ doesn't change _tnn_done_.
    std::string own(line);
    const auto isPart = [&](std::size_t i) {
      return i < own.size() && (std::isalnum(static_cast<unsigned char>(own[i])) || own[i] == '_');
    };
    for (const std::string& name : taken) {
      for (std::size_t i = 0; (i = own.find(name, i)) != own.npos; i += name.size()) {
        // For i = 0, i - 1 wraps to the largest value, which isPart treats as outside the name. A
        // name that is twice in `taken` is extended once, as the letter behind it then stops the
        // second replacement.
        if (!isPart(i - 1) && !isPart(i + name.size())) own.insert(i + name.size(), "own_");
      }
    }
    return own;
  }

  // A line so many levels below the others. Programs drop what they assign to names of their own.
  void Line(int depth, std::string_view wanted) {
    const std::string line = Own(wanted);
    std::string_view rest = std::string_view(line).substr(line.starts_with("do _") ? 3 : 0);
    const std::string_view name = rest.substr(0, rest.find(' '));
    rest.remove_prefix(name.size());
    // Holds for `_ct_ = 0;` and `do _i_ = 1 to ...`, but not for `_ct_ + 1;` or an assignment
    // behind `then` or `else`. A new variable therefore needs at least one line that begins with
    // its assignment, or it isn't dropped.
    if (name.starts_with('_') && name.ends_with('_') && rest.find_first_not_of(' ') == rest.find('=')) {
      if (!std::ranges::count(dropped, name)) dropped.emplace_back(name);
    }
    text.Indent(depth);
    text.Add(line);
    text.Indent(-depth);
  }

  // Items on as many lines as they take, the first of them less indented.
  void AddList(std::string_view head, const Items& items, std::string_view end) {
    // Only the head gets other names. Items may be names of columns, which must stay as they are.
    std::string line = Own(head);
    int depth = 0;
    const auto append = [&](std::string_view item) {
      const std::size_t room =
          layout.lineLength - static_cast<std::size_t>(1 + depth) * layout.indentation - 1;
      // An item that doesn't fit starts a new line, so a long head may stand alone.
      if (line.size() + item.size() >= room) {
        text.Indent(depth);
        text.Add(line);
        text.Indent(-depth);
        line.clear();
        depth = 1;
      }
      line += item;
      line += ' ';
    };
    for (const std::string& item : items) append(item);
    append(end);
    text.Indent(depth);
    text.Add(line);
    text.Indent(-depth);
  }
  void AddArray(std::string_view name, const Items& items, std::string_view gap = "   ") {
    // An array without elements can't be declared. Lines that refer to it must then be left out as
    // well, which is what the flags in AddLogic are for.
    if (items.empty()) return;
    const std::string head = "array " + std::string(name) + '{' + std::to_string(items.size()) + '}';
    AddList(head + std::string(gap) + "_temporary_   (", items, ");");
  }

  void AddHeader() {
    const std::string rule(77, '-');
    const auto count = [&](std::string_view what, auto condition) {
      const auto found = std::ranges::count_if(
          plan.transformations, [&](const Transformation& t) { return std::invoke(condition, t); });
      std::string line = "  Number of transformations" + std::string(what);
      line.resize(59, ' ');
      text.Add(line + ": " + std::to_string(found));
    };
    text.Add("/*" + rule);
    text.Add("ULB Code Generated by ZOLT Analytic Server for Transform");
    if (const auto date = FormatDateTime(qjzdttme(), width)) {
      text.Add("  Date                                                     : " + *date);
    }
    count("", &Transformation::IsActive);
    text.Add("  Number of variables                                      : " +
             std::to_string(plan.variables.size()));
    count(" with imputation phase", Imputes);
    count(" with outlier phase", HasOutliers);
    count(" with functional phase", HasFunction);
    count(" with binning phase", &Transformation::HasBins);
    text.Add(rule + "*/");
    text.Add();
    // A negative offset marks a computed column. The program has to compute such inputs itself
    // before the loops read them.
    const auto isComputed = [&](std::size_t i) { return plan.variables[i].column->offset < 0; };
    if (std::ranges::any_of(inputs, isComputed)) AddComputedColumns(ccx, text);
  }

  void AddColumns() {
    Line(0, "_tnn_ntrans_ = " + std::to_string(active.size()) + ';');
    text.Add();
    // Taken from ValueBins rather than written as a number, so that a change there reaches the
    // program as well.
    Line(0, "_fuzcmp_ = " + Number(ValueBins::kTolerance) + ';');
    text.Add();
    // The loops find the elements of a column by counting, so plan.columns must be grouped by
    // transformation, in the order of `active`.
    const Items results = OfColumns([](const TransformedColumn& column, const Transformation&, Items& items) {
      items.push_back(NameInProgram(column.result));
    });
    AddList("array _tnn_vnames_{" + std::to_string(results.size()) + "}   ", results, ";");
    text.Add();
    Items names;
    for (const std::size_t i : inputs) names.push_back(NameInProgram(plan.variables[i].column->name));
    AddList("array _vnn_names_{" + std::to_string(names.size()) + "}   ", names, ";");
    text.Add();
    AddArray("_tnn_ntransvars_", OfTransformations([&](const Transformation& t, Items& items) {
               const auto isMine = [&](const TransformedColumn& column) {
                 // Columns are matched by address, so `t` has to be the plan's own object and not
                 // a copy.
                 return column.transformation == &t;
               };
               items.push_back(std::to_string(std::ranges::count_if(plan.columns, isMine)));
             }),
             "  ");
    text.Add();
    AddArray("_tv_nn_indices_",
             OfColumns([&](const TransformedColumn& column, const Transformation&, Items& items) {
               // Arrays of the program begin at 1: if `inputs` is 0, 2, 5, a column made from
               // variable 5 gets 3.
               const auto place = std::ranges::find(inputs, column.variable) - inputs.begin();
               items.push_back(std::to_string(place + 1));
             }),
             "  ");
  }

  template <typename Method>
  void AddMethods(std::string_view name, Method Transformation::*method) {
    text.Add();
    AddArray(name, OfTransformations([&](const Transformation& t, Items& items) {
               // The program compares these numbers with constants, such as 99 for no method and 3
               // for imputation by a given value. The values of the enumerations can't change
               // without changes to the lines of the loops.
               items.push_back(std::to_string(static_cast<int>(t.*method)));
             }));
    text.Add();
  }

  void AddImputations() {
    if (!Any(Imputes)) return;
    AddMethods("_tnn_imputetype_", &Transformation::imputation);
    // This array has an element per transformation and the next one an element per column, so
    // _impbyvalct_ and _impct_ are increased at different levels of the loops.
    AddArray("_tnn_imputebyvals_", OfTransformations([&](const Transformation& t, Items& items) {
               if (ImputesValue(t)) items.push_back(Number(t.imputedValue));
             }));
    text.Add();
    AddArray("_tnn_imputeuniquevals_",
             OfColumns([&](const TransformedColumn& column, const Transformation& t, Items& items) {
               if (ImputesOther(t)) items.push_back(Number(column.imputed));
             }));
  }

  void AddOutliers() {
    if (!Any(HasOutliers)) return;
    AddMethods("_tnn_outlierdef_", &Transformation::bounds);
    AddArray("_tnn_outliertreat_", OfTransformations([&](const Transformation& t, Items& items) {
               if (HasOutliers(t)) items.push_back(std::to_string(static_cast<int>(t.treatment)));
             }));
    text.Add();
    // Each column with outlier treatment has two elements: the ends of the n-th one are at 2n - 1
    // and 2n.
    AddArray("_tnn_outlierbnds_",
             OfColumns([&](const TransformedColumn& column, const Transformation& t, Items& items) {
               if (HasOutliers(t)) AddEnds(column.low, column.high, items);
             }));
  }

  void AddFunctions() {
    if (!Any(HasFunction)) return;
    AddMethods("_tnn_functtype_", &Transformation::function);
    // Unlike _tnn_functtype_, this array has no element for a transformation without a function,
    // so its index is _functct_ and not _i_.
    AddArray("_tnn_functnargs_", OfTransformations([&](const Transformation& t, Items& items) {
               const int common = HasCommonArgument(t.function);
               if (HasFunction(t)) items.push_back(std::to_string(ArgumentsOfColumn(t.function) + common));
             }));
    text.Add();
    AddArray("_tnn_functcomargs_", OfTransformations([&](const Transformation& t, Items& items) {
               if (HasCommonArgument(t.function)) items.push_back(Number(t.arguments[0]));
             }));
    text.Add();
    AddArray("_tnn_functuniqueargs_",
             OfColumns([&](const TransformedColumn& column, const Transformation& t, Items& items) {
               if (column.steps.empty()) return;
               // The arguments come from the last step of the column. As many are written as
               // ArgumentsOfColumn returns, and _functargct_ must move by the same number.
               const ValueStep& step = column.steps.back();
               const double arguments[] = {step.a, step.b, step.c, step.d};
               for (int i = 0; i < ArgumentsOfColumn(t.function); ++i) items.push_back(Number(arguments[i]));
             }));
  }

  void AddBins() {
    if (!Any(&Transformation::HasBins)) return;
    text.Add();
    AddArray("_tnn_binttype_", OfTransformations([](const Transformation& t, Items& items) {
               items.push_back(std::to_string(BinType(t)));
             }));
    text.Add();
    AddArray("_tnn_nbinsreg_", OfTransformations([](const Transformation& t, Items& items) {
               if (BinType(t) == 1) items.push_back(std::to_string(t.bins));
             }));
    text.Add();
    AddArray("_tnn_binsreglbub_",
             OfColumns([&](const TransformedColumn& column, const Transformation& t, Items& items) {
               if (BinType(t) == 1) AddEnds(column.bins.lower, column.bins.upper, items);
             }));
    text.Add();
    // Cut points belong to a column, and so does the number of bins. This array therefore has an
    // element per column, while _tnn_nbinsreg_ has one per transformation.
    AddArray("_tnn_nbinsirreg_",
             OfColumns([&](const TransformedColumn& column, const Transformation& t, Items& items) {
               if (BinType(t) == 2) items.push_back(std::to_string(column.bins.count));
             }));
    text.Add();
    AddArray("_tnn_binsirregcutmaps_",
             OfColumns([&](const TransformedColumn& column, const Transformation& t, Items& items) {
               if (BinType(t) != 2) return;
               // Pairs of the beginning of a bin and its number, then the upper end with -1. Three
               // bins with edges 0, 10, 20 and 30 give 0 1 10 2 20 3 30 -1, which are 2 * (3 + 1)
               // elements. AddBinning and AddCutSearch rely on this arrangement.
               for (std::size_t i = 0; i < column.bins.count; ++i) {
                 const double begin = column.bins.Begin(i);
                 items.push_back(i == 0 ? Beyond(begin, -1) : Number(begin));
                 items.push_back(std::to_string(i + 1));
               }
               items.push_back(Beyond(column.bins.upper, 1));
               items.push_back("-1");
             }));
  }

  void AddLogic();
  void AddImputation();
  void AddOutlierTreatment();
  void AddFunction(bool hasColumnArguments);
  void AddBinning(bool hasEqual, bool hasCuts);
  void AddCutSearch();

  void AddDrop() {
    Items names(dropped.begin(), dropped.end());
    AddList("drop ", names, ";");
  }

  const RequestContext& ccx;
  const TransformPlan& plan;
  const ProgramLayout layout;
  const int width;
  ProgramText text;
  std::vector<const Transformation*> active;
  std::vector<std::size_t> inputs;  // variables
  std::vector<std::string> taken;   // names of columns and results that look like the program's own
  Items dropped;
};

// Writes the loops, the outer one over transformations and the inner one over their columns. A
// value goes through imputation, outlier treatment, function and bins in this order. Phases and
// counters that no active transformation needs are left out, since the arrays they would read
// don't exist then.
void Writer::AddLogic() {
  const bool imputes = Any(Imputes), imputesValue = Any(ImputesValue), imputesOther = Any(ImputesOther);
  const bool hasOutliers = Any(HasOutliers), hasFunctions = Any(HasFunction);
  const bool hasCommon = Any([](const Transformation& t) { return HasCommonArgument(t.function); });
  const bool hasOwn = Any([](const Transformation& t) { return ArgumentsOfColumn(t.function) > 0; });
  const bool hasBins = Any(&Transformation::HasBins);
  const bool hasEqual = Any([](const Transformation& t) { return BinType(t) == 1; });
  const bool hasCuts = Any([](const Transformation& t) { return BinType(t) == 2; });
  const auto add = [&](bool isWanted, int depth, std::initializer_list<std::string_view> lines) {
    for (const std::string_view line : lines) {
      if (isWanted) Line(depth, line);
    }
  };
  if (layout.hasComments) {
    text.Add();
    text.AddComment("---------Iterate and score----------------");
    text.Add();
    text.AddComment("---------Count variables----------------");
  }
  // Counters start again at 0 for each row. A statement like `_ct_ + 1;` makes a variable keep its
  // value from one row to the next, so without these lines the second row would read behind the
  // arrays.
  add(true, 0, {"_ct_ = 0;"});
  add(imputesValue, 0, {"_impbyvalct_ = 0;"});
  add(imputesOther, 0, {"_impct_ = 0;"});
  add(hasOutliers, 0, {"_outtreatct_ = 0;", "_outct_ = 0;"});
  add(hasFunctions, 0, {"_functct_ = 0;"});
  add(hasCommon, 0, {"_functcomct_ = 0;", "_functprevcomind_ = 0;", "_functcomargct_ = 0;"});
  add(hasOwn, 0, {"_functargct_ = 0;"});
  add(hasEqual, 0, {"_nbinsregct_ = 0;", "_binsreglbubct_ = 0;"});
  add(hasCuts, 0, {"_nbinsirregct_ = 0;", "_binsirreglbubct_ = 0;"});
  text.Add();
  add(true, 0, {"do _i_ = 1 to _tnn_ntrans_;"});
  // Counters of arrays with an element per transformation are increased here, ahead of the inner
  // loop.
  add(imputesValue, 1, {"if _tnn_imputetype_{_i_} = 3 then _impbyvalct_ + 1;"});
  add(hasOutliers, 1, {"if _tnn_outlierdef_{_i_} ne 99 then _outtreatct_ + 1;"});
  add(hasFunctions, 1, {"if _tnn_functtype_{_i_} ne 99 then _functct_ + 1;"});
  // 4, 7 and 14 have to be the values of the types for which HasCommonArgument holds. For power,
  // exp and log, _tnn_functnargs_ is 1 0 1: power gets position 1 and is remembered as function 1,
  // then log adds the one argument of that function and gets position 2.
  add(hasCommon, 1, {"if _tnn_functtype_{_i_} in (4 7 14) then"});
  add(hasCommon, 2, {"do;"});
  add(hasCommon, 3,
      {"_functcomct_ + 1;", "if _functcomct_ = 1 then _functcomargct_ = 1;",
       "else _functcomargct_ = _functcomargct_ + _tnn_functnargs_{_functprevcomind_};",
       "_functprevcomind_ = _functct_;"});
  add(hasCommon, 2, {"end;"});
  add(hasEqual, 1, {"if _tnn_binttype_{_i_} = 1 then _nbinsregct_ + 1;"});
  add(true, 1, {"do _j_ = 1 to _tnn_ntransvars_{_i_};"});
  text.Add();
  // Increased for each such column, whether its value is missing or not. Otherwise the next column
  // would get the wrong element.
  add(imputesOther, 2, {"if (_tnn_imputetype_{_i_} ~= 99) & (_tnn_imputetype_{_i_} ~= 3) then"});
  add(imputesOther, 3, {"_impct_ + 1;"});
  add(hasCuts, 2, {"if _tnn_binttype_{_i_} = 2 then _nbinsirregct_ + 1;"});
  add(true, 2, {"_ct_ + 1;", "_numval_ = _vnn_names_{_tv_nn_indices_{_ct_}};"});
  text.Indent(2);
  if (imputes) AddImputation();
  if (hasOutliers) AddOutlierTreatment();
  if (hasFunctions) AddFunction(hasOwn);
  if (hasBins) AddBinning(hasEqual, hasCuts);
  text.Indent(-2);
  // Values without a bin jump to this label. It stands before the assignment, so that what
  // replaced them is stored, too.
  add(hasBins, 2, {"_tnn_done_:"});
  add(true, hasBins ? 3 : 2, {"_tnn_vnames_{_ct_} = _numval_;"});
  add(true, 1, {"end;"});
  add(true, 0, {"end;"});
}

void Writer::AddImputation() {
  text.Add();
  text.AddComment("-------Apply Imputation phase--------------");
  Line(0, "if missing(_numval_) then");
  Line(1, "do;");
  Line(2, "if _tnn_imputetype_{_i_} = 99 then");
  Line(3, "goto _impute_done_;");
  if (Any(ImputesValue)) {
    Line(2, "else if _tnn_imputetype_{_i_} = 3 then");
    Line(3, "_numval_ = _tnn_imputebyvals_{_impbyvalct_};");
  }
  if (Any(ImputesOther)) Line(2, "else _numval_ = _tnn_imputeuniquevals_{_impct_};");
  Line(1, "end;");
  Line(0, "_impute_done_:;");
}

void Writer::AddOutlierTreatment() {
  text.Add();
  text.AddComment("-------Apply the outlier treatment phase-------");
  Line(0, "if _tnn_outlierdef_{_i_} ne 99 then");
  Line(1, "do;");
  // Counted before a jump to _outlier_done_ is possible, so that a missing value doesn't shift the
  // bounds of the columns after it.
  Line(2, "_outct_ + 1;");
  Line(2, "_index_ = 2*_outct_ - 1;");
  Line(2, "_lbnd_ = _tnn_outlierbnds_{_index_};");
  Line(2, "_ubnd_ = _tnn_outlierbnds_{_index_ + 1};");
  // A missing value compares as less than any number, so without this line it would be taken for
  // an outlier.
  Line(2, "if missing(_numval_) then goto _outlier_done_;");
  Line(2, "else if (missing(_lbnd_) | missing(_ubnd_)) then ");
  Line(3, "goto _outlier_done_;");
  // Only bounds that have lost digits need a tolerance: among small numbers it would hide all outliers.
  if (HasAllDigits()) {
    Line(2, "else if ((_numval_ < _lbnd_) | (_numval_ > _ubnd_)) then");
  } else {
    Line(2, "else if ((_numval_ < (_lbnd_ - _fuzcmp_)) |");
    Line(2, "         (_numval_ > (_ubnd_ + _fuzcmp_) )) then");
  }
  Line(3, "do;");
  // 1 makes an outlier missing, 2 moves it to the bound it has passed: with bounds 0 and 100, 120
  // becomes 100.
  Line(4, "if _tnn_outliertreat_{_outtreatct_} = 1 then");
  Line(5, "do;");
  Line(6, "_numval_ = .;");
  Line(6, "goto _outlier_done_;");
  Line(5, "end;");
  Line(4, "else if _tnn_outliertreat_{_outtreatct_} = 2 then");
  Line(5, "do;");
  Line(6, "if _numval_ < _lbnd_ then _numval_ = _lbnd_;");
  Line(6, "else _numval_ = _ubnd_;");
  Line(5, "end;");
  Line(3, "end;");
  Line(1, "end;");
  Line(0, "_outlier_done_:;");
}

void Writer::AddFunction(bool hasColumnArguments) {
  text.Add();
  // The label is placed before the lines that move _functargct_, so a missing value passes over
  // the arguments of its column as well.
  Line(0, "if missing(_numval_) then goto _funct_done_;");
  text.AddComment("-------Apply the functional transform phase-------");
  Line(0, "if _tnn_functtype_{_i_} ne 99 then");
  Line(1, "do;");
  Line(2, "select(_tnn_functtype_{_i_});");
  std::set<FunctionType> written;
  for (const Transformation* const t : active) {
    // Transformations with the same function share one branch, as they differ only in what it
    // reads from the arrays.
    if (!HasFunction(*t) || !written.insert(t->function).second) continue;
    Line(3, "when(" + std::to_string(static_cast<int>(t->function)) + ')');
    Line(4, "do;");
    for (const std::string_view line : LinesOf(t->function)) {
      const bool isDeeper = line.starts_with('>');
      Line(isDeeper ? 6 : 5, line.substr(isDeeper));
    }
    Line(4, "end;");
  }
  Line(3, "otherwise;");
  Line(2, "end;");
  Line(1, "end;");
  if (!hasColumnArguments) return Line(0, "_funct_done_:;");
  Line(0, "_funct_done_:");
  // 1, 2 and 3 have to be the values of Center, Standardize and Range. The counter moves by what
  // ArgumentsOfColumn returns for them: 1, 2 and 4.
  Line(1, "if _tnn_functtype_{_i_} = 1 then _functargct_ + 1;");
  Line(1, "else if _tnn_functtype_{_i_} = 2 then _functargct_ + 2;");
  Line(1, "else if _tnn_functtype_{_i_} = 3 then _functargct_ + 4;");
}

void Writer::AddBinning(bool hasEqual, bool hasCuts) {
  const std::string_view ifCuts =
      hasEqual ? "else if _tnn_binttype_{_i_} = 2 then" : "if _tnn_binttype_{_i_} = 2 then";
  text.Add();
  text.AddComment("-------Apply the binning (discretization) phase-------");
  Line(0, "if _tnn_binttype_{_i_} ne 0 then");
  Line(1, "do;");
  text.Indent(2);
  if (hasEqual) {
    Line(0, "if _tnn_binttype_{_i_} = 1 then");
    Line(1, "do;");
    Line(2, "_lb_ = _tnn_binsreglbub_{_binsreglbubct_ + 1};");
    Line(2, "_ub_ = _tnn_binsreglbub_{_binsreglbubct_ + 2};");
    // Moved on already here, because the check below may jump to _tnn_done_, and the next column
    // would then read the bounds of this one.
    Line(2, "_binsreglbubct_ + 2;");
    Line(1, "end;");
  }
  if (hasCuts) {
    Line(0, ifCuts);
    Line(1, "do;");
    Line(2, "_nbins_ = _tnn_nbinsirreg_{_nbinsirregct_};");
    Line(2, "_lb_ = _tnn_binsirregcutmaps_{_binsirreglbubct_ + 1};");
    // With 3 bins, the upper end is element 2 * 3 + 1 = 7 of this column, behind three pairs.
    Line(2, "_ub_ = _tnn_binsirregcutmaps_{_binsirreglbubct_ + 2*_nbins_ + 1};");
    // Moves behind all elements of this column, for the same reason as with equal bins.
    // AddCutSearch goes back to them.
    Line(2, "_binsirreglbubct_ + 2*(_nbins_ + 1);");
    Line(1, "end;");
  }
  Line(0, "if (missing(_numval_) | (_numval_ < (_lb_ - _fuzcmp_)) |");
  Line(0, "           (_numval_ > (_ub_ + _fuzcmp_))) then");
  Line(1, "do;");
  Line(2, "if _binmissing_ = 1 then _numval_ = 0;");
  Line(2, "else _numval_ = .;");
  Line(2, "goto _tnn_done_;");
  Line(1, "end;");
  if (hasEqual) {
    Line(0, "if _tnn_binttype_{_i_} = 1 then");
    Line(1, "do;");
    // With 5 bins from 0 to 10, the value 4 gives int(5 * 4 / 10) + 1 = 3. The upper end 10 gives
    // 6 and is put into bin 5 by the last condition.
    Line(2, "_nbins_ = _tnn_nbinsreg_{_nbinsregct_};");
    // The small number is that of ValueBins: a value on an edge has the same bin here.
    Line(2, "_numval_ = int((_nbins_*(_numval_ - _lb_))/(_ub_ - _lb_) + 2.220446049250313E-12) + 1;");
    // So narrow a range is one bin there, too.
    Line(2, "if _numval_ < 1 | (_ub_ - _lb_) <= 2.220446049250313E-12 then _numval_ = 1;");
    Line(2, "else if _numval_ >= _nbins_ then _numval_ = _nbins_;");
    Line(1, "end;");
  }
  if (hasCuts) {
    Line(0, ifCuts);
    Line(1, "do;");
    text.Indent(2);
    AddCutSearch();
    text.Indent(-2);
    Line(1, "end;");
  }
  text.Indent(-2);
  Line(1, "end;");
}

// Replaces a value by the number of its bin. AddBinning must have checked that it lies between the
// ends and moved the counter behind the column's elements. If edge 0 is the beginning of bin 1,
// edge n is at _binsirreglbubct_ + 2n once the counter has gone back and been increased by 1.
void Writer::AddCutSearch() {
  Line(0, "_nbins_ = _tnn_nbinsirreg_{_nbinsirregct_};");
  Line(0, "_binsirreglbubct_ = _binsirreglbubct_ - 2*(_nbins_ + 1);");
  text.AddComment("---implements binary search for irregular bin cutpts--");
  Line(0, "_binsirreglbubct_ + 1;");
  // _high_ and _low_ are numbers of edges, 4 and 1 for 5 bins. The first two conditions settle the
  // last and the first bin. With a single bin, _high_ is 0 and the first condition holds, as the
  // value has passed the check of the lower end.
  Line(0, "_high_ = _nbins_ - 1;");
  Line(0, "_low_ = 1;");
  Line(0, "_khigh_ = _binsirreglbubct_ + 2*_high_;");
  Line(0, "_klow_ = _binsirreglbubct_ + 2*_low_;");
  Line(0, "if (_numval_ >= (_tnn_binsirregcutmaps_{_khigh_} - _fuzcmp_)) then");
  Line(1, "_binindex_ = _high_ + 1;");
  Line(0, "else if (_numval_ < (_tnn_binsirregcutmaps_{_klow_} -  _fuzcmp_)) then");
  Line(1, "_binindex_ = _low_;");
  Line(0, "else");
  Line(1, "do;");
  Line(2, "do while(_high_ > (_low_ + 1));");
  Line(3, "_mid_ = int((_low_ + _high_)/2);");
  // This is edge _mid_ - 1, not _mid_. After `_low_ = _mid_;` the value is thus only known to
  // reach edge _low_ - 1, which is why two bins are still possible after the loop.
  Line(3, "_k_ = _binsirreglbubct_ + 2*(_mid_ - 1);");
  Line(3, "if (_numval_ < (_tnn_binsirregcutmaps_{_k_} -  _fuzcmp_)) then ");
  Line(4, "_high_ = _mid_;");
  Line(3, "else _low_ = _mid_;");
  Line(2, "end;");
  Line(2, "_khigh_ = _binsirreglbubct_ + 2*_high_;");
  Line(2, "_klow_ = _binsirreglbubct_ + 2*_low_;");
  // With edges 0, 10, 20, 30, 40, 50 and the value 25, _mid_ is 2, then 3, and the loop ends with
  // _low_ = 3 and _high_ = 4. Edge 3 is 30, above the value, so the last `else` chooses bin 3,
  // from 20 to 30.
  Line(2, "if (_numval_ >= (_tnn_binsirregcutmaps_{_khigh_} -  _fuzcmp_)) then");
  Line(3, "_binindex_ = _high_ + 1;");
  Line(2, "else if ((_numval_ >= (_tnn_binsirregcutmaps_{_klow_} - _fuzcmp_)) &");
  Line(2, "        (_numval_ < (_tnn_binsirregcutmaps_{_khigh_} - _fuzcmp_))) then");
  Line(3, "_binindex_ = _high_;");
  Line(2, "else _binindex_ = _low_;");
  Line(1, "end;");
  // The number of a bin follows its beginning. If the elements of the column start at 1, bin 3
  // begins at element 5 and its number is element 6.
  Line(0, "_mapi_ = _binsirreglbubct_ + 2*(_binindex_ - 1) + 1;");
  Line(0, "_numval_ = _tnn_binsirregcutmaps_{_mapi_};");
  // Puts the counter back behind the column's elements, where AddBinning had left it: with 5 bins
  // and a start at 0, 1 + 2 * 6 - 1 = 12.
  Line(0, "_binsirreglbubct_ + 2*(_nbins_ + 1) - 1;");
}

}  // namespace

QJTable TransformProgram(const RequestContext& ccx, const TransformPlan& plan, bool binsMissing,
                         const CodeGenOptions& options) {
  return Writer(ccx, plan, options).Write(binsMissing);
}

}  // namespace zolt
