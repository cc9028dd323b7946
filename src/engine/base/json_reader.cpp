/*
 * Builds a tree of values from JSON text by recursive descent, choosing what to read by the byte
 * at one shared position. ReadAll takes the root and makes sure that only blanks follow; ReadValue
 * records where each value begins and calls itself again through arrays and objects. Any fault
 * throws and leaves position, level and stacks as they were, so a reader serves for one text only.
 */
#include "engine/base/json.h"

#include "engine/base/error.h"
#include "engine/base/text.h"

#include <algorithm>
#include <iterator>
#include <limits>

namespace engine {
namespace {

// Each level is several nested calls, so this also bounds the use of the call stack.
constexpr int kMaxLevels = 96;
// Up to here comparing each with each is faster than sorting.
constexpr std::size_t kFewMembers = 12;

bool IsBlankByte(char c) {
    return c == ' ' || c == '\n' || c == '\r' || c == '\t';
}
bool IsDigitByte(char c) {
    return c >= '0' && c <= '9';
}

// The second of two members of one name; null when all differ.
const JsonMember* FindRepeated(const JsonValue::Object& members) {
    if (members.size() <= kFewMembers) {
        for (std::size_t i = 1; i < members.size(); ++i)
            for (std::size_t j = 0; j < i; ++j)
                if (members[i].name == members[j].name) return &members[i];
        return nullptr;
    }
    // Sorting pointers leaves the members themselves in the order of the text. Equal names are
    // ordered by address, which in a vector is that same order, so repeated[1] is the later one.
    std::vector<const JsonMember*> sorted;
    sorted.reserve(members.size());
    for (const JsonMember& member : members) sorted.push_back(&member);
    std::ranges::sort(sorted, [](auto* a, auto* b) { return std::tie(a->name, a) < std::tie(b->name, b); });
    const auto repeated =
        std::ranges::adjacent_find(sorted, [](auto* a, auto* b) { return a->name == b->name; });
    return repeated == sorted.end() ? nullptr : repeated[1];
}

}  // namespace

// Finished children wait on a shared stack until their array or object closes, which then takes exactly the
// room that it needs.
class JsonReader {
public:
    explicit JsonReader(std::string_view text) : text_(text) {}

    JsonValue ReadAll() {
        // Offsets are stored in 32 bits.
        if (text_.size() > std::numeric_limits<std::uint32_t>::max()) Fail("The text is too long", 0);
        if (text_.starts_with("\xEF\xBB\xBF")) at_ = 3;
        SkipBlanks();
        JsonValue root = ReadValue();
        SkipBlanks();
        if (at_ < text_.size()) ThrowInvalidOperation("JSON 尾部包含多余内容。");
        return root;
    }

private:
    [[noreturn]] void Fail(const std::string& what, std::size_t offset) const {
        const TextPlace place = PlaceInText(text_, offset);
        throw Error(ErrorKind::Json, what + " (line " + std::to_string(place.line) + ", column " +
                                         std::to_string(place.column) + ").");
    }
    [[noreturn]] void FailHere() const {
        if (at_ >= text_.size()) Fail("The JSON text ends too early", text_.size());
        std::size_t end = at_;
        std::string character;
        // Decodes the whole character, so that the message doesn't end up with a single byte out
        // of a longer one.
        AppendCharacter(character, NextCharacter(text_, end));
        Fail("Unexpected character '" + character + "' in JSON", at_);
    }

    // The zero at the end matches nothing that the grammar asks for, so callers need no length
    // check of their own. FailHere tells the end from a real zero byte by the position.
    char Peek() const { return at_ < text_.size() ? text_[at_] : '\0'; }
    void SkipBlanks() {
        while (at_ < text_.size() && IsBlankByte(text_[at_])) ++at_;
    }
    void Expect(char c) {
        if (Peek() != c || at_ >= text_.size()) FailHere();
        ++at_;
    }

    JsonValue ReadValue() {
        const std::size_t begin = at_;
        JsonValue value = ReadAnyKind();
        // Set here for every kind of value; ReadObject relies on it to place the error for a
        // repeated member.
        value.offset_ = static_cast<std::uint32_t>(begin);
        return value;
    }

    JsonValue ReadAnyKind() {
        switch (Peek()) {
            case '{': return ReadObject();
            case '[': return ReadArray();
            case '"': return JsonValue(ReadText());
            case 't': return ReadWord("true", true);
            case 'f': return ReadWord("false", false);
            case 'n': return ReadWord("null", nullptr);
            // Takes all other bytes and the end of the text too; SkipDigits refuses them there.
            default: return ReadNumber();
        }
    }

    // Fails at the first letter that differs, so "trux" is reported at the x.
    JsonValue ReadWord(std::string_view word, JsonValue value) {
        for (const char c : word) Expect(c);
        return value;
    }

    void SkipDigits() {
        if (!IsDigitByte(Peek())) FailHere();
        while (IsDigitByte(Peek())) ++at_;
    }

    // After a leading 0 no further whole digits are taken: "012" reads as 0, and the rest is left
    // for the caller to refuse. A fraction or an exponent makes a float, so 1e3 isn't an integer.
    JsonValue ReadNumber() {
        const std::size_t begin = at_;
        JsonKind kind = JsonKind::Integer;
        if (Peek() == '-') ++at_;
        if (Peek() == '0')
            ++at_;
        else
            SkipDigits();
        if (Peek() == '.') {
            kind = JsonKind::Float;
            ++at_;
            SkipDigits();
        }
        if (Peek() == 'e' || Peek() == 'E') {
            kind = JsonKind::Float;
            ++at_;
            if (Peek() == '+' || Peek() == '-') ++at_;
            SkipDigits();
        }
        // Stored as text to keep the digits as written, then given its real kind.
        JsonValue value(text_.substr(begin, at_ - begin));
        value.kind_ = kind;
        return value;
    }

    std::string ReadText() {
        Expect('"');
        std::string text;
        bool isPlain = true;
        while (true) {
            const std::size_t begin = at_;
            unsigned char c = 0;
            while (at_ < text_.size()) {
                c = static_cast<unsigned char>(text_[at_]);
                if (c == '"' || c == '\\' || c < 0x20) break;
                // Stays true for pure ASCII, which needs no UTF-8 check.
                isPlain &= c < 0x80;
                ++at_;
            }
            text.append(text_, begin, at_ - begin);
            // The loop stops at the end, a quote, a backslash or a raw control byte; only the
            // quote and the backslash go on from here.
            if (at_ >= text_.size() || c < 0x20) FailHere();
            ++at_;
            if (c == '"') break;
            ReadEscape(text);
        }
        // One damaged byte shouldn't cost the player a whole file.
        if (!isPlain && !IsValidUtf8(text)) return RepairUtf8(text);
        return text;
    }

    // Begins just after the backslash. The two strings run in parallel, so the place of a letter
    // in the first gives its meaning in the second.
    void ReadEscape(std::string& text) {
        constexpr std::string_view kNames = "\"\\/bfnrt", kMeanings = "\"\\/\b\f\n\r\t";
        const std::size_t known = at_ < text_.size() ? kNames.find(text_[at_]) : kNames.npos;
        if (known != kNames.npos) {
            text += kMeanings[known];
            ++at_;
            return;
        }
        Expect('u');
        char32_t c = ReadHexUnit();
        if (c >= 0xD800 && c < 0xDC00 && text_.substr(at_, 2) == "\\u") {
            // If the second escape isn't a low half, reading goes back to here and it counts as a
            // character of its own.
            const std::size_t second = at_;
            at_ += 2;
            const char32_t low = ReadHexUnit();
            if (low >= 0xDC00 && low < 0xE000)
                c = 0x10000 + ((c - 0xD800) << 10) + (low - 0xDC00);
            else
                at_ = second;
        }
        AppendCharacter(text, c);
    }

    char32_t ReadHexUnit() {
        char32_t unit = 0;
        for (int i = 0; i < 4; ++i) {
            const char c = Peek();
            // Setting this bit turns A to F into a to f.
            const char lower = static_cast<char>(c | 0x20);
            if (IsDigitByte(c))
                unit = unit * 16 + static_cast<char32_t>(c - '0');
            else if (lower >= 'a' && lower <= 'f')
                unit = unit * 16 + static_cast<char32_t>(lower - 'a' + 10);
            else
                FailHere();
            ++at_;
        }
        return unit;
    }

    // Calls readItem for each item between the brackets.
    template <class ReadItem>
    void ReadList(char open, char close, ReadItem readItem) {
        if (++level_ > kMaxLevels) Fail("More than 96 levels of JSON", at_);
        Expect(open);
        SkipBlanks();
        // A comma must be followed by an item, so "[1,]" fails in readItem. At the end of the text
        // Peek differs from `close`, and the next read throws, so the loop can't run on.
        for (bool isFirst = true; Peek() != close; isFirst = false) {
            if (!isFirst) {
                Expect(',');
                SkipBlanks();
            }
            readItem();
            SkipBlanks();
        }
        ++at_;
        --level_;
    }

    // Moves out everything from `begin` up, then drops the emptied elements. The stack keeps its
    // capacity for the lists that follow.
    template <class T>
    static std::vector<T> TakeFrom(std::vector<T>& stack, std::size_t begin) {
        const auto first = stack.begin() + static_cast<std::ptrdiff_t>(begin);
        std::vector<T> taken(std::make_move_iterator(first), std::make_move_iterator(stack.end()));
        stack.erase(first, stack.end());
        return taken;
    }

    JsonValue ReadArray() {
        // An index, since nested values may make the stack reallocate. In [1,[2,3]] the inner
        // array begins at 1, takes 2 and 3 away and is then pushed itself, so the outer one finds
        // just its own two items.
        const std::size_t begin = items_.size();
        ReadList('[', ']', [&] { items_.push_back(ReadValue()); });
        return JsonValue(TakeFrom(items_, begin));
    }

    JsonValue ReadObject() {
        const std::size_t begin = members_.size();
        ReadList('{', '}', [&] {
            std::string name = ReadText();
            SkipBlanks();
            Expect(':');
            SkipBlanks();
            JsonValue value = ReadValue();
            // Pushed only once the value is complete, because objects nested in it use the same
            // stack and must have cleared their members first.
            members_.push_back({std::move(name), std::move(value)});
        });
        JsonValue::Object members = TakeFrom(members_, begin);
        // Checked once, when the object closes, and reported at the second value rather than at
        // its name.
        if (const JsonMember* repeated = FindRepeated(members))
            Fail("The member '" + repeated->name + "' is given twice", repeated->value.Offset());
        return JsonValue(std::move(members));
    }

    std::string_view text_;
    std::size_t at_ = 0;
    int level_ = 0;
    std::vector<JsonValue> items_;
    std::vector<JsonMember> members_;
};

// The reader only views the text, but the tree owns its strings, so the text needn't outlive this
// call.
JsonValue ParseJson(std::string_view text) {
    return JsonReader(text).ReadAll();
}

}  // namespace engine
