// Somebody drawn, whom the carried networks take for a person.
#pragma once

#include <opencv2/imgproc.hpp>

#include "support/scene.h"

inline scene::Scene wall(int width, int height, cv::Scalar colour = {150, 190, 170}) {
    scene::Scene s;
    s.width = width;
    s.height = height;
    s.shapes = {{scene::Shape::Rectangle, -40, -40, float(width + 80), float(height + 80), 3, colour, 30}};
    return s;
}

// Adds head, neck, hair and shirt to a scene, as they fill one of 640 x 480, scaled and moved. Answers the face.
// Without the neck it depends on the networks' last training whether they see one person.
inline FaceRect addPerson(scene::Scene& s, float scale = 1, float x = 0, float y = 0,
                          cv::Scalar shirt = {150, 70, 40}) {
    const cv::Scalar skin(130, 160, 210), hair(30, 40, 60);
    const auto add = [&](float left, float top, float width, float height, float disparity, cv::Scalar colour,
                         float texture) {
        s.shapes.push_back({scene::Shape::Ellipse, x + scale * left, y + scale * top, scale * width, scale * height,
                            disparity, colour, texture});
    };
    add(180, 270, 280, 420, 15, shirt, 20);
    add(250, 80, 140, 190, 15.5f, hair, 20);
    add(290, 200, 60, 105, 15.5f, skin, 10);
    add(265, 115, 110, 150, 16, skin, 10);
    return {int(x + scale * 265), int(y + scale * 115), int(x + scale * 375), int(y + scale * 265)};
}

// How much of the scene's main view belongs to people: what is nearer than the things around them.
inline cv::Mat peopleOf(const scene::Capture& capture) { return capture.disparity >= 15; }

// A picture as a phone takes it that is held so that faces get this code.
inline cv::Mat turned(const cv::Mat& upright, int32_t faceCode) {
    if (faceCode == 1) return upright;
    cv::Mat picture;
    cv::rotate(upright, picture,
               faceCode == 2   ? cv::ROTATE_90_COUNTERCLOCKWISE
               : faceCode == 3 ? cv::ROTATE_90_CLOCKWISE
                               : cv::ROTATE_180);
    return picture;
}

// Where a face of the upright picture, of this size, lies in that one.
inline FaceRect turned(const FaceRect& face, cv::Size upright, int32_t faceCode) {
    cv::Mat inFace = cv::Mat::zeros(upright, CV_8U);
    inFace(cv::Range(face.top, face.bottom), cv::Range(face.left, face.right)) = 255;
    const cv::Rect box = cv::boundingRect(turned(inFace, faceCode));
    return {box.x, box.y, box.br().x, box.br().y};
}
