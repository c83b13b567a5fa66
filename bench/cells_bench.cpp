// Cell tables, on a board of 10 by 10 inches: 1550 cells each way.

#include <algorithm>
#include <cstdint>
#include <random>
#include <vector>

#include <benchmark/benchmark.h>

#include "vez/midlevel.h"

namespace {

struct box_t {
    int32_t x1, y1, x2, y2;
};

// What lies on the board.
enum kind_t {
    small_boxes,
    tracks,
    contour
};

constexpr int32_t board = 1550;

std::vector<box_t> make_boxes(kind_t kind, int32_t count) {
    std::mt19937 random(1);
    const auto below = [&](int32_t limit) { return static_cast<int32_t>(random() % static_cast<uint32_t>(limit)); };
    std::vector<box_t> boxes;
    int32_t x = board / 2, y = board / 2;
    for (int32_t i = 0; i < count; ++i) {
        int32_t width = below(3), height = below(3);
        if (kind == tracks && i % 4 == 0) (i % 8 == 0 ? width : height) = below(300);
        if (kind == contour) {  // each edge begins near the one before
            x = std::clamp(x + below(3) - 1, 0, board);
            y = std::clamp(y + below(3) - 1, 0, board);
            width = below(2), height = below(2);
        } else {
            x = below(board);
            y = below(board);
        }
        boxes.push_back({x, y, x + width, y + height});
    }
    return boxes;
}

int32_t fill(const std::vector<box_t> &boxes) {
    int32_t id = 0;
    vez__2d_create(0, 0, nullptr, &id);
    for (size_t i = 0; i < boxes.size(); ++i) {
        const box_t &box = boxes[i];
        vez__2d_update(id, box.x1, box.y1, box.x2, box.y2, static_cast<int32_t>(i));
    }
    return id;
}

void enter(benchmark::State &state) {
    const std::vector<box_t> boxes =
        make_boxes(static_cast<kind_t>(state.range(0)), static_cast<int32_t>(state.range(1)));
    for (auto _ : state)
        vez__2d_delete(fill(boxes));
    state.SetItemsProcessed(state.iterations() * state.range(1));
}

void search(benchmark::State &state) {
    const std::vector<box_t> boxes =
        make_boxes(static_cast<kind_t>(state.range(0)), static_cast<int32_t>(state.range(1)));
    const int32_t id = fill(boxes);
    vez__sort_ind_list_t list;
    vez__sort_ind_list_construct(&list, 100, 100);
    int64_t found = 0;
    for (auto _ : state) {
        for (const box_t &box : boxes) {
            vez__2d_find(id, box.x1, box.y1, box.x1 + 1, box.y1 + 1, 0, &list);
            found += list.num;
        }
    }
    state.SetItemsProcessed(state.iterations() * state.range(1));
    state.counters["found"] = static_cast<double>(found) / static_cast<double>(state.items_processed());
    vez__sort_ind_list_destruct(&list);
    vez__2d_delete(id);
}

void strips(benchmark::State &state) {
    const std::vector<box_t> boxes = make_boxes(small_boxes, 100000);
    const int32_t id = fill(boxes);
    vez__sort_ind_list_t list;
    vez__sort_ind_list_construct(&list, 100, 100);
    size_t i = 0;
    int64_t found = 0;
    for (auto _ : state) {
        const box_t &box = boxes[i++ % boxes.size()];
        vez__2d_find(id, box.x1, box.y1, 32767, box.y1, 0, &list);
        found += list.num;
    }
    state.counters["found"] = static_cast<double>(found) / static_cast<double>(state.iterations());
    vez__sort_ind_list_destruct(&list);
    vez__2d_delete(id);
}

void whole_grid(benchmark::State &state) {
    const int32_t id = fill(make_boxes(small_boxes, 100000));
    vez__sort_ind_list_t list;
    vez__sort_ind_list_construct(&list, 100, 100);
    for (auto _ : state)
        vez__2d_find(id, -32768, -32768, 32767, 32767, 0, &list);
    vez__sort_ind_list_destruct(&list);
    vez__2d_delete(id);
}

void remove(benchmark::State &state) {
    const std::vector<box_t> boxes = make_boxes(small_boxes, static_cast<int32_t>(state.range(0)));
    for (auto _ : state) {
        state.PauseTiming();
        const int32_t id = fill(boxes);
        state.ResumeTiming();
        for (size_t i = 0; i < boxes.size(); ++i)
            vez__2d_remove(id, static_cast<int32_t>(i));
        state.PauseTiming();
        vez__2d_delete(id);
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

// A table of a few edges, made for one contour and deleted.
void small_table(benchmark::State &state) {
    const std::vector<box_t> boxes = make_boxes(contour, static_cast<int32_t>(state.range(0)));
    vez__sort_ind_list_t list;
    vez__sort_ind_list_construct(&list, 100, 100);
    for (auto _ : state) {
        const int32_t id = fill(boxes);
        for (const box_t &box : boxes)
            vez__2d_find(id, box.x1, box.y1, box.x2, box.y2, 0, &list);
        vez__2d_delete(id);
    }
    vez__sort_ind_list_destruct(&list);
}

void memory(benchmark::State &state) {
    const bool plain = state.range(0) == 0;
    std::vector<void *> blocks(100);
    for (auto _ : state) {
        for (size_t i = 0; i < blocks.size(); ++i) {
            const size_t size = 16 + i * 7 % 200;
            blocks[i] = plain ? std::malloc(size) : vez__mem_malloc(size, 1, __FILE__, __LINE__);
            benchmark::DoNotOptimize(blocks[i]);
        }
        for (void *block : blocks)
            plain ? std::free(block) : vez__mem_free(block, 1, __FILE__, __LINE__);
    }
    state.SetItemsProcessed(state.iterations() * static_cast<int64_t>(blocks.size()));
}

BENCHMARK(enter)->ArgsProduct({{small_boxes, tracks, contour}, {1000, 100000, 1000000}})->Unit(benchmark::kMillisecond);
BENCHMARK(search)
    ->ArgsProduct({{small_boxes, tracks, contour}, {1000, 100000, 1000000}})
    ->Unit(benchmark::kMillisecond);
BENCHMARK(strips);
BENCHMARK(whole_grid);
BENCHMARK(remove)->Arg(1000)->Arg(1000000)->Unit(benchmark::kMillisecond);
BENCHMARK(small_table)->Arg(4)->Arg(20)->Arg(100);
BENCHMARK(memory)->ArgName("vez")->Arg(0)->Arg(1);

}  // namespace
