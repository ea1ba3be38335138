// One layer in a block of its own, described as a model would store it: by byte offset.
//
//     LoneLayer layer(op_upsample, "1x3x4x5", 1, "32: 0.5 3");       // by 3, with one output
//     layer.shape();                                                 // 0
//     layer.outputs();                                               // "1x3x12x15"
//
// Tensors are N x C x H x W, with D as a fifth extent; "@39" behind one is its layout, and "=" before it makes it a
// constant. Fields are words that follow one another from an offset on; one with a point is a float.
#pragma once
#include <bit>
#include <cstring>
#include <sstream>
#include <string>
#include <vector>

#include "engine/arena.h"
#include "engine/layers.h"
#include "ops/operators.h"

inline std::vector<std::string> words_of(const std::string& text) {
    std::istringstream stream(text);
    std::vector<std::string> words;
    for (std::string word; stream >> word;) words.push_back(word);
    return words;
}

inline void write_fields(std::span<uint8_t> record, const std::string& fields) {
    size_t offset = 0;
    for (const std::string& word : words_of(fields)) {
        if (word.back() == ':') {
            offset = std::stoul(word);
            continue;
        }
        const bool is_float = word.find('.') != std::string::npos;
        const uint32_t bits =
            is_float ? std::bit_cast<uint32_t>(std::stof(word)) : uint32_t(std::stoll(word, nullptr, 0));
        if (offset + sizeof bits > record.size()) throw std::out_of_range("a field lies beyond its layer");
        std::memcpy(&record[offset], &bits, sizeof bits);
        offset += sizeof bits;
    }
}

class LoneLayer {
public:
    LoneLayer(const Operator& op, const std::string& tensors, size_t outputs, const std::string& fields = "")
        : type(*op.type), offset(tarn_arena_alloc(net, type.record.size)) {
        type.record.init(net, record().data());
        write_fields(record(), fields);
        std::vector<uint32_t> in, constants, out(outputs);
        for (const std::string& word : words_of(tensors))
            word[0] == '=' ? constants.push_back(add_tensor(word.substr(1))) : in.push_back(add_tensor(word));
        for (uint32_t& tensor : out) tensor = add_tensor("0x0x0x0x" + std::to_string(unwritten_d));
        fill(head().inputs, in);
        fill(head().constants, constants);
        fill(head().outputs, out);
    }
    LoneLayer(const LoneLayer&) = delete;

    int shape() { return type.shape(net, offset); }
    std::span<uint8_t> record() { return {at<uint8_t>(net, offset), type.record.size}; }
    std::vector<uint8_t> stored() { return {record().begin(), record().end()}; }

    const TarnTensor& first_output() { return *at<TarnTensor>(net, first(net, head().outputs)); }
    // Without a fifth extent where the rule has left D alone.
    std::string outputs() {
        std::ostringstream text;
        for (const uint32_t each : entries(net, head().outputs)) {
            const TarnTensor& tensor = *at<TarnTensor>(net, each);
            for (int k = 0; k < (tensor.dims[dim_d] == unwritten_d ? 4 : 5); ++k)
                text << (k ? "x" : text.tellp() > 0 ? " " : "") << int32_t{tensor.dims[k]};
        }
        return text.str();
    }

    template <class Change> void each_input(Change&& change) {
        for (const uint32_t each : entries(net, head().inputs)) change(*at<TarnTensor>(net, each));
    }

private:
    static constexpr int32_t unwritten_d = 977;

    TarnLayer& head() { return *at<TarnLayer>(net, offset); }

    uint32_t add_tensor(const std::string& text) {
        const uint32_t place = tarn_tensor_alloc(net);
        TarnTensor& tensor = *at<TarnTensor>(net, place);
        std::istringstream stream(text);
        char before = 'x';
        for (int32_t k = 0, number = 0; stream >> number; stream >> before) {
            if (before == '@') tensor.layout = TarnLayout(number);
            else tensor.dims[k++] = number;
        }
        return place;
    }

    void fill(TarnIndexList& list, const std::vector<uint32_t>& tensors) {
        tarn_list_alloc(net, &list, uint32_t(tensors.size()));
        std::copy(tensors.begin(), tensors.end(), entries(net, list).begin());
    }

    std::vector<std::byte> block = std::vector<std::byte>(4096);

public:
    TarnNet* const net = tarn_arena_init(block.data(), uint32_t(block.size()));
    const uint32_t header = tarn_arena_alloc(net, sizeof(TarnNet));     // no record lies in the net's own fields
    const TarnOpTypeDescriptor& type;
    const uint32_t offset;
};
