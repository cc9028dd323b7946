#include "combat/unit_state/values/unit_id.h"

#include "engine/base/error.h"
#include "engine/base/guid.h"
#include "engine/base/parse.h"
#include "engine/base/random.h"
#include "engine/base/text.h"
#include "engine/scene/process_hooks.h"

#include <array>

namespace game {
namespace {

constexpr std::size_t kDigits = 32;

std::optional<Random> seededIds;
REGISTER_HOOK(ProcessStage::Reset, "UnitId", [] { seededIds.reset(); });

}  // namespace

UnitId UnitId::Create() {
    if (!seededIds) return Parse(NewGuid());
    const std::uint64_t first = seededIds->Next();
    return UnitId(first, seededIds->Next() | 1);
}

void UnitId::FollowSeed(std::uint64_t seed) {
    seededIds.emplace(seed);
}

UnitId UnitId::Parse(std::string_view text) {
    const std::optional<UnitId> id = TryParse(text);
    if (!id) throw Error(ErrorKind::Format, "单位身份缺失或格式无效。");
    return *id;
}

std::optional<UnitId> UnitId::TryParse(std::string_view text) {
    text = Trim(text);
    if (text.size() != kDigits) return std::nullopt;
    std::array<std::uint64_t, 2> halves{};
    for (std::size_t i = 0; i < kDigits; ++i) {
        const int digit = engine::HexDigit(text[i]);
        if (digit < 0) return std::nullopt;
        std::uint64_t& half = halves[i / 16];
        half = half << 4 | static_cast<std::uint64_t>(digit);
    }
    const UnitId id(halves[0], halves[1]);
    return id.IsValid() ? std::optional(id) : std::nullopt;
}

std::string UnitId::ToString() const {
    std::string text(kDigits, '0');
    for (std::size_t i = 0; i < kDigits; ++i) {
        const std::uint64_t half = i < 16 ? first_ : last_;
        text[i] = "0123456789abcdef"[half >> (60 - 4 * (i % 16)) & 15];
    }
    return text;
}

}  // namespace game
