#include <cstdio>
#include <utility>

#include "client/models.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/text_table.h"

namespace zolt {
namespace {

void AddSmooth(CLI::App& command, const ServerAddress& server) {
  struct Options : TableRows {
    std::string y;
    std::vector<std::string> x;
    int points = 21;
  };
  const auto options = std::make_shared<Options>();
  AddRows(command, *options);
  command.add_option("y", options->y)->required();
  AddList(command, "x", options->x, "Columns on which it may depend, each with a curve of its own")
      ->required();
  command.add_option("--points", options->points, "Of a curve")
      ->check(CLI::Range(2, 10'000).description(""))
      ->capture_default_str();
  command.callback([&server, options] {
    SmoothingQuestion question{.columns = Decode(options->x), .onlyFirst = true};
    question.columns.insert(question.columns.begin(), Decode(options->y));
    question.parameters.points = options->points;
    const DateColumns dates(server, options->table);
    bool isFirst = true;
    for (const SmoothedPair& pair : AskSmoothCurves(server, options->Selected(), question)) {
      const TextView name = FieldText(pair.record.xName);
      const std::string x = Encode(name);
      if (pair.record.isExcluded) {
        std::fprintf(stderr, "%s has no range\n", x.c_str());
        continue;
      }
      if (!std::exchange(isFirst, false)) PrintGap();
      TextTable table({{x, kNumbers}, {options->y, kNumbers}});
      for (std::size_t i = 0; i < pair.x.size(); ++i) {
        table.AddRow({dates.Show(name, pair.x[i]), NumberText(pair.y[i])});
      }
      table.Print();
      if (TextTable::IsForPeople())
        std::printf("\n%s rows, R-square %s\n", NumberText(pair.record.rows).c_str(),
                    NumberText(pair.record.rSquare).c_str());
    }
  });
}
const Command kSmooth("smooth", "Draw a smooth curve through noisy points", AddSmooth, Topic::Patterns);

}  // namespace
}  // namespace zolt
