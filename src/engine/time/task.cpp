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
    name = name.substr(0, name.find('('));
    const std::size_t space = name.rfind(' ');
    return space == name.npos ? name : name.substr(space + 1);
}

LiveTask::LiveTask() : next_(firstTask) {
    if (next_) next_->previous_ = this;
    firstTask = this;
}

LiveTask::~LiveTask() {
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
