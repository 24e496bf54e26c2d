// What kxDepthProcess is made of, for the rest of the estimator.
#pragma once

#include "kestrix/depth_context.h"

// Waits for the running job, if there is one.
void kxDepthWaitForJob(KxDepthContext* ctx);

// Smooths the finished map once more and makes the output from the carried one. Not while a job runs. 0.
int32_t kxDepthRefineOnly(KxDepthContext* ctx);
