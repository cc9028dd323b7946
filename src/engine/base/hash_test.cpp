/*
 * Checks hashes, ids, Base64, gzip and date texts against known answers, round trips and damaged
 * input. The tests share no objects, but the one for dates sets the time zone of the whole
 * process; its checks carry on after a failure, so the lines that remove the zone are still
 * reached.
 */
#include "engine/base/hash.h"
#include "engine/base/base64.h"
#include "engine/base/date_time.h"
#include "engine/base/error.h"
#include "engine/base/guid.h"
#include "engine/base/gzip.h"
#include "engine/base/random.h"
#include "engine/base/text.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>

namespace engine {
namespace {

TEST(Hash, FnvGoesOverUtf16UnitsNotBytes) {
    const auto expected = [](std::u16string_view units) {
        std::uint32_t hash = 2166136261u;
        for (const char16_t unit : units) hash = (hash ^ unit) * 16777619u;
        return hash;
    };
    // The dragon lies beyond U+FFFF and counts as two units, so a sum over bytes or over whole
    // characters would differ.
    EXPECT_EQ(Fnv1a32("龙之塔🐉"), expected(u"龙之塔🐉"));
    // An empty text leaves the start value, here without its top bit: 2166136261 - 2147483648.
    EXPECT_EQ(Fnv1a32("") & 0x7FFFFFFF, 18652613u);
    EXPECT_EQ(Fnv1a32("b", Fnv1a32("a")), Fnv1a32("ab"));
}

TEST(Hash, Sha256OfPiecesEqualsThatOfTheWhole) {
    constexpr const char* kAbc = "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad";
    Sha256 sum;
    sum.Append("a");
    sum.Append("bc");
    EXPECT_EQ(sum.FinishHex(), kAbc);
    sum.Append("abc");
    EXPECT_EQ(sum.FinishHex(HexCase::Upper), ToUpper(kAbc));
}

TEST(Guid, IsRandomVersionFour) {
    const std::string id = NewGuidWithHyphens();
    ASSERT_EQ(id.size(), 36u);
    // Character 14 opens the third group and holds the version. Character 19 opens the fourth; its
    // top two bits are 10, which leaves 8, 9, a or b.
    EXPECT_EQ(id[14], '4');
    EXPECT_NE(std::string("89ab").find(id[19]), std::string::npos);
    EXPECT_EQ(NewGuid().size(), 32u);
    EXPECT_NE(NewGuid(), NewGuid());
}

TEST(Base64, ReadsBackEveryLengthAndRefusesDamage) {
    for (const char* text : {"", "a", "ab", "abc", "abcd"})
        EXPECT_EQ(AsText(DecodeBase64(EncodeBase64(AsBytes(text)))), text);
    EXPECT_EQ(EncodeBase64(AsBytes("ab")), "YWI=");
    EXPECT_EQ(AsText(DecodeBase64("YW\nI =")), "ab");
    for (const char* text : {"YWI", "Y===", "YW=I", "YWI=YWI=", "YW!=", "====", "YWI=="})
        EXPECT_THROW(DecodeBase64(text), Error) << text;
}

TEST(Gzip, UnfoldsWhatItPackedAndRefusesBombsAndDamage) {
    Random random(1);
    Bytes bytes(300'000);
    for (std::uint8_t& byte : bytes) byte = static_cast<std::uint8_t>(random.Range(0, 7));
    Bytes packed = CompressGzip(bytes);
    EXPECT_LT(packed.size(), bytes.size() / 2);
    EXPECT_EQ(DecompressGzip(packed), bytes);
    EXPECT_EQ(DecompressGzip(CompressGzip({})), Bytes());
    // One byte less than the true size.
    EXPECT_THROW(DecompressGzip(packed, 299'999), Error);
    // Without its last byte the gzip trailer is incomplete, so the end of the stream is never
    // reported.
    EXPECT_THROW(DecompressGzip(ByteSpan(packed).first(packed.size() - 1)), Error);
    packed[packed.size() / 2] ^= 1;
    EXPECT_THROW(DecompressGzip(packed), Error);
}

TEST(DateTime, WritesLocalAndUniversalTime) {
    setenv("TZ", "UTC-8", 1);  // eight hours ahead
    tzset();
    using namespace std::chrono;
    // The seconds add up to 10.2345678, and 20:05 plus eight hours passes midnight into March, as
    // 2026 isn't a leap year.
    const WallTime time = sys_days(2026y / 2 / 28) + 20h + 5min + 9s + 1234567us + 800ns;
    EXPECT_EQ(LocalTimeText(time), "2026-03-01 04:05:10");
    EXPECT_EQ(LocalHour(time), 4);
    EXPECT_EQ(UtcTimeText(time), "2026-02-28T20:05:10.2345678Z");
    const FixedWallClock clock(time);
    EXPECT_EQ(UnixSeconds(), 1772309110);
    unsetenv("TZ");
    tzset();
}

}  // namespace
}  // namespace engine
