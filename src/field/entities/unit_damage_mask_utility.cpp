/*
 * Turns lost health into the strength of a damage mask and writes it to a material. The renderer
 * overloads pass on their own material, and properties a material lacks are skipped.
 */
#include "field/entities/unit_damage_mask_utility.h"

#include "engine/render/material.h"
#include "engine/render/sprite_renderer.h"

#include <algorithm>

namespace game {

namespace {

// The id is looked up at the first call and kept.
PropertyId Intensity() {
    static const PropertyId id = PropertyIdOf(UnitDamageMaskUtility::MaskIntensityProperty);
    return id;
}

PropertyId MaxHeight() {
    static const PropertyId id = PropertyIdOf(UnitDamageMaskUtility::MaskMaxHeightProperty);
    return id;
}

void SetIfPresent(Material* material, PropertyId property, float value) {
    if (material && material->Has(property)) material->SetFloat(property, value);
}

}  // namespace

// Gives the missing share of health: 75 of 100 gives 0.25, and health below zero is capped at 1.
// Full or excess health gives -1 and not 0, as does a maximum of zero or less, which also avoids
// the division.
float UnitDamageMaskUtility::CalculateMaskIntensity(float health, float maximumHealth) {
    if (maximumHealth <= 0) return NoDamageMaskIntensity;
    const float missing = 1 - health / maximumHealth;
    return missing <= 0 ? NoDamageMaskIntensity : std::min(missing, 1.0f);
}

void UnitDamageMaskUtility::ApplyDamageMask(Material* material, std::int64_t health,
                                            std::int64_t maximumHealth) {
    SetIfPresent(material, Intensity(),
                 CalculateMaskIntensity(static_cast<float>(health), static_cast<float>(maximumHealth)));
}

void UnitDamageMaskUtility::ApplyDamageMask(SpriteRenderer* renderer, std::int64_t health,
                                            std::int64_t maximumHealth) {
    if (renderer) ApplyDamageMask(&renderer->OwnMaterial(), health, maximumHealth);
}

// Sets the height as well, which ApplyDamageMask does not touch.
void UnitDamageMaskUtility::DisableDamageMask(Material* material) {
    SetIfPresent(material, Intensity(), NoDamageMaskIntensity);
    SetIfPresent(material, MaxHeight(), DisabledDamageMaskMaxHeight);
}

void UnitDamageMaskUtility::DisableDamageMask(SpriteRenderer* renderer) {
    if (renderer) DisableDamageMask(&renderer->OwnMaterial());
}

// A property is copied only if both materials have it; otherwise the target keeps its value.
void UnitDamageMaskUtility::CopyDamageMask(const Material* source, Material* target) {
    for (const PropertyId property : {Intensity(), MaxHeight()})
        if (source && source->Has(property)) SetIfPresent(target, property, source->GetFloat(property));
}

}  // namespace game
