#include "mechanics/towers/guard_commander_mark_service.h"

#include "catalog/damage/damage_info.h"
#include "catalog/damage/damage_int_math.h"
#include "engine/render/sprite_renderer.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/traits/enemy_trait_queries.h"
#include "field/entities/tower_base.h"
#include "mechanics/towers/guard_tower_rules.h"
#include "skills/new_meta_skill_runtime.h"

namespace game {
namespace {

constexpr float kMarkedDamageFactor = 1.5f;
constexpr std::string_view kIconName = "ME_Icon_20";

}  // namespace

SpriteRenderer* GuardCommanderMarkService::GetMarkRenderer(const EnemyBase* enemy) {
    const SceneObject* icon = enemy ? enemy->Object().FindBelow(kIconName) : nullptr;
    return icon ? icon->TryGet<SpriteRenderer>() : nullptr;
}

bool GuardCommanderMarkService::IsMarked(const EnemyBase* enemy) const {
    return enemy && marks_.Contains(enemy->Object().InstanceId());
}

void GuardCommanderMarkService::Apply(EnemyBase* enemy) {
    if (disposed_ || !enemy || enemy->HasDebuffImmunity()) return;
    const bool isNew = !IsMarked(enemy);
    MarkState& mark = marks_[enemy->Object().InstanceId()];
    if (isNew) {
        mark.Enemy = enemy;
        mark.Renderer = GetMarkRenderer(enemy);
        mark.Amplification = enemy->OnCombatDamageBefore.Subscribe([&mark](DamageInfo& hit) {
            ModifyDamage(mark, hit);
            return true;
        });
    } else if (NewMetaSkillRuntime::CommandWhistleEnabled() &&
               mark.Stack < std::numeric_limits<std::int32_t>::max()) {
        ++mark.Stack;
    }
    // That trait's visual shows the mark in its own way.
    if (mark.Renderer) mark.Renderer->SetEnabled(!EnemyTraitQueries::HasTrait(enemy, "GE_ET_FrenzyMark"));
    Changed.Raise(enemy, true);
}

void GuardCommanderMarkService::ModifyDamage(const MarkState& mark, DamageInfo& hit) {
    if (hit.guardMarkDamageAmplified || hit.isDotDamage || hit.sourceKind != DamageSourceKind::Bullet) return;
    const TowerBase* tower = hit.sourceTower.Get();
    if (!tower && hit.sourceObj) tower = hit.sourceObj->TryGet<TowerBase>();
    if (!GuardTowerRules::IsGuardFamilyTower(tower)) return;
    hit.guardMarkDamageAmplified = true;
    const float forEachStack = std::max(0.0f, NewMetaSkillRuntime::CommandWhistleExtraDamageFraction());
    hit.damage = DamageIntMath::Multiply(hit.damage,
                                         kMarkedDamageFactor + forEachStack * static_cast<float>(mark.Stack));
}

void GuardCommanderMarkService::Remove(SceneObject* target) {
    const MarkState* mark = target ? marks_.Find(target->InstanceId()) : nullptr;
    if (!mark) return;
    const Ref<EnemyBase> enemy = mark->Enemy;
    if (mark->Renderer) mark->Renderer->SetEnabled(false);
    marks_.Remove(target->InstanceId());
    if (enemy) Changed.Raise(enemy.Get(), false);
}

void GuardCommanderMarkService::Clear() {
    std::vector<Ref<EnemyBase>> marked;
    for (const auto& [objectId, mark] : marks_) marked.push_back(mark.Enemy);
    for (const Ref<EnemyBase>& enemy : marked)
        if (enemy) Remove(&enemy->Object());
    marks_.clear();
}

void GuardCommanderMarkService::Dispose() {
    if (std::exchange(disposed_, true)) return;
    Clear();
    Changed.Clear();
}

}  // namespace game
