/*
 * Describes the catalog's types to the registry and answers lookups in the one catalog asset. The
 * static getters go through Instance, which loads the asset by its resource path, and then scan a
 * list from the front. What they return points into the loaded asset, so callers borrow it and
 * don't own it. A missing asset gives null, just as an unknown key does.
 */
#include "camp/npcs/in_run_event_npc_visual_catalog.h"

#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/render/material.h"
#include "engine/render/sprite.h"
#include "engine/scene/object.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(NpcPresentationEntry)
    .Field("NpcId", &NpcPresentationEntry::NpcId)
    .Field("DisplayTitle", &NpcPresentationEntry::DisplayTitle)
    .Field("DisplayName", &NpcPresentationEntry::DisplayName)
    .Field("BodySprite", &NpcPresentationEntry::BodySprite)
    .Field("ToolSprite", &NpcPresentationEntry::ToolSprite)
    .Field("CampPrefab", &NpcPresentationEntry::CampPrefab)
    .Field("CampPosition", &NpcPresentationEntry::CampPosition)
    .Field("BodyOffset", &NpcPresentationEntry::BodyOffset)
    .Field("ToolOffset", &NpcPresentationEntry::ToolOffset)
    .Field("ToolSpriteAnchor", &NpcPresentationEntry::ToolSpriteAnchor)
    .Field("ShadowOffset", &NpcPresentationEntry::ShadowOffset)
    .Field("BodyScale", &NpcPresentationEntry::BodyScale)
    .Field("ToolScale", &NpcPresentationEntry::ToolScale)
    .Field("ToolBaseAngle", &NpcPresentationEntry::ToolBaseAngle)
    .Field("FlipToolOutward", &NpcPresentationEntry::FlipToolOutward)
    .Field("ToolBehindBody", &NpcPresentationEntry::ToolBehindBody)
    .Field("Floating", &NpcPresentationEntry::Floating)
    .Field("AlwaysInCamp", &NpcPresentationEntry::AlwaysInCamp)
    .Field("CampInteractable", &NpcPresentationEntry::CampInteractable);
REGISTER_TYPE(CampFoodPresentationEntry)
    .Field("Food", &CampFoodPresentationEntry::Food)
    .Field("Sprite", &CampFoodPresentationEntry::Sprite);
REGISTER_TYPE(InRunEventNpcVisualCatalog)
    .Field("CharacterShadow", &InRunEventNpcVisualCatalog::CharacterShadow)
    .Field("ExclamationMark", &InRunEventNpcVisualCatalog::ExclamationMark)
    .Field("CharacterMaterial", &InRunEventNpcVisualCatalog::CharacterMaterial)
    .Field("Entries", &InRunEventNpcVisualCatalog::Entries)
    .Field("Foods", &InRunEventNpcVisualCatalog::Foods);

const InRunEventNpcVisualCatalog* InRunEventNpcVisualCatalog::Instance() {
    return Load<InRunEventNpcVisualCatalog>(ResourcePath).Get();
}

const NpcPresentationEntry* InRunEventNpcVisualCatalog::Get(std::string_view npcId) {
    const InRunEventNpcVisualCatalog* catalog = Instance();
    if (!catalog) return nullptr;
    // The text is compared by content and the first match wins, so a second entry with the same id
    // is not reached. The pointer handed back aims into the vector and would dangle if Entries
    // were ever resized.
    const auto entry = std::ranges::find(catalog->Entries, npcId, &NpcPresentationEntry::NpcId);
    return entry == catalog->Entries.end() ? nullptr : &*entry;
}

Sprite* InRunEventNpcVisualCatalog::GetFoodSprite(CampFoodType food) {
    const InRunEventNpcVisualCatalog* catalog = Instance();
    // None is also the default Food of an entry, so without this test a row left unfilled could
    // match and lend its picture to no food at all.
    if (!catalog || food == CampFoodType::None) return nullptr;
    const auto entry = std::ranges::find(catalog->Foods, food, &CampFoodPresentationEntry::Food);
    return entry == catalog->Foods.end() ? nullptr : entry->Sprite.Get();
}

}  // namespace game
