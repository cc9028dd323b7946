#include "ui/front_end/stat_number_formatter.h"

#include <gtest/gtest.h>

#include <array>

namespace game {
namespace {

TEST(StatNumberFormatter, WritesWhatPlayersRead) {
    struct Case {
        std::int64_t value;
        std::string_view text;
    };
    for (const Case& c : {Case{0, "0"},
                          {-7, "-7"},
                          {999999, "999999"},
                          {-999999, "-999999"},
                          {1000000, "1E+6"},
                          {-1000000, "-1E+6"},
                          {1234567, "1.23E+6"},
                          {1235000, "1.24E+6"},
                          {1234999, "1.23E+6"},
                          {25000000, "2.5E+7"},
                          {9995000, "1E+7"},
                          {9994999, "9.99E+6"},
                          {-2500000, "-2.5E+6"},
                          {12345678901, "1.23E+10"},
                          {INT64_MAX, "9.22E+18"},
                          {INT64_MIN, "-9.22E+18"}}) {
        EXPECT_EQ(UIStatNumberFormatter::FormatValue(c.value), c.text);
        std::array<char, 24> buffer;
        const auto size = c.text.size();
        EXPECT_EQ(UIStatNumberFormatter::WriteValue(c.value, std::span(buffer).first(size)), size);
        EXPECT_EQ(std::string_view(buffer.data(), size), c.text);
        EXPECT_EQ(UIStatNumberFormatter::WriteValue(c.value, std::span(buffer).first(size - 1)), 0) << c.text;
    }
}

}  // namespace
}  // namespace game
