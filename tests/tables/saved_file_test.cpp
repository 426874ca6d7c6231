/*
 * Writes small tables in the block format, damages the files in many ways and checks that reading
 * them fails or still gives the right rows. The fixture prepares 300 rows, Write() stores them as
 * three blocks in one of four forms, and Read() collects the rows block by block, once with and
 * once without holding the file. Tests change the file in between, so they call Write() anew for
 * each form. The tests at the end cover the cipher and the passwords from which keys are made, and
 * need no table.
 */
#include "tables/saved/saved_file.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <array>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <numeric>

#include "tables/columns/row_layout.h"
#include "tables/saved/block_file.h"
#include "tables/saved/block_rows.h"
#include "tables/saved/block_writer.h"
#include "tables/saved/passwords.h"

namespace zolt {
namespace {

// Joins the blocks in their order. Only the first `bytes` bytes of a block are rows, so its stored
// memory may be larger.
std::vector<std::byte> RowsOf(const TableFile& file) {
  std::vector<std::byte> rows;
  for (const TableFile::Place& place : file.Blocks()) {
    const std::byte* const first = place.block->stored.data();
    rows.insert(rows.end(), first, first + place.block->bytes);
  }
  return rows;
}

Secret Key(std::string_view text) { return Secret(std::as_bytes(std::span(text))); }

// Holds the rows that a file must give back, along with their layout and the key. The path
// contains the process ID, so that test programs running at the same time don't overwrite each
// other's file. The destructor removes it.
class SavedFiles : public testing::Test {
 protected:
  SavedFiles() {
    layout.AddNumVar(U"n");
    layout.AddChrVar(U"text", 5);
    RowWriter writer(layout);
    for (int row = 0; row < kRows; ++row) writer.Add(row / 3.0).Add(std::to_string(row % 17));
    rows = writer.Take();
  }
  ~SavedFiles() override { std::filesystem::remove(path); }

  // Other writers store no checksums.
  enum class Writer { Ours, Other };

  // Writes three blocks of the smallest size.
  void Write(std::uint32_t flags, Writer by = Writer::Ours) {
    const Descriptor file(open(path.c_str(), O_RDWR | O_CREAT | O_TRUNC, 0600));
    StoredTable table{
        .flags = flags, .recordLength = layout.RowLength(), .blockSize = 4096, .label = U"Table"};
    for (const qjVar& column : *layout.Columns()) table.columns.AddVar(column);
    // The callback below adds 4096 before it returns, so the blocks are placed at 0, 4096 and
    // 8192.
    std::int64_t place = -4096;
    BlockFileWriter blocks(table, file);
    BlockWriter writer(
        table, {.headerLength = blocks.HeaderLength(),
                .secret = key,
                .nextPlace = [&] { return place += 4096; },
                .newSalt = [&] { return MakeSalt(key, {}); },
                .put = [&](const BlockWriter::Finished& block) { return blocks.Put(block); },
                .write = [&](std::int64_t block, std::size_t offset,
                             std::span<const std::byte> some) { return blocks.Write(block, offset, some); }});
    // 300 rows can be divided by 3 and by 6, so neither the thirds nor their halves split a row.
    const std::size_t third = rows.size() / 3;
    for (std::size_t turn = 0; turn < 3; ++turn) {
      const std::span some = std::span<const std::byte>(rows).subspan(turn * third, third);
      // A plain chunk refers to the fixture's rows without a copy; they outlive the writer.
      BlockWriter::Rows added{.chunks = {{some, kRows / 3}}, .together = 4096};
      if (table.Has(BlockHead::kCompressed)) {
        // A compressed block gets two chunks of 50 rows, which replace the plain one. Each is
        // written into its own half of a buffer that has room for the worst case. The buffer moves
        // into the writer together with the chunks that point into it.
        const std::size_t half = third / 2, room = ChunkBound(half);
        added.memory = std::make_unique<std::byte[]>(2 * room);
        added.chunks.clear();
        for (const std::size_t i : {0, 1}) {
          const std::span target(added.memory.get() + i * room, room);
          added.chunks.push_back({WriteChunk(some.subspan(i * half, half), target), kRows / 6});
        }
      }
      ASSERT_TRUE(writer.Add(turn, std::move(added)).Ok());
    }
    ASSERT_TRUE(writer.Finish().Ok());
    ASSERT_TRUE(blocks.Finish(kRows, 3).Ok());
    // Clears the header fields from allRows up to labelLength in all three blocks. This must come
    // after Finish(), so that nothing fills them in again.
    constexpr std::array<std::byte, offsetof(BlockHead, labelLength) - offsetof(BlockHead, allRows)> kNone{};
    for (int block = 0; by == Writer::Other && block < 3; ++block) {
      ASSERT_TRUE(file.WriteAt(block * 4096 + offsetof(BlockHead, allRows), kNone).Ok());
    }
  }

  // Reads the file into memory and as a mapped file, and checks that both have the same result.
  Status Read(const Secret& secret, std::vector<std::byte>& found) const {
    // Both results must agree even on failure, including the rows of blocks that were read before
    // the failing one.
    std::vector<std::byte> held;
    const Status status = Read(secret, false, found), statusOfHeld = Read(secret, true, held);
    EXPECT_EQ(status, statusOfHeld);
    EXPECT_EQ(found, held);
    return status;
  }
  Status Read(const Secret& secret, bool hold, std::vector<std::byte>& found) const {
    SavedFile file;
    // A failure leaves no rows of an earlier call behind, which tests rely on when they check what
    // a failed read has found.
    found.clear();
    RETURN_IF_FAILED(file.Open(OpenFile(path)));
    RETURN_IF_FAILED(file.CheckSecret(secret));
    if (hold) file.Hold(0, file.BlockCount(), {.percent = 100});
    for (std::size_t block = 0; block < file.BlockCount(); ++block) {
      TableFile some(file.Table().recordLength, {.percent = 100});
      std::vector<StoredChunk> chunks;
      RETURN_IF_FAILED(file.FindChunks(block, secret, Sums::Check, some.Limit(), chunks));
      RETURN_IF_FAILED(ReadChunks(chunks, some));
      for (const TableFile::Place& place : some.Blocks()) {
        // Only plain rows can be used directly from the mapped file. Compressed or encrypted ones
        // need memory of their own for the result. The flag kReplaced doesn't affect how rows are
        // stored, so it is masked out.
        EXPECT_EQ(place.block->stored.IsMapped(), hold && !(file.Table().flags & ~BlockHead::kReplaced));
      }
      std::ranges::copy(RowsOf(some), std::back_inserter(found));
    }
    return {};
  }

  // Inverts the lowest bit, the highest bit or all bits of a byte, depending on its place: byte 4
  // gets 0x80, as 4 % 3 = 1. A second call for the same place restores the byte, since XOR undoes
  // itself.
  void Change(std::int64_t place) const {
    const std::byte changes[] = {std::byte{1}, std::byte{0x80}, std::byte{0xFF}};
    const Descriptor file(open(path.c_str(), O_RDWR));
    std::byte byte;
    ASSERT_TRUE(file.ReadAt(place, std::span(&byte, 1)).Ok());
    byte ^= changes[place % 3];
    ASSERT_TRUE(file.WriteAt(place, std::span(&byte, 1)).Ok());
  }

  static constexpr int kRows = 300;
  static constexpr std::uint32_t kForms[] = {0, BlockHead::kCompressed, BlockHead::kEncrypted,
                                             BlockHead::kCompressed | BlockHead::kEncrypted};
  const std::string path = "/dev/shm/zolt_saved_" + std::to_string(getpid());
  const Secret key = Key("key");
  RowLayout layout;
  std::vector<std::byte> rows;
};

TEST_F(SavedFiles, AreRefusedWhenTruncated) {
  for (const std::uint32_t form : kForms) {
    for (const Writer writer : {Writer::Ours, Writer::Other}) {
      Write(form, writer);
      std::vector<std::byte> found;
      ASSERT_TRUE(Read(key, found).Ok());
      EXPECT_EQ(found, rows);
      std::vector<std::size_t> readable;
      // The size only falls, since truncate() would fill a longer file with zeros instead of
      // bringing back what was cut off.
      for (std::int64_t size = OpenFile(path).Size() - 1; size >= 0; --size) {
        ASSERT_EQ(truncate(path.c_str(), size), 0);
        if (Read(key, found).Ok()) readable.push_back(found.size());
      }
      // Unless the header has the number of blocks, some truncated files look like a shorter table.
      std::vector<std::size_t> expected;
      // Without the number of blocks, a file that is cut after the second block looks like a table
      // of 200 rows, and after the first like one of 100.
      if (writer == Writer::Other) expected = {rows.size() / 3 * 2, rows.size() / 3};
      EXPECT_EQ(readable, expected) << form;
    }
  }
}

TEST_F(SavedFiles, AreRefusedWhenAnyByteHasChanged) {
  for (const std::uint32_t form : kForms) {
    Write(form);
    std::vector<std::byte> found;
    for (std::int64_t place = 0; place < OpenFile(path).Size(); ++place) {
      Change(place);
      ASSERT_TRUE(Read(key, found).Failed()) << form << " at " << place;
      Change(place);  // restores the byte
    }
    // Shows that the changes were undone, so each failure above came from a single byte.
    EXPECT_TRUE(Read(key, found).Ok());
  }
}

TEST_F(SavedFiles, AreRefusedWhenBlocksAreSwapped) {
  for (const std::uint32_t form : kForms) {
    Write(form);
    std::vector<std::byte> second(4096), found;
    ASSERT_TRUE(OpenFile(path).ReadAt(4096, second).Ok());
    // The second block replaces the third, at 2 * 4096 = 8192. It is intact in itself and merely
    // in the wrong place.
    ASSERT_TRUE(Descriptor(open(path.c_str(), O_WRONLY)).WriteAt(8192, second).Ok());
    EXPECT_EQ(Read(key, found), ZOLT_E_FILE_DAMAGED);
  }
}

// Files of other writers have no checksums. In plain rows a changed value then can't be detected. Every other
// change is detected or has no effect.
TEST_F(SavedFiles, OfOtherWritersAreReadSafelyWhenDamaged) {
  for (const std::uint32_t form : kForms) {
    Write(form, Writer::Other);
    std::vector<std::byte> found;
    for (std::int64_t place = 0; place < OpenFile(path).Size(); ++place) {
      Change(place);
      if (Read(key, found).Ok()) {
        ASSERT_EQ(found.size(), rows.size()) << form << " at " << place;
        // Plain rows may differ in a value but not in number. The other forms must give the exact
        // rows or fail.
        ASSERT_TRUE(form == 0 || found == rows) << form << " at " << place;
      }
      Change(place);
    }
  }
}

// A header ends with a few padding bytes, which other writers don't clear.
TEST_F(SavedFiles, CanHaveAnyPaddingInHeaders) {
  // Changes the last filler byte in the header of the second block. An encryption record of
  // `record` bytes ends the header if there is one, so the filler lies just before it. The byte
  // must be zero at first, which shows that the computed place doesn't hit a used field.
  const auto changeFiller = [&](std::size_t record) {
    const Descriptor file(open(path.c_str(), O_RDWR));
    BlockHead head;
    ASSERT_TRUE(file.ReadAt(0, std::as_writable_bytes(std::span(&head, 1))).Ok());
    const auto ofSecond = static_cast<std::int64_t>(head.blockSize + head.headerLength - record) - 1;
    std::byte filler{1};
    ASSERT_TRUE(file.ReadAt(ofSecond, std::span(&filler, 1)).Ok());
    ASSERT_EQ(filler, std::byte{});
    filler = std::byte{0xFF};
    ASSERT_TRUE(file.WriteAt(ofSecond, std::span(&filler, 1)).Ok());
  };
  for (const std::uint32_t form : kForms) {
    Write(form, Writer::Other);
    changeFiller(form & BlockHead::kEncrypted ? sizeof(EncryptionRecord) : 0);
    std::vector<std::byte> found;
    EXPECT_TRUE(Read(key, found).Ok()) << form;
    EXPECT_EQ(found, rows) << form;
  }
}

// In Hadoop each block is a file of its own, with a shorter header and possibly other data after the rows.
TEST_F(SavedFiles, CanBeReadFromHadoop) {
  for (const std::uint32_t form : kForms) {
    Write(form);
    std::vector<std::byte> block(4096);
    const Descriptor file(open(path.c_str(), O_RDWR));
    ASSERT_TRUE(file.ReadAt(0, block).Ok());
    const BlockHead head = [&] {
      BlockHead first;
      std::memcpy(&first, block.data(), sizeof first);
      return first;
    }();
    const bool isEncrypted = form & BlockHead::kEncrypted;
    // The first byte after the data of the first block. The used bytes include the header unless
    // the block is encrypted.
    const auto end =
        static_cast<std::int64_t>(isEncrypted ? head.headerLength + head.usedBytes : head.usedBytes);
    // Opens the file anew on each call, so it sees the latest change. The two blocks that follow
    // in the file serve as the other data after the rows, and must be ignored.
    const auto read = [&](std::vector<std::byte>& found) -> Status {
      BlockFile some;
      RETURN_IF_FAILED(some.Open(OpenFile(path)));
      RETURN_IF_FAILED(some.CheckSecret(key));
      TableFile target(some.RecordLength(), {.percent = 100});
      std::vector<StoredChunk> chunks;
      RETURN_IF_FAILED(some.FindChunks(key, Sums::Check, target.Limit(), chunks));
      RETURN_IF_FAILED(ReadChunks(chunks, target));
      found = RowsOf(target);
      return {};
    };
    std::vector<std::byte> found;
    ASSERT_TRUE(read(found).Ok());
    EXPECT_TRUE(std::ranges::equal(found, std::span(rows).first(rows.size() / 3)));
    for (const std::byte& magicByte : std::span(block).first(sizeof head.magic)) {
      // The block was read from the start of the file, so an index in it is also a place in the
      // file. It keeps the original bytes, from which each magic byte is restored.
      const std::int64_t place = &magicByte - block.data();
      const std::byte other = ~magicByte;
      ASSERT_TRUE(file.WriteAt(place, std::span(&other, 1)).Ok());
      // A damaged magic byte must not make the file look like rows without a header.
      EXPECT_TRUE(HasHeader(OpenFile(path), layout.Columns()->size()));
      EXPECT_TRUE(read(found).Failed());
      ASSERT_TRUE(file.WriteAt(place, std::span(&magicByte, 1)).Ok());
    }
    ASSERT_TRUE(read(found).Ok());
    // The first step also cuts off the other two blocks. From there on, each size lacks at least
    // one byte of the data.
    for (std::int64_t size = end - 1; size >= 0; --size) {
      ASSERT_EQ(truncate(path.c_str(), size), 0);
      ASSERT_TRUE(read(found).Failed()) << form << ", " << size << " of " << end;
    }
  }
}

TEST_F(SavedFiles, CanBeReadWithTheirKeyOnly) {
  Write(BlockHead::kEncrypted);
  std::vector<std::byte> found;
  EXPECT_EQ(Read(Secret(), found), ZOLT_E_CRYPT_KEY_MISSING);
  // A single wrong key could be refused by luck. If only the padding of decrypted data were
  // checked, about 1 in 256 wrong keys would pass, or some 39 of these.
  for (int other = 0; other < 10'000; ++other) {
    ASSERT_EQ(Read(Key(std::to_string(other)), found), ZOLT_E_CRYPT_WRONG_KEY);
    ASSERT_TRUE(found.empty());
  }
}

TEST(Cipher, UsesAesWithAKeyDerivedByHkdf) {
  // Computed with the openssl program: HKDF-SHA-256 of "key" and the salt, with "rows of a table" as info,
  // yields the key and the initialization vector of AES-256-CBC.
  Salt salt;
  for (std::size_t i = 0; i < salt.size(); ++i) salt[i] = static_cast<std::byte>(i);
  // Two whole AES blocks, as the data is encrypted in place and keeps its length.
  std::string data(32, 'a');
  ASSERT_TRUE(Encrypt(Key("key"), salt, std::as_writable_bytes(std::span(data))).Ok());
  std::string hex;
  // Must be unsigned: a negative char would give a negative index into the digits.
  for (const unsigned char byte : data) {
    hex += "0123456789abcdef"[byte >> 4];
    hex += "0123456789abcdef"[byte & 15];
  }
  EXPECT_EQ(hex, "c2aae33b7cc5142a85149469aa0f3bf83798e2de01998acd4133dbda030204a0");
  ASSERT_TRUE(Decrypt(Key("key"), salt, std::as_writable_bytes(std::span(data))).Ok());
  EXPECT_EQ(data, std::string(32, 'a'));
}

TEST(Passwords, MustBeValid) {
  const Secret derivation = Key("derivation");
  Secret key;
  EXPECT_EQ(convertPwdToBinary(Key(" "), Salt(), key), ZOLT_E_PASSWORD_EMPTY);
  EXPECT_EQ(convertPwdToBinary(Key(" \t"), derivation, key), ZOLT_E_PASSWORD_EMPTY);
  // The limit is 64 characters, which are still accepted below. Passwords of blanks alone count as
  // empty.
  EXPECT_EQ(convertPwdToBinary(Key(std::string(65, 'x')), derivation, key), ZOLT_E_PASSWORD_TOO_LONG);
  EXPECT_TRUE(convertPwdToBinary(Key(std::string(64, 'x')), derivation, key).Ok());
  EXPECT_EQ(key.View().size(), 64u);
}

TEST(Passwords, AreTheOnlyTextInTheirFile) {
  const std::string path = testing::TempDir() + "password_" + std::to_string(getpid());
  const struct {
    std::string content, password;
    Status status;
  } cases[] = {
      {"abc\n\n \n", "abc", {}},
      {"abc\r\n", "abc", {}},
      {"two words", "two words", {}},
      {"abc\nx", "", ZOLT_E_PASSWORD_FILE_LINES},
      {"", "", ZOLT_E_PASSWORD_EMPTY},
      {"\nabc", "", ZOLT_E_PASSWORD_EMPTY},
      {std::string(257, 'x'), "", ZOLT_E_PASSWORD_FILE_LINES},
  };
  // Trailing line ends and blank lines are ignored, while blanks within the password are kept. The
  // password must be on the first line: text after an empty first line doesn't count.
  for (const auto& [content, expected, status] : cases) {
    std::ofstream(path) << content;
    // Reading empties a pipe, so each case needs a new one. The content of at most 257 bytes fits
    // into its buffer, so write() doesn't wait for a reader. Closing the writing end lets the
    // reader find the end.
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const Descriptor pipeEnd(ends[0]);
    (void)!write(ends[1], content.data(), content.size());
    close(ends[1]);
    for (const std::string& source : {path, "/dev/fd/" + std::to_string(ends[0])}) {
      Secret password;
      EXPECT_EQ(getCryptPwdFromServerConfig(source, password), status) << content;
      const std::span found = password.View();
      EXPECT_EQ(std::string(reinterpret_cast<const char*>(found.data()), found.size()), expected) << source;
    }
  }
  std::remove(path.c_str());
  Secret password;
  // A missing file is no error but means that there is no password.
  EXPECT_TRUE(getCryptPwdFromServerConfig(path, password).Ok());
  EXPECT_TRUE(password.IsEmpty());
}

}  // namespace
}  // namespace zolt
