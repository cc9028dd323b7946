/*
 * Chains the living task coroutines through a global head, newest first, so that LiveTaskNames can
 * list them by function name.
 */
#include "engine/time/task.h"

#include "engine/base/event.h"

namespace engine::detail {
namespace {
LiveTask* firstTask = nullptr;
}

void LogDetachedFailure(const std::exception_ptr& failure) noexcept {
    LogListenerFailure(failure);
}

std::string FunctionName(const char* signature) {
    std::string name = signature;
    // Compilers differ in what they call a namespace without a name.
    constexpr std::string_view kUnnamed = "(anonymous namespace)";
    // These parentheses must go before the cut at the first one: "Task<> (anonymous
    // namespace)::Load(int)" gives "{anonymous}::Load", but would end up empty otherwise.
    for (std::size_t at; (at = name.find(kUnnamed)) != name.npos;)
        name.replace(at, kUnnamed.size(), "{anonymous}");
    name = name.substr(0, name.find('('));
    const std::size_t space = name.rfind(' ');
    return space == name.npos ? name : name.substr(space + 1);
}

LiveTask::LiveTask() : next_(firstTask) {
    if (next_) next_->previous_ = this;
    firstTask = this;
}

LiveTask::~LiveTask() {
    // Tasks end in any order, so this unhooks from any place; without a predecessor the head moves
    // on.
    if (next_) next_->previous_ = previous_;
    (previous_ ? previous_->next_ : firstTask) = next_;
}

std::vector<std::string> LiveTaskNames() {
    std::vector<std::string> names;
    for (const LiveTask* task = firstTask; task; task = task->next_)
        names.push_back(FunctionName(task->signature));
    return names;
}

}  // namespace engine::detail
