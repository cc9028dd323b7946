// Skills that sow seeds, ripen them, and double them.

#include "core/events/events_manager.h"
#include "engine/base/random.h"
#include "seeds/seed_manager.h"
#include "skills/catalogue/skill_kit.h"

namespace game::skill_kit {
namespace {

// Answers the runtime ids of the seeds that became enhanced fruits. When there are too many, lots are drawn.
std::vector<std::int32_t> Ripen(std::size_t most) {
    SeedManager* seeds = SeedManager::TryGetExisting();
    std::vector<SeedHandle> handles;
    if (seeds) seeds->GetAllSeedsNonAlloc(handles);
    if (handles.size() > most) {
        Random::Shared().Shuffle(handles);
        handles.resize(most);
    }
    std::vector<std::int32_t> ripened;
    for (const SeedHandle handle : handles)
        if (SeedReadonlyData seed;
            seeds->TryGetReadonly(handle, seed) && seeds->ActivateSeedFromStoredSource(handle, true))
            ripened.push_back(seed.RuntimeId);
    return ripened;
}

// A new fruit may be doubled.
class Skill_Peanut : public StandingSkill {
public:
    explicit Skill_Peanut(SkillDataSO& data) : StandingSkill(data) {
        fruits = SeedManager::OnFruitCreated.Subscribe([this](const SeedEventPayload& fruit, bool mayDouble) {
            const float extraFruitChance = Value(0);
            if (!mayDouble || !Rolls(extraFruitChance)) return;
            SeedManager::Instance()->SpawnFruitCopy(fruit.Handle, false);
            PlayBounce();
        });
    }
    void Cleanup() override { fruits.Disconnect(); }

private:
    Subscription fruits;
};
REGISTER_SKILL(Skill_Peanut);

// A new seed may be doubled.
class Skill_SowingBag : public StandingSkill {
public:
    explicit Skill_SowingBag(SkillDataSO& data) : StandingSkill(data) {
        seeds = SeedManager::OnSeedPlaced.Subscribe([this](const SeedEventPayload& seed, bool mayDouble) {
            const float extraSeedChance = Value(0);
            if (!mayDouble || !Rolls(extraSeedChance)) return;
            SeedManager::Instance()->PlaceSeed(
                {seed.Position, 0}, seed.IsEnhanced, seed.SeedBaseDamage, seed.SeedSourceID,
                seed.SeedSourceTower.Get(), seed.SeedSourceEntityID, false, seed.Inherited, seed.RuntimeId);
            PlayBounce();
        });
    }
    void Cleanup() override { seeds.Disconnect(); }

private:
    Subscription seeds;
};
REGISTER_SKILL(Skill_SowingBag);

// Each second of a combat, a few seeds ripen.
class Skill_PhoticPanel : public StandingSkill {
public:
    using StandingSkill::StandingSkill;
    void LogicUpdate() override {
        StandingSkill::LogicUpdate();
        triggerTimer = Helpers::IsInCombat() ? triggerTimer + FrameSeconds() : 0;
        const auto conversionCountPerSecond = static_cast<std::size_t>(Count(Value(0)));
        for (; triggerTimer >= TriggerInterval; triggerTimer -= TriggerInterval)
            if (!Ripen(conversionCountPerSecond).empty()) PlayBounce();
    }

private:
    static constexpr float TriggerInterval = 1;
    float triggerTimer = 0;
};
REGISTER_SKILL(Skill_PhoticPanel);

// All seeds ripen. A cast that finds none is free.
class Skill_Ethylene : public CountedSkill {
public:
    using CountedSkill::CountedSkill;
    using CountedSkill::Execute;
    void UpdateValues() override { SetUsesPerWave(static_cast<float>(Count(Value(0, 2), 1))); }
    void Execute() override {
        if (!CheckCanExecute()) return;
        const std::vector<std::int32_t> ripened = Ripen(std::numeric_limits<std::size_t>::max());
        for (const std::int32_t id : ripened) BondEffects::MarkEthyleneEnhancedFruit(id);
        if (!ripened.empty()) CountedSkill::Execute();
    }
};
REGISTER_SKILL(Skill_Ethylene);

// An enemy may leave a seed, as strong as whatever killed it.
class Skill_Beetle : public StandingSkill {
public:
    explicit Skill_Beetle(SkillDataSO& data) : StandingSkill(data) {
        EventsManager::AddEventListening<EventType::T2_OnEnemyDead>(this, &Skill_Beetle::OnEnemyDead);
    }
    void Cleanup() override {
        EventsManager::RemoveEvent<EventType::T2_OnEnemyDead>(this, &Skill_Beetle::OnEnemyDead);
    }

private:
    void OnEnemyDead(EnemyBase* enemy, const std::string& sourceId) {
        SeedManager* seeds = SeedManager::TryGetExisting();
        const float seedSpawnChance = Value(0);
        if (!enemy || !seeds || !Rolls(seedSpawnChance)) return;
        const SceneObject* killer =
            enemy->LastDeathSourceObject() ? enemy->LastDeathSourceObject() : enemy->LastDamageSourceObject();
        const std::int32_t killingSeed = enemy->LastDeathSourceSeedRuntimeId() > 0
                                             ? enemy->LastDeathSourceSeedRuntimeId()
                                             : enemy->LastDamageSourceSeedRuntimeId();
        SeedSource source{sourceId.empty() ? enemy->LastDamageSourceID() : sourceId, {}, 0};
        std::int32_t damage = 0;
        if (SeedReadonlyData seed; killingSeed > 0 && seeds->TryGetReadonlyByRuntimeId(killingSeed, seed)) {
            damage = seed.FruitDamage > 0 ? seed.FruitDamage : seed.SeedBaseDamage;
            source = seed.FruitSourceID.empty() ? seed.SourceOfSeed() : seed.SourceOfFruit();
        } else if (TowerBase* tower = killer ? killer->TryGet<TowerBase>() : nullptr) {
            source.Tower = tower;
            if (tower->UnitState()) damage = Count(tower->ReadPropertyValue(EUnitProperty::Atk));
        }
        source = source.Completed();
        seeds->PlaceSeed({enemy->Transform().Position().XY(), 0}, false,
                         damage > 0 ? damage : enemy->LastDamageAmount(),
                         source.ID.empty() ? sourceId : source.ID, source.Tower.Get(), source.EntityID);
        PlayBounce();
    }
};
REGISTER_SKILL(Skill_Beetle);

}  // namespace
}  // namespace game::skill_kit
