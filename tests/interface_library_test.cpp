// The shared library as a camera app loads it.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cstdio>
#include <filesystem>
#include <set>
#include <string>

#include "quorvex_velantra.h"

namespace {

// Beside the tests in the build folder.
std::string libraryFile() {
    // /proc/self/exe names the running test program whatever the working directory is. The first
    // parent_path() takes off the file name, the second its folder, so <build>/tests/program gives
    // <build>.
    const auto build = std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path();
    return (build / "src" / "libquorvex_velantra.so").string();
}

// In the posix format of nm the name comes first in each line. A file that nm can't read gives no
// lines and so an empty set, which fails the comparison below.
std::set<std::string> exportsOf(const std::string& library) {
    std::set<std::string> names;
    std::FILE* nm = popen(("nm --dynamic --defined-only --format=posix '" + library + "'").c_str(), "r");
    // %255s leaves one byte of the array for the closing zero. The second conversion drops the
    // rest of the line and isn't counted, so 1 means that a name was read.
    char name[256];
    while (std::fscanf(nm, "%255s%*[^\n]", name) == 1) names.insert(name);
    pclose(nm);
    return names;
}

}  // namespace

TEST(Library, ExportsTheDocumentedNamesOnly) {
    const std::set<std::string> documented = {"QVX_BKIM_Init",          "QVX_BKIM_Uninit",
                                              "QVX_BKIM_GetVersion",    "QVX_BKIM_GetDefaultParam",
                                              "QVX_BKIM_SetCaliData",   "QVX_BKIM_SetCameraImageInfo",
                                              "QVX_BKIM_SetOCLKernel",  "QVX_BKIM_SetRefocusEffectMode",
                                              "QVX_BKIM_Reset",         "QVX_BKIM_SetDistortionCoef",
                                              "QVX_BKIM_GProcess",      "QVX_BKIM_CalcDisparityData",
                                              "QVX_BKIM_Process",       "QVX_BKIM_GetDisparityDataSize",
                                              "QVX_BKIM_GetAlphaMatte", "QVX_BKIM_GetDisparityData",
                                              "QVX_BKIM_GetGDepthData", "QVX_BuildDeviceKernelBin",
                                              "QVX_BKVD_Init",          "QVX_BKVD_Uninit",
                                              "QVX_BKVD_GetVersion",    "QVX_BKVD_GetDefaultParam",
                                              "QVX_BKVD_SetCaliData",   "QVX_BKVD_SetCameraImageInfo",
                                              "QVX_BKVD_SetOCLKernel",  "QVX_BKVD_SetDistortionCoef",
                                              "QVX_BKVD_Process",       "QVX_BKVD_SetDistanceParam",
                                              "QVX_BKVD_SetImageDegree"};
    // Comparing whole sets fails both ways: for a documented name that isn't exported and for an
    // export that isn't in the list.
    EXPECT_EQ(exportsOf(libraryFile()), documented);
}

TEST(Library, LoadsAtRunTime) {
    // RTLD_NOW resolves the functions that the library needs at once, so a missing one shows here
    // and not in the middle of a later call.
    void* library = dlopen(libraryFile().c_str(), RTLD_NOW | RTLD_LOCAL);
    ASSERT_NE(library, nullptr) << dlerror();
    // decltype only takes the type from the header. Nothing is linked by it: the address comes
    // from dlsym alone.
    const auto init = reinterpret_cast<decltype(&QVX_BKIM_Init)>(dlsym(library, "QVX_BKIM_Init"));
    const auto uninit = reinterpret_cast<decltype(&QVX_BKIM_Uninit)>(dlsym(library, "QVX_BKIM_Uninit"));
    StillContext* handle = nullptr;
    EXPECT_EQ(init(&handle, QVX_FULL), 0u);
    EXPECT_EQ(uninit(&handle), 0u);
    // This has to come last, since init and uninit point into the library.
    EXPECT_EQ(dlclose(library), 0);
}
