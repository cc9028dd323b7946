/*
 * Ties an ItemPool to the scene. The ItemPool decides when to create, keep or destroy, and calls
 * back into the virtual methods here, which copy the template, switch objects on and off and keep
 * ActiveItemList up to date. OnCreate has to run before Get or Release, since value() throws while
 * pool_ is empty.
 */
#pragma once

#include "core/pools/item_pool.h"
#include "core/scene/singleton.h"
#include "engine/content/instantiate.h"

#include <optional>

namespace game {

// A manager that hands out copies of one component and takes them back.
template <class T>
class GenericPool : public Singleton<GenericPool<T>> {
public:
    Ref<T> itemTemplate;
    std::int32_t defaultCapacity = 5;
    // More than that are destroyed when they come back.
    std::int32_t maxSize = 10;
    // Handed out, in that order.
    std::vector<Ref<T>> ActiveItemList;

    void OnCreate() override {
        Singleton<GenericPool<T>>::OnCreate();
        // Both sizes are read once, here; changing defaultCapacity or maxSize later has no effect
        // on the pool.
        pool_.emplace(typename ItemPool<T>::Callbacks{
                          [this]() -> T& { return OnCreateItem(); }, [this](T& item) { OnGetItem(item); },
                          [this](T& item) { OnReleaseItem(item); }, [this](T& item) { OnDestroyItem(item); }},
                      defaultCapacity, maxSize);
    }

    T& Get() { return pool_.value().Get(); }
    void Release(T& item) { pool_.value().Release(item); }
    // Null when it isn't handed out.
    virtual T* GetActiveItem(T* item) {
        const auto found =
            std::ranges::find_if(ActiveItemList, [&](const Ref<T>& active) { return active == item; });
        return found == ActiveItemList.end() ? nullptr : found->Get();
    }
    // The last one first.
    void ReleaseAllItems() {
        // Release takes the item out of this list through OnReleaseItem, so counting down keeps
        // the remaining indices right. The size is checked again because an override may remove
        // more than one.
        for (std::size_t i = ActiveItemList.size(); i-- > 0;)
            if (i < ActiveItemList.size())
                if (T* item = ActiveItemList[i].Get()) Release(*item);
    }

protected:
    virtual T& OnCreateItem() { return Instantiate(*itemTemplate, Placement{.parent = &this->Object()}); }
    virtual void OnDestroyItem(T& item) { this->World().Destroy(item.Object()); }
    virtual void OnGetItem(T& item) {
        item.Object().SetActive(true);
        ActiveItemList.emplace_back(item);
    }
    virtual void OnReleaseItem(T& item) {
        item.Object().SetParent(&this->Object());
        item.Object().SetActive(false);
        if (const auto found = std::ranges::find(ActiveItemList, Ref<T>(item)); found != ActiveItemList.end())
            ActiveItemList.erase(found);
    }

private:
    std::optional<ItemPool<T>> pool_;
};

}  // namespace game
