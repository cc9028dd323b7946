#include "engine/language/localized_text.h"

#include "engine/registry/register.h"
#include "engine/scene/object.h"

namespace engine {

REGISTER_TYPE(LocalizedText)
    .Property("table", &LocalizedText::Table, &LocalizedText::SetTable)
    .Property("key", &LocalizedText::Key, &LocalizedText::SetKey);

// Disabled until its object is live: labels of sleeping windows cost nothing.
LocalizedText::LocalizedText() {
    binding.SetEnabled(false);
    binding.delivered.Add(this, &LocalizedText::Show);
}

void LocalizedText::Show(const std::string& text) {
    for (TextReceiver* label : Object().GetAll<TextReceiver>()) label->ReceiveText(text);
}

}  // namespace engine
