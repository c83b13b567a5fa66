/*
 * Builds one drawing from a set of regions and saves it in the working directory, for a message
 * beside a failed check.
 */
#include "support/picture.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>

#include "support/shapes_svg.h"

std::string test::picture_of(std::initializer_list<const mat__cont_rec_t *> regions) {
    svg_drawing drawing;
    for (const mat__cont_rec_t *region : regions)
        drawing.add(region, region == regions.end()[-1] ? "firebrick" : "steelblue");

    const testing::TestInfo *running = testing::UnitTest::GetInstance()->current_test_info();
    // Counts over the whole program, so several pictures of one test don't overwrite each other.
    static int pictures = 0;
    std::string name =
        std::string(running->test_suite_name()) + "." + running->name() + "." + std::to_string(++pictures) + ".svg";
    // Parameterized tests have slashes in their names, which would otherwise be taken as
    // directories.
    std::replace(name.begin(), name.end(), '/', '.');
    const std::string file = std::filesystem::absolute(name).string();
    return drawing.save(file) ? "drawn in " + file : "no drawing: can't write " + file;
}
