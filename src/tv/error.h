// How the tv library fails: three lines in the log, then a thrown ErrorCode. The library catches none of them.
#pragma once

namespace tv {

// Those that the library raises; errorStr knows more.
enum ErrorCode : int {
    kInsufficientMemory = -998,
    kBadArgument = -997,
    kNotSupported = -977,
    kUnsupportedFormat = -976,
    kNotImplemented = -975,
    kAssertionFailed = -973,
    kBadInvokeLogic = -972
};

// The text of a code. That of an unknown one stays until the thread asks for the next.
const char* errorStr(int code);

// line: the number that the log knows this failure by. The message is its third line.
[[noreturn]] void fail(int line, ErrorCode code, const char* message, ...)
#if defined(__GNUC__)
    __attribute__((format(printf, 3, 4)))
#endif
    ;

inline void require(bool holds, int line, const char* condition) {
    if (!holds) fail(line, kAssertionFailed, "    Assert code: %s", condition);
}

}  // namespace tv
