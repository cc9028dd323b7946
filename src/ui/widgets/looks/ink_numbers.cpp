#include "ui/widgets/looks/ink_numbers.h"

#include "engine/base/text.h"
#include "engine/registry/register.h"
#include "engine/ui/text/label.h"

namespace game {

REGISTER_TYPE(InkNumbers);

std::string InkNumbers::Ink(const std::string& text) {
    constexpr std::string_view kInked = "<b><color=#C40000>";
    std::string inked = text;
    for (const std::string_view red : {"<color=red>", "<color=#E30000>"})
        inked = ReplaceAll(inked, red, kInked);
    // After another colour the end of the weight has no beginning, and is passed over.
    return ReplaceAll(inked, "</color>", "</color></b>");
}

void InkNumbers::OnCreate() {
    Get<Label>().SetPreprocessor(&InkNumbers::Ink);
}

}  // namespace game
