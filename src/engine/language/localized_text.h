#pragma once

#include "engine/language/text_binding.h"
#include "engine/language/text_receiver.h"
#include "engine/scene/component.h"

namespace engine {

// Keeps the labels on its object filled with one entry of a table, in the player's language.
class LocalizedText : public Component {
public:
    LocalizedText();

    // Scene files set `table` and `key`; code binds through this, and may listen to what it delivers.
    TextBinding binding;

    const std::string& Table() const { return binding.Table(); }
    const std::string& Key() const { return binding.Key(); }
    void SetTable(const std::string& table) { binding.Set(table, Key(), binding.Arguments()); }
    void SetKey(const std::string& key) { binding.Set(Table(), key, binding.Arguments()); }

    void OnEnable() override { binding.SetEnabled(true); }
    void OnDisable() override { binding.SetEnabled(false); }

private:
    void Show(const std::string& text);
};

}  // namespace engine
