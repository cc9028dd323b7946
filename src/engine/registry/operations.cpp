/*
 * Binds, saves and runs the calls that a scene file attaches to an event. Read resolves each entry
 * to a target, a registered operation and optional constants; Write turns that back into the same
 * form, and Remap points copied calls at new objects. RunAuthored then needs no more lookups or
 * type checks, because Read has already matched the constants or the event's arguments to the
 * operation's parameters.
 */
#include "engine/registry/operations.h"

namespace engine {

namespace {

// The object itself, or its first component of the class.
Tracked* FindOn(SceneObject& object, const TypeInfo& type) {
    // The object comes before its components, and those are tried in index order, so with two of
    // the class the first is bound.
    if (type.From(object)) return &object;
    for (std::size_t i = 0; i < object.ComponentCount(); ++i)
        if (type.From(object.ComponentAt(i))) return &object.ComponentAt(i);
    return nullptr;
}

// Splits at the last dot, so class names may hold dots themselves: "A.B.Open" is operation "Open"
// of class "A.B". The steps after each Fail count on it not returning.
BoundOperation FindOperation(const JsonValue& call, const ReadContext& context) {
    const std::string& name = call.AsText();
    const std::size_t dot = name.rfind('.');
    if (dot == name.npos) context.Fail(call, "'" + name + "' must read 'Class.Operation'");
    BoundOperation bound;
    bound.type = TypeInfo::TryFind(name.substr(0, dot));
    if (!bound.type) context.Fail(call, "there is no class '" + name.substr(0, dot) + "'");
    bound.operation = bound.type->FindOperation(name.substr(dot + 1));
    if (!bound.operation)
        context.Fail(call, bound.type->Name() + " has no operation '" + name.substr(dot + 1) + "'");
    return bound;
}

void ReadConstants(BoundOperation& bound, const JsonValue& with, const ReadContext& context) {
    const auto& parameters = bound.operation->parameters;
    // A single parameter takes 'with' as it stands, even an array; only two or more expect a list
    // of exactly that length. An operation without parameters accepts no 'with' at all.
    const bool isList = parameters.size() > 1;
    if (parameters.empty() || (isList && (!with.IsArray() || with.Items().size() != parameters.size())))
        context.Fail(with, "'" + bound.operation->name + "' takes " + std::to_string(parameters.size()) +
                               " arguments");
    for (std::size_t i = 0; i < parameters.size(); ++i) {
        const JsonValue& constant = isList ? with.Items()[i] : with;
        const ValueType& type = parameters[i]();
        bound.constants.push_back(type.Make());
        if (!type.Read(bound.constants.back().get(), constant, context))
            context.Fail(constant, "'" + bound.operation->name + "' takes a " + type.Name() + ", not " +
                                       WriteJson(constant));
    }
}

void CheckEventPasses(const BoundOperation& bound, const JsonValue& json, const ReadContext& context,
                      OperationListBase::EventTypes eventTypes) {
    const auto& parameters = bound.operation->parameters;
    // Types are compared by address, so nothing is converted. The event may bring more than the
    // operation takes: the surplus at the end is ignored.
    for (std::size_t i = 0; i < parameters.size(); ++i)
        if (i >= eventTypes.size() || &parameters[i]() != eventTypes[i])
            context.Fail(json, "'" + bound.operation->name + "' takes a " + parameters[i]().Name() +
                                   " that this event doesn't bring: give it in 'with'");
}

}  // namespace

bool BoundOperation::operator==(const BoundOperation& other) const {
    if (target != other.target || operation != other.operation || constants.size() != other.constants.size())
        return false;
    // Constants are compared by value, since equal lists may hold separate copies. The same
    // operation on both sides makes its parameter types fit both.
    for (std::size_t i = 0; i < constants.size(); ++i)
        if (!operation->parameters[i]().Equals(constants[i].get(), other.constants[i].get())) return false;
    return true;
}

bool OperationListBase::Read(const JsonValue& json, const ReadContext& context, EventTypes eventTypes) {
    if (!json.IsArray() || !context.references) return false;
    // Collected aside, so a failure at a later entry leaves the bound calls as they were.
    std::vector<BoundOperation> read;
    for (const JsonValue& item : json.Items()) {
        const JsonValue* call = item.Find("call");
        if (!call || !call->IsText()) context.Fail(item, "a bound operation needs a 'call'");
        BoundOperation bound = FindOperation(*call, context);

        const JsonValue* with = nullptr;
        const JsonValue own(".");
        const JsonValue* path = &own;
        // A 'target' that isn't text falls through to the last branch and is refused like an
        // unknown member.
        for (const JsonMember& member : item.Members())
            if (member.name == "with")
                with = &member.value;
            else if (member.name == "target" && member.value.IsText())
                path = &member.value;
            else if (member.name != "call")
                context.Fail(member.value, "a bound operation has no such '" + member.name + "'");
        Tracked* object = nullptr;
        if (!detail::ReadReference(detail::ReferenceTargetOf<SceneObject>(), *path, context, object))
            return false;
        // A component's operation is bound to the component, not to the object that the path
        // names.
        bound.target = object ? FindOn(dynamic_cast<SceneObject&>(*object), *bound.type) : nullptr;
        if (!bound.target) context.Fail(item, "'" + path->AsText() + "' has no " + bound.type->Name());

        if (with)
            ReadConstants(bound, *with, context);
        else
            CheckEventPasses(bound, item, context, eventTypes);
        read.push_back(std::move(bound));
    }
    authored_ = std::move(read);
    return true;
}

JsonValue OperationListBase::Write(const WriteContext& context) const {
    JsonValue::Array items;
    for (const BoundOperation& bound : authored_) {
        Tracked* target = bound.target.Get();
        // Paths name objects, so a component is written as its object; the class in 'call' lets
        // Read find the component again.
        if (const auto* component = dynamic_cast<Component*>(target)) target = &component->Object();
        JsonValue item = JsonValue::NewObject();
        item.Set("target", detail::WriteReference(target, context));
        item.Set("call", bound.type->Name() + "." + bound.operation->name);
        JsonValue::Array with;
        for (std::size_t i = 0; i < bound.constants.size(); ++i)
            with.push_back(bound.operation->parameters[i]().Write(bound.constants[i].get(), context));
        // Mirrors ReadConstants: one constant stands alone, several form a list, and none leaves
        // 'with' out, which means the event's arguments.
        if (with.size() == 1) item.Set("with", std::move(with[0]));
        if (with.size() > 1) item.Set("with", std::move(with));
        items.push_back(std::move(item));
    }
    return items;
}

void OperationListBase::Remap(ReferenceMap map) {
    for (BoundOperation& bound : authored_) {
        if (bound.target) bound.target = map(bound.target.Get());
        for (std::size_t i = 0; i < bound.constants.size(); ++i) {
            const ValueType& type = bound.operation->parameters[i]();
            // Constants without references can stay shared between copies.
            if (!type.HoldsReferences()) continue;
            // Copies share their constants until one of them differs.
            const std::shared_ptr<void> own = type.Make();
            type.Assign(own.get(), bound.constants[i].get());
            type.Remap(own.get(), map);
            bound.constants[i] = own;
        }
    }
}

void OperationListBase::RunAuthored(void* const* arguments) const {
    // A copy: an operation may change the list, or destroy its owner.
    const std::vector<BoundOperation> calls = authored_;
    // The copied list also shares ownership of the constants, which keeps them alive during the
    // calls.
    for (const BoundOperation& bound : calls) {
        // Tested right before each call, as an earlier one may have destroyed this target.
        if (!bound.target) continue;
        // Holds two constants, with null for those not given; operations with more parameters
        // would need more room here.
        void* const constants[] = {bound.constants.empty() ? nullptr : bound.constants[0].get(),
                                   bound.constants.size() < 2 ? nullptr : bound.constants[1].get()};
        // The call needs the address of the target as the bound class, which can differ from that
        // of its Tracked part.
        char* object = static_cast<char*>(bound.type->From(*bound.target));
        bound.operation->call(object + bound.operation->offset,
                              bound.constants.empty() ? arguments : constants);
    }
}

}  // namespace engine
