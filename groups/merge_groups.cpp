/*
 * Determines the number of partitions and exchanges their serialized groups in three collective
 * rounds: first the sizes, then lists with headers and short messages, finally the long messages.
 * Each process receives into a single block of memory, sized by the first round, and the spans in
 * `in` point there. Messages to the process itself skip all rounds and are referred to where they
 * are.
 */
#include "groups/merge_groups.h"

#include <algorithm>

#include "runtime/util/free_memory.h"

namespace zolt {

// Rounds up to a multiple of the number of workers. With 4 processes, 3 of which are workers, 64
// becomes 66; for more than 8 groupings, 8 becomes 9. A single process counts as one worker and
// gets 64 or 8.
std::size_t PartitionCount(Communicator& grid, std::size_t groupings) {
  constexpr std::size_t kUsual = 64, kFewest = 8;
  const auto processes = static_cast<std::size_t>(std::max(grid.Size() - 1, 1));
  const std::size_t least = groupings > kFewest ? kFewest : kUsual;
  return (least + processes - 1) / processes * processes;
}

namespace {

// Protocol: each process first receives a list of its messages from each other process. Short messages are
// part of the list, behind their headers; long ones follow separately.
struct MessageHeader {
  std::uint64_t partition, length;

  // Sender and receiver both derive this from the length, so the header needs no flag: 16,383
  // bytes are short, 16,384 are long.
  bool IsShort() const { return length < 16 << 10; }
};
// Size of the messages to one process: short ones are sent within the list, long ones separately.
struct MessageBytes {
  std::uint64_t ofList = 0, ofLongMessages = 0;  // in bytes
};

PartitionExchange::Bytes BytesOf(const PartitionExchange::PartitionMessage& message) {
  return message.lent.empty() ? message.bytes : message.lent;
}
MessageHeader HeadOf(const PartitionExchange::PartitionMessage& message) {
  return {message.partition, BytesOf(message).size()};
}

// Must agree with what WriteLists writes, because receivers allocate their memory by these sums. A
// long message still has its header in the list.
MessageBytes SizeOf(std::span<const PartitionExchange::PartitionMessage> messages) {
  MessageBytes size;
  for (const PartitionExchange::PartitionMessage& message : messages) {
    const MessageHeader head = HeadOf(message);
    size.ofList += sizeof head;
    (head.IsShort() ? size.ofList : size.ofLongMessages) += head.length;
  }
  return size;
}

// Arguments of Communicator::AllToAll for any number of messages to or from each process.
template <typename Buffer>
class MessageBuffers {
 public:
  explicit MessageBuffers(std::size_t members) : all(members), counts(members) {}
  // Places the buffers in rounds of one per member: with 3 members, the second buffer for member 1
  // gets index 1 * 3 + 1 = 4, and `all` grows to 6. Unused places keep empty buffers. Both sides
  // must add the messages of a pair in the same order, so that their places match.
  void Add(std::size_t member, Buffer buffer) {
    const std::size_t first = counts[member]++ * counts.size();
    all.resize(std::max(all.size(), first + counts.size()));
    all[first + member] = buffer;
  }

  std::vector<Buffer> all;

 private:
  std::vector<std::size_t> counts;
};

// The steps of PartitionExchange::Exchange.
class ExchangeRun {
 public:
  ExchangeRun(Communicator& itsGrid, PartitionExchange& itsExchange) : grid(itsGrid), exchange(itsExchange) {}

  Status Run(std::size_t partitions, RowMemory& memory) {
    ExchangeSizes();
    // Agreeing before each further round keeps a process that fails, such as for lack of memory,
    // from leaving the others waiting in AllToAll.
    RETURN_IF_FAILED(Agreed(grid, [&] { return WriteLists(), AllocateMemory(memory), Status(); }));
    grid.AllToAll(std::vector<Communicator::Bytes>(lists.begin(), lists.end()), listsIn);
    RETURN_IF_FAILED(Agreed(grid, [&] { return ReadLists(partitions); }));
    grid.AllToAll(longOut.all, longIn.all);
    for (std::size_t i = 0; i < members; ++i) {
      // Long messages are sent from their original location, so they can be freed only now. Those
      // to this process must stay, since `in` refers to them.
      if (i != own) FreeMemory(exchange.out[i]);
    }
    return {};
  }

 private:
  void ExchangeSizes() {
    std::vector<Communicator::Bytes> out;
    std::vector<Communicator::Room> in;
    for (std::size_t i = 0; i < members; ++i) {
      // The own entry remains zero, so no memory is allocated for messages that aren't sent.
      if (i != own) sent[i] = SizeOf(exchange.out[i]);
      out.push_back(std::as_bytes(std::span(&sent[i], 1)));
      in.push_back(std::as_writable_bytes(std::span(&received[i], 1)));
    }
    grid.AllToAll(out, in);
  }

  void WriteLists() {
    for (std::size_t i = 0; i < members; ++i) {
      if (i == own) continue;
      ReserveMemory(lists[i], sent[i].ofList);
      const auto write = [&](PartitionExchange::Bytes bytes) {
        lists[i].insert(lists[i].end(), bytes.begin(), bytes.end());
      };
      for (const PartitionExchange::PartitionMessage& message : exchange.out[i]) {
        const MessageHeader head = HeadOf(message);
        const PartitionExchange::Bytes bytes = BytesOf(message);
        write(std::as_bytes(std::span(&head, 1)));
        // Only a reference is kept for a long message, so `out` must not change until the last
        // round.
        head.IsShort() ? write(bytes) : longOut.Add(i, bytes);
      }
    }
  }

  void AllocateMemory(RowMemory& memory) {
    constexpr std::size_t kMinBytesToCheck = std::size_t{1} << 20;
    std::size_t bytes = 0;
    for (const MessageBytes& size : received) bytes += size.ofList + size.ofLongMessages;
    if (bytes >= kMinBytesToCheck) CheckInterruption(bytes);
    memory = RowMemory(bytes);
    free = {memory.data(), bytes};
    // The lists come first, in the order of the senders; what remains in `free` is exactly the
    // room for all long messages.
    for (const MessageBytes& size : received) listsIn.push_back(AllocatePart(size.ofList));
  }
  // Cuts a part off the front of `free`. The caller ensures that enough is left.
  Communicator::Room AllocatePart(std::size_t bytes) {
    return std::exchange(free, free.subspan(bytes)).first(bytes);
  }

  Status ReadLists(std::size_t partitions) {
    exchange.in.resize(partitions);
    for (std::size_t i = 0; i < members; ++i) {
      if (i != own) {
        RETURN_IF_FAILED(ReadList(i));
        continue;
      }
      // Handled in the turn of this rank, which keeps the messages of a partition in the order of
      // the senders.
      for (const PartitionExchange::PartitionMessage& message : exchange.out[own])
        exchange.in.at(message.partition).push_back(BytesOf(message));
    }
    return {};
  }
  Status ReadList(std::size_t sender) {
    for (PartitionExchange::Bytes rest = listsIn[sender]; !rest.empty();) {
      MessageHeader head;
      // The order of the checks matters: `head` is valid only once TakeValue has succeeded, and
      // `rest` then begins behind the header. A long message is limited by the unused memory
      // instead of the list.
      const bool isWhole = TakeValue(rest, head) && head.partition < exchange.in.size() &&
                           head.length <= (head.IsShort() ? rest.size() : free.size());
      if (!isWhole) return ZOLT_E_INVALID_OPTION;
      if (head.IsShort()) {
        exchange.in[head.partition].push_back(TakeBytes(rest, head.length));
        continue;
      }
      const Communicator::Room memory = AllocatePart(head.length);
      longIn.Add(sender, memory);
      // The memory is still unfilled here; its bytes arrive in the last round.
      exchange.in[head.partition].push_back(memory);
    }
    return {};
  }

  Communicator& grid;
  PartitionExchange& exchange;
  const std::size_t members = static_cast<std::size_t>(grid.Size());
  const std::size_t own = static_cast<std::size_t>(grid.Rank());
  std::vector<MessageBytes> sent = std::vector<MessageBytes>(members), received = sent;
  std::vector<AreaVector<std::byte>> lists{members};
  std::vector<Communicator::Room> listsIn;
  MessageBuffers<Communicator::Bytes> longOut{members};
  MessageBuffers<Communicator::Room> longIn{members};
  Communicator::Room free;  // memory for further messages
};

}  // namespace

void PartitionExchange::Lend(std::size_t owner, std::size_t partition, const BufferedRows& rows) {
  // Each contiguous piece of the rows becomes a message of its own, so a partition may have
  // several from one sender.
  rows.ForEach([&](const char* first, std::size_t bytes) {
    if (bytes > 0) out[owner].push_back({partition, {}, std::as_bytes(std::span(first, bytes))});
  });
}

Status PartitionExchange::Exchange(Communicator& grid, std::size_t partitions) {
  return ExchangeRun(grid, *this).Run(partitions, received);
}

}  // namespace zolt
