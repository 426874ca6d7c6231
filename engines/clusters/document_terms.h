// Documents as points in term space (tf-idf). A document consists of the text columns of a row.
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

// Which terms are counted, and how.
struct TermRules {
  std::vector<std::string> terms;
  // Between words; a delimiter at the very end of a text belongs to the last word.
  std::vector<std::string> delimiters;
  bool frequenciesAlone = false;  // no inverse document frequencies
  bool hasUnitLength = false;     // normalizes the weights of each document
  bool ignoresCase = false;       // for ASCII letters only
};

struct TermWeight {
  std::uint32_t term;
  double weight;
};

// The terms with their inverse document frequencies.
class DocumentTerms {
 public:
  // Counts the documents of `visible` that contain each term. Fails with ZOLT_E_INVALID_OPTION if there are
  // no documents. Collective.
  static Status Find(RequestContext& ccx, const VisibleTable& visible, std::vector<ValueLocation> texts,
                     TermRules rules, std::shared_ptr<const DocumentTerms>& terms);

  std::size_t Size() const { return rules.terms.size(); }
  const TermRules& Rules() const { return rules; }

 private:
  friend class DocumentReader;
  friend struct DocumentCounts;
  DocumentTerms(std::vector<ValueLocation> itsTexts, TermRules itsRules);

  const std::vector<ValueLocation> texts;
  TermRules rules;
  TextKeys words;                                  // distinct terms
  std::vector<std::vector<std::uint32_t>> places;  // of each word in the list of terms
  std::vector<double> factors;                     // inverse document frequencies, by word
};

// Computes the weights of the terms in each document. Not thread-safe.
class DocumentReader {
 public:
  explicit DocumentReader(std::shared_ptr<const DocumentTerms> itsTerms);

  // Returns the weights of a row's terms, sorted by term and valid until the next call.
  std::span<const TermWeight> Read(const SelectedRows& rows, std::size_t row);

 private:
  friend struct DocumentCounts;
  void Count(const SelectedRows& rows, std::size_t row);

  std::shared_ptr<const DocumentTerms> terms;
  std::string text;
  std::vector<double> counts;        // by word
  std::vector<std::uint32_t> found;  // words of the current row
  std::vector<TermWeight> weights;
};

}  // namespace zolt
