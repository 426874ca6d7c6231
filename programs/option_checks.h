// Checks of option values. Their errors say what the option takes.
#pragma once

#include <CLI/CLI.hpp>
#include <map>
#include <sstream>
#include <string>
#include <type_traits>
#include <vector>

namespace zolt {

// A check that accepts a number for which `holds`, a description of which is `expected`.
template <typename Number, typename Condition>
CLI::Validator NumberThat(Condition holds, const std::string& expected) {
  const auto check = [=](const std::string& word) {
    Number number{};
    const bool isValid = CLI::detail::lexical_cast(word, number) && holds(number);
    return isValid ? std::string() : "expected " + expected + ", not \"" + word + "\".";
  };
  return {check, ""};
}

template <typename Number>
CLI::Validator Between(Number low, Number high) {
  std::ostringstream expected;
  expected << (std::is_integral_v<Number> ? "an integer" : "a number") << " from " << low << " to " << high;
  return NumberThat<Number>([=](Number number) { return number >= low && number <= high; }, expected.str());
}
template <typename Number>
CLI::Validator AtLeast(Number low) {
  std::ostringstream expected;
  expected << (std::is_integral_v<Number> ? "an integer" : "a number") << " of at least " << low;
  return NumberThat<Number>([=](Number number) { return number >= low; }, expected.str());
}
inline CLI::Validator Positive() {
  return NumberThat<double>([](double number) { return number > 0; }, "a number greater than 0");
}

// Use with CLI::Option::transform, so that the case of letters doesn't matter.
inline CLI::Validator OneOf(const std::vector<std::string>& words) {
  const auto check = [=](std::string& word) {
    std::string list;
    for (const std::string& each : words) {
      if (CLI::detail::to_lower(word) == CLI::detail::to_lower(each)) return word = each, std::string();
      list += (list.empty() ? "" : ", ") + each;
    }
    return "unknown value \"" + word + "\". Use one of " + list + ".";
  };
  return {check, ""};
}
template <typename Value>
std::vector<std::string> WordsOf(const std::map<std::string, Value>& values) {
  std::vector<std::string> words;
  for (const auto& [word, value] : values) words.push_back(word);
  return words;
}
template <typename Value>
CLI::Validator OneOf(const std::map<std::string, Value>& values) {
  return OneOf(WordsOf(values));
}
// Replaces the word by the number of its value.
template <typename Value>
CLI::Validator ValueOf(const std::map<std::string, Value>& values) {
  const auto replace = [values, known = OneOf(values)](std::string& word) {
    const std::string error = known(word);
    if (error.empty()) word = std::to_string(static_cast<int>(values.at(word)));
    return error;
  };
  return {replace, ""};
}

// Writes shares such as 0.25 and 0.75 as the percentages that an option takes: --at 25,75.
inline std::string AsPercentages(const std::vector<double>& shares) {
  std::ostringstream text;
  for (const double share : shares) text << (text.tellp() > 0 ? "," : "--at ") << 100 * share;
  return text.str();
}

}  // namespace zolt
