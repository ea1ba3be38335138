/*
 * Builds the graph of one form from an input, the trained layers and, if asked for, a softmax,
 * then finishes it for the backend.
 */
#include "ai/portrait/network.h"

#include "common/check.h"
#include "ops/normalisation/normalisation.h"

ops::Blobs portrait_model(const PortraitForm& form, TarnBackendId backend) {
    constexpr int coarsest_step = 16;  // px
    require(form.side > 0 && form.side % coarsest_step == 0, bad_argument);
    ops::NetBuilder b;
    const ops::Tensor picture = b.input({1, 3, form.side, form.side});
    // Bytes are scaled inside the graph: 255 becomes 1.
    const ops::Tensor scores = portrait_scores(b, picture, form.takes_bytes ? 1.0f / 255 : 1);
    b.output(form.gives_probabilities ? softmax(b, scores) : scores);
    return b.finish(backend);
}
