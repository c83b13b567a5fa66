// Checks at the door of a function, and the trace after a failed callee.
//
// A source file names its module before it includes anything:
//
//     #define MAT_MODULE "mat/mat_cont"
//     #include "kernel/base/check.h"
//
// The logged text of a check is its own condition with its macros expanded, so that nobody types it twice. An exported
// function checks what it was given, one condition a line; behind the door functions trust each other and use assert.
#pragma once

#include <cstdint>
#include <new>

#include "mat/cont.h"
#include "vez/lowlevel.h"

#ifndef MAT_MODULE
#error "name the module first: #define MAT_MODULE \"mat/mat_...\""
#endif

using ullong = unsigned long long;

// Conditions that recur. Their expansions are part of the log, spaces included.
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

// Returns `result` (a status code, or whatever the function returns) when the condition fails: logged and sounded.
#define CHECK(condition, result)                                         \
    do {                                                                 \
        if (!(condition)) {                                              \
            mat_check_failed(MAT_TEXT(condition), MAT_MODULE, __LINE__); \
            return result;                                               \
        }                                                                \
    } while (0)

// The same in a function that returns nothing.
#define CHECK_VOID(condition) CHECK(condition, )

// The same where the log says something else than the condition.
#define CHECK_AS(condition, text, result)                 \
    do {                                                  \
        if (!(condition)) {                               \
            mat_check_failed(text, MAT_MODULE, __LINE__); \
            return result;                                \
        }                                                 \
    } while (0)

// A soft check: the condition's value. A failure is logged without console and signal, and the caller goes on.
#define SOFT_CHECK(condition) \
    ((condition) ? true : (mat_check_failed_softly(MAT_TEXT(condition), MAT_MODULE, __LINE__), false))

// Calls a function that returns a status; a failure is traced here and returned unchanged.
#define TRY(call)                                        \
    do {                                                 \
        if (const int32_t status_ = (call)) {            \
            vez__log_status_check(MAT_MODULE, __LINE__); \
            return status_;                              \
        }                                                \
    } while (0)

void mat_check_failed(const char *condition, const char *module, int32_t line);
void mat_check_failed_softly(const char *condition, const char *module, int32_t line);

// Runs the body of an exported function that uses containers: no exception leaves, running out of memory above all.
template <class Body>
int32_t mat_at_door(int32_t alloc_code, Body &&body) noexcept {
    try {
        return body();
    } catch (...) {
        return alloc_code;
    }
}
