#include <algorithm>
#include <cstdio>

#include "programs/commands/command.h"
#include "programs/commands/error_messages.h"
#include "programs/commands/pages.h"

namespace zolt {
namespace {

constexpr std::pair<std::string_view, std::string_view> kPages[] = {
#include "programs/pages.def"
};

void AddHelp(CLI::App& command, const ServerAddress&) {
  std::string pages;
  for (const auto& [name, text] : kPages) (pages += pages.empty() ? "" : ", ") += name;
  const auto words = std::make_shared<std::vector<std::string>>();
  command.add_option("topic", *words,
                     "A command, such as fit or recommender build, or one of these topics: " + pages);
  command.callback([&command, words] {
    const CLI::App& all = *command.get_parent();
    if (words->empty()) {  // app.help() would describe the current command
      const std::string text = all.get_formatter()->make_help(&all, "zolt", CLI::AppFormatMode::Normal);
      return static_cast<void>(std::fputs(text.c_str(), stdout));
    }
    const auto* const page =
        std::ranges::find(kPages, words->front(), &std::pair<std::string_view, std::string_view>::first);
    if (page != std::end(kPages)) {
      return static_cast<void>(std::fputs(FormatPage(page->second).c_str(), stdout));
    }
    const CLI::App* found = &all;
    std::string parents;
    for (const std::string& word : *words) {
      const std::vector<const CLI::App*> commands =
          found->get_subcommands([&](const CLI::App* each) { return each->check_name(word); });
      if (commands.empty()) throw InvalidCommand(NoCommand(*found, word));
      parents += found == &all ? "zolt" : ' ' + found->get_name();
      found = commands.front();
    }
    std::fputs(found->help(parents).c_str(), stdout);
  });
}
const Command kHelp("help", "Show help for a command or topic", AddHelp, Topic::Help, "help fit");

}  // namespace
}  // namespace zolt
