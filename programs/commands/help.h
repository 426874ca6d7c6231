#pragma once

#include <CLI/CLI.hpp>
#include <string>

namespace zolt {

// The help of the program, which fits the terminal.
class HelpText : public CLI::Formatter {
 public:
  std::string make_option(const CLI::Option* option, bool isPositional) const override;
  std::string make_subcommand(const CLI::App* command) const override;
  std::string make_expanded(const CLI::App* group) const override;
  std::string make_footer(const CLI::App* command) const override;
  std::string make_description(const CLI::App* command) const override;
};

}  // namespace zolt
