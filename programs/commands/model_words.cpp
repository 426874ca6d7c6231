#include "programs/commands/model_words.h"

#include <algorithm>
#include <stdexcept>

#include "programs/commands/command.h"

namespace zolt {
namespace {

std::string Join(const std::vector<std::string>& words) {
  std::string model;
  for (const std::string& word : words) {
    const bool isName =
        words.size() > 1 && word.find_first_of("='\"") == word.npos && word.find(' ') != word.npos;
    model += isName ? " '" + word + '\'' : ' ' + word;
  }
  return model;
}

}  // namespace

ModelWords ReadModel(const std::vector<std::string>& given) {
  const std::string model = Join(given);
  const auto fail = [] { throw WrittenWrongly("A model looks like this: price = size region size*region"); };
  constexpr std::string_view kEnds = " =~*+";  // of names without quotes
  std::vector<std::string> words;
  for (std::size_t i = 0; i < model.size();) {
    const char first = model[i];
    if (first == ' ' || first == '+') {
      ++i;
    } else if (first == '=' || first == '~' || first == '*') {
      words.emplace_back(1, first == '~' ? '=' : first);
      ++i;
    } else {
      const bool isQuoted = first == '\'' || first == '"';
      const std::size_t begin = i + (isQuoted ? 1 : 0);
      const std::size_t end =
          std::min(isQuoted ? model.find(first, begin) : model.find_first_of(kEnds, begin), model.size());
      words.push_back('\'' + model.substr(begin, end - begin));
      i = end + (isQuoted ? 1 : 0);
      const bool isLiteral = isQuoted && i < model.size() && (model[i] == 'n' || model[i] == 'N');
      if (isLiteral && (i + 1 == model.size() || kEnds.find(model[i + 1]) != kEnds.npos)) ++i;
    }
  }
  const auto isName = [&](std::size_t i) { return i < words.size() && words[i][0] == '\''; };
  const auto name = [&](std::size_t i) { return Decode(words[i].substr(1)); };
  if (!isName(0) || words.size() < 2 || words[1] != "=") fail();
  ModelWords found{name(0), {}};
  for (std::size_t i = 2; i < words.size(); ++i) {
    if (words[i] == "*") {
      if (found.effects.empty() || !isName(i + 1)) fail();
      found.effects.back().push_back(name(++i));
    } else {
      if (!isName(i)) fail();
      found.effects.push_back({name(i)});
    }
  }
  return found;
}

}  // namespace zolt
