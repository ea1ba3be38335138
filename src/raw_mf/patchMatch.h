// Finds how far each cell of the reference has moved in the other frames of a fusion, and leaves that in its `fields`.
// Every shift keeps its cell inside the image.
//
//     MF_Impl::Matcher(fusion).calc();          // after Luminary
#pragma once
#include "raw_mf/mf_impl.h"

template <class Rules> class TileMatcher;

class MF_Impl::Matcher {
public:
    explicit Matcher(MF_Impl& owner);
    ~Matcher();

    // All frames, side by side. Each begins its scans in the direction with which the one before it ends.
    void calc() const;
    // Some frames, each as if it were the first.
    void operator()(const cv::Range& frames) const;

private:
    struct Rules;
    void match_frame(int frame, int direction) const;

    MF_Impl& owner_;
    std::unique_ptr<const TileMatcher<Rules>> tiles_;
};
