#include "programs/commands/model_formula.h"

#include <algorithm>
#include <bit>

#include "programs/commands/command.h"
#include "programs/commands/terminal.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

using Effect = std::vector<Text>;

constexpr std::string_view kEnds = " =~*+,";  // terminate names without quotes

[[noreturn]] void Refuse() {
  throw InvalidCommand("Invalid model. Write the target and its inputs: price = size region size*region");
}

std::string Join(const std::vector<std::string>& words) {
  std::string model;
  for (const std::string& word : words) {
    const bool isName =
        words.size() > 1 && word.find_first_of("='\"") == word.npos && word.find(' ') != word.npos;
    model += isName ? " '" + word + '\'' : ' ' + word;
  }
  return model + ' ';
}

// Splits a model into names, which are prefixed with a quote, and operators.
std::vector<std::string> Split(const std::string& model) {
  std::vector<std::string> words;
  for (std::size_t i = 0; i < model.size();) {
    const char first = model[i];
    const bool isMinus = first == '-' && model[i + 1] == ' ';
    if (first == ' ' || first == '+' || first == ',') {
      ++i;
    } else if (first == '=' || first == '~' || first == '*' || isMinus) {
      words.emplace_back(1, first == '~' ? '=' : first);
      ++i;
    } else {
      std::string_view rest = std::string_view(model).substr(i);
      std::string name = TakeQuotedName(rest, kEnds);
      if (name.empty()) {
        name = rest.substr(0, rest.find_first_of(kEnds));
        rest.remove_prefix(name.size());
      }
      words.push_back('\'' + name);
      i = model.size() - rest.size();
    }
  }
  return words;
}

bool AreSame(const Effect& a, const Effect& b) {
  return std::is_permutation(a.begin(), a.end(), b.begin(), b.end(),
                             [](const Text& one, const Text& other) { return IsSameName(one, other); });
}

// Adds the main effects and all interactions of the factors.
void AddProducts(const Effect& factors, std::vector<Effect>& effects) {
  constexpr std::size_t kMost = 8;
  if (factors.size() > kMost) Refuse();
  for (int size = 1; size <= static_cast<int>(factors.size()); ++size) {
    for (unsigned chosen = 1; chosen < 1u << factors.size(); ++chosen) {
      if (std::popcount(chosen) != size) continue;
      Effect product;
      for (std::size_t i = 0; i < factors.size(); ++i) {
        if (chosen >> i & 1) product.push_back(factors[i]);
      }
      const auto isThere = [&](const Effect& each) { return AreSame(each, product); };
      if (std::ranges::none_of(effects, isThere)) effects.push_back(std::move(product));
    }
  }
}

// a*b - a:b, which is a*b - a*b here
[[noreturn]] void RefuseToLeaveOut(const Effect& effect) {
  std::string name;
  for (const Text& factor : effect) name += (name.empty() ? "" : "*") + Encode(factor);
  std::string product = name;
  std::ranges::replace(product, ':', '*');
  throw InvalidCommand("The model has no effect " + WithoutControls(name) + " to leave out." +
                       (product == name ? "" : " Write: - " + WithoutControls(product)));
}

}  // namespace

std::vector<Text> ModelFormula::Inputs(const char* command) const {
  std::vector<Text> inputs;
  for (const Effect& effect : effects) {
    if (effect.size() > 1) {
      throw InvalidCommand(std::string(command) +
                           " doesn't support interactions such as a*b: name the columns only.");
    }
    inputs.push_back(effect.front());
  }
  return inputs;
}

std::string NamesOfTarget(const std::vector<std::string>& given) {
  const std::string model = Join(given);
  const std::vector<std::string> words = Split(model);
  const auto end = std::ranges::find(words, "=");
  const bool areNames = std::all_of(words.begin(), end, [](const auto& word) { return word[0] == '\''; });
  if (end == words.end() || end - words.begin() < 2 || !areNames) return "";
  return Trimmed(model.substr(0, model.find_first_of("=~")));
}

ModelFormula ParseModel(const std::vector<std::string>& given) {
  const std::string model = Join(given);
  const std::vector<std::string> words = Split(model);
  const auto name = [&](std::size_t i) {
    if (i >= words.size() || words[i][0] != '\'') Refuse();
    return Decode(std::string_view(words[i]).substr(1));
  };
  ModelFormula found{.target = name(0), .effects = {}};
  found.hasEquals = words.size() > 1 && words[1] == "=";
  for (std::size_t i = found.hasEquals ? 2 : 1; i < words.size(); ++i) {
    const bool isLeftOut = words[i] == "-";
    Effect factors{name(isLeftOut ? ++i : i)};
    for (; i + 1 < words.size() && words[i + 1] == "*"; i += 2) factors.push_back(name(i + 2));
    const auto isIt = [&](const Effect& each) { return AreSame(each, factors); };
    if (!isLeftOut) {
      AddProducts(factors, found.effects);
    } else if (std::erase_if(found.effects, isIt) == 0) {
      if (factors != Effect{U"1"}) RefuseToLeaveOut(factors);
      found.hasIntercept = false;
    }
  }
  return found;
}

bool TakesModel(std::string_view command) {
  constexpr std::string_view kModels[] = {"assess", "fit", "forest", "network", "scatter", "smooth", "tree"};
  return std::ranges::find(kModels, command) != std::end(kModels);
}

}  // namespace zolt
