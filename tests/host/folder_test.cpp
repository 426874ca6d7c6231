/*
 * Checks that paths can't lead out of a folder and that a new file appears under its name at the
 * commit, not before. The fixture builds a fresh tree whose links point outside the folder under
 * test. Files go through Create, WriteAt and Commit; until then their bytes sit in a hidden
 * neighbour, .new.part for new. Several tests plant or delete such neighbours to play killed or
 * competing processes. A NewFile dropped without a commit must take its part file with it.
 */
#include "host/api/folder.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <thread>
#include <vector>

namespace zolt {
namespace {

namespace fs = std::filesystem;

class Folders : public testing::Test {
 protected:
  Folders() {
    fs::create_directories(root / "inside" / "deep");
    fs::create_directories(root / "outside");
    std::ofstream(root / "outside" / "secret") << "secret";
    std::ofstream(root / "inside" / "old") << "old";
    fs::create_symlink(root / "outside", root / "inside" / "link");
    fs::create_symlink(root / "outside" / "secret", root / "inside" / "linkedFile");
    fs::create_symlink("/dev", root / "inside" / "deep" / "devices");
  }
  // remove_all deletes symbolic links without following them, so the real /dev stays untouched.
  ~Folders() override { fs::remove_all(root); }

  // A failed step returns early and destroys the uncommitted NewFile, which discards the partial
  // file.
  Status Write(const std::string& file, std::string_view text, Folder::Existing existing) {
    NewFile made;
    RETURN_IF_FAILED(folder.Create(file, existing, 0, made));
    RETURN_IF_FAILED(made.File().WriteAt(0, std::as_bytes(std::span(text))));
    return made.Commit();
  }
  // A path that can't be opened yields an empty text: reading no bytes must succeed even then.
  std::string Read(const std::string& file) const {
    const Descriptor opened = folder.Open(file);
    std::string text(opened ? static_cast<std::size_t>(opened.Size()) : 0, '\0');
    EXPECT_TRUE(opened.ReadAt(0, std::as_writable_bytes(std::span(text))).Ok());
    return text;
  }
  std::size_t Entries() const {
    const fs::recursive_directory_iterator all(root);
    return static_cast<std::size_t>(std::distance(fs::begin(all), fs::end(all)));
  }

  const fs::path root = testing::TempDir() + "folder_" + std::to_string(getpid());
  // Members are initialized in order of declaration, so root must stay above. Both come before the
  // constructor's body, which creates the directory.
  const Folder folder{root / "inside"};
};

TEST_F(Folders, RefusePathsThatLeaveThem) {
  const std::size_t before = Entries();
  for (const char* path : {"../outside/secret", "deep/../../outside/secret", "link/secret", "linkedFile",
                           "deep/devices/null", "..", ".", "/", "", "deep", "old/x"}) {
    EXPECT_FALSE(folder.Open(path)) << path;
    EXPECT_EQ(Write(path, "x", Folder::Existing::Replace), ZOLT_E_FILE_EXISTS) << path;
  }
  EXPECT_EQ(Entries(), before);
  EXPECT_EQ(Read("/deep//..x/../old").size(), 0u);
  EXPECT_EQ(Read("//./old"), "old");
}

TEST_F(Folders, KeepTheOldFileUntilTheNewOneIsComplete) {
  EXPECT_EQ(Write("old", "new", Folder::Existing::Refuse), ZOLT_E_FILE_EXISTS);
  {
    NewFile made, joined, other;
    ASSERT_TRUE(folder.Create("old", Folder::Existing::Replace, 0640, made).Ok());
    // Join gives a second writer for the same unfinished file: made writes bytes 0 and 1, joined
    // bytes 2 and 3, and one commit publishes "abcd".
    ASSERT_TRUE(folder.Join("old", joined).Ok());
    // Created concurrently.
    EXPECT_EQ(folder.Create("old", Folder::Existing::Replace, 0, other), ZOLT_E_FILE_EXISTS);
    ASSERT_TRUE(made.File().WriteAt(0, std::as_bytes(std::span("ab", 2))).Ok());
    ASSERT_TRUE(joined.File().WriteAt(2, std::as_bytes(std::span("cd", 2))).Ok());
    EXPECT_EQ(Read("old"), "old");
    ASSERT_TRUE(made.Commit().Ok());
  }
  EXPECT_EQ(Read("old"), "abcd");
  struct stat found;
  ASSERT_EQ(stat((root / "inside" / "old").c_str(), &found), 0);
  EXPECT_EQ(found.st_mode & 0777, 0640u);

  NewFile late;
  ASSERT_TRUE(folder.Create("taken", Folder::Existing::Refuse, 0, late).Ok());
  std::ofstream(root / "inside" / "taken") << "by somebody else";
  EXPECT_EQ(late.Commit(), ZOLT_E_FILE_EXISTS);
  EXPECT_EQ(Read("taken"), "by somebody else");
  late = NewFile();

  // Machines that don't share their file locks.
  NewFile other;
  ASSERT_TRUE(folder.Create("shared", Folder::Existing::Replace, 0, other).Ok());
  // The name now belongs to a different file than the one that other holds open. A commit would
  // publish the stranger's half-written bytes, so it must fail and leave them alone.
  fs::remove(root / "inside" / ".shared.part");
  std::ofstream(root / "inside" / ".shared.part") << "not yet whole";
  EXPECT_TRUE(other.Commit().Failed());
  other = NewFile();
  EXPECT_FALSE(fs::exists(root / "inside" / "shared"));
  EXPECT_TRUE(fs::remove(root / "inside" / ".shared.part"));

  const std::size_t before = Entries();
  NewFile abandoned;
  ASSERT_TRUE(folder.Create("old", Folder::Existing::Replace, 0, abandoned).Ok());
  abandoned = NewFile();
  EXPECT_EQ(Read("old"), "abcd");
  EXPECT_EQ(Entries(), before);
  // A process was killed while another one of its grid still writes.
  std::ofstream left(root / "inside" / ".new.part");
  left << "left" << std::flush;
  // The stale part file must not be reused: its stream is still open, and "over" would end up in
  // the committed file.
  EXPECT_TRUE(Write("new", "new", Folder::Existing::Refuse).Ok());
  left << "over" << std::flush;
  EXPECT_EQ(Read("new"), "new");
  EXPECT_EQ(Entries(), before + 1);
}

TEST_F(Folders, LoseWhatKilledProcessesHaveLeft) {
  // Creating others.csv clears away the remains of left.ulbhdat in the same folder. film, which
  // has no extension, stays, as does the file in the subfolder.
  const fs::path left = root / "inside" / ".left.ulbhdat.part", foreign = root / "inside" / ".film.part",
                 elsewhere = root / "inside" / "deep" / ".left.csv.part";
  for (const fs::path& file : {left, foreign, elsewhere}) std::ofstream(file) << "incomplete";
  NewFile others;
  ASSERT_TRUE(folder.Create("others.csv", Folder::Existing::Refuse, 0, others).Ok());
  EXPECT_FALSE(fs::exists(left));
  // This creation looks for remains too and must spare the part file that others still has open.
  EXPECT_TRUE(Write("new.zolt", "new", Folder::Existing::Refuse).Ok());
  EXPECT_TRUE(others.Commit().Ok());
  EXPECT_TRUE(fs::exists(foreign));
  EXPECT_TRUE(fs::exists(elsewhere));
}

// While a file is created, other processes look for remaining ones.
// Another user who has opened a file before its permissions are set could read all that is written later.
TEST_F(Folders, CreatePrivateFilesWithoutOtherPermissions) {
  std::atomic<mode_t> seen = 0;
  const std::jthread observer([&](const std::stop_token& end) {
    const fs::path part = root / "inside" / ".new.part";
    while (!end.stop_requested()) {
      struct stat found {};
      // Combining the modes keeps each permission bit ever seen, so one glimpse of a wider mode
      // fails the test.
      if (stat(part.c_str(), &found) == 0) seen |= found.st_mode & 0777;
    }
  });
  // Goes on beyond 1000 rounds until the observer has caught the file at least once.
  for (int i = 0; i < 1000 || seen == 0; ++i) {
    NewFile made;
    ASSERT_TRUE(folder.Create("new", Folder::Existing::Refuse, 0600, made).Ok());
  }
  EXPECT_EQ(seen, 0600u);
}

TEST_F(Folders, CreateFilesAtTheSameTime) {
  std::vector<std::jthread> writers;
  for (const char name : {'a', 'b', 'c', 'd'}) {
    // Each Create looks for remains in the folder, so the threads keep meeting each other's
    // unfinished files, which are dropped after each round.
    writers.emplace_back([this, name] {
      for (int i = 0; i < 1000; ++i) {
        NewFile made;
        ASSERT_TRUE(folder.Create(std::string(1, name) + ".csv", Folder::Existing::Replace, 0, made).Ok());
      }
    });
  }
}

// A folder with space for two files must never be full.
TEST_F(Folders, FreeReplacedFilesBeforeTheNextOneIsCreated) {
  // A deleted file takes up space while a descriptor is open. Linux shows such a descriptor as a
  // link ending in " (deleted)".
  const auto countDeleted = [&] {
    int count = 0;
    for (const auto& descriptor : fs::directory_iterator("/proc/self/fd")) {
      std::error_code isClosed;  // may have been closed meanwhile, like that of this directory
      const std::string path = fs::read_symlink(descriptor, isClosed);
      count += path.starts_with(root.string()) && path.ends_with(" (deleted)");
    }
    return count;
  };
  for (int i = 0; i < 100; ++i) {
    ASSERT_TRUE(Write("old", "new", Folder::Existing::Replace).Ok());
    NewFile next;
    ASSERT_TRUE(folder.Create("old", Folder::Existing::Replace, 0, next).Ok());
    ASSERT_EQ(countDeleted(), 0) << i;
  }
}

TEST(Descriptors, ReportFullDisks) {
  const Descriptor full(open("/dev/full", O_RDWR));
  EXPECT_EQ(full.WriteAt(0, std::as_bytes(std::span("x"))), kDiskFull);
  EXPECT_EQ(OpenFile("/dev/null").WriteAt(0, std::as_bytes(std::span("x"))), QJ_E_SERVICE_MISSING);
}

}  // namespace
}  // namespace zolt
