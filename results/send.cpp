/*
 * Sends result tables to the client, or collects the same bytes in a buffer. Each table is
 * serialized in full before its first byte is written, so a failure can still be told to the
 * client as a length of 0. Behind the optional name come the length of the blob and the blob, then
 * the rows if they are wanted separately.
 */
#include "results/send.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "groups/serialization.h"
#include "results/table_records.h"

namespace zolt {
namespace {

// Sends the rows of a table, each preceded by its length, then a length of 0.
class RecordSender {
 public:
  // Takes the memory for a block of rows in advance. The fields are initialized in the order of
  // their declaration, so the layout must stay before the records, whose size depends on it.
  explicit RecordSender(const QJTable& itsTable)
      : table(itsTable), layout(LayOutRecords(table)), records(kAtOnce * layout.RowLength()) {}

  template <typename Link>
  void Send(Link& client) {
    const std::size_t length = layout.RowLength();
    const RecordFormat format{*layout.Columns(), length, *CreateTranscoder(kUtf8)};
    // Rows are converted in blocks that reuse the buffer: 150 rows take blocks of 64, 64 and 22.
    for (std::size_t row = 0; row < table.Rows(); row += kAtOnce) {
      const std::size_t count = std::min(kAtOnce, table.Rows() - row);
      WriteRecords(table, row, count, format, records.data());
      for (std::size_t i = 0; i < count; ++i) {
        client.Write(static_cast<std::int32_t>(length));
        client.Write(std::span(records).subspan(i * length, length));
      }
    }
    client.Write(std::int32_t{0});
  }

 private:
  static constexpr std::size_t kAtOnce = 64;

  const QJTable& table;
  const RowLayout layout;
  std::vector<std::byte> records;
};

// A serialized table. Sending it doesn't allocate memory, so it can't fail for lack of memory.
struct SerializedTable {
  std::optional<TableBlob> blob;
  std::optional<RecordSender> records;
};

Status Serialize(RequestContext& ccx, const QJTable& table, bool rowsSeparately, std::size_t largest,
                 SerializedTable& serialized) {
  TableBlob blob(table, rowsSeparately ? TableBlob::Part::Columns : TableBlob::Part::Everything);
  // Too large a table is no failure of the request: the journal gets a message, and the blob stays
  // empty.
  if (blob.Length() > largest) {
    ccx.journal->Message(StatusLevel::Error,
                         U"The result table " + table.Name() + U" is too large to be sent.");
    return {};
  }
  // The rows come first because this can fail for lack of memory. The blob is then still unset,
  // and the client gets a length of 0 rather than columns without rows.
  if (rowsSeparately) serialized.records.emplace(table);
  serialized.blob = std::move(blob);
  return {};
}

// Collects output in a buffer; has the same interface as ClientLink.
struct BytesToSend {
  std::vector<std::byte>& bytes;

  void Write(std::span<const std::byte> more) { AppendBytes(bytes, more); }
  template <WireRecord Record>
  void Write(const Record& record) {
    Write(std::as_bytes(std::span(&record, 1)));
  }
  void WriteText(TextView text) { Write(std::as_bytes(std::span(text))); }
};

template <typename Link>
void Send(RequestContext& ccx, const QJTable& table, TableSetForm form, std::size_t largest, Link& client) {
  SerializedTable serialized;
  const Status status =
      Attempt([&] { return Serialize(ccx, table, form.rowsSeparately, largest, serialized); });
  // The status is reported but not returned, as the client still waits for this table.
  if (status.Failed()) (void)ccx.journal->Report(status);

  if (form.withNames) {
    // The length counts characters, not bytes.
    client.Write(static_cast<std::int32_t>(table.Name().size()));
    client.WriteText(table.Name());
  }
  if (!serialized.blob) return client.Write(std::int32_t{0});
  client.Write(static_cast<std::int32_t>(serialized.blob->Length()));
  serialized.blob->Write([&](std::span<const std::byte> bytes) { client.Write(bytes); });
  if (serialized.records) serialized.records->Send(client);
}

}  // namespace

void SendQJTabTable(RequestContext& ccx, const QJTable* table, std::size_t largestBlob) {
  if (!ccx.instance.TalksToClients()) return;
  // The 0 stands where the length of the name would, and nothing follows it.
  if (!table) return ccx.client.Write(std::int32_t{0});
  Send(ccx, *table, {.withNames = true}, largestBlob, ccx.client);
}

// Unlike SendQJTabTable it works in any process, since it only appends to the caller's bytes.
void AppendQJTabTable(RequestContext& ccx, const QJTable* table, std::vector<std::byte>& bytes) {
  BytesToSend client{bytes};
  if (!table) return client.Write(std::int32_t{0});
  Send(ccx, *table, {.withNames = true}, kLargestBlob, client);
}

void SendQJTabs(RequestContext& ccx, std::span<const QJTable> tables, TableSetForm form) {
  if (!ccx.instance.TalksToClients()) return;
  // The client relies on this number, so tables that can't be serialized are sent as empty ones
  // instead of being left out.
  ccx.client.Write(static_cast<std::int32_t>(tables.size()));
  for (const QJTable& table : tables) Send(ccx, table, form, kLargestBlob, ccx.client);
}

}  // namespace zolt
