// The main() of every test program.

#include <gtest/gtest.h>

#include "support/leaks.h"

int main(int argc, char **argv) {
    testing::InitGoogleTest(&argc, argv);
    return test::run_all_tests_with_leak_check();
}
