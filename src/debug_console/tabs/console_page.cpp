/*
 * Draws the widgets that the tabs share and turns button presses into operations. A press goes
 * from Buttons or NumberField to Run, which finds the row by name and calls it within Try, so a
 * refusal thrown by the operation ends as a warning and the frame goes on drawing.
 */
#include "debug_console/tabs/console_page.h"

#include "core/logging/game_log.h"
#include "debug_console/console/console_lookups.h"
#include "debug_console/operations/operation_table.h"
#include "engine/base/text.h"

namespace game::console {

void ConsolePage::Run(std::string_view operation, const DbgHelperWebCommand& command) const {
    const ConsoleOperation& row = GetOperation(operation);
    // Only the operation itself is guarded; the lookup above stands outside Try.
    Try([&] { row.run(state, command); });
}

void ConsolePage::Try(FunctionRef<void()> work) {
    try {
        work();
    } catch (const Error& refusal) {
        GameLog::LogWarning("[DbgHelperVesk] " + refusal.Message());
    }
}

void ConsolePage::Buttons(std::initializer_list<Action> actions) const {
    for (const Action& action : actions) {
        // Comparing addresses finds the first action without a counter; the rest are placed beside
        // their neighbour.
        if (&action != actions.begin()) VeskUI::SameLine();
        if (VeskUI::Button(action.label)) Run(action.operation, action.command);
    }
}

void ConsolePage::NumberField(std::string_view label, std::string& text, const Action& action,
                              float width) const {
    VeskUI::InputText(label, text, width);
    VeskUI::SameLine();
    if (!VeskUI::Button(action.label) || !TryParseInt(text)) return;
    // The action is const, so its command is copied before the typed text is added. The operation
    // gets the text and not the parsed number.
    DbgHelperWebCommand command = action.command;
    command.text = text;
    Run(action.operation, command);
}

void ConsolePage::Heading(std::string_view title) {
    VeskUI::Label(title);
    Gap();
}

void ConsolePage::Paragraph(std::string_view text, std::optional<Color32> color) {
    if (text.empty()) return;
    const VeskContext& context = VeskContext::Current();
    const float room = context.CurrentWindow()->ContentClip().XMax() - context.CursorPosition.x - 4;
    const auto widthOf = [&](std::string_view part) {
        return context.TextRenderer.CalcTextSize(part, VeskUI::Style.FontSize).x;
    };
    if (widthOf(text) <= room) return VeskUI::Text(text, color);

    std::string broken;
    float used = 0;
    while (!text.empty()) {
        // A character may take several bytes in UTF-8, where continuation bytes look like
        // 10xxxxxx. A Chinese character of three bytes thus gives a length of 3 and is never cut
        // apart.
        std::size_t length = 1;
        while (length < text.size() && (text[length] & 0xC0) == 0x80) ++length;
        const std::string_view character = text.substr(0, length);
        text.remove_prefix(length);
        const float width = widthOf(character);
        if (character == "\n") {
            used = 0;
        } else if ((used += width) > room) {
            // With a room of 100 and 95 used, a character 12 wide would reach 107, so a break goes
            // in first and the new line starts with 12 used.
            broken += '\n';
            used = width;
        }
        broken += character;
    }
    VeskUI::Text(broken, color);
}

bool ConsolePage::Dropdown(std::string_view label, int& index, std::span<const std::string> labels,
                           float width) {
    const int before = index;
    VeskUI::Dropdown(label, index, labels, width);
    return index != before;
}

bool ConsolePage::Slider(std::string_view label, float& value, float least, float most) {
    const float before = value;
    VeskUI::Slider(label, value, least, most, 200);
    // Compared with a tolerance, so a tiny rounding difference does not count as a change.
    return !Approximately(value, before);
}

}  // namespace game::console
