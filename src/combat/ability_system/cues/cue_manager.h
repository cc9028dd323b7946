#pragma once

#include "combat/ability_system/cues/cue_request.h"
#include "combat/ability_system/slot_table.h"
#include "combat/ability_system/values/service_set.h"

#include <memory>

namespace game {

class IGameplayCallbackWorld;

// Shows nothing.
class NullGameplayCueService final : public IGameplayCueService {
public:
    static const std::shared_ptr<NullGameplayCueService>& Instance();
    void Execute(const GameplayCueRequest&) override {}
    std::int32_t Start(const GameplayCueRequest&) override { return -1; }
    void Update(std::int32_t, const GameplayCueRequest&) override {}
    void Stop(std::int32_t, const GameplayCueRequest&) override {}
};

// The cues of one entity. Short ones pass through; lasting ones are kept here until they are stopped. No
// failure of the cue service gets past this class.
class GameplayCueManager {
public:
    // `owner` names the entity at any time: a component keeps its manager when it gets another entity.
    GameplayCueManager(const EntityHandle& owner, std::shared_ptr<IGameplayCueService> service,
                       const GameplayServiceSet& services, IGameplayCallbackWorld& world,
                       std::int32_t initialCapacity);
    GameplayCueManager(const GameplayCueManager&) = delete;
    GameplayCueManager& operator=(const GameplayCueManager&) = delete;

    void Execute(const GameplayCueRequest& request);
    // The invalid handle when nothing was started.
    CueHandle Start(const GameplayCueRequest& request);
    bool Update(CueHandle handle, const GameplayCueRequest& request);
    // The service hears the last request again, with this event.
    bool Stop(CueHandle handle, GameplayCueEvent stopEvent);
    void StopOwnedBy(EffectHandle effect);
    void StopAll();

    bool IsValid(CueHandle handle) const { return cues_.TryGet(handle) != nullptr; }
    std::int32_t ActiveCount() const { return cues_.ActiveCount(); }
    void Validate() const { cues_.Validate(); }

private:
    struct Cue {
        std::int32_t serviceHandle = -1;
        GameplayCueRequest request;
        bool isStopping = false;
    };
    void StopAt(std::int32_t index, GameplayCueEvent stopEvent);
    // False when the service failed.
    template <class Call>
    bool Guard(const GameplayCueRequest& request, Call&& call);

    const EntityHandle* owner_;
    std::shared_ptr<IGameplayCueService> service_;
    const GameplayServiceSet* services_;
    IGameplayCallbackWorld* world_;
    SlotTable<Cue> cues_;
};

}  // namespace game
