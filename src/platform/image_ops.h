// Image work that every station of a photograph uses: resizing, turning, filtering, filling and colour
// conversion of 8-bit planes.
//
// Widths count elements (a pixel, or a chroma pair), pitches bytes. Source and destination are different
// memory, and only the pixels of a destination are written, never its row padding. A null pool does the work
// on the calling thread. `threads` above 1 (callers pass 8) lets it spread over the pool; the result never
// depends on it. Never call these from a task of the same pool.
// Statuses are the QVX_ codes; sizes below 1 write nothing. Scratch memory is the functions' own business.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>
#include <vector>

#include "platform/image_desc.h"
#include "platform/task_pool.h"

// ---- Turning -------------------------------------------------------------------------------------------

// Clockwise turns by 90, 180 or 270 degrees of one-byte elements, chroma pairs and three-byte pixels; 3 for
// another angle. imgRotateBands also takes 0, which copies. The destination has the turned size.
uint32_t imgRotatePlaneBands(ParallelEngine* pool, int32_t threads, int32_t angle, const uint8_t* src, int32_t srcPitch,
                             int32_t srcWidth, int32_t srcHeight, uint8_t* dst, int32_t dstPitch, int32_t dstWidth,
                             int32_t dstHeight);
uint32_t imgRotatePairsBands(ParallelEngine* pool, int32_t threads, int32_t angle, const uint8_t* src, int32_t srcPitch,
                             int32_t srcWidth, int32_t srcHeight, uint8_t* dst, int32_t dstPitch, int32_t dstWidth,
                             int32_t dstHeight);
uint32_t imgRotateBands(ParallelEngine* pool, int32_t threads, int32_t angle, const uint8_t* src, int32_t srcPitch,
                        int32_t srcWidth, int32_t srcHeight, uint8_t* dst, int32_t dstPitch, int32_t dstWidth,
                        int32_t dstHeight);

// One plane on the calling thread. Another angle, or a null pointer, writes nothing.
void mcvRotate(uint32_t angle, const uint8_t* src, int32_t srcPitch, int32_t srcWidth, int32_t srcHeight, uint8_t* dst,
               int32_t dstPitch, int32_t dstWidth, int32_t dstHeight);

// Exchanges the two bytes of every chroma pair in place: NV12 order to NV21 order and back.
uint32_t imgSwapChromaBands(ParallelEngine* pool, int32_t threads, cv::Mat* plane);

// ---- Resizing ------------------------------------------------------------------------------------------

// Source positions for one pair of sizes: build once, then resize any number of planes of these sizes.
struct ResizeTables {
    std::vector<int32_t> table;  // empty until built
    uint32_t channels = 0;       // interleaved bytes an element: 1 or 2
};

// 0; with no table left 2 for a size below 1, 3 for a source side above 65536, 4 without memory.
uint32_t imgBuildResizeTables(int32_t srcWidth, int32_t srcHeight, uint32_t channels, int32_t dstWidth,
                              int32_t dstHeight, ResizeTables* t);

// Bilinear. The sizes are the two headers', and must be those of the tables. 2 without tables, 3 for more
// than two channels.
uint32_t imgResizeBilinearBands(ParallelEngine* pool, int32_t threads, const cv::Mat* src, cv::Mat* dst,
                                const ResizeTables* t);

// Bilinear with results rounded down: not the same bytes as imgResizeBilinearBands. Runs on the calling thread.
// The buffer holds at least 10 bytes a destination column. 0; -1 for a null pointer, -2 for a short buffer.
int32_t mcvResizeGray(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth, int32_t srcHeight,
                      int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch);

// Block means. The destination is the source divided by the factor, rounded down.
// 4:1, bytes.
void imgDownscaleQuarterBands(ParallelEngine* pool, int32_t threads, const cv::Mat* src, cv::Mat* dst);
// 4:1, chroma pairs: the mean of the middle 2 x 2 of each block.
void imgDownscaleQuarterAltBands(ParallelEngine* pool, int32_t threads, const cv::Mat* src, cv::Mat* dst);
// 2:1, chroma pairs.
void imgDownscaleHalfBands(ParallelEngine* pool, int32_t threads, const cv::Mat* src, cv::Mat* dst);
// 2:1, bytes.
void imgDownscaleNV21Bands(ParallelEngine* pool, int32_t threads, const uint8_t* src, int32_t srcWidth,
                           int32_t srcHeight, int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                           int32_t dstPitch);

// 2x bilinear enlargement of bytes. Each side of the destination is twice the source's, or one more; the
// extra row or column repeats its neighbour.
void imgByteFilterBands(ParallelEngine* pool, int32_t threads, const uint8_t* src, int32_t srcWidth, int32_t srcHeight,
                        int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch);

// ---- Filters -------------------------------------------------------------------------------------------

// Mean of the (2 * radius + 1) squared window, border pixels repeated. 0 or 4.
uint32_t imgBoxBlurBands(ParallelEngine* pool, const uint8_t* src, int32_t width, int32_t height, int32_t srcPitch,
                         uint8_t* dst, int32_t dstPitch, int32_t radius);

// Largest or smallest value of a window that is cut at the borders. Always 0.
// A: 7 x 7. B: a disc of radius 4. C: 3 x 3. D: 5 x 5.
uint32_t imgMaxFilterBandsA(ParallelEngine* pool, int32_t n, const cv::Mat* src, cv::Mat* dst);
uint32_t imgMinFilterBandsA(ParallelEngine* pool, int32_t n, const cv::Mat* src, cv::Mat* dst);
uint32_t imgMaxFilterBandsB(ParallelEngine* pool, int32_t n, const cv::Mat* src, cv::Mat* dst);
uint32_t imgMinFilterBandsB(ParallelEngine* pool, int32_t n, const cv::Mat* src, cv::Mat* dst);
uint32_t imgMaxFilterBandsC(ParallelEngine* pool, int32_t n, const uint8_t* src, int32_t width, int32_t height,
                            int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch);
uint32_t imgMinFilterBandsC(ParallelEngine* pool, int32_t n, const uint8_t* src, int32_t width, int32_t height,
                            int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch);
uint32_t imgMaxFilterBandsD(ParallelEngine* pool, int32_t n, const cv::Mat* src, cv::Mat* dst);
uint32_t imgMinFilterBandsD(ParallelEngine* pool, int32_t n, const cv::Mat* src, cv::Mat* dst);

// Median of the k x k window, border pixels repeated. 2 for an even k or one below 1, and when k / 2 exceeds
// a side.
uint32_t imgMedianFilter(ParallelEngine* pool, int32_t n, const uint8_t* src, int32_t srcPitch, uint8_t* dst,
                         int32_t dstPitch, int32_t width, int32_t height, int32_t k);
// The same for k = 3.
uint32_t imgWindowFilterBands(ParallelEngine* pool, int32_t n, const uint8_t* src, int32_t srcPitch, uint8_t* dst,
                              int32_t dstPitch, int32_t width, int32_t height);

// ---- Regions and tones (on the calling thread) ---------------------------------------------------------

struct FloodFillRegion {
    uint32_t area;
    int32_t minX, minY, maxX, maxY;  // inclusive
};

// Gives the pixels that are connected to the seed and have its value the new value. connectivity: 8 reaches
// diagonal neighbours, any other value doesn't. region may be null.
// 0; 2 when the seed lies outside or already has the new value.
uint32_t imgFloodFill(uint8_t* image, int32_t width, int32_t height, int32_t pitch, int32_t seedX, int32_t seedY,
                      uint8_t newValue, FloodFillRegion* region, uint8_t connectivity);

// The value range of a map without the perMille (at most 100) lowest and highest of every fourth pixel.
// An empty sample gives low 255 and high 0.
void imgHistPercentileRange(const cv::Mat* map, uint32_t* low, uint32_t* high, int32_t perMille);
// The same without the pixels that are 0.
void imgHistPercentile(const cv::Mat* map, uint32_t* low, uint32_t* high, int32_t perMille);

// A curve that lifts dark tones and reaches 255 at whitePoint; gain 1 and below leaves every tone alone.
void imgLogToneLut(uint8_t lut[256], double gain, double whitePoint);

// ---- Colour --------------------------------------------------------------------------------------------

// Whole images of equal size; ~1 (nothing written) for other formats than the name says or unequal sizes,
// ~0 for a null image.
uint32_t imgCvtBGR24ToYUYVBands(ParallelEngine* pool, int32_t threads, const ImageDesc* src, ImageDesc* dst);
uint32_t imgCvtBGR24ToNV21Bands(ParallelEngine* pool, int32_t threads, const ImageDesc* src, ImageDesc* dst);
uint32_t imgCvtRGB24ToNV21Bands(ParallelEngine* pool, int32_t threads, const ImageDesc* src, ImageDesc* dst);
uint32_t imgCvtNV21ToBGR24Bands(ParallelEngine* pool, int32_t threads, const ImageDesc* src, ImageDesc* dst);
uint32_t imgCvtNV21ToRGB24Bands(ParallelEngine* pool, int32_t threads, const ImageDesc* src, ImageDesc* dst);

// Luma and one V, U pair for every pixel to BGR24.
void imgNV21ToBGR24Q14Bands(ParallelEngine* pool, int32_t threads, const uint8_t* y, int32_t yPitch, const uint8_t* vu,
                            int32_t vuPitch, int32_t width, int32_t height, uint8_t* dst, int32_t dstPitch);
