// Steps of building that several layer kinds share.
#include "nn/layer.h"

void McnnLayerUnit::readInOut(DescriptionReader& words) {
    pstInpTens = {words.tensor()};
    pstOutTens = {words.tensor()};
}

void McnnLayerUnit::readInOutInPlace(DescriptionReader& words) {
    readInOut(words);
    iIsOutPlace = tensorNumber(input().iImgId) != tensorNumber(output().iImgId);
}

void McnnLayerUnit::checkSameSize(const char* message) const {
    if (!input().sameSize(output())) refuse(MCNN_BAD_DESCRIPTION, "%s", message);
}

void McnnLayerUnit::checkInPlace(const char* message) const {
    if (iIsOutPlace) refuse(MCNN_BAD_DESCRIPTION, "%s", message);
}
