// Parses the texts in a column of the visible table into terms, and counts these.
//
//   ParsedTexts texts(ccx);
//   RETURN_IF_FAILED(texts.Parse(options));    // each text is a document
//   Terms terms = texts.FindTerms();           // of all texts
//   terms.ApplyList(stopList, false, false);
//   terms.FindRoots();
//   RETURN_IF_FAILED(texts.CountTotals(terms));
//   terms.Number(4);
//   RETURN_IF_FAILED(texts.BuildMatrix(terms, valueOf, cells));  // weighted term counts of each text
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "engines/texts/parser.h"
#include "engines/texts/term_matrix.h"
#include "engines/texts/terms.h"
#include "request/request.h"
#include "scan/scan.h"
#include "sparse/shared_keys.h"

namespace zolt {

struct ParseOptions {
  const qjVar* column = nullptr;
  Language language = Language::English;
  ParserOptions options{};
  bool hasBaseForms = false;
  bool hasRoles = false;  // otherwise only names and noun groups have roles
  Terms::SeveralBases severalBases = Terms::SeveralBases::Merged;
};

// The texts of all rows, as lists of term numbers with counts.
class ParsedTexts {
 public:
  // Number of occurrences of a term in a text.
  struct Entry {
    std::uint32_t term, count;
    friend auto operator<=>(const Entry&, const Entry&) = default;
  };

  explicit ParsedTexts(RequestContext& request) : ccx(request) { words.emplace(ccx.Threads()); }

  // This and the functions below are collective.
  Status Parse(const ParseOptions& request);
  Terms FindTerms();  // call once
  Status CountTotals(Terms& terms);
  // Creates the matrix of texts and root terms with keys. `valueOf(count)` converts a count into its value.
  // Frees the parsed texts.
  Status BuildMatrix(const Terms& terms, const std::function<double(std::uint32_t)>& valueOf,
                     TermMatrix& cells);

  std::uint32_t Size() const { return static_cast<std::uint32_t>(rows.size()); }  // texts in this process
  std::uint64_t SizeOfAll() const { return all; }
  std::uint64_t Before() const { return before; }  // texts in the processes before this one

  std::vector<std::int64_t> rows;  // row numbers of the texts, as in SelectedRows
  std::vector<float> sentiment;    // by text: the probability that it is positive

  // Calls use(entries) for each text of this process. Not after BuildMatrix.
  template <typename Use>
  void ForEachText(Use use) const {
    for (const Chunk& chunk : chunks) {
      ForEachText(chunk, [&](std::uint32_t begin, std::uint32_t end) {
        use(std::span(chunk.entries).subspan(begin, end - begin));
      });
    }
  }

 private:
  // A chunk of successive texts.
  struct Chunk {
    std::size_t thread = 0;
    std::vector<std::int64_t> rows{};
    std::vector<float> sentiment{};
    std::vector<std::uint32_t> ends{};  // end of the entries of each text
    std::vector<Entry> entries{};
  };
  struct Finder;
  struct Pass;

  Status AgreeOnTerms(PerThread<Finder>& finders);
  // Calls use(begin, end) with the range of entries of each text in a chunk.
  template <typename Use>
  static void ForEachText(const Chunk& chunk, Use use) {
    std::uint32_t begin = 0;
    for (const std::uint32_t end : chunk.ends) use(std::exchange(begin, end), end);
  }

  RequestContext& ccx;
  std::optional<SharedKeys> words;  // until FindTerms
  std::vector<Chunk> chunks;
  std::vector<TermCounts> counts;
  std::vector<Terms::Link> links;
  Terms::SeveralBases severalBases{};
  std::uint64_t all = 0, before = 0;
};

}  // namespace zolt
