#pragma once

#include "debug_console/console/console_state.h"
#include "debug_console/ui/vesk_ui.h"
#include "debug_console/web/web_records.h"

namespace game::console {

// The few kinds of lines that all tabs are made of. Its buttons run rows of the table of operations.
class ConsolePage {
public:
    struct Action {
        std::string label;
        std::string_view operation;
        DbgHelperWebCommand command = {};
    };

    explicit ConsolePage(ConsoleState& consoleState) : state(consoleState), options(state.options) {}

    ConsoleState& state;
    ConsoleOptions& options;

    // A refusal becomes a warning in the log.
    void Run(std::string_view operation, const DbgHelperWebCommand& command = {}) const;
    static void Try(FunctionRef<void()> work);
    // Side by side.
    void Buttons(std::initializer_list<Action> actions) const;
    void Button(const Action& action) const { Buttons({action}); }
    // A field with its button, which does nothing unless a whole number is typed.
    void NumberField(std::string_view label, std::string& text, const Action& action, float width = 80) const;

    static void Gap(float height = 12) { VeskUI::Spacing(height); }
    static void Heading(std::string_view title);
    // These two show nothing for an empty text. Long ones are broken into lines that fit the window.
    static void Hint(std::string_view text) { Paragraph(text, VeskStyle::IceBlue); }
    static void Value(std::string_view text) { Paragraph(text, VeskStyle::IceCyan); }
    static void Paragraph(std::string_view text, std::optional<Color32> color = {});
    // These answer whether the value has changed.
    static bool Dropdown(std::string_view label, int& index, std::span<const std::string> labels,
                         float width);
    static bool Dropdown(std::string_view label, OptionList& list, float width) {
        return Dropdown(label, list.index, list.labels, width);
    }
    static bool Slider(std::string_view label, float& value, float least, float most);
};

// What both the console and the older window show.
std::string DescribeFrameRate();
void DrawLabelSwitchesOfEnemies(LabelSwitches& labels);
void DrawLabelSwitchesOfTowers(LabelSwitches& labels);
void DrawPropertyLines(const EntityWithData& unit);

void DrawGameTab(const ConsolePage& page);
void DrawPlayerTab(const ConsolePage& page);
void DrawEnemyTab(const ConsolePage& page);
void DrawTowerTab(const ConsolePage& page);
void DrawSpawnerTab(const ConsolePage& page);
void DrawObstacleTab(const ConsolePage& page);
void DrawBuildTab(const ConsolePage& page);
void DrawCommandTab(const ConsolePage& page);
void DrawInspectorContent(const ConsolePage& page);

}  // namespace game::console
