#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "field/grid/input/overlay_mouse_input_listener.h"

#include <string>

namespace game {

class CombinationManager;

// Makes a unit known as a possible ingredient, and shows its partners while the pointer rests on it.
class CombinableUnit : public Component, public IOverlayMouseInputListener {
public:
    bool isPlayerTaken = false;
    bool isPlaced = false;
    // Init keeps the id that was set instead of reading it from the unit's record.
    bool onlyRegister = false;

    const std::string& ID() const { return entityId_; }
    void SetID(std::string id) { entityId_ = std::move(id); }
    virtual void Init();
    void Register();

    // Marks for the unit's look; no rule reads them.
    // A partner of this unit exists.
    bool SpawnTip() const { return spawnTip_; }
    void SetSpawnTip(bool isOn) { spawnTip_ = isOn; }
    // It is hovered, or a partner of the hovered unit.
    bool HoverTip() const { return hoverTip_; }
    void SetHoverTip(bool isOn) { hoverTip_ = isOn; }
    // It belongs to a place group.
    bool PlaceTip() const { return placeTip_; }
    void SetPlaceTip(bool isOn) { placeTip_ = isOn; }

    void OnOverlayMouseEnter() override;
    void OnOverlayMouseExit() override;
    void OnOverlayMouseOver() override {}
    void OnOverlayMouseDown() override {}
    void OnOverlayMouseUp() override {}
    void OnOverlayMouseClick() override {}
    bool SupportsClickToFollow() const override { return false; }
    SceneObject* GetSceneObject() const override { return &Object(); }

    void OnStart() override;
    void OnDestroy() override;

private:
    std::string entityId_;
    Ref<CombinationManager> manager_;
    bool spawnTip_ = false, hoverTip_ = false, placeTip_ = false;
};

// That of an offer, which has no record on its object: the offer sets the id.
class ShopCombinableUnit : public CombinableUnit {
public:
    void Init() override { Register(); }
};

}  // namespace game
