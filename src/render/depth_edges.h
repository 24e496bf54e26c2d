// Where the depth jumps: the edge detector over a disparity map.
#pragma once

#include <opencv2/core.hpp>

#include "platform/task_pool.h"

// Canny with |dx| + |dy| of 3 x 3 Sobel gradients as the strength: dst is 255 on an edge, 0 elsewhere. An edge is a
// ridge above low that touches one above high. With a pool, edges don't connect across the borders of four bands of
// rows. squared: the strength is dx * dx + dy * dy instead, and is compared with the squared thresholds.
void bokehEdgeDetectBands(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst, int low, int high,
                          bool squared = false);
