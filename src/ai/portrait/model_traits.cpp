/*
 * Looks up what sets one model id apart: its builder, its rules for mask and guide, its way of
 * resizing and its trimap. The data is a constant table whose rows join ids with the same traits,
 * and a lookup walks it until an id or a range fits. What a row leaves out keeps the default of
 * ModelTraits, so the last row, with nothing in it, just marks its ids as known.
 */
#include "ai/portrait/model_traits.h"

#include <initializer_list>

namespace {
// One id, or all from the first to the last.
struct Ids {
    // Not explicit, so that a bare number can stand in a row's list.
    constexpr Ids(int32_t id) : first(id), last(id) {}
    constexpr Ids(int32_t first, int32_t last) : first(first), last(last) {}
    int32_t first, last;
};

// The depth of the braces tells lists from ranges: {{3, 1003}, …} has the two ids 3 and 1003,
// while the inner pair {8000, 8002} is the range 8000, 8001, 8002.
struct Row {
    std::initializer_list<Ids> ids;
    ModelTraits traits;
};

using enum ModelKind;

// Every id stands in one row.
constexpr Row models[] = {
    {{23}, {.builder = QSEG_BuildModel23}},
    {{97}, {.builder = QSEG_BuildModel97}},
    {{5070}, {.builder = QSEG_BuildModel5070}},

    {{3, 1003}, {.guide = {recurrent, GuideRule::half_where_second_wins}}},
    {{44}, {.guide = {recurrent, GuideRule::stretched_channel_1}}},
    {{957}, {.guide = {recurrent_guided, GuideRule::half_where_second_wins}}},
    {{2006}, {.mask = MaskRule::all_but_channel_1, .guide = {recurrent_guided, GuideRule::stretched_channel_0}}},
    {{5057, {8000, 8002}, 8011, 8012, 8102, 8201, 8304},
     {.mask = MaskRule::all_but_channel_1, .guide = {recurrent, GuideRule::stretched_channel_0}}},
    {{8003, 8100, 8101, 8200, 8202, {8300, 8302}}, {.mask = MaskRule::all_but_channel_1}},
    {{8007, 8008}, {.mask = MaskRule::sigmoid, .guide = {recurrent, GuideRule::sigmoid}}},
    {{8204, 8205}, {.mask = MaskRule::sigmoid}},
    {{8303}, {.mask = MaskRule::sigmoid, .resizes_by_area = true}},
    {{76, 93, 103, 104, 8203}, {.mask = MaskRule::winners}},

    {{102, 1054}, {.trimap = {245, 30, 4, 4}, .keeps_its_trimap = true}},
    {{105}, {.trimap = {250, 30, 5, 5}}},
    {{7994}, {.trimap = {250, 30, 5, 4}}},
    {{8005, 8006},
     {.guide = {two_stage_recurrent, GuideRule::stretched_channel_0}, .resizes_by_area = true,
      .trimap = {210, 30, 5, 8}, .keeps_its_trimap = true, .person_channel = 0, .picture_before_trimap = true}},

    {{55, 60, 74, 853, 1038, 1041, 1042, 1045, 1048, 5007, 5008, {5015, 5018}, {5025, 5034}, {5037, 5049}, {5053, 5056},
      5058, {5062, 5064}, 5068, 5069, 5071, 5072, 5075, 5087, 7996, 7997},
     {.resizes_by_area = true}},

    {{5, 9, 12, 21, 22, 28, 31, 35, 38, 39, {41, 43}, {45, 51}, 53, 54, {56, 59}, {61, 73}, 75, {77, 92}, {94, 96},
      {98, 101}, {106, 112}, {850, 852}, {854, 857}, 951, 955, 956, 958, 959, 1002, 1007, 1013, 1019, {1029, 1033},
      {1035, 1037}, 1039, 1040, 1043, 1044, 1046, 1047, {1049, 1053}, 1055, 1056, 2001, {2003, 2005}, {2007, 2014},
      3000, {5000, 5006}, {5009, 5011}, 5013, 5014, {5019, 5024}, 5035, 5036, 5051, 5052, {5059, 5061}, {5065, 5067},
      5073, 5074, {5076, 5083}, 5085, 5086, 5089, {5091, 5094}, {5500, 5504}, {6500, 6502}, 7000, 7001, 7993, 7995,
      7998, 7999, 8004, 8009, 8010, {8103, 8107}, 9000},
     {}},
};
}

const ModelTraits* model_traits(int32_t id) {
    // By reference, since the result points into the row; a copy would be gone on return.
    for (const Row& row : models)
        for (const Ids ids : row.ids)
            if (ids.first <= id && id <= ids.last) return &row.traits;
    // 8108, just after the range 8103 … 8107, ends here. A known id without a network differs: it
    // gets traits, whose builder gives null.
    return nullptr;
}
