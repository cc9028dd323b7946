#include "engine/text/text_markup.h"

#include "engine/base/parse.h"
#include "engine/base/text.h"

#include <optional>

namespace engine {
namespace {

// "name", name or nothing, up to a blank.
std::string_view TakeValue(std::string_view& rest) {
    rest = TrimStart(rest);
    const bool isQuoted = !rest.empty() && rest.front() == '"';
    if (isQuoted) rest.remove_prefix(1);
    const std::size_t end = rest.find(isQuoted ? '"' : ' ');
    const std::string_view value = rest.substr(0, end);
    rest.remove_prefix(end == rest.npos ? rest.size() : end + 1);
    return value;
}

class Reader {
public:
    Reader(float baseSize, bool isBold, MarkupText& out) : baseSize_(baseSize), out_(out) {
        out.characters.clear();
        out.states.clear();
        out.sprites.clear();
        out.links.clear();
        open_.clear();
        state_.size = baseSize;
        state_.isBold = isBold;
        Keep();
    }

    void Add(char32_t code, std::size_t source) {
        out_.characters.push_back(
            {code, -1, static_cast<int>(out_.states.size()) - 1, static_cast<int>(source)});
    }

    void Apply(std::string_view tag, std::size_t source) {
        const bool isEnd = !tag.empty() && tag.front() == '/';
        if (isEnd) tag.remove_prefix(1);
        const std::size_t nameEnd = tag.find_first_of("= ");
        const std::string_view name = tag.substr(0, nameEnd);
        std::string_view rest = nameEnd == tag.npos ? std::string_view{} : tag.substr(nameEnd);
        if (name == "br") return Add(U'\n', source);
        if (name == "sprite") return isEnd ? void() : AddSprite(rest, source);
        if (name != "b" && name != "color" && name != "size" && name != "voffset" && name != "link") return;
        if (isEnd)
            End(name);
        else
            Begin(name, rest);
        Keep();
    }

private:
    struct Open {
        std::string_view name;
        MarkupState before;
    };

    void Begin(std::string_view name, std::string_view rest) {
        const MarkupState before = state_;
        if (!rest.empty() && rest.front() == '=') rest.remove_prefix(1);
        const std::string_view value = TakeValue(rest);
        if (name == "b") state_.isBold = true;
        if (name == "color" && TryParseColor(value, state_.color)) state_.hasColor = true;
        if (name == "size") state_.size = Measure(value, state_.size).value_or(state_.size);
        if (name == "voffset") state_.rise = Measure(value, state_.size).value_or(state_.rise);
        if (name == "link") {
            state_.link = static_cast<int>(out_.links.size());
            out_.links.emplace_back(value);
        }
        open_.push_back({name, before});
    }

    // Ends the innermost tag of that name; what was begun inside it goes on.
    void End(std::string_view name) {
        for (std::size_t i = open_.size(); i-- > 0;) {
            if (open_[i].name != name) continue;
            const MarkupState& before = open_[i].before;
            if (name == "b") state_.isBold = before.isBold;
            if (name == "color") state_.color = before.color, state_.hasColor = before.hasColor;
            if (name == "size") state_.size = before.size;
            if (name == "voffset") state_.rise = before.rise;
            if (name == "link") state_.link = before.link;
            open_.erase(open_.begin() + static_cast<std::ptrdiff_t>(i));
            return;
        }
    }

    // "54", "-7px", "140%", "1.2em".
    std::optional<float> Measure(std::string_view value, float current) const {
        const std::size_t unitAt = value.find_first_not_of("+-.0123456789");
        const std::string_view unit = unitAt == value.npos ? std::string_view{} : value.substr(unitAt);
        float number = 0;
        if (!TryParseFloat(value.substr(0, unitAt), number)) return {};
        if (unit == "%") return baseSize_ * number / 100;
        if (unit == "em") return current * number;
        return number;
    }

    void AddSprite(std::string_view rest, std::size_t source) {
        MarkupSprite sprite;
        if (!rest.empty() && rest.front() == '=') {
            rest.remove_prefix(1);
            sprite.sheet = TakeValue(rest);
        }
        while (!(rest = TrimStart(rest)).empty()) {
            const std::size_t equals = rest.find('=');
            if (equals == rest.npos) break;
            const std::string_view key = rest.substr(0, equals);
            rest.remove_prefix(equals + 1);
            const std::string_view value = TakeValue(rest);
            if (key == "name") sprite.name = value;
            if (key == "index") TryParseInt32(value, sprite.index);
            if (key == "tint") sprite.isTinted = value == "1";
        }
        if (sprite.name.empty() && sprite.index < 0) return;
        Add(0, source);
        out_.characters.back().sprite = static_cast<int>(out_.sprites.size());
        out_.sprites.push_back(std::move(sprite));
    }

    void Keep() {
        if (out_.states.empty() || !(out_.states.back() == state_)) out_.states.push_back(state_);
    }

    float baseSize_;
    MarkupText& out_;
    MarkupState state_;
    // Kept for its memory: texts are read many times a frame, on one thread.
    static inline std::vector<Open> open_;
};

}  // namespace

void ReadMarkup(std::string_view text, float baseSize, bool isBold, bool hasMarkup, MarkupText& out) {
    Reader reader(baseSize, isBold, out);
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t source = at;
        if (hasMarkup && text[at] == '<') {
            const std::size_t end = text.find('>', at);
            if (end != text.npos) {
                reader.Apply(text.substr(at + 1, end - at - 1), source);
                at = end + 1;
                continue;
            }
        }
        reader.Add(NextCharacter(text, at), source);
    }
}

}  // namespace engine
