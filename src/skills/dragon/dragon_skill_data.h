#pragma once

#include "core/prelude.h"
#include "core/vocabulary/level_state.h"
#include "engine/registry/asset.h"

#include <string>
#include <vector>

namespace engine {
class Sprite;
}

namespace game {

enum class DragonSkillActivationMode : std::int32_t { Active, Passive };

enum class DragonSkillKind : std::int32_t {
    GambleWheel,     // Multiplies the next shop's coins by 0 to 3.
    Dragonforge,     // Gives up one token.
    GreatHaul,       // Takes several skills from the next chest.
    HandOfCreation,  // Copies an owned item.
    Stonewall,       // Raises stones on free tiles.
    Chronoreverse    // Brings a destroyed item back, for coins.
};

// A skill that comes with one of the dragon's skins, in "SO/Skill".
class DragonSkillDataSO : public DataAsset {
public:
    static constexpr std::string_view LocalizationTable = "DragonSkill";
    static constexpr std::int32_t kInCombat = 1, kInShop = 2;

    std::string id, dragonSkinId;
    DragonSkillActivationMode activationMode = DragonSkillActivationMode::Active;
    DragonSkillKind kind = DragonSkillKind::GambleWheel;
    // In Simplified Chinese.
    std::string displayName, description;
    Ref<Sprite> icon;  // Left open it is "Sprites/Skills/ID".
    float cooldown = 0;
    // Uses in a run and in a wave; 0 is no limit.
    std::int32_t totalUseLimit = 0, perWaveUseLimit = 0;
    std::int32_t minimumRoundIndex = 0;
    std::string mechParam;
    // kInCombat and kInShop combined; 0 leaves it to the kind.
    std::int32_t useStageMask = 0;
    std::int32_t stonewallSpawnCount = 5;
    float goldMineChance = 0.15f;
    std::int32_t coinCost = 3;
    // Of three, two and one times the coins; what is left is the chance of none.
    float gambleJackpotChance = 0.1f, gambleWinChance = 0.3f, gambleDrawChance = 0.3f;

    const std::string& ID() const { return id; }
    bool IsActive() const { return activationMode == DragonSkillActivationMode::Active; }
    bool IsPassive() const { return activationMode == DragonSkillActivationMode::Passive; }
    std::int32_t UseStageMask() const;
    bool CanUseInLevelState(LevelState state) const;
    std::int32_t ResolveGambleMultiplier(float roll) const;

    std::string NameLocalizationKey() const { return id + "_Name"; }
    std::string DescriptionLocalizationKey() const { return id + "_Desc"; }
    std::string GetLocalizedName() const;
    std::string GetLocalizedDescription() const;

    void OnAssetEnabled() override;
};

// All skills of the dragon, in the order of their files.
class DragonSkillDataCatalog {
public:
    using Records = std::vector<Ref<DragonSkillDataSO>>;

    static const Records& GetAll();
    static DragonSkillDataSO* FindById(std::string_view id);
    static DragonSkillDataSO* FindBySkinId(std::string_view skinId);
    static Records FindAllBySkinId(std::string_view skinId);
    static DragonSkillDataSO* FindActiveBySkinId(std::string_view skinId);
    static Records FindPassivesBySkinId(std::string_view skinId);
};

}  // namespace game
