/*
 * Loads a gene from its record, carries it through hits and takes it off the field when it dies.
 * Both load methods end in LoadData, which resets the old state, binds a unit state, registers the
 * mechanism and only then raises OnUnitInit. A hit is one DamageInfo that each stage may change in
 * turn, so the order of the stages decides what reaches health. Death runs its listeners before
 * the gene leaves the field. The two static events are shared by all genes and are cleared on a
 * process reset.
 */
#include "field/entities/gene_base.h"

#include "catalog/black_board/game_black_board.h"
#include "combat/content/definitions/unit_definition_factory.h"
#include "combat/content/genes/gene_definition.h"
#include "combat/content/genes/item_configurations.h"
#include "combat/content/reader/configuration_snapshot.h"
#include "combat/session/combat_entity_lifecycle.h"
#include "combat/statuses/damage_lifecycle_service.h"
#include "combat/statuses/host_damage_commit.h"
#include "core/events/events_manager.h"
#include "core/variants/content_variant.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/process_hooks.h"
#include "field/entities/unit_health_rules.h"
#include "field/grid/grid_unit.h"
#include "field/obstacles/obstacle_runtime_service.h"
#include "field/physics2d/light_composite_collider.h"
#include "mechanics/genes/gene_runtime_registration_service.h"
#include "mechanics/genes/mana_runtime_service.h"
#include "mechanics/links/connector_runtime_service.h"
#include "mechanics/towers/sheep_runtime_service.h"
#include "mechanics/weight/weight_manager.h"
#include "meta/meta_progress_runtime.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/modes/difficulty_manager.h"
#include "skills/new_meta_skill_runtime.h"

namespace game {

REGISTER_TYPE(GeneBase).Base<FieldItem>();

Event<GeneBase*> GeneBase::OnRewardChanged;
Event<GeneBase*> GeneBase::OnAnyHpDamaged;

namespace {

// The events are static, so their listeners would otherwise outlive the genes and carry over past
// the reset.
REGISTER_HOOK(ProcessStage::Reset, "GeneBase", [] {
    GeneBase::OnRewardChanged.Clear();
    GeneBase::OnAnyHpDamaged.Clear();
});

void ShowHurtText(const GeneBase& gene, std::int32_t damage) {
    if (auto* texts = FloatingTextManager::TryGetExisting())
        texts->ShowGeneHurtText(gene.Transform().Position(), static_cast<float>(damage));
}

}  // namespace

GeneBase::GeneBase()
    : FieldItem({.className = "GeneBase",
                 .resourceRule = "Resource.Gene",
                 .maximumHealthSource = "Gene.MaxHp",
                 .skipsEqualHealthWrites = true}) {}

GeneBase::~GeneBase() = default;

void GeneBase::OnCreate() {
    BodyCollider = TryGet<LightCompositeCollider2D>();
    Object().GetOrAdd<GridUnit>();
    FindParts();
}

// With no board, data_ becomes null and LoadData only warns, so the gene is left without a record.
void GeneBase::LoadDataByID(const std::string& id, const LoadCallback& onLoaded) {
    const auto* board = GameBlackBoard::Instance();
    data_ = board ? board->GetGeneData(id) : nullptr;
    LoadData(data_.Get(), onLoaded);
}

void GeneBase::LoadData(EntityDataSO* data, const LoadCallback& /*onLoaded*/) {
    if (!data) return GameLog::LogWarning(Name() + ":无效的数据！");
    // The kind of record is checked, and its definition built, before LoadData touches the gene's
    // state. A record of another kind therefore throws without a half-done reset.
    auto* record = dynamic_cast<GeneDataSO*>(data);
    if (!record) throw Error(ErrorKind::InvalidCast, "'" + data->ID + "' is not the record of a gene.");
    attributeDefinition_ = UnitDefinitionFactory::Create(record);
    data_ = record;
    CancelArmorEffects();
    // Must come before the steps below, which look up EntityLifecycle and GeneRegistration.
    EnsureCombatServicesForContentLoad();
    InitializeContentState();
    RegisterMechanism();
    if (auto* difficulty = DifficultyManager::TryGetExisting()) {
        difficulty->ApplyPassiveModifiersToGene(this);
        difficulty->ApplyShopDebuffsToUnit(*this);
    }
    OnUnitInit.Raise();
}

void GeneBase::InitializeContentState() {
    ResetStateForLoad();
    persistence_.SetResourceInput(EUnitProperty::Armor, attributeDefinition_->Armor());
    if (sr) sr->SetSprite(ContentVariantRuntime::ResolveSprite(data_->Sprite));
    SetBuyCost(static_cast<float>(data_->BuyCost));
    SetReward(static_cast<float>(data_->SellCost));
    SetTags(data_->Tags);
    ApplyPreparedStateBeforeGameplay();

    // The initializer may have bound a state itself.
    const game::UnitState* state = UnitState();
    // A state counts as bound only if it also carries this gene's logical id and its present
    // entity. One that fails either test is bound anew.
    const bool isBound = state && persistence_.IsUnitStateBound() &&
                         state->Id() == persistence_.LogicalId() && state->Entity() == CombatEntity();
    if (!isBound && EntityLifecycle())
        EntityLifecycle()->BindUnitState(this, attributeDefinition_, UnitContext::Field);
}

void GeneBase::RegisterMechanism() {
    const auto values = CombatConfigurationSnapshot::Parse(data_->ID, data_->MechParams);
    GeneRuntimeDefinition definition;
    GeneRuntimeDefinition::TryParse(data_->ID, values.Values(), definition);
    // A failed registration is only logged: the description is still formatted and the load goes
    // on to the end.
    if (!GeneRegistration() || !GeneRegistration()->RegisterGene(this, definition))
        GameLog::LogWarning(data_->ID + " 的因子机制未注册到 正式战斗");
    formattedDescription_ = values.FormatDescription(data_->Description);
    if (auto* mana = ManaRuntime()) mana->ManaGenes()->NotifyManaGeneRestored(this);
    if (auto* sheep = SheepRuntime()) sheep->LanolinVial()->NotifyGeneRestored(this);
}

std::int32_t GeneBase::ModifyArmorGain(std::int32_t amount) {
    return NewMetaSkillRuntime::ModifyArmorGain(this, amount);
}

// Vetoes come first, then the modifiers, then armor, so armor is spent only on what the modifiers
// leave. Health is touched last, and only by at least 1 point of damage.
void GeneBase::TakeDamage(DamageInfo& hit) {
    if (!HostDamageCommit::CanReceiveDamage(this)) return;
    const HostStay stay(*this);
    if (!PassesVetoes(hit)) return;

    ApplyIncomingDamageEffects(hit);
    NewMetaSkillRuntime::ModifyItemIncomingDamage(this, hit);
    if (auto* obstacles = Obstacles()) obstacles->ReduceIncomingDamage(&Object(), hit);
    if (auto* meta = MetaProgressRuntime::TryGetExisting())
        meta->ModifyItemIncomingDamage(gridUnit.Get(), hit);
    AbsorbWithArmor(hit);
    // A hit taken over by the connectors ends here: this gene announces nothing, shows no number
    // and loses no health.
    if (Connectors() && Connectors()->TryTransferPostArmorDamage(this, hit)) return;
    AnnounceHit(hit);

    if (hit.damage < 1) {
        if (hit.showZeroDamageText) ShowHurtText(*this, 0);
        return;
    }
    if (!LowerHealth(hit, stay)) return;
    ShowHurtText(*this, hit.damage);
    PlayHitEffect();
    // BeforeDead is asked only when health has fallen below 1, and a true answer keeps the gene
    // from dying here.
    const bool dies = Hp() < 1 && !BeforeDead();
    OnAnyHpDamaged.Raise(this);
    // A listener of OnAnyHpDamaged may already have killed the gene. Dead has no such test of its
    // own, so without this one it could run twice.
    if (!dies || IsDead()) return;
    PlayDeathEffect();
    Dead();
}

UnitHealingResult GeneBase::RecoverHpWithResult(std::int32_t amount, bool showResolvedAmount) {
    return Recover(amount, {.showResolvedAmount = showResolvedAmount}, nullptr);
}

// The dead flag is set first, so listeners already see a dead gene. The weight is recorded and the
// listeners run while the gene is still on the field, and failures gathered by the batch are
// thrown only after LeaveField.
void GeneBase::Dead() {
    SetIsDead(true);
    WeightManager::SnapshotDestroyedWeight(&Object());
    CombatCleanupBatch batch;
    if (auto* lifecycle = DamageLifecycle())
        batch.Run([&] { lifecycle->NotifyDamageLifecycleGeneDying(this); });
    RunDeathListeners(batch);
    batch.Run([&] { EventsManager::CallEventCompleting<EventType::T1_OnGeneDead>(this); });
    LeaveField(batch);
    batch.ThrowIfFailed();
}

bool GeneBase::IsMortgageContract() const {
    const auto* economy = EconomyChargeConfiguration::Table().TryFindFixed(ContentId());
    return economy && economy->kind == EconomyGeneKind::MortgageContract;
}

// Keeps each list in mortgageTargets_ at most once, however often it registers.
void GeneBase::RegisterMortgageTarget(LinkTopology* topology) {
    if (std::ranges::find(mortgageTargets_, topology) == mortgageTargets_.end())
        mortgageTargets_.push_back(topology);
}

void GeneBase::UnregisterMortgageTarget(LinkTopology* topology) {
    std::erase(mortgageTargets_, topology);
}

void GeneBase::ReleaseMortgageTargets() {
    // The member is emptied before the loop, which runs over the old contents. A list that calls
    // UnregisterMortgageTarget meanwhile can't disturb the iteration.
    for (LinkTopology* topology : std::exchange(mortgageTargets_, {})) topology->RemoveRetiredMortgage(this);
}

}  // namespace game
