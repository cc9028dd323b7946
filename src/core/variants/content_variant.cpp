/*
 * Reads the content variant profile, checks it and answers from a cached copy which language,
 * pictures and effects apply. The runtime's questions go through Active, which fills the cache on
 * first use, so later edits to the profile show only after Reset. In the standard mode the cache
 * holds no replacements and no disabled effects, and the lookups then let everything through.
 */
#include "core/variants/content_variant.h"

#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"

#include <algorithm>
#include <optional>
#include <unordered_map>

namespace game {

REGISTER_ENUM(ContentVariantMode).All();
using SpriteOverride = ContentVariantProfile::SpriteOverride;
REGISTER_TYPE(ContentVariantProfile::SpriteOverride)
    .Field("Original", &SpriteOverride::Original)
    .Field("Replacement", &SpriteOverride::Replacement);
REGISTER_TYPE(ContentVariantProfile)
    .Field("mode", &ContentVariantProfile::mode)
    .Field("fixedLocaleCode", &ContentVariantProfile::fixedLocaleCode)
    .Field("spriteOverrides", &ContentVariantProfile::spriteOverrides)
    .Field("disabledEffectKeys", &ContentVariantProfile::disabledEffectKeys);

namespace {

struct Variant {
    bool isLanguageLocked = false;
    std::string fixedLocaleCode;
    std::unordered_map<Ref<Sprite>, Ref<Sprite>> sprites;
    std::vector<std::string> disabledEffects;
};
// Empty until a read has succeeded, and again after Reset.
std::optional<Variant> active;

Variant ReadVariant() {
    const Ref<ContentVariantProfile> profile =
        Load<ContentVariantProfile>(ContentVariantProfile::ResourcePath);
    if (!profile) ThrowInvalidOperation("缺少 ContentVariants/ContentVariantProfile 配置。");
    // A loaded number may lie outside the enumeration; without this check it would pass for the
    // standard mode below.
    if (!IsDefinedEnum(profile->mode)) ThrowInvalidOperation("内容版本 Mode 无效。");
    Variant variant{.isLanguageLocked = profile->mode == ContentVariantMode::MainlandReviewed,
                    .fixedLocaleCode = profile->fixedLocaleCode};
    // The standard mode leaves before the locale and the pictures are checked, so mistakes in them
    // surface only in the reviewed mode.
    if (!variant.isLanguageLocked) return variant;
    if (IsBlank(variant.fixedLocaleCode)) ThrowInvalidOperation("过审版本未配置固定 Locale。");
    // The emplace fails when the original is already mapped, so naming a picture twice throws even
    // if both replacements are the same.
    for (const auto& [original, replacement] : profile->spriteOverrides)
        if (!original || !replacement || !variant.sprites.emplace(original, replacement).second)
            ThrowInvalidOperation("内容版本素材映射存在空引用或重复原图。");
    variant.disabledEffects = profile->disabledEffectKeys;
    return variant;
}

// The cache is assigned only once ReadVariant has returned. When it throws, the cache stays empty
// and the next question reads and throws again. The reference holds until Reset.
const Variant& Active() {
    if (!active) active = ReadVariant();
    return *active;
}

// IsKnown searches this list, so a new key must be added here as well as in the class.
constexpr std::string_view kEffects[] = {
    ContentVariantEffects::EnemyDeath, ContentVariantEffects::EnemyDeathPersist,
    ContentVariantEffects::TowerDeath, ContentVariantEffects::MainMenuBloodStain,
    ContentVariantEffects::MainMenuDeathParticle};
// The pooled particles that a variant may switch off, by their index.
constexpr std::string_view kParticles[] = {{},
                                           ContentVariantEffects::EnemyDeath,
                                           ContentVariantEffects::EnemyDeathPersist,
                                           ContentVariantEffects::TowerDeath};

}  // namespace

bool ContentVariantRuntime::IsLanguageLocked() {
    return Active().isLanguageLocked;
}
// Refers into the cache, so a caller must not keep it across Reset.
const std::string& ContentVariantRuntime::FixedLocaleCode() {
    return Active().fixedLocaleCode;
}

// A null sprite comes back as null, because null originals never enter the map.
Ref<Sprite> ContentVariantRuntime::ResolveSprite(const Ref<Sprite>& sprite) {
    const auto& sprites = Active().sprites;
    const auto found = sprites.find(sprite);
    return found == sprites.end() ? sprite : found->second;
}

bool ContentVariantRuntime::IsEffectAllowed(std::string_view key) {
    const auto& disabled = Active().disabledEffects;
    return std::ranges::find(disabled, key) == disabled.end();
}

// Forces the read, so a wrong profile throws here and not at some later question.
void ContentVariantRuntime::Bootstrap() {
    Active();
}
void ContentVariantRuntime::Reset() {
    active.reset();
}

bool ContentVariantEffects::IsKnown(std::string_view key) {
    return std::ranges::find(kEffects, key) != std::end(kEffects);
}

// Only 1 to 3 have a key to ask about. Index 0, negative ones and those from 4 on are allowed
// without reading the profile, and the range tests must come first to guard the array access.
bool ContentVariantEffects::IsParticleAllowed(int index) {
    return index < 1 || index >= static_cast<int>(std::size(kParticles)) ||
           ContentVariantRuntime::IsEffectAllowed(kParticles[index]);
}

}  // namespace game
