/*
 * Holds a clamped crystal balance and pays crystals out for dead enemies. While the manager is
 * enabled, an enemy's death leads to a roll against the current drop chance, and a hit sends
 * pickups flying or, where none can fly, credits the balance directly. Each change of the balance
 * passes through Store, which clamps it first and announces it afterwards. Crystals still in
 * flight are not part of the balance until they are credited.
 */
#include "economy/currency_manager.h"

#include "core/events/events_manager.h"
#include "economy/pickups.h"
#include "engine/base/random.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "field/enemies/enemy_base.h"
#include "presentation/effects/particle_manager.h"
#include "run/difficulty/run_difficulty_state.h"
#include "run/loop/level_manager.h"
#include "run/modes/difficulty_manager.h"
#include "run/waves/endless_level_manager.h"
#include "skills/skill_event_manager.h"

namespace game {

Event<std::int32_t> CurrencyManager::OnUpdateCurrency;

namespace {
// The event is static and outlives any one manager, so without this its listeners would be carried
// over a reset.
REGISTER_HOOK(ProcessStage::Reset, "CurrencyManager", [] { CurrencyManager::OnUpdateCurrency.Clear(); });
}

REGISTER_TYPE(CurrencyManager)
    .Field("currencyRange", &CurrencyManager::currencyRange)
    .Field("dropChance", &CurrencyManager::dropChance)
    .Field("dropAmount", &CurrencyManager::dropAmount);

void CurrencyManager::OnEnable() {
    EventsManager::AddEventListening<EventType::T2_OnEnemyDead>(this, &CurrencyManager::OnEnemyDead);
}

void CurrencyManager::OnDisable() {
    EventsManager::RemoveEvent<EventType::T2_OnEnemyDead>(this, &CurrencyManager::OnEnemyDead);
}

void CurrencyManager::Store(std::int64_t requested) {
    // Sums arrive in 64 bits, so adding to or taking from the balance can't overflow before the
    // clamp. With the default range, 9990 + 20 is stored as 9999 and 3 - 5 as 0.
    currency_ = Clamp(ClampToInt32(requested), currencyRange.x, currencyRange.y);
    // Listeners get the clamped balance, and they are called even if it hasn't changed.
    CallUpdateCurrency(currency_);
}

void CurrencyManager::CallUpdateCurrency(std::int32_t balance) {
    OnUpdateCurrency.Raise(balance);
    SkillEventManager::TriggerSkillEvent(ESkillTriggerType::OnCurrencyChanged);
}

void CurrencyManager::GetCurrencyWithAnimation(Vector3 position, std::int32_t amount) {
    auto* generator = CurrencyGenerator::TryGetExisting();
    // Without a generator or its template nothing can carry the crystals, so they are credited at
    // once.
    if (generator && generator->pickupTemplate)
        generator->SpawnCurrencies(position, amount);
    else if (amount > 0)
        GetCurrency(amount);
    if (auto* particles = ParticleManager::TryGetExisting())
        particles->PlayOneShot("OnCurrencyGet", position.XY());
}

void CurrencyManager::CreditPickupsInFlight() {
    auto* generator = CurrencyGenerator::TryGetExisting();
    // With nothing owed the balance is left alone and no event is raised.
    if (const std::int32_t owed = generator ? generator->TakeOwed() : 0; owed > 0) GetCurrency(owed);
}

void CurrencyManager::OnEnemyDead(EnemyBase* enemy, const std::string& /*sourceId*/) {
    if (enemy && Random::Shared().Unit() < GetCurrentDropChance())
        GetCurrencyWithAnimation(enemy->Transform().Position(), dropAmount);
}

float CurrencyManager::GetCurrentDropChance() const {
    const auto* level = LevelManager::TryGetExisting();
    const auto* rounds = EndlessLevelManager::TryGetExisting();
    const auto* difficulty = DifficultyManager::TryGetExisting();
    // A missing manager means ordinary play, round 0 or no snapshot, rather than a failure.
    return ResolveDropChance(dropChance, level && rounds && rounds->IsEndlessMode(),
                             level ? level->Round() : 0,
                             difficulty ? difficulty->CurrentSnapshot() : nullptr);
}

float CurrencyManager::ResolveDropChance(float baseChance, bool isEndless, std::int32_t round,
                                         const RunDifficultySnapshot* snapshot) {
    float chance = baseChance;
    if (isEndless) {
        // The round counts from 0 and the start round from 1, hence the + 1. Round 11 has decayed
        // 0 times and round 16 five times, which takes a base of 0.2 down to 0.1.
        const auto decayedRounds = static_cast<float>(std::max(0, round + 1 - EndlessDropDecayStartRound));
        chance = std::max(EndlessMinDropChance, baseChance - decayedRounds * EndlessDropDecayPerWave);
    }
    // The multiplier comes after the floor, so a small one can still bring the chance below
    // EndlessMinDropChance.
    return Clamp01(chance * DifficultyRewardRules::GetCrystalMultiplier(snapshot));
}

}  // namespace game
