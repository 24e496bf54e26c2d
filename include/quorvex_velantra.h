/*
 * Background blur for photographs and video from phones with two rear cameras.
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
 *     QVX_BKIM_GetDefaultParam(&param);
 *     QVX_BKIM_CalcDisparityData(camera, &main, &aux, &param);
 *     QVX_BKIM_GetDisparityDataSize(camera, &size);      to refocus later,
 *     block = malloc(size);                              store this block with the photograph
 *     QVX_BKIM_GetDisparityData(camera, block);
 *     QVX_BKIM_GetGDepthData(camera, &depth);            to render now
 *     QVX_BKIM_GProcess(camera, &depth, &main, &render, &result);
 *     QVX_BKIM_Uninit(&camera);
 *
 * A gallery refocuses later, from the block that the camera app stored:
 *
 *     QVX_BKIM_Init(&gallery, QVX_RENDER_ONLY);
 *     QVX_BKIM_SetCaliData(gallery, &calibration);       any good data: renders don't depend on it
 *     QVX_BKIM_SetRefocusEffectMode(gallery, QVX_EFFECT_REFOCUS);
 *     QVX_BKIM_Process(gallery, block, size, &photo, &render, &result);
 *     QVX_BKIM_Uninit(&gallery);
 *
 * Video has functions of its own, at the end.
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
    QVX_BAD_ARGUMENT = 2, /* null pointer, record or size that does not fit; of a capture or a video
                             frame also: unsupported pixel format */
    QVX_UNSUPPORTED = 3,  /* unsupported size, kind or pixel format */
    QVX_NO_MEMORY = 4,
    QVX_NOT_READY = 5 /* calibration, effect mode or disparity still missing; of a capture also: the
                         two pictures don't match, or the orientation doesn't fit the cameras; of a
                         render from stored data: the data is damaged */
};

/* ---- Images --------------------------------------------------------------- */

/* Pixel formats. U is the blue-difference, V the red-difference chroma. Luma and chroma have the full range of 0 to
 * 255, as in JPEG files: in frames of the smaller video range, whose white is 235, lights don't shine in the blur. */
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
 * Planes that a format does not have are null. The chroma of NV12 and NV21 has height / 2 rows of
 * width bytes: what other software keeps beyond that in pictures with odd sides stays as it is. */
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

/* Effect modes. Other values behave as QVX_EFFECT_REFOCUS, but look for no subject around the faces. */
enum {
    QVX_EFFECT_REFOCUS = 0,
    QVX_EFFECT_PORTRAIT = 6 /* the people stay as photographed, everything else goes black */
};

/* Sizes of the full images of the two cameras, in pixels. Pictures may be smaller; those of another
 * shape count as cut out of the middle. */
typedef struct CameraImageInfo {
    int32_t mainWidth, mainHeight;
    int32_t auxWidth, auxHeight;
} CameraImageInfo;

/* The camera module's factory calibration: 2048, 512 or 4112 bytes.
 *
 * For two cameras of your own, calibrate them with OpenCV's stereoCalibrate, the main camera first
 * and with CALIB_ZERO_TANGENT_DIST, and write 512 bytes, zeros but for these floats:
 *     [0..3]    fx, fy, cx, cy of the main camera, in pixels of its full image
 *     [5..7]    its k1, k2, k3
 *     [8], [9]  100 * width, 100 * height of its full image
 *     [10..19]  the same ten of the auxiliary camera
 *     [20..22]  R, as a rotation vector
 *     [26..28]  T, in millimetres: (-10, 0, 0) for an auxiliary camera 10 mm to the right */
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
    int32_t orientation; /* by how many degrees to turn the pictures clockwise, as you hand them in,
                            until the two cameras lie side by side, the auxiliary one to the right.
                            Where they do so on the sensors: 0 for pictures as the sensors deliver
                            them, 90 or 270 for upright ones from a phone held in portrait.
                            The opposite angle exchanges near and far; the other two are answered with
                            QVX_NOT_READY, but for square pictures, whose turn nobody sees */
    float viewAngle;     /* of the main camera, degrees. Leave the default: the calibration data counts.
                            0 takes the last one given (60 at first), which is written back here */
    FaceRect* faces;     /* in main-image pixels; may be null. They help to keep people in one piece; a
                            portrait needs them */
    int32_t* faceValues; /* one a face: 1 upright, 2, 3, 4 when it takes a clockwise turn of
                            90, 270, 180 degrees to make it upright. Without them the faces don't count */
    int32_t faceCount;   /* the first 16 are used */
} DisparityParam;

typedef struct RenderParam {
    int32_t focusX, focusY; /* the point that stays sharp, in pixels of the source image */
    int32_t intensity;      /* 0 (unchanged copy) to 100. Sets the blur in pixels, whatever the size of the
                               picture: the widest discs measure 1.4 pixels a step. A preview of half the
                               size looks the same at half the intensity, or at twice that when it is
                               smaller than the disparity map */
} RenderParam;

/* A disparity map as an image: 8 bits a pixel, 0 unknown, near things darker than far ones.
 * Its memory belongs to the handle and stays valid until the next
 * QVX_BKIM_GetGDepthData or QVX_BKIM_Uninit. To store it, keep the pixel rows and the
 * extra block. */
typedef struct DepthImage {
    ImageDesc image;   /* PIXFMT_GRAY */
    uint32_t* extra;   /* 0xFFF00001, the face count, then for each face its value, left, top, right
                          and bottom, in pixels of the map */
    int32_t extraSize; /* bytes */
} DepthImage;

/* ---- Functions, in calling order ------------------------------------------ */

/* Makes a handle. mode: QVX_FULL or QVX_RENDER_ONLY. On failure *handle is null. */
QVX_API uint32_t QVX_BKIM_Init(StillContext** handle, uint32_t mode);

/* Frees the handle and all it owns, and sets *handle to null. Always QVX_OK. */
QVX_API uint32_t QVX_BKIM_Uninit(StillContext** handle);

/* The library's version; a static record. */
QVX_API const VersionRecord* QVX_BKIM_GetVersion(void);

/* Fills in the defaults: orientation 0, no faces, a typical view angle. */
QVX_API uint32_t QVX_BKIM_GetDefaultParam(DisparityParam* param);

/* Counts from the next capture on. QVX_BAD_ARGUMENT for a main image that is not 4:3: the sizes
 * are kept all the same and captures work, at a working size derived from the picture. */
QVX_API uint32_t QVX_BKIM_SetCameraImageInfo(StillContext* handle, CameraImageInfo* info);

/* Both kinds of handle need it. Null pointers change nothing; after any other failure the handle is not ready
 * until good data arrives. */
QVX_API uint32_t QVX_BKIM_SetCaliData(StillContext* handle, CaliData* data);

/* Optional. The measured distortion of each lens, 11 values: by how many percent it moves points outwards at 0, 10,
 * 20 ... 100 % of the way from the middle of the full image to its corner. They count near the corners; for the rest
 * the calibration data stands. */
QVX_API uint32_t QVX_BKIM_SetDistortionCoef(StillContext* handle, const float* mainCoef, const float* auxCoef);

/* Set it before a capture and leave it until that is rendered: a portrait without its mode comes back
 * unchanged, with QVX_FAILED. In QVX_EFFECT_PORTRAIT a PIXFMT_NV21 capture with 1 to 10 faces is
 * given a mask of its people in place of a disparity map:
 *   QVX_BKIM_GetGDepthData and QVX_BKIM_GetAlphaMatte hand the mask out (255 is the person),
 *   QVX_BKIM_Process lights the people of that mask, QVX_BKIM_GProcess those of the mask handed in, so
 *   fetch it anew after each capture; NV21 and NV12 only, result may be larger,
 *   QVX_BKIM_GetDisparityDataSize tells a size of 0, and QVX_BKIM_GetDisparityData writes nothing.
 * The second picture only counts where nobody is found; without one, hand in the main picture as both.
 * Other captures get a map, and renders put what is in focus on black. */
QVX_API uint32_t QVX_BKIM_SetRefocusEffectMode(StillContext* handle, uint32_t mode);

/* Works out the disparity map of one capture and keeps it in the handle. Both images
 * PIXFMT_NV21 or both PIXFMT_NV12. The auxiliary camera should see all that the main one does: of a
 * wide and a tele camera make the tele the main one. QVX_FULL handles only. Null pointers and a handle
 * that isn't ready change nothing. After any other failure nothing is left of the capture before: renders
 * answer QVX_OK with the unchanged picture, and a map that is handed out is all 0. */
QVX_API uint32_t QVX_BKIM_CalcDisparityData(StillContext* handle, const ImageDesc* main, const ImageDesc* aux,
                                            DisparityParam* param);

/* The map as a block of bytes to store with the photograph: ask for its size, then hand in a
 * buffer of that size. Ask again after every capture. QVX_NOT_READY without a map, QVX_UNSUPPORTED
 * for one below 50 KB. */
QVX_API uint32_t QVX_BKIM_GetDisparityDataSize(StillContext* handle, uint32_t* size);
QVX_API uint32_t QVX_BKIM_GetDisparityData(StillContext* handle, uint8_t* data);

/* The map as an image. A QVX_RENDER_ONLY handle has one from its first render on. */
QVX_API uint32_t QVX_BKIM_GetGDepthData(StillContext* handle, DepthImage* depth);

/* Renders source into result. A QVX_FULL handle uses the map it computed, whatever the data
 * holds; a QVX_RENDER_ONLY handle reads the data of its first render, and keeps it until
 * QVX_BKIM_Reset: call that before the next photograph. Source: the whole photograph, turned as
 * it was at the capture, at any size. Source and result: NV21, NV12, BGR24 or RGB24, of one size
 * and with memory of your own; they may be the same image. Where all is equally far away there is
 * nothing to blur: result is an unchanged copy of source, with QVX_OK. So it is, with another status,
 * when a render fails after its argument checks; where they are the same, memory that runs out may
 * leave it half rendered. */
QVX_API uint32_t QVX_BKIM_Process(StillContext* handle, const uint8_t* data, uint32_t size, const ImageDesc* source,
                                  const RenderParam* param, ImageDesc* result);
QVX_API uint32_t QVX_BKIM_GProcess(StillContext* handle, const DepthImage* depth, const ImageDesc* source,
                                   const RenderParam* param, ImageDesc* result);

/* How strongly the last render blurred each pixel, at the size of its source, whatever was captured
 * since; after the capture of a portrait its mask. Fills matte when it is a PIXFMT_GRAY image of that
 * size without row padding; otherwise matte is made to describe an image that belongs to the handle,
 * for a portrait at the size of the capture. That image is gone when the matte of a picture of another
 * size is asked for, and after QVX_BKIM_Uninit: clear matte before you use it again then.
 * QVX_BAD_ARGUMENT when nothing was blurred, a side of the picture is odd, or the picture is
 * smaller than its disparity map. */
QVX_API uint32_t QVX_BKIM_GetAlphaMatte(StillContext* handle, ImageDesc* matte);

/* Forgets the disparity map of the capture and keeps calibration and settings. Until the next capture
 * a QVX_FULL handle renders unchanged pictures, with QVX_OK. A portrait keeps its mask. */
QVX_API uint32_t QVX_BKIM_Reset(StillContext* handle);

/* Device kernels are not supported: these answer QVX_FAILED and QVX_UNSUPPORTED. */
QVX_API uint32_t QVX_BKIM_SetOCLKernel(StillContext* handle, KernelBinary* kernel);
QVX_API uint32_t QVX_BuildDeviceKernelBin(void);

/* ---- Video ---------------------------------------------------------------- */

/*
 * Blurs the background of a preview or a recording while it runs. Hand in every frame with its
 * second view: each comes back at once, refocused with the newest depth there is. The first few
 * come back as they are.
 *
 *     VideoContext* video = NULL;
 *     QVX_BKVD_Init(&video, 0);
 *     QVX_BKVD_SetCameraImageInfo(video, &sizes);
 *     QVX_BKVD_SetCaliData(video, &calibration);
 *     QVX_BKVD_GetDefaultParam(&param);
 *     param.focusX = 960;                                 without a focus point nothing is blurred,
 *     param.focusY = 540;                                 and the defaults have none
 *     for each frame:
 *         QVX_BKVD_Process(video, &main, &aux, &result, &param);
 *     QVX_BKVD_Uninit(&video);
 */
typedef struct VideoContext VideoContext;

typedef struct VideoParam {
    int32_t focusX, focusY; /* the point that stays sharp, in pixels of the main image. Outside of it,
                               as the default of -1 is: none, and the frame stays as it is. So where a
                               followed thing leaves the frame, keep the point at the edge */
    int32_t blurLevel;      /* 0 (unchanged copy) to 100, which blurs as much as an intensity of 15 to 30
                               does in a photograph of the frame's size */
    uint64_t refresh;       /* 1: depth follows the scene; 0: stays as it is */
    FaceRect* faces;        /* in main-image pixels, from the same frame as the focus point; may be null */
    int32_t* faceValues;    /* one a face, as in DisparityParam */
    int32_t faceCount;      /* the first 16 are used */
} VideoParam;

/* What QVX_BKVD_Process says about the scene. The frame is good all the same; these are hints for
 * the person who holds the phone. */
enum {
    QVX_VIDEO_NO_MATCH = 0x10002,    /* the cameras don't see the same: is a finger on a lens? */
    QVX_VIDEO_NO_DEPTH = 0x10007,    /* everything is equally far away, there is nothing to tell apart */
    QVX_VIDEO_TOO_FAR = 0x10009,     /* come closer to the subject. Told where every frame has its second view, of
                                        the same size and row length, and neither is YV12 */
    QVX_VIDEO_NO_DISTANCE = 0x1000A, /* for the app: call QVX_BKVD_SetDistanceParam */
    QVX_VIDEO_NO_FACE = 0x1000B      /* no depth to tell apart, and no face: turn to a person */
};

/* Makes a handle. mode 0 is for any subject. Any other is for people: it needs
 * QVX_BKVD_SetDistanceParam, and asks to come closer sooner. On failure *handle is null. */
QVX_API uint32_t QVX_BKVD_Init(VideoContext** handle, uint32_t mode);

/* Frees the handle and all it owns, and sets *handle to null. Waits for depth that is being worked
 * out, a moment. Always QVX_OK. */
QVX_API uint32_t QVX_BKVD_Uninit(VideoContext** handle);

/* The library's version; a static record. */
QVX_API const VersionRecord* QVX_BKVD_GetVersion(void);

/* Fills in the defaults: full blur, depth follows the scene, no faces, and no focus point. */
QVX_API uint32_t QVX_BKVD_GetDefaultParam(VideoParam* param);

/* Before the first frame: later changes count when frames of another size or format begin. Only
 * calibration is a must. After a failed QVX_BKVD_SetCaliData the handle is not ready until good data
 * arrives. */
QVX_API uint32_t QVX_BKVD_SetCameraImageInfo(VideoContext* handle, const CameraImageInfo* info);
QVX_API uint32_t QVX_BKVD_SetCaliData(VideoContext* handle, const CaliData* data);
QVX_API uint32_t QVX_BKVD_SetDistortionCoef(VideoContext* handle, const float* mainCoef, const float* auxCoef);
/* By how many degrees to turn the frames clockwise, as you hand them in, until the two cameras lie side by
 * side, as in DisparityParam. The opposite angle exchanges near and far; the other two are answered with
 * QVX_NOT_READY, and frames come back as they were. */
QVX_API uint32_t QVX_BKVD_SetImageDegree(VideoContext* handle, uint32_t degree);

/* Handles of a mode other than 0 need a value of 30 or more; below it QVX_BKVD_Process asks for one. */
QVX_API uint32_t QVX_BKVD_SetDistanceParam(VideoContext* handle, int32_t value);

/* Refocuses one frame into result and returns at once; never waits for depth. main and result:
 * NV21, NV12 or YV12, of one size; they may be the same image. aux: the second view of the same
 * moment, one of these or PIXFMT_GRAY; it may be missing (null) after the first frame. When the size
 * changes, depth starts afresh: one frame takes a moment, and the first ones stay sharp.
 *
 * Answers QVX_OK, a hint, or an error. A frame with an error comes back as it was. Hints and errors
 * are reported from their 13th frame in a row, and so is their end, so that a text on the screen
 * doesn't flicker. Three come at once, and leave result alone: QVX_BAD_ARGUMENT for null pointers
 * and a result that doesn't fit main, QVX_NOT_READY without calibration, and QVX_FAILED for a first
 * frame without aux. */
QVX_API uint32_t QVX_BKVD_Process(VideoContext* handle, const ImageDesc* main, const ImageDesc* aux, ImageDesc* result,
                                  const VideoParam* param);

/* Device kernels are not supported: QVX_FAILED. */
QVX_API uint32_t QVX_BKVD_SetOCLKernel(VideoContext* handle, const KernelBinary* kernel);

#ifdef __cplusplus
}
#endif

#endif
