// One point of the scene in both views, as self-rectification handles it.
#pragma once

// Pixels of the rectified images: (x1, y1) in the main view, (x2, y2) in the second one.
struct KxPointMatch {
    float x1, y1, x2, y2;
    float spare;  // 0
};
