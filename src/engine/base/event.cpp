/*
 * Keeps the listener lists behind events and walks them when one is raised. A published vector is
 * not edited: a change builds a new one and swaps it in, so a raise goes on over the one it began
 * with. Listeners whose owner has died are skipped by visits and dropped at the next change. A
 * Subscription refers to its list weakly, and ends the life of its registration before it removes
 * the entry.
 */
#include "engine/base/event.h"

#include "engine/base/listener_visits.h"
#include "engine/base/log.h"

#include <cxxabi.h>

#include <atomic>
#include <cstdlib>

namespace engine {
namespace detail {
namespace {
// Set before any code runs, so static events can take listeners while other statics are still
// being constructed.
ListenerState* firstList = nullptr;
}

std::uint64_t NextListenerNumber() {
    static std::atomic<std::uint64_t> last{0};
    return ++last;
}

// All lists that ever had a listener hang in one chain, so that what still listens can be counted.
struct ListenerState {
    Listeners listeners;
    ListenerState* previous = nullptr;
    ListenerState* next = firstList;

    // Member initializers run before this body, so next already holds the old head and the new
    // list goes in front of it.
    ListenerState() {
        if (next) next->previous = this;
        firstList = this;
    }
    ListenerState(const ListenerState&) = delete;
    ListenerState& operator=(const ListenerState&) = delete;
    ~ListenerState() {
        if (next) next->previous = previous;
        (previous ? previous->next : firstList) = next;
    }

    // If the change throws, the old list stays in place. Copied entries share their target, so the
    // functions themselves are not copied.
    void Change(FunctionRef<void(std::vector<Listener>&)> change) {
        auto copy = std::make_shared<std::vector<Listener>>();
        if (listeners) *copy = *listeners;
        change(*copy);
        // Static events outlive their listeners.
        std::erase_if(*copy, [](const Listener& listener) { return !listener.IsAlive(); });
        listeners = copy->empty() ? nullptr : std::move(copy);
    }
    // Searches from the back, so of A, B, A the last A goes. The index fits the copy too, because
    // Change drops the dead only after the callback. The loop must stop after that, as the list it
    // walked has been replaced.
    void RemoveKey(const ListenerKey& key) {
        if (!listeners) return;
        for (std::size_t i = listeners->size(); i-- > 0;)
            if ((*listeners)[i].key == key) {
                Change([&](auto& list) { list.erase(list.begin() + static_cast<std::ptrdiff_t>(i)); });
                return;
            }
    }
};

// If shared_ptr fails to allocate, it still calls destroy, so target doesn't leak. Keeping the
// type's address is fine, since type_info objects last as long as the program.
Listener MakeListener(ListenerKey key, Life life, void* target, void (*destroy)(void*), void (*call)(),
                      const std::type_info& type) {
    return {key, std::move(life), std::shared_ptr<void>(target, destroy), call, &type};
}

std::string OwnerName(const Life& life, const std::type_info& type) {
    if (const Tracked* owner = life.Owner()) return owner->Description();
    int status = 0;
    char* name = abi::__cxa_demangle(type.name(), nullptr, nullptr, &status);
    std::string result = status == 0 ? name : type.name();
    std::free(name);
    return result;
}

// Holds no reference of its own to the vectors it walks, so a visit must not add or remove
// listeners.
void VisitListeners(FunctionRef<void(const Life& owner, const std::type_info& type)> visit) {
    for (const ListenerState* list = firstList; list; list = list->next) {
        if (!list->listeners) continue;
        for (const Listener& listener : *list->listeners)
            if (listener.IsAlive()) visit(listener.life, *listener.type);
    }
}

std::vector<std::string> ListenerOwners() {
    std::vector<std::string> owners;
    VisitListeners(
        [&](const Life& owner, const std::type_info& type) { owners.push_back(OwnerName(owner, type)); });
    return owners;
}

}  // namespace detail

using detail::Listener;

Subscription::Subscription() = default;

Subscription::Subscription(std::weak_ptr<detail::ListenerState> list, detail::ListenerKey key, Life life)
    : list_(std::move(list)), key_(key), life_(std::move(life)) {}

Subscription::Subscription(Subscription&& other) noexcept {
    *this = std::move(other);
}

// Ends the registration held so far before it takes the other's; without the first test, a move
// onto itself would end its own.
Subscription& Subscription::operator=(Subscription&& other) noexcept {
    if (this == &other) return *this;
    Disconnect();
    list_ = std::exchange(other.list_, {});
    key_ = other.key_;
    life_ = std::exchange(other.life_, {});
    return *this;
}

Subscription::~Subscription() {
    Disconnect();
}

// Empties both members, so a second call finds no list. When the event is already gone, lock gives
// null and there is nothing to remove.
void Subscription::Disconnect() {
    // What the function refers to may go next: a raise under way must not call it any more.
    std::exchange(life_, {}).End();
    if (const auto list = std::exchange(list_, {}).lock()) list->RemoveKey(key_);
}

ListenerStore::~ListenerStore() = default;

// An event that never had a listener has no state and isn't in the chain.
void ListenerStore::Append(Listener listener) {
    if (!state_) state_ = std::make_shared<detail::ListenerState>();
    state_->Change([&](auto& list) { list.push_back(std::move(listener)); });
}

Subscription ListenerStore::AppendSubscribed(Listener listener, Life life) {
    const detail::ListenerKey key = listener.key;
    Append(std::move(listener));
    return Subscription(state_, key, std::move(life));
}

// Matches by receiver alone, whatever the function. The first match keeps its place and later ones
// go: A1, B, A2 replaced with A3 gives A3, B.
void ListenerStore::ReplaceOrAppend(Listener listener) {
    const auto isSame = [&](const Listener& other) { return other.key.receiver == listener.key.receiver; };
    bool isThere = false;
    if (state_)
        state_->Change([&](auto& list) {
            const auto first = std::find_if(list.begin(), list.end(), isSame);
            isThere = first != list.end();
            if (!isThere) return;
            *first = listener;
            list.erase(std::remove_if(first + 1, list.end(), isSame), list.end());
        });
    if (!isThere) Append(std::move(listener));
}

void ListenerStore::RemoveKey(const detail::ListenerKey& key) {
    if (state_) state_->RemoveKey(key);
}

// A null receiver takes away the plain functions, which are registered under null.
void ListenerStore::RemoveAll(const void* receiver) {
    if (!state_ || !state_->listeners) return;
    state_->Change([&](auto& list) {
        std::erase_if(list, [&](const Listener& listener) { return listener.key.receiver == receiver; });
    });
}

void ListenerStore::Clear() {
    if (state_) state_->listeners = nullptr;
}

std::size_t ListenerStore::Count() const {
    if (!state_ || !state_->listeners) return 0;
    return static_cast<std::size_t>(std::ranges::count_if(*state_->listeners, &Listener::IsAlive));
}

detail::Listeners ListenerStore::Current() const {
    return state_ ? state_->listeners : nullptr;
}

// The local pointer keeps the vector alive while visits add, remove or clear. Life is tested just
// before each visit, so a listener that an earlier one ended is skipped.
void ListenerStore::WalkListeners(FunctionRef<bool(const Listener&)> visit) const {
    const detail::Listeners list = Current();
    if (!list) return;
    for (const Listener& listener : *list)
        if (listener.IsAlive() && !visit(listener)) return;
}

std::vector<std::exception_ptr> ListenerStore::VisitAll(Visit visit) const {
    std::vector<std::exception_ptr> failures;
    WalkListeners([&](const Listener& listener) {
        try {
            visit(listener);
        } catch (...) {
            failures.push_back(std::current_exception());
        }
        return true;
    });
    return failures;
}

// By the time this throws, all live listeners have run; failures after the first are dropped.
void ListenerStore::VisitAllThenThrowFirst(Visit visit) const {
    if (const auto failures = VisitAll(visit); !failures.empty()) std::rethrow_exception(failures.front());
}

void ListenerStore::VisitAllThenLog(Visit visit) const noexcept {
    const auto failures = VisitAll(visit);
    if (failures.empty()) return;
    LogListenerFailure(failures.size() == 1
                           ? failures.front()
                           : std::make_exception_ptr(
                                 Error(ErrorKind::Aggregate, "One or more errors occurred.", {}, failures)));
}

// Taking the list first keeps a nested call from running the same listeners again. If a visit
// throws, the remaining listeners go with the list, uncalled.
void ListenerStore::VisitOnce(Visit visit) {
    const detail::Listeners list = state_ ? std::exchange(state_->listeners, nullptr) : nullptr;
    if (!list) return;
    for (const Listener& listener : *list)
        if (listener.IsAlive()) visit(listener);
}

void LogListenerFailure(const std::exception_ptr& failure) noexcept {
    LogException(failure);
}

// Adding the owner's name allocates and may throw; the failure is then logged without it.
void LogListenerFailure(const std::exception_ptr& failure, const std::string& owner) noexcept {
    try {
        LogException(std::make_exception_ptr(ToError(failure).OwnedBy(owner)));
    } catch (...) {
        LogException(failure);
    }
}

}  // namespace engine
