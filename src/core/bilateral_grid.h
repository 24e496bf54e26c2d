// The grid of the fast bilateral solver.
//
// The picture is cut into square cells, the colours of each cell into bins: what occurs is a vertex. Vertices are
// neighbours when their colours differ by one bin in one channel within a cell, or when they have the same colour in
// cells side by side.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "platform/memory.h"
#include "platform/task_pool.h"

struct BilateralGrid {
    int32_t rows = 0, cols = 0;
    int32_t cellSide = 0;
    int32_t vertexCount = 0;
    Buffer<int32_t> pixelVertex;  // the vertex of each pixel, row by row

    // A list for each vertex: itself and its neighbours, ascending. Eight lists lie side by side, entry e of list i at
    // neighbours[sliceStart[i / 8] + 8 * e + i % 8]. Within each block of vertices the lists are sorted by length, so
    // that the eight hardly differ in it; shorter ones are filled up with vertex 0.
    static constexpr int32_t kBlock = 2048;
    Buffer<int32_t> listVertex;  // whose list it is; whole slices, with empty lists beyond the last vertex
    Buffer<uint8_t> listLength;
    std::vector<int32_t> sliceStart;
    Buffer<int32_t> neighbours;
    Buffer<int32_t> selfEntry;  // of each vertex: where in neighbours its list names itself

    // Calls body(vertex, first, end) for every vertex: its list is every eighth entry of neighbours from first on.
    template <class Body>
    void forEachList(Body body) const {
        for (size_t i = 0; i < listVertex.size(); ++i) {
            const int32_t first = sliceStart[i / 8] + static_cast<int32_t>(i % 8);
            if (listLength[i]) body(listVertex[i], first, first + 8 * listLength[i]);
        }
    }
};

// Gives the colour bins of one picture row, three bytes a pixel in one word: 0x00aabbcc.
using BilateralBins = std::function<void(int32_t row, uint32_t* bins)>;

// cellSide: pixels, at most 181. The pool only shares out the work. All functions throw std::bad_alloc.
void buildBilateralGrid(BilateralGrid* grid, ParallelEngine* pool, int32_t rows, int32_t cols, int32_t cellSide,
                        const BilateralBins& bins);

// out = B * in, where B has 10 on its diagonal and 1 between neighbours.
void bilateralBlur(const BilateralGrid& grid, const float* in, float* out);
// How many pixels each vertex has.
std::vector<int32_t> bilateralPixelCounts(const BilateralGrid& grid);
