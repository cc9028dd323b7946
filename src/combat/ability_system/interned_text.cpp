#include "combat/ability_system/interned_text.h"

#include <memory>
#include <unordered_map>

namespace game {

struct InternedText::Table {
    // The keys look into the texts that they lead to.
    std::unordered_map<std::string_view, std::unique_ptr<Shared>> texts;

    // It is never destroyed, as statics hold texts too.
    static Table& Get() {
        static Table* const table = new Table;
        return *table;
    }
};

InternedText::InternedText(std::string_view text) {
    auto& texts = Table::Get().texts;
    auto found = texts.find(text);
    if (found == texts.end()) {
        auto shared = std::make_unique<Shared>(Shared{std::string(text)});
        const std::string_view key = shared->text;
        found = texts.emplace(key, std::move(shared)).first;
    }
    text_ = found->second.get();
    ++text_->holders;
}

void InternedText::Release(Shared* text) noexcept {
    auto& texts = Table::Get().texts;
    texts.erase(texts.find(text->text));
}

std::size_t InternedText::Count() {
    return Table::Get().texts.size();
}

const std::string& InternedText::Text() const {
    static const std::string empty;
    return text_ ? text_->text : empty;
}

std::strong_ordering InternedText::operator<=>(const InternedText& other) const {
    if (text_ == other.text_) return std::strong_ordering::equal;
    if (!text_) return std::strong_ordering::less;
    if (!other.text_) return std::strong_ordering::greater;
    return text_->text.compare(other.text_->text) <=> 0;
}

}  // namespace game
