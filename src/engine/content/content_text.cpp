/*
 * Keeps the file's text beside its parsed JSON, because a value knows only its offset: line and
 * column are counted from the text when Place or Fail makes a message.
 */
#include "engine/content/content_text.h"

#include "engine/base/error.h"

namespace engine {

ContentText::ContentText(const ContentFile& file) : name_(file.Name()) {
    try {
        text_ = ReadTextFile(file.file);
        json_ = ParseJson(text_);
    } catch (const Error& error) {
        // The reader's own words for this are those that damaged saves are reported with.
        const bool isTrailing = error.Kind() == ErrorKind::InvalidOperation;
        // Only the file's name goes in front, as there is no parsed value yet to take a line and
        // column from. Errors of other kinds keep their own words.
        throw Error(ErrorKind::BadContent,
                    name_ + ": " +
                        (isTrailing ? "Text follows the end of the JSON value; look for a bracket "
                                      "too many, or one that is missing at the start."
                                    : error.Message()));
    }
}

std::string ContentText::Place(const JsonValue& at) const {
    const TextPlace place = PlaceInText(text_, at.Offset());
    return name_ + ":" + std::to_string(place.line) + ":" + std::to_string(place.column) + ": ";
}

void ContentText::Fail(const JsonValue& at, std::string_view message) const {
    throw Error(ErrorKind::BadContent, Place(at) + std::string(message));
}

}  // namespace engine
