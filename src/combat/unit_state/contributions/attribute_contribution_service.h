#pragma once

#include "combat/ability_system/world/state_command.h"
#include "combat/unit_state/contributions/contribution_handles.h"
#include "combat/unit_state/values/attribute_source.h"
#include "engine/base/event.h"
#include "engine/base/ordered_map.h"
#include "engine/base/ordered_set.h"

#include <functional>
#include <unordered_map>

namespace engine {
class SceneObject;
}

namespace game {

class IUnitHost;
class UnitState;

// One bonus, as SetSourceValue takes it.
struct AttributeContributionRequest {
    // The scene object to which the bonus is booked, and its unit's entity.
    std::int32_t objectId = 0;
    EntityHandle entity;
    std::string_view ruleId;
    EUnitProperty property = EUnitProperty::None;
    EPropertyBonusType bonus = EPropertyBonusType::None;
    // A percentage in hundredths: 30 is 30 %.
    GameplayModifierValue value;
    // Whose merit it is; the unit's own when not given.
    EntityHandle origin = {};
    std::span<const AttributeDependencyInput> dependencies = {};
    engine::SceneObject* owner = nullptr;
};

// The one door through which the game adds, changes and removes stat bonuses during a combat session. Each
// goes to its unit as one source, acts on the field alone and is never saved.
//
// A rule id is an identity: "Skill.", "SkillBond." and "Difficulty." belong to the run, "Coating." names its
// content. Two live bonuses of one rule, origin and unit would be one and the same source.
class AttributeContributionService : public std::enable_shared_from_this<AttributeContributionService> {
public:
    // The ability system of a scene object, made when there is none yet; null while no session runs.
    using ResolveOwner = std::function<AbilitySystemComponent*(engine::SceneObject&)>;
    using ResolveState = std::function<UnitState*(EntityHandle)>;

    // Several changes to one unit that it sees as one. The service's own records change at once.
    class SourceChangeBatch {
    public:
        void SetSource(AttributeContributionHandle& handle, engine::SceneObject* owner,
                       std::string_view ruleId, EUnitProperty property, EPropertyBonusType bonus, float value,
                       std::span<const AttributeDependencyInput> dependencies = {});
        void Remove(AttributeContributionHandle handle);
        void Commit();

    private:
        friend class AttributeContributionService;
        SourceChangeBatch(AttributeContributionService& service, EntityHandle entity);
        void Collect(const UnitAttributeSourcePtr& source);
        void CollectRemoval(InternedText stableId);

        std::shared_ptr<AttributeContributionService> service_;
        EntityHandle entity_;
        std::shared_ptr<UnitState> state_;
        engine::OrderedMap<InternedText, UnitAttributeSourcePtr> updates_;
        engine::OrderedSet<InternedText> removals_;
    };

    static std::shared_ptr<AttributeContributionService> Create(GameplayAbilitySystemWorld& world,
                                                                ResolveOwner resolveOwner,
                                                                ResolveState resolveState);
    ~AttributeContributionService();
    AttributeContributionService(const AttributeContributionService&) = delete;
    AttributeContributionService& operator=(const AttributeContributionService&) = delete;

    bool IsDisposed() const { return disposed_; }
    // Withdraws every bonus. Later calls do nothing.
    void Dispose();

    // ---- changes

    // A bonus of its own at each call, until it is removed.
    AttributeContributionHandle Add(engine::SceneObject* owner, EUnitProperty property,
                                    EPropertyBonusType bonus, float value, std::string_view ruleId = {});
    // The bonus named (owner, key): added, changed or, at 0, removed.
    void Set(engine::SceneObject* owner, std::string_view sourceKey, EUnitProperty property,
             EPropertyBonusType bonus, float value, EntityHandle origin = {},
             const AttributeSourceIdentityPtr& identity = nullptr,
             std::span<const AttributeDependencyInput> dependencies = {});
    // The bonus behind a handle that the caller keeps. A handle stays with its unit, rule and property.
    void SetSource(AttributeContributionHandle& handle, engine::SceneObject* owner, EntityHandle entity,
                   std::string_view ruleId, EUnitProperty property, EPropertyBonusType bonus, float value,
                   EntityHandle origin = {}, std::span<const AttributeDependencyInput> dependencies = {});
    // The same with an exact value; inside a state command with its context.
    void SetSourceValue(AttributeContributionHandle& handle, const AttributeContributionRequest& request,
                        const GameplayStateCommandContext* context = nullptr,
                        SourceChangeBatch* batch = nullptr);
    // Adds to a flat bonus, exact to the millionth.
    void AddFixedGrowth(AttributeContributionHandle& handle, engine::SceneObject* owner, EntityHandle entity,
                        std::string_view ruleId, EUnitProperty property, float increment);

    void Remove(engine::SceneObject* owner, AttributeContributionHandle handle);
    void Remove(engine::SceneObject* owner, std::string_view sourceKey);
    void Remove(AttributeContributionHandle handle, const GameplayStateCommandContext* context = nullptr,
                SourceChangeBatch* batch = nullptr);
    // All of one scene object, when it leaves the fight.
    void Release(engine::SceneObject* owner);
    // All that an entity has or has given.
    void ReleaseEntity(EntityHandle entity);

    SourceChangeBatch CreateSourceChangeBatch(EntityHandle entity) {
        return SourceChangeBatch(*this, entity);
    }
    // Dropped once the session is over.
    void Submit(GameplayStateCommandPtr command);
    bool CanCommit(const GameplayStateCommandContext& context, EntityHandle entity) const;

    // ---- reads; a percentage comes back as it was given

    float GetSourceValue(AttributeContributionHandle handle) const;
    float GetSourceValue(engine::SceneObject* owner, std::string_view sourceKey) const;
    float GetSourceTotal(std::int32_t objectId, EUnitProperty property, EPropertyBonusType bonus) const;
    // 18 × 3 numbers: the three bonus types of Hp, then those of MaxHp, and so on.
    void CopySourceTotals(std::int32_t objectId, std::span<float> totals) const;
    // The unit's value without this bonus.
    float ReadWithoutSource(const IUnitHost& owner, EUnitProperty property, std::string_view sourceKey) const;
    float ReadWithoutSource(const IUnitHost& owner, EUnitProperty property,
                            AttributeContributionHandle handle) const;
    // How much of a percentage the property takes, in place of this bonus, until it reaches `maximum`.
    float LimitBasePercentSource(const IUnitHost& owner, EUnitProperty property,
                                 AttributeContributionHandle handle, float desiredPercent,
                                 float maximum) const;

    // ---- over which units links pass bonuses on

    void SetLinkRoute(UnitId target, UnitId origin, std::span<const UnitId> route = {});
    std::span<const UnitId> GetLinkRoute(UnitId target, UnitId origin) const;
    void ClearLinkRoutes(UnitId target, bool includeOrigin);

    // Throws when the indices contradict each other. For tests and debug builds.
    void Validate() const;
    // For the world's events.
    const engine::Life& GetLife() const { return receiver_.GetLife(); }

private:
    struct Contribution;
    struct Creation;
    struct Name {
        std::int32_t objectId = 0;
        InternedText key;
        bool operator==(const Name&) const = default;
        std::int32_t GetHashCode() const {
            return CombineHash(objectId, static_cast<std::int32_t>(std::hash<InternedText>{}(key)));
        }
    };

    AttributeContributionService(GameplayAbilitySystemWorld& world, ResolveOwner resolveOwner,
                                 ResolveState resolveState);
    AttributeContributionHandle CreateContribution(const Creation& creation,
                                                   AttributeContributionHandle& published);
    UnitAttributeSourcePtr CreateStateSource(const Creation& creation, const UnitState& state,
                                             std::int64_t id);
    AttributeSourceIdentityPtr CreateIdentity(const Creation& creation, const UnitState& state,
                                              std::int64_t id) const;
    void Change(Contribution& contribution, AttributeContributionHandle& handle,
                const AttributeContributionRequest& request, const GameplayStateCommandContext* context,
                SourceChangeBatch* batch);
    void Insert(std::unique_ptr<Contribution> contribution);
    std::unique_ptr<Contribution> Take(AttributeContributionHandle handle);
    void Untrack(EntityHandle entity, std::int64_t id);
    void RemoveAll(std::span<const std::int64_t> ids);

    Contribution* TryGet(AttributeContributionHandle handle) const;
    Contribution* TryGet(engine::SceneObject* owner, std::string_view sourceKey) const;
    Contribution* FirstOf(std::int32_t objectId) const;
    bool IsLive(const Contribution& contribution) const;
    std::shared_ptr<UnitState> FindState(engine::SceneObject* owner, EntityHandle entity) const;

    std::shared_ptr<GameplayAbilitySystemWorld> world_;
    ResolveOwner resolveOwner_;
    ResolveState resolveState_;
    std::unordered_map<std::int64_t, std::unique_ptr<Contribution>> contributions_;
    // The newest of each scene object; the others hang on it.
    std::unordered_map<std::int32_t, Contribution*> firstByOwner_;
    std::unordered_map<Name, std::int64_t> named_;
    // Ascending ids of what the entity has or has given.
    std::unordered_map<EntityHandle, std::vector<std::int64_t>> byEntity_;
    engine::OrderedMap<UnitId, engine::OrderedMap<UnitId, std::vector<UnitId>>> linkRoutesByTarget_;
    std::int64_t scope_;
    std::int64_t nextId_ = 0;
    bool disposed_ = false;
    engine::Receiver receiver_;
};

}  // namespace game
