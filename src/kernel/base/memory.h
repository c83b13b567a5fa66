// Memory of the support library for typed arrays. Include kernel/base/check.h first: blocks are charged to MAT_MODULE.
#pragma once

#include <cstddef>
#include <memory>
#include <new>
#include <vector>

#include "kernel/base/check.h"

// A block's address is above 1000; these return null instead of a failed allocation.
template <class T>
T *mem_array(size_t count, const char *module, int32_t line) {
    void *block = vez__mem_calloc(count, sizeof(T), 1, module, line);
    return IS_PTR(block) ? static_cast<T *>(block) : nullptr;
}

template <class T>
T *mem_resize(T *array, size_t count, const char *module, int32_t line) {
    if (count > SIZE_MAX / sizeof(T)) return nullptr;
    void *block = vez__mem_realloc(array, count * sizeof(T), 1, module, line);
    return IS_PTR(block) ? static_cast<T *>(block) : nullptr;
}

// Zeroed array of `count` entries, charged to this line; null when there is no memory.
#define NEW_ARRAY(T, count) mem_array<T>(static_cast<size_t>(count), MAT_MODULE, __LINE__)

// The array moved to room for `count` entries, new ones not cleared; null leaves the old array valid.
#define RESIZE_ARRAY(array, count) mem_resize((array), static_cast<size_t>(count), MAT_MODULE, __LINE__)
#define FREE_ARRAY(array) vez__mem_free((array), 1, MAT_MODULE, __LINE__)

// An array that is freed at the end of the scope.
struct mat_array_free {
    void operator()(void *array) const { vez__mem_free(array, 1, "mat/containers", 0); }
};
template <class T>
using mat_array = std::unique_ptr<T[], mat_array_free>;

// Containers that live inside one call take their memory from the support library too, so that its limits, counts and
// failures hold for them. They throw std::bad_alloc: use mat_at_door around them.
template <class T>
struct mat_allocator {
    using value_type = T;
    mat_allocator() = default;
    template <class U>
    mat_allocator(const mat_allocator<U> &) {}
    T *allocate(size_t n) {
        if (n > SIZE_MAX / sizeof(T)) throw std::bad_alloc();
        void *block = vez__mem_malloc(n * sizeof(T), 1, "mat/containers", 0);
        if (!IS_PTR(block)) throw std::bad_alloc();
        return static_cast<T *>(block);
    }
    void deallocate(T *p, size_t) { vez__mem_free(p, 1, "mat/containers", 0); }
    friend bool operator==(const mat_allocator &, const mat_allocator &) { return true; }
};

template <class T>
using mat_vector = std::vector<T, mat_allocator<T>>;

// Holds a contour or polygon and frees it at the end of the scope, unless it is released to somebody.
struct mat_cont_holder {
    mat__cont_rec_t *cont = nullptr;
    mat_cont_holder() = default;
    explicit mat_cont_holder(mat__cont_rec_t *owned) : cont(owned) {}
    mat_cont_holder(const mat_cont_holder &) = delete;
    mat_cont_holder &operator=(const mat_cont_holder &) = delete;
    ~mat_cont_holder() { reset(); }
    void reset(mat__cont_rec_t *next = nullptr) {
        if (cont) mat__cont_free(cont);
        cont = next;
    }
    mat__cont_rec_t *release() {
        mat__cont_rec_t *given = cont;
        cont = nullptr;
        return given;
    }
    mat__cont_rec_t **operator&() { return &cont; }
    operator mat__cont_rec_t *() const { return cont; }
    mat__cont_rec_t *operator->() const { return cont; }
};
