#include <algorithm>
#include <cstdio>

#include "client/columns.h"
#include "client/models.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/model_formula.h"
#include "programs/commands/result_tables.h"
#include "programs/commands/shown_numbers.h"
#include "programs/commands/text_table.h"
#include "programs/commands/words.h"
#include "programs/option_checks.h"

namespace zolt {
namespace {

void AddSmooth(CLI::App& command, const ServerAddress& server) {
  struct Options : TableRows {
    std::vector<std::string> model;
    int points = 21;
  };
  const auto options = std::make_shared<Options>();
  AddRows(command, *options);
  command
      .add_option("columns", options->model,
                  "Target and predictors, such as units = price month; each predictor gets a separate curve")
      ->required();
  command.add_option("--points", options->points, "Number of points of each curve")
      ->check(Between(2, 10'000))
      ->capture_default_str();
  command.callback([&server, options] {
    const ModelFormula model = ParseModel(options->model);
    SmoothingRequest request{.columns = model.Inputs("smooth"), .onlyFirst = true};
    if (request.columns.empty()) {
      throw InvalidCommand(Encode(model.target) + " requires a predictor. See 'zolt help smooth'.");
    }
    request.columns.insert(request.columns.begin(), model.target);
    request.parameters.points = options->points;
    request.parameters.order = 3;  // with second-order differences
    const DateColumns dates(server, options->table);
    for (SmoothedPair& pair : AskSmoothCurves(server, options->Selected(), request)) {
      std::ranges::transform(pair.x, pair.x.begin(), RoundedPlace);
      const TextView name = FieldText(pair.record.xName);
      dates.KeepApart(name, pair.x, pair.y);
      const std::string x = Encode(name);
      if (pair.record.isExcluded) {
        std::fprintf(stderr, "%s has no curve: it has fewer than two distinct values.\n", x.c_str());
        continue;
      }
      if (!NamedTables::Begin(x)) continue;
      TextTable table({{x, kNumbers}, {Encode(model.target), kNumbers}});
      const auto show = [&](TextView column, const std::vector<double>& values, std::size_t i) {
        const auto [low, high] = std::ranges::minmax(values);
        const double step = (high - low) / static_cast<double>(values.size());
        return dates.Show(column, values[i], DigitsOfLimit(values[i], step));
      };
      for (std::size_t i = 0; i < pair.x.size(); ++i) {
        table.AddRow({show(name, pair.x, i), show(model.target, pair.y, i)});
      }
      table.Print();
      if (TextTable::IsForPeople()) {
        std::printf("\n%s, R-square %s\n",
                    CountText(static_cast<std::int64_t>(pair.record.rows), "row").c_str(),
                    ReadableNumber(pair.record.rSquare).c_str());
      }
    }
  });
}
const Command kSmooth("smooth", "Fit a penalized spline", AddSmooth, Topic::Models,
                      "smooth sales units = price");

}  // namespace
}  // namespace zolt
