/*
 * Describes each process by its host, build, byte order, locale and collation version, and finds
 * the first one that doesn't match the General. The build id is read from the ELF notes of the
 * loaded module, so no file has to be opened. DescribeMachine yields a record of fixed size that
 * can be gathered from all processes, and FindDifference then compares the records field by field.
 */
#include "server/compatibility.h"

#include <elf.h>
#include <link.h>

#include <algorithm>
#include <cstring>

namespace zolt {
namespace {

template <std::size_t capacity>
void Fill(std::array<char, capacity>& field, std::string_view text) {
  // A longer text is cut and a shorter one leaves the rest of the field alone. Equal texts
  // therefore compare equal only if the field was zeroed before.
  std::copy_n(text.begin(), std::min(text.size(), capacity), field.begin());
}

std::string_view BuildIn(std::span<const char> notes) {
  while (notes.size() >= sizeof(ElfW(Nhdr))) {
    ElfW(Nhdr) note;
    std::memcpy(&note, notes.data(), sizeof note);
    const auto padded = [](std::size_t size) { return (size + 3) / 4 * 4; };
    // Name and descriptor are each padded to 4 bytes. With a header of 12, a name of 4 and an id
    // of 20 bytes, the id begins at 16 and the next note at 36.
    const std::size_t begin = sizeof note + padded(note.n_namesz), end = begin + padded(note.n_descsz);
    if (end > notes.size()) break;
    if (note.n_type == NT_GNU_BUILD_ID) return {notes.data() + begin, note.n_descsz};
    notes = notes.subspan(end);
  }
  return {};
}

// Returns the build id that the linker has written into this module: the module whose memory contains this
// function.
std::string_view FindBuild() {
  std::string_view build;
  const auto look = [](dl_phdr_info* module, std::size_t, void* found) {
    const std::span headers(module->dlpi_phdr, module->dlpi_phnum);
    const auto address = reinterpret_cast<std::uintptr_t>(&FindBuild);
    const auto isOurs = [&](const ElfW(Phdr) & part) {
      const auto begin = module->dlpi_addr + part.p_vaddr;
      return part.p_type == PT_LOAD && address >= begin && address < begin + part.p_memsz;
    };
    // Returning 0 goes on to the next module, and 1 ends the search.
    if (std::ranges::none_of(headers, isOurs)) return 0;
    for (const ElfW(Phdr) & part : headers) {
      if (part.p_type != PT_NOTE) continue;
      const auto* const notes = reinterpret_cast<const char*>(module->dlpi_addr + part.p_vaddr);
      const std::string_view number = BuildIn({notes, part.p_memsz});
      if (!number.empty()) *static_cast<std::string_view*>(found) = number;
    }
    return 1;
  };
  dl_iterate_phdr(look, &build);
  return build;
}

}  // namespace

Machine DescribeMachine(const InstanceState& instance) {
  Machine machine{};
  FillField(machine.name, instance.grid.ProcessorName());
  Fill(machine.build, FindBuild());
  // Its four bytes differ, so a machine of the opposite byte order reads it as 0x04030201 and the
  // comparison fails.
  machine.byteOrder = 0x01020304;
  const Text& locale = instance.locale.Name();
  Fill(machine.locale, std::string(locale.begin(), locale.end()));
  Fill(machine.collationVersion, CollationVersion());
  return machine;
}

std::string FindDifference(std::span<const Machine> machines) {
  // The General has the last rank, so its record is at the end. The list must not be empty.
  const Machine& general = machines.back();
  for (const Machine& machine : machines) {
    const char* const difference = machine.byteOrder != general.byteOrder ? "has another byte order"
                                   : machine.build != general.build ? "has another build of this program"
                                   : machine.collationVersion != general.collationVersion
                                       ? "has another version of ICU, which orders texts,"
                                   : machine.locale != general.locale ? "has another locale"
                                                                      : nullptr;
    if (!difference) continue;
    return std::string(FieldText(machine.name)) + ' ' + difference + " than " +
           std::string(FieldText(general.name)) + ".";
  }
  return "";
}

}  // namespace zolt
