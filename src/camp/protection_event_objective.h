#pragma once

#include "engine/scene/component.h"
#include "engine/scene/routine.h"
#include "field/entities/damageable.h"
#include "field/entities/unit.h"

namespace game {

class EventObjectiveGridUnit;
class InRunEventManager;
class NpcPresentationView;
struct ActiveProtectionEventState;
struct InRunEventDefinition;

// The one who stands on the board during a rescue, and whom enemies attack like a tower. It is never saved as
// a unit: the manager makes it again from its own state.
class ProtectionEventObjective : public Component,
                                 public IUnit,
                                 public IUnitLifetime,
                                 public IDamageable,
                                 public ICombatDamageHost {
public:
    static constexpr std::string_view ObjectivePrefabPath =
        "Prefabs/Level/InRunEvents/ProtectionEventObjective";

    Event<> OnHpChanged;

    // Null, and mostly an error, when it can't be put on the board.
    static ProtectionEventObjective* Create(InRunEventManager& manager,
                                            const InRunEventDefinition& definition,
                                            const ActiveProtectionEventState& state);

    const std::string& EventId() const { return eventId_; }
    EventObjectiveGridUnit* GridUnit() const { return gridUnit_.Get(); }
    NpcPresentationView* PresentationView() const { return presentationView_.Get(); }
    SceneObject& DialogueAnchor() const;
    // It gives up its cells and hops off the screen.
    void BeginSuccessExit();

    UnitStandPoint StandPoint() const override { return UnitStandPoint::Player; }
    void SwitchStandPoint(UnitStandPoint /*side*/) override {}
    UnitPersistenceBinding* GetPersistenceBinding() override { return nullptr; }

    // Only monsters hurt it. It has no armor, and nothing heals it.
    std::int32_t Hp() const override { return hp_; }
    void SetHp(std::int32_t hp) override { hp_ = hp; }
    std::int32_t MaxHp() const override { return maxHp_; }
    void SetMaxHp(std::int32_t maxHp) override { maxHp_ = maxHp; }
    bool IsDead() const override { return isDead_; }
    bool BeforeHitted(DamageInfo& hit) override { return CanBeHurtBy(hit) && OnUnitHitBefore.Ask(hit); }
    bool BeforeCombatDamage(DamageInfo& hit) override {
        return CanBeHurtBy(hit) && OnCombatDamageBefore.Ask(hit);
    }
    void TakeDamage(DamageInfo& hit) override { TryTakeDamage(hit); }
    HostDamageResult TakeCombatDamageWithResult(DamageInfo& hit) override;
    void RecoverHp(std::int32_t /*amount*/) override {}
    UnitHealingResult RecoverHpWithResult(std::int32_t /*amount*/) override;

    void OnDestroy() override { ReleaseGrid(); }

private:
    // These throw when the template lacks a part.
    void BuildLook(const InRunEventDefinition& definition);
    void StandOn(Vector2 baseTilePosition, std::int32_t rotationTimes);
    void CreateHealthBar();

    bool CanBeHurtBy(const DamageInfo& hit) const;
    bool TryTakeDamage(DamageInfo& hit);
    void ReleaseGrid();
    // Answers the way to the nearer side of the screen.
    Vector3 LeaveBoard();
    Routine RunOff(Vector3 direction, float speed, float longestSeconds);
    Routine HopOff(Vector3 direction);

    Ref<InRunEventManager> eventManager_;
    std::string eventId_;
    Ref<EventObjectiveGridUnit> gridUnit_;
    Ref<NpcPresentationView> presentationView_;
    Ref<SceneObject> healthBarObject_;
    std::int32_t hp_ = 0, maxHp_ = 0;
    bool isDead_ = false, isLeaving_ = false, holdsCells_ = false;
};

}  // namespace game
