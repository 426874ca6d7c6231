// Documents as points: how much each of some terms counts in them. A document is what a row has in its text
// columns.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "groups/text_keys.h"
#include "request/request.h"
#include "scan/row_reader.h"

namespace zolt {

struct TermRules {
  std::vector<std::string> terms;
  std::vector<std::string>
      delimiters;                 // cut texts into words; at the very end of one they belong to the word
  bool frequenciesAlone = false;  // otherwise terms that many documents have count less
  bool hasUnitLength = false;     // of the weights of a document
  bool ignoresCase = false;       // of ASCII letters
};

struct TermWeight {
  std::uint32_t term;
  double weight;
};

class DocumentTerms {
 public:
  // Learns from the rows of `work` how many documents have each term. Fails with ZOLT_E_INVALID_OPTION
  // without any. Collective.
  static Status Find(RequestContext& ccx, const Work& work, std::vector<ValuePlace> texts, TermRules rules,
                     std::shared_ptr<const DocumentTerms>& terms);

  std::size_t Size() const { return rules.terms.size(); }
  const TermRules& Rules() const { return rules; }

 private:
  friend class DocumentReader;
  friend struct DocumentCounts;
  DocumentTerms(std::vector<ValuePlace> itsTexts, TermRules itsRules);

  const std::vector<ValuePlace> texts;
  TermRules rules;
  TextKeys words;                                  // the different terms
  std::vector<std::vector<std::uint32_t>> places;  // of each among the terms
  std::vector<double> factors;                     // by words
};

// Serves one worker.
class DocumentReader {
 public:
  explicit DocumentReader(std::shared_ptr<const DocumentTerms> itsTerms);

  // The terms of a row, in their order, until the next call.
  std::span<const TermWeight> Read(const SelectedRows& rows, std::size_t row);

 private:
  friend struct DocumentCounts;
  void Count(const SelectedRows& rows, std::size_t row);

  std::shared_ptr<const DocumentTerms> terms;
  std::string text;
  std::vector<double> counts;        // by words
  std::vector<std::uint32_t> found;  // words
  std::vector<TermWeight> weights;
};

}  // namespace zolt
