// A small net for any back end, and what may be wrong with its model.
//
//     const TestNet net(Backend::vulkan);
//     OpenNet opened(net.model);
//     const std::vector<float> results = run_all(opened, net);
#pragma once
#include "open_net.h"

// Two inputs, three outputs, a branch, scratch of several sizes: enough for memory to be shared. Its inner layers:
// convolution, eltwise, deconvolution, resize, concat, softmax, pooling, convolution.
struct TestNet {
    explicit TestNet(Backend backend = Backend::cpu);
    NetBuilder b;
    Blobs model;
    std::vector<std::vector<float>> inputs;
};

// All outputs, in one row; −1 where nothing was written.
std::vector<float> run_all(OpenNet& opened, const TestNet& net, const std::function<int()>& forward = {});

struct Damage {
    const char* what;
    int status;                       // of the creation, or of the run
    void (*apply)(TarnNet&);
};
std::vector<Damage> damages_of_any_model();
void expect_statuses(const TestNet& net, const std::vector<Damage>& damages);
void expect_damaged_headers_refused(const TestNet& net);

inline TarnLayer& inner_layer(TarnNet& n, size_t i) { return *at<TarnLayer>(&n, entries(&n, n.layers)[i]); }
inline Word& parameter(TarnNet& n, size_t i, uint32_t place) { return *at<Word>(&n, entries(&n, n.layers)[i] + place); }
inline TarnTensor& only_tensor(TarnNet& n, TarnIndexList& list) { return *at<TarnTensor>(&n, first(&n, list)); }
