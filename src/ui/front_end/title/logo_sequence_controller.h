#pragma once

#include "core/prelude.h"
#include "engine/base/quaternion.h"
#include "engine/registry/operations.h"
#include "engine/scene/component.h"
#include "engine/scene/routine.h"

namespace engine {
class FallingBody;
struct Locale;
}  // namespace engine

namespace game {

class RBSetKinematic;

// Drops the game's name into the title, row by row, and again in the other script when the language changes.
class LogoSequenceController : public Component {
public:
    class LogoVariant {
    public:
        Ref<RBSetKinematic> upperRow, lowerRow;

        // Remembers where the letters hang, and hides them.
        void Prepare();
        void SetActive(bool isActive) const;
        void ResetForDrop() const;

    private:
        struct Start {
            Ref<FallingBody> body;
            Vector3 position;
            Quaternion rotation;
        };
        std::vector<Start> starts_;
    };

    LogoVariant englishLogo, chineseLogo;
    float upperRowDropToLowerRowDelay = 0.4f;
    float lowerRowDropToMenuDelay = 2;
    OperationList onUpperRowDropStart, onLowerRowDropStart;
    // Only after the first fall.
    OperationList onSequenceComplete;

    bool HasShownMenu() const { return hasShownMenu_; }
    bool IsPlaying() const { return sequence_.IsRunning(); }
    void Play();
    void Stop() { sequence_.Stop(); }
    void OnLocaleChanged(const Locale* locale);

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    Routine StartUp();
    Routine Drop();

    LogoVariant* activeLogo_ = nullptr;
    RoutineHandle startUp_, sequence_;
    bool localeReady_ = false;
    bool hasShownMenu_ = false;
};

}  // namespace game
