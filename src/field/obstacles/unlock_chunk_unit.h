#pragma once

#include "core/vocabulary/audio_key.h"
#include "field/grid/input/click_manager.h"

namespace engine {
class SpriteRenderer;
}

namespace game {

class HoverTargetArrow;
class UnlockChunkManager;

// The cover of a locked piece of the board. When its manager offers it, it shows a marker and opens at a
// press.
class UnlockChunkUnit : public ClickableUnit {
public:
    // The markers of an offered chunk, without and with the pointer on it.
    Ref<SceneObject> tipCanSelect, tipIsSelected;
    // Raised only by an opening that counts towards the phase.
    Event<UnlockChunkUnit*> OnChunkOpened;

    void Open(bool playFeedback, bool countTowardsPhase);
    // Frees the chunk's tiles; from then on it counts as opened.
    void ClearGridTileReferences();
    bool IsOpened() const { return isOpened_; }

    bool IsInteractable() const { return isInteractable; }
    void SetInteractable(bool interactable);
    void SetHovered(bool hovered);
    void UpdateTipState();
    SpriteRenderer* CanSelectRenderer() const;
    SpriteRenderer* SelectedRenderer() const;
    static AudioKey GetOpenAudioKey();

    // The pointer may have rested here since before the offer.
    void OnOverlayMouseOver() override;

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;
    void OnDestroy() override;

private:
    bool IsChosen(const ClickableUnit* unit) const;

    Ref<UnlockChunkManager> chunkManager;
    Ref<HoverTargetArrow> hoverArrow;
    bool isInteractable = false, isHovered = false;
    bool isOpened_ = false;
    // In unscaled seconds.
    double offeredAt_ = 0;
};

}  // namespace game
