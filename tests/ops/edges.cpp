// A caller's buffers against the formulas for their places, element by element.
#include "ops/edges/edges.h"

#include <cstring>

#include "open_net.h"
#include "ops/elements/elements.h"
#include "ops/operators.h"
#include "side.h"

namespace {
using enum TarnDataType;
using enum TarnLayout;

constexpr std::array<uint32_t, 5> unaligned = {1, 1, 1, 1, 1};
constexpr Shape plain_shape = {2, 3, 5, 7}, deep_shape = {2, 3, 5, 7, 3};

Format format_of(DataType type, TarnLayout layout) { return {.type = type, .layout = layout, .range = Range{0, 255}}; }

Blobs passage(const Shape& shape, const Format& format) {
    NetBuilder b;
    b.output(b.input(shape, format));
    return b.finish(Backend::cpu);
}

TarnTensor& tensor(TarnNet* net, size_t i) { return *at<TarnTensor>(net, entries(net, net->tensors)[i]); }
}

TEST(Edges, EveryAcceptedPairKeepsEachElement) {
    struct Pairs {
        Shape shape;
        DataType type;
        TarnLayout layout;
        std::vector<DataType> types;                      // of callers, on both sides
        std::vector<TarnLayout> in, out;
    };
    const Pairs table[] = {
        {plain_shape, f32, nchw, {f32, u8}, {nchw, nhwc}, {nchw, nhwc}},
        {plain_shape, f16, nchw, {f32, f16, u8}, {nchw, nhwc}, {nchw, nhwc}},
        {plain_shape, u8, nchw, {u8}, {nchw, nhwc, ncdhw}, {nchw, nhwc, ncdhw}},
        {plain_shape, i16, nchw, {i16}, {nchw, nhwc}, {nchw, nhwc}},
        {deep_shape, f32, ncdhw, {f32}, {ncdhw, ndhwc}, {ncdhw}},
        {deep_shape, u8, ncdhw, {u8}, {ncdhw}, {ncdhw}},
        {deep_shape, f32, nchw, {f32}, {ncdhw}, {ncdhw}},
        {deep_shape, u8, nchw, {u8}, {ncdhw}, {ncdhw}},
    };
    for (const Pairs& pairs : table) {
        OpenNet opened(passage(pairs.shape, format_of(pairs.type, pairs.layout)));
        const Side known = {pairs.type, pairs.in[0]};
        for (const Alignments& align : {none_aligned, all_16})
            for (const DataType type : pairs.types) {
                for (const TarnLayout layout : pairs.in)
                    expect_passage(opened.net, pairs.shape, {type, layout, align}, known);
                for (const TarnLayout layout : pairs.out)
                    expect_passage(opened.net, pairs.shape, known, {type, layout, align});
            }
    }
}

TEST(Edges, ImagesKeepEachPlane) {
    for (const TarnLayout layout :
         {nv21, nv12, yv12, i420, i422, yuyv, uyvy, y_plane, u_plane, v_plane, uv_plane, vu_plane})
        for (const int items : {1, 2}) {
            const Shape shape = {items, layout <= i422 ? 2 : 1, 6, 20};
            OpenNet opened(passage(shape, format_of(u8, layout)));
            const TarnLayout out = layout <= yuyv ? layout : nchw;
            for (const Alignments& align : {none_aligned, all_16, Alignments{items == 1 ? 8 : 2, 1, 1, 1}}) {
                expect_passage(opened.net, shape, {u8, layout, align}, {u8, out});
                expect_passage(opened.net, shape, {u8, layout}, {u8, out, align});
            }
        }

    // The other order of chroma pairs, on either side.
    const Shape shape = {1, 2, 2, 4};
    OpenNet opened(passage(shape, format_of(u8, nv21)));
    std::vector<uint8_t> given = {1, 2, 3, 4, 5, 6, 7, 8, 10, 20, 11, 21}, result(12);
    for (const auto& [in, out] : {std::pair{nv12, nv21}, {nv21, nv12}}) {
        EXPECT_EQ(forward(opened.net, {u8, in}, given.data(), {u8, out}, result.data()), 0);
        EXPECT_EQ(result, (std::vector<uint8_t>{1, 2, 3, 4, 5, 6, 7, 8, 20, 10, 21, 11}));
    }
}

TEST(Edges, ABufferIsReadInPlaceOnlyWhereItHoldsAllThatTheTensorWould) {
    struct Sharing {
        Shape shape;
        Side side;
        bool shared;
    };
    const Sharing table[] = {
        {{2, 3, 4, 7}, {f32, nchw}, true},
        {{2, 3, 5, 4}, {f16, nchw}, true},
        {{2, 3, 5, 8}, {u8, nchw}, true},
        {{2, 3, 5, 4}, {i16, nchw}, false},
        {plain_shape, {f32, nchw, {1, 4, 1, 1}}, false},        // the tensor's last plane goes on for one more
        {plain_shape, {u8, nchw, {8, 1, 1, 1}}, false},         // and its last row
        {{1, 2, 6, 24}, {u8, nv21}, false},                     // its second plane is a whole one
        {{1, 2, 6, 24}, {u8, i420}, false},
        {{1, 2, 6, 24}, {u8, i422}, true},
        {{1, 2, 6, 20}, {u8, i422, {8, 1, 1, 1}}, false},
        {{1, 1, 6, 24}, {u8, yuyv}, true},
    };
    for (const auto& [shape, side, shared] : table) {
        OpenNet opened(passage(shape, format_of(side.type, side.layout)));
        const std::vector<uint8_t> first = expect_passage(opened.net, shape, side, {side.type, side.layout});
        const std::vector<uint8_t> kept = first;
        EXPECT_EQ(tensor(opened.net, 0).host == first.data(), shared) << side;
        expect_passage(opened.net, shape, {side.type, side.layout, all_16}, {side.type, side.layout}, 1);
        EXPECT_TRUE(first == kept) << side;
    }
}

TEST(Edges, ATensorWithoutAlignmentsTakesTheCallersType) {
    Format format = format_of(f32, nchw);
    format.align = unaligned;
    OpenNet opened(passage(plain_shape, format));
    for (const Side& in : {Side{i32, nchw}, {u8, nhwc}, {i16, nhwc}, {f16, nchw}, {f32, nchw, all_16}})
        expect_passage(opened.net, plain_shape, in, {in.type, nchw, all_16});

    format.layout = nhwc;
    OpenNet interleaved(passage(plain_shape, format));
    for (const TarnLayout layout : {nchw, nhwc})
        expect_passage(interleaved.net, plain_shape, {f32, layout}, {f32, nchw});
}

TEST(Edges, BytesAreCutOff) {
    std::vector<float> given(40, 7.9f);                         // whole vectors, and a rest
    const float odd[] = {-0.5f, 0, 0.99f, 127.9f, 254.8f, 255, 300, NAN};
    const uint8_t cut[] = {0, 0, 0, 127, 254, 255, 255, 0};
    std::vector<uint8_t> wanted(40, 7), result(40);
    for (const ptrdiff_t place : {0, 32}) {
        std::ranges::copy(odd, given.begin() + place);
        std::ranges::copy(cut, wanted.begin() + place);
    }
    for (const DataType type : {f32, f16}) {
        OpenNet opened(passage({1, 1, 1, 40}, {.type = type}));
        EXPECT_EQ(forward(opened.net, {f32, nchw}, given.data(), {u8, nchw}, result.data()), 0);
        EXPECT_EQ(result, wanted);
    }
}

TEST(Edges, RefuseWhatTheyCannotConvert) {
    struct Refusal {
        Shape shape;
        Side tensor, in, out;                                   // a tensor's rows of 1: it has no alignments
        int status;
    };
    constexpr Alignments own = {0};
    const Shape image = {1, 2, 6, 20};
    const Refusal table[] = {
        {plain_shape, {f32, nchw, own}, {i32, nchw}, {f32, nchw}, 101},
        {plain_shape, {f32, nchw, own}, {f16, nchw}, {f32, nchw}, 101},
        {plain_shape, {f32, nchw, own}, {none, nchw}, {f32, nchw}, 2},
        {plain_shape, {f32, nchw, own}, {f32, ndhwc}, {f32, nchw}, 101},
        {plain_shape, {f32, nchw, own}, {u8, ncdhw}, {f32, nchw}, 2},
        {plain_shape, {f32, nchw, own}, {f32, nchw}, {f16, nchw}, 101},
        {plain_shape, {f32, nchw, own}, {f32, nchw}, {i32, nchw}, 101},
        {plain_shape, {f32, nchw, own}, {f32, nchw}, {f32, ndhwc}, 101},
        {plain_shape, {f32, nhwc, own}, {f32, nchw}, {u8, nchw}, 101},
        {plain_shape, {f16, nchw, own}, {u8, nv21}, {f32, nchw}, 2},
        {plain_shape, {f16, nchw, own}, {f32, ncdhw}, {f32, nchw}, 101},
        {plain_shape, {f16, nchw, own}, {none, nchw}, {f32, nchw}, 101},
        {plain_shape, {u8, nchw, own}, {f32, nchw}, {u8, nchw}, 101},
        {plain_shape, {u8, nchw, own}, {u8, nchw}, {f32, nchw}, 101},
        {plain_shape, {u8, nchw, own}, {u8, ndhwc}, {u8, nchw}, 101},
        {plain_shape, {u8, nv21, own}, {u8, nv21}, {u8, nchw}, 2},              // three channels
        {plain_shape, {u8, nchw, own}, {u8, nchw}, {u8, yuyv}, 2},
        {plain_shape, {i16, nchw, own}, {u8, nchw}, {i16, nchw}, 101},
        {plain_shape, {i16, nhwc, own}, {i16, nchw}, {i16, nchw}, 101},
        {image, {u8, i420, own}, {u8, nv21}, {u8, i420}, 101},
        {image, {u8, nv12, own}, {u8, nv12}, {u8, nv21}, 101},
        {{2, 2, 6, 8}, {u8, i422, own}, {u8, i422}, {u8, i422, {16, 1, 1, 1}}, 2},   // planes reach into the next item
        {{1, 1, 6, 20}, {u8, u_plane, own}, {u8, v_plane}, {u8, nchw}, 101},
        {{1, 1, 6, 20}, {u8, uyvy, own}, {u8, uyvy}, {u8, uyvy}, 101},
        {deep_shape, {f32, ncdhw, own}, {f32, nchw}, {f32, ncdhw}, 101},        // no room for the depth
        {deep_shape, {f32, ncdhw, own}, {f32, ncdhw}, {f32, nchw}, 101},
        {plain_shape, {u8, nchw}, {f32, nchw}, {f32, nchw}, 1},                 // beyond the plan
        {plain_shape, {f32, nchw}, {f16, nhwc}, {f32, nchw}, 2},
        {plain_shape, {f32, nchw}, {f32, ncdhw}, {f32, nchw}, 2},
    };
    std::vector<uint8_t> given(4096), result(4096, pad);
    for (const Refusal& r : table) {
        Format format = format_of(r.tensor.type, r.tensor.layout);
        if (r.tensor.align != own) format.align = unaligned;
        NetBuilder b;
        b.output(b.input(r.shape, format));
        OpenNet opened(b.write(Backend::cpu));
        EXPECT_EQ(forward(opened.net, r.in, given.data(), r.out, result.data()), r.status) << "row " << &r - table;
    }
    EXPECT_EQ(std::ranges::count(result, pad), 4096);
}

TEST(Edges, WhatIsExportedComesBack) {
    struct Form {
        DataType type;
        ExchangeOptions options;
        Format exported;
    };
    const Format rows = {.type = i32, .align = {{8, 1, 1, 1, 1}}}, channels = {.type = i32, .align = {{1, 1, 4, 1, 1}}};
    const Format last = {.layout = nhwc};
    const Form forms[] = {
        {f32, {Exchange::fixed_point, 4}, rows},  {f32, {Exchange(1), 16}, channels}, {u8, {Exchange(5), 2}, rows},
        {u8, {Exchange::fixed_point, 1}, channels},
        {f32, {Exchange::channels_last}, last},   {u8, {Exchange::channels_last}, {}},
        {f32, {Exchange::dense}, {}},             {u8, {Exchange::dense}, {}},        {i16, {Exchange::dense}, {}},
        {f32, {Exchange::as_it_is}, last},        {u8, {Exchange(9)}, last},          {i16, {Exchange(10)}, last},
    };
    for (const Form& form : forms)
        for (const bool layers_behind : {false, true}) {
            SCOPED_TRACE("form " + std::to_string(&form - forms) + (layers_behind ? ", with layers behind" : ""));
            const Format own = format_of(form.type, nchw);
            NetBuilder b;
            Tensor x = layout_export(b, b.input(plain_shape, own), form.options, form.exported);
            x = layout_convert(b, x, form.options, own);
            for (int i = 0; layers_behind && i < 2; ++i) x = layout_convert(b, layout_export(b, x, {}), {});
            b.output(x);
            expect_passage(OpenNet(b.finish(Backend::cpu)).net, plain_shape, {form.type, nchw}, {form.type, nchw});
        }
}

TEST(Edges, FixedPointIsCutOffAndPaddedWithZeros) {
    NetBuilder b;
    const Format rows_of_8 = {.type = u8, .align = {{8, 1, 1, 1, 1}}, .range = Range{0, 255}};
    b.output(layout_export(b, b.input({1, 1, 2, 3}), {Exchange::fixed_point}, rows_of_8));
    OpenNet opened(b.finish(Backend::cpu));
    std::vector<float> given = {-3.7f, 300.2f, 12.9f, 1, 2, 3};
    uint8_t result[6];
    ASSERT_EQ(forward(opened.net, {f32, nchw}, given.data(), {u8, nchw}, result), 0);
    const uint8_t* const exported = static_cast<const uint8_t*>(tensor(opened.net, 1).host);
    EXPECT_EQ(std::vector(exported, exported + 16),
              (std::vector<uint8_t>{0, 255, 12, 0, 0, 0, 0, 0, 1, 2, 3, 0, 0, 0, 0, 0}));

    // Steps of 0.5 from the zero point 10 on, and 2 for 1.0.
    NetBuilder c;
    const Tensor sums = c.input({1, 3, 1, 1}, {.type = i32, .align = {{1, 1, 8, 1, 1}}});
    c.output(layout_convert(c, sums, {Exchange::fixed_point, 2}, {.type = u8, .range = Range{-5, 122.5f}}));
    int32_t whole[] = {3, -100, 1000, 0, 0, 0, 0, 0};
    ASSERT_EQ(forward(OpenNet(c.finish(Backend::cpu)).net, {i32, nchw, {1, 1, 8, 1}}, whole, {u8, nchw}, result), 0);
    EXPECT_EQ(std::vector(result, result + 3), (std::vector<uint8_t>{13, 0, 255}));
}

TEST(Edges, AConversionWritesIntoTheCallersBufferWhereThatLiesAlike) {
    const Shape shape = {2, 3, 4, 7};
    const Format last = {.layout = nhwc, .align = unaligned};
    for (const bool channels_last : {false, true}) {
        NetBuilder b;
        const ExchangeOptions options = {channels_last ? Exchange::as_it_is : Exchange::dense};
        const Format format = channels_last ? last : Format{};
        b.output(layout_convert(b, layout_export(b, b.input(shape), options, format), options, format));
        OpenNet opened(b.finish(Backend::cpu));
        const void* const own = tensor(opened.net, 2).host;
        const TarnLayout layout = channels_last ? nhwc : nchw;
        for (const Side& out :
             {Side{f32, layout}, {f32, layout, all_16}, {f32, channels_last ? nchw : nhwc}, {f32, layout}}) {
            expect_passage(opened.net, shape, {f32, nchw}, out);
            EXPECT_EQ(tensor(opened.net, 2).host != own, out.layout == layout && out.align == none_aligned) << out;
        }
    }
}

// The plan gives the input's memory to later layers, so the output must not just point there.
TEST(Edges, WhatIsExportedAsItIsOutlivesItsSource) {
    NetBuilder b;
    const std::vector<float> ones(3, 1), zeros(3);
    const Tensor x = scale(b, b.input(plain_shape), ones);
    const Tensor kept = layout_export(b, x, {Exchange::as_it_is}, {.align = {{1, 4, 1, 1, 1}}});
    b.output(eltwise(b, {kept, scale(b, scale(b, kept, zeros), zeros)}, Combine::sum));
    expect_passage(OpenNet(b.finish(Backend::cpu)).net, plain_shape, {f32, nchw}, {f32, nchw});
}

TEST(Edges, DensePlanesAreSpreadInPlace) {
    NetBuilder b;
    const Tensor dense = layout_export(b, b.input(plain_shape), {}, {.align = {{1, 4, 1, 1, 1}}});
    b.output(layout_convert(b, dense, {}));
    Blobs model = b.finish(Backend::cpu);
    TarnNet* const graph = reinterpret_cast<TarnNet*>(model.graph.data());
    tensor(graph, 2).slot = tensor(graph, 1).slot;
    expect_passage(OpenNet(model).net, plain_shape, {f32, nchw}, {f32, nchw});
}

TEST(Edges, ExchangesRefuseOtherForms) {
    struct Refusal {
        Tensor (*layer)(NetBuilder&, Tensor, const ExchangeOptions&, const Format&);
        DataType type;
        uint32_t mode;
        Format format;
        int status;
    };
    const Refusal table[] = {
        {layout_export, f32, 4, {}, 2},
        {layout_export, f32, 11, {}, 2},
        {layout_export, f32, 0, {.type = i32}, 2},                              // neither rows nor channels are padded
        {layout_export, f16, 0, {.type = i32, .align = {{8, 1, 1, 1, 1}}}, 2},
        {layout_export, f16, 3, {}, 2},
        {layout_export, f16, 2, {.layout = nhwc}, 101},
        {layout_export, f32, 3, {.type = i16}, 2},
        {layout_export, f32, 8, {}, 2},                                         // other alignments
        {layout_export, f32, 8, {.type = i16, .layout = nhwc}, 1},              // takes a type that outgrows its plan
        {layout_convert, f32, 6, {}, 2},
        {layout_convert, f32, 0, {}, 2},
        {layout_convert, f32, 9, {}, 2},
        {layout_convert, f16, 3, {}, 2},
    };
    for (const Refusal& r : table) {
        NetBuilder b(r.type);
        b.output(r.layer(b, b.input(plain_shape), {Exchange(r.mode)}, r.format));
        EXPECT_EQ(status_of_run(b, {std::vector<float>(plain_shape.elements())}), r.status) << "row " << &r - table;
    }
}
