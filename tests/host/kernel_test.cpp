/*
 * Exercises the services of a host handle: memory pools, events, threads, journals, named values,
 * salts, modules and fault traps. GoogleTest builds a new fixture for each test, so a test starts
 * with a host of its own. The names declared with using are the same fixture class and only sort
 * the tests into suites. Events carry a status from a posting thread to a waiting one, and a
 * thread reports its end through such an event. The trap tests raise real faults and expect them
 * back as C++ exceptions.
 */
#include "host/api/kernel.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory_resource>
#include <random>
#include <regex>
#include <set>
#include <string>
#include <thread>

namespace zolt {
namespace {

class Kernel : public testing::Test {
 protected:
  std::unique_ptr<QJHandle> host = CreateHostHandle();
};

using Pools = Kernel;
using Events = Kernel;
using Threads = Kernel;
using Journals = Kernel;
using NamedValues = Kernel;
using Traps = Kernel;

TEST_F(Pools, BlocksKeepTheirContentAndAlignment) {
  const auto pool = host->CreatePool("test");
  // The fixed seed makes a failing sequence repeatable.
  std::mt19937 random(1);
  struct Block {
    unsigned char* data;
    std::size_t bytes, alignment;
    unsigned char fill;
  };
  for (int round = 0; round < 3; ++round) {
    std::vector<Block> blocks;
    std::size_t total = 0;
    for (int i = 0; i < 20000; ++i) {
      // About a third of the steps free a block, so the live set keeps growing and reaches several
      // thousand blocks per round.
      if (random() % 3 == 0 && !blocks.empty()) {
        // Moving the chosen block to the end lets pop_back remove it without shifting the others.
        std::swap(blocks[random() % blocks.size()], blocks.back());
        const Block gone = blocks.back();
        blocks.pop_back();
        // The content must be checked before deallocate, since the pool may reuse the memory
        // afterwards.
        for (std::size_t k = 0; k < gone.bytes; ++k) ASSERT_EQ(gone.data[k], gone.fill);
        pool->deallocate(gone.data, gone.bytes, gone.alignment);
        total -= gone.bytes;
        continue;
      }
      Block block;
      // Sizes are 0 to 299 bytes, but about one block in a thousand may have up to 2999999, so
      // small and large requests mix.
      block.bytes = random() % 1000 == 0 ? random() % 3000000 : random() % 300;
      // The remainder is taken before the shift, which gives alignments from 1 to 128.
      block.alignment = std::size_t{1} << random() % 8;
      block.fill = static_cast<unsigned char>(random());
      block.data = static_cast<unsigned char*>(pool->allocate(block.bytes, block.alignment));
      ASSERT_EQ(reinterpret_cast<std::uintptr_t>(block.data) % block.alignment, 0u);
      std::memset(block.data, block.fill, block.bytes);
      total += block.bytes;
      blocks.push_back(block);
    }
    for (const Block& block : blocks) {
      for (std::size_t k = 0; k < block.bytes; ++k) ASSERT_EQ(block.data[k], block.fill);
    }
    // The pool counts the bytes requested, without padding for alignment or size classes. The
    // surviving blocks are left to Reset, which must bring the count to 0.
    EXPECT_EQ(pool->BytesInUse(), total);
    pool->Reset();
    EXPECT_EQ(pool->BytesInUse(), 0u);
  }
}

TEST_F(Pools, ReuseMemoryAfterAResetAndOfFreedBlocks) {
  const auto pool = host->CreatePool("test");
  void* const first = pool->allocate(100);
  pool->Reset();
  EXPECT_EQ(pool->allocate(100), first);
  pool->deallocate(first, 100);
  EXPECT_EQ(pool->allocate(97), first);  // the same size class
  // Requests for no bytes still get distinct addresses while both blocks are live.
  EXPECT_NE(pool->allocate(0), pool->allocate(0));
}

TEST_F(Events, PostBeforeWaitIsNotLost) {
  const auto event = host->CreateEvent("test");
  EXPECT_EQ(event->Wait(Milliseconds(1)), QJ_E_WAIT_TIMEOUT);
  event->Post(ZOLT_E_TIMEOUT);
  EXPECT_EQ(event->Wait(), ZOLT_E_TIMEOUT);
  // Waiting doesn't consume the post: the event stays posted until Reset, after which a wait times
  // out again.
  EXPECT_TRUE(event->IsPosted());
  event->Reset();
  EXPECT_EQ(event->Wait(Milliseconds(1)), QJ_E_WAIT_TIMEOUT);
}

// Wait can return while the poster is still on its way out of Post. Destroying the event at that
// moment must be harmless, and the many rounds give this narrow overlap a chance to occur.
TEST_F(Events, MayBeDestroyedAfterTheWait) {
  for (int i = 0; i < 2000; ++i) {
    auto event = host->CreateEvent("test");
    const auto thread = host->CreateThread("poster", [&] {
      event->Post();
      return Status();
    });
    EXPECT_EQ(event->Wait(), ZOLT_OK);
    event.reset();
  }
}

TEST_F(Threads, ExitEventCarriesTheStatusOfTheBody) {
  const auto failing = host->CreateThread("failing", [] { return ZOLT_E_TIMEOUT; });
  // An exception for lack of memory doesn't leave the thread; it becomes the status of the exit
  // event.
  const auto withoutMemory = host->CreateThread("hungry", []() -> Status { throw std::bad_alloc(); });
  EXPECT_EQ(failing->Exited().Wait(), ZOLT_E_TIMEOUT);
  EXPECT_EQ(withoutMemory->Exited().Wait(), ZOLT_E_NO_MEMORY);

  // Objects captured by the body are destroyed before the exit event.
  auto held = std::make_shared<int>(1);
  // The weak pointer watches the integer without keeping it alive. Once held is moved into the
  // lambda, the body is the only owner, so expiry proves that the captures are gone.
  const std::weak_ptr<int> watched = held;
  const auto holding = host->CreateThread("holding", [kept = std::move(held)] { return Status(); });
  EXPECT_EQ(holding->Exited().Wait(), ZOLT_OK);
  EXPECT_TRUE(watched.expired());
}

TEST_F(Journals, KeepLinesWithTheirLevels) {
  const auto journal = host->CreateJournal("test");
  std::vector<Text> shown;
  journal->Attach([&](const JournalLine& line) { shown.push_back(line.text); });
  EXPECT_EQ(journal->Report(ZOLT_E_TABLE_NOT_FOUND, {U"CARS"}), ZOLT_E_TABLE_NOT_FOUND);
  // Report hands its status back even when it writes no line, so the five calls below and above
  // leave four lines.
  EXPECT_EQ(journal->Report(QJ_E_WAIT_TIMEOUT), QJ_E_WAIT_TIMEOUT);  // this status is never journaled
  // The prefix %1z sets the level to Error and %3z sets it to Note, whatever level was passed, and
  // both are cut from the text. %4z isn't such a prefix and stays in the text.
  journal->Message(StatusLevel::Plain, U"%1zbad");
  journal->Message(StatusLevel::Plain, U"%3znoted");
  journal->Message(StatusLevel::Plain, U"%4zplain");

  // Drain takes the lines out, which is why HasMessages is false at the end.
  const auto lines = journal->Drain();
  ASSERT_EQ(lines.size(), 4u);
  EXPECT_EQ(shown.size(), 4u);
  EXPECT_EQ(lines[0].level, StatusLevel::Error);
  EXPECT_NE(lines[0].text.find(U"CARS"), Text::npos);
  EXPECT_EQ(lines[1].level, StatusLevel::Error);
  EXPECT_EQ(lines[1].text, U"bad");
  EXPECT_EQ(lines[2].level, StatusLevel::Note);
  EXPECT_EQ(lines[3].text, U"%4zplain");
  EXPECT_FALSE(journal->HasMessages());
}

TEST_F(NamedValues, ReplaceOnlyTheirOwnType) {
  NamedValue value;
  EXPECT_EQ(host->GetNamedValue(U"limit", value), QJ_E_VALUE_NOT_FOUND);
  EXPECT_EQ(host->SetNamedValue(U"limit", std::int64_t{5}), ZOLT_OK);
  // A refused value leaves the old one in place: the number is still 5 afterwards.
  EXPECT_EQ(host->SetNamedValue(U"limit", 5.5), QJ_E_VALUE_TYPE);
  EXPECT_EQ(host->GetNamedValue(U"limit", value), ZOLT_OK);
  EXPECT_EQ(std::get<std::int64_t>(value), 5);
  // Text may replace a number, but a number can't replace text.
  EXPECT_EQ(host->SetNamedValue(U"limit", Text(U"five")), ZOLT_OK);
  EXPECT_EQ(host->SetNamedValue(U"limit", std::int64_t{5}), QJ_E_VALUE_TYPE);
  host->RemoveNamedValue(U"limit");
  EXPECT_FALSE(host->NamedValueExists(U"limit"));
}

TEST_F(NamedValues, HoldTheEnvironment) {
  setenv("ZOLT_TEST", "gr\xC3\xBC\xC3\x9F=e", 1);
  // The fixture's host was created before setenv, so a second host is made that starts with the
  // variable set. Its value is decoded from UTF-8 and keeps its own equals sign.
  const auto fresh = CreateHostHandle();
  NamedValue value;
  ASSERT_EQ(fresh->GetNamedValue(U"OSENV.ZOLT_TEST", value), ZOLT_OK);
  EXPECT_EQ(std::get<Text>(value), U"gr\u00FC\u00DF=e");
}

TEST_F(Kernel, SaltsDiffer) {
  std::set<std::array<std::byte, 16>> salts;
  for (int i = 0; i < 1000; ++i) salts.insert(host->NewSalt());
  // A set drops duplicates, so 1000 entries mean that no salt came twice.
  EXPECT_EQ(salts.size(), 1000u);
}

TEST_F(Kernel, LoadsModulesByFileName) {
  const auto journal = host->CreateJournal("test");
  // A failed load returns null and explains itself in the journal, which the caller may leave out.
  EXPECT_EQ(host->LoadLibrary(U"no-such-module.so", journal.get()), nullptr);
  EXPECT_TRUE(journal->HasMessages());
  const auto library = host->LoadLibrary(U"libm.so.6");
  ASSERT_NE(library, nullptr);
  EXPECT_NE(library->FindEntry("cos"), nullptr);
  EXPECT_EQ(library->FindEntry("no_such_entry"), nullptr);
}

// An unreadable address.
const volatile int* const kForbidden =
    static_cast<const int*>(mmap(nullptr, 4096, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));

// Uses up the stack. The volatile array of 256 integers takes about a kilobyte per call, and the
// addition after the inner call keeps it from becoming a jump that reuses the frame.
[[gnu::noinline]] int Recurse(volatile int* depth) {
  volatile int frame[256] = {*depth + 1};
  *depth = frame[0];
  return *depth < 0 ? 0 : Recurse(depth) + frame[0];
}

#ifndef __SANITIZE_THREAD__  // it doesn't support exceptions from signal handlers
TEST_F(Traps, ConvertFaultsToExceptionsOnEveryThread) {
  std::atomic<int> caught = 0;
  std::atomic<int> unwound = 0;
  // Counts destructor calls, to show that a fault unwinds the stack like an ordinary exception.
  struct Guard {
    std::atomic<int>& count;
    ~Guard() { ++count; }
  };
  std::vector<std::unique_ptr<QJThread>> threads;
  for (int t = 0; t < 8; ++t) {
    threads.push_back(host->CreateThread("faulty", [&] {
      for (int i = 0; i < 500; ++i) {
        try {
          host->Trap([&] {
            const Guard guard{unwound};
            // The inner trap's exception passes through the outer one, so each fault destroys two
            // guards. Eight threads with 500 faults each give 4000 caught and 8000 unwound.
            host->Trap([&] {
              const Guard inner{unwound};
              (void)*kForbidden;
            });
          });
        } catch (const Fault& fault) {
          caught += fault.kind == Fault::Kind::BadAddress;
        }
      }
      return Status();
    }));
  }
  // Destroying the threads waits for their bodies, so the counters are final when they are
  // compared.
  threads.clear();
  EXPECT_EQ(caught, 4000);
  EXPECT_EQ(unwound, 8000);
}

// It must keep a frame of its own, because the stack trace is searched for its name.
[[gnu::noinline]] int ReadForbidden() { return *kForbidden + 1; }

// Collects what a shell command prints. If popen fails, the pointer is null, pclose isn't called
// and the text is empty. The character is held as int so that EOF differs from byte 0xFF.
std::string OutputOf(const std::string& command) {
  const std::unique_ptr<FILE, int (*)(FILE*)> output(popen(command.c_str(), "r"), pclose);
  std::string text;
  for (int next; output && (next = fgetc(output.get())) != EOF;) text += static_cast<char>(next);
  return text;
}

TEST_F(Traps, ReportTheStackTraceOfFaultsOnce) {
  // Both faults run through this one lambda, so the second repeats the first and must print
  // nothing.
  const auto fail = [&] { EXPECT_THROW(host->Trap([] { ReadForbidden(); }), Fault); };
  testing::internal::CaptureStderr();
  fail();
  const std::string report = testing::internal::GetCapturedStderr();
  std::smatch frame;
  // The first frame must show the module's path, a plus sign and a hexadecimal offset. These two
  // groups go to addr2line, which needs debug information to name the source file.
  ASSERT_TRUE(
      std::regex_search(report, frame, std::regex(R"(at\n  (.+)\+(0x[0-9a-f]+) .*ReadForbidden\(\))")))
      << report;
  EXPECT_THAT(report, testing::HasSubstr("ReportTheStackTraceOfFaultsOnce"));  // the caller
  EXPECT_THAT(OutputOf("addr2line -e '" + frame.str(1) + "' " + frame.str(2)),
              testing::HasSubstr("kernel_test.cpp:"));

  testing::internal::CaptureStderr();
  fail();
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

#ifndef __SANITIZE_ADDRESS__  // it handles these faults itself
TEST_F(Traps, CatchDivisionByZeroAndStackOverflow) {
  // Being volatile, the divisor can't be folded at compile time. The faulting division stores
  // nothing, so the recursion below starts counting from 0.
  volatile int zero = 0;
  try {
    host->Trap([&] { zero = 1 / zero; });
    ADD_FAILURE();
  } catch (const Fault& fault) {
    EXPECT_EQ(fault.Code(), ZOLT_E_EXCEPTION_2);
  }
  EXPECT_THROW(host->Trap([&] { Recurse(&zero); }), Fault);
  // A second overflow on the same thread shows that the first one left the trap usable.
  EXPECT_THROW(host->Trap([&] { Recurse(&zero); }), Fault);
}

TEST_F(Traps, FaultsOutsideATrapEndTheProcess) {
  // In this style the child process runs the test binary anew instead of going on from a fork,
  // which suits a process that may have threads.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // A completed trap must not leave later faults caught.
  host->Trap([] {});
  EXPECT_EXIT((void)*kForbidden, testing::KilledBySignal(SIGSEGV), "");
  // A signal sent by raise isn't a fault of an instruction, so it ends the process even inside a
  // trap.
  EXPECT_EXIT(host->Trap([] { raise(SIGSEGV); }), testing::KilledBySignal(SIGSEGV), "");
}
#endif
#endif

}  // namespace
}  // namespace zolt
