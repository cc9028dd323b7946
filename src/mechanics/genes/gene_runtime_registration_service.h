#pragma once

#include "combat/statuses/status_session.h"
#include "engine/base/ordered_map.h"
#include "engine/base/ordered_set.h"
#include "engine/base/ref.h"

#include <functional>
#include <memory>

namespace game {

class GameplayUnitDefinition;
class GeneBase;
struct GeneRuntimeDefinition;

// Registers a gene with every service that its definition asks for, and takes it out of all of them again.
class GeneRuntimeRegistrationService {
public:
    using RegisterDefinition = std::function<void(const std::shared_ptr<const GameplayUnitDefinition>&)>;

    GeneRuntimeRegistrationService(const StatusSession& session, RegisterDefinition registerDefinition)
        : session_(session), registerDefinition_(std::move(registerDefinition)) {}
    void Dispose();

    // Replaces an earlier registration. False, and none is left, when the gene asks for nothing.
    bool RegisterGene(GeneBase* gene, const GeneRuntimeDefinition& runtime);
    // Makes up for the registrations that had to wait until a gene's last entity was gone.
    void RegisterPendingGenes();
    // A connector that has been registered for a newer entity stays.
    void ReleaseObject(std::int32_t objectId, EntityHandle expectedEntity);
    bool IsManaged(const GeneBase* gene) const;
    const OrderedSet<std::int32_t>& MigratedObjectIds() const { return migratedObjectIds_; }
    // Items that need no service: fruit, grenades, seeds, the piggy bank and coatings.
    static bool IsLifecycleFreeContent(std::string_view contentId);

private:
    struct PendingGene {
        Ref<GeneBase> gene;
        std::shared_ptr<const GeneRuntimeDefinition> runtime;
    };

    void RegisterFeatures(GeneBase& gene, EntityHandle entity, const GeneRuntimeDefinition& runtime);

    const StatusSession& session_;
    RegisterDefinition registerDefinition_;
    OrderedSet<std::int32_t> migratedObjectIds_;
    // By object id. The release of the old entity leaves them here.
    OrderedMap<std::int32_t, PendingGene> pendingGenes_;
    bool disposed_ = false;
};

}  // namespace game
