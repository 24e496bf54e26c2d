// Guided filters: smooth a picture along the edges of another one. Within each window the result is a linear function
// of the guide's channels, fitted to the source.
#pragma once

#include "tv/mat.h"
#include "tv/memory.h"

namespace tv {

class EdgeAwareFilter {
public:
    virtual ~EdgeAwareFilter() = default;
    // Sources of 8-bit channels, each filtered on its own. dst becomes such a matrix; it may be src. dDepth is not
    // used.
    virtual void filter(const Mat& src, Mat& dst, int dDepth) = 0;
    // Lets go of the guide; the filter can only be destroyed then.
    virtual void clear() = 0;
};

// The guide is 8-bit. One channel or the first three are used; two are accepted here but fail when filtering. Its
// memory stays as it is while the filter lives. eps: what counts as flat, in squared levels.
Ptr<EdgeAwareFilter> createGuidedFilter(const Mat& guide, int radius, double eps);
// Fits on guide and source reduced by scale, of which the radius is a multiple.
Ptr<EdgeAwareFilter> createFastGuidedFilter(const Mat& guide, int radius, int scale, double eps);
// Enlarges sources of the small guide's size; dst has the guide's size already. scale only divides the radius.
Ptr<EdgeAwareFilter> createEnlargingFilter(const Mat& guide, const Mat& lowGuide, int radius, int scale, double eps);

}  // namespace tv
