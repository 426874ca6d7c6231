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
        write(std::move(itsWrite)) {
    for (const qjVar* const column : scoring.carried) places.push_back(PlaceOf(*column));
  }

  Status Make(const SelectedRows& rows, NewRows& made) override {
    walker.Read(rows);
    std::size_t i = 0;
    const std::function<RowWriter&()> begin = [&]() -> RowWriter& {
      for (const WhereColumn& place : places) Carry(rows, i, place);
      return writer;
    };
    for (; i < rows.Size(); ++i) {
      if (scoring.question.Has(QJPLIM_DTREE_PARMS::kSkipMissing) && MissesValue(rows, i)) continue;
      write(walker, i, begin);
    }
    const std::vector<std::byte> bytes = writer.Take();
    if (bytes.empty()) return {};
    std::byte* target;
    RETURN_IF_FAILED(made.Add(bytes.size() / layout.RowLength(), target));
    std::memcpy(target, bytes.data(), bytes.size());
    return {};
  }

 private:
  static std::string_view ValueOf(const SelectedRows& rows, std::size_t i, const WhereColumn& place) {
    const char* const row = place.isComputed ? rows.Computed(i) : rows.Row(i);
    return {row + place.offset, static_cast<std::size_t>(place.length)};
  }
  static double NumberOf(std::string_view value) {
    double number;
    std::memcpy(&number, value.data(), sizeof number);
    return number;
  }
  void Carry(const SelectedRows& rows, std::size_t i, const WhereColumn& place) {
    const std::string_view value = ValueOf(rows, i, place);
    place.isText ? writer.Add(value) : writer.Add(NumberOf(value));
  }
  bool MissesValue(const SelectedRows& rows, std::size_t i) const {
    return std::ranges::any_of(places, [&](const WhereColumn& place) {
      const std::string_view value = ValueOf(rows, i, place);
      return place.isText ? TrimRight(value).empty() : IsMissing(NumberOf(value));
    });
  }

  const Scoring& scoring;
  TreeWalker walker;
  const RowLayout& layout;
  RowWriter writer;
  const WriteScores write;
  std::vector<WhereColumn> places;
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
