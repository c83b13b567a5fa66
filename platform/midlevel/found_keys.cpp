// The list that a search fills.

#include <algorithm>
#include <bit>

#include "box_tree.h"

namespace cells {

namespace {

constexpr int32_t few = 48;  // values up to which comparing each with each is fastest

// Each value goes where the number of smaller ones says. Answers false, with nothing changed, when two are equal.
bool sort_few(int32_t *values, int32_t count) {
    int32_t sorted[few];
    int32_t sum = 0;
    for (int32_t i = 0; i < count; ++i) {
        int32_t smaller = 0;
        for (int32_t j = 0; j < count; ++j) smaller += values[j] < values[i];
        sorted[smaller] = values[i];
        sum += smaller;
    }
    if (sum != count * (count - 1) / 2) return false;
    std::copy(sorted, sorted + count, values);
    return true;
}

// Values that lie close together are marked in a row of bits. Answers false when there is no memory for it.
bool sort_by_marks(vez__sort_ind_list_t &list, int32_t least, size_t words) {
    auto *marks = static_cast<uint64_t *>(vez__mem_calloc(words, sizeof(uint64_t), 1, __FILE__, __LINE__));
    if (reinterpret_cast<uintptr_t>(marks) <= failed_address) return false;

    for (int32_t i = 0; i < list.num; ++i) {
        const uint32_t at = static_cast<uint32_t>(list.ind[i]) - static_cast<uint32_t>(least);
        marks[at / 64] |= uint64_t{1} << at % 64;
    }
    int32_t *end = list.ind;
    for (size_t word = 0; word < words; ++word) {
        for (uint64_t bits = marks[word]; bits != 0; bits &= bits - 1) {
            *end++ = static_cast<int32_t>(static_cast<uint32_t>(least) + static_cast<uint32_t>(word * 64) +
                                          static_cast<uint32_t>(std::countr_zero(bits)));
        }
    }
    list.num = static_cast<int32_t>(end - list.ind);
    vez__mem_free(marks, 1, __FILE__, __LINE__);
    return true;
}

}  // namespace

bool make_room(vez__sort_ind_list_t &list, int32_t more) {
    const int64_t wanted = int64_t{list.num} + std::max({more, list.growth, list.num / 2});
    if (wanted > INT32_MAX) return false;
    void *block = vez__mem_realloc(list.ind, sizeof(int32_t) * static_cast<size_t>(wanted), 1, __FILE__, __LINE__);
    if (reinterpret_cast<uintptr_t>(block) <= failed_address) return false;

    list.ind = static_cast<int32_t *>(block);
    list.alloc = static_cast<int32_t>(wanted);
    return true;
}

void sort_distinct(vez__sort_ind_list_t &list) {
    int32_t *end = list.ind + list.num;
    if (list.num <= 1 || (list.num <= few && sort_few(list.ind, list.num))) return;

    if (list.num > few) {
        const auto [least, greatest] = std::minmax_element(list.ind, end);
        const size_t words = static_cast<size_t>((int64_t{*greatest} - *least) / 64 + 1);
        if (words <= static_cast<size_t>(list.num) && sort_by_marks(list, *least, words)) return;
    }
    std::sort(list.ind, end);
    list.num = static_cast<int32_t>(std::unique(list.ind, end) - list.ind);
}

}  // namespace cells
