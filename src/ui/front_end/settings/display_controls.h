/*
 * Declares the controls of the display page, each of which fills its own widget and listens to it.
 */
#pragma once

#include "ui/front_end/settings/display_setting.h"
#include "ui/front_end/settings/dropdown_widgets.h"

// The controls of the display page.
namespace game {

class InitializeDropdownWithResolution : public DropdownInitializer {
public:
    void RefreshByMode(WindowMode mode);
    void OnStart() override;
    void OnUpdate() override;

private:
    void AddResolutionInUse();
    void TickResolutionInUse() const;

    Ref<DisplaySetting> displaySetting_;
    // Row by row what the list shows, the largest first.
    std::vector<DisplayMode> resolutions_;
    // The size last shown; OnUpdate compares it with the one in use to notice a change.
    DisplayMode shown_;
};

class InitializeDropdownWithFullScreenMode : public DropdownInitializer {
public:
    void OnStart() override;

private:
    void RefreshOptions() const;
};

class InitializeDropdownWithFPS : public DropdownInitializer {
public:
    void OnStart() override;
};

class VsyncToggle : public Component {
public:
    void OnCreate() override;
};

// Whether the camera stays on the dragon in a fight.
class FixedPerspectiveToggle : public Component {
public:
    void OnCreate() override;
};

}  // namespace game
