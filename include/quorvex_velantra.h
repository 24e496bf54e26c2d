/*
 * Background blur for photographs from phones with two rear cameras.
 *
 * Give the library the main and the auxiliary picture of one moment: it works
 * out how far away everything is, and renders the main picture again, sharp at
 * the point you choose and blurred in front of and behind it.
 *
 *     StillContext* camera = NULL;
 *     QVX_BKIM_Init(&camera, QVX_FULL);
 *     QVX_BKIM_SetCameraImageInfo(camera, &sizes);       full camera image sizes
 *     QVX_BKIM_SetCaliData(camera, &calibration);        the module's factory data
 *     QVX_BKIM_SetRefocusEffectMode(camera, QVX_EFFECT_REFOCUS);
 *     QVX_BKIM_CalcDisparityData(camera, &main, &aux, &param);
 *     QVX_BKIM_GetGDepthData(camera, &depth);            keep it, or render now
 *     QVX_BKIM_GProcess(camera, &depth, &main, &render, &result);
 *     QVX_BKIM_Uninit(&camera);
 *
 * Every function returns a QVX_ status unless it says otherwise. Calls run on
 * the caller's thread and return when the work is done. One handle serves one
 * thread at a time; different handles are independent.
 */
#ifndef QUORVEX_VELANTRA_H
#define QUORVEX_VELANTRA_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

#if defined(__GNUC__)
#define QVX_API __attribute__((visibility("default")))
#else
#define QVX_API
#endif

/* ---- Status codes --------------------------------------------------------- */

enum {
    QVX_OK = 0,
    QVX_FAILED = 1,       /* failure, or not supported in the current state */
    QVX_BAD_ARGUMENT = 2, /* null pointer, record or size that does not fit */
    QVX_UNSUPPORTED = 3,  /* unsupported size, kind or pixel format */
    QVX_NO_MEMORY = 4,
    QVX_NOT_READY = 5     /* calibration, effect mode or disparity still missing */
};

/* ---- Images --------------------------------------------------------------- */

/* Pixel formats. U is the blue-difference, V the red-difference chroma. */
enum {
    PIXFMT_BGR565 = 0x101,
    PIXFMT_RGB565 = 0x105,
    PIXFMT_BGR24 = 0x201,
    PIXFMT_RGB24 = 0x204,
    PIXFMT_BGRA32 = 0x302,
    PIXFMT_ARGB32 = 0x304,
    PIXFMT_RGBA32 = 0x305,
    PIXFMT_YUV24 = 0x401, /* packed Y, U, V */
    PIXFMT_YUYV = 0x501,
    PIXFMT_YVYU = 0x502,
    PIXFMT_UYVY = 0x503,
    PIXFMT_VYUY = 0x504,
    PIXFMT_I420 = 0x601,
    PIXFMT_I422V = 0x602, /* chroma halved in height only */
    PIXFMT_I422H = 0x603, /* chroma halved in width only */
    PIXFMT_I444 = 0x604,
    PIXFMT_YV12 = 0x605,
    PIXFMT_YV24 = 0x608,
    PIXFMT_GRAY = 0x701,
    PIXFMT_GRAY32 = 0x710,
    PIXFMT_NV12 = 0x801, /* luma, then U, V pairs */
    PIXFMT_NV21 = 0x802, /* luma, then V, U pairs: what most cameras deliver */
    PIXFMT_NV16 = 0x803,
    PIXFMT_NV61 = 0x804,
    PIXFMT_NV21_410 = 0x805
};

/* Describes an image; the planes stay the property of whoever filled them in.
 * Planes that a format does not have are null. */
typedef struct ImageDesc {
    uint32_t format; /* PIXFMT_... */
    int32_t width;   /* pixels */
    int32_t height;  /* rows */
    uint8_t* plane[4];
    int32_t pitch[4]; /* bytes from one row of the plane to the next */
} ImageDesc;

/* Right and bottom are exclusive. */
typedef struct FaceRect {
    int32_t left, top, right, bottom;
} FaceRect;

/* ---- Setting up ----------------------------------------------------------- */

typedef struct StillContext StillContext;

/* What a handle is for. */
enum {
    QVX_FULL = 1,       /* computes disparity, and renders from what it computed */
    QVX_RENDER_ONLY = 2 /* renders from stored disparity data that is handed in */
};

/* Effect modes. Other values behave as QVX_EFFECT_REFOCUS. */
enum {
    QVX_EFFECT_REFOCUS = 0,
    QVX_EFFECT_PORTRAIT = 6
};

/* Sizes of the full images of the two cameras, in pixels. */
typedef struct CameraImageInfo {
    int32_t mainWidth, mainHeight;
    int32_t auxWidth, auxHeight;
} CameraImageInfo;

/* The camera module's factory calibration: 2048, 512 or 4112 bytes. */
typedef struct CaliData {
    uint8_t* data;
    uint32_t size;
} CaliData;

typedef struct KernelBinary {
    uint8_t* data;
    uint32_t size;
} KernelBinary;

typedef struct VersionRecord {
    int64_t codebase;
    int64_t major;
    int64_t minor;
    int64_t build;
    const char* version;
    const char* buildDate;
    const char* notice;
} VersionRecord;

/* ---- One capture ---------------------------------------------------------- */

typedef struct DisparityParam {
    int32_t orientation; /* of the device, degrees */
    float viewAngle;     /* of the main camera, degrees; 0 takes the last one given (60 at first),
                            which is written back here */
    FaceRect* faces;     /* in main-image pixels; may be null */
    int32_t* faceValues; /* one a face: 1 upright, 2, 3, 4 when it takes a clockwise turn of
                            90, 270, 180 degrees to make it upright */
    int32_t faceCount;   /* the first 16 are used */
} DisparityParam;

typedef struct RenderParam {
    int32_t focusX, focusY; /* the point that stays sharp, in pixels of the source image */
    int32_t intensity;      /* 0 (unchanged copy) to 100 */
} RenderParam;

/* A disparity map as an image: 8 bits a pixel, 0 unknown, near things darker than far ones.
 * Its memory belongs to the handle and stays valid until the next
 * QVX_BKIM_GetGDepthData or QVX_BKIM_Uninit. To store it, keep the pixel rows and the
 * extra block. */
typedef struct DepthImage {
    ImageDesc image; /* PIXFMT_GRAY */
    uint32_t* extra; /* 0xFFF00001, the face count, then five words a face */
    int32_t extraSize; /* bytes */
} DepthImage;

/* ---- Functions, in calling order ------------------------------------------ */

/* Makes a handle. mode: QVX_FULL or QVX_RENDER_ONLY. On failure *handle is null. */
QVX_API uint32_t QVX_BKIM_Init(StillContext** handle, uint32_t mode);

/* Frees the handle and all it owns, and sets *handle to null. Always QVX_OK. */
QVX_API uint32_t QVX_BKIM_Uninit(StillContext** handle);

/* The library's version; a static record. */
QVX_API const VersionRecord* QVX_BKIM_GetVersion(void);

/* Fills in the defaults: upright, no faces, a typical view angle. */
QVX_API uint32_t QVX_BKIM_GetDefaultParam(DisparityParam* param);

/* QVX_BAD_ARGUMENT for a main image that is not 4:3: the sizes are kept all the same
 * and captures work, at a working size derived from the picture. */
QVX_API uint32_t QVX_BKIM_SetCameraImageInfo(StillContext* handle, CameraImageInfo* info);

/* After a failure the handle is not ready until good data arrives. */
QVX_API uint32_t QVX_BKIM_SetCaliData(StillContext* handle, CaliData* data);

/* Optional. 11 lens-distortion coefficients for each camera. */
QVX_API uint32_t QVX_BKIM_SetDistortionCoef(StillContext* handle, const float* mainCoef, const float* auxCoef);

/* QVX_EFFECT_PORTRAIT is stored but answers QVX_FAILED: this version has no portrait light. Renders then
 * put the subject on black. */
QVX_API uint32_t QVX_BKIM_SetRefocusEffectMode(StillContext* handle, uint32_t mode);

/* Works out the disparity map of one capture and keeps it in the handle. Both images
 * PIXFMT_NV21 or both PIXFMT_NV12. QVX_FULL handles only. */
QVX_API uint32_t QVX_BKIM_CalcDisparityData(StillContext* handle, const ImageDesc* main, const ImageDesc* aux,
                                            DisparityParam* param);

/* The map as a block of bytes to store with the photograph: ask for its size, then hand in a
 * buffer of that size. Ask again after every capture. QVX_NOT_READY without a map, QVX_UNSUPPORTED
 * for one below 50 KB. */
QVX_API uint32_t QVX_BKIM_GetDisparityDataSize(StillContext* handle, uint32_t* size);
QVX_API uint32_t QVX_BKIM_GetDisparityData(StillContext* handle, uint8_t* data);

/* The map as an image. */
QVX_API uint32_t QVX_BKIM_GetGDepthData(StillContext* handle, DepthImage* depth);

/* Renders source into result. A QVX_FULL handle uses the map it computed, whatever the data
 * holds; a QVX_RENDER_ONLY handle reads the data of its first render, and keeps it until
 * QVX_BKIM_Reset: call that before the next photograph. Source and result: NV21, NV12, BGR24
 * or RGB24, of one size and with memory of your own. When a render fails after its argument
 * checks, result is an unchanged copy of source. */
QVX_API uint32_t QVX_BKIM_Process(StillContext* handle, const uint8_t* data, uint32_t size, const ImageDesc* source,
                                  const RenderParam* param, ImageDesc* result);
QVX_API uint32_t QVX_BKIM_GProcess(StillContext* handle, const DepthImage* depth, const ImageDesc* source,
                                   const RenderParam* param, ImageDesc* result);

/* How strongly the last render blurred each pixel, at the size of its source. Fills matte when
 * it is a PIXFMT_GRAY image of that size without row padding; otherwise matte is made to describe
 * an image that belongs to the handle. That image is gone when the matte of a picture of another
 * size is asked for, and after QVX_BKIM_Uninit: clear matte before you use it again then. */
QVX_API uint32_t QVX_BKIM_GetAlphaMatte(StillContext* handle, ImageDesc* matte);

/* Forgets the capture and keeps calibration and settings. */
QVX_API uint32_t QVX_BKIM_Reset(StillContext* handle);

/* Device kernels are not supported: these answer QVX_FAILED and QVX_UNSUPPORTED. */
QVX_API uint32_t QVX_BKIM_SetOCLKernel(StillContext* handle, KernelBinary* kernel);
QVX_API uint32_t QVX_BuildDeviceKernelBin(void);

#ifdef __cplusplus
}
#endif

#endif
