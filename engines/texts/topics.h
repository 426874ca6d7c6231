// What the dimensions of a text space are about: each is a topic, named after the terms that lie farthest
// along it.
#pragma once

#include <cmath>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "engines/texts/terms.h"
#include "engines/texts/text_space.h"

namespace zolt {

struct TextTopic {
  double cutoff;  // terms that lie as far from 0 belong to it; missing without terms
  std::string name;
};

class Topics {
 public:
  // Unless they are to be exact, loadings have three decimals.
  Topics(const Terms& terms, TextSpace space, bool isExact, std::size_t labels);

  std::size_t Size() const { return topics.size(); }
  const TextTopic& operator[](std::size_t topic) const { return topics[topic]; }
  // Of the term with a key.
  double LoadingOf(std::uint32_t key, std::size_t topic) const {
    return loadings[(key - 1) * topics.size() + topic];
  }
  bool Has(std::uint32_t key, std::size_t topic) const {
    return std::abs(LoadingOf(key, topic)) >= cutoffs[topic];
  }
  // What a text has of each topic by one of its terms.
  void AddTo(std::span<double> shares, std::uint32_t key, double value) const;

 private:
  std::vector<double> loadings, cutoffs;
  std::vector<TextTopic> topics;
};

}  // namespace zolt
