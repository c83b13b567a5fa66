// Point sets: growth, duplicates, shape lists beside them.
#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "kernel/base/num.h"
#include "kernel/int/int.h"
#include "mat/list.h"
#include "support/alloc_failure.h"
#include "support/contours.h"

namespace {

// Exercises growable point sets and shape lists directly, checking how much room they allocate as
// well as what they hold. Each test fills a container and then reads its fields to see growth, the
// order left after removing duplicates, or the number of links to a shared contour; one makes
// allocations fail. This wrapper ties construct and destruct to a scope, so an ASSERT that leaves
// a test early still releases the arrays.
struct point_set_t : mat__ip_t {
    explicit point_set_t(int32_t capacity) : mat__ip_t{} { mat__int_construct(this, capacity); }
    ~point_set_t() { mat__int_destruct(this); }
};

TEST(point_set, grows_by_200) {
    point_set_t set(2);
    std::vector<int32_t> rooms;
    for (int32_t i = 0; i < 203; ++i) {
        // An ASSERT, because the checks after the loop index as far as 202 and would read past the
        // points if an add had failed.
        ASSERT_EQ(mat_int_add_point(set, {i, -i}), 0);
        if (rooms.empty() || rooms.back() != set.alloc) rooms.push_back(set.alloc);
    }
    // Room rises by 200 whenever it is full: the third point turns 2 into 202, and the 203rd turns
    // 202 into 402.
    EXPECT_EQ(rooms, (std::vector<int32_t>{2, 202, 402}));
    EXPECT_EQ(set.pt[202].y, -202);
    EXPECT_EQ(set.dpt[202].x, 202.0);
    // Never constructed, so it has no arrays, and adding must be refused.
    mat__ip_t raw = {};
    EXPECT_EQ(mat_int_add_point(raw, {0, 0}), 16001);
}

TEST(point_set, first_of_equal_points_stays) {
    point_set_t set(5);
    // Equality goes by the rounded points: 0.25, 0 and -0.25 all round to 0,0. The first keeps its
    // place and its unrounded 0.25.
    for (const mat__dpoint_t p : {mat__dpoint_t{0.25, 0}, {5, 5}, {0, 0}, {-0.25, 0}, {7, 1}}) {
        mat_int_add_dpoint(set, p);
    }
    ASSERT_EQ(mat_int_remove_duplicates(set), 0);
    ASSERT_EQ(set.num, 3);
    EXPECT_EQ(set.dpt[0].x, 0.25);
    EXPECT_TRUE(same_point(set.pt[1], {5, 5}) && same_point(set.pt[2], {7, 1}));
}

// Many points go another way than few: both keep the same ones.
TEST(point_set, many_duplicates) {
    std::mt19937 random(1);
    point_set_t set(2);
    std::vector<std::pair<int32_t, int32_t>> kept;
    for (int i = 0; i < 3000; ++i) {
        // There are only 40 x 40 = 1600 different points, so 3000 draws repeat at least 1400
        // times.
        const std::pair<int32_t, int32_t> p(random() % 40 - 20, random() % 40 * 100000);
        mat_int_add_point(set, {p.first, p.second});
        if (std::find(kept.begin(), kept.end(), p) == kept.end()) kept.push_back(p);
    }
    ASSERT_EQ(mat_int_remove_duplicates(set), 0);
    ASSERT_EQ(set.num, static_cast<int32_t>(kept.size()));
    for (int32_t i = 0; i < set.num; ++i)
        ASSERT_TRUE(same_point(set.pt[i], {kept[i].first, kept[i].second}));
}

TEST(point_set, failing_allocations) {
    test::expect_survives_failing_allocations([] {
        mat__ip_t set = {};
        // With room for 1, the second point has to grow the set, so both the construct and the
        // growth meet failures.
        int32_t status = mat__int_construct(&set, 1);
        for (int i = 0; status == 0 && i < 2; ++i)
            status = mat_int_add_point(set, {i, i});
        if (set.alloc) mat__int_destruct(&set);
        return status;
    });
}

// No exported function gives the buffer back.
struct shape_list_t : mat__list_t {
    shape_list_t() : mat__list_t{} { mat__list_create(this); }
    ~shape_list_t() {
        // Creating a filled list again drops its links to contours, which needs the shapes still
        // in the buffer; the buffer goes last.
        mat__list_create(this);
        FREE_ARRAY(buffer);
    }
};

TEST(shape_list, shares_its_contours) {
    const mat_cont_holder square = test::contour("0,0 0,90 90,90 90,0");
    mat__shape_t cont = {}, point = {};
    cont.type = MAT_SHAPE_CONT;
    cont.s.cont = square;
    point.type = MAT_SHAPE_POINT;
    shape_list_t a, b;
    ASSERT_EQ(mat__list_add_shape(&a, &cont), 0);
    ASSERT_EQ(mat__list_add_shape(&a, &point), 0);
    ASSERT_EQ(mat__list_add_shape(&a, &cont), 0);
    // Deletes by hand. The count has to fall with the mark, since it leaves deleted shapes out.
    a.buffer[1].deleted = 1;
    --a.count;
    ASSERT_EQ(mat__list_append(&b, &a), 0);
    EXPECT_EQ(b.alloc, 2);
    EXPECT_EQ(b.ncont, 2);
    // One link is the holder's own, two are from a and two from b, where the append left out the
    // deleted shape.
    EXPECT_EQ(test::links(square), 5);

    int32_t serial = 0;
    std::vector<int32_t> serials;
    // The serial goes in as the last shape seen and comes out as the next, counted from 1; -1
    // marks the end, and asking again from there is an error.
    for (mat__shape_t got; !mat__list_get_shape(&a, &serial, &got) && serial != -1;)
        serials.push_back(serial);
    EXPECT_EQ(serials, (std::vector<int32_t>{1, 3}));
    EXPECT_EQ(mat__list_get_shape(&a, &serial, &point), 271001);

    ASSERT_EQ(mat__list_create(&a), 0);
    EXPECT_EQ(test::links(square), 3);
    EXPECT_EQ(a.alloc, 20);
    for (int i = 0; i < 21; ++i)
        ASSERT_EQ(mat__list_add_shape(&a, &point), 0);
    EXPECT_EQ(a.alloc, 60);
}

}  // namespace
