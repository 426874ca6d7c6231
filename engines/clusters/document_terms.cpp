/*
 * Turns rows into weighted term vectors. The constructor maps the listed terms to distinct words,
 * then one scan counts the documents that contain each word, from which Find derives the factors
 * that Read multiplies with the frequencies in a row. Both the scan and Read use
 * DocumentReader::Count, which leaves the words of the current row in found and their frequencies
 * in counts. Count doesn't use the factors, so it can run before they are known.
 */
#include "engines/clusters/document_terms.h"

#include <algorithm>
#include <cmath>

#include "host/api/language.h"
#include "host/api/text.h"
#include "runtime/text/strings.h"
#include "scan/scan.h"

namespace zolt {
namespace {

// Changes only ASCII letters.
void LowerCase(std::string& text) { LowerCaseText(text, kLatin1); }

}  // namespace

DocumentTerms::DocumentTerms(std::vector<ValueLocation> itsTexts, TermRules itsRules)
    : texts(std::move(itsTexts)), rules(std::move(itsRules)) {
  if (rules.ignoresCase) {
    for (std::string& term : rules.terms) LowerCase(term);
    for (std::string& delimiter : rules.delimiters) LowerCase(delimiter);
  }
  // A term may be listed repeatedly, and each of its places gets the weight. If case is ignored,
  // the terms Cat, dog, CAT are two words with the places {0, 2} and {1}.
  for (std::uint32_t place = 0; place < rules.terms.size(); ++place) {
    const std::uint32_t word = words.FindOrAdd({TrimRight(rules.terms[place])});
    places.resize(words.Size());
    places[word].push_back(place);
  }
  factors.assign(words.Size(), 1);
}

DocumentReader::DocumentReader(std::shared_ptr<const DocumentTerms> itsTerms)
    : terms(std::move(itsTerms)), counts(terms->words.Size()) {}

// Counts the words of a row.
void DocumentReader::Count(const SelectedRows& rows, std::size_t row) {
  // Resets only the words of the previous row, which is cheaper than clearing the counts of all
  // words.
  for (const std::uint32_t word : found) counts[word] = 0;
  found.clear();
  for (const ValueLocation& place : terms->texts) {
    const char* const from = place.isComputed ? rows.Computed(row) : rows.Row(row);
    text = TrimRight({from + place.offset, static_cast<std::size_t>(place.length)});
    if (terms->rules.ignoresCase) LowerCase(text);
    // Delimiters apply in list order, and an earlier one can destroy a later one that overlaps it:
    // in "xab,y", replacing "ab" first leaves no "b," to be found.
    for (const std::string& delimiter : terms->rules.delimiters) {
      if (delimiter.empty()) continue;
      const std::size_t size = delimiter.size();
      for (std::size_t at = text.find(delimiter); at != text.npos && at + size < text.size();) {
        std::fill_n(text.begin() + static_cast<std::ptrdiff_t>(at), size, '\0');
        at = text.find(delimiter, at + size);
      }
    }
    for (std::string_view rest = text; !rest.empty();) {
      const std::string_view word = TrimRight(TakeText(rest));
      const std::uint32_t number = word.empty() ? TextKeys::kNone : terms->words.Find({word});
      if (number != TextKeys::kNone && counts[number]++ == 0) found.push_back(number);
    }
  }
}

std::span<const TermWeight> DocumentReader::Read(const SelectedRows& rows, std::size_t row) {
  Count(rows, row);
  // Starts at 1 so that the division below is valid. Only listed terms matter here: with counts 4
  // and 2, the frequencies are 1 and 0.5, however often other words occur.
  double most = 1, squares = 0;
  for (const std::uint32_t word : found) most = std::max(most, counts[word]);
  weights.clear();
  for (const std::uint32_t word : found) {
    const double weight = counts[word] / most * terms->factors[word];
    for (const std::uint32_t place : terms->places[word]) {
      weights.push_back({place, weight});
      squares += weight * weight;
    }
  }
  std::ranges::sort(weights, {}, &TermWeight::term);
  // The squares are 0 if no term was found or each one found has factor 0. Otherwise, weights 3
  // and 4 have length 5 and become 0.6 and 0.8.
  if (terms->rules.hasUnitLength && !terms->rules.frequenciesAlone && squares > 0) {
    for (TermWeight& each : weights) each.weight /= std::sqrt(squares);
  }
  return weights;
}

// Counts the documents that contain each word.
struct DocumentCounts {
  PerThread<DocumentReader>& readers;
  const std::shared_ptr<const DocumentTerms>& terms;
  std::vector<double> documents;  // number of documents with each word, then of all documents
  DocumentReader* reader = nullptr;

  void Begin(PoolThread& thread) { reader = &readers.Of(thread, terms); }
  void Add(const SelectedRows& rows) {
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      reader->Count(rows, i);
      // A word is in found only once, however often the row repeats it, so this counts documents
      // and not occurrences.
      for (const std::uint32_t word : reader->found) ++documents[word];
      ++documents.back();
    }
  }
  void Merge(const DocumentCounts& other) {
    std::ranges::transform(documents, other.documents, documents.begin(), std::plus());
  }
  Status MergeOver(Communicator& grid, Status mine) { return AddOverGrid(grid, mine, documents); }
};

Status DocumentTerms::Find(RequestContext& ccx, const VisibleTable& visible, std::vector<ValueLocation> texts,
                           TermRules rules, std::shared_ptr<const DocumentTerms>& terms) {
  std::shared_ptr<DocumentTerms> made;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    made.reset(new DocumentTerms(std::move(texts), std::move(rules)));
    terms = made;
    return Status();
  }));
  PerThread<DocumentReader> readers(ccx.Threads());
  DocumentCounts counts{readers, terms, std::vector<double>(made->words.Size() + 1)};
  RETURN_IF_FAILED(RowScan(ccx, visible).Run(counts));
  const double all = counts.documents.back();
  if (all == 0) return ZOLT_E_INVALID_OPTION;
  for (std::uint32_t word = 0; word < made->words.Size() && !made->rules.frequenciesAlone; ++word) {
    const double its = counts.documents[word];
    // A term in 10 of 100 documents gets ln 10, about 2.3, and one in all documents gets 0. A term
    // in no document would divide by zero, so it gets 0 directly.
    made->factors[word] = its > 0 ? std::log(all / its) : 0;
  }
  return {};
}

}  // namespace zolt
