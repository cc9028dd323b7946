#include "engine/base/event.h"

#include "engine/base/log.h"

#include <cxxabi.h>

#include <atomic>
#include <cstdlib>

namespace engine {
namespace detail {
namespace {
ListenerListBase* firstList = nullptr;
}

std::uint64_t NextListenerNumber() {
    static std::atomic<std::uint64_t> last{0};
    return ++last;
}

void ListenerListBase::JoinChain() {
    if (isChained_) return;
    isChained_ = true;
    next_ = firstList;
    if (next_) next_->previous_ = this;
    firstList = this;
}

ListenerListBase::~ListenerListBase() {
    if (!isChained_) return;
    if (next_) next_->previous_ = previous_;
    (previous_ ? previous_->next_ : firstList) = next_;
}

std::string OwnerName(const Life& life, const std::type_info& type) {
    if (const Tracked* owner = life.Owner()) return owner->Description();
    int status = 0;
    char* name = abi::__cxa_demangle(type.name(), nullptr, nullptr, &status);
    std::string result = status == 0 ? name : type.name();
    std::free(name);
    return result;
}

std::vector<std::string> ListenerOwners() {
    std::vector<std::string> owners;
    for (const ListenerListBase* list = firstList; list; list = list->next_) list->AppendOwners(owners);
    return owners;
}

}  // namespace detail

void LogListenerFailure(const std::exception_ptr& failure) noexcept {
    LogException(failure);
}

void LogListenerFailure(const std::exception_ptr& failure, const std::string& owner) noexcept {
    try {
        LogException(std::make_exception_ptr(ToError(failure).OwnedBy(owner)));
    } catch (...) {
        LogException(failure);
    }
}

}  // namespace engine
