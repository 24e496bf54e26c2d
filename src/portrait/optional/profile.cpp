// The profile stage, at the size of the hint image and upright.
#include "portrait/optional/profile.h"

#include <algorithm>
#include <cmath>

#include "portrait/mask_resize.h"
#include "portrait/optional/blobs.h"
#include "portrait/optional/mask_arithmetic.h"
#include "portrait/optional/mask_tools.h"
#include "portrait/stage.h"

namespace {

// Calls body(pixel, x, y) for every pixel of a gray image.
template <class Body>
void forPixels(ImageDesc& image, Body&& body) {
    // Rows start pitch bytes apart, so padding at their ends is skipped. body gets the pixel by
    // reference and may write it in place.
    for (int32_t y = 0; y < image.height; ++y)
        for (int32_t x = 0; x < image.width; ++x) body(image.plane[0][int64_t(y) * image.pitch[0] + x], x, y);
}
uint8_t at(const ImageDesc& image, int32_t x, int32_t y) { return image.plane[0][int64_t(y) * image.pitch[0] + x]; }

// The level that a share of the samples does not exceed, plus 1; 0 for a share of nothing.
int levelOf(const uint32_t (&histogram)[256], uint32_t total, float share) {
    // The share is rounded to whole samples. With 10 samples and a share of 0.2, 2 are wanted; if
    // one lies at level 30 and five at level 40, the sum gets there at 40 and the answer is 41.
    const uint32_t wanted = uint32_t(float(total) * share + 0.5f);
    uint32_t sum = 0;
    for (int i = 0; wanted > 0 && i < 256; ++i)
        if ((sum += histogram[i]) >= wanted) return i + 1;
    return 0;
}

}  // namespace

uint32_t pmaskRefineByProfile(MHandle memory, ParallelEngine* pool, uint32_t orientationCode, const ImageDesc* netMask,
                              const ImageDesc* mask, const ImageDesc* premask, ImageDesc* out) {
    for (const ImageDesc* image : {netMask, mask, premask, static_cast<const ImageDesc*>(out)})
        if (!image || !image->plane[0]) return QVX_BAD_ARGUMENT;
    if (mask->width != out->width || mask->height != out->height) return QVX_BAD_ARGUMENT;
    return steps([&] {
        uint32_t seen = 0;
        for (int32_t y = 0; y < netMask->height; ++y)
            for (int32_t x = 0; x < netMask->width; ++x) seen += at(*netMask, x, y) > 128;

        // Codes 2 and 3 swap the sides, so the upright images take the hint's height as their
        // width.
        const bool turned = orientationCode == 2 || orientationCode == 3;
        const int32_t w = turned ? premask->height : premask->width, h = turned ? premask->width : premask->height;
        const float least = float(std::min(w, h));
        const auto radius = [&](float share, int32_t atLeast) { return std::max(int32_t(share * least), atLeast); };
        ScratchMask flat(memory, premask->width, premask->height);  // in the capture's own orientation
        ScratchMask subject(memory, w, h), hint(memory, w, h), gain(memory, w, h), blurred(memory, w, h);
        check(pmaskResizeImage(memory, pool, mask, &flat.desc));
        check(pmaskRotateImageDesc(memory, &flat.desc, &subject.desc, orientationCode, 0));
        check(pmaskRotateImageDesc(memory, premask, &hint.desc, orientationCode, 0));
        const auto blurInto = [&](ScratchMask& from, int32_t r) {
            check(pmaskBoxFilter(memory, pool, &from.desc, &blurred.desc, r));
        };

        // One subject pixel (below 128) in the row at 95% of the height ends the stage with QVX_OK
        // and out unwritten. pmaskRefine passes one image as mask and out, so it keeps the mask it
        // had.
        const int32_t low = int32_t(0.95f * float(h));
        for (int32_t x = 0; x < w; ++x)
            if (at(subject.desc, x, low) < 128) return;

        // Up to which level the hint allows it: that of the background next to the subject.
        blurInto(subject, radius(0.05f, 3));
        // Samples the hint at clear background, 241 or more, whose blurred level fell to 239 or
        // less. That takes darker pixels, those of the subject, within the blur radius.
        uint32_t histogram[256] = {}, total = 0;
        forPixels(subject.desc, [&](uint8_t v, int32_t x, int32_t y) {
            if (v < 241 || at(blurred.desc, x, y) > 239) return;
            ++histogram[at(hint.desc, x, y)];
            ++total;
        });
        // bright can't be below dark, as it reads the larger share of the same histogram. With
        // dark 41 and bright 61, a hint of 51 gives a gain of 127. The division below is reached
        // only for dark < v <= bright, so it doesn't meet zero. Without samples both are 0, and
        // only hint level 0 gains.
        const int dark = levelOf(histogram, total, 0.2f), bright = levelOf(histogram, total, 0.5f);
        forPixels(gain.desc, [&](uint8_t& g, int32_t x, int32_t y) {
            const int v = at(hint.desc, x, y);
            if (at(subject.desc, x, y) == 0 || v > bright)
                g = 0;
            else if (v <= dark)
                g = 255;
            else
                g = uint8_t(255 - int(float(v - dark) * 255 / float(bright - dark) + 0.5f));
        });

        // Only what holds together counts, and only large pieces of it.
        blurInto(gain, std::max(int32_t(0.03f * least + 0.5f), 3));
        // A pixel keeps its gain where the neighbourhood averages 128 or more and loses it below
        // 64. Between these it is scaled: an average of 96 turns 200 into 100.
        forPixels(gain.desc, [&](uint8_t& g, int32_t x, int32_t y) {
            const int b = at(blurred.desc, x, y);
            if (b < 128) g = b < 64 ? 0 : uint8_t((b - 64) * g >> 6);
        });
        check(pmaskRemoveSmallRegions(memory, gain.desc.plane[0], w, h, gain.desc.pitch[0], -1,
                                      int32_t(0.1f * float(w) * float(h) + 0.5f), 4));
        blurInto(gain, radius(0.01f, 3));
        // Pixels of the subject and of its soft rim that lie close to a remaining piece get full
        // gain, which closes the seam between the growth and the subject.
        forPixels(gain.desc, [&](uint8_t& g, int32_t x, int32_t y) {
            if (at(blurred.desc, x, y) != 0 && at(subject.desc, x, y) != 255) g = 255;
        });

        // Near the subject, which is widened by its own size.
        const float share = float(seen) / float(netMask->width) / float(netMask->height);
        const int32_t widen = std::max(int32_t(0.05f * least * std::sqrt(share)), 1);
        ImageDesc& near = hint.desc;  // the hint has done its work
        check(pmaskBoxFilter(memory, pool, &subject.desc, &near, 2 * widen));
        pmaskBinarize(&near, 250);
        check(pmaskBlurXY(memory, pool, &near, widen, widen, 0));
        // From here gain has the sense of the mask: 255 changes nothing, lower levels make
        // subject. A gain of 200 becomes 40 where near is 40, and 255 where near is 255.
        forPixels(gain.desc,
                  [&](uint8_t& g, int32_t x, int32_t y) { g = g != 0 && g > at(near, x, y) ? at(near, x, y) : 255; });
        check(pmaskBoxFilter(memory, pool, &gain.desc, &gain.desc, radius(0.005f, 3)));

        // Nothing in the upper third of the subject, all of it below the middle one.
        FaceRect box;
        pmaskGetMaskBounds(&subject.desc, &box);
        const int32_t third = (box.bottom - box.top) / 3, twoThirds = 2 * (box.bottom - box.top) / 3;
        forPixels(gain.desc, [&](uint8_t& g, int32_t, int32_t y) {
            if (g == 255) return;
            // With a box 300 high, the row 150 below its top has k = 50 and ramp 128, so a g of 0
            // becomes 127. Testing k >= length first keeps a length of 0 out of the division.
            const int32_t k = y - box.top - third, length = twoThirds - third;
            const int ramp = k < 0 ? 0 : k >= length ? 255 : int(float(k) * 255 / float(length) + 0.5f);
            g = uint8_t(255 - ((255 + ramp * (255 - g)) >> 8));
        });

        check(pmaskRotateImageDesc(memory, &gain.desc, &flat.desc, orientationCode, 1));
        ScratchMask full(memory, out->width, out->height);
        check(pmaskResizeImage(memory, pool, &flat.desc, &full.desc));
        // The smaller level wins, so this can add to the subject but not take from it.
        check(pmaskMinImages(pool, mask, &full.desc, out, 0));
    });
}
