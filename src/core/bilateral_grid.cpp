// Finds the vertices of a picture's bilateral grid and who neighbours whom.
//
// Vertices are numbered cell by cell in reading order, and within a cell as their colours first occur. So the pixels
// of a row of cells share a run of vertices, and every neighbour list is short and local.
#include <algorithm>

#include "core/bilateral_grid.h"
#include "platform/large_memory.h"

namespace {

constexpr int32_t kNone = INT32_MIN;
constexpr int kChannels = 3;

// The vertices of one cell: a small hash table from colour to local number. Clear it before use.
class Cell {
public:
    // How much memory it takes.
    static size_t words(int32_t cellSide) { return size_t(cellSide) * cellSide + slotsFor(cellSide) / 2; }
    Cell(int32_t cellSide, uint32_t* memory)
        : colours(memory), slots_(reinterpret_cast<uint16_t*>(memory + size_t(cellSide) * cellSide)),
          slotCount_(slotsFor(cellSide)) {
        for (uint32_t slots = slotCount_; slots > 1; slots /= 2) --shift_;
    }
    void clear(int32_t newBase) {
        std::fill_n(slots_, slotCount_, uint16_t(0));
        count = 0;
        base = newBase;
    }
    // The local number, or -1.
    int32_t find(uint32_t colour) const { return int32_t(slots_[locate(colour)]) - 1; }
    int32_t findOrAdd(uint32_t colour) {
        const uint32_t slot = locate(colour);
        if (!slots_[slot]) {
            colours[count] = colour;
            slots_[slot] = static_cast<uint16_t>(++count);
        }
        return int32_t(slots_[slot]) - 1;
    }
    uint32_t* colours;  // in the order in which they occurred
    int32_t count = 0;
    int32_t base = 0;  // number of the first vertex

private:
    static uint32_t slotsFor(int32_t cellSide) {
        uint32_t slots = 2;
        while (slots < uint32_t(cellSide) * cellSide * 2) slots *= 2;
        return slots;
    }
    uint32_t locate(uint32_t colour) const {
        uint32_t slot = (colour * 0x9E3779B1u) >> shift_;
        while (slots_[slot] && colours[slots_[slot] - 1] != colour) slot = (slot + 1) & (slotCount_ - 1);
        return slot;
    }
    uint16_t* slots_;  // local number + 1; 0 is free
    uint32_t slotCount_;
    int shift_ = 32;
};

// Cells side by side, in one block of memory.
struct CellRow {
    CellRow(int32_t count, int32_t cellSide) : memory(count * Cell::words(cellSide)) {
        for (int32_t c = 0; c < count; ++c) cells.emplace_back(cellSide, memory.data() + c * Cell::words(cellSide));
    }
    Buffer<uint32_t> memory;
    std::vector<Cell> cells;
};

// Neighbours of one vertex, numbered within its band: other bands lie below 0 or beyond the band's count.
struct Links {
    int32_t up = kNone, left = kNone, right = kNone, down = kNone;
    int16_t colour[2 * kChannels];  // vertices of the same cell, relative to this one
    int32_t colours = 0;
};
using LinkList = std::vector<Links, LargeMemory<Links>>;

struct Band {
    int32_t offset = 0;  // number of its first vertex in the whole grid
    LinkList links;
    int32_t rowCount = 0;  // of cells. Three are kept: the first, and the last two
    std::vector<CellRow> rows;
    std::vector<Cell>& row(int32_t i) { return rows[i > 0 ? 1 + i % 2 : 0].cells; }
};

void linkWithinCell(const Cell& cell, Links* links) {
    for (int32_t i = 0; i < cell.count; ++i)
        for (int channel = 0; channel < kChannels; ++channel) {
            const uint32_t unit = 1u << (8 * channel), colour = cell.colours[i];
            if ((colour & (255 * unit)) == 255 * unit) continue;
            const int32_t j = cell.find(colour + unit);
            if (j < 0) continue;
            links[i].colour[links[i].colours++] = static_cast<int16_t>(j - i);
            links[j].colour[links[j].colours++] = static_cast<int16_t>(i - j);
        }
}

void buildBand(const BilateralGrid& grid, const BilateralBins& binsOf, int32_t firstRow, int32_t endRow, Band* band) {
    const int32_t side = grid.cellSide, cols = grid.cols, across = (cols + side - 1) / side;
    for (int i = 0; i < 3; ++i) band->rows.emplace_back(across, side);
    std::vector<uint32_t> bins(size_t(side) * cols);
    LinkList& links = band->links;
    links.reserve(size_t(endRow - firstRow) * cols / 16);

    for (int32_t y0 = firstRow; y0 < endRow; y0 += side, ++band->rowCount) {
        const std::vector<Cell>& above = band->row(band->rowCount - 1);
        std::vector<Cell>& current = band->row(band->rowCount);
        const int32_t height = std::min(side, endRow - y0);
        for (int32_t y = 0; y < height; ++y) binsOf(y0 + y, bins.data() + size_t(y) * cols);
        for (int32_t c = 0; c < across; ++c) {
            const int32_t x0 = c * side, width = std::min(side, cols - x0);
            Cell& cell = current[c];
            cell.clear(static_cast<int32_t>(links.size()));
            for (int32_t y = 0; y < height; ++y) {
                const uint32_t* in = bins.data() + size_t(y) * cols + x0;
                int32_t* out = grid.pixelVertex.data() + size_t(y0 + y) * cols + x0;
                for (int32_t x = 0; x < width; ++x)
                    out[x] = x && in[x] == in[x - 1] ? out[x - 1] : cell.base + cell.findOrAdd(in[x]);
            }
            links.resize(links.size() + cell.count);
            linkWithinCell(cell, links.data() + cell.base);
            for (int32_t i = 0; i < cell.count; ++i) {
                const int32_t v = cell.base + i;
                if (const int32_t j = c ? current[c - 1].find(cell.colours[i]) : -1; j >= 0) {
                    links[v].left = current[c - 1].base + j;
                    links[links[v].left].right = v;
                }
                if (const int32_t j = y0 > firstRow ? above[c].find(cell.colours[i]) : -1; j >= 0) {
                    links[v].up = above[c].base + j;
                    links[links[v].up].down = v;
                }
            }
        }
    }
}

// Links the cells on both sides of the cut between two bands.
void linkBands(Band* upper, Band* lower) {
    if (upper->rowCount == 0) return;
    const int32_t upperCount = static_cast<int32_t>(upper->links.size());
    for (size_t c = 0; c < lower->row(0).size(); ++c) {
        const Cell &from = lower->row(0)[c], &to = upper->row(upper->rowCount - 1)[c];
        for (int32_t i = 0; i < from.count; ++i) {
            const int32_t j = to.find(from.colours[i]);
            if (j < 0) continue;
            const int32_t v = from.base + i, u = to.base + j;
            lower->links[v].up = u - upperCount;
            upper->links[u].down = v + upperCount;
        }
    }
}

constexpr int32_t kLongest = 1 + 2 * kChannels + 4;

int32_t lengthOf(const Links& l) {
    return 1 + l.colours + (l.up != kNone) + (l.left != kNone) + (l.right != kNone) + (l.down != kNone);
}

// Decides which vertex's list stands where.
void sortLists(BilateralGrid* grid, const std::vector<Band>& bands) {
    const int32_t slices = (grid->vertexCount + 7) / 8;
    std::vector<uint8_t> length(size_t(slices) * 8);
    for (const Band& band : bands)
        for (size_t i = 0; i < band.links.size(); ++i)
            length[band.offset + i] = static_cast<uint8_t>(lengthOf(band.links[i]));

    grid->listVertex = Buffer<int32_t>(length.size());
    grid->listLength = Buffer<uint8_t>(length.size());
    grid->sliceStart.assign(slices + 1, 0);
    for (int32_t first = 0; first < slices * 8; first += BilateralGrid::kBlock) {
        const int32_t end = std::min(first + BilateralGrid::kBlock, slices * 8);
        int32_t next[kLongest + 1] = {};  // the place of the next list of each length
        for (int32_t v = first; v < end; ++v) ++next[length[v]];
        for (int32_t n = kLongest, place = end; n >= 0; --n) next[n] = place -= next[n];
        for (int32_t v = first; v < end; ++v) {
            const int32_t i = next[length[v]]++;
            grid->listVertex[i] = v;
            grid->listLength[i] = length[v];
        }
        for (int32_t i = first; i < end; i += 8)
            grid->sliceStart[i / 8 + 1] = grid->sliceStart[i / 8] + 8 * grid->listLength[i + 7];
    }
}

// Every vertex in turn, from the first on, adds itself to the lists of its neighbours: so these come out ascending.
void writeLists(BilateralGrid* grid, ParallelEngine* pool, const std::vector<Band>& bands) {
    grid->neighbours = Buffer<int32_t>(grid->sliceStart.back());
    std::fill(grid->neighbours.begin(), grid->neighbours.end(), 0);
    grid->selfEntry = Buffer<int32_t>(grid->vertexCount);
    std::vector<int32_t> next(grid->vertexCount);  // entry of each list
    grid->forEachList([&](int32_t v, int32_t first, int32_t) { next[v] = first; });

    const int32_t bandCount = static_cast<int32_t>(bands.size());
    runBands(pool, bandCount, bandCount, 1, [&](int b, int32_t, int32_t) {
        const int32_t offset = bands[b].offset, count = static_cast<int32_t>(bands[b].links.size());
        const Links* links = bands[b].links.data();
        auto add = [&](int32_t v, int32_t to) {
            grid->neighbours[next[offset + to]] = offset + v;
            next[offset + to] += 8;
        };
        for (int32_t v = 0; v < count; ++v)
            if (links[v].up < 0 && links[v].up != kNone) add(links[v].up, v);
        for (int32_t v = 0; v < count; ++v) {
            const Links& l = links[v];
            for (int32_t to : {l.up, l.left, l.right, l.down})
                if (to >= 0 && to < count) add(v, to);
            for (int32_t i = 0; i < l.colours; ++i) add(v, v + l.colour[i]);
            grid->selfEntry[offset + v] = next[offset + v];
            add(v, v);
        }
        for (int32_t v = 0; v < count; ++v)
            if (links[v].down >= count) add(links[v].down, v);
    });
}

}  // namespace

void buildBilateralGrid(BilateralGrid* grid, ParallelEngine* pool, int32_t rows, int32_t cols, int32_t cellSide,
                        const BilateralBins& bins) {
    grid->rows = rows;
    grid->cols = cols;
    grid->cellSide = cellSide;
    grid->pixelVertex = Buffer<int32_t>(size_t(rows) * cols);

    const int32_t cellRows = (rows + cellSide - 1) / cellSide;
    const int32_t wanted = pool ? static_cast<int32_t>(parallelEngineThreadCount(pool)) + 1 : 1;
    const int32_t bandCount = std::max(1, std::min(wanted, cellRows));
    std::vector<Band> bands(bandCount);
    runBands(pool, bandCount, rows, cellSide,
             [&](int band, int32_t first, int32_t end) { buildBand(*grid, bins, first, end, &bands[band]); });

    grid->vertexCount = 0;
    for (size_t b = 0; b < bands.size(); ++b) {
        bands[b].offset = grid->vertexCount;
        grid->vertexCount += static_cast<int32_t>(bands[b].links.size());
        if (b) linkBands(&bands[b - 1], &bands[b]);
    }
    runBands(pool, bandCount, rows, cellSide, [&](int band, int32_t first, int32_t end) {
        const int32_t offset = bands[band].offset;
        int32_t* v = grid->pixelVertex.data();
        for (size_t i = size_t(first) * cols; offset && i < size_t(end) * cols; ++i) v[i] += offset;
    });
    sortLists(grid, bands);
    writeLists(grid, pool, bands);
}
