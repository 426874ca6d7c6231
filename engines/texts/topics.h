// Topics of a text collection: the dimensions of a text space, named after the terms with the largest
// loadings.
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
  double cutoff;  // terms with at least this absolute loading belong to the topic; missing without terms
  std::string name;
};

class Topics {
 public:
  // Loadings are rounded to three decimals unless `isExact`.
  Topics(const Terms& terms, TextSpace space, bool isExact, std::size_t labels);

  std::size_t Size() const { return topics.size(); }
  const TextTopic& operator[](std::size_t topic) const { return topics[topic]; }
  // `key` is the key of a term.
  double LoadingOf(std::uint32_t key, std::size_t topic) const {
    return loadings[(key - 1) * topics.size() + topic];
  }
  bool Has(std::uint32_t key, std::size_t topic) const {
    return std::abs(LoadingOf(key, topic)) >= cutoffs[topic];
  }
  // Adds the contribution of one term of a text to the text's share of each topic.
  void AddTo(std::span<double> shares, std::uint32_t key, double value) const;

 private:
  std::vector<double> loadings, cutoffs;
  std::vector<TextTopic> topics;
};

}  // namespace zolt
