#pragma once

#include "core/scene/singleton.h"
#include "engine/base/event.h"
#include "engine/language/text_argument.h"
#include "engine/scene/routine.h"

#include <span>
#include <vector>

namespace game {

class EnemyEnhanceSelection;
class EnemyTagSO;
struct RandomTagData;

// After a wave it announces, on a card, the trait of the round that enters the row of flags next. There is
// nothing to choose: the run's seed has fixed the trait.
class EnemyEnhanceManager : public Singleton<EnemyEnhanceManager> {
public:
    // The card was acknowledged, or there was none to show.
    static Event<> OnEnemyEnhanceSelected;

    // Seconds of game time.
    float enterPhaseDelay = 0.3f;
    float exitPhaseDelay = 0.3f;

    void EnterEnemyEnhanceState();
    void ExitEnemyEnhanceState();
    void ExitEnemyEnhanceStateImmediately() { OnEnemyEnhanceSelected.Raise(); }

    const std::vector<Ref<EnemyTagSO>>& EnemyTags() const { return enemyTags_; }
    EnemyTagSO* GetEnemyTagByID(std::string_view id) const;
    // That of the first entry; empty without one.
    static std::string GetEnemyTagID(std::span<const RandomTagData> tags);
    std::int32_t CurrentRound() const { return currentRound_; }
    std::int32_t MaxRound() const { return maxRound_; }

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    Routine ShowCardSoon();
    Routine ExitSoon();

    std::vector<Ref<EnemyTagSO>> enemyTags_;
    Ref<EnemyEnhanceSelection> selectionSystem_;
    std::int32_t currentRound_ = 0;
    std::int32_t maxRound_ = 0;
};

// Where the name and the description of a trait stand in the table of texts.
struct EnemyTagTexts {
    static constexpr const char* kTable = "EnemyTag";

    explicit EnemyTagTexts(const EnemyTagSO& tag);

    std::string nameKey, descriptionKey;
    TextArguments descriptionArguments;
};

}  // namespace game
