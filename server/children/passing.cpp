/*
 * Hands a client's open connection from the grid to a child process and learns how that went. In
 * the grid, PassToChild takes a kept way or connects a new one, sends the connection along with
 * what has been read of it, and waits in Hear for a Report. In the child, ServeAll receives the
 * connection, serves it and answers with Tell, whose notes are those that Note left in the same
 * thread. When no Report arrives, PassToChild judges by the connection's TCP counters how far the
 * child had got.
 */
#include "server/children/passing.h"

#include <linux/tcp.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <optional>
#include <string>
#include <utility>

#include "host/api/descriptors.h"
#include "request/terms.h"
#include "server/children/set_up.h"

namespace zolt {
namespace {

// No file: nobody has to remove it when the child was killed.
std::string NameOfChild(std::uint16_t port) { return '\0' + ("zolt child " + std::to_string(port)); }

// What the log of the grid tells of a request that a child has answered.
constexpr Text ZoltLogRecord::*kNotes[] = {&ZoltLogRecord::varNames, &ZoltLogRecord::formatNames,
                                           &ZoltLogRecord::received, &ZoltLogRecord::executed,
                                           &ZoltLogRecord::event};
constexpr std::size_t kMessage = std::size(kNotes);  // behind them, why it has failed
using Notes = std::array<Text, kMessage + 1>;

thread_local Notes noted;  // in a child, of the request that the thread has served

void Note(const RequestContext& ccx, Status status) {
  for (std::size_t i = 0; i < kMessage; ++i) noted[i] = ccx.logRecord.*kNotes[i];
  const std::vector<JournalLine> lines = ccx.journal->Lines();
  noted[kMessage] = status.Ok() || lines.empty() ? Text() : lines.front().text;
}

void Take(RequestContext& ccx, const Notes& notes) {
  for (std::size_t i = 0; i < kMessage; ++i) ccx.logRecord.*kNotes[i] = notes[i];
  if (!notes[kMessage].empty()) ccx.journal->Message(StatusLevel::Error, notes[kMessage]);
}

// The child's last words about a client.
struct Report {
  Passed outcome;
  std::uint32_t status;                               // of the request
  std::uint32_t lengths[std::tuple_size_v<Notes>]{};  // characters of the notes, which follow
};

// The notes go in one message, as the way keeps messages apart. The log does without those that don't fit
// there, and what the grid is to do itself it notes itself.
void Tell(QJSocket& grid, Report report) {
  // Taken out rather than copied, so that the thread's next request can't report these notes as
  // its own.
  const Notes notes = std::exchange(noted, {});
  Text texts;
  for (std::size_t i = 0; i < notes.size() && report.outcome != Passed::Refused; ++i) {
    // A note that would overflow the message is skipped and its length stays 0, so that Hear still
    // cuts the others at the right places. A shorter one behind it may fit.
    if ((texts.size() + notes[i].size()) * sizeof(QJChar) > kMostBeside) continue;
    report.lengths[i] = static_cast<std::uint32_t>(notes[i].size());
    texts += notes[i];
  }
  (void)grid.WriteAll(std::as_bytes(std::span(&report, 1)));
  if (!texts.empty()) (void)grid.WriteAll(std::as_bytes(std::span(texts)));
}

// A single message, as the grid waits for it.
void TellQuestion(QJSocket& grid, std::span<const std::byte> question) {
  // A longer question goes untold. If the child is lost after that, PassToChild misses these bytes
  // in its sum and returns Broken, not Lost.
  if (question.size() > kMostBeside) return;
  const Report report{Passed::Asked, 0};
  std::vector<std::byte> message(sizeof report + question.size());
  std::memcpy(message.data(), &report, sizeof report);
  std::ranges::copy(question, message.begin() + sizeof report);
  (void)grid.WriteAll(message);
}

std::optional<Report> Hear(QJSocket& child, RequestContext& ccx, std::vector<std::byte>& question) {
  Report report;
  std::byte room[sizeof report + kMostBeside];
  do {
    const std::size_t length = child.Read(room).moved;
    // Less than a Report, such as the 0 of a closed way, means that the child can't tell its
    // outcome any more.
    if (length < sizeof report) return {};
    std::memcpy(&report, room, sizeof report);
    if (report.outcome == Passed::Asked) question.assign(room + sizeof report, room + length);
  } while (report.outcome == Passed::Asked);
  std::size_t length = 0;
  for (const std::uint32_t each : report.lengths) length += each;
  // Tell sends no second message without notes, so a read would wait in vain. The log record stays
  // untouched then.
  if (length == 0) return report;
  if (length * sizeof(QJChar) > kMostBeside) return {};
  Text texts(length, QJChar());
  if (child.ReadExactly(std::as_writable_bytes(std::span(texts))).status.Failed()) return {};
  Notes notes;
  std::size_t first = 0;
  for (std::size_t i = 0; i < notes.size(); ++i) {
    // Lengths of 3, 0 and 5 give pieces that begin at 0, 3 and 3.
    notes[i] = texts.substr(first, report.lengths[i]);
    first += report.lengths[i];
  }
  Take(ccx, notes);
  return report;
}

// Bytes that all who share a client's connection have told him and got of him.
struct Words {
  std::uint64_t told, got;
};

// Nothing where the system doesn't tell.
std::optional<Words> WordsOver(const QJSocket& connection) {
  tcp_info info{};
  socklen_t length = sizeof info;
  if (getsockopt(connection.Descriptor(), IPPROTO_TCP, TCP_INFO, &info, &length) != 0) return {};
  // The counters belong to the connection, not to a descriptor, so they show what the child does
  // with its copy. Bytes that still wait to be sent count as told, too.
  return Words{info.tcpi_bytes_sent + info.tcpi_notsent_bytes, info.tcpi_bytes_received};
}

}  // namespace

Passed PassToChild(RequestContext& ccx, std::uint16_t port, const QJSocket& client,
                   std::span<const std::byte> said, std::vector<std::byte>& question, Status& status) {
  // What this process still holds for the client must go out before the first count, or it would
  // mix with the child's answer and look like a part of it.
  if (said.size() > kMostBeside || ccx.client.Flush().Failed()) return Passed::Nowhere;
  const std::optional<Words> before = WordsOver(client);
  if (!before) return Passed::Nowhere;
  WaysToChildren& ways = ccx.instance.Kept<WaysToChildren>();
  std::unique_ptr<QJSocket> way = ways.Take(port);
  if (!way) return Passed::Nowhere;
  std::optional<Report> report;
  {
    // Shutting the way down ends the wait in Hear when the client is gone. The block ends before
    // the way is moved: the callback's destructor waits for a running call, which therefore can't
    // meet an empty pointer.
    const std::stop_callback hangUp(ccx.client.Over(), [&way] { way->Shutdown(); });
    if (SendBeside(*way, client, said)) report = Hear(*way, ccx, question);
  }
  if (report) {
    question.clear();
    // Only a way whose report was read to its end is kept; after a failure, leftovers could be
    // taken for the next client's report.
    ways.Keep(port, std::move(way));
    status = Status(report->status);
    return report->outcome;
  }
  // Read before the counters: bytes that arrive in between raise only `got`, which can turn Lost
  // into Broken but not the reverse.
  const std::size_t unheard = client.BytesAvailable();
  const Words after = WordsOver(client).value_or(*before);
  constexpr std::size_t kHisEnd = 1;  // counts as a byte
  constexpr std::size_t kWelcome = sizeof(std::int32_t);
  const std::uint64_t told = after.told - before->told;
  // More than the welcome means that a part of the answer is out, and a second answer would follow
  // it on the same connection.
  if (told > kWelcome) return Passed::Answered;
  // Bytes that are neither in `said`, nor in the question, nor still unread were lost with the
  // child. With 100 said, no question and 20 unread, a count of 121 is still Lost, and 122 is
  // Broken.
  if (after.got > said.size() + question.size() + unheard + kHisEnd) return Passed::Broken;
  TermsOf(ccx).isWelcome = told > 0;
  return Passed::Lost;
}

bool IsGuest(const QJSocket& client) {
  int domain = 0;
  socklen_t length = sizeof domain;
  return getsockopt(client.Descriptor(), SOL_SOCKET, SO_DOMAIN, &domain, &length) == 0 && domain == AF_UNIX;
}

// Ways are taken from the back, so the first `unused` ones have lain idle since the last call. Of
// 5 ways, two taken at once lower `unused` to 3; when both are back, the next call ends the first
// 3 and keeps 2.
void WaysToChildren::Housekeep() {
  const std::lock_guard guard(lock);
  for (auto& [port, idle] : all) {
    idle.ways.erase(idle.ways.begin(), idle.ways.begin() + static_cast<std::ptrdiff_t>(idle.unused));
    idle.unused = idle.ways.size();
  }
}

std::unique_ptr<QJSocket> WaysToChildren::Take(std::uint16_t port) {
  {
    const std::lock_guard guard(lock);
    Idle& idle = all[port];
    if (!idle.ways.empty()) {
      std::unique_ptr<QJSocket> way = std::move(idle.ways.back());
      idle.ways.pop_back();
      idle.unused = std::min(idle.unused, idle.ways.size());
      return way;
    }
  }
  // Connects without the lock, so that a slow child doesn't hold up those who want ways to others.
  const Descriptor way = fd_client_connect(NameOfChild(port), true);
  return way && UserBehind(way) == geteuid() ? SpeakOver(way) : nullptr;  // anybody may take a name
}

void WaysToChildren::Keep(std::uint16_t port, std::unique_ptr<QJSocket> way) {
  const std::lock_guard guard(lock);
  all[port].ways.push_back(std::move(way));
}

VisitorsOfGrid::VisitorsOfGrid(InstanceState& instance)
    : server(instance),
      listener(fd_server_setup(NameOfChild(instance.port), true)),
      end(instance.end.reading.get_token(), [this] { ::shutdown(listener.Number(), SHUT_RDWR); }) {
  // Without the variable Note never runs, and the reports carry no notes.
  if (!std::getenv(kTellsLog)) return;
  instance.log = Note;
}

std::shared_ptr<QJSocket> VisitorsOfGrid::NextWay() const {
  const Descriptor way = fd_server_accept(listener);
  return way && UserBehind(way) == geteuid() ? SpeakOver(way) : nullptr;
}

void VisitorsOfGrid::ServeAll(QJSocket& way, const Serve& serve) const {
  // When reading is to end, this wakes a thread that waits for the next visitor.
  const std::stop_callback last(server.end.reading.get_token(), [&way] { way.Shutdown(); });
  std::vector<std::byte> said;
  while (std::shared_ptr<QJSocket> visitor = ReceiveBeside(way, said)) {
    // The number stays valid for the callback, as `visitor` holds the connection open until after
    // `hangUp` is destroyed.
    const int connection = visitor->Descriptor();
    const std::stop_callback hangUp(server.end.writing.get_token(),
                                    [connection] { ::shutdown(connection, SHUT_RDWR); });
    // Stays so unless `serve` calls the welcome, which is where the client gets connected.
    Passed outcome = Passed::Refused;
    const Status status = serve(std::move(said), [&](ClientLink& client) {
      client.Connect(visitor);
      client.TellQuestion([&way](std::span<const std::byte> question) { TellQuestion(way, question); });
      outcome = Passed::Answered;
    });
    // Who is refused may still be speaking.
    if (outcome == Passed::Answered && status.Ok()) outcome = Passed::Ended;
    Tell(way, {outcome, status.Code()});
  }
}

}  // namespace zolt
