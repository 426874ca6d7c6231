#include "actions/texts/text_tables.h"

#include <algorithm>

#include "engines/new_tables/group_table.h"
#include "host/api/missing.h"

namespace zolt {
namespace {

// Rows for the dealer, some at a time.
class DealtRows {
 public:
  DealtRows(const RowLayout& layout, RowDealer& itsDealer) : writer(layout), dealer(itsDealer) {}

  RowWriter& Next() {
    if (++count % kRowsOfABlock == 0) Deal();
    return writer;
  }
  Status Finish() {
    Deal();
    return status;
  }

 private:
  static constexpr std::size_t kRowsOfABlock = 4096;

  void Deal() {
    if (const std::vector<std::byte> rows = writer.Take(); status.Ok() && !rows.empty()) {
      status = dealer.Add(rows);
    }
  }

  RowWriter writer;
  RowDealer& dealer;
  std::size_t count = 0;
  Status status;
};

// Terms in the encoding of the texts that they come from.
class TermTexts {
 public:
  TermTexts(const RequestContext& ccx, const Terms& itsTerms)
      : terms(itsTerms), encoding(*ccx.work.table->encoding) {}

  std::string Encode(std::string_view utf8) const {
    if (encoding.Id() == kUtf8 || IsAscii(utf8)) return std::string(utf8);
    return encoding.Encode(CreateTranscoder(kUtf8)->Decode(utf8));
  }
  std::string operator[](std::uint32_t term) const { return Encode(terms.TextOf(term)); }

 private:
  const Terms& terms;
  const Transcoder& encoding;
};

}  // namespace

Status MakeTermsTable(RequestContext& ccx, const TextQuestion& question, const Terms& terms,
                      TemporaryTable& made) {
  const TermTexts texts(ccx, terms);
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

  return MakeDealtTable(
      ccx, layout, {},
      [&](RowDealer& dealer) {
        DealtRows rows(layout, dealer);
        const auto write = [&](std::uint32_t term, const TermCounts& counts, double parent,
                               std::string_view isParent) {
          RowWriter& row = rows.Next();
          row.Add(texts[term]);
          if (roleWidth > 0) row.Add(texts.Encode(terms.RoleOf(term)));
          row.Add(kAttributeNames[static_cast<std::size_t>(terms.AttributeOf(term))]);
          row.Add(static_cast<double>(counts.occurrences)).Add(static_cast<double>(counts.texts)).Add("Y");
          row.Add(terms.KeyOf(term)).Add(parent).Add(terms.KeyOf(terms.RootOf(term)));
          row.Add(terms.weights[term]).Add(isParent);
        };
        for (const std::uint32_t term : terms.ByKey()) {
          const TermCounts &own = terms.counts[term], &total = terms.totals[term];
          const double root = terms.KeyOf(terms.RootOf(term));
          if (!terms.IsRoot(term)) {
            write(term, own, root, ".");
          } else if (own.occurrences == total.occurrences) {
            write(term, own, kMissing, " ");
          } else {
            write(term, total, root, "+");
            if (own.occurrences > 0 && !question.Has(question.kOneRow)) write(term, own, kMissing, ".");
          }
        }
        return rows.Finish();
      },
      made);
}

}  // namespace zolt
