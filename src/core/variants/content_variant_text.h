#pragma once

#include "core/variants/content_variant.h"
#include "engine/scene/component.h"

namespace engine {
class SpriteSheet;
}

namespace game {

// Sheets of small pictures in texts that the reviewed variant replaces: "ContentVariants/TextSprites".
class ContentVariantTextSpriteProfile : public DataAsset {
public:
    static constexpr std::string_view ResourcePath = "ContentVariants/TextSprites";
    struct Mapping {
        Ref<SpriteSheet> Original, Replacement;
    };
    std::vector<Mapping> Overrides;
};

// Sends texts to the replacing sheets. The name in the text becomes an alias of its own, which only this
// class knows: so a replacement may bear the name of another original.
class ContentVariantTextSprites {
public:
    static std::string ResolveText(const std::string& text);
    // None for a name that is no alias.
    static Ref<SpriteSheet> ResolveAsset(const std::string& name);
    static void Reset();
};

// Lets the label on its object show what the content variant allows.
class ContentVariantText : public Component {
public:
    void OnCreate() override;
};

}  // namespace game
