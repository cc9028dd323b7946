#pragma once

#include "core/prelude.h"
#include "engine/base/ref.h"
#include "engine/registry/asset.h"

namespace engine {
class SceneObject;
class Sprite;
}  // namespace engine

namespace game {

// The pictures and templates of the settlement window.
class SettlementConfig : public DataAsset {
public:
    enum class RankType : std::int32_t { Gold, Silver, Bronze };

    struct RankConfig {
        // The cup.
        Ref<Sprite> RankLevelSprite;
        Ref<Sprite> RankPlatformSprite;
        // One cell behind the unit's picture.
        Ref<SceneObject> GridTilePrefab;
        Ref<Sprite> LabelSprite;
    };

    Ref<Sprite> VictoryBannerSprite, DefeatBannerSprite;
    RankConfig GoldRank, SilverRank, BronzeRank;
    // The badge of the first place, after a victory and after a defeat.
    Ref<Sprite> MvpIcon, SvpIcon;
    // A weapon, a token and a skill of the build. Each has a child "Icon"; the skill also has a label.
    Ref<SceneObject> WBasePrefab, TBasePrefab, SBasePrefab;
    Ref<SceneObject> DividerPrefab;

    const RankConfig* GetRankConfig(RankType rank) const;
};

}  // namespace game
