// Skills that work through a service of the combat session.

#include "combat/statuses/armor_retention_service.h"
#include "combat/statuses/wall_hit_armor_service.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "field/grid/grid_unit.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "mechanics/genes/electronic_scale_modifier_service.h"
#include "mechanics/genes/mana_runtime_service.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/towers/ice_cream_armor_rule.h"
#include "skills/catalogue/skill_kit.h"
#include "skills/services/player_rule_service.h"

namespace game::skill_kit {
namespace {

// A skill whose whole effect is a setting in one service. The setting moves with the binding.
template <class Service>
class ServiceSkill : public StandingSkill {
public:
    using StandingSkill::StandingSkill;
    void UpdateValues() override {
        if (service_) Apply(*service_);
    }
    void Cleanup() override { Bind(nullptr); }

protected:
    virtual void Apply(Service& service) = 0;
    virtual void Withdraw(Service& service) = 0;

    void Bind(Service* service) {
        if (service == service_) return;
        if (Service* old = std::exchange(service_, service)) Withdraw(*old);
        UpdateValues();
    }

private:
    Service* service_ = nullptr;
};

// Walls gain armor from every few hits.
class Skill_Kunai : public ServiceSkill<WallHitArmorService>, public IWallHitArmorConsumer {
public:
    using ServiceSkill::ServiceSkill;
    void BindWallHitArmor(WallHitArmorService* service) override { Bind(service); }

private:
    void Apply(WallHitArmorService& walls) override {
        walls.Configure(Count(Value(0, 5), 1), Count(Value(1, 1)));
    }
    void Withdraw(WallHitArmorService& walls) override { walls.Configure(0, 0); }
};
REGISTER_SKILL(Skill_Kunai);

// Each stack of wound hurts more.
class Skill_MineralSalts : public ServiceSkill<PlayerRuleService>, public IPlayerRulesConsumer {
public:
    using ServiceSkill::ServiceSkill;
    void BindPlayerRules(PlayerRuleService* service) override { Bind(service); }

private:
    void Apply(PlayerRuleService& rules) override { rules.SetMineralSalts(RoundToInt(Value(0))); }
    void Withdraw(PlayerRuleService& rules) override { rules.ClearMineralSalts(); }
};
REGISTER_SKILL(Skill_MineralSalts);

// Electronic scales pass on more weight.
class Skill_DamagedSensor : public ServiceSkill<ElectronicScaleModifierService>,
                            public IElectronicScaleConsumer {
public:
    using ServiceSkill::ServiceSkill;
    void BindElectronicScaleModifiers(ElectronicScaleModifierService* service) override { Bind(service); }

private:
    static void Set(ElectronicScaleModifierService& scales, float extraTransferRatio) {
        scales.SetTransferRatioBonus(extraTransferRatio);
        LinkManager::UpdateBoardLinks();
    }
    void Apply(ElectronicScaleModifierService& scales) override { Set(scales, Value(0)); }
    void Withdraw(ElectronicScaleModifierService& scales) override { Set(scales, 0); }
};
REGISTER_SKILL(Skill_DamagedSensor);

// Mana towers have more orbits.
class Skill_SorceryFragments : public ServiceSkill<ManaRuntimeService>, public IManaOrbitTrackBonusConsumer {
public:
    explicit Skill_SorceryFragments(SkillDataSO& data) : ServiceSkill(data) {
        using enum ESkillTriggerType;
        for (const ESkillTriggerType trigger : {OnTowerSpawned, OnCombatStart, OnLinkChanged})
            listeners.OnTrigger(trigger, [this] { refreshPending = true; });
    }
    void BindManaRuntime(ManaRuntimeService* service) override { Bind(service); }
    void LogicUpdate() override {
        ServiceSkill::LogicUpdate();
        if (std::exchange(refreshPending, false)) UpdateValues();
    }
    void Cleanup() override {
        listeners.Clear();
        ServiceSkill::Cleanup();
    }

private:
    void Apply(ManaRuntimeService& mana) override {
        const std::int32_t trackBonus = Count(Value(0, 1));
        mana.ManaMechanics()->SetGlobalManaOrbitTrackBonus(trackBonus);
    }
    void Withdraw(ManaRuntimeService& mana) override {
        mana.ManaMechanics()->SetGlobalManaOrbitTrackBonus(0);
    }

    bool refreshPending = false;
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_SorceryFragments);

class CoatingSkill : public ServiceSkill<GameplayCoatingService>, public ICoatingServiceConsumer {
public:
    using ServiceSkill::ServiceSkill;
    void BindCoatingService(GameplayCoatingService* service) override { Bind(service); }
};

// A diamond coating leaves a unit its own tags.
class Skill_PureWater : public CoatingSkill {
public:
    using CoatingSkill::CoatingSkill;

private:
    void Apply(GameplayCoatingService& coatings) override { coatings.SetCoatingDiamondKeepTags(true); }
    void Withdraw(GameplayCoatingService& coatings) override { coatings.SetCoatingDiamondKeepTags(false); }
};
REGISTER_SKILL(Skill_PureWater);

// Towers under glass gain attack from their armor.
class Skill_UnbreakableMirror : public CoatingSkill {
public:
    using CoatingSkill::CoatingSkill;

private:
    void Apply(GameplayCoatingService& coatings) override {
        const float armorToAttackRatio = Value(0);
        coatings.SetCoatingArmorAttackRatio(armorToAttackRatio);
    }
    void Withdraw(GameplayCoatingService& coatings) override { coatings.SetCoatingArmorAttackRatio(0); }
};
REGISTER_SKILL(Skill_UnbreakableMirror);

// The coating of a unit that is sold may come back.
class Skill_PaintStripper : public CoatingSkill {
public:
    using CoatingSkill::CoatingSkill;

private:
    void Apply(GameplayCoatingService& coatings) override {
        coatings.BindRecycleHandler([this, &coatings](GridUnit* unit, const std::string& coatingId) {
            const float recycleChance = Value(0);
            if (!unit || coatingId.empty() || !Rolls(recycleChance) ||
                !coatings.SpawnRecycledCoating(coatingId, unit->Transform().Position()))
                return false;
            PlayBounce();
            return true;
        });
    }
    void Withdraw(GameplayCoatingService& coatings) override { coatings.BindRecycleHandler({}); }
};
REGISTER_SKILL(Skill_PaintStripper);

// The mana of golden alchemic pots becomes coatings.
class Skill_ManaTube : public StandingSkill, public ManaListener, public ICoatingServiceConsumer {
public:
    using StandingSkill::StandingSkill;
    void BindCoatingService(GameplayCoatingService* service) override { coatingService = service; }
    // Mana is announced in the middle of a state command, where no unit can be made.
    void LogicUpdate() override {
        StandingSkill::LogicUpdate();
        if (owedCoatings.empty()) return;
        for (const Vector3 position : std::exchange(owedCoatings, {})) SpawnUniversalCoating(position);
        PlayBounce();
    }
    void Cleanup() override { BindManaSession(nullptr); }

private:
    static bool IsGoldenAlchemicPot(const GeneBase* gene) {
        return gene && !gene->IsDead() && gene->ContentId() == "P_GoldenAlchemicPot";
    }
    void OnManaGained(SceneObject& unit, std::int32_t amount) override {
        const GeneBase* pot = unit.TryGet<GeneBase>();
        if (!IsGoldenAlchemicPot(pot) || pot->IsMortgaged()) return;
        const std::int32_t coatings =
            TakeSteps(accumulatedManaByPot[pot->InstanceId()], amount, Count(Value(0, 1), 1));
        owedCoatings.insert(owedCoatings.end(), static_cast<std::size_t>(coatings),
                            unit.Transform().Position());
    }
    void SpawnUniversalCoating(Vector3 position) const {
        const std::string id = "P_UniversalCoating";
        StorageBoxController* storage = StorageBoxController::TryGetExisting();
        if (StorageBoxItem* item = storage ? storage->StoreNew(id) : nullptr) {
            item->ResetVelocity();
            item->Transform().SetPosition({position.XY(), item->Transform().Position().z});
            item->ApplyPopForce();
        } else if (coatingService) {
            coatingService->SpawnRecycledCoating(id, position);
        }
    }

    OrderedMap<std::int32_t, std::int32_t> accumulatedManaByPot;
    std::vector<Vector3> owedCoatings;
    GameplayCoatingService* coatingService = nullptr;
};
REGISTER_SKILL(Skill_ManaTube);

// Freezing items keep some armor between combats, and ice cream gives twice as much.
class Skill_Fridge : public ServiceSkill<IceCreamArmorRule>,
                     public IIceCreamArmorConsumer,
                     public ICoatingServiceConsumer {
public:
    explicit Skill_Fridge(SkillDataSO& data) : ServiceSkill(data) {
        listeners.FlagBoardChanges(refreshPending);
    }
    void BindIceCreamArmorRule(IceCreamArmorRule* rule) override { Bind(rule); }
    void BindCoatingService(GameplayCoatingService* service) override {
        coatings = FlagCoatingChanges(service, refreshPending);
    }
    void UpdateValues() override {
        ServiceSkill::UpdateValues();
        refreshPending = true;
    }
    void LogicUpdate() override {
        ServiceSkill::LogicUpdate();
        if (std::exchange(refreshPending, false)) Keep(Count(Value(0)));
    }
    void Cleanup() override {
        listeners.Clear();
        coatings.Disconnect();
        ServiceSkill::Cleanup();
        Keep(0);
    }

private:
    static bool IsCurrentFreezeItem(const FieldItem& item) { return item.HasTag(EItemTag::Freeze); }
    // One unit that fails must not leave the others with their armor for good.
    static void Keep(std::int32_t keepArmorAmount) {
        CombatCleanupBatch batch;
        for (const Ref<FieldItem>& item : Helpers::FieldItems())
            if (ArmorRetentionService* retention = item ? item->ArmorRetention() : nullptr)
                batch.Run([&] {
                    retention->SetKeepArmor(&item->Object(), "Fridge",
                                            IsCurrentFreezeItem(*item) ? keepArmorAmount : 0);
                });
        batch.ThrowIfFailed();
    }
    void Apply(IceCreamArmorRule& rule) override { rule.SetMultiplier(2); }
    void Withdraw(IceCreamArmorRule& rule) override { rule.Reset(); }

    bool refreshPending = true;
    Subscription coatings;
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_Fridge);

// Each open tile that is empty adds to the weight of every unit.
class Skill_Cotton : public StandingSkill {
public:
    explicit Skill_Cotton(SkillDataSO& data) : StandingSkill(data) {
        listeners.OnLevelState([this](LevelState) { UpdateValues(); });
        listeners += UnlockChunkManager::OnAllRequiredChunksOpened.Subscribe([this] { UpdateValues(); });
        if (LinkManager* links = LinkManager::TryGetExisting())
            listeners += links->OnUpdateLinks.Subscribe([this] { UpdateValues(); });
    }
    void UpdateValues() override {
        const float emptyTileWeight = std::max(0.0f, Value(0));
        SetWeightOfAllUnits(SkillData()->SkillClassName,
                            emptyTileWeight * static_cast<float>(CountEmptyTiles()));
    }
    void Cleanup() override {
        listeners.Clear();
        SetWeightOfAllUnits(SkillData()->SkillClassName, 0);
    }

private:
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_Cotton);

}  // namespace
}  // namespace game::skill_kit
