/*
 * Splits a Bayer image into four planes stacked on top of each other, checks the first and last
 * sample of each, and joins them again. The numbers written into the image tell its positions
 * apart, and the extra columns in room put a gap behind every row.
 */
#include "common/bayer_planes.h"

#include <gtest/gtest.h>

#include "support/rows.h"

TEST(BayerPlanes, EachSiteHasItsPlaneAndComesBackToItsPlace) {
    const ShuffledRows shuffled;
    for (const cv::Size size : {cv::Size(2, 2), cv::Size(70, 6), cv::Size(33, 9)}) {
        cv::Mat1w room(size.height, size.width + 5), raw = room.colRange(0, size.width), back(size, uint16_t(9999));
        for (int y = 0; y < raw.rows; ++y)
            for (int x = 0; x < raw.cols; ++x) raw(y, x) = uint16_t(100 * y + x);
        cv::Mat1w planes(size.height / 2 * 4, size.width / 2);
        split_bayer(raw, planes);
        for (int site = 0; site < 4; ++site) {
            const Out16 plane = plane_of(Out16(planes), site);
            EXPECT_EQ(plane(0, 0), 100 * row_of(site) + column_of(site)) << size;
            EXPECT_EQ(plane(plane.rows - 1, plane.cols - 1),
                      raw(2 * plane.rows - 2 + row_of(site), 2 * plane.cols - 2 + column_of(site)));
        }
        join_bayer(planes, back);
        const cv::Rect cells(0, 0, size.width & ~1, size.height & ~1);
        EXPECT_EQ(cv::norm(back(cells), raw(cells), cv::NORM_INF), 0) << size;
        // Of 33 x 9 samples, 32 x 8 form whole cells, so 41 must keep 9999, a level that raw never
        // reaches.
        EXPECT_EQ(cv::countNonZero(back == 9999), size.area() - cells.area()) << size;   // the rest isn't written
    }
}
