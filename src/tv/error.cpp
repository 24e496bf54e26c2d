// The texts of the tv library's errors, and the way they reach the log.
#include "tv/error.h"

#include <cstdarg>
#include <cstdio>

#include "platform/log.h"

namespace tv {

namespace {

// The code of the first text. Each later text belongs to the next higher code, so their order is
// fixed: kBadArgument, -997, finds index 3.
constexpr int kFirstCode = -1000;
constexpr const char* kTexts[] = {
    "Unspecified error",
    "Internal error",
    "Insufficient memory",
    "Bad argument",
    "Iterations do not converge",
    "Invalid structure header",
    "Image offset is wrong",
    "Incorrect size of input array",
    "Image step is wrong",
    "Input image depth is not supported by function",
    "Bad number of channels",
    "Bad data pointer",
    "Bad alignment",
    "Bad callback function",
    "Null pointer",
    "Division by zero occurred",
    "In-place operation is not supported",
    "Requested object was not found",
    "Formats of input arguments do not match",
    "Sizes of input arguments do not match",
    "One of arguments' values is out of range",
    "Bad flag (parameter or structure field)",
    "Bad type of mask argument",
    "Not supported",
    "Unsupported format or combination of formats",
    "The function/feature is not implemented",
    "Memory block has been corrupted",
    "Assertion failed",
    "Bad invoke logic",
    "Operation failed",
    "Not found",
    "Parsing error",
    "IO error",
    "OpenCL initialization error",
    "GPU API call error",
    "Selected device doesn't support double",
    "OpenGL API call error",
};
constexpr int kTextCount = sizeof kTexts / sizeof kTexts[0];

}  // namespace

const char* errorStr(int code) {
    if (code == 0) return "No Error";
    if (code >= kFirstCode && code < kFirstCode + kTextCount) return kTexts[code - kFirstCode];
    // The text outlives the call, and threads don't overwrite each other's. A second unknown code
    // on the same thread does replace the first one's text.
    thread_local char text[48];
    std::snprintf(text, sizeof text, "Unknown %s code %d", code < 0 ? "error" : "status", code);
    return text;
}

// Formats the message before logging; what exceeds 255 characters is cut off. The exception is a
// plain ErrorCode, so neither a handler for std::exception nor one for int catches it.
void fail(int line, ErrorCode code, const char* message, ...) {
    char text[256];
    va_list args;
    va_start(args, message);
    std::vsnprintf(text, sizeof text, message, args);
    va_end(args);
    platformLog(LOG_PRIORITY_ERROR, "TOY", "Error occurs at line %d:", line);
    platformLog(LOG_PRIORITY_ERROR, "TOY", "    Error code is %d (%s): ", code, errorStr(code));
    // The finished text goes in as an argument, because a percent sign in it would otherwise be
    // read as a format again.
    platformLog(LOG_PRIORITY_ERROR, "TOY", "%s", text);
    throw code;
}

}  // namespace tv
