/*
 * Conducts the dialogues with the helper, one function for each command or step of a command. The
 * order of the reads and writes is the protocol, so neither can be moved or left out alone. A part
 * takes several calls on one channel: BeginTable or BeginText, then the data, then EndPart, which
 * yields the name that JoinParts or DeleteParts needs later. Refusals by the helper become the
 * status that suits the step, while a lost channel is reported as such.
 */
#include "engines/hadoop/commands.h"

#include <algorithm>

namespace zolt {
namespace {

using Command = HadoopChannel::Command;
using MessageUse = HadoopChannel::MessageUse;

constexpr std::int32_t kLongestPath = 4096;

// Version and ports of a helper.
struct Helper {
  // Being below 4 and 6, this default makes CheckHelper refuse compressed and encrypted tables for
  // such helpers.
  std::int32_t version = 3;  // for helpers that don't report it
  HadoopPorts ports;
};

bool Describe(HadoopChannel& channel, Helper& helper) {
  constexpr std::int32_t kReportsVersion = 1;
  channel.Begin(Command::DescribeHelper);
  // The command has no parameters, so its two statuses follow each other directly.
  if (channel.ReadStatus() != 0 || channel.ReadStatus() != 0) return false;
  (void)channel.Read<std::int32_t>();
  const auto abilities = channel.Read<std::int32_t>();
  helper.ports.first = channel.Read<std::int32_t>();
  helper.ports.second = channel.Read<std::int32_t>();
  // The version is sent only if bit 0 of the abilities is set. Reading it regardless would wait
  // for a number that isn't coming.
  if (abilities & kReportsVersion) helper.version = channel.Read<std::int32_t>();
  return channel.State().Ok();
}

// Checks the status of the helper. Returns `refusal` if it refuses to continue; failures of the channel have
// their own status.
Status CheckStatus(HadoopChannel& channel, Status refusal, MessageUse use = MessageUse::Journal) {
  const bool continues = channel.ReadStatus(use) == 0;
  // This has to precede the refusal, because ReadStatus also returns a nonzero value for a lost
  // channel.
  RETURN_IF_FAILED(channel.State());
  return continues ? Status() : refusal;
}

// The same after the last parameter of a command. Negative statuses are only warnings then.
Status CheckFinalStatus(HadoopChannel& channel, Status refusal, MessageUse use = MessageUse::Journal) {
  // A status of -5 lets the command continue, though its message still reaches the journal unless
  // dropped; 7 ends it with `refusal`.
  const bool continues = channel.ReadStatus(use) <= 0;
  RETURN_IF_FAILED(channel.State());
  return continues ? Status() : refusal;
}

}  // namespace

Status CheckHelper(HadoopChannel& channel, const StoredTable& table) {
  constexpr std::int32_t kFirstToCompress = 4, kFirstToEncrypt = 6;
  Helper helper;
  if (!Describe(channel, helper)) return ZOLT_E_HDFS_HELPER_VERSION;
  // Encryption is tested first, so a table that is both compressed and encrypted needs version 6,
  // and version 5 is refused because of the encryption. A table that is only compressed is
  // accepted from version 4.
  if (table.Has(BlockHead::kEncrypted) && helper.version < kFirstToEncrypt)
    return ZOLT_E_HDFS_HELPER_ENCRYPTION;
  return table.Has(BlockHead::kCompressed) && helper.version < kFirstToCompress
             ? ZOLT_E_HDFS_HELPER_COMPRESSION
             : Status();
}

HadoopPorts getHadoopPorts(HadoopChannel& channel) {
  Helper helper;
  (void)Describe(channel, helper);
  // If the helper refuses the command, both ports are still 0, which callers take as unknown.
  return helper.ports;
}

Status BeginTable(HadoopChannel& channel, const HadoopFile& file, const StoredTable& table) {
  channel.Begin(Command::CreateTable);
  // A refusal at this point can simply mean that this process needn't write a part, so the message
  // stays out of the journal. Later refusals are real failures and are reported.
  RETURN_IF_FAILED(CheckStatus(channel, ZOLT_E_FILE_NOT_CREATED, MessageUse::Drop));
  channel.WriteText(file.path);
  channel.Write(table.flags);
  channel.Write(table.encoding);
  // The length counts bytes rather than characters, as for the texts sent by WriteText.
  channel.Write(static_cast<std::int32_t>(table.label.size() * sizeof(QJChar)));
  channel.Write(std::as_bytes(std::span(table.label)));
  channel.Write(file.rights);
  channel.Write(static_cast<std::int32_t>(table.recordLength));
  channel.Write(file.blockSize);
  channel.Write(file.copies);
  channel.Write(static_cast<std::int32_t>(table.columns.size()));
  channel.Write(WriteColumns(table));
  if (table.Has(BlockHead::kEncrypted)) channel.Write(std::int32_t{1});
  return CheckFinalStatus(channel, ZOLT_E_FILE_HEADER_REFUSED);
}

Status BeginText(HadoopChannel& channel, const HadoopFile& file) {
  channel.Begin(Command::CreateText);
  RETURN_IF_FAILED(CheckStatus(channel, ZOLT_E_FILE_NOT_CREATED, MessageUse::Drop));
  channel.WriteText(file.path);
  channel.Write(std::int32_t{file.isReplaced});
  channel.Write(file.rights);
  channel.Write(file.blockSize);
  channel.Write(file.copies);
  return CheckFinalStatus(channel, ZOLT_E_FILE_HEADER_REFUSED);
}

Status SendText(HadoopChannel& channel, std::string_view text) {
  // The text must not be empty, since a length of 0 in this place ends the part.
  channel.Write(std::uint64_t{text.size()});
  channel.Write(std::as_bytes(std::span(text)));
  return CheckStatus(channel, ZOLT_E_DATA_SOURCE);
}

Status EndPart(HadoopChannel& channel, HadoopPart& part) {
  // The helper expects another length here; 0 tells it that no data follows.
  channel.Write(std::uint64_t{0});
  RETURN_IF_FAILED(CheckStatus(channel, ZOLT_E_DATA_SOURCE));
  (void)channel.Read<std::int32_t>();
  part.name = channel.ReadText(kLongestPath);
  (void)channel.Read<std::int64_t>();
  part.value = channel.Read<std::int32_t>();
  return channel.State();
}

Status JoinParts(HadoopChannel& channel, const HadoopFile& file, std::uint32_t flags,
                 const std::vector<HadoopPart>& parts) {
  channel.Begin(Command::JoinParts);
  RETURN_IF_FAILED(CheckStatus(channel, ZOLT_E_HDFS_JOIN, MessageUse::Drop));
  channel.WriteText(file.path);
  channel.Write(flags);
  channel.Write(file.rights);
  channel.Write(file.copies);
  channel.Write(static_cast<std::int32_t>(parts.size()));
  // Names and values go out in the order of `parts`, which GatherParts arranges by rank.
  for (const HadoopPart& part : parts) {
    channel.WriteText(part.name);
    channel.Write(part.value);
  }
  return CheckFinalStatus(channel, ZOLT_E_HDFS_JOIN, MessageUse::Drop);
}

Status DeleteParts(HadoopChannel& channel, const std::vector<HadoopPart>& parts) {
  channel.Begin(Command::DeleteParts);
  RETURN_IF_FAILED(CheckStatus(channel, ZOLT_E_HDFS_DELETE, MessageUse::Drop));
  channel.Write(static_cast<std::int32_t>(parts.size()));
  for (const HadoopPart& part : parts) channel.WriteText(part.name);
  channel.Write(std::int32_t{0});
  return CheckFinalStatus(channel, ZOLT_E_HDFS_DELETE, MessageUse::Drop);
}

Status DescribeTable(HadoopChannel& channel, const std::string& path, std::vector<std::byte>& description) {
  constexpr std::size_t kLongest = std::size_t{64} << 20;
  channel.Begin(Command::DescribeTable);
  RETURN_IF_FAILED(CheckStatus(channel, ZOLT_E_FILE_COLUMNS_REFUSED));
  channel.WriteText(path);
  channel.Write(std::int32_t{0});
  RETURN_IF_FAILED(CheckFinalStatus(channel, ZOLT_E_CLIENT_IO));
  (void)channel.Read<std::int32_t>();
  StoredTable table;
  // The helper doesn't announce the length of the description. ReadDescription parses it while it
  // arrives and asks for as many bytes as it needs next; each piece is also appended to
  // `description`, which is the actual result. The parsed table is discarded.
  const HeaderSource source = [&](std::size_t count) -> std::span<const std::byte> {
    const std::size_t begin = description.size();
    // Subtracting avoids an overflow for huge counts. The difference can't wrap if `description`
    // was empty at first, since no accepted piece takes it beyond the limit. After 60 MiB, a
    // request for 5 MiB gets an empty span.
    if (count > kLongest - begin) return {};
    // Growing can move the bytes, so spans returned by earlier calls are no longer valid.
    description.resize(begin + count);
    const std::span taken = std::span(description).subspan(begin);
    channel.Read(taken);
    return channel.State().Ok() ? taken : std::span<const std::byte>();
  };
  return ReadDescription(source, table) ? Status() : ZOLT_E_CLIENT_IO;
}

Status GetHadoopTableInfo(HadoopChannel& channel, const std::string& path, EncodingId& encoding) {
  channel.Begin(Command::DescribeFile);
  RETURN_IF_FAILED(CheckStatus(channel, ZOLT_E_CLIENT_IO));
  channel.WriteText(path);
  channel.Write(std::int32_t{2});
  RETURN_IF_FAILED(CheckStatus(channel, ZOLT_E_CLIENT_IO));  // warnings count as failures here
  (void)channel.Read<std::int32_t>();
  (void)channel.ReadText(kLongestPath);
  (void)channel.Read<std::int64_t>();
  (void)channel.Read<std::int32_t>();
  // The four results before the encoding are read only to get to it.
  encoding = channel.Read<EncodingId>();
  return channel.State();
}

Status FindBlocks(HadoopChannel& channel, const std::string& path, BlockLocations& locations) {
  constexpr std::int32_t kLongestDirectory = 1023;
  constexpr std::int32_t kIsPreferred = 1;
  channel.Begin(Command::FindBlocks);
  RETURN_IF_FAILED(CheckStatus(channel, ZOLT_E_CLIENT_IO));
  channel.WriteText(path);
  channel.Write(std::int32_t{1});
  RETURN_IF_FAILED(CheckFinalStatus(channel, ZOLT_E_CLIENT_IO));
  const auto count = channel.Read<std::int32_t>();
  // Checking the channel in each round ends the loop early if the connection is lost, however
  // large the count is. A negative count skips it.
  for (std::int32_t i = 0; i < count && channel.State().Ok(); ++i) {
    BlockReplica replica{};
    // `copy` adds no NUL. The terminator comes from the zeroed replica and from the limit of one
    // byte less than the array, such as 63 bytes for a host.
    channel.ReadText(sizeof replica.host - 1).copy(replica.host, sizeof replica.host);
    channel.ReadText(sizeof replica.file - 1).copy(replica.file, sizeof replica.file);
    replica.block = channel.Read<std::int32_t>();
    replica.isPreferred = channel.Read<std::int32_t>() & kIsPreferred;
    // FindHeaderlessRows uses block numbers as indexes into an array with one element more than
    // there are replicas. With 3 replicas, 0 to 3 are therefore accepted.
    if (replica.block < 0 || replica.block > count) return ZOLT_E_NO_MEMORY;
    locations.replicas.push_back(replica);
  }
  const auto directories = channel.Read<std::int32_t>();
  for (std::int32_t i = 0; i < directories && channel.State().Ok(); ++i) {
    const std::string text = channel.ReadText(kLongestDirectory);
    // The length 3 is given explicitly because the set of separators contains a NUL. "/data/1 x"
    // becomes "/data/1"; without a separator, `end` is the largest size_t and the text is cut to
    // 255 bytes. The new element is zeroed, which terminates it.
    const std::size_t end = text.find_first_of(std::string_view(" \0\n", 3));
    DataDirectory& directory = locations.directories.emplace_back();
    text.copy(directory.data(), std::min(end, directory.size() - 1));
  }
  RETURN_IF_FAILED(channel.State());
  // Read after the last check of the channel, so that a helper that ends without sending a port
  // doesn't make the command fail. The channel may be lost afterwards.
  locations.servicePort = channel.Read<std::int32_t>();  // 0 from older helpers
  return {};
}

}  // namespace zolt
