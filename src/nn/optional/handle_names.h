// Further names for the handles of nn.h.
#pragma once

#include "nn/nn.h"

using PST_MCNNNET = McnnNet*;
using PST_MCNNNETCL = PST_MCNNNET*;
