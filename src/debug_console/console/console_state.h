#pragma once

#include "debug_console/console/console_options.h"
#include "debug_console/operations/dialogue_replay.h"
#include "field/enemies/enemy_base.h"

namespace engine {
class Canvas;
}

namespace game::console {

// An enemy that is put back to its place in each frame. The pool hands a dead enemy's object out again, so
// it is remembered by its life.
struct FixedEnemyPosition {
    EnemyLife Enemy;
    Vector3 Position;
};

struct DummySlot {
    EnemyLife enemy;
    // None until the slot is first held.
    std::optional<Vector3> fixedPosition;
    bool isLocked = false;
};

struct CanvasVisibilityState {
    Ref<engine::Canvas> Canvas;
    // Before it was hidden.
    bool Enabled = false;
};

// The labels over enemies and towers.
struct LabelSwitches {
    bool enemyHp = false, enemyAtk = false, enemyMoveSpeed = false, enemyAtkRange = false;
    bool towerDmg = false, towerRoundDmg = false, towerRoundAndTotalDmg = false;
};

// Every switch, selection and typed text of the console. The tabs and the web page show and change this one
// record, so each sees what the other has done.
struct ConsoleState {
    // Dummies and kills name it as their source.
    Ref<SceneObject> owner;
    ConsoleOptions options;
    DialogueReplay dialogues;

    // ---- windows
    bool showMenu = false, inspectorWindowOpen = true, itemInspector = false, showPerfOverlay = false;
    int mainTabIndex = 0;
    LabelSwitches labels;
    bool hideAllGameUi = false;
    std::vector<CanvasVisibilityState> hiddenCanvasStates;
    double nextHiddenCanvasRefreshTime = 0;

    // ---- the run
    float camScale = 1, timeScale = 1;
    std::string nextLevelStateText = "Shop";
    bool basementInvincible = false, towerAndGeneInvincible = false;
    std::vector<Ref<SceneObject>> deactivatedWeapons;
    std::string currentPlayerTowerWeaponId;
    int weaponSkillLevelIndex = 0;
    std::string buildCode;
    bool duplicateItemEnabled = true;

    // ---- enemies
    std::array<DummySlot, DummyCount> dummies{{{}, {}, {.isLocked = true}}};
    // The one that follows the pointer; −1 is none.
    int activeDummyIndex = -1;
    bool fixDummyPosition = false;
    bool enemyInvincible = false, enemyMaxIntHp = false, enemy1Hp = false;
    std::int32_t customEnemyHpValue = 100;
    std::vector<FixedEnemyPosition> commandFixedEnemies;

    // ---- the inspector, which shows the unit that was picked up last
    Ref<SceneObject> highlightedItem;
    int towerInspectorPropertyComboIndex = 0, towerInspectorBonusComboIndex = 0;

    // ---- progress
    int difficultyUnlockAction = 0, campTutorialResetIndex = 0;

    // ---- what is typed into the fields
    std::string customCoinStr = "0", customCurrencyStr = "0", skipWaveInputStr = "1",
                customEnemyHpStr = "100";
    std::string towerBonusValueStr = "0", itemInspectorRuntimeValueStr = "1", obstacleSpawnCountStr = "5";
    std::string difficultyUnlockTierInput = "1", inRunEventWaveStr = "3";

    // ---- what each section did last
    std::string weaponSkillSpawnMessage, inRunEventDebugMessage, campNpcDebugMessage, campFoodDebugMessage;
    std::string campTutorialResetMessage, runtimeCountQueryResult, fullProgressSaveReplaceResult;
};

}  // namespace game::console
