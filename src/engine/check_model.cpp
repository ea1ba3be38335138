/*
 * Walks a stored net from its header and notes each stretch of the block it comes across as a
 * piece with offset, size and kind. A stretch is bounded before it is read, so vectors come before
 * the tensors and layers that they list. Only after the walk are the pieces sorted and compared,
 * and then references and scalars are looked up among them. The first fault is thrown from
 * wherever it is found, and `check` turns it into a status.
 */
#include "engine/check_model.h"

#include <algorithm>
#include <new>
#include <set>
#include <vector>

#include "common/check.h"
#include "engine/layers.h"

namespace {
enum class Kind { blank_tensor, tensor, layer, other };      // blank: no layer has written it yet

// What one record, or one array, has of the block for itself.
struct Piece {
    uint32_t offset, size;
    Kind kind;
};

class Survey final : ModelPieces {
public:
    explicit Survey(TarnNet* net) : net(net) {}

    // Throws the status of the first fault.
    void run() {
        for (const TarnFreeList* list : {&net->parameter_heap, &net->workspace_heap})
            take_array(list->storage, list->count, list->capacity, sizeof(TarnExtent));
        for (const TarnArenaVector* vector : {&net->tensors, &net->inputs, &net->layers, &net->outputs})
            take_vector(*vector);
        if (has_scalars)
            for (const TarnArenaVector* vector : {&net->scalar_ids, &net->scalar_values}) take_vector(*vector);
        if (has_parts)
            for (const TarnArenaVector* vector : {&net->partial_inputs, &net->partial_layers, &net->partial_outputs})
                take_vector(*vector);
        for (const uint32_t tensor : entries(net, net->tensors)) take_tensor(tensor, Kind::blank_tensor);
        if (net->net_state) take_record(net->net_state, RecordKind::net_state, Kind::other);
        for (const uint32_t layer : entries(net, net->inputs)) take_layer(layer, 1);
        for (const uint32_t layer : entries(net, net->layers)) take_layer(layer, any_inner);
        for (const uint32_t layer : entries(net, net->outputs)) take_layer(layer, 0);

        // Sorts the pieces as well, and `find` searches by that order, so the checks below can't
        // move in front of it.
        check_overlaps();
        check_references();
        if (has_scalars) check_scalars();
        if (has_scalars && net->backend == TarnBackendId::cpu) check_workspace_tensor();
    }

    // No record is looked up: an accelerator's engine may know others than ours.
    void run_for_edges() {
        for (const TarnArenaVector* vector : {&net->inputs, &net->outputs}) take_vector(*vector);
        if (has_scalars)
            for (const TarnArenaVector* vector : {&net->scalar_ids, &net->scalar_values}) take_vector(*vector);
        for (const uint32_t layer : entries(net, net->inputs)) take(layer, sizeof(TarnInputLayer), Kind::layer);
        std::set<uint32_t> results;            // two outputs may have the same
        for (const uint32_t layer : entries(net, net->outputs)) {
            take(layer, sizeof(TarnEdgeLayer), Kind::layer);
            TarnIndexList& list = at<TarnLayer>(net, layer)->inputs;
            require(list.count > 0, tarn_mismatch);
            // A list of one holds its entry in `value` itself. From two on `value` is the place of
            // an array, which has to be taken before `first` reads it.
            if (list.count > 1) take(list.value, uint64_t{list.count} * sizeof(Word), Kind::other);
            results.insert(first(net, list));
        }
        for (const uint32_t tensor : results) take(tensor, sizeof(TarnTensor), Kind::tensor);
        check_overlaps();
        if (has_scalars) check_scalars();
    }

private:
    static constexpr uint32_t any_inner = UINT32_MAX;       // in place of an op type

    void check_overlaps() {
        std::sort(pieces.begin(), pieces.end(), [](const Piece& a, const Piece& b) { return a.offset < b.offset; });
        // Once sorted, neighbours are enough. A piece of 16 bytes at 64 may touch one at 80, but
        // with 24 bytes it ends at 88 and fails.
        for (size_t i = 1; i < pieces.size(); ++i)
            require(pieces[i - 1].offset + pieces[i - 1].size <= pieces[i].offset, tarn_mismatch);
    }

    bool is_inside(uint32_t offset, uint64_t size) const {
        // The sum is made in 64 bits and can't wrap: offset 0xfffffff8 with 16 bytes gives
        // 0x100000008, not 8.
        return offset >= header_end && offset + size <= net->arena_start;
    }

    void take(uint32_t offset, uint64_t size, Kind kind) {
        require(offset % 8 == 0 && is_inside(offset, size), tarn_mismatch);
        pieces.push_back({offset, uint32_t(size), kind});
    }

    void take(uint32_t offset, uint64_t size) override { take(offset, size, Kind::other); }

    void take_array(uint32_t offset, uint32_t used, uint32_t capacity, uint32_t entry) {
        require(used <= capacity, tarn_mismatch);
        // The whole capacity is claimed, not just the used part. At capacity 0 there are no
        // entries to read, so the offset isn't looked at.
        if (capacity) take(offset, uint64_t{capacity} * entry, Kind::other);
    }

    void take_vector(const TarnArenaVector& v) override { take_array(v.offset, v.size, v.capacity, sizeof(Word)); }

    void take_tensor(uint32_t offset, Kind kind) {
        take(offset, sizeof(TarnTensor), kind);
        TarnTensor& tensor = *at<TarnTensor>(net, offset);
        tensor.host = nullptr;
        // Tensors that aren't blank are layers' constants here: they count as written from the
        // start, so none may name a producer.
        require(kind == Kind::blank_tensor || !tensor.producer, tarn_mismatch);
    }

    // The first word names the record, and only its descriptor tells the full size. So the word is
    // bounded first, then the whole record, and its own `survey` runs last.
    void take_record(uint32_t offset, RecordKind wanted, Kind kind) {
        require(offset % 8 == 0 && is_inside(offset, sizeof(Word)), tarn_mismatch);
        const TarnRecord* const record = tarn_registry_lookup(net, at<Word>(net, offset));
        require(record && record->kind == wanted, tarn_bad_argument);
        require(wanted == RecordKind::op_type || record->backend == net->backend, tarn_bad_argument);
        take(offset, record->size, kind);
        if (record->survey) record->survey(net, offset, *this);
    }

    void take_layer(uint32_t offset, uint32_t op_type) {
        take_record(offset, RecordKind::op_type, Kind::layer);
        const TarnOpTypeDescriptor& type = *tarn_op_type(net, offset);
        const Operator* const op = tarn_op_registry()->operators[type.op_type];
        require(op && op->type == &type, tarn_bad_argument);
        require(op_type == any_inner ? type.op_type > 1 : type.op_type == op_type, tarn_mismatch);

        TarnLayer& layer = *at<TarnLayer>(net, offset);
        for (const TarnIndexList* list : {&layer.outputs, &layer.inputs, &layer.constants})
            if (list->count > 1) take(list->value, uint64_t{list->count} * sizeof(Word), Kind::other);
        for (const uint32_t tensor : entries(net, layer.constants)) take_tensor(tensor, Kind::tensor);
        if (type.op_type <= 1) {                              // an edge of the net: its tensor is taken for granted
            // An input layer (1) hands its tensor out and an output layer (0) takes it in, so each
            // needs an entry in just that list.
            require((type.op_type ? layer.outputs : layer.inputs).count > 0, tarn_mismatch);
            at<TarnEdgeLayer>(net, offset)->data = nullptr;
        }

        take_record(layer.state, RecordKind::kernel, Kind::other);
        const TarnKernelRecord* const kernel = tarn_kernel_record(net, layer.state);
        // The kernel must be one of this operator's own for the net's back end. One that serves
        // any layer passes too, but not at the edges.
        require(op->has(kernel, net->backend) || (op_type == any_inner && kernel->serves_any_layer), tarn_bad_argument);
    }

    // The piece that holds this place; null: none.
    Piece* find(uint32_t place) {
        const auto next = std::upper_bound(pieces.begin(), pieces.end(), place,
                                           [](uint32_t at, const Piece& piece) { return at < piece.offset; });
        // The piece before `next` is the only one that can hold the place. With 16 bytes at 64 and
        // the next piece at 96, place 72 is 8 in and found; 84 is 20 in and gives null.
        return next != pieces.begin() && place - next[-1].offset < next[-1].size ? &next[-1] : nullptr;
    }

    // In the order of execution: one layer writes a tensor, and only later ones read it.
    void check_references() {
        each_layer(net, [&](uint32_t offset) {
            TarnLayer& layer = *at<TarnLayer>(net, offset);
            const auto expect = [&](uint32_t tensor, Kind kind) -> Piece& {
                Piece* const piece = find(tensor);
                require(piece && piece->offset == tensor && piece->kind == kind, tarn_mismatch);
                return *piece;
            };
            for (const uint32_t tensor : entries(net, layer.inputs)) expect(tensor, Kind::tensor);
            for (const uint32_t tensor : entries(net, layer.outputs)) {
                // Marking it as written is what enforces the order: an earlier reader finds the
                // tensor blank, and a second writer finds it no longer blank. Both fail.
                expect(tensor, Kind::blank_tensor).kind = Kind::tensor;
                const uint32_t producer = at<TarnTensor>(net, tensor)->producer;
                require(!producer || producer == offset, tarn_mismatch);
            }
            return 0;
        });
    }

    // One of the net's tensors that no layer has.
    void check_workspace_tensor() {
        if (!net->workspace_tensor) return;
        // After `check_references`, blank means that no layer writes or reads the tensor, so this
        // has to run later.
        const Piece* const piece = find(net->workspace_tensor);
        require(piece && piece->offset == net->workspace_tensor && piece->kind == Kind::blank_tensor, tarn_mismatch);
    }

    // A scalar may change a layer's parameters, but no record's references.
    void check_scalars() {
        for (const uint32_t place : entries(net, net->scalar_values)) {
            require(is_inside(place, 4), tarn_mismatch);
            // The first and last of the four bytes must share a piece, or both lie outside of all,
            // so that a scalar can't reach into a neighbour.
            const Piece *const piece = find(place), *const end = find(place + 3);
            require(!piece || (piece->kind == Kind::layer && place - piece->offset >= sizeof(TarnLayer)),
                    tarn_mismatch);
            require(!end || end == piece, tarn_mismatch);
            // For a place in front of the edge the unsigned difference wraps to a huge number and
            // passes, so only the bytes from the edge's start up to `type` are refused.
            for (const TarnArenaVector* edges : {&net->inputs, &net->outputs})         // nor the pointer to a buffer
                for (const uint32_t edge : entries(net, *edges))
                    require(place - edge >= offsetof(TarnEdgeLayer, type), tarn_mismatch);
        }
    }

    // The initialisers below read members declared above them, so the order of these lines
    // matters.
    TarnNet* net;
    // Models without these features may have records where the header would go on.
    bool has_scalars = has_flag(net, has_extension), has_parts = has_scalars && net->extension >= 2;
    uint32_t header_end = has_parts     ? sizeof(TarnNet)
                          : has_scalars ? offsetof(TarnNet, partial_inputs)
                                        : offsetof(TarnNet, options);
    std::vector<Piece> pieces;
};

int check(TarnNet* net, void (Survey::*run)()) {
    try {
        (Survey(net).*run)();
        return tarn_ok;
    } catch (const Fault& fault) {
        return fault.status;
    } catch (const std::bad_alloc&) {
        return tarn_no_room;
    }
}
}

int check_model(TarnNet* net) { return check(net, &Survey::run); }
int check_edges(TarnNet* net) { return check(net, &Survey::run_for_edges); }
