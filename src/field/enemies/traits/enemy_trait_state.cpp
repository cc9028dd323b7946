/*
 * Runs one trait on one enemy, from its activation to the undoing of all it changed. Activate
 * subscribes the rule's hooks, runs the rule and puts up the visual, and the hooks then pass hits,
 * attacks and death on to the rule's functions. Attributes, statuses, subscriptions and undo
 * actions are collected as they are made, and Dispose takes them all back. Almost any call may end
 * the trait or the enemy's life, so IsCurrent is asked again between steps. A trait that is used
 * up only sets a timer, and the service's Tick releases it later.
 */
#include "field/enemies/traits/enemy_trait_state.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/damage/damage_info.h"
#include "combat/statuses/status_session.h"
#include "core/logging/game_log.h"
#include "core/pools/object_pool.h"
#include "engine/base/cleanup_batch.h"
#include "engine/content/assets.h"
#include "engine/render/sprite_renderer.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/enemies/presentation/enemy_view_controller.h"
#include "field/enemies/traits/enemy_trait_refraction.h"
#include "field/enemies/traits/trait_visuals.h"
#include "presentation/audio/audio_manager.h"
#include "presentation/effects/particle_manager.h"

namespace game {
namespace {

using TraitState = EnemyTraitService::TraitState;

constexpr std::string_view kIdPrefix = "GE_ET_";
constexpr std::string_view kFlyId = "GE_ET_Fly";
// Setting and clearing the bonus must use the same key, so that a ratio of 0 replaces the earlier
// value.
constexpr std::string_view kFrenzySpeedSource = "EnemyTrait.FrenzyMark";

}  // namespace

TraitState::TraitState(EnemyTraitService& service, EnemyBase& enemy, EntityHandle entity,
                       const EnemyTraitRule& rule, EnemyTraitConfiguration configuration)
    : service_(service),
      enemy_(enemy),
      entity_(entity),
      rule_(rule),
      configuration_(std::move(configuration)) {}

// The hooks come first, so that events caused by the activation rule already reach the trait. The
// view is told only after the visual has been tried, and afterVisual relies on that order too.
// Each step is skipped once the trait has ended.
void TraitState::Activate() {
    if (!IsCurrent()) return;
    SubscribeHooks();
    if (rule_.activate) rule_.activate(*this);
    if (IsCurrent()) CreateVisual();
    if (IsCurrent() && enemy_->ViewController())
        enemy_->ViewController()->HandleEnemyTraitChanged(Id(), true);
    if (IsCurrent() && rule_.afterVisual) rule_.afterVisual(*this);
}

// ---- hooks; each holds on to the state, because its rule may end the trait

void TraitState::SubscribeHooks() {
    EnemyBase& enemy = *enemy_;
    // The lambdas hold a bare pointer, since a shared one would make the state keep itself alive.
    // Dispose clears the subscriptions, and shared_from_this keeps the state for the length of a
    // call. It needs an owning shared_ptr, so this can't run in the constructor.
    Listen(enemy.OnUnitDead.Subscribe([this] { shared_from_this()->OnDead(); }));
    // Subscribed only when the rule has such a function, which is why the handlers call it without
    // a null check.
    if (rule_.beforeHit)
        Listen(enemy.OnCombatDamageBefore.Subscribe(
            [this](DamageInfo& hit) { return shared_from_this()->BeforeHit(hit); }));
    if (rule_.hurt)
        Listen(
            enemy.OnHPChanged.Subscribe([this](DamageInfo& hit) { shared_from_this()->OnHpChanged(hit); }));
    if (rule_.beforeAttack)
        Listen(enemy.OnCombatAttackBefore.Subscribe(
            [this](DamageInfo& attack) { shared_from_this()->RunOnTarget(rule_.beforeAttack, attack); }));
    if (rule_.attackHit)
        Listen(enemy.OnCombatAttackHit.Subscribe(
            [this](DamageInfo& attack) { shared_from_this()->RunOnTarget(rule_.attackHit, attack); }));
}

// True lets the hit go on, so a trait that has ended or is used up never blocks one.
bool TraitState::BeforeHit(DamageInfo& hit) {
    return !IsCurrent() || consumed_ || rule_.beforeHit(*this, hit);
}

// Hits that did less than 1 damage, counting wounds apart, don't trigger the rule, and neither
// does one that brings health below 1.
void TraitState::OnHpChanged(DamageInfo& hit) {
    if (IsCurrent() && !consumed_ && enemy_->Health() >= 1 && (hit.damage >= 1 || hit.woundBonusDamage >= 1))
        rule_.hurt(*this, hit);
}

void TraitState::RunOnTarget(void (*rule)(TraitState&, SceneObject&), const DamageInfo& attack) {
    if (IsCurrent() && attack.targetObj) rule(*this, *attack.targetObj);
}

void TraitState::OnDead() {
    if (!IsCurrent()) return;
    CombatCleanupBatch batch;
    // The death rule runs while the trait still holds. The release follows even if the rule
    // throws, unless the rule has already ended the trait.
    if (rule_.dead) batch.Run([&] { rule_.dead(*this); });
    if (enemy_ && !disposed_) batch.Run([&] { service_.Release(&enemy_->Object()); });
    batch.ThrowIfFailed();
}

// ---- attributes and statuses

AttributeContributionService& TraitState::Attributes() const {
    return *service_.session_.services.AttributeContributions();
}

AttributeContributionHandle TraitState::AddAttribute(EUnitProperty property, EPropertyBonusType bonus,
                                                     float amount) {
    if (!IsCurrent()) return {};
    AttributeContributionHandle handle;
    // The source name combines trait, property and bonus type, so one trait can add to several
    // properties without its entries colliding.
    Attributes().SetSource(handle, &enemy_->Object(), entity_,
                           Format("EnemyTrait.{0}.{1}.{2}", Id(), EnumName(property), EnumName(bonus)),
                           property, bonus, amount);
    // Setting the source may have ended the trait. Dispose has then emptied the list already and
    // would never see this handle, so it is taken off here.
    if (IsCurrent()) return contributions_.emplace_back(handle);
    Attributes().Remove(handle);
    return {};
}

void TraitState::RemoveAttribute(AttributeContributionHandle& handle) {
    // Erased by value before the exchange empties the handle, or nothing in the list would match
    // and Dispose would remove the contribution again.
    std::erase(contributions_, handle);
    Attributes().Remove(std::exchange(handle, {}));
}

void TraitState::RetainEffect(const OwnedStatusEffect& effect) {
    // A status that arrives after the trait has ended would have no one to remove it, so it goes
    // at once.
    if (IsCurrent())
        statuses_.push_back(effect);
    else
        effect.Remove();
}

void TraitState::RecalculateWeight(float totalWeight) {
    if (!IsCurrent()) return;
    // The old bonus goes first, or the two would add up. With 0.05 attack per weight, a total of
    // 100 gives 5, and a negative setting counts as 0.
    RemoveAttribute(attackEffect_);
    attackEffect_ = AddAttribute(EUnitProperty::Atk, EPropertyBonusType::AddValue,
                                 std::max(configuration_.attackPerWeight, 0.0f) * totalWeight);
}

void TraitState::FlushWeightConsumer(float totalWeight) {
    if (std::exchange(weightAttackDirty_, false) && IsCurrent() && !enemy_->IsDead())
        RecalculateWeight(totalWeight);
}

void TraitState::SetMarked(bool isMarked) {
    // Taking the mark off is still allowed once disposed_ is set, because Restore does it then.
    // Putting one on is not, as nothing would undo it.
    const auto canChange = [&] { return MatchesEntity() && !(disposed_ && isMarked); };
    if (!canChange() || std::exchange(marked_, isMarked) == isMarked) return;
    // A ratio of 0.4 becomes 40 for the percent bonuses, but stays 0.4 as a factor of the body's
    // top speed, which must rise too for the extra speed to show. Unmarking passes 0 there.
    const float ratio = isMarked ? std::max(configuration_.markedSpeedBonusRatio, 0.0f) : 0;
    if (isMarked) {
        frenzyMoveEffect_ = AddAttribute(EUnitProperty::MoveSpeed, EPropertyBonusType::Percent, ratio * 100);
        frenzyAttackSpeedEffect_ =
            AddAttribute(EUnitProperty::AttackSpeed, EPropertyBonusType::Percent, ratio * 100);
    } else {
        RemoveAttribute(frenzyMoveEffect_);
        RemoveAttribute(frenzyAttackSpeedEffect_);
    }
    // Asked again, because the attribute changes may have ended the trait or the enemy's life.
    if (canChange() && enemy_->MovementController())
        enemy_->MovementController()->SetStatusMaxSpeedBonus(
            kFrenzySpeedSource, enemy_->Data()->RbMaxSpeed * enemy_->RuntimeEnemySpeedFactor() * ratio);
    if (auto* look = visual_ ? visual_->TryGet<FrenzyMarkVisual>() : nullptr)
        look->SetRuntimeMarked(isMarked);
}

// ---- the visual

engine::Transform* TraitState::Anchor(std::string_view name) const {
    const SceneObject* root = nullptr;
    if (rule_.visual == EnemyTraitRule::VisualPlace::Root)
        root = enemy_->Object().FindChild("GE_Root");
    else if (enemy_->BodyRoot())
        root = enemy_->BodyRoot()->Object().FindChild("GE");
    SceneObject* anchor = root ? root->FindChild(name) : nullptr;
    return anchor ? &anchor->Transform() : nullptr;
}

void TraitState::CreateVisual() {
    if (rule_.visual == EnemyTraitRule::VisualPlace::None) return;
    const std::string id(Id());
    // Without a template the trait works on unseen, and the warning is given once.
    const Ref<SceneObject> model = GameBlackBoard::GetOrLoadTemplateByPath("Effect/" + id);
    if (!model) return GameLog::WarnOnce(id + "视觉效果加载不成功！");
    // Cutting the prefix turns GE_ET_Shield into ShieldAnchor. If the model lacks that anchor, the
    // shared TraitAnchor serves, and then the body itself.
    engine::Transform* anchor = Anchor(id == kFlyId ? "WingAnchor" : id.substr(kIdPrefix.size()) + "Anchor");
    if (!anchor) anchor = Anchor("TraitAnchor");
    if (!anchor) anchor = enemy_->BodyRoot();
    ObjectPool* pool = ObjectPool::Instance();
    visual_ = pool && anchor ? pool->GetObject(model.Get(), false) : nullptr;
    if (!visual_) return;
    // A failure from here on ends the trait, which gives the visual back.
    if (!IsCurrent()) return RecycleVisual();
    visual_->SetName(id);
    visual_->SetParent(&anchor->Object(), false);
    // A pooled visual may still have the pose of its last use, so all three parts are set anew
    // before it is switched on.
    visual_->Transform().SetLocalPosition({});
    visual_->Transform().SetLocalRotation(model->Transform().LocalRotation());
    visual_->Transform().SetLocalScale(model->Transform().LocalScale());
    visual_->SetActive(true);
    // Switching it on can run code that ends the trait.
    if (!IsCurrent()) return RecycleVisual();
    // Wings are behind the body, except that of a rider, whose horse would hide them.
    const SceneObject* wings = id == kFlyId ? visual_->FindChild("Body") : nullptr;
    if (auto* renderer = wings ? wings->TryGet<SpriteRenderer>() : nullptr)
        renderer->SetSortingOrder(enemy_->Data()->ID == "Rider" ? 0 : -1);
}

void TraitState::RecycleVisual() {
    // The reference is emptied first, so a second call, as from Dispose after ConsumeVisual, gives
    // nothing back twice.
    SceneObject* visual = std::exchange(visual_, nullptr).Get();
    if (!visual) return;
    if (ObjectPool* pool = ObjectPool::TryGetExisting())
        pool->PushObject(visual);
    else
        visual->World().Destroy(*visual);
}

// ---- being used up

void TraitState::ConsumeVisual(float delay) {
    // From here on the trait isn't held, but its attributes and statuses last until a Tick
    // releases it. With no delay only the visual goes at once, otherwise it stays until the
    // release.
    timer_ = delay;
    consumed_ = true;
    if (delay <= 0) RecycleVisual();
}

void TraitState::ConsumeRefraction() {
    if (!IsCurrent() || consumed_) return;
    // Played first, because the effect takes its place and direction from the visual, which
    // ConsumeVisual gives away.
    if (ParticleManager* particles = ParticleManager::TryGetExisting(); particles && visual_)
        particles->PlayOneShot(ParticleEffectId::OnRefractionBreak, visual_->Transform().Position().XY(),
                               visual_->Transform().Up().XY());
    ConsumeVisual(0);
}

void TraitState::NotifyMagicProtectionConsumed(bool isDepleted) {
    if (!IsCurrent()) return;
    auto& audio = Audio::AudioManager::Instance();
    if (!isDepleted) {
        audio.PlayOneShotSFX(AudioKey::_SFX_Enemy_Enemy_OnHit);
        return;
    }
    if (const engine::Transform* anchor = Anchor("MagicProtectionAnchor")) {
        if (ParticleManager* particles = ParticleManager::TryGetExisting())
            particles->PlayOneShot("OnMagicProtectionBreak", anchor->Position().XY());
        audio.PlayOneShotSFX(AudioKey::_SFX_Enemy_Enemy_GE_MagicProtection_Break);
    }
    ConsumeVisual(0);
}

void TraitState::Tick(float deltaTime) {
    if (!consumed_) return;
    timer_ -= deltaTime;
    // A delay of 0.5 with steps of 0.25 ends on the second Tick. Release disposes this state, and
    // the caller's list keeps it alive until the call returns.
    if (timer_ <= 0) service_.Release(&enemy_->Object());
}

// ---- the end

void TraitState::Dispose() {
    // Set first, so IsCurrent is false for everything below, and the hooks are cleared before
    // anything is undone so that no rule answers to it.
    if (std::exchange(disposed_, true)) return;
    service_.refraction_->Remove(*this);
    subscriptions_.Clear();
    CombatCleanupBatch batch;
    // The list is moved out before the loop, so a callback can't change it while it is walked.
    for (const AttributeContributionHandle& handle : std::exchange(contributions_, {}))
        batch.Run([&] { Attributes().Remove(handle); });
    statuses_.push_back(heatPowerBoostEffect);
    for (const OwnedStatusEffect& status : std::exchange(statuses_, {})) batch.Run([&] { status.Remove(); });
    if (coldResistance.IsValid())
        batch.Run([&] { service_.session_.services.ColdResistance()->Remove(coldResistance); });
    // Comes before the visual is recycled, because taking off the mark also resets the mark's look
    // on that visual.
    batch.Run([&] { Restore(); });
    batch.Run([&] { RecycleVisual(); });
    batch.ThrowIfFailed();
}

// An object that has lost its entity is on its way to the pool, and must be as new there.
void TraitState::Restore() {
    const EntityHandle present = service_.FindEntity(enemy_.Get());
    if (!enemy_ || (present.IsValid() && present != entity_)) return;
    SetMarked(false);
    // The undo actions run in the order in which they were added, and the list is emptied first so
    // that none runs twice.
    for (const auto& undo : std::exchange(restorations_, {})) undo(*enemy_);
    if (EnemyViewController* view = enemy_->ViewController()) view->HandleEnemyTraitChanged(Id(), false);
}

}  // namespace game
