/*
 * Collects, per tower, what each named source adds to its shots, and turns that into ready hit
 * rules and poison settings. Set changes a source's share and rebuilds the lists, and Append
 * copies them into each shot. Reads go through TryGetCurrent, so shares booked for another tower
 * or an outdated entity have no effect.
 */
#include "skills/services/passive_skill_projectile_service.h"

#include "combat/content/rules/lifesteal_stack_limit.h"
#include "combat/statuses/projectile_status_service.h"
#include "combat/statuses/status_session.h"
#include "field/entities/tower_base.h"
#include "skills/services/life_steal_rule.h"

namespace game {

// One tower's sources together with the lists derived from them. Providers is the truth, and after
// a change to it Rebuild must run, or shots keep the old rules.
struct PassiveSkillProjectileService::Registration {
    struct Provider {
        float PoisonChance = 0, ExecuteChance = 0;
        std::int32_t PoisonStacks = 0, LifestealStacks = 0;
        // Lets Set recognize values that haven't changed and skip the rebuild.
        bool operator==(const Provider&) const = default;
    };

    // The rules are prepared when a provider changes, so that a shot only copies them.
    void Rebuild() {
        HitRules.clear();
        PoisonConfigs.clear();
        // Sources aren't merged: two that give life steal of 2 and 3 stacks produce two rules,
        // each with its own chance.
        for (const auto& [source, provider] : Providers) {
            if (provider.ExecuteChance > 0)
                HitRules.push_back({.Type = ProjectileHitRuleType::LuckyBallExecuteByChance,
                                    .Chance = provider.ExecuteChance,
                                    .SourceTower = Tower});
            // Poison needs both a chance and stacks. With a chance of 20 and 0 stacks the source
            // stays booked but adds no poison.
            if (provider.PoisonStacks > 0 && provider.PoisonChance > 0)
                PoisonConfigs.push_back({provider.PoisonChance, provider.PoisonStacks});
            if (provider.LifestealStacks >= 1)
                HitRules.push_back(MakeSkillLifeStealRule(Tower, provider.LifestealStacks));
        }
    }

    Ref<TowerBase> Tower;
    EntityHandle Entity;
    OrderedMap<std::string, Provider> Providers;
    std::vector<ProjectileHitRuleSpec> HitRules;
    std::vector<ProjectilePoisonChanceConfig> PoisonConfigs;
};

void PassiveSkillProjectileService::Dispose() {
    disposed = true;
    registrations.clear();
}

// Stores one source's share for a tower and leaves the other sources alone.
void PassiveSkillProjectileService::Set(TowerBase* tower, std::string_view source, float poisonChance,
                                        std::int32_t poisonStacks, std::int32_t lifestealStacks,
                                        float executeChance) {
    if (disposed || !tower) return;
    const std::int32_t id = tower->Object().InstanceId();
    // The stacks of poison aren't asked about, because they mean nothing without a chance: chance
    // 0 with 3 stacks and nothing else takes the source away. This path needs no entity, so a
    // share can be taken back even when the tower's entity is no longer valid.
    if (poisonChance <= 0 && lifestealStacks < 1 && executeChance <= 0) {
        const auto* found = registrations.Find(id);
        if (!found || !(*found)->Providers.Remove(source)) return;
        // The last source takes the whole registration with it, so a tower without shares has no
        // entry.
        if ((*found)->Providers.empty())
            registrations.Remove(id);
        else
            (*found)->Rebuild();
        return;
    }
    const EntityHandle entity = session_.EnsureEntity(&tower->Object());
    if (disposed || !entity.IsValid()) return;
    // A reference to the map's slot, so the assignment below fills in a new entry or replaces an
    // outdated one.
    std::shared_ptr<Registration>& registration = registrations[id];
    // The same id with another tower or entity starts empty, so that shares of the former unit
    // don't pass to the new one.
    if (!registration || registration->Tower != tower || registration->Entity != entity)
        registration = std::make_shared<Registration>(Registration{.Tower = tower, .Entity = entity});
    const Registration::Provider provider{poisonChance, executeChance, poisonStacks, lifestealStacks};
    // Setting the same values again leaves the prepared lists as they are.
    if (const auto* before = registration->Providers.Find(source); before && *before == provider) return;
    registration->Providers.InsertOrAssign(std::string(source), provider);
    registration->Rebuild();
}

// Null unless the registration belongs to this very tower and its entity is still current. An
// outdated entry stays in the map until Set replaces it or it is removed.
const PassiveSkillProjectileService::Registration* PassiveSkillProjectileService::TryGetCurrent(
    const TowerBase* tower) const {
    const auto* found =
        tower && !registrations.empty() ? registrations.Find(tower->Object().InstanceId()) : nullptr;
    const bool isCurrent =
        found && (*found)->Tower == tower && session_.IsCurrent(&tower->Object(), (*found)->Entity);
    return isCurrent ? found->get() : nullptr;
}

std::int32_t PassiveSkillProjectileService::GetLifesteal(const TowerBase* tower,
                                                         std::string_view source) const {
    const Registration* registration = TryGetCurrent(tower);
    const auto* provider = registration ? registration->Providers.Find(source) : nullptr;
    return provider ? provider->LifestealStacks : 0;
}

// Sums the sources and applies the limit after each addition. The sum is formed in 64 bits, so two
// large counts can't overflow before they are clamped.
std::int32_t PassiveSkillProjectileService::GetTotalLifesteal(const TowerBase* tower) const {
    std::int32_t total = 0;
    if (const Registration* registration = TryGetCurrent(tower))
        for (const auto& [source, provider] : registration->Providers)
            total = LifestealStackLimit::Clamp(std::int64_t{total} + provider.LifestealStacks);
    return total;
}

// A registration is found only for a tower that isn't null, so the tower can be used below without
// another check.
void PassiveSkillProjectileService::Append(TowerBase* tower, ProjectileHitRuleWriter& writer,
                                           BulletRuntimeSpawnCapture& capture) const {
    const Registration* registration = TryGetCurrent(tower);
    if (!registration) return;
    for (const ProjectileHitRuleSpec& rule : registration->HitRules) writer.Add(rule);
    if (!registration->PoisonConfigs.empty())
        tower->ProjectileStatuses()->AppendProjectilePoisonChances(capture, tower,
                                                                   registration->PoisonConfigs);
}

// Drops the shares of all sources at once. Shots built earlier keep the rules they were given.
void PassiveSkillProjectileService::Release(const SceneObject* owner) {
    if (owner) registrations.Remove(owner->InstanceId());
}

}  // namespace game
