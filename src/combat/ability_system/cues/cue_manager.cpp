/*
 * Passes cue requests on to the cue service and keeps a slot for each lasting cue, so that it can
 * be updated and ended by handle. Calls to the service run inside Guard, which turns an exception
 * into a log report and a false. Stop, StopOwnedBy and StopAll all end in StopAt, which marks the
 * cue, tells the service and then frees the slot.
 */
#include "combat/ability_system/cues/cue_manager.h"

#include "combat/ability_system/callback_world.h"

#include <algorithm>

namespace game {

const std::shared_ptr<NullGameplayCueService>& NullGameplayCueService::Instance() {
    static const auto instance = std::make_shared<NullGameplayCueService>();
    return instance;
}

GameplayCueManager::GameplayCueManager(const EntityHandle& owner,
                                       std::shared_ptr<IGameplayCueService> service,
                                       const GameplayServiceSet& services, IGameplayCallbackWorld& world,
                                       std::int32_t initialCapacity)
    : owner_(&owner),
      service_(std::move(service)),
      services_(&services),
      world_(&world),
      cues_(std::max(4, initialCapacity)) {}

template <class Call>
bool GameplayCueManager::Guard(const GameplayCueRequest& request, Call&& call) {
    try {
        call();
        return true;
    } catch (...) {
        // The log is optional and may throw itself, hence the second try inside the handler.
        try {
            if (services_->log)
                services_->log->ReportCueException(*owner_, request, std::current_exception());
        } catch (...) {
            // Nobody is left to tell.
        }
        return false;
    }
}

void GameplayCueManager::Execute(const GameplayCueRequest& request) {
    if (request.cueId.IsValid()) Guard(request, [&] { service_->Execute(request); });
}

CueHandle GameplayCueManager::Start(const GameplayCueRequest& request) {
    if (!request.cueId.IsValid()) return {};
    std::int32_t serviceHandle = -1;
    // A slot is rented only after the service has agreed, so a failure or a negative handle leaves
    // nothing to undo. 0 is a valid service handle.
    if (!Guard(request, [&] { serviceHandle = service_->Start(request); }) || serviceHandle < 0) return {};
    const std::int32_t index = cues_.Rent(world_->RentRuntimeHandleGeneration());
    cues_[index] = {.serviceHandle = serviceHandle, .request = request};
    return {index, cues_.Generation(index)};
}

bool GameplayCueManager::Update(CueHandle handle, const GameplayCueRequest& request) {
    Cue* cue = cues_.TryGet(handle);
    if (!cue) return false;
    // Stored before the service is called: even if its Update fails, a later Stop sends this newer
    // request.
    cue->request = request;
    return Guard(request, [&] { service_->Update(cue->serviceHandle, request); });
}

bool GameplayCueManager::Stop(CueHandle handle, GameplayCueEvent stopEvent) {
    const Cue* cue = cues_.TryGet(handle);
    if (!cue || cue->isStopping) return false;
    StopAt(handle.index, stopEvent);
    return true;
}

void GameplayCueManager::StopAt(std::int32_t index, GameplayCueEvent stopEvent) {
    Cue& cue = cues_[index];
    // The service may come back to this cue from inside its Stop.
    cue.isStopping = true;
    // A copy, because the service may start or update cues while it runs. After the call only the
    // index is used, not the reference.
    GameplayCueRequest request = cue.request;
    request.event = stopEvent;
    Guard(request, [&] { service_->Stop(cue.serviceHandle, request); });
    // Reached even when the service threw, since Guard swallows that; a failed Stop doesn't keep
    // the slot.
    cues_.Release(index);
}

void GameplayCueManager::StopOwnedBy(EffectHandle effect) {
    if (cues_.ActiveCount() == 0) return;
    // SlotCount is asked again each round, so the loop also reaches slots added while a Stop runs.
    for (std::int32_t i = 0; i < cues_.SlotCount(); ++i)
        if (cues_.IsActive(i) && !cues_[i].isStopping && cues_[i].request.effect == effect)
            StopAt(i, GameplayCueEvent::Removed);
}

void GameplayCueManager::StopAll() {
    for (std::int32_t i = 0; i < cues_.SlotCount(); ++i)
        if (cues_.IsActive(i) && !cues_[i].isStopping) StopAt(i, GameplayCueEvent::Removed);
}

}  // namespace game
