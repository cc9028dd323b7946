#pragma once

#include "core/prelude.h"

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace game {

// Names one unit for its whole life, across saves and scenes: a random 128-bit id. The default one, all zero,
// stands for no unit.
class UnitId {
public:
    constexpr UnitId() = default;
    // The id's first and last 64 bits, as they are written.
    constexpr UnitId(std::uint64_t first, std::uint64_t last) : first_(first), last_(last) {}

    static UnitId Create();
    // From now on new ids come from this seed. Some rules go in the order of ids, so a test needs it to
    // repeat.
    static void FollowSeed(std::uint64_t seed);
    // 32 hexadecimal digits, with white space around them at most; never all zero. Anything else is a format
    // error.
    static UnitId Parse(std::string_view text);
    static std::optional<UnitId> TryParse(std::string_view text);

    constexpr bool IsValid() const { return (first_ | last_) != 0; }
    // 32 lower-case digits.
    std::string ToString() const;

    // Orders as the texts do.
    constexpr auto operator<=>(const UnitId&) const = default;
    constexpr std::int32_t GetHashCode() const {
        const std::uint64_t mixed = first_ ^ last_;
        return static_cast<std::int32_t>(static_cast<std::uint32_t>(mixed ^ (mixed >> 32)));
    }

private:
    std::uint64_t first_ = 0;
    std::uint64_t last_ = 0;
};

}  // namespace game
