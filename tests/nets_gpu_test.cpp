// Which networks the GPU gets, and when.
#include <unistd.h>

#include "nets/carried_nets.h"
#include "nets/device_net.h"
#include "nn_opencl.h"

namespace {

// Runs of the subject detector, or of what takes and answers the same images.
struct SubjectRun {
    Floats picture = realNumbers(3 * 256 * 256, 1, 0, 1), scores = Floats(18 * 64 + 18 * 256);
    McnnClRunRecord record = {};

    // The record points into the vectors of this object, with both outputs one behind the other in
    // scores. A copy of the object would go on using the original's memory.
    SubjectRun() {
        record.iInpImgNum = 1, record.iOutImgNum = 2;
        record.inputs[0] = {0, MCNN_FLOAT, "data", 3, 256, 256, 256, 65536, picture.data()};
        record.outputs[0] = {0, MCNN_FLOAT, "layer50-conv", 18, 8, 8, 8, 64, scores.data()};
        record.outputs[1] = {0, MCNN_FLOAT, "layer62-conv", 18, 16, 16, 16, 256, scores.data() + 18 * 64};
    }
    const Floats& on(DeviceNet& net) {
        // A value that marks what a run didn't write, so that scores of an earlier run can't pass
        // for new ones.
        std::fill(scores.begin(), scores.end(), -99.f);
        EXPECT_EQ(forwardDeviceNet(&net, record, 1), 0u);
        return scores;
    }
};

template <class Object>
Object made() {
    // Each handle type has its own static, whose address serves as a handle that isn't null. All
    // handles of one type are therefore equal, and nothing may look inside them.
    static int object;
    return reinterpret_cast<Object>(&object);
}

// A GPU that computes nothing and answers with what the test gives it. By the clock it takes no time for that, but two
// seconds for each of its first slow runs; the processor takes one.
struct GpuNets : testing::Test {
    GpuNets() {
        // A generic lambda without captures turns into a function pointer of whatever signature
        // the entry has. What the replacements share has to be static for the same reason: they
        // can't capture the fixture.
        const auto succeeds = [](auto...) { return cl_int(CL_SUCCESS); };
        api = {};
        api.GetPlatformIDs = [](cl_uint, cl_platform_id*, cl_uint* count) {
            if (count) *count = 1;
            return cl_int(CL_SUCCESS);
        };
        api.GetDeviceIDs = succeeds, api.GetDeviceInfo = succeeds, api.GetKernelWorkGroupInfo = succeeds;
        api.CreateContext = [](auto...) { return made<cl_context>(); };
        api.CreateCommandQueue = [](auto...) { return made<cl_command_queue>(); };
        api.CreateBuffer = [](auto...) { return made<cl_mem>(); };
        api.CreateImage = [](auto...) { return made<cl_mem>(); };
        api.CreateProgramWithSource = [](auto...) { return made<cl_program>(); };
        api.CreateKernel = [](auto...) { return ++kernels, made<cl_kernel>(); };
        api.BuildProgram = succeeds, api.SetKernelArg = succeeds, api.Finish = succeeds;
        api.EnqueueWriteImage = succeeds, api.EnqueueNDRangeKernel = succeeds;
        api.EnqueueReadImage = [](cl_command_queue, cl_mem, cl_bool, const size_t*, const size_t* size, size_t, size_t,
                                  void* to, cl_uint, const cl_event*, cl_event*) {
            // Each run reads two outputs, and the one of 8 x 8 comes first in the answers. Time is
            // added for that one alone, so a slow run costs two seconds and not four.
            const bool first = size[1] == 8;
            if (first && slowRuns-- > 0) gpuTime += 2;
            // An image element holds four floats, hence the 4.
            std::copy_n(answers.data() + (first ? 0 : 18 * 64), 4 * size[0] * size[1] * size[2],
                        static_cast<float*>(to));
            ++reads;
            return cl_int(CL_SUCCESS);
        };
        api.ReleaseContext = succeeds, api.ReleaseCommandQueue = succeeds, api.ReleaseMemObject = succeeds;
        api.ReleaseProgram = succeeds, api.ReleaseKernel = succeeds;
        replaceClApi(&api);
        // The clock of processor time moves on by a second at each reading, so work between two
        // readings takes one. Other clocks stand still except for what slow runs add.
        gpuTrialClock = [](clockid_t clock, timespec* now) {
            *now = {clock == CLOCK_THREAD_CPUTIME_ID ? ++processorTime : int(gpuTime), 0};
            return 0;
        };
        slowRuns = reads = kernels = 0;
        // The processor computes these scores, as the trial hasn't begun, and they become the
        // GPU's answers. Unless a test alters them, a comparison of the two agrees.
        for (int i = 0; i < 3; ++i) answers = run.on(handle);  // no more than a portrait does
    }
    ~GpuNets() {
        // The order matters: a running trial still uses the replaced functions and this fixture,
        // so it has to end first. The networks then go while the replacements are in place, as
        // their handles mean nothing to a real driver.
        trialResult();
        mcDestroyNets_cl(1, gpu.network);
        destroyDeviceNet(&handle);
        replaceClApi(real);
        gpuTrialClock = clock_gettime;
    }
    GpuTrial trialResult() const {
        while (gpu.trial == GpuTrial::Running) usleep(1000);
        return gpu.trial;
    }

    static inline ClApi api;
    static inline Floats answers;
    static inline std::atomic<int> slowRuns, gpuTime, processorTime, reads, kernels;
    // Read before the constructor's body puts the replacement in, so that the destructor can bring
    // it back.
    const ClApi* real = clApi();
    GpuNet gpu = {subjectNet, {{0, "data", 0, 0, 0, 0, PIXEL_R_G_B, nullptr, nullptr}}};
    DeviceNet handle = {nullptr, &gpu};
    SubjectRun run;
};
using GpuNetsDeathTest = GpuNets;

TEST_F(GpuNets, MoveInAllHandlesAndAreBuiltOnce) {
    EXPECT_EQ(gpu.trial, GpuTrial::None) << "one photograph doesn't pay for it";
    slowRuns = 5;  // somebody else keeps the processor busy
    run.on(handle);
    ASSERT_EQ(trialResult(), GpuTrial::Passed);
    const int built = kernels;
    reads = 0;
    DeviceNet later = {nullptr, &gpu};
    for (DeviceNet* net : {&handle, &later}) EXPECT_EQ(run.on(*net), answers);
    // Two handles with two outputs each: both runs went to the GPU.
    EXPECT_EQ(reads, 4);
    EXPECT_EQ(kernels, built);

    // From here on every kernel launch fails, after the networks have moved in. The scores must
    // still be right, and the failure counts for all handles, as they share one GpuNet.
    api.EnqueueNDRangeKernel = [](auto...) { return cl_int(CL_OUT_OF_RESOURCES); };
    for (DeviceNet* net : {&later, &handle}) EXPECT_EQ(run.on(*net), answers) << "the processor takes over";
    EXPECT_EQ(gpu.trial, GpuTrial::Failed);
    destroyDeviceNet(&later);
}

TEST_F(GpuNets, StayOnTheProcessorThatIsFaster) {
    slowRuns = 1000;
    run.on(handle);
    EXPECT_EQ(trialResult(), GpuTrial::Failed);
}

TEST_F(GpuNets, StayOnTheProcessorThatIsRight) {
    // One score of 5760 that is off by 1 is enough to refuse the GPU.
    answers.back() += 1;
    run.on(handle);
    EXPECT_EQ(trialResult(), GpuTrial::Failed);
}

// Compilers make objects as they go, which a process that ends destroys.
TEST_F(GpuNetsDeathTest, AProcessCanEndWhileTheDriverCompiles) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // a forked process never tries the GPU
    static std::atomic<bool> compiling{false};
    api.BuildProgram = [](auto...) {
        compiling = true;
        // Exit handlers run in reverse order, so this one comes before those registered ahead of
        // the compilation, and its status replaces the 2 from below. 0 means that the compilation
        // had ended by then, 1 that it was cut off; 2 remains if it never began. Whatever stops
        // and awaits the compiler has to act before this handler.
        std::atexit([] { _exit(compiling ? 1 : 0); });
        while (!McnnClEnv::stopped) usleep(100);
        usleep(50000);  // in which a process that doesn't wait is gone
        compiling = false;
        return cl_int(CL_SUCCESS);
    };
    const auto leave = [&] {
        run.on(handle);
        while (!compiling && gpu.trial != GpuTrial::Failed) usleep(100);
        std::exit(2);
    };
    EXPECT_EXIT(leave(), testing::ExitedWithCode(0), "");
}

// On whatever speaks OpenCL here.
TEST_F(OpenCl, CarriedNetworksAnswerAsOnTheProcessor) {
    const auto compare = [](NetLayers layers, const char* inputName, const McnnClRunRecord& run, Floats& scores) {
        DeviceNetInput input = {0, "", 0, 0, 0, 0, PIXEL_R_G_B, nullptr, nullptr};
        // Copies no terminator: the empty initial string has filled the whole array with zeros.
        std::copy_n(inputName, std::strlen(inputName), input.szImgName);
        DeviceNet cpu = createCpuNet(layers(NetForm::Cpu), {input});
        McnnClNet** gpu = createGpuNet(layers(NetForm::Gpu), {input});
        EXPECT_EQ(forwardDeviceNet(&cpu, run, 1), 0u);
        // Copied, because both networks write into the same scores.
        const Floats expected = scores;
        std::fill(scores.begin(), scores.end(), -99.f);
        McnnClRunRecord again = run;
        EXPECT_EQ(mcForwardNets_cl(gpu, 1, &again), 0u);
        float largest = 0, worst = 0;
        for (size_t i = 0; i < scores.size(); ++i) {
            largest = std::max(largest, std::fabs(expected[i]));
            worst = std::max(worst, std::fabs(scores[i] - expected[i]));
        }
        // Measured against the largest score, as rounding differs between the devices and single
        // scores may be close to zero.
        EXPECT_LE(worst, 1e-3f * largest) << inputName;
        destroyDeviceNet(&cpu);
        mcDestroyNets_cl(1, gpu);
    };
    SubjectRun subject;
    compare(subjectNet, "data", subject.record, subject.scores);

    Floats picture = realNumbers(3 * 320 * 320, 1, 0, 1), scores(2 * 320 * 320);
    McnnClRunRecord person = {};
    person.iInpImgNum = person.iOutImgNum = 1;
    person.inputs[0] = {0, MCNN_FLOAT, "input_1", 3, 320, 320, 320, 102400, picture.data()};
    person.outputs[0] = {0, MCNN_FLOAT, "conv2d_1/BiasAdd", 2, 320, 320, 320, 102400, scores.data()};
    compare(photoPersonNet, "input_1", person, scores);
}

}  // namespace
