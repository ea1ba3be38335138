#include "ops/net_builder.h"

#include <cstring>
#include <deque>

#include "common/check.h"
#include "common/half.h"
#include "ops/operators.h"
#include "plain.h"
#include "open_net.h"

namespace {
using Shape = NetBuilder::Shape;

// Describes a net and works out its result at the same time.
struct Net {
    struct Value {
        NetBuilder::Tensor tensor;
        Plain plain;
    };
    NetBuilder b;
    std::vector<std::vector<float>> inputs;
    std::deque<std::vector<float>> numbers;           // weights live as long as the net
    unsigned seed = 1;

    const std::vector<float>& random(size_t count) {
        numbers.push_back(fractions(count, ++seed));
        return numbers.back();
    }
    Value input(Shape shape) {
        Plain plain(shape);
        plain.data = fractions(plain.data.size(), ++seed);
        inputs.push_back(plain.data);
        return {b.input(shape), plain};
    }
    Value conv(const Value& x, int outputs, const ConvOptions& o) {
        const std::vector<float> w = random(size_t(outputs * x.plain.shape[1] / o.groups * o.kernel.h * o.kernel.w)),
                                 bias = random(size_t(outputs));
        const auto y = b.conv(x.tensor, o, w, bias);
        return {y, plain_conv(x.plain, b.shape(y), o, w, bias)};
    }
    Value deconv(const Value& x, int outputs, const DeconvOptions& o) {
        const std::vector<float> w = random(size_t(outputs * x.plain.shape[1] / o.groups * o.kernel.h * o.kernel.w)),
                                 bias = random(size_t(outputs));
        const auto y = b.deconv(x.tensor, o, w, bias);
        return {y, plain_deconv(x.plain, b.shape(y), o, w, bias)};
    }
    Value pool(const Value& x, const PoolOptions& o) {
        const auto y = b.pool(x.tensor, o);
        return {y, plain_pool(x.plain, b.shape(y), o)};
    }
    // What `value` says of each place of an output that the builder has described.
    template <class Function> Value made(NetBuilder::Tensor y, Function&& value) {
        return {y, Plain(b.shape(y)).fill(value)};
    }
    Value concat(const Value& x, const Value& y, Dimension axis) {
        return made(b.concat({x.tensor, y.tensor}, axis), [&](int n, int c, int h, int w) {
            int place[] = {n, c, h, w};
            const bool second = place[axis] >= x.plain.shape[size_t(axis)];
            if (second) place[axis] -= x.plain.shape[size_t(axis)];
            return (second ? y : x).plain(place[0], place[1], place[2], place[3]);
        });
    }
};

struct Case {
    const char* name;
    Net::Value (*describe)(Net&);
};

const Case cases[] = {
    {"windows",
     [](Net& n) {
         auto x = n.conv(n.input({2, 3, 17, 13}), 7, {.kernel = 3, .stride = 2, .pad = 1, .act = Act::relu});
         x = n.conv(x, 7, {.kernel = 3, .pad = 1, .groups = 7, .act = Act::relu6});
         return n.deconv(x, 5, {.kernel = 3, .stride = 2, .pad = 1, .out_pad = {0, 0, 1, 0}});
     }},
    {"deconvolutions",
     [](Net& n) {
         auto x = n.deconv(n.input({1, 5, 3, 5}), 6, {.kernel = 2, .stride = 2});
         x = n.deconv(x, 4, {.kernel = 3, .pad = 1, .groups = 2});
         x = n.deconv(x, 4, {.kernel = 4, .stride = 2, .pad = {1, 0, 2, 1}});
         x = n.deconv(x, 3, {.kernel = {5, 3}, .stride = {3, 1}, .dilation = {2, 3}, .act = Act::relu});
         return n.deconv(x, 2, {.kernel = 4, .stride = 4, .groups = 1});
     }},
    {"a deconvolution with gaps",
     [](Net& n) {
         return n.deconv(n.input({1, 2, 4, 3}), 3, {.kernel = 2, .stride = 3, .out_pad = {0, 0, 2, 1}});
     }},
    {"largest values",
     [](Net& n) {
         auto x = n.pool(n.input({2, 3, 23, 19}), {.window = 3, .stride = 2, .pad = 1, .rounding = PoolRounding::up});
         x = n.pool(x, {.window = 2, .stride = 2, .rounding = PoolRounding::up_inside});
         x = n.pool(x, {.window = 5, .stride = 1, .pad = 2});
         return n.pool(x, {.window = {2, 3}, .stride = 1, .pad = {1, 0, 0, 1}});
     }},
    {"means",
     [](Net& n) {
         auto x = n.pool(n.input({2, 3, 29, 31}), {.kind = PoolKind::average, .window = 3, .stride = 1, .pad = 1});
         x = n.pool(x, {.kind = PoolKind::average,
                        .window = 2,
                        .stride = 2,
                        .rounding = PoolRounding::up_inside,
                        .count_pads = true});
         x = n.pool(x, {.kind = PoolKind::average, .window = 3, .stride = 2, .pad = 1, .rounding = PoolRounding::up});
         return n.pool(x, {.kind = PoolKind::average, .window = {3, 2}, .stride = 1, .pad = 1, .count_pads = true});
     }},
    {"windows that stop short of the edges",
     [](Net& n) {
         const auto x = n.input({2, 3, 12, 11});
         return n.concat(n.pool(x, {.window = 2, .stride = 2, .count_pads = true}),
                         n.pool(x, {.kind = PoolKind::average, .window = 3, .stride = 2, .count_pads = true}), dim_h);
     }},
    {"whole planes",
     [](Net& n) {
         const auto x = n.input({1, 5, 9, 7});
         return n.concat(n.pool(x, {.kind = PoolKind::average, .whole_plane = true}), n.pool(x, {.whole_plane = true}),
                         dim_w);
     }},
    {"joined",
     [](Net& n) {
         auto x = n.concat(n.input({2, 3, 5, 7}), n.input({2, 2, 5, 7}), dim_c);
         x = n.concat(x, n.input({2, 5, 4, 7}), dim_h);
         return n.concat(x, n.input({2, 5, 9, 2}), dim_w);
     }},
    {"joined with a constant",
     [](Net& n) {
         const auto x = n.input({2, 2, 3, 3});
         const std::vector<float>& added = n.random(9), slopes = n.random(3);
         return n.made(
             n.b.concat({x.tensor}, dim_c,
                        {.constant = added, .constant_shape = {1, 1, 3, 3}, .act = Act::prelu, .slopes = slopes}),
             [&](int i, int c, int y, int w) {
                 return activated(c < 2 ? x.plain(i, c, y, w) : added[size_t(3 * y + w)], Act::prelu, slopes[size_t(c)]);
             });
     }},
    {"element by element",
     [](Net& n) {
         const auto x = n.input({2, 6, 5, 3}), y = n.input({2, 6, 5, 3}), each = n.input({2, 6, 1, 1}),
                    few = n.input({2, 2, 5, 3});
         const auto sum = n.made(n.b.eltwise({x.tensor, y.tensor, each.tensor}, Combine::sum, {.act = Act::relu6}),
                                 [&](int i, int c, int h, int w) {
                                     return activated(x.plain(i, c, h, w) + y.plain(i, c, h, w) + each.plain(i, c, 0, 0),
                                                      Act::relu6, 0);
                                 });
         const auto most = n.made(n.b.eltwise({sum.tensor, y.tensor}, Combine::max), [&](int i, int c, int h, int w) {
             return std::max(sum.plain(i, c, h, w), y.plain(i, c, h, w));
         });
         const auto product = n.made(
             n.b.eltwise({few.tensor, most.tensor}, Combine::product),
             [&](int i, int c, int h, int w) { return few.plain(i, c / 3, h, w) * most.plain(i, c, h, w); });
         return n.made(n.b.eltwise({product.tensor, each.tensor}, Combine::quotient),
                       [&](int i, int c, int h, int w) { return product.plain(i, c, h, w) / each.plain(i, c, 0, 0); });
     }},
    {"element by element with a constant",
     [](Net& n) {
         const auto x = n.input({2, 3, 5, 3});
         const std::vector<float> added = n.random(3), factor = n.random(3);
         const auto sum = n.b.eltwise({x.tensor}, Combine::sum, {.constant = added});
         return n.made(n.b.eltwise({sum}, Combine::product, {.constant = factor}), [&](int i, int c, int h, int w) {
             return (x.plain(i, c, h, w) + added[size_t(c)]) * factor[size_t(c)];
         });
     }},
    {"scaled",
     [](Net& n) {
         const auto x = n.input({2, 3, 5, 3});
         const std::vector<float> factor = n.random(3), bias = n.random(3), slopes = n.random(3), all = n.random(90),
                                  more = n.random(90);
         const auto y = n.made(n.b.scale(x.tensor, factor, bias, Act::prelu, slopes), [&](int i, int c, int h, int w) {
             return activated(x.plain(i, c, h, w) * factor[size_t(c)] + bias[size_t(c)], Act::prelu, slopes[size_t(c)]);
         });
         return n.made(n.b.scale(y.tensor, all, more), [&](int i, int c, int h, int w) {
             const size_t place = size_t(((i * 3 + c) * 5 + h) * 3 + w);
             return y.plain(i, c, h, w) * all[place] + more[place];
         });
     }},
    {"channels to places",
     [](Net& n) {
         const auto x = n.input({2, 36, 3, 5});
         const auto mixed = n.made(n.b.shuffle_channel(x.tensor, 4),
                                   [&](int i, int c, int h, int w) { return x.plain(i, c % 4 * 9 + c / 4, h, w); });
         const auto blocks = n.made(n.b.depth_to_space(mixed.tensor, 2), [&](int i, int c, int h, int w) {
             return mixed.plain(i, (h % 2 * 2 + w % 2) * 9 + c, h / 2, w / 2);
         });
         return n.made(n.b.depth_to_space(blocks.tensor, 3, DepthOrder::channels_first), [&](int i, int c, int h, int w) {
             return blocks.plain(i, c * 9 + h % 3 * 3 + w % 3, h / 3, w / 3);
         });
     }},
};

void expect_near(const std::vector<float>& result, const Plain& truth, const std::string& name) {
    ASSERT_EQ(result.size(), truth.data.size()) << name;
    float largest = 0, error = 0;
    for (size_t i = 0; i < result.size(); ++i) {
        largest = std::max(largest, std::abs(truth.data[i]));
        error = std::max(error, std::isfinite(result[i]) ? std::abs(result[i] - truth.data[i]) : 1e9f);
    }
    EXPECT_LE(error, 1e-5f * largest) << name;
}
}

TEST(Nets, AgreeWithTheDefinitions) {
    for (const Case& c : cases) {
        Net net;
        SCOPED_TRACE(c.name);
        const Net::Value result = c.describe(net);
        net.b.output(result.tensor);
        OpenNet opened(net.b.finish(Backend::cpu));
        expect_near(opened.run(net.inputs), result.plain, c.name);
        EXPECT_EQ(opened.status, 0) << c.name;
    }
}

TEST(Nets, SoftmaxAlongEveryAxis) {
    for (const Dimension axis : {dim_c, dim_h, dim_w}) {
        Net net;
        const auto x = net.input({2, 5, 7, 9});
        Plain truth(x.plain.shape), sums(x.plain.shape);
        const auto each = [&](int n, int c, int h, int w, auto&& visit) {
            for (int i = 0; i < x.plain.shape[size_t(axis)]; ++i)
                visit(x.plain(n, axis == dim_c ? i : c, axis == dim_h ? i : h, axis == dim_w ? i : w));
        };
        truth.fill([&](int n, int c, int h, int w) {
            double sum = 0;
            each(n, c, h, w, [&](float v) { sum += std::exp(40.0 * v); });
            return std::exp(40.0 * x.plain(n, c, h, w)) / sum;
        });
        const std::vector<float> factor(5, 40);                     // far apart, so that a missing maximum would show
        net.b.output(net.b.softmax(net.b.scale(x.tensor, factor), axis));
        OpenNet opened(net.b.finish(Backend::cpu));
        expect_near(opened.run(net.inputs), truth, "axis " + std::to_string(axis));
    }
}

TEST(Nets, ResizeHitsTheSamplesItShould) {
    for (const Samples samples : {Samples::plain, Samples::in_the_middle, Samples::at_corners}) {
        Net net;
        const auto x = net.input({1, 3, 5, 7});
        const auto along = [&](int i, int in, int out) {
            return samples == Samples::in_the_middle
                       ? (i + 0.5) * in / out - 0.5
                       : i * (samples == Samples::plain ? double(in) / out : double(in - 1) / (out - 1));
        };
        const auto result = net.made(net.b.resize_bilinear(x.tensor, {11, 18}, samples), [&](int n, int c, int h, int w) {
            const double y = along(h, 5, 11), z = along(w, 7, 18), top = std::floor(y), left = std::floor(z);
            const auto at = [&](double i, double j) {
                return double(x.plain(n, c, int(std::clamp(i, 0.0, 4.0)), int(std::clamp(j, 0.0, 6.0))));
            };
            const double a = at(top, left) + (z - left) * (at(top, left + 1) - at(top, left));
            const double b = at(top + 1, left) + (z - left) * (at(top + 1, left + 1) - at(top + 1, left));
            return a + (y - top) * (b - a);
        });
        net.b.output(result.tensor);
        OpenNet opened(net.b.finish(Backend::cpu));
        expect_near(opened.run(net.inputs), result.plain, "samples " + std::to_string(int(samples)));
    }
}

TEST(Nets, PadsMayBeLeftToTheLayer) {
    const std::vector<float> w = whole_numbers(2 * 2 * 9, 1), x = whole_numbers(2 * 6 * 7, 2);
    const auto run = [&](const ConvOptions& conv, const PoolOptions& pool, const DeconvOptions& deconv) {
        NetBuilder b;
        const auto y = b.deconv(b.pool(b.conv(b.input({1, 2, 6, 7}), conv, w), pool), deconv, w);
        EXPECT_EQ(b.shape(y), (Shape{1, 2, 4, 4}));
        b.output(y);
        return OpenNet(b.finish(Backend::cpu)).run({x});
    };
    // An odd pad goes to the end: 6 rows and 7 columns become 3 and 4, then 2 and 2, and 4 and 4 again.
    EXPECT_EQ(run({.kernel = 3, .stride = 2, .pad = 9, .pad_mode = PadMode::same},
                  {.kind = PoolKind::average, .window = 2, .stride = 2, .pad_mode = PadMode::same},
                  {.kernel = 3, .stride = 2, .pad_mode = PadMode::same}),
              run({.kernel = 3, .stride = 2, .pad = {0, 1, 1, 1}},
                  {.kind = PoolKind::average, .window = 2, .stride = 2, .pad = {0, 0, 1, 0}},
                  {.kernel = 3, .stride = 2, .pad = {0, 0, 1, 1}}));
    NetBuilder b;
    EXPECT_EQ(b.shape(b.conv(b.input({1, 2, 6, 7}), {.kernel = 3, .pad = 9, .pad_mode = PadMode::valid}, w)),
              (Shape{1, 2, 4, 5}));
}

TEST(Nets, PoolingRoundsAsTold) {
    struct Rounding {
        int size;
        PoolOptions options;
        int outputs;
    };
    const Rounding roundings[] = {
        {7, {.window = 2, .stride = 2}, 3},
        {7, {.window = 2, .stride = 2, .rounding = PoolRounding::up}, 4},
        {5, {.window = 2, .stride = 2, .pad = 1, .rounding = PoolRounding::up}, 4},
        {5, {.window = 2, .stride = 2, .pad = 1, .rounding = PoolRounding::up_inside}, 3},   // a fourth began in the pad
        {7, {.window = 3, .stride = 2, .pad = 1, .rounding = PoolRounding::up_inside}, 4},
    };
    for (const Rounding& r : roundings) {
        NetBuilder b;
        EXPECT_EQ(b.shape(b.pool(b.input({1, 1, r.size, r.size}), r.options)), (Shape{1, 1, r.outputs, r.outputs}))
            << &r - roundings;
    }
}

TEST(Nets, ResizeTakesItsSizeFromARatioOrATensor) {
    NetBuilder b;
    const auto x = b.input({1, 2, 6, 7}), other = b.input({1, 2, 9, 5});
    const auto resize = [&](std::initializer_list<NetBuilder::Tensor> inputs) {
        return b.shape(b.add_layer(*op_resize_bilinear.type, {inputs.begin(), inputs.size()}, {}, 1, [](void* layer) {
            const float input_over_output[] = {0.5f, 0.7f};
            std::memcpy(static_cast<std::byte*>(layer) + 49, input_over_output, sizeof input_over_output);
        })[0]);
    };
    EXPECT_EQ(resize({x}), (Shape{1, 2, 12, 10}));
    EXPECT_EQ(resize({x, other}), (Shape{1, 2, 9, 5}));
}

TEST(Nets, WeightsMayComeFromTheNet) {
    NetBuilder b;
    Plain x({1, 4, 7, 9});
    x.data = whole_numbers(x.data.size(), 1);
    const std::vector<float> w = whole_numbers(6 * 2 * 9, 2), bias = whole_numbers(6, 3), slopes = {2, 2, 2, 2, 2, 2};
    const ConvOptions conv = {.kernel = 3, .pad = 1, .groups = 2, .act = Act::prelu, .slopes = slopes};
    const DeconvOptions deconv = {.kernel = 3, .stride = 2, .groups = 2, .act = Act::prelu, .slopes = slopes};
    // A deconvolution wants the same weights sorted by group, input, output.
    std::vector<float> by_input;
    for (int group = 0; group < 2; ++group)
        for (int i = 0; i < 2; ++i)
            for (int o = 0; o < 3; ++o)
                by_input.insert(by_input.end(), &w[size_t((group * 3 + o) * 2 + i) * 9],
                                &w[size_t((group * 3 + o) * 2 + i) * 9] + 9);
    const auto image = b.input(x.shape);
    const auto y = b.conv(image, conv, b.input({12, 1, 3, 3}), bias),
               z = b.deconv(image, deconv, b.input({4, 3, 3, 3}), bias);
    b.output(b.concat({b.pool(y, {.whole_plane = true}), b.pool(z, {.whole_plane = true})}));
    OpenNet opened(b.finish(Backend::cpu));
    std::vector<float> largest;
    for (const Plain& truth : {plain_conv(x, b.shape(y), conv, w, bias), plain_deconv(x, b.shape(z), deconv, w, bias)})
        for (int c = 0; c < 6; ++c) {
            const auto plane = truth.data.begin() + c * truth.shape[2] * truth.shape[3];
            largest.push_back(*std::max_element(plane, plane + truth.shape[2] * truth.shape[3]));
        }
    EXPECT_EQ(opened.run({x.data, w, by_input}), largest);
}

TEST(Nets, PoolingTellsWhereTheLargestValueWas) {
    NetBuilder b;
    const auto both = b.pool_with_index(b.input({1, 1, 3, 4}), {.window = 2, .stride = {1, 2}});
    b.output(both[1]);
    b.output(both[0]);
    OpenNet opened(b.finish(Backend::cpu));
    std::vector<float> largest(4);
    Tarn_Net_SetOutputData(opened.net, 1, largest.data());
    EXPECT_EQ(opened.run({{3, 7, 0, 1, 7, 2, 1, 1, -5, -6, -7, -4}}),
              (std::vector<float>{1, 3, 4, 6}));   // the first of equals
    EXPECT_EQ(largest, (std::vector<float>{7, 1, 7, 1}));
}

TEST(Nets, RefuseWhatDoesNotFit) {
    const std::vector<float> one(1, 1), few(4, 1);
    struct Refusal {
        const char* what;
        int status;
        std::function<void(NetBuilder&, NetBuilder::Tensor)> describe;      // on an input of 1 x 4 x 5 x 6
    };
    const Refusal refusals[] = {
        {"an input without rows", tarn_bad_argument,
         [&](auto& b, auto) {
             b.input({1, 4, 0, 6});
         }},
        {"a window larger than its input", tarn_bad_argument,
         [&](auto& b, auto x) { b.conv(x, {.kernel = 7}, std::vector<float>(196)); }},
        {"weights for other channels", tarn_bad_argument,
         [&](auto& b, auto x) { b.conv(x, {.kernel = 3}, std::vector<float>(27)); }},
        {"sums of different planes", 4,
         [&](auto& b, auto x) {
             b.eltwise({x, b.input({1, 4, 5, 7})}, Combine::sum);
         }},
        {"sums of more items than the first has", 4,
         [&](auto& b, auto x) {
             b.eltwise({x, b.input({2, 4, 5, 6})}, Combine::sum);
         }},
        {"a sum of one", tarn_bad_argument, [&](auto& b, auto x) { b.eltwise({x}, Combine::sum); }},
        {"blocks that don't divide the channels", tarn_bad_argument, [&](auto& b, auto x) { b.depth_to_space(x, 3); }},
        {"an axis too many", tarn_bad_argument, [&](auto& b, auto x) { b.softmax(x, Dimension(5)); }},
        {"nothing left of the output", tarn_bad_argument,
         [&](auto& b, auto x) { b.deconv(x, {.kernel = 1, .pad = 3}, few); }},
        {"pads beyond all numbers", tarn_bad_argument,
         [&](auto& b, auto x) { b.conv(x, {.kernel = 1, .stride = 1 << 30, .pad = INT32_MAX}, few); }},
        {"a window beyond all numbers", tarn_bad_argument,
         [&](auto& b, auto x) {
             const std::vector<float> tall(4 << 16);
             b.deconv(x, {.kernel = {1 << 16, 1}, .dilation = 1 << 16, .pad = {INT32_MAX, 0, 2147418100, 0}}, tall);
         }},
        {"no size", tarn_bad_argument,
         [&](auto& b, auto x) {
             b.resize_bilinear(x, {0, 5});
         }},
    };
    for (const Refusal& refusal : refusals) {
        NetBuilder b;
        const auto x = b.input({1, 4, 5, 6});
        try {
            refusal.describe(b, x);
            ADD_FAILURE() << refusal.what;
        } catch (const Fault& fault) {
            EXPECT_EQ(fault.status, refusal.status) << refusal.what;
        }
        b.output(x);                                                // and the rest of the net goes on without it
        EXPECT_EQ(OpenNet(b.finish(Backend::cpu)).status, 0) << refusal.what;
    }
    // What only shows when the net runs.
    const Refusal late[] = {
        {"a stride that hides that the window is too large", tarn_bad_argument,
         [&](auto& b, auto x) { b.output(b.conv(x, {.kernel = 7, .stride = 9}, std::vector<float>(196))); }},
        {"groups that don't divide the channels", tarn_bad_argument,
         [&](auto& b, auto x) { b.output(b.shuffle_channel(x, 3)); }},
        {"an output of one row", tarn_bad_argument,
         [&](auto& b, auto x) {
             b.output(b.resize_bilinear(x, {1, 5}));
         }},
        {"planes of different sizes", tarn_bad_argument,
         [&](auto& b, auto x) {
             b.output(b.concat({x, b.input({1, 4, 5, 7})}));
         }},
        {"largest values of different planes", tarn_bad_argument,
         [&](auto& b, auto x) {
             b.output(b.eltwise({x, b.input({1, 4, 5, 7})}, Combine::max));
         }},
        {"joining items", tarn_unsupported,
         [&](auto& b, auto x) {
             b.output(b.concat({x, x}, dim_n));
         }},
    };
    for (const Refusal& refusal : late) {
        NetBuilder b;
        refusal.describe(b, b.input({1, 4, 5, 6}));
        OpenNet opened(b.finish(Backend::cpu));
        opened.run({std::vector<float>(200), std::vector<float>(200)});
        EXPECT_EQ(opened.status, refusal.status) << refusal.what;
    }
    // A pooling window may be too large: it is clipped.
    NetBuilder b;
    b.output(b.pool(b.input({1, 1, 2, 2}), {.window = 3, .stride = 2}));
    OpenNet clipped(b.finish(Backend::cpu));
    EXPECT_EQ(clipped.run({{1, 4, 3, 2}}), std::vector<float>{4});

    NetBuilder halves(DataType::f16);
    halves.output(halves.scale(halves.input({1, 1, 4, 4}), one));
    OpenNet opened(halves.finish(Backend::cpu));
    opened.run({std::vector<float>(16)});
    EXPECT_EQ(opened.status, tarn_unsupported);
}
