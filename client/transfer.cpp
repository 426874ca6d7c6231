// Exported tables: files of the client that contain the stream of a single-process server after a header with
// its length and checksum. On a grid, the rows of all processes are merged into one stream.
#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <optional>

#include "actions/files/wire.h"
#include "client/administration.h"
#include "client/files.h"
#include "client/tables.h"
#include "host/api/check_sum.h"
#include "host/api/compression.h"
#include "host/api/folder.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "runtime/process/keys.h"
#include "runtime/process/users.h"
#include "runtime/varlist/blob.h"

namespace zolt {
namespace {

constexpr std::size_t kFileChunk = std::size_t{1} << 20;  // bytes

// Header of the file. Older files start with the stream itself. They can be distinguished, as a stream that
// begins with these bytes would have more columns than any file can contain.
struct ExportedHead {
  static constexpr std::array kMagic = {'Z', 'O', 'L', 'T', 'F', 'I', 'L', 'E'};

  std::array<char, 8> magic = kMagic;
  std::int64_t length = 0;  // of the stream
  std::uint64_t sum = 0;
};
static_assert(sizeof(ExportedHead) == 24);

// Copies the stream of an exported table between a connection and a file. Throws if data is missing.
class TableStream {
 public:
  virtual ~TableStream() = default;

  // Copies a value and returns it.
  template <typename Value>
  Value Copy() {
    Value value;
    CopyBytes(std::as_writable_bytes(std::span(&value, 1)));
    return value;
  }
  void CopyBlock(std::int64_t bytes) {
    if (bytes < 0) throw std::runtime_error("This isn't an exported table.");
    while (bytes > 0) {
      const std::int64_t some = std::min<std::int64_t>(bytes, kFileChunk);
      CopyBytes(std::span(buffer).first(static_cast<std::size_t>(some)));
      bytes -= some;
    }
  }

  void CopyDescription(const ExportHeader& header) {
    CopyBlock(header.columnsLength);
    CopyBlock(2 * sizeof(std::int32_t));  // encoding and flags
    for (const std::int64_t length :
         {header.labelLength, header.formatCatalogLength, header.partitionByLength, header.orderByLength}) {
      CopyBlock(length * std::int64_t{sizeof(QJChar)});
    }
    for (auto formulas = Copy<std::int32_t>(); formulas > 0; --formulas) {
      (void)Copy<std::int32_t>();  // index of the column
      CopyBlock(Copy<std::int32_t>() * std::int64_t{sizeof(QJChar)});
    }
  }

 protected:
  virtual void CopyBytes(std::span<std::byte> bytes) = 0;

 private:
  std::vector<std::byte> buffer = std::vector<std::byte>(kFileChunk);
};

// Receives an exported table from a connection, and writes it to a file.
class ExportWriter final : public TableStream {
 public:
  ExportWriter(const Descriptor& target, const std::string& filePath) : file(target), path(filePath) {}

  void Write(std::span<const std::byte> bytes) {
    CheckWritten(file.WriteAt(sizeof head + head.length, bytes), path);
    head.sum = CheckSum(bytes, static_cast<std::uint32_t>(head.sum));
    head.length += std::ssize(bytes);
  }
  template <typename Value>
  void Write(const Value& value) {
    Write(std::as_bytes(std::span(&value, 1)));
  }
  // Compresses blocks of very long rows, which consist mostly of padding. Stops trying after several
  // failures.
  void WriteBlock(std::vector<std::byte>& rows, std::int64_t rowLength) {
    constexpr std::int64_t kLongRows = 4096;
    constexpr std::size_t kMinRatio = 8;  // minimum compression ratio
    if (rows.empty()) return;
    std::size_t length = 0;
    if (rowLength >= kLongRows && remainingTries > 0) {
      compressed.resize(rows.size() / kMinRatio);
      length = Compress(rows, compressed);
      remainingTries = length > 0 ? kMaxTries : remainingTries - 1;
    }
    if (length > 0) Write(-static_cast<std::int64_t>(length));
    Write(std::int64_t{std::ssize(rows)});
    Write(length > 0 ? std::span<const std::byte>(compressed).first(length)
                     : std::span<const std::byte>(rows));
    rows.clear();
  }

  // Writes the final header.
  void Finish() const { CheckWritten(file.WriteAt(0, std::as_bytes(std::span(&head, 1))), path); }

  Connection* source = nullptr;
  bool isDiscarded = false;  // the data isn't written

 private:
  void CopyBytes(std::span<std::byte> bytes) override {
    source->Read(bytes);
    if (!isDiscarded) Write(std::span<const std::byte>(bytes));
  }

  const Descriptor& file;
  const std::string& path;
  ExportedHead head;
  static constexpr int kMaxTries = 4;
  int remainingTries = kMaxTries;
  std::vector<std::byte> compressed;
};

// Reads an exported table from a file, and sends it to one or more connections.
class ExportReader final : public TableStream {
 public:
  // A block of rows in the file.
  struct Block {
    std::int64_t bytes;       // uncompressed size; 0 at the end
    std::int64_t compressed;  // compressed size; 0 if uncompressed
  };

  explicit ExportReader(const Descriptor& source) : file(source) {
    ExportedHead head;
    const bool isRead = file.ReadAt(0, std::as_writable_bytes(std::span(&head, 1))).Ok();
    if (!isRead || head.magic != head.kMagic) return;
    position = sizeof head;
    expectedSum = head.sum;
    if (file.Size() != position + head.length) throw std::runtime_error(kDamaged);
  }

  std::int64_t Position() const { return position; }
  std::int64_t Left() const { return file.Size() - position; }

  Block BeginBlock(std::int64_t rowLength) {
    constexpr std::int64_t kMaxRatio = 1100;  // maximum compression ratio
    const auto length = Copy<std::int64_t>();
    if (length < -Left()) throw std::runtime_error(kNoTable);
    const Block block = length < 0 ? Block{Copy<std::int64_t>(), -length} : Block{length, 0};
    const bool fits = length >= 0 || (block.bytes > 0 && block.bytes / kMaxRatio <= block.compressed);
    if (block.bytes != 0 && (!fits || rowLength <= 0 || block.bytes % rowLength != 0))
      throw std::runtime_error(kNoTable);
    return block;
  }
  void Unpack(const Block& block, std::vector<std::byte>& rows) {
    std::vector<std::byte> compressed(static_cast<std::size_t>(block.compressed));
    CopyBytes(compressed);
    rows.resize(static_cast<std::size_t>(block.bytes));
    if (!Uncompress(compressed, rows)) throw std::runtime_error(kDamaged);
  }
  // Uncompressed size of all rows from the next block on.
  std::int64_t CountRowBytes() const {
    std::int64_t all = 0;
    for (std::int64_t at = position, sizes[2]; at < file.Size();) {
      const std::span read = std::as_writable_bytes(std::span(sizes));
      const auto maxLength =
          static_cast<std::size_t>(std::min<std::int64_t>(file.Size() - at, std::ssize(read)));
      if (maxLength < sizeof sizes[0] || file.ReadAt(at, read.first(maxLength)).Failed() || sizes[0] == 0)
        break;
      const bool isCompressed = sizes[0] < 0 && maxLength == read.size();
      const std::int64_t length = isCompressed ? -sizes[0] : sizes[0];
      if (length <= 0 || length > file.Size() - at) break;
      all += isCompressed ? std::clamp<std::int64_t>(sizes[1], 0, kMaxRowBytes - all) : length;
      at += length + std::int64_t{sizeof sizes[0]} * (1 + isCompressed);
    }
    return all;
  }

  // Reads the rest of the file and checks its length and checksum.
  void Check() {
    targets = {};
    CopyBlock(Left());
    if (expectedSum && expectedSum != sum) throw std::runtime_error(kDamaged);
  }

  std::span<Connection> targets{};  // connections that receive the data

 private:
  void CopyBytes(std::span<std::byte> bytes) override {
    if (file.ReadAt(position, bytes).Failed()) throw std::runtime_error(kNoTable);
    position += std::ssize(bytes);
    if (expectedSum) sum = CheckSum(bytes, sum);
    for (Connection& target : targets) {
      // A process that refuses the data replies early, and may not read the rest. Its message can depend on
      // the other processes, so the caller reads the reply.
      if (!target.HasAnswer()) target.Write(bytes);
    }
  }

  static constexpr const char* kDamaged = "The file is damaged or incomplete.";
  static constexpr const char* kNoTable = "This isn't an exported table, or only part of one.";
  static constexpr std::int64_t kMaxRowBytes = std::int64_t{1} << 62;

  const Descriptor& file;
  std::int64_t position = 0;
  std::optional<std::uint64_t> expectedSum{};  // empty for older files
  std::uint32_t sum = 0;
};

// Receives the rows that one process sends, in blocks of any length.
class ReceivedRows {
 public:
  explicit ReceivedRows(Connection& itsSource) : source(&itsSource) {}

  // Appends up to this number of bytes. Returns fewer at the end; if the process has failed, its status
  // contains the error.
  std::int64_t Take(std::int64_t bytes, std::vector<std::byte>& rows) {
    const std::size_t before = rows.size();
    while (bytes > 0 && HasMore()) {
      const std::int64_t some = std::min(bytes, left);
      rows.resize(rows.size() + static_cast<std::size_t>(some));
      source->Read(std::span(rows).last(static_cast<std::size_t>(some)));
      bytes -= some;
      left -= some;
    }
    return static_cast<std::int64_t>(rows.size() - before);
  }
  // Skips to the final status.
  void ReadEnd() {
    for (std::vector<std::byte> rest; Take(kFileChunk, rest) > 0;) rest.clear();
  }

 private:
  bool HasMore() {
    if (left == 0) left = source->Read<std::int64_t>();
    if (left <= 0) left = -1;
    return left > 0;
  }

  Connection* source;
  std::int64_t left = 0;  // bytes left in the current block; negative at the end
};

// Reads the header of an export, or the status of a failed request, which is negative.
ExportHeader ReadHeader(Connection& connection) {
  ExportHeader header;
  const std::span bytes = std::as_writable_bytes(std::span(&header, 1));
  const auto code = connection.Read<std::int32_t>();
  if (code < 0) throw RequestFailed(connection.ReadMessage(Status(static_cast<std::uint32_t>(code))));
  std::memcpy(bytes.data(), &code, sizeof code);
  connection.Read(bytes.subspan(sizeof code));
  return header;
}

// Connects to the server and, on a grid, also to its worker processes.
std::vector<Connection> ConnectAll(const ServerAddress& server, QJPLIM_ACTION request, TextView where = {}) {
  const std::vector<std::string> hosts = HostsOfProcesses(server, AskServer(server).machines);
  const bool isGrid = hosts.size() > 1;
  const std::uint64_t token = isGrid ? DrawToken(request) : 0;
  if (isGrid) request.flags &= ~flag::readByGeneral;
  request.subAction = transfer::known;
  request.whereLength = static_cast<std::int32_t>(where.size());
  std::vector<Connection> all;
  all.emplace_back(server).Write(request);
  if (isGrid) {
    const std::vector<std::int32_t> ports = all[0].ReadPorts();
    for (std::size_t i = 0; i + 1 < std::min(ports.size(), hosts.size()); ++i) {
      all.push_back(Connection::ToWorkerProcess({hosts[i], static_cast<std::uint16_t>(ports[i])}, token));
    }
  }
  for (Connection& one : all) one.WriteText(where);
  return all;
}

void WriteToAll(std::span<Connection> all, std::int32_t word) {
  for (Connection& one : all) one.Write(word);
}
// The coordinator has the most useful message.
void ExpectAll(std::span<Connection> all) {
  for (Connection& one : all) one.Expect();
}

// Returns before the description of the table.
std::vector<ExportHeader> BeginExport(std::span<Connection> all) {
  for (Connection& one : all) one.AnswerChallenge();
  ExpectAll(all);
  WriteToAll(all, 0);
  std::vector<ExportHeader> headers;
  for (Connection& one : all) headers.push_back(ReadHeader(one));
  WriteToAll(all, 0);
  return headers;
}

// Explains why a file couldn't be created, given the errno of the failed call.
std::string ExplainCreateError(const std::filesystem::path& target, int error) {
  std::error_code ignored;
  const std::string directory = target.parent_path();
  if (!std::filesystem::exists(directory, ignored)) return "there is no directory " + directory;
  const std::filesystem::file_status there = std::filesystem::symlink_status(target, ignored);
  if (std::filesystem::is_symlink(there)) return "that is a link";
  if (std::filesystem::exists(there) && !std::filesystem::is_regular_file(there)) {
    return "that isn't a regular file";
  }
  return error == EWOULDBLOCK ? "another process is writing it" : directory + ": " + std::strerror(error);
}

// Plausibility check: no text of an exported table is longer than the file.
bool IsExportedTable(const Descriptor& file, std::int64_t begin) {
  ExportHeader header;
  if (file.ReadAt(begin, std::as_writable_bytes(std::span(&header, 1))).Failed()) return false;
  const std::int64_t lengths[] = {header.columnsLength, header.labelLength, header.formatCatalogLength,
                                  header.partitionByLength, header.orderByLength};
  const auto fits = [&](std::int64_t length) { return length >= 0 && length <= file.Size(); };
  return header.columnsLength > 0 && std::ranges::all_of(lengths, fits);
}

// Reads whether a process has accepted rows. A process that refuses them sends only a status. In this
// case, the other processes receive the end of the rows, and the coordinator sends the message.
void ExpectAccepted(Connection& target, std::span<Connection> all) {
  const Status status = target.ReadCode();
  if (status.Ok()) return;
  for (Connection& one : all) {
    if (&one != &target) one.Write(std::int64_t{0});
  }
  if (&all[0] != &target) all[0].Expect();
  throw RequestFailed(target.ReadMessage(status));
}

// Distributes the rows evenly over the processes in adjacent ranges, which preserves their order.
void SendRows(ExportReader& stream, std::int64_t rowLength, std::span<Connection> all) {
  const std::span processes = all.subspan(all.size() > 1 ? 1 : 0);
  const std::int64_t maxLength = rowLength > 0 ? stream.CountRowBytes() / rowLength : 0,
                     count = std::ssize(processes),
                     bytesPerProcess = std::max((maxLength + count - 1) / count, std::int64_t{1}) * rowLength;
  std::int64_t sent = 0;
  std::vector<std::byte> rows;
  for (ExportReader::Block block; (block = stream.BeginBlock(rowLength)).bytes > 0;) {
    if (block.compressed > 0) stream.Unpack(block, rows);
    for (std::int64_t left = block.bytes; left > 0;) {
      const std::int64_t processIndex = std::min(sent / bytesPerProcess, count - 1),
                         some = processIndex + 1 < count
                                    ? std::min(left, (processIndex + 1) * bytesPerProcess - sent)
                                    : left;
      Connection& target = processes[static_cast<std::size_t>(processIndex)];
      target.Write(some);
      if (block.compressed > 0) {
        const auto begin = static_cast<std::size_t>(block.bytes - left);
        target.Write(std::span<const std::byte>(rows).subspan(begin, static_cast<std::size_t>(some)));
      } else {
        stream.targets = {&target, 1};
        stream.CopyBlock(some);
        stream.targets = {};
      }
      ExpectAccepted(target, all);
      left -= some;
      sent += some;
    }
  }
}

// Sends everything but the final status, without which the server discards the table.
void SendTable(ExportReader& stream, std::span<Connection> all) {
  stream.targets = all;
  const auto header = stream.Copy<ExportHeader>();
  ExpectAll(all);
  stream.CopyDescription(header);
  stream.targets = {};
  SendRows(stream, header.recordLength, all);
}

// Merges the rows of all processes in the order of the table.
void ReceiveRows(std::span<Connection> all, std::span<const ExportedRange> exportedRanges,
                 const ExportHeader& header, ExportWriter& stream) {
  const std::int64_t rowLength = std::max(header.recordLength, std::int64_t{1}),
                     maxLength = std::min<std::int64_t>(header.largestBlock, kFileChunk),
                     blockLength = std::max(maxLength / rowLength, std::int64_t{1}) * rowLength;
  std::vector<ReceivedRows> sources(all.begin(), all.end());
  std::vector<std::byte> block;
  for (const auto& [process, rows] : exportedRanges) {
    ReceivedRows& source = sources.at((static_cast<std::size_t>(process) + 1) % all.size());
    std::int64_t received = 1;
    for (std::int64_t left = rows * rowLength; left > 0 && received > 0; left -= received) {
      received = source.Take(std::min(left, blockLength - std::ssize(block)), block);
      if (std::ssize(block) == blockLength) stream.WriteBlock(block, rowLength);
    }
  }
  stream.WriteBlock(block, rowLength);
  for (ReceivedRows& source : sources) source.ReadEnd();
}

}  // namespace

bool IsExported(const std::string& path) {
  const Descriptor file = OpenFile(path);
  if (path.ends_with(".zolt")) return static_cast<bool>(file);
  ExportedHead head;
  const bool hasHead = file && file.ReadAt(0, std::as_writable_bytes(std::span(&head, 1))).Ok();
  return hasHead && (head.magic == ExportedHead::kMagic || IsExportedTable(file, 0));
}

void BeginFile(const ServerAddress& server, const std::string& table, const std::string& path,
               Existing existing, NewFile& file) {
  const std::filesystem::path target = std::filesystem::absolute(path);
  const Folder folder(target.parent_path());
  const mode_t rights = PermissionsToCopy(server, table);
  if (folder.Create(target.filename().string(), existing, rights, file).Ok()) return;
  const int error = errno;
  std::error_code ignored;
  if (existing == Existing::Refuse && std::filesystem::is_regular_file(target, ignored)) {
    CheckWritten(ZOLT_E_FILE_EXISTS, path);
  }
  throw std::runtime_error(path + " can't be written: " + ExplainCreateError(target, error) + ".");
}

void CheckWritten(Status status, const std::string& path) {
  if (status.Ok()) return;
  if (status == ZOLT_E_FILE_EXISTS) throw std::runtime_error("There is a file " + path + " already.");
  const bool isFull = status == kDiskFull;
  throw std::runtime_error(path + " can't be written" + (isFull ? ": the disk is full." : "."));
}

void ExportTable(const ServerAddress& server, const std::string& table, TextView where,
                 const std::string& path, Existing existing) {
  NewFile file;
  BeginFile(server, table, path, existing, file);
  QJPLIM_ACTION request = MakeHeader(action::exportTable, table);
  request.importFlags = transfer::withTurns;
  std::vector<Connection> all = ConnectAll(server, request, where);
  const std::vector<ExportHeader> headers = BeginExport(all);
  ExportWriter stream(file.File(), path);
  stream.Write(headers[0]);
  std::vector<ExportedRange> exportedRanges;
  for (std::size_t i = 0; i < all.size(); ++i) {
    stream.source = &all[i];
    stream.isDiscarded = i > 0;  // the description is the same for all processes
    stream.CopyDescription(headers[i]);
    if (i == 0) exportedRanges = all[0].Read<std::vector<ExportedRange>>(all[0].Read<std::int64_t>());
  }
  ReceiveRows(all, exportedRanges, headers[0], stream);
  stream.Write(std::int64_t{0});
  stream.Finish();
  ExpectAll(all);
  CheckWritten(file.Commit(), path);
}

// Only exports contain the formulas. Exports the table without rows and ignores the rest of the stream.
std::vector<TableFormula> AskFormulas(const ServerAddress& server, const std::string& table) {
  std::vector<Connection> all = ConnectAll(server, MakeHeader(action::exportTable, table), U"0");
  const ExportHeader header = BeginExport(all)[0];
  Connection& first = all[0];
  const auto columns =
      zqjvCreateVarListFromBlob(first.Read<std::vector<std::byte>>(header.columnsLength)).value();
  (void)first.Read<std::array<std::int32_t, 2>>();  // encoding and flags
  (void)first.Read<Text>(header.labelLength + header.formatCatalogLength + header.partitionByLength +
                         header.orderByLength);
  std::vector<TableFormula> formulas(static_cast<std::size_t>(first.Read<std::int32_t>()));
  for (auto& [name, program] : formulas) {
    name = columns[static_cast<std::size_t>(first.Read<std::int32_t>()) - 1].name;
    program = first.Read<Text>(first.Read<std::int32_t>());
  }
  return formulas;
}

void ImportTable(const ServerAddress& server, const std::string& path, std::string_view table,
                 bool mayReplace, unsigned access) {
  const Descriptor file = OpenFile(path);
  if (!file) throw std::runtime_error(path + " can't be read.");
  ExportReader stream(file);
  if (!IsExportedTable(file, stream.Position())) throw std::runtime_error(path + " isn't an exported table.");
  // Users who can't read the file don't get access to the table.
  access = Readers(file.Number()).Limit(access ? access : DefaultAccess(), getegid());
  QJPLIM_ACTION request = MakeHeader(action::importTable, table);
  request.keyAccess = static_cast<std::int16_t>(access);
  request.mayReplace = mayReplace;
  std::vector<Connection> all = ConnectAll(server, request);
  all[0].AnswerChallenge();
  ExpectAll(all);
  const Status keyStatus = ReceiveKeys(all[0], access);
  ExpectAll(all);
  WriteToAll(all, static_cast<std::int32_t>(keyStatus.Code()));
  try {
    SendTable(stream, all);
  } catch (const std::exception&) {
    stream.Check();  // otherwise the error of the server would hide that the file is damaged
    throw;
  }
  stream.Check();
  for (Connection& one : all) one.Write(std::int64_t{0});
  ExpectAll(all);
  if (mayReplace) DeleteKeyFiles(all[0]);
}

}  // namespace zolt
