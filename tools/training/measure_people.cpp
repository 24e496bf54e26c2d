// Tells how well the library cuts out people, as an app meets it:
//   measure_people FOLDER [PICTURES]
// FOLDER has NAME.jpg and NAME.png, the mask: 0 background, 255 person, 128 unknown. Where a face and the largest
// person are, these files tell for some pictures, for all others the mask:
//   faces.csv   picture,left,top,right,bottom         in pixels
//   boxes.csv   picture,class,left,top,right,bottom   as shares of the picture's sides; class: person
// Prints a line for each group of pictures (the name up to - or _):
//   portrait   mean overlap (intersection over union) of mask and person in portrait mode
//   subject    the same for what the networks take for the subject of a normal capture
//   depth      and for the subject as its depth map sets it off
//   found      in how many pictures the subject detector has a box that overlaps the largest person's by half
// Pictures are taken at 2000 pixels, nearly as phones deliver them: some filters have a fixed size.
// PICTURES: a folder for the results, as pictures.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <map>
#include <opencv2/imgproc.hpp>
#include <sstream>
#include <stdexcept>
#include <string>

#include "depth/subject_mask.h"
#include "interface/still_context.h"
#include "support/picture_file.h"
#include "support/scene.h"

namespace {

struct Person {
    cv::Mat picture, mask;  // BGR and gray, of even size
    std::vector<FaceRect> faces;
    FaceRect box = {};  // of the largest person
};

struct Sum {
    int pictures = 0, found = 0;
    double overlaps[3] = {};  // portrait, subject, depth
};

void check(uint32_t status, const char* what) {
    if (status != QVX_OK) throw std::runtime_error(std::string(what) + " answers " + std::to_string(status));
}

// The rows of a file of comma-separated values, by their first.
using Table = std::multimap<std::string, std::vector<std::string>>;

// Without the file there are none.
Table readTable(const std::string& path) {
    Table table;
    std::ifstream file(path);
    for (std::string line, cell; std::getline(file, line);) {
        std::istringstream cells(line);
        std::vector<std::string> row;
        while (std::getline(cells, cell, ',')) row.push_back(cell);
        if (row.size() > 4) table.emplace(row[0], row);
    }
    return table;
}

// Takes the largest part of the mask for one person, and the top of it for the head: as wide as the person is in the
// uppermost tenth.
void findInMask(Person& person) {
    cv::Mat labels, stats, centres;
    const int count = cv::connectedComponentsWithStats(person.mask > 128, labels, stats, centres);
    if (count < 2) return;
    const cv::Mat areas = stats.col(cv::CC_STAT_AREA).rowRange(1, count);
    cv::Point largest;
    cv::minMaxLoc(areas, nullptr, nullptr, nullptr, &largest);
    const int* part = stats.ptr<int>(largest.y + 1);
    const int left = part[cv::CC_STAT_LEFT], top = part[cv::CC_STAT_TOP], height = part[cv::CC_STAT_HEIGHT];
    person.box = {left, top, left + part[cv::CC_STAT_WIDTH], top + height};
    const int rows = std::max(1, height / 10);
    const cv::Moments head = cv::moments(labels.rowRange(top, top + rows) == largest.y + 1, true);
    const int middle = int(head.m10 / head.m00), side = std::max(8, int(head.m00 / rows));
    person.faces = {{std::max(0, middle - side / 2), top + side / 4, std::min(labels.cols, middle + side / 2),
                     std::min(labels.rows, top + side * 5 / 4)}};
}

// A handle that frees itself.
struct Camera {
    StillContext* handle = nullptr;
    Camera(const cv::Size& size, uint32_t effectMode) {
        check(QVX_BKIM_Init(&handle, QVX_FULL), "QVX_BKIM_Init");
        CameraImageInfo sizes = {size.width, size.height, size.width, size.height};
        QVX_BKIM_SetCameraImageInfo(handle, &sizes);  // not 4:3 is fine
        std::vector<uint8_t> calibration = scene::levelCalibration(size.width, size.height);
        CaliData data = {calibration.data(), uint32_t(calibration.size())};
        check(QVX_BKIM_SetCaliData(handle, &data), "QVX_BKIM_SetCaliData");
        check(QVX_BKIM_SetRefocusEffectMode(handle, effectMode), "QVX_BKIM_SetRefocusEffectMode");
    }
    ~Camera() { QVX_BKIM_Uninit(&handle); }
};

// Takes a capture, and returns the map that the handle hands out for it at the picture's size.
cv::Mat capture(const Camera& camera, const scene::Image& main, const scene::Image& aux, std::vector<FaceRect> faces) {
    std::vector<int32_t> upright(faces.size(), 1);
    DisparityParam param;
    QVX_BKIM_GetDefaultParam(&param);
    param.faces = faces.data(), param.faceValues = upright.data(), param.faceCount = int32_t(faces.size());
    check(QVX_BKIM_CalcDisparityData(camera.handle, &main.desc, &aux.desc, &param), "QVX_BKIM_CalcDisparityData");
    DepthImage depth = {};
    check(QVX_BKIM_GetGDepthData(camera.handle, &depth), "QVX_BKIM_GetGDepthData");
    const ImageDesc& image = depth.image;
    const cv::Mat map(image.height, image.width, CV_8U, image.plane[0], size_t(image.pitch[0]));
    cv::Mat out;
    cv::resize(map, out, {main.desc.width, main.desc.height});
    return out;
}

// What the two cameras see: the scene is flat, everything at one distance.
struct Views {
    scene::Image main, aux;
    explicit Views(const cv::Mat& picture) : main(scene::fromBgr(picture, PIXFMT_NV21)) {
        const int shift = std::max(2, picture.cols / 160);
        cv::Mat second;
        cv::copyMakeBorder(picture, second, 0, 0, 0, shift, cv::BORDER_REFLECT_101);
        aux = scene::fromBgr(second.colRange(shift, second.cols), PIXFMT_NV21);
    }
};

// The person in portrait mode.
cv::Mat portrait(const Person& person, const Views& views) {
    return capture(Camera(person.picture.size(), QVX_EFFECT_PORTRAIT), views.main, views.aux, person.faces) > 127;
}

// What a normal capture takes for its subject.
struct Subject {
    cv::Mat inDepth, mask;
    std::vector<FaceRect> boxes;
};

// In a flat scene the subject is all that the depth map shows.
Subject subjectOf(const Person& person, const Views& views) {
    const cv::Size size = person.picture.size();
    // Nothing is set off when more subjects are found than faces are known: here, one stands for all.
    const Camera camera(size, QVX_EFFECT_REFOCUS);
    const cv::Mat map = capture(camera, views.main, views.aux, std::vector<FaceRect>(5, person.faces[0]));
    std::vector<uint8_t> depths(map.begin<uint8_t>(), map.end<uint8_t>());
    std::sort(depths.begin(), depths.end());
    const int near = depths[depths.size() / 100], far = depths[depths.size() * 99 / 100];
    Subject subject;
    subject.inDepth = far - near < 6 ? cv::Mat::zeros(size, CV_8U) : cv::Mat(map < (near + far) / 2);  // else noise

    const SubjectBoxes& found = camera.handle->detectorResult;
    subject.boxes.assign(found.boxes, found.boxes + found.count);
    // The network's mask once more, before anything is done to it.
    RefocusEngine& engine = *camera.handle->engine;
    const cv::Rect part = dispSubjectRect(engine.capture.detectorRects, engine.capture.detectorCount,
                                          {engine.workWidth, engine.workHeight}, size);
    MaskNetTask task;
    dispStartMaskNet(&engine, &views.main.desc, &task, 0);
    cv::Mat mask(size, CV_8U);
    check(dispFinishMaskNet(nullptr, &task, part, &mask), "dispFinishMaskNet");
    subject.mask = mask > 127;
    return subject;
}

double overlap(const cv::Mat& found, const cv::Mat& mask) {
    const cv::Mat known = mask != 128, person = mask > 128;
    const int either = cv::countNonZero((found | person) & known);
    return either ? double(cv::countNonZero(found & person & known)) / either : 1;
}

double overlap(const FaceRect& a, const FaceRect& b) {
    const cv::Rect2d first(a.left, a.top, a.right - a.left, a.bottom - a.top);
    const cv::Rect2d second(b.left, b.top, b.right - b.left, b.bottom - b.top);
    const double common = (first & second).area();
    return common / (first.area() + second.area() - common);
}

Person readPerson(const std::string& file, const Table& faces, const Table& boxes) {
    Person person;
    person.picture = readPicture(file + ".jpg");
    cv::cvtColor(readPicture(file + ".png"), person.mask, cv::COLOR_BGR2GRAY);
    const double scale = 2000. / std::max(person.picture.cols, person.picture.rows);
    const cv::Size size(int(person.picture.cols * scale) & ~1, int(person.picture.rows * scale) & ~1);
    cv::resize(person.picture, person.picture, size, 0, 0, cv::INTER_CUBIC);
    cv::resize(person.mask, person.mask, size, 0, 0, cv::INTER_NEAREST);  // between 0 and 255 it is unknown
    findInMask(person);

    const std::string name = std::filesystem::path(file).filename();
    if (faces.count(name)) person.faces.clear();
    for (auto [row, end] = faces.equal_range(name); row != end; ++row) {
        const auto at = [&](int i) { return int32_t(std::stoi(row->second[i]) * scale); };
        person.faces.push_back({at(1), at(2), at(3), at(4)});
    }
    int64_t largest = 0;
    for (auto [row, end] = boxes.equal_range(name); row != end; ++row) {
        const auto& cells = row->second;
        const auto at = [&](int i, int side) { return int32_t(std::lround(std::stod(cells[i]) * side)); };
        const FaceRect box = {at(2, size.width), at(3, size.height), at(4, size.width), at(5, size.height)};
        const int64_t area = int64_t(box.right - box.left) * (box.bottom - box.top);
        if (cells[1] == "person" && area > largest) person.box = box, largest = area;
    }
    return person;
}

void printTable(const std::map<std::string, Sum>& sums) {
    std::puts("group       pictures  portrait  subject  depth  found");
    for (const auto& [group, sum] : sums)
        std::printf("%-12s %7d     %.3f    %.3f  %.3f  %5d\n", group.c_str(), sum.pictures,
                    sum.overlaps[0] / sum.pictures, sum.overlaps[1] / sum.pictures, sum.overlaps[2] / sum.pictures,
                    sum.found);
}

// Picture with the detector's boxes, and what the three masks cut out.
void writeSheet(const std::string& file, const Person& person, const std::vector<FaceRect>& boxes,
                const cv::Mat (&masks)[3]) {
    cv::Mat sheet = person.picture.clone();
    for (const FaceRect& box : boxes)
        cv::rectangle(sheet, {box.left, box.top}, {box.right, box.bottom}, {0, 0, 255}, 2);
    for (const cv::Mat& mask : masks) {
        cv::Mat cutOut(mask.size(), CV_8UC3, cv::Scalar(0, 160, 0));
        person.picture.copyTo(cutOut, mask);
        cv::hconcat(sheet, cutOut, sheet);
    }
    writePicture(file, sheet);
}

void run(const std::string& folder, const std::string& out) {
    const Table faces = readTable(folder + "/faces.csv"), boxes = readTable(folder + "/boxes.csv");
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder))
        if (entry.path().extension() == ".jpg") names.push_back(entry.path().stem());
    std::sort(names.begin(), names.end());

    std::map<std::string, Sum> sums;
    for (const std::string& name : names) {
        const Person person = readPerson(folder + "/" + name, faces, boxes);
        if (person.faces.empty()) continue;  // nobody there
        const Views views(person.picture);
        const Subject subject = subjectOf(person, views);
        const cv::Mat masks[3] = {portrait(person, views), subject.mask, subject.inDepth};
        double overlaps[3];
        std::transform(masks, masks + 3, overlaps, [&](const cv::Mat& mask) { return overlap(mask, person.mask); });

        Sum& sum = sums[name.substr(0, name.find_first_of("-_"))];
        ++sum.pictures;
        for (int i = 0; i < 3; ++i) sum.overlaps[i] += overlaps[i];
        sum.found += std::any_of(subject.boxes.begin(), subject.boxes.end(),
                                 [&](const FaceRect& box) { return overlap(box, person.box) >= 0.5; });
        if (out.empty()) continue;
        std::printf("%-16s %.3f  %.3f  %.3f\n", name.c_str(), overlaps[0], overlaps[1], overlaps[2]);
        writeSheet(out + "/" + name + ".jpg", person, subject.boxes, masks);
    }
    printTable(sums);
}

}  // namespace

int main(int argc, char** argv) {
    if (argc < 2) {
        std::fprintf(stderr, "measure_people FOLDER [PICTURES]\n");
        return 2;
    }
    try {
        run(argv[1], argc > 2 ? argv[2] : "");
        return 0;
    } catch (const std::exception& e) {
        std::fprintf(stderr, "%s.\n", e.what());
        return 1;
    }
}
