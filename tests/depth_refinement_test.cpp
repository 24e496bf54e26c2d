// The last stage of a depth map: hole filling, the solver's weights, and the whole refinement on a made map.
#include "depth/refinement.h"

#include <gtest/gtest.h>

namespace {

// The spatial step of 24 cuts this 48 by 24 picture into two cells, and its single colour gives
// each of them one vertex, so the solver has just two unknowns. The results are read at columns 12
// and 36, in the middle of the cells.
TEST(Refinement, WeighsDataAgainstSmoothness) {
    // Two cells of one colour: the left one wants 40, the right one 200.
    const TaskPool pool(parallelEngineCreate(nullptr, 2));
    const cv::Mat luma(24, 48, CV_8UC1, cv::Scalar(100)), chroma(12, 24, CV_8UC2, cv::Scalar::all(128));
    const auto solver = bilatSolverCreate(pool.get(), luma, chroma, 24, 6, 6, 32.0f);
    ASSERT_EQ(solver->grid.vertexCount, 2);
    struct Case {
        int leftTrust, rightTrust, left, right;
    };
    // With equal trust the results stay symmetric about the mean of 120: 108 and 132 are 24 apart
    // instead of 160, and a quarter of the trust leaves a gap of 6. With a trust of 1 against
    // 16384 the right cell has hardly any say and ends at the left one's 40.
    for (const Case& c : {Case{16384, 16384, 108, 132}, Case{4096, 4096, 117, 123}, Case{16384, 1, 40, 40}}) {
        cv::Mat disparity(luma.size(), CV_8UC1, cv::Scalar(200)),
            confidence(luma.size(), CV_32SC1, cv::Scalar(c.rightTrust));
        disparity.colRange(0, 24).setTo(40);
        confidence.colRange(0, 24).setTo(c.leftTrust);
        ASSERT_EQ(bilatRefine(pool.get(), solver.get(), confidence, &disparity), 0u);
        EXPECT_EQ(disparity.at<uint8_t>(12, 12), c.left) << c.leftTrust;
        EXPECT_EQ(disparity.at<uint8_t>(12, 36), c.right) << c.rightTrust;
    }
}

TEST(Refinement, AdaptsTheChromaStepToTheNumberOfVertices) {
    const TaskPool pool(parallelEngineCreate(nullptr, 2));
    // A fixed seed keeps the random chroma, and with it the vertex counts, the same from run to
    // run.
    cv::theRNG().state = 1;
    struct Case {
        int side;  // of a picture with as many vertices as the case needs
        ParallelEngine* pool;
        int step;
    };
    // Each grid under test asks for a chroma step of 6. At 480 that makes 20 by 20 spatial cells
    // with about 10 by 10 chroma bins, some 40000 vertices; 960 has four times as many cells, and
    // its grid must match one built with step 8. Without a pool the 480 picture must match step 4.
    for (const Case& c :
         {Case{480, pool.get(), 6}, Case{960, pool.get(), 8}, Case{1080, pool.get(), 10}, Case{480, nullptr, 4}}) {
        const cv::Mat luma(c.side, c.side, CV_8UC1, cv::Scalar(100));
        cv::Mat chroma(c.side / 2, c.side / 2, CV_8UC2);
        cv::randu(chroma, 0, 60);
        BilateralGrid grid, expected;
        bilatBuildGrid(&grid, c.pool, luma, chroma, 24, 6, 6);
        bilatBuildGrid(&expected, pool.get(), luma, chroma, 24, 6, c.step);
        ASSERT_LT(expected.vertexCount, 100000);
        EXPECT_EQ(grid.vertexCount, expected.vertexCount) << c.side;
    }
}

// The rule as it is told: an area of zeros takes the largest value that it touches.
cv::Mat fillByHand(const cv::Mat& map, int hi) {
    cv::Mat out = map.clone(), seen = cv::Mat::zeros(map.size(), CV_8UC1);
    for (int y0 = 0; y0 < map.rows; ++y0)
        for (int x0 = 0; x0 < map.cols; ++x0) {
            if (map.at<uint8_t>(y0, x0) || seen.at<uint8_t>(y0, x0)) continue;
            std::vector<cv::Point> area = {{x0, y0}};
            seen.at<uint8_t>(y0, x0) = 1;
            int most = 0;
            // The area is its own queue: it grows while it is walked, so the loop goes by index,
            // as push_back may move the elements.
            for (size_t i = 0; i < area.size(); ++i)
                for (cv::Point step : {cv::Point(0, 1), cv::Point(0, -1), cv::Point(1, 0), cv::Point(-1, 0)}) {
                    const cv::Point p = area[i] + step;
                    if (!cv::Rect({}, map.size()).contains(p)) continue;
                    most = std::max<int>(most, map.at<uint8_t>(p));
                    if (map.at<uint8_t>(p) || seen.at<uint8_t>(p)) continue;
                    seen.at<uint8_t>(p) = 1;
                    area.push_back(p);
                }
            // An area that touches no known pixel must be the whole map, and only then does hi
            // come in.
            for (cv::Point p : area) out.at<uint8_t>(p) = static_cast<uint8_t>(most ? most : hi);
        }
    return out;
}

TEST(Refinement, FillsHolesFromTheirFarthestNeighbour) {
    cv::theRNG().state = 9;
    for (int zeros : {100, 150, 200, 256}) {  // of 256 pixels; 256: nothing is known
        cv::Mat map(60, 70, CV_8UC1), noise(60, 70, CV_8UC1);
        cv::randu(map, 1, 256);
        cv::randu(noise, 0, 256);
        // The map starts at 1, so zeros come from the noise alone: about 39 percent of the pixels
        // for 100, and the whole map for 256.
        map.setTo(0, noise < zeros);
        cv::Mat whole = map.clone(), parts = map.clone();
        bilatFillHoles(&whole, 77, 0, 60);
        EXPECT_EQ(cv::norm(whole, fillByHand(map, 77), cv::NORM_INF), 0) << zeros;

        // Each call must treat its rows as a picture of their own. A hole across row 20 is filled
        // on either side from its own part, so the expected map is joined from two separate fills.
        bilatFillHoles(&parts, 77, 0, 20);
        bilatFillHoles(&parts, 77, 20, 60);
        cv::Mat expected = fillByHand(map.rowRange(0, 20), 77);
        expected.push_back(fillByHand(map.rowRange(20, 60), 77));
        EXPECT_EQ(cv::norm(parts, expected, cv::NORM_INF), 0) << zeros;
    }
}

TEST(Refinement, MovesEdgesOntoThoseOfThePicture) {
    const TaskPool pool(parallelEngineCreate(nullptr, 4));
    const cv::Rect thing(96, 60, 120, 100);
    cv::Mat luma(240, 320, CV_8UC1, cv::Scalar(60)), chroma(120, 160, CV_8UC2, cv::Scalar::all(128));
    luma(thing).setTo(180);
    cv::Mat disparity(luma.size(), CV_8UC1, cv::Scalar(200)), confidence(luma.size(), CV_32SC1, cv::Scalar(16384));
    disparity(thing + cv::Point(7, 0)).setTo(50);  // the matcher was off by seven pixels, and knew it
    // Trust is taken from columns 87 to 106 and 207 to 226. Each band holds both the picture's
    // edge (96, 216) and the displaced one (103, 223), which leaves the place of the step to the
    // picture.
    for (int x : {95, 215}) {
        confidence(cv::Rect(x - 8, 40, 20, 140)).setTo(0);
        // These holes, three columns wide, cross row 110, where the result is read.
        disparity(cv::Rect(x + 3, 70, 3, 60)).setTo(0);
    }
    dispZeroToOne(&confidence);

    BilateralSolverTask task;
    const cv::Mat noMask;
    // The task gets addresses only, so the mats have to outlive its run.
    task.guideY = &luma, task.guideUV = &chroma, task.subjectMask = &noMask;
    bilatSolverTask(&task);
    EXPECT_EQ(task.status, unsigned(QVX_BAD_ARGUMENT));  // without a pool
    task.pool = pool.get();
    // The same task runs again, so the error of the first run is cleared before the second is
    // judged.
    task.status = QVX_OK;
    bilatSolverTask(&task);
    ASSERT_EQ(task.status, 0u);
    ASSERT_EQ(dispRefine(pool.get(), task.solver.get(), confidence, &disparity), 0u);
    for (int x = 20; x < 300; ++x)
        EXPECT_NEAR(disparity.at<uint8_t>(110, x), thing.contains({x, 110}) ? 50 : 200, 6) << x;
    EXPECT_EQ(dispRefine(pool.get(), nullptr, confidence, &disparity), 0u) << "smoothed alone";
}

}  // namespace
