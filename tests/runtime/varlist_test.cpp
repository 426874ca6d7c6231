/*
 * Checks the list of variables in memory and its serialized form. The first tests cover adding,
 * finding, dropping and grouping variables; the others write a sample list to a blob, read it back
 * in both byte orders and then damage it in many places. Results are often compared as pointers,
 * so that a namesake can't pass for the variable meant.
 */
#include "runtime/varlist/varlist.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "runtime/varlist/blob.h"

namespace zolt {
namespace {

qjVar Var(TextView name, std::int32_t role = 0, std::int32_t tag = 0) {
  qjVar var;
  var.name = name;
  var.role = role;
  var.tag = tag;
  return var;
}

std::vector<Text> Names(const auto& vars) {
  std::vector<Text> names;
  for (const qjVar& var : vars) names.push_back(var.name);
  return names;
}

TEST(VarList, ReplacesANamesakeOfTheSameRole) {
  qjVarList list;
  list.AddVar(Var(U"AGE", 0, 1));
  list.AddVar(Var(U"SEX", 0, 2));
  // Another role makes this a different variable. The next call has both the name and role of the
  // first AGE, so that one goes and the new one is appended after this one.
  const qjVar* const weight = &list.AddVar(Var(U"AGE", 3, 3));
  const qjVar* const second = &list.AddVar(Var(U"AGE", 0, 4));
  EXPECT_EQ(Names(list), (std::vector<Text>{U"SEX", U"AGE", U"AGE"}));
  // Without a role, FindVar finds the variable of role 0, although the one of role 3 precedes it.
  EXPECT_EQ(list.FindVar({.name = U"AGE"}), second);
  EXPECT_EQ(list.FindVar({.name = U"AGE", .role = 3}), weight);
  EXPECT_EQ(list.FindVar({.tag = 1}), nullptr);
  EXPECT_EQ(list.FindVar({.tag = 4}), second);
  // FindVar compares names exactly, while FindName ignores case and trailing blanks and takes the
  // first match of any role.
  EXPECT_EQ(list.FindVar({.name = U"age"}), nullptr);
  EXPECT_EQ(list.FindName(U"age  "), weight);  // the first one

  qjVarList all(qjVarList::Namesakes::Keep);
  const qjVar* const first = &all.AddVar(Var(U"AGE"));
  all.AddVar(Var(U"AGE"));
  EXPECT_EQ(all.size(), 2u);
  EXPECT_EQ(all.FindVar({.name = U"AGE"}), first);
}

TEST(VarList, DoesntFindDroppedVariables) {
  qjVarList list;
  for (int i = 0; i < 50000; ++i) list.AddVar(Var(U"C" + FromAscii(std::to_string(i)), 0, i));
  const qjVar* const var = list.FindName(U"c777");
  ASSERT_NE(var, nullptr);
  EXPECT_EQ(&list[777], var);

  // All later variables move down by one, and lookups by name must follow: C778 is now at 777 and
  // C49999 at 49998.
  list.DropVar(*var);
  EXPECT_EQ(list.FindName(U"c777"), nullptr);
  EXPECT_EQ(list.FindVar({.tag = 777}), nullptr);
  EXPECT_EQ(list.size(), 49999u);
  EXPECT_EQ(list[777].name, U"C778");
  EXPECT_EQ(list.FindName(U"c49999"), &list[49998]);
}

TEST(VarList, GroupsVariablesByRole) {
  qjVarList list;
  for (const char32_t* name : {U"a", U"b", U"c"}) {
    qjVar var = Var(name);
    var.measure = var.name == U"b";
    list.AddVar(std::move(var));
  }
  list.AddVar(Var(U"y", 1));
  list.AddVar(Var(U"w", 4));
  const auto groups = list.FinalizeTheList();
  ASSERT_TRUE(groups);
  EXPECT_EQ(groups->ofRole[0], (VarGroups::Vars{&list[0], &list[1], &list[2]}));
  EXPECT_EQ(groups->ofRoleAndMeasure[0][1], VarGroups::Vars{&list[1]});
  // `y` is included despite its role, but `w` isn't: variables of role 4 appear only under their
  // role here.
  EXPECT_EQ(groups->ofMeasure[0], (VarGroups::Vars{&list[0], &list[2], &list[3]}));
  EXPECT_EQ(groups->ofRole[4], VarGroups::Vars{&list[4]});

  // A second variable of role 4 makes the grouping fail.
  list.AddVar(Var(U"v", 4));
  EXPECT_FALSE(list.FinalizeTheList());
}

// The first variable has text, extra bytes and a negative number; three extra bytes also leave the
// next variable at an unaligned position. The second one has no format, label or extra bytes.
qjVarList SampleList() {
  qjVarList list;
  qjVar age = Var(U"Age", 3, 1);
  age.format = U"BEST";
  age.label = U"Alter \u00E4";
  age.extra = {std::byte{1}, std::byte{2}, std::byte{3}};
  age.offset = 16;
  age.attrG = -5;
  list.AddVar(std::move(age));
  qjVar sex = Var(U"Sex", 0, 2);
  sex.type = qjVar::kCharacter;
  sex.length = 7;
  list.AddVar(std::move(sex));
  return list;
}

// Returns the blob in the other byte order.
std::vector<std::byte> Reversed(std::vector<std::byte> blob, const qjVarList& list) {
  // The first 24 bytes are the same in both byte orders. Behind them come an 8-byte value and
  // three 4-byte ones, which ends the header at 24 + 8 + 12 = 44.
  std::byte* at = blob.data() + 24;
  const auto reverse = [&](std::size_t count, std::size_t width) {
    for (; count > 0; --count, at += width) std::reverse(at, at + width);
  };
  reverse(1, 8);
  reverse(3, 4);
  for (const qjVar& var : list) {
    // Each variable has 20 numbers of 4 bytes, then its characters, also of 4 bytes each. The
    // extra bytes have no order to reverse and are skipped.
    reverse(20 + var.name.size() + var.format.size() + var.label.size(), 4);
    at += var.extra.size();
  }
  return blob;
}

TEST(VarListBlob, ContainsAllSerializedProperties) {
  const qjVarList list = SampleList();
  const std::vector<std::byte> blob = zqjvCreateBlobFromVarList(list);
  // Nothing is padded: 44 + 80 + 56 + 3 for the header and Age, and 80 + 12 for Sex, make 275
  // bytes.
  EXPECT_EQ(blob.size(), 44u + 80 + (3 + 4 + 7) * 4 + 3 + 80 + 3 * 4);
  for (const auto& bytes : {blob, Reversed(blob, list)}) {
    const auto read = zqjvCreateVarListFromBlob(bytes);
    ASSERT_TRUE(read);
    ASSERT_EQ(read->size(), 2u);
    const qjVar& age = (*read)[0];
    EXPECT_EQ(age.name, U"Age");
    EXPECT_EQ(age.format, U"BEST");
    EXPECT_EQ(age.label, U"Alter \u00E4");
    EXPECT_EQ(age.extra, list[0].extra);
    EXPECT_EQ(std::tuple(age.role, age.tag, age.offset, age.attrG), std::tuple(3, 1, 16, -5));
    EXPECT_EQ((*read)[1].type, qjVar::kCharacter);
    EXPECT_EQ((*read)[1].length, 7);
  }
  EXPECT_EQ(zqjvCreateBlobFromVarList(qjVarList()).size(), 44u);
}

TEST(VarListBlob, RefusesDamagedBlobs) {
  const std::vector<std::byte> blob = zqjvCreateBlobFromVarList(SampleList());
  // A blob cut off at any point must be refused, even where a variable ends.
  for (std::size_t size = 0; size < blob.size(); ++size) {
    EXPECT_FALSE(zqjvCreateVarListFromBlob(std::span(blob).first(size)));
  }
  // Overwrites four bytes of a fresh copy, so the changes don't add up, and tells whether the blob
  // is still accepted.
  const auto withValue = [&](std::size_t offset, std::int32_t value) {
    auto changed = blob;
    std::memcpy(changed.data() + offset, &value, sizeof value);
    return zqjvCreateVarListFromBlob(changed).has_value();
  };
  EXPECT_TRUE(withValue(44 + 8, 11));
  EXPECT_FALSE(withValue(44 + 8, 12));  // role
  EXPECT_FALSE(withValue(44 + 8, -1));
  EXPECT_FALSE(withValue(44 + 24, -1));  // length of the name
  // 2^30 characters of 4 bytes are 2^32 bytes, a product that would wrap to 0 in 32 bits.
  EXPECT_FALSE(withValue(44 + 24, 1 << 30));
  EXPECT_FALSE(withValue(44 + 52, 1 << 30));  // extra bytes
  EXPECT_FALSE(withValue(32, 3));             // variables
  EXPECT_FALSE(withValue(32, -1));
  EXPECT_FALSE(withValue(28, 1));  // the size, above 4 GiB
  EXPECT_FALSE(withValue(36, 2));  // bytes a character
}

}  // namespace
}  // namespace zolt
