// From two photographs of one moment to the depth map of the main one.
//
// The way of a photograph, file by file:
//   capture_geometry  the working size, and maps that bring both views row to row (calib/rectification)
//   boxes             the faces that came with it
//   subject_mask      who stands there, found while the views are matched; only with a face in the picture
//   views             both pictures at the working size and upright; remapped by calib/remap
//   match_views       what the calibration left over (calib/self_calibration), which disparities to search
//                     (stereo/search_range), and the matching (stereo/stereo_stage)
//   face_cleanup      repairs around a face; face_region: close to it
//   refinement        holes filled, edges moved onto the picture's, noise gone
// optional/ holds what other settings, a depth sensor, or cameras without a calibration would add.
//
// The map stays in the engine (`capture`, with its range, offset and faces): 8 bits a pixel at the working size and in
// the main picture's orientation, 0 where nothing is known, near things darker than far ones.
#pragma once

#include "core/boxes.h"
#include "still/refocus_engine.h"

// One run of a depth pipeline. Boxes lie in the main picture, in pixels.
struct DisparityRequest {
    int32_t orientation;  // degrees
    float viewAngle;      // degrees, above 0
    BoxList faces, extra, detected;
};

// Works out the map for a capture. The engine must be QVX_FULL and calibrated. The images are both NV21 or both NV12.
// With a face in the picture and a network in the engine, the subject is searched for and kept in one piece; if that
// fails, the capture is treated as one without faces. The engine keeps the face list all the same.
//
// Answers QVX_FAILED for an engine that only renders, QVX_NOT_READY when the views can't be brought together, else the
// status of the stage that failed. After a failure the engine holds an all-zero map that counts as ready, so that a
// later render gives the picture back unchanged. The engine stays usable in every case.
uint32_t dispRunPipeline(RefocusEngine* engine, const ImageDesc* main, const ImageDesc* aux,
                         const DisparityRequest* request);
