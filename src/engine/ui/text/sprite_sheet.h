#pragma once

#include "engine/registry/asset.h"
#include "engine/render/sprite.h"
#include "engine/text/text_layout.h"

#include <functional>

namespace engine {

// One picture for texts. Measures are shares of the text's size; where nothing is set the picture stands on
// the baseline, a little below it, and is as tall as the letters.
struct SheetCharacter {
    std::string name;
    Ref<Sprite> sprite;
    float scale = 1;
    // Above the baseline, to its top edge.
    float bearingY = 0.9f;
    float bearingX = 0.04f;
    // Behind the picture.
    float space = 0.08f;
};

// Pictures that texts name: <sprite name="Coin">.
class SpriteSheet : public DataAsset {
public:
    std::vector<SheetCharacter> characters;

    // Null when the sheet has none of this name, or at this place.
    const InlinePicture* TryFind(const MarkupSprite& wanted);
    void OnAssetEnabled() override;

    // Asked after a label's own sheet.
    static void SetDefault(Ref<SpriteSheet> sheet);
    // Asked first for a sheet that a text names, for those that aren't found by their path.
    static void SetSheetProvider(std::function<Ref<SpriteSheet>(const std::string& name)> provider);
    // The sheet that the text names, else the label's own and then the default one.
    static const InlinePicture* FindAnywhere(SpriteSheet* own, const MarkupSprite& wanted);

private:
    std::vector<InlinePicture> pictures_;
};

}  // namespace engine
