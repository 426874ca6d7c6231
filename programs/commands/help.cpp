#include "programs/commands/help.h"

#include <algorithm>

#include "programs/commands/terminal.h"

namespace zolt {
namespace {

// Wraps lines at 80 columns, or at the width of a narrower terminal.
std::string WrapHelp(const std::string& text, std::size_t indentation) {
  constexpr std::size_t kUsual = 80, kLeast = 40;
  return Wrap(text, std::clamp(OutputWidth(), kLeast, kUsual) - indentation, indentation) + '\n';
}

std::string Describe(const std::string& name, const std::string& text) {
  constexpr std::size_t kColumn = 24;
  std::string line = "  " + name;
  if (text.empty()) return line + '\n';
  if (line.size() + 2 > kColumn) line += '\n', line.append(kColumn, ' ');
  line.resize(std::max(line.size(), kColumn), ' ');
  return line + WrapHelp(text, kColumn);
}

}  // namespace

std::string HelpText::make_option(const CLI::Option* option, bool isPositional) const {
  std::string name = make_option_name(option, isPositional);
  const bool isList = option->get_expected_max() == CLI::detail::expected_max_vector_size;
  if (isPositional) {
    if (isList) name += "...";
    if (!option->get_required()) name = '[' + name + ']';
  } else if (option->get_type_size() != 0) {
    const std::string type = option->get_type_name(), usual = option->get_default_str();
    name += ' ' + type.substr(0, type.find_first_of(":("));  // omits the descriptions of checks
    if (!usual.empty()) name += '=' + usual;
  }
  const std::string& variable = option->get_envname();
  return Describe(name,
                  option->get_description() + (variable.empty() ? "" : " (environment: " + variable + ')'));
}

std::string HelpText::make_option_name(const CLI::Option* option, bool isPositional) const {
  if (isPositional) return Formatter::make_option_name(option, isPositional);
  std::string names;
  for (const std::string& name : option->get_snames()) names += '-' + name + ',';
  return names + "--" + option->get_lnames().front();
}

std::string HelpText::make_subcommand(const CLI::App* command) const {
  return Describe(command->get_name(), command->get_description());
}

// An option group without a name contains alternatives.
std::string HelpText::make_expanded(const CLI::App* group) const {
  if (!group->get_name().empty()) return Formatter::make_expanded(group);
  std::string lines = "\nOne of these:\n";
  for (const CLI::Option* const option : group->get_options()) {
    if (option != group->get_help_ptr()) lines += make_option(option, option->get_positional());
  }
  return lines;
}

std::string HelpText::make_footer(const CLI::App* command) const {
  return command->get_footer().empty() ? "" : WrapHelp(command->get_footer(), 0);
}

std::string HelpText::make_description(const CLI::App* command) const {
  return WrapHelp(command->get_description(), 0);
}

}  // namespace zolt
