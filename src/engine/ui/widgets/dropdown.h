#pragma once

#include "engine/registry/operations.h"
#include "engine/ui/widgets/selectable.h"

#include <string>
#include <vector>

namespace engine {

class Canvas;
class Label;
class Toggle;

struct DropdownOption {
    std::string text;
    Ref<Sprite> picture;
    bool operator==(const DropdownOption&) const = default;
};

// Shows the chosen one of several options; a click opens the list of all. The list is a copy of a template
// below the dropdown: somewhere in it lies a toggle with a label, which is copied for each option. A click
// beside the list closes it.
class Dropdown : public Selectable, public PointerClickHandler, public SubmitHandler {
public:
    ~Dropdown() override;

    // Only real changes are told.
    Operations<std::int32_t> valueChanged;

    const std::vector<DropdownOption>& Options() const { return options_; }
    void SetOptions(std::vector<DropdownOption> options);
    void SetOptions(const std::vector<std::string>& texts);
    // Index of the chosen option.
    std::int32_t Value() const { return value_; }
    void SetValue(std::int32_t value);
    void SetValueWithoutNotice(std::int32_t value);

    Label* Caption() const { return caption_.Get(); }
    void SetCaption(Ref<Label> caption);
    Image* CaptionPicture() const { return captionPicture_.Get(); }
    void SetCaptionPicture(Ref<Image> picture);
    // An inactive object. Its height is the most that the list takes.
    SceneObject* Template() const { return template_.Get(); }
    void SetTemplate(Ref<SceneObject> listTemplate) { template_ = std::move(listTemplate); }

    bool IsExpanded() const { return list_ != nullptr; }
    void Show();
    void Hide();

    void OnPointerClick(PointerEvent* event) override;
    void OnSubmit() override;
    void OnLiveChanged(bool isLive) override;

protected:
    // A full-screen button named "Blocker" right below the list.
    virtual SceneObject* CreateBlocker(Canvas& rootCanvas);
    // The open list with its items, on a canvas of its own above all else.
    virtual SceneObject* CreateDropdownList(SceneObject& listTemplate);
    virtual void DestroyDropdownList(SceneObject& list);

private:
    void ShowCaption();
    void FillList(SceneObject& list);
    void AddItem(SceneObject& item, std::int32_t index);
    void PlaceList(SceneObject& list, Toggle& item);
    void Choose(std::int32_t index);

    std::vector<DropdownOption> options_;
    std::int32_t value_ = 0;
    Ref<Label> caption_;
    Ref<Image> captionPicture_;
    Ref<SceneObject> template_;
    Ref<SceneObject> list_, blocker_;
    std::vector<Ref<Toggle>> items_;
};

}  // namespace engine
