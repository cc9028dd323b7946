#pragma once

#include "engine/render/draw_list.h"

#include <span>
#include <vector>

namespace engine {

bool LooksEqual(const DrawState& a, const DrawState& b);

// A sink's batches with fewer of them: small ones of equal state are drawn in one call, although others lie
// between them in the order, as long as none is drawn before one that it overlaps. So the things on a board,
// each with a picture of its own, take a call for each kind or little more, and the picture stays the same.
//
// Only for views that look straight at x and y.
class JoinedDraws {
public:
    void Take(const DrawSink& sink);
    std::span<const DrawSink::Batch> Batches() const { return batches_; }
    std::span<const std::uint32_t> Indices() const { return indices_; }

private:
    // A batch that may change places with its neighbours.
    struct Loose {
        const DrawSink::Batch* batch;
        Rect area;
        // The first one that looks like it.
        std::size_t kind;
        // How many before it are still to be drawn and overlap it.
        int blockers = 0;
        bool isDrawn = false;
        // Told of the first one of a kind: some of them must still wait.
        bool isKindBlocked = false;
    };
    void Add(const DrawSink& sink, const DrawSink::Batch& batch);
    void DrawLoose(const DrawSink& sink);
    std::size_t ChooseNext();
    void Append(const DrawSink& sink, const DrawSink::Batch& batch, bool isNew);

    std::vector<DrawSink::Batch> batches_;
    std::vector<std::uint32_t> indices_;
    std::vector<Loose> loose_;
};

}  // namespace engine
