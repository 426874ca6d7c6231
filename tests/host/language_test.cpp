/*
 * Checks how the host converts, compares and classifies text. Transcoders turn bytes of an
 * encoding into characters and back, and are tested by round trips and against ICU. Collators
 * compare encoded bytes either by value or by the rules of a locale. The case functions change a
 * text in place, and the character classes are checked against chosen characters.
 */
#include "host/api/language.h"

#include <gtest/gtest.h>
#include <unicode/ucnv.h>

namespace zolt {
namespace {

TEST(Transcoder, KeepsEveryCharacterOfEveryEncoding) {
  for (const EncodingId id : {kUtf8, kLatin1, kWindows1252}) {
    const Transcoder& transcoder = *CreateTranscoder(id);
    // For UTF-8 the loop runs over code points, for the other encodings over the 256 byte values.
    const QJChar end = id == kUtf8 ? 0x110000 : 0x100;
    for (QJChar character = 0; character < end; ++character) {
      // Surrogates have no UTF-8 form, so they can't make the round trip.
      if (character >= 0xD800 && character < 0xE000) continue;
      const std::string bytes =
          id == kUtf8 ? transcoder.Encode({&character, 1}) : std::string(1, static_cast<char>(character));
      const Text text = transcoder.Decode(bytes);
      ASSERT_EQ(text.size(), 1u);
      ASSERT_EQ(transcoder.Encode(text), bytes) << static_cast<int>(character);
      // In a one-byte encoding the loop value is a byte, not a code point: 0x80 in Windows-1252 is
      // U+20AC.
      if (id == kUtf8) {
        ASSERT_EQ(text[0], character);
      }
    }
  }
  EXPECT_EQ(CreateTranscoder(0), nullptr);
}

TEST(Transcoder, MatchesIcu) {
  for (const EncodingId id : {kUtf8, kLatin1, kWindows1252}) {
    const Transcoder& transcoder = *CreateTranscoder(id);
    UErrorCode error = U_ZERO_ERROR;
    // ICU wants a terminated string, which the std::string supplies, and the transcoder's name
    // must be one that ICU knows.
    UConverter* const converter = ucnv_open(std::string(transcoder.Name()).c_str(), &error);
    ASSERT_TRUE(U_SUCCESS(error));
    // All pairs of bytes between two letters: valid, invalid, overlong and truncated sequences.
    for (int pair = 0; pair < 0x10000; ++pair) {
      // The fixed 0x80 can complete a sequence: pair 0xE282 gives E2 82 80, which is U+2080. With
      // pair 0xC380 it is left over after a complete character.
      const char bytes[] = {'a', static_cast<char>(pair >> 8), static_cast<char>(pair),
                            static_cast<char>(0x80), 'b'};
      UChar expected[16];
      const int length = ucnv_toUChars(converter, expected, 16, bytes, sizeof bytes, &error);
      Text wide;
      // Units can be copied one by one because no surrogate pairs occur: at most three bytes stand
      // between the letters, and a character beyond U+FFFF needs four.
      for (int i = 0; i < length; ++i) wide.push_back(expected[i]);
      ASSERT_EQ(transcoder.Decode({bytes, sizeof bytes}), wide) << std::hex << pair;
    }
    ucnv_close(converter);
  }
}

TEST(Transcoder, FillsASmallTargetWithWholeCharacters) {
  const Transcoder& transcoder = *CreateTranscoder(kUtf8);
  char bytes[2] = {'?', '?'};
  // The text needs three bytes. Only "a" fits whole, so the second byte of the target stays
  // untouched.
  const auto [length, status] = transcoder.Encode(U"aé", bytes);
  EXPECT_EQ(length, 1u);
  EXPECT_EQ(status, QJ_E_TEXT_CUT);
  EXPECT_EQ(bytes[1], '?');

  // A column value of fixed length may end within a character.
  QJChar characters[3];
  // The two bytes of an unfinished sequence become one replacement character, and the status is
  // still good.
  const auto decoded = transcoder.Decode("a\xE2\x82", characters);
  EXPECT_TRUE(decoded.status.Ok());
  EXPECT_EQ(TextView(characters, decoded.length), U"a\uFFFD");

  // The limit counts bytes. The characters take 1, 2 and 3 of them, so a limit of 5 falls inside
  // the last one and leaves 3 bytes.
  EXPECT_EQ(transcoder.Cut("aé€", 3), "aé");
  EXPECT_EQ(transcoder.Cut("aé€", 5), "aé");
  EXPECT_EQ(transcoder.Cut("aé€", 2), "a");
  EXPECT_EQ(transcoder.Cut("aé€", 9), "aé€");
  // A character that the encoding lacks becomes a question mark.
  EXPECT_EQ(CreateTranscoder(kLatin1)->Encode(U"é€"), "\xE9?");
}

TEST(Collator, OrdersTextsAndMergesNone) {
  const Locale english = *CreateLocale(U"EN_us");
  // Letter case in a locale name is corrected, but the form of two letters, underscore, two
  // letters is required.
  EXPECT_EQ(english.Name(), U"en_US");
  EXPECT_FALSE(CreateLocale(U"english"));
  EXPECT_FALSE(CreateLocale(U"en-US"));
  EXPECT_FALSE(CreateLocale(U"e1_US"));

  const auto bytes = CreateCollator(english, kUtf8, Collation::RUX);
  // The shorter text compares as if filled up with blanks. Hence "a" equals "a  ", while a tab,
  // which is below a blank, puts "a\t" before "a".
  EXPECT_EQ(bytes->Compare("a", "a  "), 0);
  EXPECT_EQ(bytes->Compare("a\t", "a"), -1);
  EXPECT_EQ(bytes->Compare("a", "a\t"), 1);
  EXPECT_EQ(bytes->Compare("é", "z"), 1);

  const auto rules = CreateCollator(english, kUtf8, Collation::UCA);
  EXPECT_EQ(rules->Compare("é", "z"), -1);
  EXPECT_EQ(rules->Compare("a", "B"), -1);
  EXPECT_EQ(rules->Compare("a ", "a"), 0);
  // The two spellings of é look the same, yet they must not compare equal, and swapping them must
  // flip the sign.
  EXPECT_NE(rules->Compare("\u00E9", "e\u0301"), 0);
  EXPECT_EQ(rules->Compare("\u00E9", "e\u0301"), -rules->Compare("e\u0301", "\u00E9"));

  const auto latin = CreateCollator(english, kLatin1, Collation::UCA);
  EXPECT_EQ(latin->Compare("\xE9", "z"), -1);
  const auto swedish = CreateCollator(*CreateLocale(U"sv_SE"), kUtf8, Collation::UCA);
  EXPECT_EQ(swedish->Compare("ö", "z"), 1);
  EXPECT_EQ(rules->Compare("ö", "z"), -1);
}

TEST(Case, KeepsTheLengthOfTheText) {
  // Letters whose other case has a different length stay as they are: ß would become two letters,
  // and ı would shrink from two bytes to one. Invalid bytes are passed over.
  std::string text = "größe ÿ ı \xFF! \xF0\x90\x90";  // the last character is truncated
  UpperCaseText(text, kUtf8);
  EXPECT_EQ(text, "GRÖßE Ÿ ı \xFF! \xF0\x90\x90");
  // The literal is split because the e would otherwise be read as a third digit of the hexadecimal
  // escape.
  text =
      "gr\xF6\xDF"
      "e";
  UpperCaseText(text, kLatin1);
  EXPECT_EQ(text,
            "GR\xF6\xDF"
            "E");
  // The characters [ and @ are direct neighbours of Z and A, so they catch a range that is off by
  // one.
  text = "[GRÖßE] İ ẞ \xFF@Z";
  LowerCaseText(text, kUtf8);
  EXPECT_EQ(text, "[größe] İ ẞ \xFF@z");
}

TEST(Character, ClassesFollowTheGeneralCategories) {
  using namespace character;
  const struct {
    QJChar character;
    // The character must match the mask in, and no class of the mask notIn. An empty mask matches
    // nothing, as U+E000 shows.
    std::uint32_t in, notIn;
  } cases[] = {
      {'$', print, punct},          {'_', punct, alnum},
      {'\t', cntrl, print | alnum}, {0x0660, digit | alnum, alpha},
      {0x00AD, cntrl, upper},       {0x01C5, alpha, upper | lower},
      {0x3001, punct, alpha},       {0x2028, cntrl, print},
      {0xE000, 0, print},
  };
  for (const auto& [value, in, notIn] : cases) {
    EXPECT_EQ(IsInClass(value, in), in != 0) << static_cast<int>(value);
    EXPECT_FALSE(IsInClass(value, notIn)) << static_cast<int>(value);
  }
  int punctuation = 0;
  for (QJChar value = 0; value < 0x80; ++value) punctuation += IsInClass(value, punct);
  // ASCII has 32 characters that C calls punctuation. Nine of them, $ + < = > ^ ` | ~, are symbols
  // by their Unicode category, which leaves 23.
  EXPECT_EQ(punctuation, 23);
}

}  // namespace
}  // namespace zolt
