/*
 * Applies the content variant to single scene objects. The sprite component settles its original
 * picture at creation and looks up the replacement whenever it is enabled, while the particle
 * component asks at each Play, so a disabled effect simply doesn't start.
 */
#include "core/variants/content_variant_components.h"

#include "engine/registry/register.h"
#include "engine/render/particle_system.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/object.h"
#include "engine/ui/graphics/image.h"

namespace game {

REGISTER_TYPE(ContentVariantSprite)
    .Field("original", &ContentVariantSprite::original)
    .Field("image", &ContentVariantSprite::image)
    .Field("spriteRenderer", &ContentVariantSprite::spriteRenderer);

void ContentVariantSprite::OnCreate() {
    // Searches only when both are open; if a scene sets one, the other stays empty and untouched.
    if (!image && !spriteRenderer) {
        image = TryGet<Image>();
        spriteRenderer = TryGet<SpriteRenderer>();
    }
    // Must happen before OnEnable writes to the targets, or a replacement would be taken for the
    // original. The image wins over the renderer.
    if (original) return;
    if (image)
        original = image->Sprite();
    else if (spriteRenderer)
        original = spriteRenderer->Sprite();
}

void ContentVariantSprite::OnEnable() {
    // Starts from the original, not from what is shown, so enabling again never replaces a
    // replacement.
    const Ref<Sprite> shown = ContentVariantRuntime::ResolveSprite(original);
    if (image) image->SetSprite(shown);
    if (spriteRenderer) spriteRenderer->SetSprite(shown);
}

REGISTER_TYPE(ContentVariantParticleFeedback)
    .Field("particle", &ContentVariantParticleFeedback::particle)
    .Field("effectKey", &ContentVariantParticleFeedback::effectKey)
    .Operation("Play", &ContentVariantParticleFeedback::Play);

void ContentVariantParticleFeedback::Play() {
    if (particle && ContentVariantRuntime::IsEffectAllowed(effectKey)) particle->Play();
}

}  // namespace game
