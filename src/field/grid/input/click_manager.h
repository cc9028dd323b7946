#pragma once

#include "core/scene/singleton.h"
#include "core/vocabulary/level_state.h"
#include "engine/base/event.h"
#include "field/grid/input/overlay_mouse_input_listener.h"

#include <memory>
#include <string>

namespace game {

struct Buff;
class ClickableUnit;
class EntityWithData;
class GridUnit;
class LevelManager;

// Keeps at most one clickable unit selected, and announces which one the pointer enters, leaves and presses.
class ClickManager : public Singleton<ClickManager> {
public:
    ClickManager();
    ~ClickManager() override;

    // A row of the buff table; empty for none.
    std::string ClickBuffID;

    static Event<ClickableUnit*> OnEnterClickableUnit, OnExitClickableUnit, OnPressClickableUnit;
    static void CallEnterClickableUnit(ClickableUnit* unit);
    static void CallReleaseClickableUnit(ClickableUnit* unit);
    static void CallPressClickableUnit(ClickableUnit* unit);

    // In combat all are; while chunks are opened only those.
    bool IsUnitInteractable(const ClickableUnit* unit) const;
    void OnEnter(ClickableUnit* unit);
    void OnExit(ClickableUnit* unit);
    void OnPress(ClickableUnit* unit);
    void OnRelease(ClickableUnit*) {}
    void HandleExit();
    void OnLevelStateChange(LevelState state);
    void PowerUp(EntityWithData*) {}
    // Shows the entity's tooltip anew, if it is the open one.
    void CancelPowerUp(EntityWithData* entity);

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    std::unique_ptr<Buff> clickBuff;
    Ref<ClickableUnit> _selectedUnit;
    bool _isSelected = false;
};

// A thing on the field that is pointed at and pressed, not dragged.
class ClickableUnit : public Component, public IOverlayMouseInputListener {
public:
    GridUnit* GetGridUnit() const;

    virtual void Enter();
    virtual void Exit();
    virtual void Press();
    virtual void Release() {}

    void OnOverlayMouseEnter() override { Enter(); }
    void OnOverlayMouseExit() override { Exit(); }
    void OnOverlayMouseOver() override {}
    void OnOverlayMouseDown() override { Press(); }
    void OnOverlayMouseUp() override { Release(); }
    void OnOverlayMouseClick() override {}
    bool SupportsClickToFollow() const override { return false; }
    SceneObject* GetSceneObject() const override { return &Object(); }

    void OnCreate() override;
    void OnDestroy() override;

protected:
    Ref<LevelManager> _levelManager;
    Ref<ClickManager> _clickManager;
    Ref<GridUnit> _gridUnit;
};

}  // namespace game
