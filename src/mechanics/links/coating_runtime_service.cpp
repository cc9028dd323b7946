/*
 * Gives each coated unit one state that carries what the coating does: an attribute bonus,
 * replaced tags, the overlay, a ghost body and event subscriptions. StartCoating takes off the old
 * coating, puts the new state in the map and only then starts it, so that a failure can be undone
 * from the map. Tick drives the effects that go by time or need counting, while coins and armor
 * also report through events. The states read two settings of the service, and the setters make
 * them refresh.
 */
#include "mechanics/links/coating_runtime_service.h"

#include "combat/content/obstacles/coating_configuration.h"
#include "combat/session/combat_host_services.h"
#include "combat/unit_state/contributions/attribute_contribution_binding.h"
#include "combat/unit_state/state/unit_state.h"
#include "economy/coin_manager.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/holds.h"
#include "engine/base/numbers.h"
#include "engine/base/scratch_list.h"
#include "field/entities/gene_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "mechanics/links/coating_companions.h"
#include "mechanics/links/connector_runtime_service.h"
#include "mechanics/links/link_manager.h"
#include "run/loop/level_manager.h"
#include "run/waves/spawn_manager.h"

namespace game {

namespace {

enum class Coating { Other, Ghost, Chroma, Laser, Gilded, Glass, Legend, Diamond, Alloy, Kinetic, Regen };

Coating CoatingOf(std::string_view id) {
    using enum Coating;
    constexpr std::pair<std::string_view, Coating> kCoatings[] = {
        {"P_GhostCoating", Ghost},     {"P_ChromaCoating", Chroma}, {ConnectorRules::BeaconCoatingId, Laser},
        {"P_GildedCoating", Gilded},   {"P_GlassCoating", Glass},   {"P_LegendCoating", Legend},
        {"P_DiamondCoating", Diamond}, {"P_AlloyCoating", Alloy},   {"P_KineticCoating", Kinetic},
        {"P_RegenCoating", Regen}};
    for (const auto& [known, coating] : kCoatings)
        if (known == id) return coating;
    return Other;
}

// Counts the top-rank towers that have a gridUnit and are no basement, and the top-rank genes
// without such a condition. Three such towers and two genes make 5.
std::int32_t CountTopRankUnits() {
    SpawnManager* spawns = SpawnManager::TryGetExisting();
    if (!spawns) return 0;
    const auto isTopRank = [](const auto& unit) {
        return unit && unit->Data() &&
               static_cast<EItemRarity>(unit->Data()->RankLevel) == EItemRarity::Rank5;
    };
    const auto isTopTower = [&](const Ref<TowerBase>& tower) {
        return isTopRank(tower) && tower->gridUnit && !tower->IsBasement();
    };
    return static_cast<std::int32_t>(std::ranges::count_if(spawns->TowerList(), isTopTower) +
                                     std::ranges::count_if(spawns->GeneList(), isTopRank));
}

}  // namespace

// One coating on one unit. What its two numbers mean depends on the coating.
class CoatingRuntimeService::CoatingState : public Receiver {
public:
    // Members are initialised in the order they are declared, so Id must stay above Kind, which is
    // worked out from it, and both above bonus_.
    const std::string Id;
    const Coating Kind;
    const float First, Second;
    const Ref<SceneObject> Owner;
    const EntityHandle Entity;

    // Only collects; the unit is not changed until Start. The configuration is copied, since
    // Start, Harden and RefreshTags read it later.
    CoatingState(CoatingRuntimeService& service, SceneObject& owner, EntityHandle entity,
                 const CoatingRuntimeConfiguration& configuration)
        : Id(configuration.contentId),
          Kind(CoatingOf(Id)),
          First(configuration.firstMagnitude),
          Second(configuration.secondMagnitude),
          Owner(owner),
          Entity(entity),
          service_(service),
          configuration_(configuration),
          unit_(owner.TryGet<FieldItem>()),
          tower_(owner.TryGet<TowerBase>()),
          bonus_("Coating." + Id, Kind == Coating::Diamond ? EUnitProperty::MaxHp : EUnitProperty::Atk,
                 Kind == Coating::Diamond || Kind == Coating::Glass ? EPropertyBonusType::AddValue
                                                                    : EPropertyBonusType::Percent,
                 "Primary") {}

    void Start(bool restoring) {
        view_.emplace(*Owner, Id);
        // Has to happen before RefreshTags replaces them, as Dispose puts these back.
        if (unit_ && configuration_.onlyTag) originalTags_ = unit_->MutableBaseTags();
        if (Kind == Coating::Ghost) ghost_.emplace(*Owner);
        if (Kind == Coating::Laser && unit_) unit_->SetConnectByConnector(true);
        if (configuration_.notesHealth && unit_) Harden(restoring);
        if (Kind == Coating::Alloy && tower_) SetAttribute(First, First);
        if (const PlayerController* player = PlayerController::MainPlayer())
            lastPlayerPosition_ = player->Transform().Position();
        Listen();
        RefreshTags();
        RefreshDynamicAttribute();
        Tick(0);
    }

    void Tick(float seconds) {
        if (disposed_ || !Owner) return;
        view_->Tick(seconds);
        // Units come and go, and a continued run gives them their armor back, in more ways than there are
        // events for.
        if (Kind == Coating::Legend || Kind == Coating::Glass) RefreshDynamicAttribute();
        // First is an interval below. At 0 or less the healing loop would never end.
        if (First <= 0 || LevelManager::CurrentState() != LevelState::Combat) return;
        // Long frames catch up and the rest is kept: with First 2, a timer of 1.5 and 3 more
        // seconds, it heals twice and leaves 0.5.
        if (Kind == Coating::Regen)
            for (timer_ += seconds; timer_ >= First; timer_ -= First) Heal(RoundToInt(Second));
        if (Kind == Coating::Kinetic) FollowPlayer(seconds);
    }

    // The original tags are saved only if onlyTag is set, so it can be read here without a check
    // of its own.
    void RefreshTags() {
        if (disposed_ || !originalTags_ || !unit_) return;
        const bool isSpared = Kind == Coating::Diamond && service_.coatingDiamondKeepTags_;
        unit_->SetTags(isSpared ? *originalTags_ : std::vector{*configuration_.onlyTag});
    }

    void RefreshDynamicAttribute() {
        if (disposed_ || !tower_) return;
        // With a ratio of 0.5 and 12 armor this adds 6 attack. The ratio starts at 0, which gives
        // nothing.
        if (Kind == Coating::Glass) {
            const std::int32_t armor = tower_->Armor();
            SetAttribute(std::max(0.0f, service_.coatingArmorAttackRatio_ * static_cast<float>(armor)),
                         armor);
        } else if (Kind == Coating::Gilded) {
            // Only full steps count: 250 coins with First 100 and Second 3 give 2 * 3 = 6 percent.
            // The lower limit of 1 prevents a division by zero.
            const std::int32_t coins = VirtualCoinManager::EffectiveCoin();
            SetAttribute(std::floor(static_cast<float>(coins) / std::max(First, 1.0f)) * Second, coins);
        } else if (Kind == Coating::Legend) {
            const std::int32_t count = CountTopRankUnits();
            SetAttribute(First * static_cast<float>(count), count);
        }
    }

    // Setting the flag first turns Tick, Heal and the refreshes into no-ops, even if a step below
    // sets off an event. The batch holds back the failures of the steps it runs until the end.
    void Dispose() {
        if (std::exchange(disposed_, true)) return;
        events_.Clear();
        CombatCleanupBatch batch;
        batch.Run([&] { bonus_.Clear(); });
        if (unit_ && originalTags_) unit_->SetTags(*originalTags_);
        // The dragon network may hold the unit too, so the connection is dropped only if it does
        // not.
        if (unit_ && Kind == Coating::Laser)
            unit_->SetConnectByConnector(
                service_.session_.services.Connectors()->IsInDragonNetwork(Owner.Get()));
        batch.Dispose(ghost_);
        batch.Dispose(view_);
        // Comes after the bonus is gone and the maximum has fallen: 250 health over a maximum of
        // 200 becomes 200.
        if (Kind == Coating::Diamond && unit_ && unit_->Hp() > unit_->MaxHp())
            batch.Run([&] { unit_->SetHp(unit_->MaxHp()); });
        batch.ThrowIfFailed();
    }

private:
    void Listen() {
        const auto refresh = [this](auto&&...) { RefreshDynamicAttribute(); };
        LevelManager* level = LevelManager::TryGetExisting();
        // Legend is missing here because Tick counts its units each frame.
        if (Kind == Coating::Gilded) {
            events_ += CoinManager::OnUpdateCoin.Subscribe(this, refresh);
            events_ += VirtualCoinManager::OnVirtualCoinChanged.Subscribe(this, refresh);
            if (level) events_ += level->OnCombatStart.Subscribe(this, refresh);
        } else if (Kind == Coating::Glass) {
            if (level)
                events_ += level->OnCombatStart.Subscribe(this, [this] {
                    if (unit_) unit_->AddArmor(RoundToInt(First));
                });
            if (tower_) events_ += tower_->OnTowerArmorChanged.Subscribe(this, refresh);
        }
    }

    // The bonus goes by the health that the unit had when it was coated.
    void Harden(bool restoring) {
        UnitState* state = unit_->UnitState();
        if (!state) return;
        // Noted before the bonus is set, or the bonus would be reckoned from a maximum that
        // contains it. A restored unit keeps its saved input.
        if (!restoring) state->SetDiamondCoatingHealthInput(unit_->MaxHp());
        SetAttribute(configuration_.HealthFor(*state), state->DiamondCoatingHealthInput());
        // Measured against the raised maximum, so 80 of 100 health with a bonus of 50 heals by 70.
        if (!restoring) Heal(unit_->MaxHp() - unit_->Hp());
    }

    // The way that the princess walks in one interval is the bonus during the next.
    void FollowPlayer(float seconds) {
        const PlayerController* player = PlayerController::MainPlayer();
        if (!tower_ || !player) return;
        const Vector3 position = player->Transform().Position();
        // Adds up the path, not the distance from the start: 3 there and 3 back make 6, which with
        // Second 2 is a bonus of 12 percent.
        distance_ += (position - std::exchange(lastPlayerPosition_, position)).Length();
        timer_ += seconds;
        if (timer_ < First) return;
        SetAttribute(distance_ * Second, distance_);
        timer_ = distance_ = 0;
    }

    void Heal(std::int32_t amount) {
        if (amount >= 1 && unit_ && !disposed_) unit_->RecoverHp(amount);
    }

    void SetAttribute(float amount, const GameplayModifierValue& formulaInput) {
        // The object may carry another entity by now, and a bonus meant for the old one must not
        // land on it.
        if (disposed_ || !unit_ || !unit_->UnitState() || unit_->CombatEntity() != Entity) return;
        // Tick may ask every frame, so equal values stop here. The input counts as well: going
        // from 250 to 260 coins leaves 6 percent, but the recorded input must follow.
        if (amount == magnitude_ && formulaInput == attributeInput_) return;
        const UnitId id = unit_->UnitState()->Id();
        const std::int64_t version = unit_->UnitState()->Version();
        const AttributeDependencyInput inputs[] = {
            {id, InternedText("Coating.FormulaInput"), version, formulaInput},
            {id, InternedText("Coating.Parameter.First"), version, First},
            {id, InternedText("Coating.Parameter.Second"), version, Second},
            {{}, InternedText("Coating.Glass.ArmorAttackRatio"), 0, service_.coatingArmorAttackRatio_}};
        bonus_.Set(unit_.Get(), amount, inputs);
        // Remembered after Set, so that a failed one is tried again by the next call.
        magnitude_ = amount;
        attributeInput_ = formulaInput;
    }

    CoatingRuntimeService& service_;
    const CoatingRuntimeConfiguration configuration_;
    Ref<FieldItem> unit_;
    Ref<TowerBase> tower_;
    AttributeContributionBinding bonus_;
    float magnitude_ = 0;
    GameplayModifierValue attributeInput_;
    std::optional<std::vector<EItemTag>> originalTags_;
    std::optional<CoatingOverlayView> view_;
    std::optional<CoatingGhostBody> ghost_;
    float timer_ = 0;
    float distance_ = 0;
    Vector3 lastPlayerPosition_;
    SubscriptionBag events_;
    bool disposed_ = false;
};

// Visits a copy that shares ownership, so a state removed on the way stays alive. It is still
// visited, but its disposed flag makes the visit do nothing.
template <class Visit>
void CoatingRuntimeService::ForEachState(Visit visit) {
    const ScratchList<StatePtr> states;
    for (const auto& [id, state] : coatingStates_) states->push_back(state);
    for (const StatePtr& state : *states) visit(*state);
}

bool CoatingRuntimeService::IsWastedOn(const SceneObject& unit, std::string_view coatingId) {
    using enum Coating;
    constexpr Coating kForGuns[] = {Gilded, Legend, Alloy, Kinetic};
    const auto* tower = unit.TryGet<TowerBase>();
    return Holds(kForGuns, CoatingOf(coatingId)) && (!tower || tower->IsWall());
}

bool CoatingRuntimeService::ApplyNewCoating(SceneObject* owner,
                                            const CoatingRuntimeConfiguration& configuration,
                                            bool restoring) {
    // An older run may hold one where it does nothing.
    if (owner && !restoring && IsWastedOn(*owner, configuration.contentId)) return false;
    if (!StartCoating(owner, configuration, restoring)) return false;
    try {
        // If the links cannot be updated, the new coating comes off again and the caller gets the
        // failure.
        LinkManager::UpdateBoardLinks();
    } catch (...) {
        DiscardAndRethrow(*owner);
    }
    return true;
}

bool CoatingRuntimeService::StartCoating(SceneObject* owner, const CoatingRuntimeConfiguration& configuration,
                                         bool restoring) {
    if (disposed_ || !owner || !configuration.isSupported) return false;
    const EntityHandle entity = session_.EnsureEntity(owner);
    if (!entity.IsValid()) return false;
    // The old coating must give back the original tags first, or the new state would save the old
    // one's replacement as the original.
    RemoveNewCoating(owner);

    const auto state = std::make_shared<CoatingState>(*this, *owner, entity, configuration);
    // Stored before Start, because DiscardAndRethrow looks for it here.
    coatingStates_[owner->InstanceId()] = state;
    try {
        state->Start(restoring);
    } catch (...) {
        DiscardAndRethrow(*owner);
    }
    return true;
}

// Must run inside a catch block, since it picks up the exception being handled. The entry leaves
// the map before it is disposed; if that fails too, both failures travel in one error.
void CoatingRuntimeService::DiscardAndRethrow(const SceneObject& owner) {
    const std::exception_ptr failure = std::current_exception();
    try {
        if (const auto entry = coatingStates_.extract(owner.InstanceId())) entry.mapped()->Dispose();
    } catch (...) {
        throw Error(ErrorKind::Aggregate, "A coating failed to start, and then to come off.", {},
                    {failure, std::current_exception()});
    }
    std::rethrow_exception(failure);
}

bool CoatingRuntimeService::RemoveNewCoating(SceneObject* owner, EntityHandle expected) {
    const auto found = owner ? coatingStates_.find(owner->InstanceId()) : coatingStates_.end();
    if (found == coatingStates_.end() || (expected.IsValid() && expected != found->second->Entity))
        return false;
    // This copy keeps the state alive after the erase. Erasing before Dispose means that a lookup
    // made meanwhile finds no coating.
    const StatePtr state = found->second;
    coatingStates_.erase(found);
    state->Dispose();
    LinkManager::UpdateBoardLinks();
    return true;
}

// A state does not count once its unit's object stands for another entity. The pointer is good
// only until the coating is removed.
const CoatingRuntimeService::CoatingState* CoatingRuntimeService::FindCurrent(
    const SceneObject* owner) const {
    const auto found = owner ? coatingStates_.find(owner->InstanceId()) : coatingStates_.end();
    return found != coatingStates_.end() && session_.IsCurrent(owner, found->second->Entity)
               ? found->second.get()
               : nullptr;
}

std::string CoatingRuntimeService::GetExistingCoatingId(const SceneObject* owner) const {
    const CoatingState* state = FindCurrent(owner);
    return state ? state->Id : std::string();
}

std::int32_t CoatingRuntimeService::GetLinkedCoatingArmor(const SceneObject* owner) const {
    const CoatingState* state = FindCurrent(owner);
    return state && state->Kind == Coating::Glass ? RoundToInt(state->First) : 0;
}

void CoatingRuntimeService::Tick(float deltaSeconds) {
    ForEachState([&](CoatingState& state) { state.Tick(deltaSeconds); });
}

void CoatingRuntimeService::SetCoatingDiamondKeepTags(bool keepsTags) {
    if (disposed_) return;
    coatingDiamondKeepTags_ = keepsTags;
    ForEachState([](CoatingState& state) { state.RefreshTags(); });
    LinkManager::UpdateBoardLinks();
}

void CoatingRuntimeService::SetCoatingArmorAttackRatio(float ratio) {
    if (disposed_) return;
    coatingArmorAttackRatio_ = ratio;
    ForEachState([](CoatingState& state) {
        if (state.Kind == Coating::Glass) state.RefreshDynamicAttribute();
    });
}

// One that fails must not leave the others listening to events that outlive the session.
void CoatingRuntimeService::Dispose() {
    if (std::exchange(disposed_, true)) return;
    CombatCleanupBatch batch;
    // The map is emptied before the states are disposed, so nothing can find one halfway through.
    // Unlike a single removal, this updates no links.
    for (const auto& [id, state] : std::exchange(coatingStates_, {})) batch.Dispose(state);
    coatingDiamondKeepTags_ = false;
    coatingArmorAttackRatio_ = 0;
    batch.ThrowIfFailed();
}

}  // namespace game
