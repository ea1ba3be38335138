// The nets that the table of operators (nets.cpp) runs on Vulkan, for tests that want one of every kind.
#pragma once
#include <algorithm>

#include "../cases/case.h"

// Calls visit(net, name of its case) for each case, in each type in which Vulkan takes it.
template <class Visit> void each_net_of_the_table(Visit&& visit) {
    using enum TarnDataType;
    for (const Family& family : families)
        for (const Case& c : family.cases())
            for (const DataType type : {f32, f16, u8, i16}) {
                const bool extended = family.every_type_on_vulkan && is_quantised(type) && !c.only_as_listed;
                const auto refuses = [&](const Case::Refusal& refusal) {
                    return refusal.backend == Backend::vulkan && (refusal.type == type || extended);
                };
                if (family.only_on.value_or(Backend::vulkan) != Backend::vulkan) continue;
                if (!(extended || std::ranges::count(c.types, type)) || std::ranges::any_of(c.refusals, refuses))
                    continue;
                Net net(type, false);
                net.also_check(c.describe(net));
                for (const Value& result : net.results) net.b.output(result);
                const auto has_record = [&](const Operator* op) {
                    return (is_quantised(type) ? op->vulkan.quantised : op->vulkan.real) != nullptr;
                };
                if (std::ranges::all_of(net.b.operators(), has_record)) visit(net, c.name);
            }
}
