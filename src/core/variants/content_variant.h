#pragma once

#include "core/prelude.h"
#include "engine/registry/asset.h"

#include <string>
#include <string_view>
#include <vector>

namespace engine {
class Sprite;
}

namespace game {

enum class ContentVariantMode : std::int32_t {
    // Everything as designed.
    Standard,
    // For one market: a fixed language, other pictures, fewer effects.
    MainlandReviewed,
};

// Which variant of the content this build shows: "ContentVariants/ContentVariantProfile".
class ContentVariantProfile : public DataAsset {
public:
    static constexpr std::string_view ResourcePath = "ContentVariants/ContentVariantProfile";
    static constexpr std::string_view DefaultReviewedLocaleCode = "zh-Hans-x-reviewed";

    struct SpriteOverride {
        Ref<Sprite> Original, Replacement;
    };

    ContentVariantMode mode = ContentVariantMode::Standard;
    std::string fixedLocaleCode{DefaultReviewedLocaleCode};
    std::vector<SpriteOverride> spriteOverrides;
    std::vector<std::string> disabledEffectKeys;
};

// The active variant. It is read at the first question; a wrong profile makes every question fail.
class ContentVariantRuntime {
public:
    static bool IsLanguageLocked();
    static const std::string& FixedLocaleCode();
    // The picture that takes the sprite's place, or the sprite itself.
    static Ref<Sprite> ResolveSprite(const Ref<Sprite>& sprite);
    static bool IsEffectAllowed(std::string_view key);

    static void Bootstrap();
    static void Reset();
};

// The effects that a variant may switch off.
class ContentVariantEffects {
public:
    static constexpr std::string_view EnemyDeath = "Combat.EnemyDeath";
    static constexpr std::string_view EnemyDeathPersist = "Combat.EnemyDeathPersist";
    static constexpr std::string_view TowerDeath = "Combat.TowerDeath";
    static constexpr std::string_view MainMenuBloodStain = "MainMenu.BloodStain";
    static constexpr std::string_view MainMenuDeathParticle = "MainMenu.DeathParticle";

    static bool IsKnown(std::string_view key);
    // By the particle's index in its pool.
    static bool IsParticleAllowed(int index);
};

}  // namespace game
