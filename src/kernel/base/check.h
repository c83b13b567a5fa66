// Argument checks of exported functions, and the trace after a failed callee.
//
// A source file names its module before it includes anything; modules.h gives the module's two usual statuses.
//
//     #define MAT_MODULE "mat/mat_cont"
//     #include "kernel/base/check.h"
//
// The logged text of a check is its own condition with its macros expanded, so that nobody types it twice. These texts
// are fixed: hosts search their logs for them. So the names in a condition cannot change freely. Where a text doesn't
// suit the code, the condition is written plainly and the text quoted beside it:
//
//     CHECK_AS(method <= MAT_COP_METHOD_BLAZE, "method != method");
//
// An exported function checks its arguments, one condition a line; inner functions trust their callers and use assert.
#pragma once

#include <cassert>
#include <cstdint>
#include <new>

#include "kernel/base/modules.h"
#include "mat/records.h"
#include "vez/lowlevel.h"

#ifndef MAT_MODULE
#error "name the module first: #define MAT_MODULE \"mat/mat_...\""
#endif

using ullong = unsigned long long;

// Conditions that recur. Their expansions are part of the log, spaces included. No object lies at an address up to
// 1000: such a pointer is null, a member of a record at null, or a small number in the place of a pointer.
// clang-format off
#define IS_PTR(p) ((ullong)(p) > 1000)
#define IS_CONT(c) (((c)->flags.type) == 0 && (((c)+1)->flags.type) == 2)
#define IS_POLY(p) (((p)->flags.type) == 1 && (((p)+1)->flags.type) == 2 )
#define IS_CHECKED_POLY(p) ( IS_POLY(p) && ((p)->e.poly.flags.is_checked))
#define IS_CONT_OR_POLY(c) (IS_CONT(c) || IS_CHECKED_POLY(c))
#define IS_IND_INH(c) (IS_CONT(c) && ((c)->e.hdr.flags.is_inh) && ((c)->e.hdr.h_ind_id) != (-1))
#define IS_EDGE(e) ( (((e)->flags.type) == 3) || (((e)->flags.type) == 4))
#define SIZE_OF(v) ((v)>0 ? (v) : -(v))
// clang-format on

#define MAT_TEXT(...) MAT_TEXT_AS_IS(__VA_ARGS__)
#define MAT_TEXT_AS_IS(...) #__VA_ARGS__

// The status that a check names, or else the module's usual one.
#define MAT_STATUS_OR_USUAL(...) MAT_FIRST(__VA_ARGS__ __VA_OPT__(, ) int32_t{mat_module(MAT_MODULE).check_status}, )
#define MAT_FIRST(first, ...) first

// FAIL_CHECK(text) or FAIL_CHECK(text, result): logs the text as a failed check, sounds the error signal and returns.
#define FAIL_CHECK(text, ...) return mat_check_failed(text, MAT_MODULE, __LINE__), MAT_STATUS_OR_USUAL(__VA_ARGS__)

// CHECK(condition) or CHECK(condition, result): fails in that way unless the condition holds.
#define CHECK(condition, ...) CHECK_AS(condition, MAT_TEXT(condition), __VA_ARGS__)

// The same where the log says something else than the condition.
#define CHECK_AS(condition, text, ...)                   \
    do {                                                 \
        if (!(condition)) FAIL_CHECK(text, __VA_ARGS__); \
    } while (0)

// The same for the result of an allocation: it returns the module's status for lack of memory.
#define CHECK_ALLOC(condition) CHECK_ALLOC_AS(condition, MAT_TEXT(condition))
#define CHECK_ALLOC_AS(condition, text) CHECK_AS(condition, text, int32_t{mat_module(MAT_MODULE).memory_status})

// The same in a function that returns nothing.
#define CHECK_VOID(condition) CHECK(condition, void())

// A soft check: the condition's value. A failure is logged without console and signal, and the caller goes on.
#define SOFT_CHECK(condition) SOFT_CHECK_AS(condition, MAT_TEXT(condition))
#define SOFT_CHECK_AS(condition, text) \
    ((condition) ? true : (mat_check_failed_softly(text, MAT_MODULE, __LINE__), false))

// Calls a function that returns a status; a failure is traced here and returned unchanged.
#define TRY(call)                                             \
    do {                                                      \
        if (const int32_t status_ = (call)) {                 \
            mat_callee_failed(status_, MAT_MODULE, __LINE__); \
            return status_;                                   \
        }                                                     \
    } while (0)

void mat_check_failed(const char *condition, const char *module, int32_t line);
void mat_check_failed_softly(const char *condition, const char *module, int32_t line);
void mat_callee_failed(int32_t status, const char *module, int32_t line);

// Grows with each allocation that fails, in cell tables and index lists too. See mat_memory_watch.
inline int64_t mat_failed_allocations = 0;

// Runs the body of an exported function that uses containers: no exception leaves, running out of memory above all.
template <class Body>
int32_t mat_no_throw(int32_t memory_status, Body &&body) noexcept {
    try {
        return body();
    } catch (...) {
        return memory_status;
    }
}
