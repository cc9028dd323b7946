#pragma once

#include "engine/base/cleanup_batch.h"
#include "engine/base/error.h"
#include "engine/base/function_ref.h"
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

// One registration, without its signature: only the list that made it knows the real type of `call`.
struct Listener {
    ListenerKey key;
    Life life;
    std::shared_ptr<void> target;
    void (*call)();
    const std::type_info* type;
    bool IsAlive() const { return !life.HasOwner() || life.IsAlive(); }
};
using Listeners = std::shared_ptr<const std::vector<Listener>>;
struct ListenerState;

// Takes over `target`, which `destroy` ends.
Listener MakeListener(ListenerKey key, Life life, void* target, void (*destroy)(void*), void (*call)(),
                      const std::type_info& type);

std::string OwnerName(const Life& life, const std::type_info& type);
// One entry for each live registration of any event.
std::vector<std::string> ListenerOwners();

}  // namespace detail

// Ends one registration when it is destroyed. Keep it as a member of the listener.
class Subscription {
public:
    Subscription();
    Subscription(std::weak_ptr<detail::ListenerState> list, detail::ListenerKey key, Life life);
    Subscription(Subscription&& other) noexcept;
    Subscription& operator=(Subscription&& other) noexcept;
    ~Subscription();
    void Disconnect();

private:
    std::weak_ptr<detail::ListenerState> list_;
    detail::ListenerKey key_;
    // Of the registration itself; empty when a receiver answers for it.
    Life life_;
};

// The part of a listener list that is the same for every signature. It is no template, so that a file which
// declares events doesn't compile the list's handling once for each of them.
class ListenerStore {
public:
    constexpr ListenerStore() = default;
    ListenerStore(const ListenerStore&) = delete;
    ListenerStore& operator=(const ListenerStore&) = delete;
    ~ListenerStore();

    void RemoveAll(const void* receiver);
    void Clear();
    // Those whose receiver has died don't count.
    bool HasListeners() const { return Count() > 0; }
    std::size_t Count() const;

protected:
    using Visit = FunctionRef<void(const detail::Listener&)>;

    void Append(detail::Listener listener);
    // The subscription ends `life` when it ends.
    Subscription AppendSubscribed(detail::Listener listener, Life life);
    void ReplaceOrAppend(detail::Listener listener);
    void RemoveKey(const detail::ListenerKey& key);
    detail::Listeners Current() const;

    // Visits each live listener until the visit answers false.
    void WalkListeners(FunctionRef<bool(const detail::Listener&)> visit) const;
    // Visits every live listener, and collects what the visits throw.
    std::vector<std::exception_ptr> VisitAll(Visit visit) const;
    void VisitAllThenThrowFirst(Visit visit) const;
    void VisitAllThenLog(Visit visit) const noexcept;
    // The list is taken away before it is visited.
    void VisitOnce(Visit visit);

private:
    // Made for the first listener.
    std::shared_ptr<detail::ListenerState> state_;
};

// Listeners in order of subscription. A raise walks the list as it was when it began: who is added meanwhile
// waits for the next one, who is removed still runs, who has died is skipped. The list is copied when it
// changes, never when it is raised. Use Event<Args...> or Question<Answer, Args...>.
template <class R, class... Args>
class ListenerList : public ListenerStore {
public:
    // The receiver is a component, an asset, or a plain object with a Receiver base or member. The function
    // is one of its own, or a lambda that lives as long as it does.
    template <class T, class F>
    void Add(T* receiver, F function) {
        Append(Registration(receiver, std::move(function)));
    }
    // A function that nobody owns: it stays until it is removed.
    void Add(R (*function)(Args...)) {
        Append(Erased(detail::KeyOf(nullptr, function), Life(), function, typeid(function)));
    }

    // Registered until the returned subscription ends. From then on it is not called, not even by a raise
    // that is under way.
    template <class F>
    [[nodiscard]] Subscription Subscribe(F function) {
        const Life life(0, nullptr);
        return AppendSubscribed(Erased(detail::KeyOf(this, 0), life, std::move(function), typeid(F)), life);
    }
    // The same for a receiver: while it lives, a raise under way still reaches it.
    template <class T, class F>
    [[nodiscard]] Subscription Subscribe(T* receiver, F function) {
        detail::Listener listener = Registration(receiver, std::move(function));
        // It gets a key of its own, or its end would take away an equal registration.
        listener.key = detail::KeyOf(receiver, 0);
        return AppendSubscribed(std::move(listener), {});
    }
    // One registration a receiver: a second one takes the place of the first.
    template <class T, class F>
    void Replace(T* receiver, F function) {
        ReplaceOrAppend(Registration(receiver, std::move(function)));
    }

    // Takes away the last equal registration; nothing when there is none.
    template <class T, class Method>
    requires std::is_member_function_pointer_v<Method>
    void Remove(T* receiver, Method method) { RemoveKey(detail::KeyOf(receiver, method)); }
    void Remove(R (*function)(Args...)) { RemoveKey(detail::KeyOf(nullptr, function)); }

    // The handlers as they are now, to be called one by one later. A dead receiver's is skipped by Call.
    class Captured {
    public:
        std::size_t Count() const { return listeners_ ? listeners_->size() : 0; }
        bool IsAlive(std::size_t index) const { return (*listeners_)[index].IsAlive(); }
        R Call(std::size_t index, Args... args) const {
            return IsAlive(index) ? Callable{(*listeners_)[index]}(args...) : R();
        }

    private:
        friend class ListenerList;
        detail::Listeners listeners_;
    };
    Captured Capture() const {
        Captured captured;
        captured.listeners_ = Current();
        return captured;
    }

protected:
    // A registration with its signature given back.
    struct Callable {
        const detail::Listener& listener;
        R operator()(Args... args) const {
            const auto call = reinterpret_cast<R (*)(void*, Args&&...)>(listener.call);
            return call(listener.target.get(), std::forward<Args>(args)...);
        }
    };

    // Calls visit(callable) for each live listener until it answers false.
    template <class F>
    void Walk(F&& visit) const {
        WalkListeners([&](const detail::Listener& listener) -> bool { return visit(Callable{listener}); });
    }

private:
    template <class F>
    static detail::Listener Erased(detail::ListenerKey key, Life life, F function,
                                   const std::type_info& type) {
        R(*const call)
        (void*, Args&&...) = [](void* target, Args&&... args) -> R {
            if constexpr (std::is_void_v<R>)
                (*static_cast<F*>(target))(std::forward<Args>(args)...);
            else
                return (*static_cast<F*>(target))(std::forward<Args>(args)...);
        };
        return detail::MakeListener(
            key, std::move(life), new F(std::move(function)),
            [](void* target) { delete static_cast<F*>(target); }, reinterpret_cast<void (*)()>(call), type);
    }

    template <class T, class F>
    static detail::Listener Registration(T* receiver, F function) {
        if (!receiver) ThrowArgumentNull("receiver");
        const detail::ListenerKey key = detail::KeyOf(receiver, function);
        if constexpr (std::is_member_function_pointer_v<F>)
            return Erased(
                key, receiver->GetLife(),
                [receiver, function](Args... args) -> R { return (receiver->*function)(args...); },
                typeid(T));
        else
            return Erased(key, receiver->GetLife(), std::move(function), typeid(T));
    }
};

// An event that tells. Arguments are passed on as they are declared: use values and const references.
template <class... Args>
class Event : public ListenerList<void, Args...> {
    using Callable = typename ListenerList<void, Args...>::Callable;

public:
    // The first failure ends the raise and reaches the raiser.
    void Raise(Args... args) const {
        this->WalkListeners([&](const detail::Listener& listener) {
            Callable{listener}(args...);
            return true;
        });
    }
    void operator()(Args... args) const { Raise(args...); }

    // All run; then the first failure is thrown again.
    void RaiseAllFirst(Args... args) const {
        this->VisitAllThenThrowFirst([&](const detail::Listener& listener) { Callable{listener}(args...); });
    }
    // All run; failures are logged as one and the raiser goes on.
    void RaiseLogged(Args... args) const noexcept {
        this->VisitAllThenLog([&](const detail::Listener& listener) { Callable{listener}(args...); });
    }
    // The list is emptied first: listeners added meanwhile wait for the next time.
    void RaiseOnce(Args... args) {
        this->VisitOnce([&](const detail::Listener& listener) { Callable{listener}(args...); });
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
