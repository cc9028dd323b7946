/*
 * Holds the one dish on offer during a stay in the camp and hands it over to the run. A stay goes
 * from no session to an open one, then to a reserved dish and at last to a picked one, and a step
 * out of that order is refused. The whole state is one optional at file scope, which the static
 * methods share. Beginning or loading a run empties it, and from then on the returned record
 * carries the dish.
 */
#include "camp/food/camp_food_run_state.h"

#include "camp/npcs/in_run_event_npc_visual_catalog.h"
#include "core/logging/game_log.h"
#include "engine/base/random.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "save/format/save_fields.h"
#include "save/save_manager.h"

namespace game {

REGISTER_ENUM(CampFoodType).All();
REGISTER_TYPE(CampFoodRuntimeSaveData)
    .Field("Food", &CampFoodRuntimeSaveData::Food)
    .Field("RemainingRounds", &CampFoodRuntimeSaveData::RemainingRounds);
REGISTER_SAVE_FIELDS({SaveField::Of<CampFoodRuntimeSaveData>("CampFoodRuntimeState", {.run = 46},
                                                             RunOnlyKeys)});

namespace {

// The dishes without None, which must stay numbered 1 to 12 without a gap. A new dish has to raise
// this count, or the random draw cannot reach it.
constexpr std::size_t kFoodCount = 12;

// The picked food is None or the same as the reserved one. The reservation stays after the meal,
// which keeps a second dish out of the same session.
struct OfferSession {
    CampFoodType reservedFood = CampFoodType::None;
    CampFoodType pickedFood = CampFoodType::None;
};

std::optional<OfferSession> offer;
REGISTER_HOOK(ProcessStage::Reset, "CampFoodRunState", &CampFoodRunState::ResetStaticState);

bool MayReserve() {
    if (!offer)
        GameLog::LogWarning("[CampFood] Cannot spawn food because the camp offer session is not active.");
    else if (offer->reservedFood != CampFoodType::None)
        GameLog::LogInfo("[CampFood] Food has already been spawned for this camp visit.");
    return offer && offer->reservedFood == CampFoodType::None;
}

// None is ruled out by itself, since it would equal the reserved food as long as nothing is
// reserved.
bool LiesUneaten(CampFoodType food) {
    return offer && food != CampFoodType::None && food == offer->reservedFood &&
           offer->pickedFood == CampFoodType::None;
}

}  // namespace

std::int32_t CampFoodRunState::GetDurationRounds(CampFoodType food) {
    if (food == CampFoodType::None) return 0;
    return food == CampFoodType::MushroomSoup ? 6 : 3;
}

void CampFoodRunState::BeginCampOfferSession() {
    offer = OfferSession();
}

void CampFoodRunState::EnsureCampOfferSession() {
    if (offer) return;
    BeginCampOfferSession();
    GameLog::LogInfo("[CampFood] Initialized the camp food offer session from the Camp scene.");
}

bool CampFoodRunState::TryReserveRandomOffer(CampFoodType& food) {
    food = CampFoodType::None;
    if (!MayReserve()) return false;
    const std::size_t start = Random::Shared().Below(kFoodCount);
    for (std::size_t i = 0; i < kFoodCount; ++i) {
        // Walks once round the ring of dishes from a random start, passing over those without a
        // sprite. With start 10 and i 3 it gives 13 % 12 + 1 = 2, the mushroom soup.
        const auto candidate = static_cast<CampFoodType>((start + i) % kFoodCount + 1);
        if (!InRunEventNpcVisualCatalog::GetFoodSprite(candidate)) continue;
        food = offer->reservedFood = candidate;
        return true;
    }
    GameLog::LogError("[CampFood] No food sprites are configured in InRunEventNpcVisualCatalog.");
    return false;
}

bool CampFoodRunState::TryReserveOffer(CampFoodType food) {
    if (!MayReserve()) return false;
    if (food == CampFoodType::None || !InRunEventNpcVisualCatalog::GetFoodSprite(food)) {
        GameLog::LogErrorFormat("[CampFood] Cannot reserve food without a configured sprite: {0}.",
                                EnumName(food));
        return false;
    }
    offer->reservedFood = food;
    return true;
}

void CampFoodRunState::ReleaseReservedOffer(CampFoodType food) {
    if (LiesUneaten(food)) offer->reservedFood = CampFoodType::None;
}

bool CampFoodRunState::TryPickUp(CampFoodType food) {
    if (!LiesUneaten(food)) return false;
    offer->pickedFood = food;
    return true;
}

CampFoodType CampFoodRunState::EatenThisVisit() {
    return offer ? offer->pickedFood : CampFoodType::None;
}

CampFoodRuntimeSaveData CampFoodRunState::BeginGameplayRun() {
    // Reads the session and empties it in one step. Without a session, or with the dish left
    // lying, the result is None with 0 rounds.
    const CampFoodType food = std::exchange(offer, std::nullopt).value_or(OfferSession()).pickedFood;
    return {food, GetDurationRounds(food)};
}

CampFoodRuntimeSaveData CampFoodRunState::LoadGameplayRun() {
    offer.reset();
    const RunCheckpointData* run = SaveManager::ActiveRunCheckpoint();
    return run && run->CampFood() ? *run->CampFood() : CampFoodRuntimeSaveData();
}

void CampFoodRunState::SaveGameplayRun(CampFoodType food, std::int32_t remainingRounds) {
    // A dish with no rounds left is stored as an empty record, so that a continued run does not
    // find its name again.
    if (RunCheckpointData* run = SaveManager::ActiveRunCheckpoint())
        run->SetCampFood(remainingRounds < 1 ? CampFoodRuntimeSaveData()
                                             : CampFoodRuntimeSaveData{food, remainingRounds});
}

void CampFoodRunState::ResetStaticState() {
    offer.reset();
}

}  // namespace game
