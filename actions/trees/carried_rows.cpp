/*
 * Makes the table of scored rows. AddCarried puts the client's columns into the layout, and
 * MakeScoredTable creates the table and provides a ScoredRowMaker for a worker. For each batch,
 * the maker lets the walker read the rows, and `write` adds what the trees say behind the carried
 * values. The carried columns must therefore come first in the layout.
 */
#include "actions/trees/carried_rows.h"

#include <cstring>

namespace zolt {
namespace {

class ScoredRowMaker final : public RowMaker {
 public:
  ScoredRowMaker(const Scoring& itsScoring, const RowLayout& itsLayout, WriteScores itsWrite)
      : scoring(itsScoring),
        walker(*itsScoring.walks),
        layout(itsLayout),
        writer(itsLayout),
        write(std::move(itsWrite)) {}

  Status Make(const SelectedRows& rows, NewRows& made) override {
    walker.Read(rows);
    std::size_t i = 0;
    // Runs once per new row, so a row that is written several times repeats its carried values.
    // `i` is captured by reference and is that of the loop below.
    const std::function<RowWriter&()> begin = [&]() -> RowWriter& {
      for (const ValuePlace& place : scoring.places) Carry(rows, i, place);
      return writer;
    };
    for (; i < rows.Size(); ++i) {
      const RowPart part = scoring.PartOf(rows, i, walker);
      if (part != RowPart::LeftOut) write(walker, i, part == RowPart::Kept, begin);
    }
    const std::vector<std::byte> bytes = writer.Take();
    if (bytes.empty()) return {};
    std::byte* target;
    // The number of new rows is known only now: 120 bytes in rows of 40 make 3.
    RETURN_IF_FAILED(made.Add(bytes.size() / layout.RowLength(), target));
    std::memcpy(target, bytes.data(), bytes.size());
    return {};
  }

 private:
  void Carry(const SelectedRows& rows, std::size_t i, const ValuePlace& place) {
    const char* const value = (place.isComputed ? rows.Computed(i) : rows.Row(i)) + place.offset;
    if (place.isText) {
      writer.Add(std::string_view(value, static_cast<std::size_t>(place.length)));
      return;
    }
    double number;
    std::memcpy(&number, value, sizeof number);
    writer.Add(number);
  }

  const Scoring& scoring;
  TreeWalker walker;
  const RowLayout& layout;
  RowWriter writer;
  const WriteScores write;
};

}  // namespace

void AddCarried(const Scoring& scoring, RowLayout& layout) {
  for (const qjVar* const column : scoring.carried) {
    qjVar copy = *column;
    copy.measure = copy.role = 0;
    layout.AddVar(std::move(copy));
  }
}

Status MakeScoredTable(RequestContext& ccx, const Scoring& scoring, const RowLayout& layout,
                       const std::function<WriteScores()>& newWriter, TemporaryTable& made) {
  RETURN_IF_FAILED(AddTempTable(ccx, layout, made));
  return MakeRows(ccx, *made.table,
                  [&](Worker&) { return std::make_unique<ScoredRowMaker>(scoring, layout, newWriter()); });
}

}  // namespace zolt
