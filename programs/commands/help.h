#pragma once

#include <CLI/CLI.hpp>
#include <string>

namespace zolt {

// Formats help texts to fit the terminal.
class HelpText : public CLI::Formatter {
 public:
  HelpText() {
    label("Positionals", "Arguments");
    label("SUBCOMMAND", "COMMAND");
  }

  std::string make_option(const CLI::Option* option, bool isPositional) const override;
  // Shows the first long name only: the others are former names, which scripts may still use.
  std::string make_option_name(const CLI::Option* option, bool isPositional) const override;
  std::string make_subcommand(const CLI::App* command) const override;
  std::string make_expanded(const CLI::App* group) const override;
  std::string make_footer(const CLI::App* command) const override;
  std::string make_description(const CLI::App* command) const override;
};

}  // namespace zolt
