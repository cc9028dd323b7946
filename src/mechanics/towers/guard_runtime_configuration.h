#pragma once

#include "combat/content/towers/station_configurations.h"
#include "core/vocabulary/item_tag.h"

#include <optional>

namespace game {

class TowerBase;

enum class GuardKind : std::uint8_t {
    StdSentry,
    ShadowSentry,
    ShadowHunter,
    Commander,
    SentryOverlord,
    CyberShepherd,
    BlastMarshal,
    FrostEffigy,
    BastionMarshal,
    BloodboundSentry,
    GroveWarden,
    PrismMarshal,
};

// What is fixed about one member of the guard family.
struct GuardTraits {
    enum class Phantoms : std::uint8_t { None, Timed, OnTrigger };
    // Neighbours with the tags AllPowerful and Guard always count.
    struct TagRule {
        EItemTag secondaryTag = EItemTag::None;
        // With 0 each neighbour gives the value; otherwise so many together give it once.
        std::int32_t threshold = 0;
        float defaultValue = 0;
    };

    std::string_view id;
    GuardKind kind = GuardKind::StdSentry;
    // In "Sprites/Guard_Base": what stays in the cell.
    std::string_view baseSprite;
    Phantoms phantoms = Phantoms::None;
    bool marks = false;
    std::optional<TagRule> tag = {};

    // Null for a tower that is no guard.
    static const GuardTraits* Find(std::string_view id);
};

// One guard tower's numbers for the length of a combat session.
struct GuardRuntimeConfiguration {
    Ref<TowerBase> Tower;
    const GuardTraits& Traits;
    GuardTowerConfiguration Values = {};
    bool HasTag = false;
    float TagValue = 0;
    // What the neighbours give at present.
    float TagMagnitude = 0;

    bool Is(GuardKind kind) const { return Traits.kind == kind; }
    bool HasPhantoms() const { return Traits.phantoms != GuardTraits::Phantoms::None; }
};

// What a bullet remembers of the guard that fired it.
struct GuardProjectileSnapshot {
    GuardKind Kind = GuardKind::StdSentry;
    float Primary = 0, Secondary = 0, TagMagnitude = 0;
    bool Marks = false;

    static GuardProjectileSnapshot Of(const GuardRuntimeConfiguration& guard) {
        return {guard.Traits.kind, guard.Values.primary, guard.Values.secondary, guard.TagMagnitude,
                guard.Traits.marks};
    }
};

}  // namespace game
