/*
 * Opens a safe after a delay and drops its rewards as storage items. Request arms a pending
 * opening in round_, Tick counts its delay down and calls Open, and Open marks the round as opened
 * and spawns one reward for each copy the tile multiplier grants. After a first opening Tick may
 * arm a second, the bonus. ResetRound has to run at the start of each shop, since it clears round_
 * and sets the saved mark that tells a restored run whether the safe still has to open.
 */
#include "mechanics/genes/safe_runtime.h"

#include "combat/unit_state/state/unit_state.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "engine/base/numbers.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/world.h"
#include "field/entities/gene_base.h"
#include "field/maps/special_terrain_tiles.h"
#include "mechanics/genes/economy_charge_source.h"
#include "presentation/effects/classified_safe_open_effect.h"
#include "run/loop/level_manager.h"
#include "save/save_manager.h"

namespace game {

namespace {

// Added to the round, these give each roll of one round a number of its own.
constexpr std::int32_t kDoubleOpenRoll = 48612;
constexpr std::int32_t kBonusOpeningRoll = 9973;
constexpr std::int32_t kNextCopyRoll = 17389;
constexpr std::int32_t kTopRewardRoll = 99999;

constexpr float kBonusDelay = 0.15f;

// Saved with the safe: 1 from the start of a shop until it has opened or no key has asked it to.
const NoteKey kDueKey("Gene.Safe.Due");

std::int32_t CurrentRound() {
    const LevelManager* level = LevelManager::TryGetExisting();
    return level ? level->Round() : 0;
}

}  // namespace

SafeRuntime::SafeRuntime(GeneBase& gene, const EconomyChargeConfiguration& configuration)
    : gene_(&gene), configuration_(configuration) {}

// The mark is read on a restore and set otherwise. A mark of 0, or a missing unit state, counts as
// opened, so Request then refuses. Keys get the next frame to ask; Tick drops the mark after that
// if none did.
void SafeRuntime::ResetRound() {
    round_ = {};
    if (!gene_) return;
    keyFrame_ = gene_->Clock().Frame() + 1;
    keysHaveAsked_ = false;
    if (SaveManager::IsRunBeingRestored())
        round_.opened =
            !gene_->UnitState() || gene_->UnitState()->GetPersistentMechanismInteger(kDueKey) == 0;
    else
        SetDue(true);
}

void SafeRuntime::SetDue(bool isDue) {
    UnitState* state = gene_ ? gene_->UnitState() : nullptr;
    if (state && (state->GetPersistentMechanismInteger(kDueKey) != 0) != isDue)
        state->SetMechanismValue(kDueKey, isDue ? 1 : 0);
}

bool SafeRuntime::Request(bool lucky, float doubleOpenChance, float openDelay) {
    if (!EconomyChargeSource::IsAvailable(gene_.Get()) || round_.opened) return false;
    const float delay = std::max(0.0f, openDelay);
    if (round_.pending)
        round_.delay = std::min(round_.delay, delay);
    else
        round_ = {.pending = true, .delay = delay, .frame = gene_->Clock().Frame() + 1};
    if (lucky) round_.chance = std::max(round_.chance, Clamp(doubleOpenChance, 0.0f, 100.0f));
    return true;
}

void SafeRuntime::Tick(float deltaSeconds) {
    // The first tick from keyFrame_ on only sets keysHaveAsked_; the one after it looks for a
    // request. Deciding in the first would depend on whether this safe or the keys tick earlier.
    if (keyFrame_ && gene_ && gene_->Clock().Frame() >= *keyFrame_ && std::exchange(keysHaveAsked_, true)) {
        keyFrame_.reset();
        if (!round_.pending) SetDue(false);
    }
    if (!round_.pending || !EconomyChargeSource::IsAvailable(gene_.Get()) ||
        gene_->Clock().Frame() < round_.frame)
        return;
    round_.delay -= deltaSeconds;
    if (round_.delay > 0) return;

    const bool isBonus = std::exchange(round_.pendingBonus, false);
    round_.pending = false;
    if (!Open(isBonus) || isBonus || round_.chance <= 0 || !gene_) return;
    // A chance of 30 opens again on a roll of 0.2, as 30 > 20, but not on 0.4. From 100 up no roll
    // is made.
    if (round_.chance >= 100 || round_.chance > 100 * Roll(CurrentRound() + kDoubleOpenRoll)) {
        round_.pending = round_.pendingBonus = true;
        round_.delay = kBonusDelay;
    }
}

bool SafeRuntime::Open(bool bonus) {
    if (!EconomyChargeSource::IsAvailable(gene_.Get())) return false;
    if (bonus ? !round_.opened || std::exchange(round_.bonusOpened, true) : round_.opened) return false;
    round_.opened = true;
    SetDue(false);
    if (!gene_) return false;
    PlayBounce();
    // In round 3 the first opening rolls with 4 and its second copy with 4 + 17389 = 17393; the
    // bonus starts at 4 + 9973 = 9977.
    const std::int32_t firstRoll = CurrentRound() + 1 + (bonus ? kBonusOpeningRoll : 0);
    const std::int32_t copies = SnowAmplifierTiles::GetMultiplier(&gene_->Object());
    for (std::int32_t copy = 0; copy < copies && gene_; ++copy)
        SpawnReward(firstRoll + copy * kNextCopyRoll, copy == 0);
    return true;
}

float SafeRuntime::Roll(std::int32_t rollRound) const {
    SaveManager* saves = SaveManager::TryGetExisting();
    return SafeRandomRules::Roll(static_cast<std::uint32_t>(saves ? saves->EnsureSingleRunRandomSeed() : 0),
                                 static_cast<std::uint32_t>(gene_->Persistence()->EntityID()),
                                 static_cast<std::uint32_t>(rollRound));
}

void SafeRuntime::SpawnReward(std::int32_t rollRound, bool playEffect) {
    using Tier = ClassifiedSafeEffectTier;
    const auto [itemId, tier] = [&]() -> std::pair<std::string, Tier> {
        switch (configuration_.SelectSafeReward(100 * Roll(rollRound))) {
            case SafeReward::GoldRing: return {"P_GoldRing", Tier::Rank2};
            case SafeReward::GoldWatch: return {"P_GoldWatch", Tier::Rank3};
            case SafeReward::PropertyDeed: return {"P_PropertyDeed", Tier::Rank4};
            // A second roll picks between the two top rewards. Reusing the first would tie the
            // pick to the range of numbers that selects this tier.
            case SafeReward::Top:
                return {Roll(rollRound + kTopRewardRoll) < 0.5f ? "P_TopSecret" : "P_CenturyDiamond",
                        Tier::Rank5};
            default: return {"", Tier::None};
        }
    }();
    const Vector3 position = gene_->Transform().Position();
    if (playEffect)
        ClassifiedSafeOpenEffect::Play(position, tier, gene_->Object().TryGetBelow<SpriteRenderer>());

    StorageBoxController* storage = StorageBoxController::TryGetExisting();
    StorageBoxItem* item = storage && !itemId.empty() ? storage->StoreNew(itemId) : nullptr;
    if (!item) return;
    item->GridUnit()->SetPosition(position.XY());
    item->ApplyPopForce();
}

void SafeRuntime::PlayBounce() {
    // Killing the running bounce puts the scale back through its OnKill, so that the scale read
    // below is the resting one and repeated bounces don't add up.
    bounce_.Kill();
    SpriteRenderer* picture = gene_->Object().TryGetBelow<SpriteRenderer>();
    engine::Transform& body = picture ? picture->Transform() : gene_->Transform();
    KillTweens(body);
    const Vector3 scale = body.LocalScale();
    const auto restore = [shown = Ref<engine::Transform>(&body), scale] {
        if (shown) shown->SetLocalScale(scale);
    };
    bounce_ =
        Sequence()
            .Append(ScaleTo(body, {1.18f * scale.x, 0.82f * scale.y, scale.z}, 0.08).SetEase(Ease::OutQuad))
            .Append(ScaleTo(body, scale, 0.18).SetEase(Ease::OutBack))
            .SetTarget(body)
            .OnComplete(restore)
            .OnKill(restore);
}

void SafeRuntime::Dispose() {
    round_.pending = false;
    bounce_.Kill();
}

}  // namespace game
