/*
 * Tests the derivatives that the compiler makes of row programs. Objective compiles a text,
 * differentiates its objective by the parameters, differentiates the results again, and binds all
 * that varies to one array of results. At() then runs the program over rows and returns the
 * objective, the first and the second derivatives, in this order. The tests compare these with
 * values worked out by hand or with finite differences.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

#include "host/api/interruption.h"
#include "host/api/missing.h"
#include "row_language/row_programs.h"

namespace zolt {
namespace {

// An objective with inputs x and y. All other names that the program never assigns are parameters.
class Objective {
 public:
  explicit Objective(std::string_view text) : compiler(CreateCompiler({CreateTranscoder(kUtf8)})) {
    const std::size_t row = compiler->DeclareArray();
    compiler->BindNumeric(row, U"x", 0)->isInput = true;
    compiler->BindNumeric(row, U"y", 8)->isInput = true;
    compiler->AddSource(FromAscii(text));
    EXPECT_TRUE(compiler->ParseProgram().Ok()) << text;
    const std::size_t vector = compiler->DeclareArray();
    for (ProgramSymbol* symbol : compiler->Symbols()) {
      if (symbol->kind != ProgramSymbol::Variable || symbol->isAssigned || symbol->isInput ||
          symbol->isSpecial)
        continue;
      // The place in the list gives the offset, 0 for the first parameter and 8 for the second, as
      // in the vector passed to At().
      compiler->BindNumeric(vector, symbol->name, static_cast<std::int64_t>(8 * parameters.size()));
      parameters.push_back(symbol);
    }
    ProgramSymbol* const objective = compiler->FindSymbol(U"_objfnc_");
    const auto gradient = compiler->Differentiate({&objective, 1}, parameters);
    // The program remains null here, which is how a test sees that a text can't be differentiated.
    if (!gradient) return;
    std::vector<ProgramSymbol*> first;
    for (const DerivativeEntry& entry : *gradient) first.push_back(entry.symbol);
    // Two parameters a and b give two first derivatives, and these give four second ones, in the
    // order aa, ab, ba, bb. With the objective, that makes 7 results.
    const auto second = compiler->Differentiate(first, parameters);
    if (!second) return;

    results.resize(1 + first.size() + second->size());
    const std::size_t area = compiler->DeclareArray();
    compiler->BindNumeric(area, U"_objfnc_", 0);
    entries = *gradient;
    entries.insert(entries.end(), second->begin(), second->end());
    for (std::size_t i = 0; i < entries.size(); ++i) {
      ProgramSymbol& symbol = *entries[i].symbol;
      // Entries can share a symbol, so it is bound only at the first of them. Slot 0 is the
      // objective, hence i + 1. Constant derivatives are not bound; At() takes their value from
      // the symbol.
      if (symbol.kind == ProgramSymbol::Derivative && place.emplace(&symbol, i + 1).second) {
        compiler->BindDerivative(area, symbol, static_cast<std::int64_t>(8 * (i + 1)));
      }
    }
    EXPECT_TRUE(compiler->GenerateCode().Ok());
    program = compiler->CreateProgram();
  }

  // Returns the objective after the last row, and its derivatives in the order of the entries.
  std::vector<double> At(std::vector<double> vector, std::vector<std::pair<double, double>> rows) {
    // The rows run in bulk and then singly, with equal results. Each run needs a new pass, or
    // retained values and totals would continue from the run before. There must be at least one
    // row, as the first is addressed.
    program->StartPass();
    std::vector<double> many(rows.size() * results.size());
    const auto bytes = [](auto& value) { return reinterpret_cast<char*>(&value); };
    // Each area has a start and a step per row: 16 bytes for the rows, 0 for the parameters, which
    // the rows share, and one set of results.
    const ProgramArea inBulk[] = {{bytes(rows[0]), sizeof rows[0]},
                                  {bytes(vector[0]), 0},
                                  {bytes(many[0]), results.size() * sizeof(double)}};
    EXPECT_EQ(program->RunRows(inBulk, rows.size(), true), RowProgram::Result::Normal);
    program->StartPass();
    for (std::size_t i = 0; i < rows.size(); ++i) {
      char* const areas[] = {bytes(rows[i]), bytes(vector[0]), bytes(results[0])};
      EXPECT_EQ(program->Run(areas, true), RowProgram::Result::Normal);
      // Compares bytes, because missing values are NaNs, which == never finds equal.
      EXPECT_EQ(std::memcmp(&many[i * results.size()], results.data(), results.size() * sizeof(double)), 0);
    }
    std::vector<double> all{results[0]};
    for (const DerivativeEntry& entry : entries) {
      const bool isConstant = entry.symbol->kind == ProgramSymbol::ConstantDerivative;
      all.push_back(isConstant ? entry.symbol->value : results[place[entry.symbol]]);
    }
    return all;
  }

  std::unique_ptr<ProgramCompiler> compiler;
  std::unique_ptr<RowProgram> program;
  std::vector<ProgramSymbol*> parameters;
  std::vector<DerivativeEntry> entries;
  std::map<ProgramSymbol*, std::size_t> place;
  std::vector<double> results;
};

TEST(Derivatives, MatchThoseOfASquare) {
  Objective objective("if x > 0 then _objfnc_ = -(y - a - b*x)**2 + 3*a;");
  ASSERT_NE(objective.program, nullptr);
  // With a = b = 1, x = 2 and y = 5, the bracket is 2. The objective is -4 + 3 = -1, and its
  // derivatives are 2 * 2 + 3 = 7 and 2 * 2 * 2 = 8. The second ones are -2, twice -2 * 2 = -4,
  // and -2 * 2 * 2 = -8.
  EXPECT_EQ(objective.At({1, 1}, {{2, 5}}), (std::vector<double>{-1, 7, 8, -2, -4, -4, -8}));
  // The row with x = 0 assigns nothing, and the value from the row before must not linger.
  EXPECT_TRUE(IsMissing(objective.At({1, 1}, {{2, 5}, {0, 9}})[0]));
}

// Growth curves have rows at 0, where a power or root is steep but doesn't depend on a parameter.
TEST(Derivatives, AreZeroForPowersOfZero) {
  for (const char* const text :
       {"_objfnc_ = a + a*x**b;", "_objfnc_ = a + (a*x)**b;", "_objfnc_ = a + (x/b)**a;",
        "_objfnc_ = a + sqrt(a*x*b);", "_objfnc_ = a + b*(a*x)**0.5;"}) {
    // At x = 0, the slope of x**b is infinite for 0.5, 1 for 1.0 and 0 for 1.5. Textbook rules
    // would multiply 0 by an infinite slope or logarithm there, which gives NaN.
    for (const double b : {0.5, 1.0, 1.5}) {
      EXPECT_EQ(Objective(text).At({2, b}, {{0, 0}}), (std::vector<double>{2, 1, 0, 0, 0, 0, 0})) << text;
    }
  }
}

// Compared with finite differences, for programs with every kind of statement and function.
TEST(Derivatives, AgreeWithDifferences) {
  const std::string_view texts[] = {
      "_objfnc_ = a*x + b*y + a*b + 3;",
      "p = 1/(1 + exp(-(a + b*x))); _objfnc_ = y*log(p) + (1 - y)*log(1 - p);",
      "_objfnc_ = sqrt(a*x)*sin(b) - cos(a*b)/x + a**b + x**a + b**3 + (a + b)**-2;",
      "_objfnc_ = sinh(a)*cosh(b) + tanh(a*b) + arsin(a/(b + 5)) + log10(a*b*x) + mod(a*7, b + 0.5);",
      "_objfnc_ = probnorm(a*x - b) + lgamma(a*b + x) + lgamma(a);",
      "_objfnc_ = abs(a - 5*b) + max(a*x, b, 1) + min(a*a, b*b) + sum(a*b, ., b) + mean(a, b*b, x) + int(a) "
      "+ (a < b)*a;",
      "v = a; do i = 1 to 4; v = v*b + a*i; end; _objfnc_ = v;",
      "array w{3} _temporary_; w{1} = a; do i = 2 to 3; w{i} = w{i - 1}*b + x; end; _objfnc_ = w{3}*w{2};",
      "array q{3} a b y; s = 0; do i = 1 to 3; s = s + i*q{i}**2; end; _objfnc_ = s*b;",
      "array q{2} u v; do i = 1 to 2; q{i} = a**i*b; end; _objfnc_ = u*v;",
      "array q{2} _objfnc_ u; do i = 1 to 2; q{i} = a*i*b; end;",
      "do i = 1 to 3; _objfnc_ + a**i*b*x; end;",
      "if y = 0.25 then u = a; if y = 0.75 then u = a*a; if y = 0.5 then u = b*a; if y = 2 then u = 1; "
      "_objfnc_ = u*b;",
      "retain level 1; level = level*a + b*x; _objfnc_ = -(y - level)**2;",
      "total + a*x; _objfnc_ = total**2*b;",
      "u = a*b; if x > 1 then u = u*u; else u = 3; back: u = u + a; if u < 9 then goto back; _objfnc_ = u*u;",
      "u = a*b; u = exp(u) + u; u = u*u; _objfnc_ = u;",
  };
  // Results are those after the last row, where y = 0.5 selects u = b*a. Totals also count the
  // earlier rows: total ends as (1.5 + 2 + 1.25) * a = 4.75 * a.
  const std::vector<std::pair<double, double>> rows{{1.5, 0.25}, {2, 0.75}, {1.25, 0.5}};
  // Differences need a point away from jumps: within h of it, int(a) stays 1 and a < b stays
  // false.
  const std::vector<double> point{1.3, 0.7};
  const double h = 1e-5;
  for (const std::string_view text : texts) {
    Objective objective(text);
    ASSERT_NE(objective.program, nullptr) << text;
    ASSERT_EQ(objective.parameters.size(), 2u) << text;
    const std::vector<double> exact = objective.At(point, rows);
    for (std::size_t parameter = 0; parameter < 2; ++parameter) {
      std::vector<double> lower = point, upper = point;
      lower[parameter] -= h;
      upper[parameter] += h;
      const std::vector<double> below = objective.At(lower, rows), above = objective.At(upper, rows);
      // Index of the derivative of the objective by this parameter, then of both first derivatives.
      for (const auto& [of, derivative] : {std::pair<std::size_t, std::size_t>{0, 1}, {1, 3}, {2, 5}}) {
        // For example, of = 2, derivative = 5 and parameter = 1 compare exact[6], the second
        // derivative by b, with the change in the first derivative by b.
        const double difference = (above[of] - below[of]) / (2 * h);
        EXPECT_NEAR(exact[derivative + parameter], difference, 1e-6 * (1 + std::abs(difference)))
            << text << " " << of << " " << parameter;
      }
    }
  }
}

TEST(Derivatives, DontExistForTexts) {
  // A parameter that enters a text prevents derivatives, even if the objective doesn't use that
  // text, as in the second program. A text made from the input x is no obstacle.
  EXPECT_EQ(Objective("_objfnc_ = length(put(a, 8.2));").program, nullptr);
  EXPECT_EQ(Objective("c = 'x' || a; _objfnc_ = b;").program, nullptr);
  EXPECT_NE(Objective("c = 'x' || x; _objfnc_ = b*length(c);").program, nullptr);
}

// The number of second derivatives grows with the square of the number of parameters.
TEST(Derivatives, CanBeInterrupted) {
  int asked = 0;
  // Fails the ninth check, so the test passes only if the compiler asks at least nine times while
  // it handles these three parameters.
  const Interruption interruption([&](std::size_t) { return ++asked == 9 ? ZOLT_E_TIMEOUT : Status(); });
  EXPECT_THROW(Objective("_objfnc_ = -(a * x + b * y - c)**2;"), Interrupted);
}

TEST(Derivatives, ThatAreTheSameOnAllRowsAreConstants) {
  const Objective objective("_objfnc_ = 2*a + b*x + y;");
  ASSERT_NE(objective.program, nullptr);
  // The entries don't include the objective, so 0 and 1 are the derivatives by a and b: 2 on every
  // row, and x, which varies. The four second derivatives after them are constant.
  EXPECT_EQ(objective.entries[0].symbol->kind, ProgramSymbol::ConstantDerivative);
  EXPECT_EQ(objective.entries[0].symbol->value, 2);
  EXPECT_EQ(objective.entries[1].symbol->kind, ProgramSymbol::Derivative);
  for (std::size_t i = 2; i < 6; ++i)
    EXPECT_EQ(objective.entries[i].symbol->kind, ProgramSymbol::ConstantDerivative);
}

}  // namespace
}  // namespace zolt
