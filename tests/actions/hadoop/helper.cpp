// Replaces the Hadoop helper program of an installation: simulates a Hadoop file system in a local folder.
//
//   hadoop_helper FOLDER
//
// FOLDER contains `blocks`, the disk of the only data node, and `names` with a list of blocks for each file.
// If there is a file `machines`, its lines name several data nodes, which store the blocks in turn. A file
// `refuse` contains the number of a command to refuse, `service` the port of the data node's service, and
// `remark` a message to print while working. The helper writes the parts that the last file was joined from
// to `parts`.
#include <unistd.h>

#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

namespace {

// Set once in main before the first command. The other functions append file names that begin with
// a slash.
std::string folder;

// A single read may return fewer bytes than requested, so the loop goes on until the count is
// reached. Take(0) returns an empty string without reading.
std::string Take(std::size_t bytes) {
  std::string data(bytes, '\0');
  for (std::size_t done = 0; done < bytes;) {
    const ssize_t got = read(STDIN_FILENO, data.data() + done, bytes - done);
    if (got <= 0) std::exit(0);  // the server has closed the connection
    done += static_cast<std::size_t>(got);
  }
  return data;
}

void Give(const std::string& data) {
  for (std::size_t done = 0; done < data.size();) {
    const ssize_t put = write(STDOUT_FILENO, data.data() + done, data.size() - done);
    if (put <= 0) std::exit(0);
    done += static_cast<std::size_t>(put);
  }
}

// The type of the argument decides how many bytes are sent, in the machine's own byte order.
// Callers therefore write std::int64_t{0} where eight bytes are due.
template <typename Integer>
std::string Bytes(Integer number) {
  return {reinterpret_cast<const char*>(&number), sizeof number};
}

template <typename Integer>
Integer Number(const std::string& bytes, std::size_t at = 0) {
  Integer number = 0;
  bytes.copy(reinterpret_cast<char*>(&number), sizeof number, at);
  return number;
}

std::int32_t TakeInt() { return Number<std::int32_t>(Take(4)); }
std::string TakeText() { return Take(static_cast<std::size_t>(TakeInt())); }
void GiveInt(std::int32_t number) { Give(Bytes(number)); }
// Puts a length of four bytes before the characters, so "part7" takes nine bytes. TakeText reads
// the same form.
std::string Text(const std::string& text) { return Bytes(static_cast<std::int32_t>(text.size())) + text; }
void GiveText(const std::string& text) { Give(Text(text)); }

// A missing file gives an empty string, so callers treat an absent optional file like an empty
// one.
std::string Content(const std::string& file) {
  std::ifstream stream(folder + file, std::ios::binary);
  return {std::istreambuf_iterator<char>(stream), {}};
}
std::vector<std::string> Lines(const std::string& file) {
  std::ifstream stream(folder + file);
  std::vector<std::string> lines;
  for (std::string line; std::getline(stream, line);) lines.push_back(line);
  return lines;
}
void Write(const std::string& file, const std::string& content) {
  std::ofstream(folder + file, std::ios::binary) << content;
}

// Callers go on with their command after either answer: -5 with a text is a remark here, not a
// refusal.
void Accept() {
  const std::string remark = Content("/remark");
  GiveInt(remark.empty() ? 0 : -5);
  if (!remark.empty()) GiveText(remark);
}

// Returns the path of a file's metadata.
std::string Place(std::string path) {
  // Flattens the path into one file name: "/a/b" becomes "/names/%a%b", so no subfolders are
  // needed.
  for (char& character : path) character = character == '/' ? '%' : character;
  return "/names/" + path;
}

// Rounds the size up to a multiple of unit and fills with zero bytes: with unit 8, 13 bytes become
// 16, and 16 stay 16.
std::string PadTo(std::string text, std::size_t unit) {
  text.resize((text.size() + unit - 1) / unit * unit);
  return text;
}

// The process number keeps the parts of helpers that run at the same time apart.
std::string PartName() { return "part" + std::to_string(getpid()); }

void EndPart(std::int32_t value) {
  GiveInt(0);
  GiveInt(0);
  GiveText(PartName());
  Give(Bytes(std::int64_t{0}));
  GiveInt(value);
}

// Column descriptions and lists are stored as received, without being interpreted.
std::string TakeColumns(std::int32_t count) {
  std::string taken;
  // Returns the last four bytes taken as a number, so it must be called with at least four. Only
  // passText uses the result, as the length of the text that follows.
  const auto pass = [&](std::size_t bytes) {
    taken += Take(bytes);
    return Number<std::int32_t>(taken, taken.size() - 4);
  };
  const auto passText = [&] {
    if (const std::int32_t length = pass(4)) taken += Take(static_cast<std::size_t>(length));
  };
  // A column named "n" without label and format takes 45 bytes: three lengths of 4, fixed fields
  // of 4, 16 and 12, and one character.
  for (; count > 0; --count) {
    passText();  // name
    pass(4);
    passText();  // label
    pass(16);
    passText();  // format
    pass(12);
  }
  return taken;
}
// Keeps the count in front of the entries, so an empty list is stored as four zero bytes.
std::string TakeList() {
  const std::int32_t count = TakeInt();
  std::string taken = Bytes(count);
  for (std::int32_t i = 0; i < count; ++i) {
    taken += Take(4);
    taken += Text(TakeText());
  }
  return taken;
}

// Receives the description of the table once, then blocks until a size of zero. Each block becomes
// a file with a complete header of its own, and the part itself is only the list of their names.
void CreateTable() {
  constexpr std::int32_t kLists = 4, kCompressed = 8, kEncrypted = 0x200;
  GiveInt(0);
  TakeText();  // the path is only used at the end
  const std::int32_t flags = TakeInt(), encoding = TakeInt();
  const std::string label = TakeText();
  TakeInt();
  const std::int32_t rowLength = TakeInt();
  Take(12);
  const std::int32_t count = TakeInt();
  const std::string columns = TakeColumns(count);
  std::string lists;
  if (flags & kLists) lists = TakeList();
  if (flags & kLists) lists += TakeList();
  if (flags & kEncrypted) TakeInt();
  Accept();
  std::string names;
  std::int32_t blocks = 0;
  while (const auto bytes = Number<std::uint64_t>(Take(8))) {
    // Rows of fixed length follow from the size: 1600 bytes with 16 per row are 100 rows.
    // Compressed or encrypted data don't tell the number, so the server sends it.
    auto rows = bytes / static_cast<std::uint64_t>(rowLength);
    if (flags & (kCompressed | kEncrypted)) rows = Number<std::uint64_t>(Take(8));
    std::string record;
    if (flags & kEncrypted) {
      record = Bytes(std::int32_t{1}) + Take(4) + Bytes(bytes);
      record += Take(16);
    }
    std::string header = "ULBHDAT " + Bytes(std::int32_t{1}) + Bytes(std::int32_t{0}) + Bytes(rowLength) +
                         Bytes(count) + Bytes(rows) + Bytes(flags) + Bytes(encoding) + Text(label) + columns +
                         lists;
    // The record follows the padding and has 32 bytes, so the data still begin at a multiple of
    // 16. The total length replaces the zero at offset 12, behind the 8 characters and the first
    // number.
    header = PadTo(header, flags & kEncrypted ? 16 : 8) + record;
    header.replace(12, 4, Bytes(static_cast<std::int32_t>(header.size())));
    const std::string name = "blk_" + std::to_string(getpid()) + "_" + std::to_string(blocks++);
    // The additional text makes the file longer than its data, so a reader must not take the end
    // of the file for the end of the rows.
    Write("/blocks/current/" + name, header + Take(bytes) + "what follows has no meaning");
    names += name + "\n";
  }
  const std::string noLists(8, '\0');
  Write(Place(PartName()), names);
  // DescribeTable sends this file unchanged. Without lists, eight zero bytes stand for two empty
  // ones, which keeps the form the same.
  Write(Place(PartName() + ".table"),
        Bytes(encoding) + Text(label) + Bytes(count) + columns + (lists.empty() ? noLists : lists));
  EndPart(blocks);
}

// Text is stored directly in `names`, not in block files. No ".table" file is written, and by this
// JoinParts tells text from tables.
void CreateText() {
  GiveInt(0);
  TakeText();
  Take(20);
  GiveInt(0);
  std::string text;
  while (const auto bytes = Number<std::uint64_t>(Take(8))) {
    text += Take(bytes);
    GiveInt(0);
  }
  Write(Place(PartName()), text);
  EndPart(static_cast<std::int32_t>(text.size()));
}

// Joins the parts in the order in which they are named. For tables this joins only lists of block
// names, and the description of the last part is used for the whole file. Parts are removed while
// reading, so none of them remain even if the file exists already.
void JoinParts() {
  GiveInt(0);
  std::string path = TakeText();
  const bool isReplaced = TakeInt() & 1;
  Take(8);
  std::string all, table, sizes;
  for (std::int32_t parts = TakeInt(); parts > 0; --parts) {
    const std::string part = TakeText();
    sizes += std::to_string(TakeInt()) + "\n";
    all += Content(Place(part));
    table = Content(Place(part + ".table"));
    std::filesystem::remove(folder + Place(part));
    std::filesystem::remove(folder + Place(part + ".table"));
  }
  // The ending must be added before the check below, which would otherwise look for the wrong
  // file.
  if (!table.empty()) path += ".ulbhdat";
  if (!isReplaced && std::filesystem::exists(folder + Place(path))) {
    GiveInt(17);
    return GiveText("The file exists.");
  }
  Write("/parts", sizes);
  Write(Place(path), all);
  if (!table.empty()) Write(Place(path + ".table"), table);
  Accept();
}

// Tries both names of each part, as removing a missing file is no error.
void DeleteParts() {
  GiveInt(0);
  for (std::int32_t parts = TakeInt(); parts > 0; --parts) {
    const std::string part = TakeText();
    std::filesystem::remove(folder + Place(part));
    std::filesystem::remove(folder + Place(part + ".table"));
  }
  TakeInt();
  GiveInt(0);
}

void FindBlocks() {
  GiveInt(0);
  const std::vector<std::string> blocks = Lines(Place(TakeText()));
  TakeInt();
  Accept();
  std::vector<std::string> machines = Lines("/machines");
  char host[64];
  gethostname(host, sizeof host);
  if (machines.empty()) machines.emplace_back(host);
  GiveInt(static_cast<std::int32_t>(blocks.size()));
  for (std::size_t i = 0; i < blocks.size(); ++i) {
    // With the machines a, b and c, block 3 is on a again. Without the file `machines`, all blocks
    // are on this host.
    GiveText(machines[i % machines.size()]);
    GiveText(blocks[i]);
    GiveInt(static_cast<std::int32_t>(i));
    GiveInt(0);
  }
  GiveInt(1);
  GiveText(folder + "/blocks");
  const std::string port = Content("/service");
  GiveInt(port.empty() ? 0 : std::stoi(port));
}

void DescribeTable() {
  GiveInt(0);
  const std::string table = Content(Place(TakeText() + ".ulbhdat.table"));
  TakeInt();
  if (table.empty()) {
    GiveInt(2);
    return GiveText("There is no such file.");
  }
  Accept();
  GiveInt(0);
  Give(table);
}

void DescribeFile() {
  GiveInt(0);
  TakeText();
  TakeInt();
  // Command numbers are positive, so main never matches -5. It selects this later refusal, after
  // the arguments have been read.
  if (Content("/refuse") == "-5") {
    GiveInt(-5);
    return GiveText("The name node has lost it.");
  }
  GiveInt(0);
  GiveInt(0);
  GiveText("");
  Give(std::string(12, '\0'));
  GiveInt(20);
}

void DescribeHelper() {
  for (const std::int32_t number : {0, 0, 0, 1, 8020, 50070, 6}) GiveInt(number);
}

}  // namespace

int main(int, char** arguments) {
  folder = arguments[1];
  std::filesystem::create_directories(folder + "/blocks/current");
  std::filesystem::create_directories(folder + "/names");
  for (;;) {
    const std::int32_t command = TakeInt();
    TakeInt();
    // The file is read again for each command, so tests can change it while a helper runs. The
    // comparison is exact, and a line end in the file would prevent a match. The refusal replaces
    // the zero with which each handler begins before it takes arguments.
    if (Content("/refuse") == std::to_string(command)) {
      GiveInt(5);
      GiveText("The name node is asleep.");
      continue;
    }
    switch (command) {
      case 1: CreateTable(); break;
      case 2: FindBlocks(); break;
      case 3: DeleteParts(); break;
      case 5: DescribeFile(); break;
      case 6: DescribeTable(); break;
      case 9: JoinParts(); break;
      case 18: DescribeHelper(); break;
      case 20: CreateText(); break;
      // The length of an unknown command's arguments isn't known, so the stream can't be
      // continued.
      default: return 1;
    }
  }
}
