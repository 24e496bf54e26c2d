/* Keeps the public header fit for C, and its records at the sizes that compiled camera apps rely on. */
#include "quorvex_velantra.h"

#if UINTPTR_MAX > 0xFFFFFFFF
_Static_assert(sizeof(ImageDesc) == 64, "");
_Static_assert(sizeof(DepthImage) == 80, "");
_Static_assert(sizeof(DisparityParam) == 32, "");
_Static_assert(sizeof(VersionRecord) == 56, "");
_Static_assert(sizeof(VideoParam) == 48, "");
#endif
_Static_assert(sizeof(FaceRect) == 16, "");
_Static_assert(sizeof(CameraImageInfo) == 16, "");
_Static_assert(sizeof(RenderParam) == 12, "");
