#include "mechanics/links/linked_combat_session.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/session/combat_host_services.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/freezing_service.h"
#include "combat/unit_state/persistence/progress_arithmetic.h"
#include "core/events/events_manager.h"
#include "engine/base/scratch_list.h"
#include "field/entities/tower_base.h"
#include "mechanics/genes/mana_resource_service.h"
#include "mechanics/towers/ice_cream_armor_rule.h"
#include "mechanics/towers/sheep_runtime_service.h"
#include "run/loop/level_manager.h"

#include <cmath>

namespace game {

using enum LinkedCombatTrigger;

std::int32_t LinkedCombatContribution::AdvanceInterval(float seconds) {
    if (rule.interval <= 0) return 0;
    const double total = static_cast<double>(elapsed) + seconds;
    elapsed = static_cast<float>(std::fmod(total, rule.interval));
    return ManaArithmetic::SaturatingMultiplyPositive(rule.value, ToInt32(std::floor(total / rule.interval)));
}

std::int32_t LinkedCombatContribution::AdvanceKill() {
    if (++counter < rule.auxiliaryValue) return 0;
    counter = 0;
    return rule.value;
}

LinkedCombatSession::LinkedCombatSession(const StatusSession& session)
    : session_(session), sources_(session) {
    freezes_ = session.services.Freezing()->EnemyFrozen.Subscribe(this, &LinkedCombatSession::OnEnemyFrozen);
    EventsManager::AddEventListening<EventType::T2_OnEnemyDeadIndividual>(
        this, &LinkedCombatSession::OnEnemyKilled);
}

void LinkedCombatSession::BindLevel(LevelManager* level) {
    if (disposed_ || level_.Get() == level) return;
    levelEvents_.Clear();
    level_ = level;
    if (!level) return;
    levelEvents_ += level->OnCombatStart.Subscribe(this, &LinkedCombatSession::OnCombatStart);
    levelEvents_ += level->OnCombatEnd.Subscribe(this, &LinkedCombatSession::OnCombatEnd);
}

void LinkedCombatSession::Dispose() {
    if (std::exchange(disposed_, true)) return;
    levelEvents_.Clear();
    freezes_.Disconnect();
    EventsManager::RemoveEvent<EventType::T2_OnEnemyDeadIndividual>(this,
                                                                    &LinkedCombatSession::OnEnemyKilled);
    sources_.Clear();
    targets_ = {};
}

// ---- who gives and who gets

void LinkedCombatSession::RegisterSource(SceneObject* gene, EntityHandle entity,
                                         const LinkedCombatRuleSet& rules) {
    if (disposed_ || !gene) return;
    RemoveSource(gene->InstanceId());
    sources_.Add(*gene, entity, rules);
    BindLevel(LevelManager::TryGetExisting());
}

void LinkedCombatSession::RemoveSource(std::int32_t objectId) {
    if (!sources_.Remove(objectId)) return;
    for (const auto& [id, target] : targets_)
        std::erase_if(target->Contributions, [&](const auto& one) { return one.sourceId == objectId; });
}

void LinkedCombatSession::Apply(SceneObject* object, AbilitySystemComponent* system, std::int32_t sourceId,
                                std::int32_t applicationCount) {
    const auto source = sources_.FindLive(sourceId);
    if (!IsActive() || !source || !system || session_.Find(object) != system) return;
    const TargetPtr* known = targets_.Find(object->InstanceId());
    const TargetPtr target = known ? *known : std::make_shared<Target>();
    targets_.InsertOrAssign(object->InstanceId(), target);
    if (target->Entity != system->Owner()) *target = {{object, system->Owner(), {}}, {}};
    if (!target->EnsureAbility(session_, *system, LinkedCombatContent::PassiveAbilityAssetId,
                               "链接战斗事件") ||
        sources_.FindLive(sourceId) != source)
        return;
    std::erase_if(target->Contributions, [&](const auto& one) { return one.sourceId == sourceId; });
    for (std::int32_t application = 0; application < applicationCount; ++application)
        for (std::int32_t i = 0; i < source->Providers.count; ++i)
            target->Contributions.push_back({source->Providers.Get(i), sourceId});
    BindLevel(LevelManager::TryGetExisting());
}

void LinkedCombatSession::ClearTargetContributions(const SceneObject* object) {
    if (const TargetPtr* target = object ? targets_.Find(object->InstanceId()) : nullptr)
        (*target)->Contributions.clear();
}

void LinkedCombatSession::ReleaseEntity(std::int32_t objectId, bool forgetReusableState) {
    RemoveSource(objectId);
    if (const TargetPtr* target = targets_.Find(objectId)) **target = {};
    if (forgetReusableState) targets_.Remove(objectId);
}

bool LinkedCombatSession::IsCurrent(const Target& target) const {
    return IsActive() && target.OwnerObject && session_.IsCurrent(target.OwnerObject.Get(), target.Entity);
}

// ---- armor

void LinkedCombatSession::OnCombatStart() {
    std::vector<EntityHandle> entities;
    for (const auto& [id, target] : targets_)
        if (!target->Contributions.empty() && IsCurrent(*target)) entities.push_back(target->Entity);
    for (const EntityHandle entity : entities) {
        GameplayEvent event;
        event.customEventId = CombatStartEventId;
        event.source = event.target = entity;
        if (IsActive()) session_.world.SendEvent(entity, event);
    }
}

void LinkedCombatSession::ApplyCombatStartArmor(EntityHandle entity) {
    SceneObject* object = session_.entityMap.TryGetObject(entity);
    const TargetPtr* known = object ? targets_.Find(object->InstanceId()) : nullptr;
    if (!known) return;
    const TargetPtr target = *known;
    // Gaining armor has listeners, which may change the links or remove the unit.
    for (const LinkedCombatContribution& one : std::vector(target->Contributions)) {
        if (!IsCurrent(*target) || target->Entity != entity) return;
        const auto source = sources_.FindLive(one.sourceId);
        auto* unit = object->TryGet<FieldItem>();
        if (!source || !unit) continue;
        if (one.rule.kind == LanolinArmorOnCombatStart) {
            unit->AddArmor(session_.services.SheepRuntime()->LanolinVial()->ResolveCombatStartArmor(
                source->OwnerObject.Get(), one.rule.value));
        } else if (one.rule.kind == ArmorOnCombatStart) {
            const float multiplier = session_.services.IceCreamArmor()->Multiplier();
            unit->AddArmor(one.rule.usesIceCreamMultiplier
                               ? IceCreamGameplayRules::ResolveCombatStartArmor(one.rule.value, multiplier)
                               : one.rule.value);
        }
    }
}

// ---- mana

// All awards are collected before the first is given, since mana has listeners too.
void LinkedCombatSession::DispatchMana(
    LinkedCombatTrigger trigger, FunctionRef<std::int32_t(Target&, LinkedCombatContribution&)> amountDue) {
    struct LinkedManaAward {
        Ref<SceneObject> object;
        EntityHandle entity;
        std::int32_t amount;
    };
    const ScratchList<LinkedManaAward> awards;
    for (const auto& [id, target] : targets_)
        for (LinkedCombatContribution& one : target->Contributions) {
            if (one.rule.kind != trigger || one.rule.value <= 0 || !IsCurrent(*target) ||
                !HasLiveSource(one.sourceId))
                continue;
            if (const std::int32_t amount = amountDue(*target, one); amount > 0)
                awards->push_back({target->OwnerObject, target->Entity, amount});
        }
    for (const LinkedManaAward& award : *awards)
        if (IsActive())
            session_.services.ManaResources()->AddMana(award.object.Get(), award.entity, award.amount);
}

void LinkedCombatSession::Tick(float deltaSeconds) {
    if (deltaSeconds <= 0 || !level_ || LevelManager::CurrentState() != LevelState::Combat) return;
    DispatchMana(ManaOnCombatInterval,
                 [&](Target&, LinkedCombatContribution& one) { return one.AdvanceInterval(deltaSeconds); });
}

void LinkedCombatSession::OnCombatEnd() {
    for (const auto& [id, target] : targets_)
        for (LinkedCombatContribution& one : target->Contributions) one.elapsed = 0;
}

void LinkedCombatSession::OnEnemyFrozen(EnemyBase* /*enemy*/, bool /*fromWaterPuddle*/) {
    DispatchMana(ManaOnEnemyFrozen, [](Target&, LinkedCombatContribution& one) { return one.rule.value; });
}

void LinkedCombatSession::OnEnemyKilled(EnemyBase* /*enemy*/, std::int32_t killerId) {
    DispatchMana(ManaOnOwnerKill, [&](Target& target, LinkedCombatContribution& one) {
        const auto* tower = target.OwnerObject->TryGet<TowerBase>();
        return tower && tower->Persistence()->EntityID() == killerId ? one.AdvanceKill() : 0;
    });
}

}  // namespace game
