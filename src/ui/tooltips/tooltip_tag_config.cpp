/*
 * Registers the fields of the tag picture asset by name and finds a tag's picture by a linear
 * search in which the first match wins.
 */
#include "ui/tooltips/tooltip_tag_config.h"

#include "engine/registry/register.h"

namespace game {

REGISTER_TYPE(TooltipTagConfig).Field("tag", &TooltipTagConfig::tag).Field("icon", &TooltipTagConfig::icon);
REGISTER_TYPE(TooltipTagConfigSO).Field("tagConfigs", &TooltipTagConfigSO::tagConfigs);

Sprite* TooltipTagConfigSO::GetTagSprite(EItemTag tag) const {
    for (const TooltipTagConfig& config : tagConfigs)
        if (config.tag == tag) return config.icon.Get();
    return nullptr;
}

}  // namespace game
