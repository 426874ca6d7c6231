/*
 * Writes the resulting tables of a text analysis, in two ways. Tables of terms and topics are
 * written by a callback that goes through data in memory and passes its rows to MakeWrittenTable.
 * Tables of texts use a ScoredTable, for which a scorer maps the rows of the source table to
 * parsed texts and adds the values of each. In both cases the layout has to be complete before the
 * table is made, and values have to be added in the order of its columns. Numbers of terms and
 * topics start at 1 in the tables, but at 0 in most of the arrays behind them.
 */
#include "actions/texts/text_tables.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "engines/new_tables/scored_table.h"
#include "engines/new_tables/written_table.h"
#include "host/api/missing.h"

namespace zolt {
namespace {

// Converts terms to the encoding of the source table.
class TermTexts {
 public:
  TermTexts(const RequestContext& ccx, const Terms& itsTerms)
      : terms(itsTerms), encoding(*ccx.visible.table->encoding) {}

  std::string Encode(std::string_view utf8) const {
    // ASCII characters are taken to be the same in the table's encoding, so most terms need no
    // conversion.
    if (encoding.Id() == kUtf8 || IsAscii(utf8)) return std::string(utf8);
    return encoding.Encode(FromUtf8(utf8));
  }
  // Takes the index of a term, as listed by ByKey, not its key.
  std::string operator[](std::uint32_t term) const { return Encode(terms.TextOf(term)); }

 private:
  const Terms& terms;
  const Transcoder& encoding;
};

// Maps rows to texts. Successive rows are successive texts.
struct TextScorer {
  const ParsedTexts& texts;
  const SelectedRows* rows = nullptr;
  std::uint32_t first = 0;

  // Has to be called for a block before TextOf and ValueOf. The binary search needs ascending
  // `texts.rows`: if these are 3, 5 and 9 and the block starts with row 5, `first` is 1 and the
  // block's second row is text 2. An empty block has no first row to look for.
  void Read(const SelectedRows& some) {
    rows = &some;
    if (some.Size() == 0) return;
    first =
        static_cast<std::uint32_t>(std::ranges::lower_bound(texts.rows, some.Number(0)) - texts.rows.begin());
  }
  std::uint32_t TextOf(std::size_t row) const { return first + static_cast<std::uint32_t>(row); }
  // Computed values are stored apart from the rows of the table, so the offset of a column counts
  // from a different start for them.
  const char* ValueOf(const ValueLocation& column, std::size_t row) const {
    return (column.isComputed ? rows->Computed(row) : rows->Row(row)) + column.offset;
  }
};

// Also computes the share of each topic in a text.
struct ShareScorer : TextScorer {
  const TextQuery& query;
  TermMatrix::Reader cells;
  const Topics& topics;
  // Kept from text to text to reuse its memory. Each call of SharesOf overwrites what the
  // previously returned span shows.
  std::vector<double> shares{};

  // Returns the share of each topic in a text.
  std::span<const double> SharesOf(std::uint32_t text) {
    constexpr double kNothing = 1.110223024625157e-16;
    shares.assign(topics.Size(), 0);
    // Cells number the terms from 0, topics from 1.
    for (const auto& [term, value] : cells[text]) topics.AddTo(shares, term + 1, value);
    if (query.Has(query.kDontScale)) return shares;
    double squares = 0;
    for (const double share : shares) squares += share * share;
    // Scales the shares to a length of 1: 3 and 4 have the sum of squares 25, so they are
    // multiplied by 0.2 and become 0.6 and 0.8. If the sum is practically 0, all shares become 0
    // and nothing is divided by it.
    const double scale = squares < kNothing ? 0 : 1 / std::sqrt(squares);
    for (double& share : shares) share *= scale;
    return shares;
  }
};

// Doesn't check for conflicts with columns that are copied from the source table.
void AddDimensions(std::size_t count, RowLayout& layout) {
  for (std::size_t i = 1; i <= count; ++i) {
    layout.AddNumVar(U"Col" + FromAscii(std::to_string(i)));
  }
}

}  // namespace

// Goes through the terms twice, because the layout needs the widths before the first row is
// written. Both passes encode the texts in the same way, so each value fits its column.
Status MakeTermsTable(RequestContext& ccx, const TextQuery& query, const Terms& terms,
                      TemporaryTable& newTable) {
  const TermTexts texts(ccx, terms);
  // A width of at least 1 keeps the Term column valid without any terms. If roleWidth stays 0, no
  // term has a role and the Role column is left out.
  std::size_t width = 1, roleWidth = 0;
  for (const std::uint32_t term : terms.ByKey()) {
    width = std::max(width, texts[term].size());
    roleWidth = std::max(roleWidth, texts.Encode(terms.RoleOf(term)).size());
  }
  RowLayout layout;
  layout.AddChrVar(U"Term", static_cast<std::int64_t>(width));
  if (roleWidth > 0) layout.AddChrVar(U"Role", static_cast<std::int64_t>(roleWidth));
  layout.AddChrVar(U"Attribute", 6);
  layout.AddNumVar(U"Freq");
  layout.AddNumVar(U"NumDocs");
  layout.AddChrVar(U"_keep", 1);
  for (const TextView name : {U"Key", U"Parent", U"Parent_id", U"Weight"}) layout.AddNumVar(name);
  layout.AddChrVar(U"_ispar", 1);

  const auto writeRows = [&](WrittenRows& rows) {
    // The order of the values must match the layout above, including the condition for Role.
    const auto write = [&](std::uint32_t term, const TermCounts& counts, double parent,
                           std::string_view isParent) {
      RowWriter& row = rows.Next();
      row.Add(texts[term]);
      if (roleWidth > 0) row.Add(texts.Encode(terms.RoleOf(term)));
      row.Add(kAttributeNames[static_cast<std::size_t>(terms.AttributeOf(term))]);
      row.Add(static_cast<double>(counts.occurrences)).Add(static_cast<double>(counts.texts)).Add("Y");
      // Parent is missing in some rows, whereas Parent_id has the key of the root in each row.
      row.Add(terms.KeyOf(term)).Add(parent).Add(terms.KeyOf(terms.RootOf(term)));
      row.Add(terms.weights[term]).Add(isParent);
    };
    for (const std::uint32_t term : terms.ByKey()) {
      const TermCounts &own = terms.counts[term], &total = terms.totals[term];
      const double root = terms.KeyOf(terms.RootOf(term));
      // A term below another root gets one row with its own counts and the key of that root.
      if (!terms.IsRoot(term)) {
        write(term, own, root, ".");
      } else if (own.occurrences == total.occurrences) {
        // Own and total occurrences are equal, so no other term contributes to this root and one
        // row is enough.
        write(term, own, kMissing, " ");
      } else {
        // A root with contributions from other terms gets a row with the totals. A second row has
        // its own counts, unless it never occurs itself or kOneRow is set. With 5 own occurrences
        // and 8 in total, the rows have a Freq of 8 and 5.
        write(term, total, root, "+");
        if (own.occurrences > 0 && !query.Has(query.kOneRow)) write(term, own, kMissing, ".");
      }
    }
  };
  return MakeWrittenTable(ccx, layout, {}, writeRows, newTable);
}

// Creates a row for each cell, so a text with three different terms gets three rows and a text
// without terms none.
Status MakeBagOfWords(RequestContext& ccx, const TextQuery& query, const ParsedTexts& texts,
                      const TermMatrix& cells, TemporaryTable& newTable) {
  const qjVar& document = *query.documentColumn;
  ScoredTable table(ccx);
  for (const TextView name : {U"_termnum_", U"_id_", U"_count_"}) table.layout.AddNumVar(name);
  // A numeric document column gets a fixed name, while a text column keeps its own name and
  // length.
  if (document.type == qjVar::kNumeric) {
    table.layout.AddNumVar(U"_document_");
  } else {
    table.layout.AddChrVar(document.name, document.length);
  }
  struct Scorer : TextScorer {
    TermMatrix::Reader cells;
    const ValueLocation document;
    void Write(std::size_t row, ScoredRows& to) {
      for (const TermMatrix::Cell& cell : cells[TextOf(row)]) {
        // The position of a text is local, so Before() is added: if it is 100, text 0 gets the
        // _id_ 101.
        to.Begin(row).Add(cell.term + 1.0).Add(static_cast<double>(texts.Before() + TextOf(row) + 1));
        to.Add(cell.value);
        const char* const value = ValueOf(document, row);
        if (document.isText) {
          to.Add(std::string_view(value, static_cast<std::size_t>(document.length)));
        } else {
          double number;
          // Copied bytewise, because a value within a row needn't be aligned like a double.
          std::memcpy(&number, value, sizeof number);
          to.Add(number);
        }
      }
    }
  };
  const ValueLocation place = PlaceOf(document);
  return table.Make([&](PoolThread&) { return Scorer{{texts}, TermMatrix::Reader(cells), place}; }, newTable);
}

Status MakeTermsOfSvd(RequestContext& ccx, const TextSpace& space, TemporaryTable& newTable) {
  constexpr double kNothing = 1.110223024625157e-16;
  RowLayout layout;
  layout.AddNumVar(U"_ID_");
  AddDimensions(space.dimensions, layout);
  const auto writeRows = [&](WrittenRows& rows) {
    // The loadings of a term are adjacent: with 3 dimensions, elements 3 to 5 belong to term 2.
    for (std::size_t at = 0, term = 1; at < space.loadings.size(); at += space.dimensions, ++term) {
      const auto loadings = std::span(space.loadings).subspan(at, space.dimensions);
      // `term` advances for skipped terms, too, so _ID_ can have gaps but still matches the
      // numbers in the other tables.
      if (std::ranges::all_of(loadings, [](double each) { return std::abs(each) <= kNothing; })) continue;
      RowWriter& row = rows.Next();
      row.Add(static_cast<double>(term));
      for (const double loading : loadings) row.Add(loading);
    }
  };
  return MakeWrittenTable(ccx, layout, {}, writeRows, newTable);
}

Status MakeTextsOfSvd(RequestContext& ccx, const TextQuery& query, const ParsedTexts& texts,
                      const TermMatrix& cells, const TextSpace& space, TemporaryTable& newTable) {
  ScoredTable table(ccx);
  (void)table.Carry(*query.documentColumn);
  AddDimensions(space.dimensions, table.layout);
  struct Scorer : TextScorer {
    TermMatrix::Reader cells;
    const TextSpace& space;
    std::vector<double> sums{};
    void Write(std::size_t row, ScoredRows& to) {
      constexpr double kNothing = 1.110223024625157e-14;
      const std::span<const TermMatrix::Cell> its = cells[TextOf(row)];
      // Returns before Begin, so nothing is added for a text without terms.
      if (its.empty()) return;
      sums.assign(space.dimensions, 0);
      for (const auto& [term, value] : its) {
        // Adds up value times loading for each dimension. Values of 2 and 1 with loadings of 0.5
        // and 0.2 give 1.2, which a space.values[k] of 4 turns into 0.3 below.
        for (std::size_t k = 0; k < sums.size(); ++k) sums[k] += value * space.Of(term)[k];
      }
      ScoredRows& newTable = to.Begin(row);
      for (std::size_t k = 0; k < sums.size(); ++k) {
        // A dimension whose value is 0 contributes 0 instead of a division by 0. Tiny results,
        // which are only rounding noise, become 0 as well.
        const double part = space.values[k] > 0 ? sums[k] / space.values[k] : 0;
        newTable.Add(std::abs(part) < kNothing ? 0 : part);
      }
    }
  };
  return table.Make([&](PoolThread&) { return Scorer{{texts}, TermMatrix::Reader(cells), space}; }, newTable);
}

Status MakeTopicTable(RequestContext& ccx, const Terms& terms, const Topics& topics,
                      TemporaryTable& newTable) {
  const TermTexts texts(ccx, terms);
  std::size_t width = 1;
  // Measures the encoded names, because their number of bytes can differ from that in UTF-8.
  for (std::size_t i = 0; i < topics.Size(); ++i)
    width = std::max(width, texts.Encode(topics[i].name).size());
  RowLayout layout;
  layout.AddNumVar(U"_topicid");
  layout.AddNumVar(U"_termCutoff");
  layout.AddChrVar(U"_name", static_cast<std::int64_t>(width));
  const auto writeRows = [&](WrittenRows& rows) {
    for (std::size_t i = 0; i < topics.Size(); ++i) {
      rows.Next().Add(i + 1.0).Add(topics[i].cutoff).Add(texts.Encode(topics[i].name));
    }
  };
  return MakeWrittenTable(ccx, layout, {}, writeRows, newTable);
}

Status MakeTermTopics(RequestContext& ccx, const Terms& terms, const Topics& topics,
                      TemporaryTable& newTable) {
  RowLayout layout;
  for (const TextView name : {U"_termid", U"_topicid", U"_weight"}) layout.AddNumVar(name);
  const auto writeRows = [&](WrittenRows& rows) {
    for (std::uint32_t key = 1; key <= terms.RootCount(); ++key) {
      // Keys start at 1 and ByKey at 0, hence the subtraction. Terms without weight get no rows.
      if (terms.weights[terms.ByKey()[key - 1]] == 0) continue;
      for (std::size_t i = 0; i < topics.Size(); ++i) {
        if (!topics.Has(key, i)) continue;
        rows.Next().Add(key).Add(i + 1.0).Add(topics.LoadingOf(key, i));
      }
    }
  };
  return MakeWrittenTable(ccx, layout, {}, writeRows, newTable);
}

Status MakeProjections(RequestContext& ccx, const TextQuery& query, const ParsedTexts& texts,
                       const TermMatrix& cells, const Topics& topics, TemporaryTable& newTable) {
  ScoredTable table(ccx);
  (void)table.Carry(*query.documentColumn);
  for (const qjVar* const column : query.carried) (void)table.Carry(*column);
  // The carried columns precede these in the layout. The scorer adds only the values that follow
  // them.
  AddDimensions(topics.Size(), table.layout);
  if (query.Has(query.kSentiment)) table.layout.AddNumVar(U"SentimentProb");
  struct Scorer : ShareScorer {
    void Write(std::size_t row, ScoredRows& to) {
      const std::uint32_t text = TextOf(row);
      // Each text gets a row. Without any cells, its shares are all 0.
      ScoredRows& newTable = to.Begin(row);
      for (const double share : SharesOf(text)) newTable.Add(share);
      if (query.Has(query.kSentiment)) newTable.Add(texts.sentiment[text]);
    }
  };
  const ShareScorer scorer{{texts}, query, TermMatrix::Reader(cells), topics};
  // Each scorer is a copy with its own `shares`, so that threads don't write to the same vector.
  return table.Make([&](PoolThread&) { return Scorer{scorer}; }, newTable);
}

Status MakeMainTopics(RequestContext& ccx, const TextQuery& query, const ParsedTexts& texts,
                      const TermMatrix& cells, const Topics& topics, TemporaryTable& newTable) {
  ScoredTable table(ccx);
  table.layout.AddNumVar(U"_topicid");
  if (query.Has(query.kSentiment)) table.layout.AddNumVar(U"SentimentProb");
  struct Scorer : ShareScorer {
    void Write(std::size_t row, ScoredRows& to) {
      const std::uint32_t text = TextOf(row);
      const std::span<const double> its = SharesOf(text);
      // If several topics share the largest value, the first one is chosen.
      const auto largest = std::ranges::max_element(its);
      // The topic is 0 if there are no topics or no share is positive. Shares of 0.1, 0.7 and 0.7
      // give topic 2; -0.2 and 0 give 0.
      const bool hasAny = largest != its.end() && *largest > 0;
      to.Begin(row).Add(hasAny ? static_cast<double>(largest - its.begin() + 1) : 0);
      if (query.Has(query.kSentiment)) to.Add(texts.sentiment[text]);
    }
  };
  const ShareScorer scorer{{texts}, query, TermMatrix::Reader(cells), topics};
  return table.Make([&](PoolThread&) { return Scorer{scorer}; }, newTable);
}

}  // namespace zolt
