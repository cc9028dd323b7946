#include "combat/ability_system/interned_text.h"

#include <mutex>
#include <unordered_set>

namespace game {
namespace {

struct TextHash {
    using is_transparent = void;
    std::size_t operator()(std::string_view text) const { return std::hash<std::string_view>{}(text); }
};

// Never destroyed: texts outlive every static that may hold one.
struct Table {
    std::mutex mutex;
    std::unordered_set<std::string, TextHash, std::equal_to<>> texts;
};

Table& Texts() {
    static Table* table = new Table;
    return *table;
}

}  // namespace

InternedText::InternedText(std::string_view text) {
    Table& table = Texts();
    const std::lock_guard lock(table.mutex);
    auto found = table.texts.find(text);
    if (found == table.texts.end()) found = table.texts.emplace(text).first;
    text_ = &*found;
}

const std::string& InternedText::Text() const {
    static const std::string empty;
    return text_ ? *text_ : empty;
}

std::strong_ordering InternedText::operator<=>(const InternedText& other) const {
    if (text_ == other.text_) return std::strong_ordering::equal;
    if (!text_) return std::strong_ordering::less;
    if (!other.text_) return std::strong_ordering::greater;
    return text_->compare(*other.text_) <=> 0;
}

}  // namespace game
