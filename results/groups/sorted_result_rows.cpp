#include "results/groups/sorted_result_rows.h"

#include <algorithm>
#include <cstring>

#include "groups/merge_groups.h"
#include "results/groups/key_writer.h"

namespace zolt {
namespace {

// Compares result rows by their keys, in the order of OrderGroups.
class KeysInRows {
 public:
  KeysInRows(const GroupBy& groupBy, const RowLayout& layout) {
    const std::vector<KeyFields> fields = FieldsOfKeys(layout, groupBy.keys.size());
    for (std::size_t i = 0; i < fields.size(); ++i) {
      const KeyColumn& key = groupBy.keys[i];
      const LevelOrder& order = groupBy.orders[i];
      if (key.axis) continue;  // the rows of a series are already in order
      const bool byValue = order.byValue || key.IsDivided();
      criteria.push_back({byValue ? fields[i].value : fields[i].text,
                          byValue ? key.RawLength() : fields[i].width, byValue && !key.place.isText, order});
    }
    length = fields.back().text + fields.back().width;
  }

  std::size_t Length() const { return length; }
  bool operator()(const std::byte* a, const std::byte* b) const {
    for (const Criterion& each : criteria) {
      if (const int order = each.Compare(a, b); order != 0) return (order < 0) != each.order.isDescending;
    }
    return false;
  }

 private:
  // A key column in the rows.
  struct Criterion {
    int Compare(const std::byte* a, const std::byte* b) const {
      if (isNumber) {
        double x, y;
        std::memcpy(&x, a + offset, sizeof x);
        std::memcpy(&y, b + offset, sizeof y);
        return CompareNumbers(x, y);
      }
      const std::string_view x(reinterpret_cast<const char*>(a) + offset, length),
          y(reinterpret_cast<const char*>(b) + offset, length);
      return order.collator ? order.collator->Compare(x, y) : CompareBytes(x, y);
    }

    std::size_t offset, length;
    bool isNumber;
    LevelOrder order;
  };
  std::vector<Criterion> criteria;
  std::size_t length;
};

using RowPlaces = std::vector<const std::byte*>;

void AddPlaces(std::span<const std::byte> rows, std::size_t length, RowPlaces& places) {
  CheckCapacity(places, places.size() + rows.size() / length);
  for (; rows.size() >= length; rows = rows.subspan(length)) places.push_back(rows.data());
}

// Divides the keys into ranges, moves the rows of each range to the process that owns it, and merges them
// there.
class RowMerger {
 public:
  RowMerger(RequestContext& request, const GroupBy& groupBy, const RowLayout& layout, TableFile& itsFile)
      : ccx(request), isBefore(groupBy, layout), file(itsFile) {}

  Status Run(std::vector<std::shared_ptr<const FileBlock>> blocks) {
    bool wereSorted = false;  // false if only other processes know the smallest value of a text
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      for (const auto& block : blocks) AddPlaces({block->stored.data(), block->bytes}, rowLength, rows);
      wereSorted = std::ranges::is_sorted(rows, std::cref(isBefore));
      if (!wereSorted) std::ranges::stable_sort(rows, std::cref(isBefore));
      return Status();
    }));
    RETURN_IF_FAILED(ChooseRanges());
    std::size_t freed = 0, rowsFreed = 0;
    for (std::size_t first = 0; first + 1 < begins.size(); first += owners) {
      RETURN_IF_FAILED(MoveRanges(first));
      for (; wereSorted && freed < blocks.size(); blocks[freed++] = nullptr) {
        const std::size_t end = rowsFreed + static_cast<std::size_t>(blocks[freed]->rows);
        if (end > begins[first + owners]) break;
        rowsFreed = end;
      }
    }
    return {};
  }

 private:
  // Chooses key ranges by sampling: equally many for each owner, each small enough for a block.
  Status ChooseRanges() {
    constexpr std::size_t kBytesOfRange = std::size_t{2} << 20, kSamplesOfRange = 16;
    const auto all = static_cast<std::size_t>(ccx.Grid().Sum(std::ssize(rows)));
    const std::size_t count = (all * rowLength / kBytesOfRange / owners + 1) * owners;
    const std::size_t step = all / (count * kSamplesOfRange) + 1;
    std::vector<std::byte> mine;
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      for (std::size_t i = step / 2; i < rows.size(); i += step)
        mine.insert(mine.end(), rows[i], rows[i] + isBefore.Length());
      return Status();
    }));
    const std::vector<std::vector<std::byte>> gathered = GatherLists(ccx.Grid(), mine);
    return Agreed(ccx, [&] {
      RowPlaces samples;
      for (const std::vector<std::byte>& some : gathered) AddPlaces(some, isBefore.Length(), samples);
      std::ranges::stable_sort(samples, std::cref(isBefore));
      begins.assign(count + 1, rows.size());
      begins[0] = 0;
      for (std::size_t i = 1; i < count && !samples.empty(); ++i) {
        const auto begin =
            std::ranges::lower_bound(rows, samples[i * samples.size() / count], std::cref(isBefore));
        begins[i] = static_cast<std::size_t>(begin - rows.begin());
      }
      return Status();
    });
  }

  // Sends one range to each owner.
  Status MoveRanges(std::size_t first) {
    PartitionExchange exchange;
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      exchange.out.resize(owners + 1);
      for (std::size_t owner = 0; owner < owners; ++owner) {
        std::vector<std::byte>& bytes = exchange.out[owner].emplace_back().bytes;
        const std::size_t begin = begins[first + owner], end = begins[first + owner + 1];
        ReserveMemory(bytes, (end - begin) * rowLength);
        for (std::size_t i = begin; i < end; ++i) bytes.insert(bytes.end(), rows[i], rows[i] + rowLength);
      }
      return Status();
    }));
    RETURN_IF_FAILED(exchange.Exchange(ccx.Grid(), 1));
    return Agreed(
        ccx, [&] { return AddRange(exchange.in[0], static_cast<std::int64_t>(first) + ccx.Grid().Rank()); });
  }

  Status AddRange(std::span<const std::span<const std::byte>> messages, std::int64_t number) {
    RowPlaces places;
    for (const std::span<const std::byte> message : messages) {
      const std::ptrdiff_t before = std::ssize(places);
      AddPlaces(message, rowLength, places);
      std::inplace_merge(places.begin(), places.begin() + before, places.end(), std::cref(isBefore));
    }
    const std::size_t most = std::max(TableFile::kMostPacked / rowLength, std::size_t{1});
    for (std::size_t begin = 0, count; begin < places.size(); begin += count) {
      count = std::min(places.size() - begin, most);
      RowMemory memory;
      RETURN_IF_FAILED(file.Limit().Take(count * rowLength, memory));
      for (std::size_t i = 0; i < count; ++i)
        std::memcpy(memory.data() + i * rowLength, places[begin + i], rowLength);
      file.ShareBlock(file.MakeBlock(std::move(memory), count * rowLength), nullptr, {number, number + 1});
    }
    return {};
  }

  RequestContext& ccx;
  const KeysInRows isBefore;
  TableFile& file;
  const std::size_t rowLength = file.RowLength(), owners = static_cast<std::size_t>(ccx.Grid().Size() - 1);
  RowPlaces rows;                   // of this process
  std::vector<std::size_t> begins;  // begin of each range, then the end
};

}  // namespace

Status SortResultRows(RequestContext& ccx, const GroupBy& groupBy, const RowLayout& layout,
                      std::vector<std::shared_ptr<const FileBlock>> blocks, TableFile& file) {
  return RowMerger(ccx, groupBy, layout, file).Run(std::move(blocks));
}

}  // namespace zolt
