#pragma once

#include <string>
#include <vector>

#include "core/prelude.h"
#include "core/vocabulary/game_mode.h"
#include "engine/base/ordered_set.h"
#include "engine/registry/asset.h"

namespace game {

class ShopController;
class ShopItemPool;
class SkillManager;

// The services of the scene that a mode's effects change. Any of them may be missing.
struct GameModeContext {
    Ref<ShopController> shopController;
    Ref<ShopItemPool> shopItemPool;
    Ref<SkillManager> skillManager;

    // Fills in those that are still missing.
    void Init();
};

// One rule of a mode. It is applied and reverted several times in one scene.
class GameModeEffect : public DataAsset {
public:
    virtual void Apply(const GameModeContext& context) = 0;
    virtual void Revert(const GameModeContext& context) = 0;
};

class GameModeData : public DataAsset {
public:
    EGameMode Mode = EGameMode::Standard;
    std::string DisplayName;
    std::string Description;
    // Paid at the teleporter.
    std::int32_t EntryBloodCrystalCost = 0;
    std::vector<Ref<GameModeEffect>> Effects;
};

class GameModeProfile : public DataAsset {
public:
    static constexpr std::string_view ResourcePath = "SO/GameMode/GameModeProfile";

    std::vector<Ref<GameModeData>> Modes;

    // Null when it lists no such mode.
    GameModeData* Get(EGameMode mode) const;
};

struct NoConnectorModeRules {
    // Every connector, and every item whose recipe needs one, directly or through other items.
    static OrderedSet<std::string> BuildExcludedItemIds();
};

}  // namespace game
