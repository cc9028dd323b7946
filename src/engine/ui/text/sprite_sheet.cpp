/*
 * Finds the pictures that texts name. OnAssetEnabled turns the characters into measured pictures,
 * kept at the same places in a second list, and TryFind searches the first list to answer from the
 * second. Whoever changes the characters must therefore call OnAssetEnabled again before the next
 * search. The default sheet and the provider are shared by the whole process.
 */
#include "engine/ui/text/sprite_sheet.h"

#include "engine/content/assets.h"
#include "engine/registry/register.h"

#include <map>

namespace engine {
namespace {

REGISTER_TYPE(SheetCharacter)
    .Field("name", &SheetCharacter::name)
    .Field("sprite", &SheetCharacter::sprite)
    .Field("scale", &SheetCharacter::scale)
    .Field("bearingX", &SheetCharacter::bearingX)
    .Field("bearingY", &SheetCharacter::bearingY)
    .Field("space", &SheetCharacter::space);
REGISTER_TYPE(SpriteSheet).Field("characters", &SpriteSheet::characters);

Ref<SpriteSheet>& DefaultSheet() {
    static Ref<SpriteSheet> sheet;
    return sheet;
}
std::function<Ref<SpriteSheet>(const std::string&)>& SheetProvider() {
    static std::function<Ref<SpriteSheet>(const std::string&)> provider;
    return provider;
}

InlinePicture PictureOf(const SheetCharacter& character) {
    const Sprite* sprite = character.sprite.Get();
    // Still takes a place in the list, so that the indices of the two lists agree.
    if (!sprite) return {0, 0, 0, 0, 0, {}};
    const Rect pixels = sprite->PixelRect();
    // A sprite of 32 by 16 pixels at scale 1 becomes 2 wide; with the default bearing and space
    // the text moves on by 0.04 + 2 + 0.08 = 2.12. The lower limit of 1 avoids a division by zero.
    const float height = character.scale, width = height * pixels.width / std::max(pixels.height, 1.0f);
    return {width,
            height,
            character.bearingX,
            character.bearingY,
            character.bearingX + width + character.space,
            *character.sprite};
}

}  // namespace

void SpriteSheet::OnAssetEnabled() {
    pictures_.clear();
    for (const SheetCharacter& character : characters) pictures_.push_back(PictureOf(character));
}

const InlinePicture* SpriteSheet::TryFind(const MarkupSprite& wanted) {
    for (std::size_t i = 0; i < characters.size(); ++i)
        if (wanted.name.empty() ? wanted.index == static_cast<int>(i) : characters[i].name == wanted.name)
            return pictures_[i].picture ? &pictures_[i] : nullptr;
    return nullptr;
}

void SpriteSheet::SetDefault(Ref<SpriteSheet> sheet) {
    DefaultSheet() = std::move(sheet);
}

void SpriteSheet::SetSheetProvider(std::function<Ref<SpriteSheet>(const std::string&)> provider) {
    SheetProvider() = std::move(provider);
}

const InlinePicture* SpriteSheet::FindAnywhere(SpriteSheet* own, const MarkupSprite& wanted) {
    if (!wanted.sheet.empty()) {
        Ref<SpriteSheet> named = SheetProvider() ? SheetProvider()(wanted.sheet) : nullptr;
        if (!named) named = Load<SpriteSheet>("Sprite Assets/" + wanted.sheet);
        // A text that names a sheet gets its picture from there or not at all: the label's own
        // sheet and the default one aren't asked.
        return named ? named->TryFind(wanted) : nullptr;
    }
    if (own)
        if (const InlinePicture* found = own->TryFind(wanted)) return found;
    return DefaultSheet() ? DefaultSheet()->TryFind(wanted) : nullptr;
}

}  // namespace engine
