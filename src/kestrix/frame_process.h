// What kxDepthProcess is made of, for the rest of the estimator.
#pragma once

#include "kestrix/depth_context.h"

// Waits for the running job, if there is one.
void kxDepthWaitForJob(KxDepthContext* ctx);

// Gives the job's colour image the format and row length that fit the frame.
void kxDepthPrepareStrides(KxDepthContext* ctx);
