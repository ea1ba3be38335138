/*
 * Builds small CPU models byte by byte, each with an input and the output that plain arithmetic
 * gives for it. planar and volume choose sparse whole numbers, compute the expected result, pack
 * the weights for a layout and describe the layers as Steps to a Writer. The Writer appends
 * records to a growing buffer and links them by byte offset, not by pointer, because growth moves
 * the buffer. Steps go in running order, as each layer reads the tensor made last; finish comes
 * once, at the end, when the largest tensors and scratch are known, and gives the buffers away.
 */
#include "foreign_model.h"

#include <cstring>

#include "plain.h"
#include "plain_volume.h"

namespace {
using enum TarnDataType;
using Words = std::vector<std::pair<uint32_t, uint32_t>>;       // places in a record, and what they hold

constexpr uint32_t by_id = 0x80000000, volume_layout = 18;
constexpr int inputs = 4, outputs = 8, results = 5;             // channels

// Rounds n up to a multiple of step: up(13, 8) is 20 / 8 * 8 = 16, and up(0, 8) stays 0.
uint32_t up(size_t n, uint32_t step) { return uint32_t((n + step - 1) / step * step); }

// type is what the model will claim; the elements in bytes may have another, since add is told
// theirs separately. Transformed weights of a byte model, for one, are kept as i16 even where type
// says u8.
struct StoredWeights {
    DataType type;
    uint32_t layout;
    Shape shape;
    std::vector<std::byte> bytes = {};

    void add(float value, DataType as) {
        const auto append = [&](auto element) {
            const std::byte* const first = reinterpret_cast<const std::byte*>(&element);
            bytes.insert(bytes.end(), first, first + sizeof element);
        };
        if (as == f32) append(value);
        else if (as == f16) append(Half(value));
        else if (as == i16) append(int16_t(value));
        else append(uint8_t(value));
    }
};

// What the Writer needs for one layer. Places in fields count from the start of the layer's
// record, a scratch of 0 means none, and so do weights of type none.
struct Step {
    uint32_t op_type, size, kernel, state_size;                 // the IDs of two records, and their bytes
    uint32_t scratch;
    Shape out;
    Words fields;
    StoredWeights weights = {none, 0, {}};
};

// Writes a chain of layers. Its tensors lie in two places by turns.
class Writer {
public:
    Writer(DataType type, Shape in, bool volume, uint32_t build) : type(type), volume(volume), build(build) {
        take(208);                                              // the header, up to the scalars
        tensors.push_back(tensor(in));
        edges[0] = layer(7, 104, 0x6b, 36, 0, tensors.back(), edge_fields(in));
    }

    void add(const Step& s) {
        // The tensor has to be listed before the layer is made: the last in the list is then this
        // layer's output, and the one before it its input.
        tensors.push_back(tensor(s.out));
        const uint32_t made =
            layer(s.op_type, s.size, s.kernel, s.state_size, tensors.end()[-2], tensors.back(), s.fields);
        if (s.weights.type != none) put(made + 24, constant(s.weights)), put(made + 28, 1);
        layers.push_back(made);
        // The scratch lies behind all tensors, whose sizes aren't final yet, so the state's place
        // is noted here and finish fills it in. Layers share one scratch, as large as the
        // greediest needs.
        if (s.scratch) scratch_states.push_back(at(made + 4)), scratch = std::max(scratch, up(s.scratch, 16));
        out = s.out;
    }

    // The memory that packed convolutions share.
    void add_workspace(uint32_t bytes) {
        shared = bytes;
        // Every dimension is 1 but the fourth, which is the number of bytes. The tensor stays out
        // of the list until finish has made the output layer, which would otherwise take it for
        // its input.
        shared_tensor = take(112);
        for (const uint32_t place : {24, 28, 32, 36, 40, 44, 48, 52, 60}) put(shared_tensor + place, 1);
        put(shared_tensor + 4, 1), put(shared_tensor + 8, 3), put(shared_tensor + 16, uint32_t(u8));
        put(shared_tensor + 56, bytes);
        put(196, shared_tensor);
    }

    Blobs finish() {
        edges[1] = layer(8, 88, 0x6c, 36, tensors.back(), 0, edge_fields(out));
        const uint32_t first = build < 37 ? 0 : 8, behind = first + block[0] + block[1];
        // In order: the tensors of even turn, those of odd turn, the scratch, the shared memory.
        // For planar f32 weights of layout 35 and build 400, blocks of 3200 and 6400 bytes and a
        // scratch of 5632 give places 8, 3208 and 15240, with the scratch at 9608 and a size of
        // 15232 + 525312 = 540544.
        const uint32_t places[] = {first, first + block[0], behind + scratch};
        const uint32_t size = places[2] - first + up(shared, 16), state = take(28), offsets = take(sizeof places);
        for (const uint32_t each : scratch_states) put(each + 4, behind), put(each + 8, scratch);
        put(state, by_id | 0x6a), put(state + 4, size), put(state + 20, offsets), put(state + 24, 3);
        for (uint32_t i = 0; i < 3; ++i) put(offsets + 4 * i, places[i]);

        if (shared_tensor) tensors.push_back(shared_tensor);
        vector(104, tensors), vector(116, {edges[0]}), vector(128, layers), vector(140, {edges[1]});
        const uint32_t heap = take(8), whole = up(size, 4096);  // it may be more than the plan takes
        put(heap, 8), put(heap + 4, whole);
        for (const auto& [place, word] : Words{{16, 1}, {20, 2}, {24, 0}, {28, build}, {32, 7}, {44, 2},
                                               {72, uint32_t(weights.size())}, {88, whole}, {92, 1}, {96, 1},
                                               {100, heap}, {152, state}, {156, 0x10000007}})
            put(place, word);
        // Word 40 is the size in use and must be read before the last 256 bytes are taken; word 0
        // is the size with them.
        put(40, uint32_t(graph.size())), put(4, 1);
        put(0, take(256) + 256);                                // which is free
        // Has to follow the loop above, which sets the words that are copied here.
        std::memcpy(weights.data(), &graph[16], 24);            // versions and model
        return {std::move(graph), std::move(weights)};
    }

private:
    // Grows the graph by a multiple of 8 zero bytes and returns where they start. So places stay
    // multiples of 8, and a word that nobody puts is 0. Pointers into the graph don't survive a
    // call.
    uint32_t take(size_t size) {
        const size_t place = graph.size();
        graph.resize(place + up(size, 8));
        return uint32_t(place);
    }
    void put(uint32_t place, uint32_t word) { std::memcpy(&graph[place], &word, sizeof word); }
    uint32_t at(uint32_t place) const {
        uint32_t word;
        std::memcpy(&word, &graph[place], sizeof word);
        return word;
    }

    // Puts three words at place: the count twice, then where the entries lie.
    void vector(uint32_t place, const std::vector<uint32_t>& all) {
        const uint32_t storage = take(4 * all.size());
        for (size_t i = 0; i < all.size(); ++i) put(storage + uint32_t(4 * i), all[i]);
        put(place, uint32_t(all.size())), put(place + 4, uint32_t(all.size())), put(place + 8, storage);
    }

    void put_shape(uint32_t place, const Shape& s) {
        for (int axis = 0; axis < 5; ++axis) put(place + uint32_t(4 * axis), uint32_t(s[axis]));
    }

    uint32_t tensor(const Shape& s) {
        // turn comes from the number of tensors listed so far, so neighbours in the chain
        // alternate, and a layer's input and output never share a block. This holds as long as the
        // caller lists each tensor right after making it.
        const uint32_t made = take(112), turn = tensors.size() % 2, rounded = type == u8 ? 8 : 4;
        put(made + 8, 1 + turn), put(made + 16, uint32_t(type)), put(made + 20, volume ? volume_layout : 0);
        for (const uint32_t place : {24, 28, 32, 36, 40}) put(made + place, 1);
        put(made + (volume ? 40 : type == f32 ? 28 : 36), rounded);
        put_shape(made + 44, s);
        const bool by_planes = type == f32 && !volume;
        // Flat f32 tensors round the whole plane, all others each row. So 9 x 11 takes 100 floats,
        // but 9 x 12 = 108 halves or 9 x 16 = 144 bytes.
        const size_t plane = by_planes ? up(size_t(s.h * s.w), rounded) : size_t(s.h) * up(size_t(s.w), rounded);
        // The low four bits of a type are used as its bytes per element. A block grows to the
        // largest tensor of its turn.
        block[turn] = std::max(block[turn], up(size_t(s.n * s.c * s.d) * plane * (uint32_t(type) & 15), 16));
        return made;
    }

    uint32_t constant(const StoredWeights& w) {
        const uint32_t made = take(112);
        // The place is taken before the bytes are appended. The first constant follows the 128
        // bytes at the front and is entered as 136; rounding to 8 afterwards keeps the next one
        // aligned.
        put(made + 8, uint32_t(weights.size()) + 8), put(made + 16, uint32_t(w.type)), put(made + 20, w.layout);
        for (const uint32_t place : {24, 28, 32, 36, 40}) put(made + place, 1);
        put_shape(made + 44, w.shape);
        weights.insert(weights.end(), w.bytes.begin(), w.bytes.end());
        weights.resize(up(weights.size(), 8));
        return made;
    }

    uint32_t layer(uint32_t op_type, uint32_t size, uint32_t kernel, uint32_t state_size, uint32_t in, uint32_t result,
                   const Words& fields) {
        // For in and result 0 means none, which can't be a tensor's place, as the header lies
        // there. Words 4 and 8 of the state stay 0 unless finish puts a scratch there.
        const uint32_t made = take(size), state = take(state_size);
        std::memset(&graph[state + 12], 0xa5, state_size - 12);            // none of these words has a meaning
        put(made, by_id | op_type), put(made + 4, state), put(state, by_id | kernel);
        if (result) put(made + 8, result), put(made + 12, 1), put(result + 88, made);
        if (in) put(made + 16, in), put(made + 20, 1);
        for (const auto& [place, word] : fields) put(made + place, word);
        return made;
    }

    Words edge_fields(const Shape& s) const {
        // Halves enter and leave the net as floats, so f16 is entered as f32 at the edges.
        Words fields = {{40, uint32_t(type == u8 ? u8 : f32)}, {44, volume ? volume_layout : 0}};
        for (uint32_t i = 0; i < 5; ++i) fields.push_back({48 + 4 * i, 1}), fields.push_back({68 + 4 * i, s[int(i)]});
        return fields;
    }

    const DataType type;
    const bool volume;
    const uint32_t build;                                       // of the engine that the model is for
    std::vector<std::byte> graph, weights = std::vector<std::byte>(128);
    std::vector<uint32_t> tensors, layers, scratch_states;
    uint32_t edges[2], block[2] = {}, scratch = 0, shared = 0, shared_tensor = 0;
    Shape out;
};

std::vector<float> pattern(size_t count, int every) {
    std::vector<float> values(count);
    // 7 and 23 share no factor, so 23 steps meet each remainder once. For every = 3 the values
    // begin 1, 0, 0, 2, 0, 2; for 23 only multiples of 23 are set, which keeps long sums small.
    for (size_t i = 0; i < count; ++i) values[i] = int(i * 7 % 23) % every == 0 ? float(1 + i % 2) : 0;
    return values;
}

// Weight `position` of a transformed window, which has as many axes as `taps` is a power of 3.
double transformed(const float* window, int taps, int position, double factor) {
    // Reads tap in base 3 and position in base 4, a digit for each axis, and multiplies one entry
    // of rows per axis. With factor 2 and 9 taps, position 5 has the digits 1 and 1, so each tap
    // counts 2 x 0.5 x 2 x 0.5 = 1 and the result is their sum. Factor 2 also makes every entry
    // whole, so that i16 loses nothing.
    constexpr double rows[4][3] = {{1, 0, 0}, {0.5, 0.5, 0.5}, {0.5, -0.5, 0.5}, {0, 0, 1}};
    double sum = 0;
    for (int tap = 0; tap < taps; ++tap) {
        double product = window[tap];
        for (int t = tap, p = position, left = taps; left > 1; left /= 3, t /= 3, p /= 4)
            product *= factor * rows[p % 4][t % 3];
        sum += product;
    }
    return sum;
}

// What a model says of its packed weights: their type, and their dimensions, which are the plain ones' or a count.
struct Label {
    DataType type;
    bool counts = false;
};

// From output channel, input channel and tap into blocks of output channels, a matrix for each position.
StoredWeights pack(const std::vector<float>& plain, Shape shape, uint32_t layout, DataType type, Label label) {
    // Layouts 38 and 44 hold transformed windows, a matrix for each of 4 x 4 or 4 x 4 x 4
    // positions. The others keep plain taps in a single one.
    const int taps = int(plain.size()) / inputs / outputs, positions = layout == 38 ? 16 : layout == 44 ? 64 : 1;
    // A matrix has a row for each input channel, or for each tap of each when nothing is
    // transformed, and a column for each output of the block. Layout 37 with f32 makes 2 blocks of
    // 36 x 4, which are all 288 weights.
    const int depth = positions > 1 ? inputs : inputs * taps, width = layout == 20 ? 1 : type == f16 ? 8 : 4;
    StoredWeights stored = {label.type, layout, shape};
    for (int p = 0; p < positions; ++p)
        for (int first = 0; first < outputs; first += width)
            for (int k = 0; k < depth; ++k)
                for (int o = first; o < first + width; ++o) {
                    const float* const own = &plain[size_t(o * inputs * taps)];
                    if (positions == 1) stored.add(own[k], type);
                    else
                        stored.add(float(transformed(own + k * taps, taps, p, type == u8 ? 2 : 1)),
                                   type == u8 ? i16 : type);
                }
    // Counts in the claimed type, not the stored one: the 512 i16 of layout 38 are 1024 bytes, so
    // the count is 512 as i16 and 1024 as u8.
    if (label.counts) stored.shape = {1, 1, 1, int(stored.bytes.size() / (uint32_t(label.type) & 15))};
    return stored;
}

ForeignModel planar(DataType type, uint32_t layout, Label label, uint32_t build) {
    const int window = layout == 35 ? 1 : 3, stride = layout == 37 ? 2 : 1, pad = window / 2;
    const ConvOptions conv = {.kernel = window, .stride = stride, .pad = pad};
    const PoolOptions pool = {.window = 3, .stride = 2, .pad = 1};
    const std::vector<float> kernels = pattern(size_t(outputs * inputs * window * window), 7);
    // Output length with w / 2 pads at each end: (9 + 2 - 3) / 2 + 1 = 5 for window 3 and stride
    // 2.
    const auto size = [](int n, int w, int s) { return (n + w / 2 * 2 - w) / s + 1; };

    Plain x({2, inputs, 9, 11});
    x.data = pattern(x.data.size(), 3);
    const Shape s = {2, outputs, size(9, window, stride), size(11, window, stride)};
    const Plain sums = plain_conv(x, s, conv, kernels, {});
    const Plain pooled = plain_pool(sums, {2, outputs, size(s.h, 3, 2), size(s.w, 3, 2)}, pool);
    const Shape p = pooled.shape;
    const int terms = p.c * p.h * p.w;
    const std::vector<float> products = pattern(size_t(results * terms), 23);
    Plain y({2, results, 1, 1});
    // The inner product takes each item's pooled values in one run, in the order in which the rows
    // of weights are stored.
    y.fill([&](int n, int c, int, int) {
        float sum = 0;
        for (int k = 0; k < terms; ++k) sum += pooled.data[size_t(n * terms + k)] * products[size_t(c * terms + k)];
        return sum;
    });

    const uint32_t w = uint32_t(window), st = uint32_t(stride), pd = uint32_t(pad), halved = 1u << 24;
    const uint32_t element = uint32_t(type) & 15;
    StoredWeights rows = {type, 0, {results, terms}};
    for (const float value : products) rows.add(value, type);
    Writer m(type, x.shape, false, build);
    m.add({2, 172, 0x36f, 40, 0, s,
           {{48, 1}, {52, outputs}, {56, w}, {60, w}, {64, st}, {68, st}, {72, 1}, {76, 1}, {80, pd}, {84, pd},
            {88, pd}, {92, pd}, {100, 1}, {116, 2}, {120, halved}},
           pack(kernels, {outputs, inputs, window, window}, layout, type, label)});
    // The scratch is sized for one item with a border of one, its rows rounded to 8: for layout 35
    // and f32, 4 x 8 x 11 x 16 = 5632 bytes.
    m.add({4, 120, 0x6e, 36, element * outputs * uint32_t(s.h + 2) * up(size_t(s.w + 2), 8), p,
           {{32, 1}, {48, 3}, {52, 3}, {56, 2}, {60, 2}, {64, 1}, {68, 1}, {72, 1}, {76, 1}}});
    m.add({3, 96, 0x85, 36, element * uint32_t(2 * terms + results) + 32, y.shape,
           {{32, 2}, {36, 1}, {40, results}, {52, results}, {56, 1}, {60, 1}}, rows});
    m.add_workspace(layout == 35 ? 513 << 10 : 20 << 10);
    return {"packed weights " + std::to_string(layout), type, x.shape, y.shape, x.data, y.data, m.finish()};
}

ForeignModel volume(DataType type, uint32_t layout, Label label, uint32_t build) {
    const std::vector<float> kernels = pattern(outputs * inputs * 27, 7);
    Plain x({2, inputs, 5, 6, 3});
    x.data = pattern(x.data.size(), 3);
    const Conv3dOptions conv = {.kernel = 3, .pad_begin = 1, .pad_end = 1};
    const Plain y = plain_conv3d(x, {2, outputs, 5, 6, 3}, conv, kernels, {});

    Words fields = {{48, 1}, {52, outputs}, {136, 2}, {140, 1u << 24}};
    for (uint32_t i = 0; i < 3; ++i) fields.push_back({56 + 4 * i, 3});
    for (uint32_t place = 68; place < 116; place += 4) fields.push_back({place, 1});      // strides, dilations, pads
    // 5 x 7 x 8 is the input's 3 x 5 x 6 with one more on each side, so copy is the size of one
    // padded item. With f32 that is 4480 bytes, and layout 44 asks for 12288 more.
    const uint32_t element = uint32_t(type) & 15, copy = layout == 45 ? 0 : element * inputs * 5 * 7 * 8;
    Writer m(type, x.shape, true, build);
    m.add({0x1ba, 192, 0x363, 40, copy + (layout == 44 ? (outputs + inputs) * 1024 : 16), y.shape, fields,
           pack(kernels, {outputs, inputs, 3, 3, 3}, layout, type, label)});
    return {"a volume's weights " + std::to_string(layout), type, x.shape, y.shape, x.data, y.data, m.finish()};
}
}

std::vector<ForeignModel> foreign_models(uint32_t build) {
    std::vector<ForeignModel> all;
    // make is planar or volume. The name is completed here because some models differ in nothing
    // but their label.
    const auto add = [&](auto make, uint32_t layout, DataType type, Label label) {
        all.push_back(make(type, layout, label, build));
        all.back().name += ", type " + std::to_string(uint32_t(type)) + " as " + std::to_string(uint32_t(label.type));
        if (label.counts) all.back().name += ", counted";
    };
    for (const uint32_t layout : {35, 36, 37, 38})
        for (const DataType type : {f32, f16, u8}) add(planar, layout, type, {type});
    for (const uint32_t layout : {20, 32, 44, 45})
        for (const DataType type : {f32, u8}) add(volume, layout, type, {type});
    // The loops above already claim u8 with plain dimensions for these i16 weights; here come the
    // three other claims.
    for (const Label label : {Label{i16}, {i16, true}, {u8, true}}) {
        add(planar, 38, u8, label);
        add(volume, 44, u8, label);
    }
    add(planar, 38, f32, {f32, true});
    return all;
}
