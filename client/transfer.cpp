// Exported tables are the streams that the server sends, as they are.
#include <cstring>
#include <filesystem>

#include "actions/files/wire.h"
#include "client/administration.h"
#include "client/files.h"
#include "client/tables.h"
#include "host/api/folder.h"
#include "request/action_codes.h"

namespace zolt {
namespace {

constexpr std::size_t kFilePiece = std::size_t{1} << 20;  // bytes at once

// From a connection into a file, or the other way. Throws when the bytes don't come.
class Stream {
 public:
  virtual ~Stream() = default;

  template <typename Value>
  Value Pass() {
    Value value;
    PassBytes(std::as_writable_bytes(std::span(&value, 1)));
    return value;
  }
  void PassMany(std::int64_t bytes) {
    if (bytes < 0) throw std::runtime_error("This is no exported table.");
    while (bytes > 0) {
      const std::int64_t some = std::min<std::int64_t>(bytes, kFilePiece);
      PassBytes(std::span(buffer).first(static_cast<std::size_t>(some)));
      bytes -= some;
    }
  }

  void PassDescription(const ExportHeader& header) {
    PassMany(header.columnsLength);
    PassMany(2 * sizeof(std::int32_t));  // encoding and flags
    for (const std::int64_t length :
         {header.labelLength, header.formatCatalogLength, header.partitionByLength, header.orderByLength}) {
      PassMany(length * std::int64_t{sizeof(QJChar)});
    }
    for (auto formulas = Pass<std::int32_t>(); formulas > 0; --formulas) {
      (void)Pass<std::int32_t>();  // the number of a column
      PassMany(Pass<std::int32_t>() * std::int64_t{sizeof(QJChar)});
    }
  }

 protected:
  virtual void PassBytes(std::span<std::byte> bytes) = 0;

 private:
  std::vector<std::byte> buffer = std::vector<std::byte>(kFilePiece);
};

class ToFile final : public Stream {
 public:
  ToFile(Connection& source, const Descriptor& target, std::size_t written)
      : connection(source), file(target), place(static_cast<std::int64_t>(written)) {}

 private:
  void PassBytes(std::span<std::byte> bytes) override {
    connection.Read(bytes);
    if (file.WriteAt(place, bytes).Failed()) throw std::runtime_error("The file can't be written.");
    place += static_cast<std::int64_t>(bytes.size());
  }

  Connection& connection;
  const Descriptor& file;
  std::int64_t place;
};

class FromFile final : public Stream {
 public:
  FromFile(const Descriptor& source, Connection& target) : file(source), connection(target) {}

 private:
  void PassBytes(std::span<std::byte> bytes) override {
    if (file.ReadAt(place, bytes).Failed())
      throw std::runtime_error("This is no exported table, or only a part.");
    place += static_cast<std::int64_t>(bytes.size());
    if (connection.HasAnswer()) connection.Expect();  // the server wants no more of it
    connection.Write(bytes);
  }

  const Descriptor& file;
  Connection& connection;
  std::int64_t place = 0;
};

// Or the status of a server that has failed before, whose code is negative.
ExportHeader ReadHeader(Connection& connection) {
  ExportHeader header;
  const std::span bytes = std::as_writable_bytes(std::span(&header, 1));
  const auto code = connection.Read<std::int32_t>();
  if (code < 0) throw RequestFailed(connection.ReadMessage(Status(static_cast<std::uint32_t>(code))));
  std::memcpy(bytes.data(), &code, sizeof code);
  connection.Read(bytes.subspan(sizeof code));
  return header;
}

// Each process of a grid would send its own rows.
void CheckIsAlone(const ServerAddress& server) {
  if (AskServer(server).info.workerCount == 0) return;
  throw std::runtime_error("This server is a grid: it saves its tables and loads them itself.");
}

}  // namespace

void ExportTable(const ServerAddress& server, const Selection& rows, const std::string& path) {
  CheckIsAlone(server);
  const std::filesystem::path target = std::filesystem::absolute(path);
  NewFile file;
  const Folder folder(target.parent_path());
  if (folder.Create(target.filename().string(), Folder::Existing::Replace, 0, file).Failed()) {
    throw std::runtime_error(path + " can't be written.");
  }
  Connection connection(server);
  QJPLIM_ACTION request = MakeHeader(action::exportTable, rows.table);
  request.subAction = transfer::known;
  Ask(connection, request, rows);
  connection.Write(std::int32_t{0});
  const ExportHeader header = ReadHeader(connection);
  const Status written = file.File().WriteAt(0, std::as_bytes(std::span(&header, 1)));
  if (written.Failed()) throw std::runtime_error(path + " can't be written.");
  connection.Write(std::int32_t{0});
  ToFile stream(connection, file.File(), sizeof header);
  stream.PassDescription(header);
  while (const auto bytes = stream.Pass<std::int64_t>()) {
    if (bytes < 0) break;  // the status tells why
    stream.PassMany(bytes);
  }
  connection.Expect();
  if (file.File().Flush().Failed() || file.Keep().Failed()) {
    throw std::runtime_error(path + " can't be written.");
  }
}

void ImportTable(const ServerAddress& server, const std::string& path, std::string_view table) {
  CheckIsAlone(server);
  const Descriptor file = OpenFile(path);
  if (!file) throw std::runtime_error(path + " can't be read.");
  QJPLIM_ACTION request = MakeHeader(action::importTable, table);
  request.subAction = transfer::known;
  Connection connection(server);
  connection.Write(request);
  connection.ProveRight();
  const Status kept = ReceiveKeys(connection);
  connection.Expect();
  connection.Write(kept.Code());
  FromFile stream(file, connection);
  const auto header = stream.Pass<ExportHeader>();
  connection.Expect();
  if (header.columnsLength > 0) {
    stream.PassDescription(header);
    while (const auto bytes = stream.Pass<std::int64_t>()) {
      stream.PassMany(bytes);
      connection.Expect();
    }
  }
  connection.Expect();
}

}  // namespace zolt
