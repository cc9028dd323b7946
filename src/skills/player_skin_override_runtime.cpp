/*
 * Keeps one shared set of picture overrides for a single renderer at a time. Setting an override
 * records it by source and shows the winner. Removing one shows the next winner, or the base
 * picture once none is left. The process reset hook drops this state without touching the
 * renderer.
 */
#include "skills/player_skin_override_runtime.h"

#include "engine/base/ordered_map.h"
#include "engine/render/sprite.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/process_hooks.h"

namespace game {
namespace {

struct SkinOverride {
    Ref<Sprite> sprite;
    std::int32_t priority = 0;
};

// The oldest first.
OrderedMap<const void*, SkinOverride> overrides;
Ref<SpriteRenderer> renderer;
Ref<Sprite> baseSprite;

void Forget() {
    overrides.clear();
    renderer = nullptr;
    baseSprite = nullptr;
}

REGISTER_HOOK(ProcessStage::Reset, "PlayerSkinOverrideRuntime", &Forget);

}  // namespace

void PlayerSkinOverrideRuntime::SetOverride(const void* source, SpriteRenderer* targetRenderer,
                                            Sprite* sprite, std::int32_t priority) {
    if (!source || !targetRenderer || !sprite) return;
    if (renderer != targetRenderer) {
        overrides.clear();
        renderer = targetRenderer;
        // Read before an override is drawn, so this is the picture that RemoveOverride puts back.
        baseSprite = targetRenderer->Sprite();
    }
    overrides.InsertOrAssign(source, {sprite, priority});
    ApplyHighestPriorityOverride();
}

void PlayerSkinOverrideRuntime::RemoveOverride(const void* source) {
    if (!overrides.Remove(source)) return;
    if (!overrides.empty()) return ApplyHighestPriorityOverride();
    if (renderer) renderer->SetSprite(baseSprite);
    Forget();
}

void PlayerSkinOverrideRuntime::ApplyHighestPriorityOverride() {
    if (!renderer) return Forget();
    const SkinOverride* winner = nullptr;
    // With >= a later entry wins a tie: priorities 5, 7, 7 in map order end with the third.
    for (const auto& [source, candidate] : overrides)
        if (!winner || candidate.priority >= winner->priority) winner = &candidate;
    if (winner && winner->sprite) renderer->SetSprite(winner->sprite);
}

}  // namespace game
