#include "session.h"

#include <dlfcn.h>

#include <algorithm>
#include <cstring>

#include "engine/vpu/shared_memory.h"
#include "ops/elements/elements.h"
#include "ops/movement/movement.h"
#include "ops/numbers.h"

StandIn& stand_in_of(const char* library) {
    void* const loaded = dlopen(library, RTLD_NOW | RTLD_NOLOAD);
    if (!loaded) throw std::runtime_error("these tests run through ctest, which says where the stand-ins are");
    StandIn* const found = reinterpret_cast<decltype(&stand_in)>(dlsym(loaded, "stand_in"))();
    dlclose(loaded);
    return *found;
}

Memory::Memory(size_t size, bool shared) : own(shared ? 0 : size) {
    if (uint8_t* const start = shared ? static_cast<uint8_t*>(dsp_malloc(uint32_t(size))) : own.data())
        bytes = {start, size};
    std::ranges::fill(bytes, 0);
}

Memory::~Memory() { tarn_shm_free(bytes.data()); }

Session::Session(const Blobs& model, Backend backend)
    : shared(backend == Backend::vpu), block(model.graph.size(), shared), weights(model.weights.size(), shared),
      workspace(backend == Backend::hexagon ? 0 : reinterpret_cast<const TarnNet*>(model.graph.data())->workspace_size,
                shared) {
    TarnNet* const header = reinterpret_cast<TarnNet*>(const_cast<std::byte*>(model.graph.data()));
    inputs = header->inputs.size;
    floats = tensor_at(header, entries(header, header->tensors)[0]).type == DataType::f32;
    bool has_memory = !block.bytes.empty() && !weights.bytes.empty() && (!shared || !workspace.bytes.empty());
    for (uint32_t i = 0; i < inputs + header->outputs.size; ++i)
        has_memory &= !buffers.emplace_back(8192, shared).bytes.empty();
    status = tarn_no_room;
    if (!has_memory) return;
    std::memcpy(block.bytes.data(), model.graph.data(), model.graph.size());
    std::memcpy(weights.bytes.data(), model.weights.data(), model.weights.size());
    status = Tarn_Net_Create(&net, block.bytes.data(), uint32_t(block.bytes.size()), weights.bytes.data(),
                             uint32_t(weights.bytes.size()), workspace.bytes.data(), uint32_t(workspace.bytes.size()),
                             nullptr);
    for (uint32_t i = 0; net && i < buffers.size(); ++i)
        if (i < inputs) Tarn_Net_SetInputData(net, i, buffers[i].bytes.data());
        else Tarn_Net_SetOutputData(net, i - inputs, buffers[i].bytes.data());
}

Bytes Session::run(unsigned seed) {
    if (!net) return {};
    for (uint32_t i = 0; i < inputs; ++i) {
        const std::span<uint8_t> bytes = buffers[i].bytes;
        const std::vector<float> values = fractions(bytes.size(), seed + 100 * i);
        if (floats) std::memcpy(bytes.data(), values.data(), bytes.size());
        else std::ranges::transform(values, bytes.begin(), [](float v) { return uint8_t(127 * (v + 1)); });
    }
    // A device writes its whole buffer back, the CPU only the elements: so both begin with zeros.
    for (size_t i = inputs; i < buffers.size(); ++i) std::ranges::fill(buffers[i].bytes, 0);
    Bytes all;
    status = Tarn_Net_Forward(net, nullptr);
    for (size_t i = inputs; !status && i < buffers.size(); ++i)
        all.insert(all.end(), buffers[i].bytes.begin(), buffers[i].bytes.end());
    return all;
}

int Session::close() { return net ? Tarn_Net_Release(std::exchange(net, nullptr)) : 0; }

NetBuilder small_net(DataType type) {
    NetBuilder b(type);
    const Tensor x = b.input({2, 4, 7, 9}, {.range = Range{-1, 1.5f}});
    const Tensor scaled = b.fix(scale(b, x, fractions(4, 1), fractions(4, 2)), {.range = Range{-3, 2}});
    const Tensor shuffled = shuffle_channel(b, scaled, 1);
    b.name_scalar(groups_scalar, shuffled, sizeof(TarnLayer));
    b.output(shuffled);
    return b;
}

NetBuilder wide_net(int inputs, int outputs) {
    NetBuilder b(DataType::u8);
    const Format bytes = {.range = Range{0, 255}};
    std::vector<Tensor> given;
    for (int i = 0; i < inputs; ++i) given.push_back(b.input({1, 1, 2, 3}, bytes));
    for (int i = 0; i < outputs; ++i) {
        std::vector<Tensor> parts(given.begin(), given.begin() + (i ? 1 : std::min(inputs, 9)));
        parts.push_back(given[size_t(i % inputs)]);
        b.output(b.fix(concat(b, parts), {.range = Range{0, 255 + 20.0f * float(i)}}));
    }
    return b;
}

void expect_like_the_cpu(Backend backend, const NetBuilder& description) {
    Session device(description, backend), cpu(description, Backend::cpu);
    EXPECT_TRUE(device.run() == cpu.run());
    EXPECT_EQ(device.status, 0);
}

void expect_like_the_cpu(Backend backend, DataType type) {
    Session device(small_net(type), backend), cpu(small_net(type), Backend::cpu);
    ASSERT_EQ(device.status, 0);
    EXPECT_EQ(Tarn_Net_GetInputScale(device.net, 0), Tarn_Net_GetInputScale(cpu.net, 0));
    EXPECT_EQ(Tarn_Net_GetInputZeroPoint(device.net, 0), Tarn_Net_GetInputZeroPoint(cpu.net, 0));
    EXPECT_EQ(Tarn_Net_GetOutputScale(device.net, 0), Tarn_Net_GetOutputScale(cpu.net, 0));
    EXPECT_EQ(Tarn_Net_GetOutputZeroPoint(device.net, 0), Tarn_Net_GetOutputZeroPoint(cpu.net, 0));
    EXPECT_EQ(Tarn_Net_GetInputScale(device.net, 1), 1);
    EXPECT_EQ(Tarn_Net_GetOutputZeroPoint(device.net, 1), 0u);

    static constexpr int32_t rows_of_4[] = {4, 8, 1, 1}, smaller[] = {1, 4, 5, 6}, two = 2;
    int (*const changes[])(TarnNet*) = {
        [](TarnNet*) { return 0; },
        [](TarnNet*) { return 0; },
        [](TarnNet* n) { return Tarn_Net_SetInputParams(n, 0, rows_of_4) | Tarn_Net_SetOutputParams(n, 0, rows_of_4); },
        [](TarnNet* n) { return Tarn_Net_SetInputShape(n, 0, smaller); },
        [](TarnNet* n) { return Tarn_Net_SetScalar(n, groups_scalar, &two, uint32_t(DataType::i32)); },
        [](TarnNet* n) { return Tarn_Net_SetInputLayout(n, 0, 4) | Tarn_Net_SetOutputLayout(n, 0, 4); },
    };
    Bytes before;
    for (unsigned step = 0; step < std::size(changes); ++step) {
        SCOPED_TRACE("step " + std::to_string(step));
        EXPECT_EQ(changes[step](device.net) | changes[step](cpu.net), 0);
        const Bytes result = device.run(std::min(step, 1u));
        EXPECT_TRUE(device.status == 0 && result == cpu.run(std::min(step, 1u)) && result != before);
        before = result;
        for (const auto get : {Tarn_Net_GetInputDims, Tarn_Net_GetOutputDims}) {
            std::array<int32_t, 6> dims = {-1, -1, -1, -1, -1, -1}, wanted = dims;
            EXPECT_EQ(get(device.net, 0, dims.data(), 6), get(cpu.net, 0, wanted.data(), 6));
            EXPECT_EQ(dims, wanted);
            EXPECT_EQ(get(device.net, 256, dims.data(), 6), 0u);
        }
    }
}

Recording::Recording(StandIn& stand_in) : watched(stand_in) {
    watched.watch = [this](std::string_view what, std::span<const std::byte> bytes) {
        std::string piece = std::string(what) + ':';
        if (what == "algorithm") piece.append(reinterpret_cast<const char*>(bytes.data()), bytes.size());
        else if (what == "output" || bytes.size() > 512) piece += std::to_string(bytes.size());
        else
            for (const std::byte b : bytes) piece += {"0123456789abcdef"[int(b) >> 4], "0123456789abcdef"[int(b) & 15]};
        pieces.push_back(piece);
    };
}

void expect_sent(const std::vector<std::string>& pieces, const std::vector<std::string>& patterns) {
    ASSERT_EQ(pieces.size(), patterns.size()) << patterns[0];
    for (size_t i = 0; i < pieces.size(); ++i) {
        std::string pattern = patterns[i];
        std::erase(pattern, ' ');
        const auto matches = [](char is, char wanted) { return wanted == '.' || is == wanted; };
        EXPECT_TRUE(std::ranges::equal(pieces[i], pattern, matches))
            << pieces[i] << "\nisn't\n" << pattern;
    }
}

void sweep_failures(StandIn& stand_in, Backend backend, const std::vector<int>& told) {
    const Blobs model = small_net(DataType::u8).finish(backend);
    static constexpr int32_t smaller[] = {1, 4, 5, 6};
    // The first status that isn't 0; a result that comes with 0 has to be right.
    const auto life = [&](const Blobs& blobs, Backend on, Bytes& result) -> int {
        Session session(blobs, on);
        if (session.status) return session.status;
        if (const int status = Tarn_Net_SetInputShape(session.net, 0, smaller)) return status;
        int32_t dims[4];
        const bool has_dims = Tarn_Net_GetOutputDims(session.net, 0, dims, 4) == 4;
        EXPECT_TRUE(has_dims ? dims[3] == 6 : stand_in.failed != nullptr);
        result = session.run();
        return session.status ? session.status : session.close();
    };
    Bytes wanted, result;
    ASSERT_EQ(life(small_net(DataType::u8).finish(Backend::cpu), Backend::cpu, wanted), 0);
    int refused = 0;
    for (int n = 1;; ++n) {
        const int open = stand_in.open;
        result.clear();
        stand_in.fail_call(n);
        const int status = life(model, backend, result);
        const char* const failed = stand_in.failed;
        stand_in.fail_call(0);
        if (!failed) break;
        SCOPED_TRACE(std::to_string(n) + ", " + failed);
        refused += status != 0;
        EXPECT_TRUE(status ? std::ranges::count(told, status) > 0 : result == wanted) << status;
        // What stays open is what the failed call should have released: a block, or the net on the DSP.
        const std::string_view call = failed;
        const bool releases = call == "ion_import" || call == "ion_free" || call == "ion_munmap" ||
                              call == "ion_share_close" || (backend == Backend::hexagon && result == wanted);
        EXPECT_LE(stand_in.open, open + releases);
        EXPECT_TRUE(life(model, backend, result) == 0 && result == wanted);
    }
    EXPECT_GT(refused, 3);
}
