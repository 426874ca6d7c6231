// The texts in a column of the rows that a request sees, as the terms that they consist of.
//
//   ParsedTexts texts(ccx);
//   RETURN_IF_FAILED(texts.Parse(wish));       // each text is a document
//   Terms terms = texts.FindTerms();           // that all of them have
//   terms.ApplyList(stopList, false, false);
//   terms.FindRoots();
//   RETURN_IF_FAILED(texts.CountTotals(terms));
//   terms.Number(4);
//   RETURN_IF_FAILED(texts.TakeCells(terms, valueOf, cells));  // what that says of each text
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "engines/texts/parser.h"
#include "engines/texts/terms.h"
#include "engines/texts/text_cells.h"
#include "groups/shared_keys.h"
#include "request/request.h"
#include "scan/scan.h"

namespace zolt {

struct TextWish {
  const qjVar* column = nullptr;
  Language language = Language::English;
  ParserOptions options{};
  bool hasBaseForms = false;
  bool hasRoles = false;  // otherwise only names and groups have them
};

class ParsedTexts {
 public:
  // How often a text has a term.
  struct Entry {
    std::uint32_t term, count;
    friend auto operator<=>(const Entry&, const Entry&) = default;
  };

  explicit ParsedTexts(RequestContext& request) : ccx(request) { words.emplace(ccx.Workers()); }

  // Collective, as the others.
  Status Parse(const TextWish& wish);
  Terms FindTerms();  // once
  Status CountTotals(Terms& terms);
  // What the texts here have of the roots with keys, where `valueOf(count)` is what a count says. All that
  // was needed for it goes.
  Status TakeCells(const Terms& terms, const std::function<double(std::uint32_t)>& valueOf, TextCells& cells);

  std::uint32_t Size() const { return static_cast<std::uint32_t>(rows.size()); }  // texts in this process
  std::uint64_t SizeOfAll() const { return all; }
  std::uint64_t Before() const { return before; }  // texts in the processes before this one

  std::vector<std::int64_t> rows;  // of the texts, as SelectedRows numbers them
  std::vector<float> praise;       // of the texts: how likely they do that

  // Calls use(entries) for each text here, until the cells are taken.
  template <typename Use>
  void ForEachText(Use use) const {
    for (const Piece& piece : pieces) {
      ForEachText(piece, [&](std::uint32_t begin, std::uint32_t end) {
        use(std::span(piece.entries).subspan(begin, end - begin));
      });
    }
  }

 private:
  // Texts that follow each other.
  struct Piece {
    std::size_t worker = 0;
    std::vector<std::int64_t> rows{};
    std::vector<float> praise{};
    std::vector<std::uint32_t> ends{};  // of the entries of each text
    std::vector<Entry> entries{};
  };
  struct Finder;
  struct Pass;

  Status AgreeOnTerms(PerWorker<Finder>& finders);
  // The texts of a piece: use(begin, end) gets the places of their entries.
  template <typename Use>
  static void ForEachText(const Piece& piece, Use use) {
    std::uint32_t begin = 0;
    for (const std::uint32_t end : piece.ends) use(std::exchange(begin, end), end);
  }

  RequestContext& ccx;
  std::optional<SharedKeys> words;  // until the terms are found
  std::vector<Piece> pieces;
  std::vector<TermCounts> counts;
  std::vector<Terms::Link> links;
  std::uint64_t all = 0, before = 0;
};

}  // namespace zolt
