// The check that all contour tests lean on must see what is wrong.
#include <gtest/gtest.h>

#include "support/contours.h"
#include "support/invariants.h"

namespace {

TEST(invariants, each_fault_is_seen) {
    // Records: 0 header, 1 limits, 2 island, 3 limits, 4 to 7 edges, 8 hole, 9 limits, 10 and 11 half circles.
    const char *const text = "0,0 0,90 90,90 90,0 | 30,50<50,50 70,50<50,50";
    const struct {
        const char *fault;
        void (*make)(mat__cont_rec_t *cont);
    } cases[] = {
        {"records in a capacity of", [](auto *c) { c->e.hdr.nalloc = 5; }},
        {"edges in", [](auto *c) { c[8].e.poly.nedge = 3; }},
        {"between polygons", [](auto *c) { c->e.hdr.nrec = 10, c[2].e.poly.nedge = 3; }},
        {"ndel", [](auto *c) { c->e.hdr.ndel = 1; }},
        {"not checked", [](auto *c) { c[8].e.poly.flags.is_checked = 0; }},
        {"the edge before ends", [](auto *c) { c[5].e.seg.ps.x += 1; }},
        {"from its centre", [](auto *c) { c[10].e.curve.pc.x += 10; }},
        {"don't hold", [](auto *c) { c[9].e.lim.limits.y_max -= 5; }},
        {"wider than", [](auto *c) { c[1].e.lim.limits.x_min -= 1; }},
        {"hole of area", [](auto *c) { c[2].e.poly.flags.is_island = 0; }},
        {"island of area", [](auto *c) { c[8].e.poly.flags.is_island = 1; }},
        {"ytop", [](auto *c) { c[2].e.poly.ytop = 80; }},
        {"top edge", [](auto *c) { c[2].e.poly.ntop = 3; }},
        {"as the next one", [](auto *c) { c->e.hdr.flags.is_inh = 1, c[2].e.poly.next_isl = 8; }},
        {"without inherited order", [](auto *c) { c->e.hdr.h_ind_id = 1; }},
        {"no cell table", [](auto *c) { c->e.hdr.h_ind_id = 12345, c->e.hdr.flags.is_inh = 1; }},
    };
    for (const auto &c : cases) {
        const mat_cont_holder cont = test::contour(text);
        EXPECT_EQ(test::faults_of(cont), "");
        c.make(cont);
        EXPECT_NE(test::faults_of(cont).find(c.fault), std::string::npos) << c.fault << ":\n" << test::faults_of(cont);
        cont->e.hdr.h_ind_id = -1;
    }
}

}  // namespace
