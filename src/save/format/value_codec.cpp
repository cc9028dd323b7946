#include "save/format/value_codec.h"

#include "engine/base/text.h"

#include <charconv>
#include <cmath>
#include <cstring>
#include <unordered_map>

namespace game {
namespace {

constexpr float kLargest = std::numeric_limits<float>::max();

template <class Int>
void AppendInteger(std::string& out, Int value) {
    char digits[24];
    const char* end = std::to_chars(digits, digits + sizeof digits, value).ptr;
    out.append(digits, static_cast<std::size_t>(end - digits));
}

void AppendFloat(std::string& out, float value) {
    // The shortest digits of the largest float lie a little above it, and would be refused.
    if (std::abs(value) == kLargest)
        AppendJsonNumber(out, static_cast<double>(value));
    else
        AppendJsonNumber(out, value);
}

template <class T>
const T& As(const void* value) {
    return *static_cast<const T*>(value);
}

bool IsDigitByte(char c) {
    return c >= '0' && c <= '9';
}

}  // namespace

const ValueCodec& ValueCodec::Of(const ValueType& type) {
    static std::unordered_map<const ValueType*, std::unique_ptr<ValueCodec>> codecs;
    std::unique_ptr<ValueCodec>& codec = codecs[&type];
    if (codec) return *codec;
    codec = std::make_unique<ValueCodec>();
    ValueCodec& made = *codec;  // The map may grow: a record holds other types, perhaps itself.
    made.Describe(type);
    return made;
}

void ValueCodec::Describe(const ValueType& type) {
    type_ = &type;
    kind_ = type.Kind();
    switch (kind_) {
        case ValueKind::Map:
        case ValueKind::Reference: return;
        case ValueKind::Other:
            isPlain_ = !type.Members().empty();
            if (isPlain_) element_ = &Of(*type.Element());
            return;
        case ValueKind::List:
            isPlain_ = type.Element()->Kind() != ValueKind::Bool;
            if (isPlain_) element_ = &Of(*type.Element());
            return;
        case ValueKind::Optional: {
            const ValueKind inner = type.Element() ? type.Element()->Kind() : ValueKind::Other;
            // A record behind a pointer may be of several classes, which only the tree tells apart.
            isPlain_ = (inner == ValueKind::Record || inner == ValueKind::List) &&
                       type.Name().starts_with("Optional<");
            if (isPlain_) element_ = &Of(*type.Element());
            return;
        }
        case ValueKind::Record: {
            isPlain_ = true;
            for (const FieldInfo& field : type.Record()->Fields()) {
                Part part{parts_.empty() ? "{" : ",", &field, &Of(field.Type())};
                AppendJsonText(part.head, field.Name());
                part.head += ':';
                parts_.push_back(std::move(part));
            }
            return;
        }
        default: isPlain_ = true;
    }
}

// ---- writing

void ValueCodec::Write(std::string& out, const void* value) const {
    if (!isPlain_) {
        out += WriteJson(type_->Write(value, {.style = WriteStyle::PlainRecord}));
        return;
    }
    switch (kind_) {
        case ValueKind::Bool: out += As<bool>(value) ? "true" : "false"; return;
        case ValueKind::Int32: return AppendInteger(out, As<std::int32_t>(value));
        case ValueKind::UInt32: return AppendInteger(out, As<std::uint32_t>(value));
        case ValueKind::Int64: return AppendInteger(out, As<std::int64_t>(value));
        case ValueKind::Enum: return AppendInteger(out, type_->EnumNumber(value));
        case ValueKind::Float: return AppendFloat(out, As<float>(value));
        case ValueKind::Double: return AppendJsonNumber(out, As<double>(value));
        case ValueKind::Text: return AppendJsonText(out, As<std::string>(value));
        case ValueKind::Record: return WriteRecord(out, value);
        case ValueKind::List: return WriteList(out, value);
        case ValueKind::Optional: {
            bool isThere = false;
            type_->VisitParts(value, [&](std::string_view, const ValueType&, const void* part) {
                isThere = true;
                element_->Write(out, part);
            });
            if (!isThere) element_->Write(out, element_->type_->Make().get());
            return;
        }
        case ValueKind::Other: return WriteNumbers(out, value);
        case ValueKind::Map:
        case ValueKind::Reference: return;
    }
}

void ValueCodec::WriteRecord(std::string& out, const void* value) const {
    if (parts_.empty()) out += '{';
    for (const Part& part : parts_) {
        out += part.head;
        part.field->Use(value, [&](const void* member) { part.codec->Write(out, member); });
    }
    out += '}';
}

void ValueCodec::WriteList(std::string& out, const void* value) const {
    out += '[';
    const std::size_t begin = out.size();
    type_->VisitParts(value, [&](std::string_view, const ValueType&, const void* part) {
        if (out.size() > begin) out += ',';
        element_->Write(out, part);
    });
    out += ']';
}

// Vectors and colours are nothing but their numbers.
void ValueCodec::WriteNumbers(std::string& out, const void* value) const {
    const bool areFloats = element_->kind_ == ValueKind::Float;
    char before = '{';
    for (std::size_t i = 0; i < type_->Members().size(); ++i) {
        out += before;
        before = ',';
        out += '"';
        out += type_->Members()[i];
        out += "\":";
        if (areFloats)
            AppendFloat(out, static_cast<const float*>(value)[i]);
        else
            AppendInteger(out, static_cast<const std::int32_t*>(value)[i]);
    }
    out += '}';
}

// ---- reading

// Goes over the text twice. The first time it only looks, and counts the elements of each list; the second
// time the lists have their size already, and are filled.
class ValueCodec::Reader {
public:
    explicit Reader(std::string_view text) : text_(text) {}

    // A null target: only looks.
    bool ReadAll(const ValueCodec& codec, void* target) {
        at_ = 0;
        nextList_ = 0;
        return Read(codec, target) && at_ == text_.size();
    }

private:
    // Deeper than any record of the game; the strict reader has a limit of its own.
    static constexpr int kMaxLevels = 48;

    bool Read(const ValueCodec& codec, void* target) {
        if (!codec.isPlain_) return false;
        switch (codec.kind_) {
            case ValueKind::Bool: return ReadBool(static_cast<bool*>(target));
            case ValueKind::Int32: return ReadInteger(static_cast<std::int32_t*>(target));
            case ValueKind::UInt32: return ReadInteger(static_cast<std::uint32_t*>(target));
            case ValueKind::Int64: return ReadInteger(static_cast<std::int64_t*>(target));
            case ValueKind::Enum: {
                std::int32_t number = 0;
                if (!ReadInteger(&number)) return false;
                if (target) codec.type_->Read(target, JsonValue(number), kPlain);
                return true;
            }
            case ValueKind::Float: return ReadFloat(static_cast<float*>(target));
            case ValueKind::Double: return ReadFloat(static_cast<double*>(target));
            case ValueKind::Text: return ReadText(static_cast<std::string*>(target));
            case ValueKind::Other: return ReadNumbers(codec, target);
            case ValueKind::Optional: return ReadOptional(codec, target);
            case ValueKind::Record:
            case ValueKind::List: {
                if (++level_ > kMaxLevels) return false;
                const bool isRead =
                    codec.kind_ == ValueKind::List ? ReadList(codec, target) : ReadRecord(codec, target);
                --level_;
                return isRead;
            }
            case ValueKind::Map:
            case ValueKind::Reference: return false;
        }
        return false;
    }

    bool TryTake(std::string_view word) {
        if (text_.compare(at_, word.size(), word) != 0) return false;
        at_ += word.size();
        return true;
    }
    bool TryTake(char c) {
        if (at_ >= text_.size() || text_[at_] != c) return false;
        ++at_;
        return true;
    }
    char Peek(std::size_t ahead = 0) const { return at_ + ahead < text_.size() ? text_[at_ + ahead] : '\0'; }

    bool ReadBool(bool* target) {
        const bool isTrue = Peek() == 't';
        if (!TryTake(isTrue ? std::string_view("true") : std::string_view("false"))) return false;
        if (target) *target = isTrue;
        return true;
    }

    template <class Int>
    bool ReadInteger(Int* target) {
        const std::size_t sign = Peek() == '-' ? 1 : 0;
        if (Peek(sign) == '0' && (sign == 1 || IsDigitByte(Peek(1)))) return false;
        Int value = 0;
        const char* begin = text_.data() + at_;
        const auto [end, error] = std::from_chars(begin, text_.data() + text_.size(), value);
        if (error != std::errc()) return false;
        at_ += static_cast<std::size_t>(end - begin);
        if (target) *target = value;
        return true;
    }

    // Digits, a point with digits, an exponent: what the writer makes of a float.
    std::string_view TakeNumber() {
        const std::size_t begin = at_;
        const auto takeDigits = [&] {
            const std::size_t first = at_;
            while (IsDigitByte(Peek())) ++at_;
            return at_ > first;
        };
        TryTake('-');
        if (Peek() == '0' && IsDigitByte(Peek(1))) return {};
        if (!takeDigits()) return {};
        if (TryTake('.') && !takeDigits()) return {};
        if (TryTake('e')) {
            if (!TryTake('-')) TryTake('+');
            if (!takeDigits()) return {};
        }
        return text_.substr(begin, at_ - begin);
    }
    template <class Float>
    bool ReadFloat(Float* target) {
        const std::string_view digits = TakeNumber();
        if (digits.empty()) return false;
        Float value = 0;
        const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value);
        // Near the limits the strict reader decides.
        if (error != std::errc() || std::abs(value) >= static_cast<Float>(kLargest)) return false;
        if (target) *target = value;
        return true;
    }

    bool ReadText(std::string* target) {
        if (!TryTake('"')) return false;
        const std::size_t begin = at_;
        bool isAscii = true;
        for (;; ++at_) {
            if (at_ >= text_.size()) return false;
            const auto c = static_cast<unsigned char>(text_[at_]);
            if (c == '"') break;
            if (c == '\\' || c < 0x20) return false;
            isAscii &= c < 0x80;
        }
        const std::string_view text = text_.substr(begin, at_ - begin);
        ++at_;
        if (target)
            *target = text;
        else if (!isAscii && !IsValidUtf8(text))
            return false;
        return true;
    }

    bool ReadNumbers(const ValueCodec& codec, void* target) {
        const bool areFloats = codec.element_->kind_ == ValueKind::Float;
        const std::string_view names = codec.type_->Members();
        for (std::size_t i = 0; i < names.size(); ++i) {
            if (!TryTake(i == 0 ? '{' : ',') || !TryTake('"') || !TryTake(names[i]) || !TryTake("\":"))
                return false;
            const bool isRead = areFloats
                                    ? ReadFloat(target ? static_cast<float*>(target) + i : nullptr)
                                    : ReadInteger(target ? static_cast<std::int32_t*>(target) + i : nullptr);
            if (!isRead) return false;
        }
        return TryTake('}');
    }

    bool ReadRecord(const ValueCodec& codec, void* target) {
        if (codec.parts_.empty()) return TryTake("{}");
        for (const Part& part : codec.parts_) {
            if (!TryTake(part.head)) return false;
            if (!target) {
                if (!Read(*part.codec, nullptr)) return false;
                continue;
            }
            const auto fill = [&](void* member) { return Read(*part.codec, member); };
            if (!part.field->Change(target, fill)) return false;
        }
        return TryTake('}');
    }

    bool ReadList(const ValueCodec& codec, void* target) {
        if (!TryTake('[')) return false;
        if (target) return FillList(codec, target);
        const std::size_t list = listSizes_.size();
        listSizes_.push_back(0);
        if (TryTake(']')) return true;
        do {
            if (!Read(*codec.element_, nullptr)) return false;
            ++listSizes_[list];
        } while (TryTake(','));
        return TryTake(']');
    }

    bool FillList(const ValueCodec& codec, void* target) {
        Resize(*codec.type_, target, listSizes_[nextList_++]);
        bool isRead = true, isFirst = true;
        codec.type_->VisitParts(target, [&](std::string_view, const ValueType&, const void* element) {
            isRead = isRead && (isFirst || TryTake(',')) && Read(*codec.element_, const_cast<void*>(element));
            isFirst = false;
        });
        return isRead && TryTake(']');
    }

    bool ReadOptional(const ValueCodec& codec, void* target) {
        if (TryTake("null")) {
            if (target) codec.type_->Read(target, JsonValue(), kPlain);
            return true;
        }
        if (!target) return Read(*codec.element_, nullptr);
        if (codec.element_->kind_ == ValueKind::List)
            Resize(*codec.type_, target, 0);
        else
            codec.type_->Read(target, JsonValue::NewObject(), kPlain);
        bool isRead = false;
        codec.type_->VisitParts(target, [&](std::string_view, const ValueType&, const void* part) {
            isRead = Read(*codec.element_, const_cast<void*>(part));
        });
        return isRead;
    }

    // To as many default elements.
    static void Resize(const ValueType& type, void* list, std::size_t count) {
        type.Read(list, JsonValue(JsonValue::Array(count)), kPlain);
    }

    static constexpr ReadContext kPlain{.style = ReadStyle::PlainRecord};

    std::string_view text_;
    std::size_t at_ = 0;
    int level_ = 0;
    // In the order in which they begin.
    std::vector<std::size_t> listSizes_;
    std::size_t nextList_ = 0;
};

bool ValueCodec::TryRead(std::string_view text, void* value) const {
    Reader reader(text);
    return reader.ReadAll(*this, nullptr) && reader.ReadAll(*this, value);
}

bool ValueCodec::Accepts(std::string_view text) const {
    return Reader(text).ReadAll(*this, nullptr);
}

}  // namespace game
