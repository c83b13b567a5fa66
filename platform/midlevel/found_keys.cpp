// The list that a search fills.

#include <algorithm>
#include <bit>
#include <cstring>

#include "cell_tree.h"

namespace cells {

namespace {

constexpr int32_t FEW = 48;  // values up to which comparing each with each is fastest

// Each value goes where the number of smaller ones says. Answers false, with nothing changed, when two are equal.
bool sort_few(int32_t *values, int32_t count) {
    int32_t sorted[FEW];
    int32_t sum = 0;
    for (int32_t i = 0; i < count; ++i) {
        int32_t smaller = 0;
        for (int32_t j = 0; j < count; ++j)
            smaller += values[j] < values[i];
        sorted[smaller] = values[i];
        sum += smaller;
    }
    if (sum != count * (count - 1) / 2) return false;
    std::copy(sorted, sorted + count, values);
    return true;
}

// Values that lie close together are marked in a row of bits, which stands in the list behind them.
bool sort_by_marks(vez__sort_ind_list_t &list, int32_t least, int32_t words) {
    constexpr int32_t VALUES_IN_WORD = sizeof(uint64_t) / sizeof(int32_t);
    const int32_t size = (words + 1) * VALUES_IN_WORD;
    if (list.alloc - list.num < size && !reserve_more(list, size)) return false;
    const int32_t behind = (list.num + VALUES_IN_WORD - 1) / VALUES_IN_WORD * VALUES_IN_WORD;
    auto *marks = reinterpret_cast<uint64_t *>(list.ind + behind);
    std::memset(marks, 0, sizeof(uint64_t) * static_cast<size_t>(words));

    for (int32_t i = 0; i < list.num; ++i) {
        const uint32_t at = static_cast<uint32_t>(list.ind[i]) - static_cast<uint32_t>(least);
        marks[at / 64] |= uint64_t{1} << at % 64;
    }
    int32_t *end = list.ind;
    for (int32_t word = 0; word < words; ++word) {
        for (uint64_t bits = marks[word]; bits != 0; bits &= bits - 1) {
            *end++ = static_cast<int32_t>(int64_t{least} + int64_t{word} * 64 + std::countr_zero(bits));
        }
    }
    list.num = static_cast<int32_t>(end - list.ind);
    return true;
}

}  // namespace

bool reserve_more(vez__sort_ind_list_t &list, int32_t more) {
    const int64_t wanted = int64_t{list.num} + std::max({more, list.growth, list.num / 2});
    if (wanted > INT32_MAX) return false;
    void *block = vez__mem_realloc(list.ind, sizeof(int32_t) * static_cast<size_t>(wanted), 1, __FILE__, __LINE__);
    if (reinterpret_cast<uintptr_t>(block) <= FAILED_ADDRESS) return false;

    list.ind = static_cast<int32_t *>(block);
    list.alloc = static_cast<int32_t>(wanted);
    return true;
}

bool sort_distinct(vez__sort_ind_list_t &list) {
    int32_t *end = list.ind + list.num;
    if (list.num <= 1) return true;
    if (list.num <= FEW) {
        if (sort_few(list.ind, list.num)) return true;
    } else {
        const auto [least, greatest] = std::minmax_element(list.ind, end);
        const int64_t words = (int64_t{*greatest} - *least) / 64 + 1;
        if (words <= list.num) return sort_by_marks(list, *least, static_cast<int32_t>(words));
    }
    std::sort(list.ind, end);
    list.num = static_cast<int32_t>(std::unique(list.ind, end) - list.ind);
    return true;
}

}  // namespace cells
