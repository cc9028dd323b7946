#pragma once

#include "engine/base/cleanup_batch.h"
#include "engine/base/error.h"
#include "engine/base/ref.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <typeinfo>
#include <vector>

namespace engine {

// Logs a failure of a listener; kept out of this header.
void LogListenerFailure(const std::exception_ptr& failure) noexcept;
// The message begins with whose failure it is.
void LogListenerFailure(const std::exception_ptr& failure, const std::string& owner) noexcept;

namespace detail {

// Who listens, and with what: two registrations are equal when both agree.
struct ListenerKey {
    const void* receiver = nullptr;
    // A member function pointer's bytes, or a number of its own for a lambda.
    std::array<unsigned char, 16> function{};
    bool operator==(const ListenerKey&) const = default;
};

std::uint64_t NextListenerNumber();

template <class Function>
ListenerKey KeyOf(const void* receiver, Function function) {
    ListenerKey key{receiver, {}};
    if constexpr (std::is_member_function_pointer_v<Function> || std::is_pointer_v<Function>) {
        static_assert(sizeof function <= sizeof key.function);
        std::memcpy(key.function.data(), &function, sizeof function);
    } else {
        const std::uint64_t number = NextListenerNumber();
        std::memcpy(key.function.data(), &number, sizeof number);
    }
    return key;
}

// All lists that ever had a listener hang in one chain, so that what still listens can be counted.
class ListenerListBase {
public:
    ListenerListBase() = default;
    ListenerListBase(const ListenerListBase&) = delete;
    ListenerListBase& operator=(const ListenerListBase&) = delete;
    virtual ~ListenerListBase();
    virtual void RemoveKey(const ListenerKey& key) = 0;
    virtual void AppendOwners(std::vector<std::string>& owners) const = 0;

protected:
    void JoinChain();

private:
    friend std::vector<std::string> ListenerOwners();
    ListenerListBase* previous_ = nullptr;
    ListenerListBase* next_ = nullptr;
    bool isChained_ = false;
};

std::string OwnerName(const Life& life, const std::type_info& type);
// One entry for each live registration of any event.
std::vector<std::string> ListenerOwners();

}  // namespace detail

// Ends one registration when it is destroyed. Keep it as a member of the listener.
class Subscription {
public:
    Subscription() = default;
    Subscription(std::weak_ptr<detail::ListenerListBase> list, detail::ListenerKey key, Life life)
        : list_(std::move(list)), key_(key), life_(std::move(life)) {}
    Subscription(Subscription&& other) noexcept { *this = std::move(other); }
    Subscription& operator=(Subscription&& other) noexcept {
        if (this == &other) return *this;
        Disconnect();
        list_ = std::exchange(other.list_, {});
        key_ = other.key_;
        life_ = std::exchange(other.life_, {});
        return *this;
    }
    ~Subscription() { Disconnect(); }
    void Disconnect() {
        // What the function refers to may go next: a raise under way must not call it any more.
        std::exchange(life_, {}).End();
        if (const auto list = std::exchange(list_, {}).lock()) list->RemoveKey(key_);
    }

private:
    std::weak_ptr<detail::ListenerListBase> list_;
    detail::ListenerKey key_;
    // Of the registration itself; empty when a receiver answers for it.
    Life life_;
};

// Listeners in order of subscription. A raise walks the list as it was when it began: who is added meanwhile
// waits for the next one, who is removed still runs, who has died is skipped. The list is copied when it
// changes, never when it is raised. Use Event<Args...> or Question<Answer, Args...>.
template <class R, class... Args>
class ListenerList {
public:
    using Function = std::function<R(Args...)>;

    ListenerList() : state_(std::make_shared<State>()) {}
    ListenerList(const ListenerList&) = delete;
    ListenerList& operator=(const ListenerList&) = delete;

    // The receiver is a component, an asset, or a plain object with a Receiver base or member. The function
    // is one of its own, or a lambda that lives as long as it does.
    template <class T, class F>
    void Add(T* receiver, F function) {
        state_->Append(Registration(receiver, std::move(function)));
    }
    // A function that nobody owns: it stays until it is removed.
    void Add(R (*function)(Args...)) {
        state_->Append({detail::KeyOf(nullptr, function), Life(), function, &typeid(function)});
    }

    // Registered until the returned subscription ends. From then on it is not called, not even by a raise
    // that is under way.
    template <class F>
    [[nodiscard]] Subscription Subscribe(F function) {
        const detail::ListenerKey key = detail::KeyOf(this, Function(function));
        const Life life(0, nullptr);
        state_->Append({key, life, Function(std::move(function)), &typeid(F)});
        return Subscription(state_, key, life);
    }
    // The same for a receiver: while it lives, a raise under way still reaches it.
    template <class T, class F>
    [[nodiscard]] Subscription Subscribe(T* receiver, F function) {
        Listener listener = Registration(receiver, std::move(function));
        // Its own, or it would take away an equal one.
        const detail::ListenerKey key = listener.key = detail::KeyOf(receiver, 0);
        state_->Append(std::move(listener));
        return Subscription(state_, key, {});
    }
    // One registration a receiver: a second one takes the place of the first.
    template <class T, class F>
    void Replace(T* receiver, F function) {
        Listener listener = Registration(receiver, std::move(function));
        const auto isSame = [&](const Listener& other) { return other.key.receiver == receiver; };
        bool isThere = false;
        state_->Change([&](List& list) {
            const auto first = std::find_if(list.begin(), list.end(), isSame);
            isThere = first != list.end();
            if (!isThere) return;
            *first = listener;
            list.erase(std::remove_if(first + 1, list.end(), isSame), list.end());
        });
        if (!isThere) state_->Append(std::move(listener));
    }

    // Takes away the last equal registration; nothing when there is none.
    template <class T, class Method>
    requires std::is_member_function_pointer_v<Method>
    void Remove(T* receiver, Method method) { state_->RemoveKey(detail::KeyOf(receiver, method)); }
    void Remove(R (*function)(Args...)) { state_->RemoveKey(detail::KeyOf(nullptr, function)); }
    void RemoveAll(const void* receiver) {
        state_->Change([&](List& list) {
            std::erase_if(list, [&](const Listener& l) { return l.key.receiver == receiver; });
        });
    }
    void Clear() { state_->listeners = nullptr; }

    // Those whose receiver has died don't count.
    bool HasListeners() const {
        return state_->listeners && std::any_of(state_->listeners->begin(), state_->listeners->end(),
                                                [](const Listener& listener) { return listener.IsAlive(); });
    }
    std::size_t Count() const {
        std::size_t count = 0;
        this->Walk([&](const auto&) { return ++count, true; });
        return count;
    }

    // The handlers as they are now, to be called one by one later. A dead receiver's is skipped by Call.
    class Captured {
    public:
        std::size_t Count() const { return listeners_ ? listeners_->size() : 0; }
        bool IsAlive(std::size_t index) const { return (*listeners_)[index].IsAlive(); }
        R Call(std::size_t index, Args... args) const {
            return IsAlive(index) ? (*listeners_)[index].function(args...) : R();
        }

    private:
        friend class ListenerList;
        std::shared_ptr<const std::vector<typename ListenerList::Listener>> listeners_;
    };
    Captured Capture() const {
        Captured captured;
        captured.listeners_ = state_->listeners;
        return captured;
    }

protected:
    struct Listener {
        detail::ListenerKey key;
        Life life;
        Function function;
        const std::type_info* type;
        bool IsAlive() const { return !life.HasOwner() || life.IsAlive(); }
    };
    using List = std::vector<Listener>;

    // Calls visit(function) for each live listener until it answers false.
    template <class Visit>
    void Walk(Visit&& visit) const {
        const std::shared_ptr<const List> list = state_->listeners;
        if (!list) return;
        for (const Listener& listener : *list)
            if (listener.IsAlive() && !visit(listener.function)) return;
    }
    // For "once": the list is taken away before it runs.
    std::shared_ptr<const List> Detach() { return std::exchange(state_->listeners, nullptr); }

private:
    struct State : detail::ListenerListBase {
        std::shared_ptr<const List> listeners;

        template <class F>
        void Change(F&& change) {
            auto copy = listeners ? std::make_shared<List>(*listeners) : std::make_shared<List>();
            change(*copy);
            // Static events outlive their listeners.
            std::erase_if(*copy, [](const Listener& listener) { return !listener.IsAlive(); });
            listeners = copy->empty() ? nullptr : std::move(copy);
        }
        void Append(Listener listener) {
            this->JoinChain();
            Change([&](List& list) { list.push_back(std::move(listener)); });
        }
        void RemoveKey(const detail::ListenerKey& key) override {
            if (!listeners) return;
            for (std::size_t i = listeners->size(); i-- > 0;)
                if ((*listeners)[i].key == key) {
                    Change([&](List& list) { list.erase(list.begin() + static_cast<std::ptrdiff_t>(i)); });
                    return;
                }
        }
        void AppendOwners(std::vector<std::string>& owners) const override {
            if (!listeners) return;
            for (const Listener& listener : *listeners)
                if (listener.IsAlive()) owners.push_back(detail::OwnerName(listener.life, *listener.type));
        }
    };

    template <class T, class F>
    static Listener Registration(T* receiver, F function) {
        if (!receiver) ThrowArgumentNull("receiver");
        Listener listener{detail::KeyOf(receiver, function), receiver->GetLife(), {}, &typeid(T)};
        if constexpr (std::is_member_function_pointer_v<F>)
            listener.function = [receiver, function](Args... args) -> R {
                return (receiver->*function)(args...);
            };
        else
            listener.function = std::move(function);
        return listener;
    }

    std::shared_ptr<State> state_;
};

// An event that tells. Arguments are passed on as they are declared: use values and const references.
template <class... Args>
class Event : public ListenerList<void, Args...> {
public:
    // The first failure ends the raise and reaches the raiser.
    void Raise(Args... args) const {
        this->Walk([&](const auto& listener) {
            listener(args...);
            return true;
        });
    }
    void operator()(Args... args) const { Raise(args...); }

    // All run; then one aggregate failure.
    void RaiseAll(Args... args) const {
        if (const auto failures = RunAll(args...); !failures.empty())
            throw Error(ErrorKind::Aggregate, "One or more errors occurred.", {}, failures);
    }
    // All run; then the first failure is thrown again.
    void RaiseAllFirst(Args... args) const {
        if (const auto failures = RunAll(args...); !failures.empty())
            std::rethrow_exception(failures.front());
    }
    // All run; failures are logged as one and the raiser goes on.
    void RaiseLogged(Args... args) const noexcept {
        const auto failures = RunAll(args...);
        if (failures.empty()) return;
        LogListenerFailure(failures.size() == 1
                               ? failures.front()
                               : std::make_exception_ptr(Error(
                                     ErrorKind::Aggregate, "One or more errors occurred.", {}, failures)));
    }
    // The list is emptied first: listeners added meanwhile wait for the next time.
    void RaiseOnce(Args... args) {
        const auto list = this->Detach();
        if (!list) return;
        for (const auto& listener : *list)
            if (listener.IsAlive()) listener.function(args...);
    }

private:
    std::vector<std::exception_ptr> RunAll(Args... args) const {
        std::vector<std::exception_ptr> failures;
        this->Walk([&](const auto& listener) {
            try {
                listener(args...);
            } catch (...) {
                failures.push_back(std::current_exception());
            }
            return true;
        });
        return failures;
    }
};

// An event whose listeners answer.
template <class Answer, class... Args>
class Question : public ListenerList<Answer, Args...> {
public:
    // All run; the last answer counts, `none` when nobody listens.
    Answer LastAnswer(Answer none, Args... args) const {
        this->Walk([&](const auto& listener) {
            none = listener(args...);
            return true;
        });
        return none;
    }
    // May it happen? The first false stops with false; nobody means true; failures reach the asker.
    bool Ask(Args... args) const requires std::is_same_v<Answer, bool> {
        bool answer = true;
        this->Walk([&](const auto& listener) { return answer = listener(args...); });
        return answer;
    }
    // Does anybody prevent it? The first true stops with true; a failing listener is logged and skipped.
    bool IsPrevented(Args... args) const requires std::is_same_v<Answer, bool> {
        bool prevented = false;
        this->Walk([&](const auto& listener) {
            try {
                prevented = listener(args...);
            } catch (...) {
                LogListenerFailure(std::current_exception());
            }
            return !prevented;
        });
        return prevented;
    }
};

// An event through which a value passes: each listener gets its predecessor's result, then the other
// arguments.
template <class Value, class... Args>
class Filter : public ListenerList<Value, Value, Args...> {
public:
    Value Apply(Value value, Args... args) const {
        return ApplyWhile(
            std::move(value), [](const Value&) { return true; }, args...);
    }
    // Stops early once goOn(value) is false.
    template <class GoOn>
    Value ApplyWhile(Value value, GoOn&& goOn, Args... args) const {
        this->Walk([&](const auto& listener) {
            value = listener(value, args...);
            return goOn(value);
        });
        return value;
    }
    // A failing listener is logged and leaves the value as it was.
    Value ApplyLogged(Value value, Args... args) const {
        this->Walk([&](const auto& listener) {
            try {
                value = listener(value, args...);
            } catch (...) {
                LogListenerFailure(std::current_exception());
            }
            return true;
        });
        return value;
    }
};

// As Filter, but a listener may answer nothing, which keeps the current value.
template <class Value, class... Args>
class Resolver : public ListenerList<std::optional<Value>, Value, Args...> {
public:
    Value Resolve(Value value, Args... args) const {
        this->Walk([&](const auto& listener) {
            if (auto answer = listener(value, args...)) value = std::move(*answer);
            return true;
        });
        return value;
    }
};

// A bag of subscriptions that end together.
class SubscriptionBag {
public:
    void Add(Subscription subscription) { subscriptions_.push_back(std::move(subscription)); }
    SubscriptionBag& operator+=(Subscription subscription) {
        Add(std::move(subscription));
        return *this;
    }
    void Clear() { subscriptions_.clear(); }

private:
    std::vector<Subscription> subscriptions_;
};

}  // namespace engine
