#pragma once

#include "core/prelude.h"
#include "core/vocabulary/item_tag.h"
#include "engine/registry/asset.h"
#include "engine/render/sprite.h"

#include <vector>

namespace game {

struct TooltipTagConfig {
    EItemTag tag = EItemTag::None;
    Ref<Sprite> icon;
};

// The picture of each item tag, in "SO/Tooltip/TooltipTagConfigSO".
class TooltipTagConfigSO : public DataAsset {
public:
    std::vector<TooltipTagConfig> tagConfigs;

    // Null for a tag without a picture.
    Sprite* GetTagSprite(EItemTag tag) const;
};

}  // namespace game
