/*
 * Packs a list of variables into one contiguous blob and unpacks it again. Writing appends a
 * fixed-size record per variable, directly followed by its texts and additional bytes, and stores
 * the header last, once the total size is known. Reading consumes the blob from front to back
 * through one reader, which detects the writer's byte order in the header and applies it to the
 * numbers that follow. Both directions must therefore handle the parts in the same order.
 */
#include "runtime/varlist/blob.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

namespace zolt {
namespace {

constexpr std::int32_t kCharacterBytes = sizeof(QJChar);
constexpr std::int32_t kKeepsNamesakes = 1;  // flag

// Copied to and from the blob as raw memory, so the order and types of the members are the format.
struct BlobHeader {
  BlobRepresentation representation;
  std::int64_t size;  // of the whole blob in bytes
  std::int32_t count;
  std::int32_t characterBytes;
  std::int32_t flags;
};
constexpr std::size_t kHeaderSize = 44;  // the compiler's structure has four bytes of padding at its end
static_assert(offsetof(BlobHeader, flags) + sizeof(std::int32_t) == kHeaderSize);

// A column. Followed by its name, format, label and additional bytes.
struct BlobRecord {
  std::int32_t type, measure, role, attrA, attrB, tag;
  std::int32_t nameLength, formatLength, attrC;
  std::int32_t length, formatWidth, formatW, formatD;
  std::int32_t extraLength, attrD, offset, attrG;
  std::int32_t labelLength, attrH, reserved;
};
static_assert(sizeof(BlobRecord) == 80);

// The lengths of name, format and label count characters, that of `extra` counts bytes; ReadInto
// multiplies by the element size accordingly.
BlobRecord MakeRecord(const qjVar& var) {
  return {.type = var.type,
          .measure = var.measure,
          .role = var.role,
          .attrA = var.attrA,
          .attrB = var.attrB,
          .tag = var.tag,
          .nameLength = static_cast<std::int32_t>(var.name.size()),
          .formatLength = static_cast<std::int32_t>(var.format.size()),
          .attrC = var.attrC,
          .length = static_cast<std::int32_t>(var.length),
          .formatWidth = static_cast<std::int32_t>(var.formatWidth),
          .formatW = var.formatW,
          .formatD = var.formatD,
          .extraLength = static_cast<std::int32_t>(var.extra.size()),
          .attrD = var.attrD,
          .offset = var.offset,
          .attrG = var.attrG,
          .labelLength = static_cast<std::int32_t>(var.label.size()),
          .attrH = var.attrH,
          .reserved = 0};
}

// Leaves the texts and `extra` empty, because their contents follow the record; ReadVar fills
// them.
qjVar MakeVar(const BlobRecord& record) {
  qjVar var;
  var.type = record.type;
  var.measure = record.measure;
  var.role = record.role;
  var.attrA = record.attrA;
  var.attrB = record.attrB;
  var.tag = record.tag;
  var.attrC = record.attrC;
  var.length = record.length;
  var.formatWidth = record.formatWidth;
  var.formatW = record.formatW;
  var.formatD = record.formatD;
  var.attrD = record.attrD;
  var.offset = record.offset;
  var.attrG = record.attrG;
  var.attrH = record.attrH;
  return var;
}

void Append(std::vector<std::byte>& blob, const void* data, std::size_t bytes) {
  const auto* const first = static_cast<const std::byte*>(data);
  blob.insert(blob.end(), first, first + bytes);
}

void Append(std::vector<std::byte>& blob, const Text& text) {
  Append(blob, text.data(), text.size() * sizeof(QJChar));
}

// Reads elements from the front of the blob and converts their numbers to this machine's byte order.
class BlobReader {
 public:
  explicit BlobReader(std::span<const std::byte> blob) : rest(blob) {}

  // Consumes the header and sets the byte order for later reads, so it must be called once, before
  // ReadVar.
  std::optional<BlobHeader> ReadHeader() {
    if (rest.size() < kHeaderSize) return std::nullopt;
    const std::size_t received = rest.size();
    BlobHeader header{};
    std::memcpy(&header, Take(kHeaderSize).data(), kHeaderSize);
    // The character size doubles as a byte order mark: a 2 from a writer with the other order
    // reads as 0x02000000. A different character size also looks foreign at first, but fails the
    // check after the reversal.
    isForeign = header.characterBytes != kCharacterBytes;
    if (isForeign) {
      Reverse(&header.size, 1);
      Reverse(&header.count, 3);
    }
    const bool isSound = header.characterBytes == kCharacterBytes && header.count >= 0 &&
                         header.size >= static_cast<std::int64_t>(kHeaderSize) &&
                         static_cast<std::uint64_t>(header.size) <= received;
    if (!isSound) return std::nullopt;
    // Bytes received after the declared size are cut off; `size` includes the header, which has
    // already been taken.
    rest = rest.first(static_cast<std::size_t>(header.size) - kHeaderSize);
    return header;
  }

  std::optional<qjVar> ReadVar() {
    BlobRecord record;
    if (rest.size() < sizeof record) return std::nullopt;
    std::memcpy(&record, Take(sizeof record).data(), sizeof record);
    // The record consists of 80 / 4 = 20 numbers of four bytes, so it can be reversed as an array.
    if (isForeign) Reverse(&record.type, sizeof record / sizeof record.type);
    // FinalizeTheList uses the role as an array index, so a role outside 0 to 11 must not get into
    // a list.
    if (record.role < 0 || record.role >= qjVar::kRoles || record.length < 0) return std::nullopt;

    qjVar var = MakeVar(record);
    const bool isWhole = ReadInto(var.name, record.nameLength) && ReadInto(var.format, record.formatLength) &&
                         ReadInto(var.label, record.labelLength) && ReadInto(var.extra, record.extraLength);
    return isWhole ? std::optional(std::move(var)) : std::nullopt;
  }

 private:
  std::span<const std::byte> Take(std::size_t bytes) {
    const auto taken = rest.first(bytes);
    rest = rest.subspan(bytes);
    return taken;
  }

  template <typename Container>
  bool ReadInto(Container& target, std::int32_t count) {
    using Value = typename Container::value_type;
    // Dividing the rest avoids an overflow of the product, and checking before the resize keeps a
    // damaged length from allocating memory. With 10 bytes left and two-byte values, a count of 5
    // passes and 6 fails.
    if (count < 0 || static_cast<std::size_t>(count) > rest.size() / sizeof(Value)) return false;
    if (count == 0) return true;
    target.resize(static_cast<std::size_t>(count));
    std::memcpy(target.data(), Take(target.size() * sizeof(Value)).data(), target.size() * sizeof(Value));
    if (isForeign) Reverse(target.data(), target.size());
    return true;
  }

  // Reverses the byte order of `count` consecutive values, which may be record members of the same type.
  template <typename Value>
  static void Reverse(Value* first, std::size_t count) {
    // Values of one byte stay as they are, so this has no effect on `extra`.
    auto* const bytes = reinterpret_cast<std::byte*>(first);
    for (std::size_t i = 0; i < count; ++i) {
      std::reverse(bytes + i * sizeof(Value), bytes + (i + 1) * sizeof(Value));
    }
  }

  std::span<const std::byte> rest;
  bool isForeign = false;
};

}  // namespace

std::vector<std::byte> zqjvCreateBlobFromVarList(const qjVarList& list,
                                                 const BlobRepresentation& representation) {
  BlobHeader header{.representation = representation,
                    .size = 0,
                    .count = static_cast<std::int32_t>(list.size()),
                    .characterBytes = kCharacterBytes,
                    .flags = list.Rule() == qjVarList::Namesakes::Keep ? kKeepsNamesakes : 0};
  // Reserves the header's place, so that the size of the blob counts it.
  std::vector<std::byte> blob(kHeaderSize);
  for (const qjVar& var : list) {
    const BlobRecord record = MakeRecord(var);
    Append(blob, &record, sizeof record);
    Append(blob, var.name);
    Append(blob, var.format);
    Append(blob, var.label);
    Append(blob, var.extra.data(), var.extra.size());
  }
  header.size = static_cast<std::int64_t>(blob.size());
  std::memcpy(blob.data(), &header, kHeaderSize);
  return blob;
}

std::optional<qjVarList> zqjvCreateVarListFromBlob(std::span<const std::byte> blob) {
  BlobReader reader(blob);
  const std::optional<BlobHeader> header = reader.ReadHeader();
  if (!header) return std::nullopt;
  // With Replace, AddVar would drop an earlier variable of the same role and name, and the list
  // would be shorter than the blob's count.
  qjVarList list(qjVarList::Namesakes::Keep);
  for (std::int32_t i = 0; i < header->count; ++i) {
    std::optional<qjVar> var = reader.ReadVar();
    if (!var) return std::nullopt;
    list.AddVar(std::move(*var));
  }
  return list;
}

}  // namespace zolt
