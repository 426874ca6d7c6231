#include <cstdio>

#include "client/models.h"
#include "programs/commands/command.h"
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
    for (const SmoothedPair& pair : AskSmoothCurves(server, options->Selected(), question)) {
      const std::string x = Encode(FieldText(pair.record.xName));
      if (pair.record.isExcluded) {
        std::printf("%s has no range\n\n", x.c_str());
        continue;
      }
      TextTable table({{x, kNumbers}, {options->y, kNumbers}});
      for (std::size_t i = 0; i < pair.x.size(); ++i) {
        table.AddRow({NumberText(pair.x[i]), NumberText(pair.y[i])});
      }
      table.Print();
      if (TextTable::IsForPeople())
        std::printf("\n%s rows, R-square %s\n\n", NumberText(pair.record.rows).c_str(),
                    NumberText(pair.record.rSquare).c_str());
    }
  });
}
const Command kSmooth("smooth", "Draw a smooth curve through noisy points", AddSmooth, Topic::Patterns);

}  // namespace
}  // namespace zolt
