/*
 * Converts a StoredTable to the bytes at the start of a block and back. HeaderWriter appends
 * fields to a growing buffer, and HeaderReader takes them from a HeaderSource in the same order,
 * so AddColumn and TakeColumn, like AddNames and TakeNames, must change together. WriteFileHeader
 * leaves zeroed room for runs, which WriteRuns fills later, and ReadRuns finds them with the
 * length that ReadFileHeader returns. The reader remembers a failure, so its users can take many
 * fields and ask IsSound at the end.
 */
#include "tables/saved/header.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <type_traits>

#include "host/api/check_sum.h"
#include "runtime/text/strings.h"
#include "tables/columns/row_layout.h"
#include "tables/row_order.h"

namespace zolt {
namespace {

constexpr std::uint32_t kNoFormat = 0x80;  // in the flags of a column
constexpr std::uint32_t kDescending = 0x1000;
constexpr std::int32_t kNumeric = 1;
constexpr std::int32_t kCharacter = 2;
constexpr std::int32_t kNumberWidth = 12;

TextView UsualFormat(bool isNumeric) { return isNumeric ? U"BEST" : U"$"; }

// Precedes the list of StoredRun in the header of a block.
struct RunsHead {
  static constexpr char kMagic[] = {'R', 'O', 'W', ' ', 'R', 'U', 'N', 'S'};

  char magic[8];
  std::uint64_t count;
};
// The head and the runs are whole cipher units, so an encryption record can follow them without a
// gap. WriteRuns relies on this when it counts back from the end of the header.
static_assert(sizeof(RunsHead) == sizeof(StoredRun) && sizeof(RunsHead) == kCipherUnit);

template <typename Integer>
Integer RoundUp(Integer value, Integer unit) {
  // For values that aren't negative: with unit 16, 100 becomes 115 / 16 * 16 = 112, and 112 stays
  // 112.
  return (value + unit - 1) / unit * unit;
}

class HeaderWriter {
 public:
  // Copies the value as it lies in memory. The type of the argument therefore decides how many
  // bytes the file gets, and callers cast where it could differ from what HeaderReader takes.
  template <typename Value>
  requires std::is_trivially_copyable_v<Value>
  void Add(const Value& value) { Add(std::as_bytes(std::span(&value, 1))); }
  // Preceded by the length in bytes.
  void AddText(TextView text) {
    // Three characters give 12. The label in BlockHead is counted in characters instead.
    Add(static_cast<std::uint32_t>(text.size() * sizeof(QJChar)));
    Add(std::as_bytes(std::span(text)));
  }
  void Add(std::span<const std::byte> data) { bytes.insert(bytes.end(), data.begin(), data.end()); }

  std::vector<std::byte> bytes;
};

void AddColumn(HeaderWriter& header, const qjVar& column, std::uint32_t number) {
  const bool isNumeric = column.type == qjVar::kNumeric;
  const auto usualWidth = isNumeric ? kNumberWidth : static_cast<std::int32_t>(column.length);
  const bool hasFormat = !column.format.empty();
  header.AddText(column.name);
  header.Add(number);
  header.AddText(column.label);
  header.Add(isNumeric ? kNumeric : kCharacter);
  header.Add(column.offset);
  header.Add(static_cast<std::int32_t>(column.length));
  // The flag tells readers that the format name below is only a substitute. TakeColumn removes it
  // from attrC again.
  header.Add(static_cast<std::uint32_t>(column.attrC) | (hasFormat ? 0 : kNoFormat));
  header.AddText(hasFormat ? TextView(column.format) : UsualFormat(isNumeric));
  header.Add(column.formatW);
  header.Add(column.formatD);
  // Without a positive width, a number gets 12 and a text its length in the row.
  header.Add(column.formatWidth > 0 ? static_cast<std::int32_t>(column.formatWidth) : usualWidth);
}

void AddNames(HeaderWriter& header, TextView names, bool areDirected) {
  std::uint32_t count = 0;
  // Counts on a copy of the view, because the count precedes the names in the file and TakeName
  // shortens the view that it gets.
  for (TextView rest = names; !rest.empty(); ++count) TakeName(rest);
  header.Add(count);
  while (!names.empty()) {
    const auto [name, isDescending] =
        areDirected ? TakeOrderedName(names) : OrderedName{TakeName(names), false};
    // Names without a direction get a 0 here, so both lists have the same layout.
    header.Add(isDescending ? kDescending : 0u);
    header.AddText(name);
  }
}

// Reads a header field by field. After a failure all further reads return zeros.
class HeaderReader {
 public:
  // Keeps only a reference, so the source must outlive the reader.
  explicit HeaderReader(const HeaderSource& itsSource) : source(itsSource) {}

  bool IsSound() const { return isSound; }
  std::size_t Taken() const { return taken; }  // bytes

  template <typename Value>
  requires std::is_trivially_copyable_v<Value> Value Take() {
    // If TakeBytes returns nothing, nothing is copied and these zeros are the result.
    Value value{};
    const std::span bytes = TakeBytes(sizeof value);
    std::ranges::copy(bytes, std::as_writable_bytes(std::span(&value, 1)).begin());
    return value;
  }
  Text TakeText() { return TakeText(Take<std::uint32_t>()); }
  Text TakeText(std::size_t bytes) {
    // A length of 6 bytes can't be whole characters. It marks the header as damaged, and TakeBytes
    // then returns nothing, so the text is empty.
    isSound &= bytes % sizeof(QJChar) == 0;
    const std::span characters = TakeBytes(bytes);
    // Sized by the bytes that arrived and not by the length that was read, so a huge length in a
    // damaged header doesn't allocate a huge text here.
    Text text(characters.size() / sizeof(QJChar), U'\0');
    const std::span all = std::as_writable_bytes(std::span(text));
    std::ranges::copy(characters.first(all.size()), all.begin());
    return text;
  }

 private:
  std::span<const std::byte> TakeBytes(std::size_t count) {
    // The source isn't asked after a failure or for zero bytes. An empty text is thus no failure,
    // although the source also returns nothing when it has too few bytes.
    const std::span bytes = isSound && count > 0 ? source(count) : std::span<const std::byte>();
    isSound &= bytes.size() == count;
    taken += bytes.size();
    return bytes;
  }

  const HeaderSource& source;
  bool isSound = true;
  std::size_t taken = 0;
};

// The order of these statements is the order of the fields in the file. Any type other than
// kNumeric is read as a text.
qjVar TakeColumn(HeaderReader& header) {
  qjVar column;
  column.name = header.TakeText();
  column.tag = header.Take<std::int32_t>();
  column.label = header.TakeText();
  const bool isNumeric = header.Take<std::int32_t>() == kNumeric;
  column.type = isNumeric ? qjVar::kNumeric : qjVar::kCharacter;
  column.offset = header.Take<std::int32_t>();
  column.length = header.Take<std::int32_t>();
  const auto flags = header.Take<std::uint32_t>();
  column.attrC = static_cast<std::int32_t>(flags & ~kNoFormat);
  column.format = header.TakeText();
  column.formatW = header.Take<std::int32_t>();
  column.formatD = header.Take<std::int32_t>();
  column.formatWidth = header.Take<std::int32_t>();

  const std::int32_t usualWidth = isNumeric ? kNumberWidth : static_cast<std::int32_t>(column.length);
  // A column that was written without a format comes back with BEST or $ and not with an empty
  // name. If its formatW is 0, a text of length 20 gets 20 and a number 12; a column with its own
  // format keeps the 0.
  if (column.format.empty()) column.format = UsualFormat(isNumeric);
  if (flags & kNoFormat && column.formatW == 0) column.formatW = usualWidth;
  if (column.formatWidth == 0) column.formatWidth = usualWidth;
  return column;
}

Text TakeNames(HeaderReader& header, bool areDirected) {
  Text names;
  // Stops at the first failure, as a damaged count could otherwise add billions of empty names.
  for (auto count = header.Take<std::uint32_t>(); count > 0 && header.IsSound(); --count) {
    const bool isDescending = header.Take<std::uint32_t>() == kDescending;
    // An ascending a and a descending b become "+a", NUL, "-b", NUL. The direction is read from
    // the file even if it isn't wanted, since AddNames writes it for both lists.
    if (areDirected) names += isDescending ? U'-' : U'+';
    (names += header.TakeText()) += U'\0';
  }
  return names;
}

void TakeColumns(HeaderReader& header, std::uint32_t count, StoredTable& table) {
  // The column in which reading fails is still added, so callers must reject the table if the
  // reader isn't sound.
  for (; count > 0 && header.IsSound(); --count) table.columns.AddVar(TakeColumn(header));
}

}  // namespace

std::vector<std::byte> WriteColumns(const StoredTable& table) {
  HeaderWriter header;
  // Columns are numbered from 1; TakeColumn stores the number as the tag.
  for (std::uint32_t number = 0; const qjVar& column : table.columns) AddColumn(header, column, ++number);
  if (table.Has(BlockHead::kPartitioned)) {
    AddNames(header, table.partitionBy, false);
    AddNames(header, table.orderBy, true);
  }
  return std::move(header.bytes);
}

std::vector<std::byte> WriteFileHeader(const StoredTable& table) {
  BlockHead head{};
  head.version = 1;
  head.recordLength = static_cast<std::uint32_t>(table.recordLength);
  head.columnCount = static_cast<std::uint32_t>(table.columns.size());
  head.flags = table.flags;
  head.encoding = table.encoding;
  head.blockSize = static_cast<std::int64_t>(table.blockSize);
  head.passwordSalt = table.passwordSalt;
  head.labelLength = static_cast<std::uint32_t>(table.label.size());
  std::ranges::copy(BlockHead::kMagic, head.magic);
  HeaderWriter header;
  // Only reserves the place: the length of the header is known at the end, when the head is copied
  // over these bytes.
  header.Add(head);
  // Added without a length of its own, because labelLength is the last field of the head and
  // directly precedes it.
  header.Add(std::as_bytes(std::span(table.label)));
  header.Add(WriteColumns(table));
  std::vector<std::byte>& bytes = header.bytes;
  if (table.mostRuns > 0) {
    // If 1000 bytes are described and mostRuns is 3, the runs' head begins at 1008 and the header
    // grows to 1008 + 16 + 48 = 1072 bytes. The new bytes are zeros, so ReadRuns finds no runs
    // until WriteRuns has stored some.
    bytes.resize(RoundUp(bytes.size(), kCipherUnit) + sizeof(RunsHead) + table.mostRuns * sizeof(StoredRun));
  }
  if (table.Has(BlockHead::kEncrypted)) {
    // The record must be the last thing in the header, where SavedFile::ReadHead looks for it. It
    // ends at a multiple of 8, so the rounding below adds nothing behind it.
    bytes.resize(RoundUp(bytes.size(), kCipherUnit) + sizeof(EncryptionRecord));
  }
  bytes.resize(RoundUp(bytes.size(), std::size_t{8}));
  head.headerLength = static_cast<std::uint32_t>(bytes.size());
  std::memcpy(bytes.data(), &head, sizeof head);
  return std::move(bytes);
}

void WriteRuns(const StoredTable& table, std::span<const StoredRun> runs, std::span<std::byte> header) {
  RunsHead head{{}, runs.size()};
  std::ranges::copy(RunsHead::kMagic, head.magic);
  const std::size_t behind = table.Has(BlockHead::kEncrypted) ? sizeof(EncryptionRecord) : 0;
  // Counts back from the end, since the length of the description isn't known here. The header
  // must come from WriteFileHeader for the same table, with mostRuns above 0 and at least as large
  // as the number of runs.
  const std::span<std::byte> room =
      header.first(header.size() - behind).last(sizeof head + table.mostRuns * sizeof(StoredRun));
  std::ranges::copy(std::as_bytes(std::span(&head, 1)), room.begin());
  std::ranges::copy(std::as_bytes(runs), room.begin() + sizeof head);
}

std::vector<StoredRun> ReadRuns(std::span<const std::byte> header, std::size_t described) {
  RunsHead head;
  // Must round like WriteFileHeader. In a header without runs, this place is behind the end or
  // holds something else, such as the encryption record, which the comparison of the magic text
  // detects.
  const std::size_t begin = RoundUp(described, kCipherUnit);
  if (header.size() < begin + sizeof head) return {};
  std::memcpy(&head, header.data() + begin, sizeof head);
  const std::span<const std::byte> room = header.subspan(begin + sizeof head);
  // Dividing the room avoids the overflow that multiplying a damaged count could cause.
  if (!std::ranges::equal(head.magic, RunsHead::kMagic) || head.count > room.size() / sizeof(StoredRun))
    return {};
  std::vector<StoredRun> runs(head.count);
  std::ranges::copy(room.first(runs.size() * sizeof(StoredRun)),
                    std::as_writable_bytes(std::span(runs)).begin());
  return runs;
}

bool BlockHead::HasSums() const {
  // These are the 36 bytes from 0x38 up to 0x5C. They include passwordSalt, so a salt alone is
  // enough for the result to be true.
  constexpr std::size_t kBegin = offsetof(BlockHead, allRows), kEnd = offsetof(BlockHead, labelLength);
  const std::span all = std::as_bytes(std::span(this, 1)).subspan(kBegin, kEnd - kBegin);
  return std::ranges::any_of(all, [](std::byte byte) { return byte != std::byte{}; });
}

std::uint32_t HeaderChecksum(std::span<const std::byte> header, std::size_t block) {
  constexpr std::size_t kPlace = offsetof(BlockHead, sumOfHeader);
  constexpr std::array<std::byte, sizeof(BlockHead::sumOfHeader)> kItself{};
  // Starts with the number of the block, so a header that was copied to another block has a
  // different sum. Four zeros stand in for the stored sum, which gives the same result before and
  // after it is filled in.
  const std::uint32_t before = CheckSum(header.first(kPlace), static_cast<std::uint32_t>(block));
  return CheckSum(header.subspan(kPlace + kItself.size()), CheckSum(kItself, before));
}

HeaderSource SourceOf(std::span<const std::byte> bytes) {
  // Keeps a view, so the bytes must outlive the source. A request for more than the rest returns
  // nothing and leaves the rest as it was.
  return [rest = bytes](std::size_t count) mutable {
    const std::span taken = rest.first(count <= rest.size() ? count : 0);
    rest = rest.subspan(taken.size());
    return taken;
  };
}

std::size_t ReadFileHeader(std::span<const std::byte> header, StoredTable& table) {
  const HeaderSource source = SourceOf(header);
  HeaderReader reader(source);
  const auto head = reader.Take<BlockHead>();
  // Also rejects a header shorter than 96 bytes, for which the reader returns a head of zeros.
  if (!std::ranges::equal(head.magic, BlockHead::kMagic)) return 0;
  table.flags = head.flags;
  table.encoding = head.encoding;
  table.recordLength = head.recordLength;
  table.blockSize = static_cast<std::size_t>(head.blockSize);
  table.passwordSalt = head.passwordSalt;
  table.label = reader.TakeText(std::size_t{head.labelLength} * sizeof(QJChar));
  TakeColumns(reader, head.columnCount, table);
  if (table.Has(BlockHead::kPartitioned)) {
    table.partitionBy = TakeNames(reader, false);
    table.orderBy = TakeNames(reader, true);
  }
  // Taken before the encryption record, as the result covers only the description. The record is
  // then taken just to make sure that there is room for it.
  const std::size_t length = reader.Taken();
  if (table.Has(BlockHead::kEncrypted)) (void)reader.Take<EncryptionRecord>();
  return reader.IsSound() && FitInto(table.columns, head.recordLength) ? length : 0;
}

bool ReadDescription(const HeaderSource& source, StoredTable& table) {
  HeaderReader reader(source);
  table.encoding = reader.Take<std::int32_t>();
  // A failed read gives 0, too, but then the result is false anyway.
  if (table.encoding == 0) table.encoding = kWindows1252;
  table.label = reader.TakeText();
  TakeColumns(reader, reader.Take<std::uint32_t>(), table);
  // Unlike in a file header, both lists are expected whatever the flags are; an empty one is a
  // count of 0.
  table.partitionBy = TakeNames(reader, false);
  table.orderBy = TakeNames(reader, true);
  return reader.IsSound();
}

}  // namespace zolt
